/*
 * Checks a store that keeps records as files below a folder, and the forms in which those records
 * are written, read and printed. The fixture registers the classes once and gives each test its
 * own temporary folder, where the test opens a Db, puts records in and gets them back by key.
 * Several tests also change the files directly, to see what the store lists, accepts or refuses.
 * The last three work on the records alone, without a store.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "base/StreamBytes.h"
#include "base/TempDir.h"
#include "util/Db.h"

namespace QEL {
namespace {

class DbTest : public testing::Test {
protected:
    // Runs once before the first test of the suite. Stored objects carry their class names, so the
    // classes read back here are registered first.
    static void SetUpTestSuite() {
        PropertyInt::registerClassForDeserialization();
        PropertyFloat::registerClassForDeserialization();
        PropertyString::registerClassForDeserialization();
        PropertyVectorFloat::registerClassForDeserialization();
        PropertyHistogramSet::registerClassForDeserialization();
        PropertyProperties::registerClassForDeserialization();
        HistogramFloat::registerClassForDeserialization();
        DbRecord::registerClassForDeserialization();
        DbSegment::registerClassForDeserialization();
        DbSpeaker::registerClassForDeserialization();
        DbProfile::registerClassForDeserialization();
    }

    static Ref<DbRecord> recordOf(const char* key, int n) {
        const Ref<DbRecord> record(new DbRecord(key));
        record->setProperty("n", n);
        return record;
    }
    // The segments a, b and b get n = 0, 1 and 2, because n is the segment count before each one
    // is added. findsSegmentsByKey needs this to tell the first b from the second.
    static Ref<DbSpeaker> speaker() {
        const Ref<DbSpeaker> speaker(new DbSpeaker("s"));
        for (const char* key : {"a", "b", "b"}) {
            const Ref<DbSegment> segment(new DbSegment(key, "1 < 2"));
            segment->setProperty("n", speaker->getSegments().size());
            speaker->addSegment(segment.get());
        }
        speaker->setProperty("rate", 0.5f);
        return speaker;
    }
    static Array<String> keysOf(const Db& db) {
        Array<String> keys;
        db.listKeysRec("", keys);
        return keys;
    }

    const TempDir dir_;
};

TEST_F(DbTest, keepsRecordsInFilesNamedAfterTheirKeys) {
    Db db((dir_ / "new/store/").c_str());
    EXPECT_EQ(keysOf(db).size(), 0);
    EXPECT_FALSE(db.hasRecord("k"));
    EXPECT_THROW(db.get("k"), NoSuchElementException);
    // A dot in the key becomes a folder separator, and space, colon and @ become #A, #S and #C.
    // The letter U+3042 becomes @3042. Listed keys show a slash where the dot was, and get takes
    // both forms.
    const struct {
        const char* key;
        const char* file;
        const char* listed;
    } cases[] = {
        {"a.b", "a/b.rcd", "a/b"},          {"my key:1", "my#Akey#S1.rcd", "my key:1"},
        {"u[1].x", "u[1]/x.rcd", "u[1]/x"}, {"x@y", "x#Cy.rcd", "x@y"},
        {"\u3042", "@3042.rcd", "\u3042"},
    };
    int n = 0;
    for (const auto& c : cases) {
        db.put(recordOf(c.key, n).get());
        EXPECT_TRUE(std::filesystem::exists(dir_ / "new/store/" + c.file)) << c.file;
        EXPECT_EQ(db.get(c.key)->getInt("n"), n);
        EXPECT_EQ(db.get(c.listed)->getInt("n"), n++);
    }
    // The order follows the file names, not the keys: @3042 comes first because @ sorts before
    // small letters, while the UTF-8 bytes of U+3042 would sort last.
    EXPECT_EQ(keysOf(db), (Array<String>{"\u3042", "a/b", "my key:1", "u[1]/x", "x@y"}));
    EXPECT_TRUE(db.remove("x@y"));
    EXPECT_FALSE(db.remove("x@y"));
}

TEST_F(DbTest, listsOnlyRecordsInTheOrderOfTheirNames) {
    Db db((dir_ / "[a]").c_str());
    for (const char* key : {"c", "b.x", "a"}) db.put(recordOf(key, 1).get());
    // The listing must skip all of these without failing: a foreign ending, a name that starts
    // with a dot, and two names that are not valid UTF-8.
    for (const char* name : {"notes.txt", ".old.rcd", "\xFF.rcd", "\xC3"}) {
        dir_.write(std::string("[a]/") + name, "x");
    }
    EXPECT_EQ(keysOf(db), (Array<String>{"a", "b/x", "c"}));
    for (const char* folder : {"b", "b/", "/b"}) {
        Array<String> keys;
        db.listKeysRec(folder, keys);
        EXPECT_EQ(keys, (Array<String>{"b/x"})) << folder;
    }
    db.copyTo((dir_ / "copy").c_str());
    EXPECT_EQ(keysOf(Db((dir_ / "copy").c_str())), keysOf(db));
    db.removeAll();
    EXPECT_EQ(keysOf(db).size(), 0);
    EXPECT_TRUE(std::filesystem::exists(dir_ / "[a]/notes.txt"));
}

// A DbProfile refuses to be written, which gives a put that fails for a key already in use. The
// old record must stay readable, so the failure may not empty or replace its file.
TEST_F(DbTest, keepsTheOldRecordWhenTheNewOneFails) {
    Db db(dir_.path().c_str());
    db.put(recordOf("k", 1).get());
    const Ref<DbProfile> profile(new DbProfile("k"));
    profile->setProperty("n", 2);
    try {
        db.put(profile.get());
        FAIL();
    } catch (const Exception& e) {
        EXPECT_STREQ(e.message(),
                     "DbProfile deprecated, no longer written. (Change to use DbRecord instead)");
    }
    EXPECT_EQ(db.get("k")->getInt("n"), 1);
    // The copy has the same key and properties but can be written, so this put turns n into 2.
    const Ref<Properties> copy = profile->copy();
    db.put(checkedCast<DbRecord>(copy.get()));
    EXPECT_EQ(db.get("k")->getInt("n"), 2);
}

TEST_F(DbTest, survivesDamagedFiles) {
    Db db(dir_.path().c_str());
    const Ref<DbSpeaker> full = speaker();
    const Ref<HistogramFloat> histogram(new HistogramFloat(4, 2));
    for (float x : {1.0f, 2.0f, 3.0f}) histogram->addSample(x);
    const Ref<Property> values[] = {
        new PropertyVectorFloat("mean", {1.0f, 2.5f}),
        new PropertyHistogramSet("scores", {histogram}),
        new PropertyProperties("nested", recordOf("inner", 7).get()),
    };
    for (const Ref<Property>& value : values) full->setProperty(value.get());
    db.put(full.get());
    const std::string whole = dir_.read("s.rcd");
    EXPECT_EQ(dynamicCast<DbSpeaker>(db.get("s"))->getSegments().size(), 3);
    // Damaged bytes may yield a record or nothing, and neither is required. Whatever does come
    // back must be whole enough to be copied and printed.
    forEachDamage(whole, [](const std::string& damaged) {
        Ref<DbRecord> record;
        read(streamOver(damaged).get(), record);
        if (record) record->copy()->toString(false);
    });
    dir_.write("s.rcd", whole.substr(0, whole.size() / 2));
    EXPECT_THROW(db.get("s"), IOException);
}

// A voice is little else than numbers, so most damage leaves it readable.
TEST_F(DbTest, refusesRecordsWithDamagedBlocks) {
    Db db(dir_.path().c_str());
    const Ref<DbRecord> voice = recordOf("v", 1);
    Vector<float> numbers(3000);
    // The fill value must not be 0. As a float, 1.5 is 3FC00000 in hex, so zero bytes change it; a
    // block of 0.0 would stay as it was, and get would have nothing to refuse.
    std::fill(numbers.begin(), numbers.end(), 1.5f);
    voice->setProperty(Ref<Property>(new PropertyVectorFloat("mean", numbers)).get());
    db.put(voice.get());
    const std::string whole = dir_.read("v.rcd");
    const auto refuses = [&](const std::string& damaged) {
        dir_.write("v.rcd", damaged);
        EXPECT_THROW(db.get("v"), Exception);
    };
    for (const std::size_t size : {512, 4096}) {
        // Each round damages one block of a fresh copy and keeps the length. The 3000 floats alone
        // take 12,000 bytes, which makes at least 24 blocks of 512; the last may be shorter, hence
        // the min.
        for (std::size_t at = 0; at < whole.size(); at += size) {
            const std::size_t n = std::min(size, whole.size() - at);
            for (const char byte : {'\0', '\xFF'}) {
                SCOPED_TRACE(at);
                refuses(std::string(whole).replace(at, n, n, byte));
            }
        }
    }
    // The bare object is accepted below as the older form, so a file that has lost just part of
    // what follows the object must not be mistaken for it.
    for (std::size_t n = 1; n < 10; ++n) refuses(whole.substr(0, whole.size() - n));

    // Older versions write the object alone, and read no further.
    dir_.write("v.rcd", written([&](ObjectOutputStream* out) { out->writeReference(voice); }));
    EXPECT_TRUE(db.get("v")->equal(voice.get()));
    Ref<DbRecord> record;
    read(streamOver(whole).get(), record);
    EXPECT_TRUE(record->equal(voice.get()));
}

TEST_F(DbTest, readsAndWritesTheseBodies) {
    // This is an empty property set, version 0 with no entries. The bodies written below end with
    // it, after the key, version 1 and the class's own fields.
    const std::string set = streamBytes(0, 0);
    const DbRecord record("k");
    const DbSegment segment("k", "t");
    EXPECT_EQ(written([&](ObjectOutputStream* out) { record.write(out); }),
              streamBytes("k", 1) + set);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { segment.write(out); }),
              streamBytes("k", 1, "t") + set);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { DbSpeaker("k").write(out); }),
              streamBytes("k", 1, 0) + set);
    // Version 0 has no properties.
    EXPECT_TRUE(DbRecord::readAndConstruct(streamOver(streamBytes("k", 0)).get())->getKey() == "k");
    EXPECT_TRUE(
        DbSegment::readAndConstruct(streamOver(streamBytes("k", 0, "t")).get())->getText() == "t");
    // In this old body the fields stand alone and become properties on reading: the warp 1.5 as a
    // double, two means, one ivar, then 200 as meanFrameN. Each list is led by its length.
    const std::string old = streamBytes("k", 0, 1.5, 2, 1.0f, 2.0f, 1, 3.0f, 200);
    const Ref<DbProfile> profile = DbProfile::readAndConstruct(streamOver(old).get());
    EXPECT_EQ(profile->getKeys(), (Array<String>{"warp", "mean", "ivar", "meanFrameN"}));
    EXPECT_EQ(profile->getFloat("warp"), 1.5f);
    EXPECT_EQ(profile->getInt("meanFrameN"), 200);
    EXPECT_THROW(DbProfile::readAndConstruct(streamOver(streamBytes("k", 1)).get()), IOException);
    EXPECT_THROW(DbSpeaker::readAndConstruct(streamOver(streamBytes("k", 1, 1, 'N')).get()),
                 IOException);
}

TEST_F(DbTest, printsRecords) {
    const char* n = "   <PropertyInt name=\"n\" value=\"1\" />";
    EXPECT_EQ(DbRecord("k").toString(false).utf8(), std::string("<DbRecord key=\"k\"/>"));
    EXPECT_EQ(recordOf("k", 1)->toString(false).utf8(),
              std::string("<DbRecord key=\"k\">\n") + n + "</DbRecord>");
    const Ref<DbSegment> segment(new DbSegment("<", "1 < 2"));
    segment->setProperty("n", 1);
    const std::string text =
        std::string("<DbSegment key=\"<\" text=\"1 &lt; 2\">\n") + n + "\n</DbSegment>";
    EXPECT_EQ(segment->toString(false).utf8(), text);
    DbSpeaker speaker("k");
    EXPECT_EQ(speaker.toString(false).utf8(), std::string("<DbSpeaker key=\"k\"/>"));
    speaker.addSegment(segment.get());
    EXPECT_EQ(speaker.toString(false).utf8(),
              "<DbSpeaker key=\"k\">\n\n" + text + "\n</DbSpeaker>");
}

TEST_F(DbTest, findsSegmentsByKey) {
    const Ref<DbSpeaker> s = speaker();
    // Of the two segments with key b the first is found, at index 1. A missing key gives -1 here,
    // but makes getSegment throw.
    EXPECT_EQ(s->getSegmentX("b"), 1);
    EXPECT_EQ(s->getSegmentX("c"), -1);
    EXPECT_EQ(s->getSegment("b")->getInt("n"), 1);
    EXPECT_THROW(s->getSegment("c"), NoSuchElementException);
    EXPECT_THROW(s->addSegment(nullptr), IllegalArgumentException);
    const Ref<Properties> copy = s->copy();
    EXPECT_TRUE(copy->toString(false) == s->toString(false));
}

}  // namespace
}  // namespace QEL
