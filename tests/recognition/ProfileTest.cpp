/*
 * Checks speaker profiles: their lists of added and removed words, the settings and voice data
 * they hold or inherit, their stored forms, and the manager that keeps them in a directory.
 * ProfileTest puts a speaker below a group; lookups that find nothing in the speaker go on to the
 * group, while changes stay in the speaker, so the cases alter one and look at the other. Stored
 * forms are written to a string, read back and compared, and several are also read after damage.
 * SpeakerManagerTest adds a temporary directory, which needs a root profile before a manager can
 * be opened on it.
 */
#include <gtest/gtest.h>

#include "base/IWriter.h"
#include "base/Log.h"
#include "base/Matrix.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "base/TempDir.h"
#include "recognition/AdaptationProperties.h"
#include "recognition/SpeakerManager.h"
#include "recognition/TessaronInit.h"
#include "recognition/TinyRecognizer.h"
#include "training/LanguageModelBuilder.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

using Words = std::vector<std::string>;

// Shows a null text as "(null)", so that tests can tell it from an empty one.
Words textsOf(const Array<String>& texts) {
    Words words;
    for (const String& text : texts) words.push_back(text.isNull() ? "(null)" : text.utf8());
    return words;
}

/// Returns "+word" with its class for each added word, and "-word" for each removed one.
Words changesOf(const WordActivation& activation) {
    Words words;
    for (const String& word : activation.getAddedWords()) {
        const String wordClass = activation.getWordClass(word);
        // A word "c" of class "city" becomes "+c=city"; without a class it is just "+c".
        words.push_back(std::string("+") + word.utf8() +
                        (wordClass.isNull() ? "" : std::string("=") + wordClass.utf8()));
    }
    for (const String& word : activation.getRemovedWords()) {
        words.push_back(std::string("-") + word.utf8());
    }
    return words;
}

// The counterpart of changesOf for words without a class.
Ref<WordActivation> activationOf(const Words& changes) {
    const Ref<WordActivation> activation(new WordActivation);
    for (const std::string& change : changes) {
        // A null text marks a removed word and an empty one an added word without a class. So "+a"
        // stores "a" with an empty text, and "-b" stores "b" with null.
        activation->words.put(change.c_str() + 1, change[0] == '+' ? String("") : String());
    }
    return activation;
}

TEST(WordActivation, keepsAddedAndRemovedWords) {
    const Ref<WordActivation> own = activationOf({"+a", "-b"});
    own->addWord("c", "city", 0.5f);
    // Without a class, the probability is dropped: 0.5 is given here, but 0 is returned below.
    own->addWord("d", String(), 0.5f);
    EXPECT_EQ(changesOf(*own), (Words{"+a", "+c=city", "+d", "-b"}));
    EXPECT_EQ(own->getWordClassProb("c"), 0.5f);
    EXPECT_EQ(own->getWordClassProb("d"), 0.0f);
    EXPECT_EQ(messageOf([&] { own->getWordClass("b"); }), "Word removed, not added.");
    EXPECT_EQ(messageOf([&] { own->getWordClassProb("x"); }), "No such word defined.");
    EXPECT_EQ(
        own->toString(),
        "<WordActivation>\n  <Word key=\"a\" active=\"T\"/>\n  <Word key=\"b\" active=\"F\"/>\n"
        "  <Word key=\"c\" active=\"T\" wordClass=\"city\" prob=\"0.500000\"/>\n"
        "  <Word key=\"d\" active=\"T\"/>\n</WordActivation>");

    const Ref<WordActivation> other = activationOf({"-a", "+b"});
    other->addWord("c", "city", 0.25f);
    const Ref<WordActivation> merged = own->copy();
    EXPECT_TRUE(merged->equals(own.get()));
    // Where both lists name a word, the merged one wins: "a" becomes removed, "b" added, and "c"
    // gets 0.25. Only "d" is left from before.
    merged->merge(other.get());
    EXPECT_EQ(changesOf(*merged), (Words{"+b", "+c=city", "+d", "-a"}));
    EXPECT_EQ(merged->getWordClassProb("c"), 0.25f);
    EXPECT_FALSE(merged->equals(own.get()));
    // Takes away entries that are the same in both lists, which is only "d". "c" stays because its
    // probability differs, 0.25 against 0.5.
    merged->subtract(own.get());
    EXPECT_EQ(changesOf(*merged), (Words{"+b", "+c=city", "-a"}));
    // The first two calls name the wrong kind, as "a" is a removed word here and "b" an added one.
    // After the next two, both words are gone from the list.
    merged->unAddWord("a");
    merged->unRemoveWord("b");
    merged->unRemoveWord("a");
    merged->unAddWord("b");
    EXPECT_EQ(changesOf(*merged), (Words{"+c=city"}));
}

TEST(WordActivation, comesBackFromItsStoredForm) {
    const Ref<WordActivation> list = activationOf({"+a", "-b"});
    list->addWord("c", "x", 0.5f);
    const std::string bytes = written([&](ObjectOutputStream* out) { list->write(out); });
    // Version 1 stores the number of words, then each word with its class. A null class stands for
    // a removed word, and a probability follows only where there is a class.
    EXPECT_EQ(bytes, streamBytes('\1', 3, String("a"), String(""), String("b"), String(),
                                 String("c"), String("x"), 0.5f));
    EXPECT_TRUE(WordActivation::readAndConstruct(streamOver(bytes).get())->equals(list.get()));
    // Version 0 knew no classes and had a flag for each word instead, 'T' for added and 'F' for
    // removed.
    const std::string old = streamBytes('\0', 2, String("a"), 'T', String("b"), 'F');
    EXPECT_EQ(changesOf(*WordActivation::readAndConstruct(streamOver(old).get())),
              (Words{"+a", "-b"}));
}

// Gives each test a group "domain" and a speaker "ann" below it. Both are new for every test; the
// library is set up once for the suite.
class ProfileTest : public testing::Test {
protected:
    static void SetUpTestSuite() { TessaronInit(); }

    ProfileTest() {
        // Gives only the name of a further group. No such profile exists here.
        parent->setParentGroup("root");
        child->setParentProfile(parent.get());
    }

    static Ref<Properties> set(const char* name, int value) {
        const Ref<Properties> properties(new Properties);
        properties->setProperty(name, value);
        return properties;
    }
    static Ref<DbUserProfile> readFrom(const std::string& bytes) {
        return DbUserProfile::readAndConstruct(streamOver(bytes).get());
    }
    static std::string storedForm(const DbUserProfile& profile) {
        return written([&](ObjectOutputStream* out) { profile.write(out); });
    }

    Ref<DbUserProfile> parent{new DbUserProfile("domain", true)};
    Ref<DbUserProfile> child{new DbUserProfile("ann", false)};
};

TEST_F(ProfileTest, inheritsWhatItDoesNotHave) {
    EXPECT_FALSE(child->getEngineProperties());
    parent->setEngineProperties(set("a", 1).get());
    parent->getOwnEngineProperties()->setProperty("b", 2);
    child->setEngineProperties(set("a", 3).get());
    parent->setFeatureProperties(set("mean", 1).get());
    // Engine settings are merged value by value: "a" is 3 from the child, which goes before the 1
    // of the parent, and "b" is 2 from the parent.
    const Ref<Properties> settings = child->getEngineProperties();
    EXPECT_EQ(settings->getInt("a"), 3);
    EXPECT_EQ(settings->getInt("b"), 2);
    // The sets returned here are copies, so neither of the two changes may reach a profile.
    // getOwnEngineProperties, used above, gives access to the real set.
    settings->setProperty("b", 9);
    child->getFeatureProperties()->setProperty("mean", 9);
    EXPECT_EQ(child->getEngineProperties()->getInt("b"), 2);
    EXPECT_EQ(child->getFeatureProperties()->getInt("mean"), 1);
    // A profile's own set hides that of the parents.
    child->setFeatureProperties(set("ivar", 1).get());
    EXPECT_FALSE(child->getFeatureProperties()->isDefined("mean"));

    parent->setProperty("mapSpeakerData", 1);
    child->setProperty("own", 2);
    // The same object is returned, not a copy, so whoever wants to change inherited data must copy
    // it first.
    EXPECT_EQ(child->getProperty("mapSpeakerData"), parent->getProperty("mapSpeakerData"));
    // The child's own keys come before those of the parent.
    EXPECT_EQ(textsOf(child->getKeys()), (Words{"own", "mapSpeakerData"}));
    EXPECT_TRUE(child->hasAcousticAdaptationData());
    child->setProperty(kAdaptedModels, 1);
    // Clears the child only. The voice data of the parent remain, so the child still has some
    // afterwards.
    child->resetAcousticAdaptationData();
    EXPECT_FALSE(child->hasOwnProperty(kAdaptedModels));
    EXPECT_TRUE(child->hasAcousticAdaptationData());
    // The group would become its own ancestor, and a search through the parents would never end.
    EXPECT_THROW(parent->setParentProfile(child.get()), IllegalArgumentException);
}

TEST_F(ProfileTest, wordListsChangeThoseOfTheParents) {
    // The list under the null name holds for contexts that have no list of their own.
    parent->setWordActivation(String(), activationOf({"+all"}).get());
    parent->setWordActivation("c", activationOf({"+a", "+b"}).get());
    const Ref<WordActivation> given = activationOf({"+a", "-b"});
    child->setWordActivation("c", given.get());
    // Working out the difference must not change the list of the caller.
    EXPECT_EQ(changesOf(*given), (Words{"+a", "-b"}));
    EXPECT_EQ(changesOf(*child->getWordActivation("c")), (Words{"+a", "-b"}));
    // The child only stores the difference from its parent.
    parent->setWordActivation("c", nullptr);
    // The parent had "+a" too, so the child has stored only "-b". Now that the parent's list for
    // "c" is gone, "+a" has gone with it, and the parent's general list with "+all" shows through.
    EXPECT_EQ(changesOf(*child->getWordActivation("c")), (Words{"+all", "-b"}));
    EXPECT_EQ(changesOf(*child->getWordActivation("unknown")), (Words{"+all"}));
    EXPECT_EQ(textsOf(child->listWordActivationContextNames()), (Words{"(null)", "c"}));
    // An empty list doesn't count as one, so the null name is no longer reported.
    parent->setWordActivation(String(), activationOf({}).get());
    EXPECT_EQ(textsOf(child->listWordActivationContextNames()), (Words{"c"}));

    const Ref<WordInfo> word(new WordInfo("w"));
    parent->newWord(word.get());
    UserProfile speaker(child.get());
    EXPECT_EQ(speaker.getAddedWords().size(), 1);
    // The word belongs to the parent, and a speaker can only remove words of its own.
    EXPECT_FALSE(speaker.removeWord(word.get()));
    speaker.addWord(word.get());
    // This time the speaker has added the word itself. After its removal, the one of the parent is
    // still seen.
    EXPECT_TRUE(speaker.removeWord(word.get()));
    EXPECT_EQ(speaker.getAddedWords().size(), 1);
}

TEST_F(ProfileTest, takesOverTheDataOfAnother) {
    child->setEngineProperties(set("a", 1).get());
    child->setProperty("own", 1);
    child->setWordActivation("c", activationOf({"+a", "+b"}).get());
    const Ref<DbUserProfile> other(new DbUserProfile("other", true));
    other->setFeatureProperties(set("mean", 2).get());
    other->setProperty("own", 2);
    other->setWordActivation("c", activationOf({"-b"}).get());
    other->setWordActivation("d", activationOf({"+d"}).get());
    other->newWord(Ref(new WordInfo("w")).get());
    // Values of the other profile replace those of the child, and word lists are merged. The child
    // keeps its key, its kind and whatever the other lacks, such as the engine settings.
    child->joinData(other.get());
    EXPECT_EQ(child->getKey(), "ann");
    EXPECT_FALSE(child->isGroup());
    EXPECT_EQ(child->getEngineProperties()->getInt("a"), 1);
    EXPECT_EQ(child->getFeatureProperties()->getInt("mean"), 2);
    EXPECT_EQ(child->getInt("own"), 2);
    // "a" is only in the child's list and stays. "b" is in both, where the other profile's removal
    // wins.
    EXPECT_EQ(changesOf(*child->getWordActivation("c")), (Words{"+a", "-b"}));
    EXPECT_EQ(changesOf(*child->getWordActivation("d")), (Words{"+d"}));
    EXPECT_EQ(child->getNewWords().size(), 1);

    // Drops the parent, the feature settings, the word lists and the new words. The key and single
    // properties such as "own" stay.
    child->reset();
    EXPECT_EQ(child->getKey(), "ann");
    EXPECT_EQ(child->getInt("own"), 2);
    EXPECT_FALSE(child->getParent() || child->getFeatureProperties());
    EXPECT_EQ(child->listWordActivationContextNames().size() + child->getNewWords().size(), 0);
}

TEST_F(ProfileTest, callersSeeSettingsByKind) {
    UserProfile speaker(child.get());
    EXPECT_FALSE(speaker.hasInt("n"));
    EXPECT_EQ(speaker.listIntProperties().size(), 0);
    EXPECT_EQ(messageOf([&] { speaker.getInt("n"); }), "(null)");
    parent->setEngineProperties(set("n", 1).get());
    EXPECT_FALSE(speaker.hasPropertyInternal("engineProperties"));
    speaker.set("x", 0.5f);
    // Unsetting works on the speaker alone. The value of the parent remains visible, so "n" is
    // still 1.
    speaker.unset("n");
    EXPECT_EQ(speaker.getInt("n"), 1);
    EXPECT_EQ(textsOf(speaker.listFloatProperties()), (Words{"x"}));
    // The new value went to the speaker, not to the group.
    EXPECT_FALSE(parent->getEngineProperties()->isDefined("x"));
    // A null parent is ignored, and the speaker stays in its domain.
    speaker.setParentProfile(nullptr);
    EXPECT_EQ(speaker.getDomainName(), "domain");
    // This name stands for a speaker without a name. The manager refuses to save such a profile.
    speaker.setProfileName("__tmp");
    EXPECT_TRUE(speaker.getProfileName().isNull());
}

TEST_F(ProfileTest, comesBackWithItsParents) {
    child->setEngineProperties(set("a", 3).get());
    child->setProperty("own", 2);
    child->setWordActivation("c", activationOf({"+a", "-b"}).get());
    child->newWord(Ref(new WordInfo("w")).get());
    parent->setProperty("mapSpeakerData", 1);
    const std::string bytes = storedForm(*child);
    // The version, 7, comes first as a two-byte number with the high byte in front.
    EXPECT_EQ(bytes.substr(0, 4), std::string("\0\7\0\4", 4));
    const Ref<DbUserProfile> back = readFrom(bytes);
    EXPECT_EQ(storedForm(*back), bytes);
    EXPECT_EQ(back->toString(), child->toString());
    // The parent is stored along with the child, but its properties must not turn into the child's
    // own.
    EXPECT_FALSE(back->hasOwnProperty("mapSpeakerData"));
    EXPECT_EQ(back->getParent()->getKey(), "domain");
    // Damaged bytes that can still be read must give a profile that can be printed as well.
    forEachDamage(bytes, [](const std::string& damaged) { readFrom(damaged)->toString(); });

    // The test for the kind expects a profile written as a reference, unlike the bare form above.
    const std::string record =
        written([&](ObjectOutputStream* out) { out->writeReference(child); });
    EXPECT_TRUE(DbUserProfile::isSpeakerProfile(streamOver(record).get()));
    EXPECT_EQ(messageOf([] { DbUserProfile::isGroupProfile(streamOver("N").get()); }),
              "DbUserProfile::isGroupProfile: corrupt speaker file");
}

TEST_F(ProfileTest, readsOldVersions) {
    const Ref<StringWriter> log = StringWriter::construct();
    // Collects messages in a text, which is searched at the end for the report about the setting
    // "own".
    Log::setInfo(log.get());
    build::NgramTable table{{"yes"}, {{{{0}, -1, 0}}}};
    table.ngrams.resize(2);
    const Ref<LanguageModel> lm = build::makeLanguageModel(table);
    // Goes from the oldest version, -1, to one beyond the newest. Version 8 must be refused and
    // all others read. The branches below write just what each version had.
    for (short version = -1; version <= 8; ++version) {
        const std::string bytes = written([&](ObjectOutputStream* out) {
            out->write(version);
            out->write(static_cast<short>(1));
            out->write(String("old"));
            out->write(false);
            for (const char* text : {"g", "s", "v"}) out->write(String(text));
            // From version 5 on, named properties come first and then the feature settings as a
            // set of their own. Version 5 still has a single word list here; version 7 adds the
            // parent, which is null.
            if (version >= 5) {
                set("own", 1)->write(out);
                out->writeReference(set("mean", 1));
                if (version >= 6) out->write(String());
                if (version == 5) out->writeReference(activationOf({"+new", "-gone"}));
                if (version >= 7) out->writeReference(Ref<DbUserProfile>());
            } else {
                if (version >= 3) {
                    // Only version 3 carries a language model. It must come back as lmSpeakerData,
                    // which is checked below.
                    const bool hasLm = version == 3;
                    out->write(hasLm);
                    if (hasLm) out->writeReference(lm, false);
                    out->write(0.5f);
                }
                // Version 4 has both kinds of settings in one set. The reader must split them:
                // "mean" goes to the feature settings and "own" to the profile itself.
                if (version == 4) {
                    const Ref<Properties> own = set("mean", 1);
                    own->setProperty("own", 1);
                    own->write(out);
                } else {
                    // Before version 4, the feature settings had fixed places instead of names.
                    // The reader makes "warp" and "mean" of these numbers.
                    out->write(1.5);
                    for (float x : {2.0f, 3.0f}) QEL::write(out, Array<float>{x});
                    out->write(0);
                    out->write(7);
                }
                out->write(0);
                if (version == 4) out->write(0);
                if (version >= 2) {
                    out->write(String("model"));
                    out->write(2);
                    out->write('\0');
                    out->write('\1');
                    // Only version 2 gets a matrix with content here. The others have one without
                    // columns, from which no mllrSpeakerData may arise.
                    QEL::write(out, Matrix<double>(3, version == 2 ? 1 : 0));
                }
                if (version >= 3) {
                    out->write(false);
                    out->write('x');
                }
                // The first list has the added words, the second the removed ones. "gone" is in
                // both and must count as removed.
                QEL::write(out, Array<String>{String("new"), String("gone")});
                QEL::write(out, Array<String>{String("gone")});
            }
            out->write(1);
            out->writeReference(Ref(new WordInfo("w")));
        });
        // Writing worked, as it is done by hand here, but the reader doesn't know this version.
        if (version > 7) {
            EXPECT_THROW(readFrom(bytes), IOException);
            continue;
        }
        const Ref<DbUserProfile> profile = readFrom(bytes);
        const Ref<Properties> features = profile->getOwnFeatureProperties();
        EXPECT_TRUE(features->isDefined("mean")) << version;
        EXPECT_EQ(features->isDefined("warp"), version < 4) << version;
        EXPECT_EQ(profile->hasOwnProperty("own"), version >= 4) << version;
        EXPECT_FALSE(profile->hasOwnProperty("mean")) << version;
        // The old lists had no context name, so they hold for any context, also for "c". For
        // versions 6 and 7, the test stores no list.
        EXPECT_EQ(changesOf(*profile->getWordActivation("c")),
                  version < 6 ? (Words{"+new", "-gone"}) : Words())
            << version;
        EXPECT_EQ(profile->getNewWords().size(), 1) << version;
        EXPECT_EQ(profile->hasOwnProperty("mllrSpeakerData"), version == 2) << version;
        EXPECT_EQ(profile->hasOwnProperty("lmSpeakerData"), version == 3) << version;
    }
    // Takes the log away, so that later tests don't write into this local one.
    Log::setInfo(nullptr);
    EXPECT_NE(std::string(log->toString().utf8()).find("Unknown property: own\n"),
              std::string::npos);
}

using Numbers = std::vector<double>;

// Fills the matrix row by row. The numbers must not be more than rows times cols.
Matrix<double> matrixOf(int rows, int cols, const Numbers& numbers) {
    Matrix<double> m(rows, cols);
    std::copy(numbers.begin(), numbers.end(), m.block().begin());
    return m;
}

Numbers numbersOf(const Matrix<double>& m) { return {m.block().begin(), m.block().end()}; }

TEST_F(ProfileTest, transformsFollowEachOther) {
    PropertyMllrData data("d");
    const Matrix<double> shift = matrixOf(2, 3, {1, 2, 3, 4, 5, 6});
    // The second entry is empty, which means that there is no transform yet.
    data.updateMllrMatrices({shift, Matrix<double>()});
    // Runs the new transform after the old one. The last column is an offset, so the result is 1 *
    // (1, 2, 3) + 10 * (4, 5, 6) + (0, 0, 100) = (41, 52, 163).
    data.updateMllrMatrix(0, matrixOf(1, 3, {1, 10, 100}));
    EXPECT_EQ(numbersOf(data.getMllrMatrix(0)), (Numbers{41, 52, 163}));
    // An empty entry takes the new transform as it is, and an empty update leaves the entry alone.
    // So the shift remains after both calls.
    data.updateMllrMatrix(1, shift);
    data.updateMllrMatrix(1, Matrix<double>());
    EXPECT_EQ(numbersOf(data.getMllrMatrix(1)), numbersOf(shift));
    const auto refuse = "Mismatch in number of MLLR adaptation transforms\n";
    // Updates can't add entries: index 2 lies behind the two that exist, and a list of another
    // length is refused as well.
    EXPECT_EQ(messageOf([&] { data.updateMllrMatrix(2, shift); }), refuse);
    EXPECT_EQ(messageOf([&] { data.updateMllrMatrices({}); }), refuse);
    EXPECT_EQ(messageOf([&] { data.getMllrMatrix(2); }), "Illegal MLLR index");
    // Setting, in contrast to updating, extends the list. Index 3 makes four entries, with an
    // empty one at 2.
    data.setMllrMatrix(3, Matrix<double>(3, 0));

    const std::string bytes = written([&](ObjectOutputStream* out) { data.write(out); });
    const auto back = PropertyMllrData::readAndConstruct(streamOver(bytes).get());
    EXPECT_EQ(back->getMllrMatrix(3).rows(), 0);
    // A matrix with 3 rows and no columns comes back with 0 rows. The original gets the same empty
    // form before the two are compared.
    data.setMllrMatrix(3, Matrix<double>());
    EXPECT_TRUE(back->equal(&data) && data.equal(back->copy().get()));
    EXPECT_EQ(back->toString(),
              "<PropertyMllrData name=\"d\" mllrMatrices=\"4\" hasGaussSelector=\"F\" />");
    data.acousticName = "";
    EXPECT_FALSE(back->equal(&data));
}

TEST_F(ProfileTest, mergesWhatWasGatheredOfAVoice) {
    // Returns statistics for the given models that contain no frame yet.
    const auto emptyData = [](const Ref<MixGaussDiagMap32>& models) {
        const Ref<PropertyAdaptationData> data(new PropertyAdaptationData("adaptationSpeakerData"));
        data->setAccu(Ref(new MixGaussDiagAccu(models.get(), true, 32)).get());
        return data;
    };
    // Returns statistics of the given number of equal frames. Each has the weight 1 and goes to
    // the only Gaussian, so its mass is the number of frames.
    const auto gathered = [&](int frameN) {
        const auto data = emptyData(build::makeModels({{"m", {{{0, 0}, {1, 1}, 0}}}}, false));
        const Fixed16 frame[] = {Fixed16(1), Fixed16(2)};
        for (int i = 0; i < frameN; ++i) data->getAccu()->accu(frame, 2, 0, {Fixed16(1)});
        return data;
    };
    // Also finds inherited statistics, and returns 0 if there are none at all.
    const auto massOf = [](const DbUserProfile& profile) {
        const Ref<Property> data = profile.getProperty("adaptationSpeakerData");
        return data ? dynamicCast<PropertyAdaptationData>(data)->getAccu()->getAccuMass(0) : 0.0;
    };
    const Ref<DbUserProfile> other(new DbUserProfile("other", false));
    // Merges the data of the other profile into the child. The wrappers are made anew for each
    // call.
    const auto merge = [&] {
        UserProfile target(child.get());
        UserProfileFactory::mergeAdaptationData(&target, Ref(new UserProfile(other.get())).get());
    };
    // With nothing to merge, no empty entry may be left behind.
    merge();
    EXPECT_FALSE(child->hasOwnProperty("adaptationSpeakerData"));
    other->setProperty(gathered(2).get());
    merge();
    EXPECT_EQ(massOf(*child), 2);
    // Merging isn't remembered. The same data are added again, 2 + 2 = 4, and the source keeps its
    // 2.
    merge();
    EXPECT_EQ(massOf(*child), 4);
    EXPECT_EQ(massOf(*other), 2);
    // The statistics of the parent belong to all of its children, so nothing may be added to them.
    child->remove("adaptationSpeakerData");
    parent->setProperty(gathered(10).get());
    parent->setProperty(kAdaptedModels, 1);
    other->setProperty(kAdaptedModels, 1);
    // The child has no statistics of its own now. It gets a copy of the parent's 10 and adds the 2
    // of the other profile, which makes 12. It also takes over the entry that names the models.
    merge();
    EXPECT_TRUE(child->hasOwnProperty(kAdaptedModels));
    EXPECT_EQ(massOf(*child), 12);
    EXPECT_EQ(massOf(*parent), 10);
    EXPECT_EQ(massOf(*readFrom(storedForm(*child))), 12);

    // Data for other models have no effect. Old recognizers have stored no number of the models.
    other->remove(kAdaptedModels);
    // The child's data belong to known models and the other's to unknown ones. The refusal must
    // come before anything is added.
    EXPECT_THROW(merge(), IllegalArgumentException);
    EXPECT_EQ(massOf(*child), 12);
    other->setProperty(kAdaptedModels, 1);
    // Now both name their models, but different ones, which is refused too.
    child->setProperty(kAdaptedModels, 2);
    EXPECT_THROW(merge(), IllegalArgumentException);
    EXPECT_EQ(massOf(*child), 12);
    child->remove("adaptationSpeakerData");
    parent->remove("adaptationSpeakerData");
    EXPECT_THROW(merge(), IllegalArgumentException) << "Its transforms may be left.";
    child->remove(kAdaptedModels);
    parent->setProperty(gathered(10).get());
    parent->setProperty(kAdaptedModels, 2);
    // Since the child names no models any more, it follows the other profile. The 10 of the group
    // belong to models 2 and not 1, so they are left out and only 2 remain.
    merge();
    EXPECT_EQ(massOf(*child), 2) << "The group was learnt with other models.";
    child->resetAcousticAdaptationData();
    parent->setProperty(kAdaptedModels, 1);
    // These statistics have one dimension, while those inherited from the group have two. The
    // attempt must fail without leaving a half-merged copy in the child.
    other->setProperty(emptyData(build::makeModels({{"m", {{{0}, {1}, 0}}}}, false)).get());
    EXPECT_EQ(messageOf(merge), "Illegal dimensionality");
    EXPECT_FALSE(child->hasOwnProperty("adaptationSpeakerData"));
}

TEST_F(ProfileTest, adaptedModelsComeBack) {
    // Two models with two Gaussians and one, so three must come back in total.
    const Ref<MixGaussDiagMap32> models = build::makeModels(
        {{"m", {{{0, 0}, {1, 1}, 0}, {{5, 5}, {1, 1}, 0}}}, {"n", {{{9, 0}, {1, 1}, 0}}}}, false);
    PropertyMapData data("mapSpeakerData");
    data.setModeler(models.get());
    data.acousticName = "a";
    EXPECT_TRUE(data.equal(data.copy().get()));
    const auto storedForm = [](const Property& property) {
        return written([&](ObjectOutputStream* out) { property.write(out); });
    };
    const auto back = PropertyMapData::readAndConstruct(streamOver(storedForm(data)).get());
    EXPECT_EQ(back->getModeler()->getGaussN(), 3);
    EXPECT_FALSE(back->equal(&data));
    EXPECT_EQ(back->toString(), "<PropertyMapData name=\"mapSpeakerData\" acousticName=\"a\" />");

    PropertyAdaptationData gathered("g");
    gathered.setAccu(Ref(new MixGaussDiagAccu(models.get(), true, 32)).get());
    EXPECT_EQ(gathered.toString(), "<PropertyAdaptationData name=\"g\" accu=\"2\" />");
    // The stream holds nothing but the version, so the version has to be checked before anything
    // else is read.
    EXPECT_EQ(
        messageOf([] { PropertyMapData::readAndConstruct(streamOver(streamBytes(3)).get()); }),
        "PropertyMapData::loadObject cannot load version 3");
    EXPECT_EQ(messageOf([] {
                  PropertyAdaptationData::readAndConstruct(streamOver(streamBytes(0)).get());
              }),
              "PropertyAdaptationData::loadObject cannot load version 0");
    forEachDamage(storedForm(data), [](const std::string& damaged) {
        PropertyMapData::readAndConstruct(streamOver(damaged).get())->toString();
    });
    forEachDamage(storedForm(gathered), [](const std::string& damaged) {
        const auto property = PropertyAdaptationData::readAndConstruct(streamOver(damaged).get());
        // Whatever can still be read must be sound enough to be copied, and the copy must equal
        // it.
        EXPECT_TRUE(property->equal(property->copy().get()));
    });
}

class SpeakerManagerTest : public ProfileTest {
protected:
    SpeakerManagerTest() {
        // The root profile is stored directly, since the manager can't be opened on a directory
        // without one.
        Db(dir.path().c_str()).put(Ref(new DbUserProfile("__root", true)).get());
        manager = SpeakerManager::construct(dir.path().c_str());
    }

    // Stores the profile with this name, below the given domain if there is one. A speaker not yet
    // known is created on the way, which makes this the shortest way to add one.
    void save(const char* name, const char* domain = nullptr) {
        manager->saveUserProfile(manager->getUserProfile(name, String(domain)).get());
    }

    // Declared before the manager and therefore destroyed after it, so the directory exists as
    // long as the manager.
    const TempDir dir;
    Ref<SpeakerManager> manager;
};

TEST_F(SpeakerManagerTest, keepsSpeakersBelowTheirDomains) {
    const TempDir empty;
    EXPECT_THROW(SpeakerManager::construct(empty.path().c_str()), NoSuchElementException);
    // The fixture names a group "root", which isn't in this directory. Without a name, the domain
    // is put below the root profile.
    parent->setParentGroup(String());
    parent->setEngineProperties(set("n", 1).get());
    // The domain has to be stored before a speaker can be put below it. An unknown domain is
    // refused at the end of this test.
    manager->saveUserProfile(Ref(new UserProfile(parent.get())).get());
    save("ann", "domain");
    const Ref<IUserProfile> ann = manager->getUserProfile("ann");
    // The setting belongs to the domain. The speaker's file doesn't contain it, so the manager
    // must have joined the two when loading.
    EXPECT_EQ(ann->getInt("n"), 1);
    EXPECT_EQ(ann->getParentProfile()->getParentProfile()->getProfileName(), "__root");
    // The speaker's file must not contain the parents.
    EXPECT_EQ(dir.read("ann.rcd").find("__root"), std::string::npos);
    // Asking with another domain returns the speaker below that domain instead of the one it was
    // stored with.
    EXPECT_EQ(manager->getUserProfile("ann", "__root")->getDomainName(), "__root");
    EXPECT_EQ(messageOf([&] { save("domain"); }), "Expected speaker profile, got domain profile.");
    EXPECT_THROW(save("lost", "nowhere"), NoSuchElementException);
}

TEST_F(SpeakerManagerTest, saysWhenANameIsTooLong) {
    std::string name;
    // Each of the 60 characters takes three bytes in UTF-8, which makes 180. The reason given by
    // the system must reach the caller at the end of the message.
    for (int i = 0; i < 60; ++i) name += "\u3042";
    const std::string message = messageOf([&] { save(name.c_str()); });
    EXPECT_TRUE(message.ends_with("File name too long")) << message;
}

TEST_F(SpeakerManagerTest, findsTheProfilesOfARecognizer) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    // A recognizer without a profile directory has no manager, which is no error.
    EXPECT_FALSE(SpeakerManagerFactory::construct(recognizer.get()));
    recognizer->setProfileDbName(dir.path().c_str());
    const Ref<ISpeakerManager> found = SpeakerManagerFactory::construct(recognizer.get());
    ASSERT_TRUE(found);
    EXPECT_EQ(textsOf(found->listDomainProfiles()), (Words{"__root"}));
}

TEST_F(SpeakerManagerTest, protectsTheRoot) {
    // A slash or a dot in front makes no difference: all three names are taken for the root.
    for (const char* name : {"__root", "/__root", ".__root"}) {
        EXPECT_EQ(messageOf([&] { manager->getUserProfile(name); }),
                  "Refusing to hand you the root profile :)");
        EXPECT_EQ(messageOf([&] { manager->removeUserProfile(name); }),
                  "Cannot delete default speaker");
        EXPECT_EQ(messageOf([&] { manager->getUserProfile(name, String()); }),
                  "Expected speaker profile, got domain profile.");
        // Saving goes by the key inside the profile, so a renamed speaker must not replace the
        // root either.
        child->setKey(name);
        EXPECT_EQ(
            messageOf([&] { manager->saveUserProfile(Ref(new UserProfile(child.get())).get()); }),
            "Cannot overwrite root profile.");
    }
    EXPECT_EQ(messageOf([&] { save(nullptr); }), "Speaker name is null or '__tmp'.");
}

TEST_F(SpeakerManagerTest, oneOddRecordHidesNoOther) {
    save("ann");
    // The copy still has the key "ann" inside. Lists must go by the file name and show it as
    // "bob".
    dir.write("bob.rcd", dir.read("ann.rcd"));
    // Cut off after 20 bytes, so this record can't be read to its end. The lists by kind skip it
    // instead of failing.
    dir.write("broken.rcd", dir.read("ann.rcd").substr(0, 20));
    dir.write("null.rcd", "N");
    EXPECT_EQ(textsOf(manager->listSpeakerProfiles()), (Words{"ann", "bob"}));
    EXPECT_EQ(textsOf(manager->listDomainProfiles()), (Words{"__root"}));
    // Here every record counts, whatever it contains: the root, "ann", "bob", "broken" and "null".
    EXPECT_EQ(manager->listProfiles().size(), 5);
    EXPECT_EQ(manager->getUserProfile("null")->getProfileName(), "null");

    // A copied file still contains the key of the original.
    const Ref<IUserProfile> bob = manager->getUserProfile("bob");
    bob->set("n", 1);
    // Must write to the file of "bob", although the key read from it was "ann". Otherwise the
    // setting would end up with the wrong speaker.
    manager->saveUserProfile(bob.get());
    EXPECT_TRUE(bob->getParentProfile());
    EXPECT_FALSE(manager->getUserProfile("ann")->hasInt("n"));
    EXPECT_TRUE(manager->getUserProfile("bob")->hasInt("n"));

    EXPECT_TRUE(manager->removeUserProfile("bob"));
    // The first call has deleted the record. Removing it again is no error and just returns false.
    EXPECT_FALSE(manager->removeUserProfile("bob"));
    save("x", "ann");
    // "x" is already below "ann". Putting "ann" below "x" would close a circle.
    EXPECT_THROW(save("ann", "x"), IllegalArgumentException);
}

}  // namespace
}  // namespace QEL
