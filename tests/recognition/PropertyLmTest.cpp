/*
 * Checks how a speaker's PropertyLm joins its language model with the one of his group. One model
 * goes into the free lm2 slot of the other, and combine, undoCombine and
 * DbUserProfile::getProperty fill and empty that slot. The models are shared objects, so the tests
 * look at lm2 and lambda on the LmInterpol itself as well as at the weight that the property
 * reports. Stored forms are compared as bytes, with and without a joined model.
 */
#include <gtest/gtest.h>

#include "base/Exception.h"
#include "base/StreamBytes.h"
#include "lm/LmNgramBase.h"
#include "recognition/DbUserProfile.h"
#include "recognition/PropertyLm.h"
#include "recognition/TessaronInit.h"
#include "training/LanguageModelBuilder.h"

namespace QEL {
namespace {

Ref<LanguageModel> makeModel(float score) {
    build::NgramTable table;
    // The order gives the word numbers, so the pair {0, 2} below is "<s> yes".
    table.words = {"<s>", "</s>", "yes"};
    table.ngrams.resize(2);
    for (unsigned i = 0; i < 3; ++i) table.ngrams[0].push_back({{i}, score, 0});
    table.ngrams[1].push_back({{0, 2}, -1, 0});
    return build::makeLanguageModel(table);
}

/// A speaker and his group. Each has a language model, which may have a free place for another one.
class PropertyLmTest : public testing::Test {
protected:
    static Ref<LmInterpol> withSlot(float score) {
        return new LmInterpol(makeModel(score).get(), nullptr, 0.9f, false);
    }
    // The two weights differ so that a check can tell whose weight has ended up where. A null
    // model leaves that side without one.
    void use(const Ref<LanguageModel>& child, const Ref<LanguageModel>& parent) {
        own->setLm(child.get());
        own->interpolationWeight = 0.25f;
        group->setLm(parent.get());
        group->interpolationWeight = 0.75f;
    }
    static std::string storedForm(const PropertyLm& property) {
        return written([&](ObjectOutputStream* out) { property.write(out); });
    }

    const Ref<PropertyLm> own{new PropertyLm("lmSpeakerData")};
    const Ref<PropertyLm> group{new PropertyLm("lmSpeakerData")};
};

TEST_F(PropertyLmTest, takesTheGroupsModelIntoItsSlot) {
    const Ref<LmInterpol> child = withSlot(-1);
    use(child, makeModel(-2));
    const std::string alone = storedForm(*own);
    // The second round shows that combining again changes nothing: lambda stays at 0.25 and the
    // reported weight at 0.75.
    for (int i = 0; i < 2; ++i) {
        own->combine(group.get());
        EXPECT_EQ(child->lm2, group->getLm());
        EXPECT_EQ(child->lambda, 0.25f);
        EXPECT_EQ(own->getLmInterpolationWeight(), 0.75f);
    }
    // The group's model must never be stored with the speaker's.
    EXPECT_TRUE(storedForm(*own) == alone);
    // Writing must also leave the joined state as it was, since the speaker is still using it.
    EXPECT_EQ(child->lm2, group->getLm());
    EXPECT_EQ(child->lambda, 0.25f);
    own->undoCombine();
    EXPECT_FALSE(child->lm2);
    EXPECT_EQ(child->lambda, 0.9f);
    EXPECT_EQ(own->getLmInterpolationWeight(), 0.25f);
}

TEST_F(PropertyLmTest, isStoredAfterItsModelHasGotAWordThatTheGroupsLacks) {
    const auto withoutUnk = [] {
        const Ref<Vocab> words = VocabBase::construct(true);
        words->put("yes");
        return Ref<LanguageModel>(new LmNgram32(words.get()));
    };
    const Ref<LmInterpol> child(new LmInterpol(withoutUnk().get(), nullptr, 0.9f, false));
    use(child, withoutUnk());
    own->combine(group.get());
    // Each call of withoutUnk makes a vocabulary of its own, so "no" is now known to the speaker's
    // model but not to the group's.
    child->vocab->put("no");
    storedForm(*own);
    EXPECT_EQ(child->lm2, group->getLm());
    EXPECT_EQ(child->lambda, 0.25f);
    own->combine(group.get());
    EXPECT_EQ(child->lm2, group->getLm()) << "Reading the profile takes it from nobody.";
}

TEST_F(PropertyLmTest, leavesNothingInTheGroupsModelForTheNextSpeaker) {
    const Ref<LmInterpol> shared = withSlot(-2);
    use(makeModel(-1), shared);
    const Ref<DbUserProfile> parent(new DbUserProfile("group", true));
    parent->setProperty(group.get());
    const Ref<DbUserProfile> ann(new DbUserProfile("ann", false));
    ann->setProperty(own.get());
    const Ref<DbUserProfile> bob(new DbUserProfile("bob", false));
    for (const Ref<DbUserProfile>& speaker : {ann, bob}) speaker->setParentProfile(parent.get());
    // Called for its effect: looking up the property puts Ann's model into the slot of the group's
    // model.
    ann->getProperty("lmSpeakerData");
    EXPECT_TRUE(shared->lm2);
    // Bob has no such property himself, so he gets the group's own object, and the same lookup
    // must have cleared Ann's model out of it.
    EXPECT_EQ(bob->getProperty("lmSpeakerData").get(), group.get());
    EXPECT_FALSE(shared->lm2);
}

TEST_F(PropertyLmTest, goesIntoTheGroupsSlotWhenItHasNone) {
    const Ref<LmInterpol> parent = withSlot(-2);
    use(makeModel(-1), parent);
    own->combine(group.get());
    EXPECT_EQ(parent->lm2, own->getLm());
    EXPECT_EQ(parent->lambda, 0.25f);
    EXPECT_EQ(own->getLmInterpolationWeight(), 0.75f);
    // The filled slot belongs to the group's model, so undoing on the speaker's side leaves it
    // filled. Only the group's undoCombine empties it and brings back 0.9.
    own->undoCombine();
    EXPECT_TRUE(parent->lm2);
    group->undoCombine();
    EXPECT_FALSE(parent->lm2);
    EXPECT_EQ(parent->lambda, 0.9f);
}

TEST_F(PropertyLmTest, staysAloneWithoutAFreeSlotOrWithItself) {
    const Ref<LmInterpol> shared = withSlot(-1);
    const struct {
        Ref<LanguageModel> child;
        Ref<LanguageModel> parent;
    } cases[] = {
        {makeModel(-1), makeModel(-2)}, {shared, nullptr}, {nullptr, shared}, {shared, shared}};
    for (const auto& c : cases) {
        use(c.child, c.parent);
        own->combine(group.get());
        EXPECT_FALSE(shared->lm2);
        EXPECT_EQ(own->getLmInterpolationWeight(), 0.25f);
    }
    // Without a group the call just has to return.
    own->combine(nullptr);
}

TEST_F(PropertyLmTest, isStoredWithItsWords) {
    TessaronInit();
    use(makeModel(-1), nullptr);
    own->cacheData = {String("yes"), String(), String("yes"), String("yes")};
    const std::string bytes = storedForm(*own);
    EXPECT_EQ(bytes[0], 2);
    const Ref<PropertyLm> back = PropertyLm::readAndConstruct(streamOver(bytes).get());
    // The two are compared by their bytes because equal() wants the same model object, and reading
    // makes a new one. A copy shares the model and so is equal.
    EXPECT_TRUE(storedForm(*back) == bytes);
    EXPECT_FALSE(back->equal(own.get())) << "Only the very same model is equal.";
    EXPECT_TRUE(own->copy()->equal(own.get()));
    // Whatever can still be read from a damaged form must be fit for use, so it is printed and its
    // model, if there is one, is asked for a score.
    forEachDamage(bytes, [](const std::string& damaged) {
        const Ref<PropertyLm> read = PropertyLm::readAndConstruct(streamOver(damaged).get());
        read->toString();
        const unsigned int words[] = {0, 2};
        if (read->getLm()) read->getLm()->score(words, 1);
    });
    own->reset();
    EXPECT_STREQ(own->toString().utf8(),
                 "<PropertyLm name=\"lmSpeakerData\" interpolationWeight=\"1.000000\" "
                 "hasCacheData=\"F\" />");
}

}  // namespace
}  // namespace QEL
