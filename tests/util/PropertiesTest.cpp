/*
 * Checks named, typed properties and the sets that hold them, and then the histograms that can be
 * stored as property values. Sets are built with setProperty, written to a byte string, read back
 * and compared by content or by printed text. Two tests also feed damaged bytes to the readers,
 * and whatever object is read must remain usable. Reading a set finds the class of each property
 * by name, so those tests call registerKinds first.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "base/StreamBytes.h"
#include "util/Properties.h"

namespace QEL {
namespace {

// More than one test calls this in the same process, so registering a class again must do no harm.
void registerKinds() {
    Properties::registerClassForDeserialization();
    PropertyString::registerClassForDeserialization();
    PropertyInt::registerClassForDeserialization();
    PropertyFloat::registerClassForDeserialization();
    PropertyBoolean::registerClassForDeserialization();
    PropertyVectorFloat::registerClassForDeserialization();
    PropertyProperties::registerClassForDeserialization();
    PropertyHistogramSet::registerClassForDeserialization();
    PropertyRefObject::registerClassForDeserialization();
    HistogramFloat::registerClassForDeserialization();
}

/// Returns a set with one property of each type.
Ref<Properties> fullSet() {
    const Ref<Properties> set(new Properties);
    set->setProperty("text", "value");
    set->setProperty("n", 5);
    set->setProperty("x", 0.5f);
    set->setProperty("yes", true);
    set->setProperty(new PropertyVectorFloat("v", {1.0f, 2.5f}));
    const Ref<Properties> nested(new Properties);
    nested->setProperty("inner", 1);
    set->setProperty(new PropertyProperties("set", nested.get()));
    // Both kinds may hold null, and such properties must survive writing, copying, comparing and
    // printing like the others.
    set->setProperty(new PropertyProperties("none", nullptr));
    set->setProperty(new PropertyRefObject("object", nullptr));
    return set;
}

TEST(Properties, storesTheseBytes) {
    registerKinds();
    const Ref<Properties> set(new Properties);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { set->write(out); }),
              fromHex("00000000 00000000"));
    set->setProperty("n", 5);
    // The second number is now the count, 1. Hex 002C is 44, the length of the class name that
    // follows it; 0001 6E is the one-letter name n, and the value 5 ends the entry as four bytes,
    // highest first.
    EXPECT_EQ(written([&](ObjectOutputStream* out) { set->write(out); }),
              fromHex("00000000 00000001 4F 4F002C") +
                  "com/velmorantigrix/tessaron/util/PropertyInt" + fromHex("4F00016E 00000005"));
    // A set may also start with 100, hex 64. The next four bytes then do not show up as a
    // property, and the final zero leaves the set empty. A start of 1 is refused.
    const Ref<Properties> old =
        Properties::readAndConstruct(streamOver(fromHex("00000064 12345678 00000000")).get());
    EXPECT_EQ(old->getKeys().size(), 0);
    EXPECT_THROW(Properties::readAndConstruct(streamOver(fromHex("00000001 00000000")).get()),
                 IOException);
}

TEST(Properties, comesBackFromAStream) {
    registerKinds();
    const Ref<Properties> set = fullSet();
    const std::string bytes = written([&](ObjectOutputStream* out) { out->writeReference(set); });
    Ref<Properties> back;
    read(streamOver(bytes).get(), back);
    EXPECT_TRUE(back->equal(set.get()));
    EXPECT_TRUE(set->copy()->equal(back.get()));
    EXPECT_TRUE(back->toString(false) == set->toString(false));
    forEachDamage(bytes, [](const std::string& damaged) {
        Ref<Properties> back;
        read(streamOver(damaged).get(), back);
        if (back) back->toString(false);
    });
}

TEST(Properties, answersTypedQuestions) {
    const Ref<Properties> set(new Properties);
    set->setProperty("a", 1);
    // Setting a name again replaces the property together with its type, so one key is left and it
    // no longer counts as an int.
    set->setProperty("a", "text");
    EXPECT_EQ(set->getKeys().size(), 1);
    EXPECT_FALSE(set->hasInt("a"));
    EXPECT_THROW(set->getInt("missing"), NoSuchElementException);
    try {
        set->getInt("a");
        FAIL();
    } catch (const Exception& e) {
        EXPECT_STREQ(e.message(),
                     "could not cast class com/velmorantigrix/tessaron/util/PropertyString to class"
                     " com/velmorantigrix/tessaron/util/PropertyInt");
    }
    EXPECT_THROW(set->setProperty(nullptr), IllegalArgumentException);
}

TEST(Properties, merges) {
    const auto make = [](std::initializer_list<std::pair<const char*, int>> values) {
        const Ref<Properties> set(new Properties);
        for (auto [name, value] : values) set->setProperty(name, value);
        return set;
    };
    const Ref<Properties> other = make({{"a", 1}, {"b", 2}});
    Ref<Properties> set = make({{"b", 9}, {"c", 3}});
    // The other set wins here, so b becomes 2 but keeps its place, and the new key a goes to the
    // end. With mergeLowerPrecedence below, b stays 9.
    set->merge(other.get());
    EXPECT_TRUE(set->equal(make({{"b", 2}, {"c", 3}, {"a", 1}}).get()));
    EXPECT_EQ(set->getKeys(), (Array<String>{"b", "c", "a"}));
    set = make({{"b", 9}, {"c", 3}});
    set->mergeLowerPrecedence(other.get());
    EXPECT_TRUE(set->equal(make({{"b", 9}, {"c", 3}, {"a", 1}}).get()));
    const Ref<Property> b = set->getProperty("b");
    set->remove("b");
    // The local reference must be the last one, which shows that the set has let go of the
    // property and not just hidden it.
    EXPECT_EQ(b->getRefCount(), 1) << "what is removed may hold megabytes";
    // The new key takes the place that b left at the front, so after a removal the order of the
    // keys is not the order of insertion.
    set->setProperty("d", 4);
    EXPECT_EQ(set->getKeys(), (Array<String>{"d", "c", "a"}));
}

TEST(Properties, printsItself) {
    const Ref<Properties> set(new Properties);
    set->setProperty("n", 5);
    EXPECT_STREQ(set->toString(false).utf8(),
                 "<Properties>\n   <PropertyInt name=\"n\" value=\"5\" />\n</Properties>");
    EXPECT_STREQ(PropertyVectorFloat("v", {1.0f, 2.5f}).toString().utf8(),
                 "<PropertyVectorFloat name=\"v\" value=\"1.0000 2.5000 \" />");
    EXPECT_STREQ(Properties().toString(false).utf8(), "<Properties>\n\n</Properties>");
}

TEST(PropertyRefObject, refusesToStoreWhatHasNoStoredForm) {
    const Ref<RefObject> plain(new RefObject);
    const PropertyRefObject p("p", plain.get());
    EXPECT_THROW(written([&](ObjectOutputStream* out) { p.write(out); }), Exception);
}

TEST(Histogram, countsSamples) {
    Histogram<float> h(4, 0.0f, 8.0f);
    // The four bins are 2 wide. 0.5, 2.5 and 7 fall into bins 0, 1 and 3, while -3 and 9 lie
    // outside and go to the first and last bin, which gives 2, 1, 0, 2. The outer bounds move out
    // to -3 and 9.
    for (float x : {0.5f, 2.5f, 7.0f, -3.0f, 9.0f}) h.addSample(x);
    EXPECT_EQ(h.counts, (Array<int>{2, 1, 0, 2}));
    EXPECT_EQ(h.bounds[0], -3.0f);
    h.initializeFromData();  // Changes nothing: no samples are waiting.
    EXPECT_EQ(h.sampleCount, 5);
    EXPECT_EQ(h.getQuantileAbs(5.0f), 9.0f);
    EXPECT_THROW(h.getQuantileAbs(6.0f), IllegalArgumentException);
    h.addSample(NAN);
    Histogram<float> wide(8, 0.0f, 3e38f);
    // The range is so wide that the place of the value in it is computed as infinite.
    EXPECT_EQ(wide.getBinIndex(2e38f), 7u);

    // No range is given here, so the bounds have to come from the samples. The quantile is worked
    // out from bins, hence the tolerance of 1.
    Histogram<ModelScore> scores(8, 10);
    for (int i = 0; i < 11; ++i) scores.addSample(ModelScore(i));
    EXPECT_EQ(scores.sampleCount, 11);
    EXPECT_EQ(scores.bounds[0].raw(), -3 * 256);
    EXPECT_NEAR(scores.getQuantileAbs(ModelScore(5)).toFloat(), 5.0f, 1.0f);
}

TEST(Histogram, comesBackFromAStreamOrIsRefused) {
    HistogramFloat h(32, 10);
    for (int i = 0; i < 50; ++i) h.addSample(static_cast<float>(i * i % 37));
    const std::string bytes = written([&](ObjectOutputStream* out) { h.write(out); });
    const Ref<HistogramFloat> back = HistogramFloat::readAndConstruct(streamOver(bytes).get());
    EXPECT_TRUE(back->toString() == h.toString());
    // Reading either throws or returns a histogram that must still work: it has to take a sample
    // far outside its range, then forty more, and answer a quantile.
    forEachDamage(bytes, [](const std::string& damaged) {
        const Ref<HistogramFloat> h = HistogramFloat::readAndConstruct(streamOver(damaged).get());
        h->addSample(1e9f);
        for (int i = 0; i < 40; ++i) h->addSample(static_cast<float>(i));
        h->getQuantileAbs(3.0f);
    });
}

}  // namespace
}  // namespace QEL
