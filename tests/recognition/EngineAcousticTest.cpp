/*
 * Checks how a recognizer learns a speaker's voice and how its acoustic engine is stored. The
 * VoiceTest cases play phrases to a recognizer, confirm the words with tokenCorrection, call
 * performAdaptation and compare costs, model means or profile entries with those from before. What
 * was learnt travels in the DbUserProfile: setting a profile puts its voice into the engine, and
 * setting another one takes it out again. The cases set the profile first, then call
 * enableAdaptation, then teach, because nothing is learnt while adaptation is off. The
 * StoredEngine cases write small engines to a string and read them back, also from older layouts
 * and from damaged bytes.
 */
#include <gtest/gtest.h>

#include "base/Exception.h"
#include "inducer/InstMap.h"
#include "recognition/DbUserProfile.h"
#include "recognition/EngineAcoustic.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/SampleRecognizer.h"
#include "recognition/TinyRecognizer.h"
#include "recognition/UserProfile.h"

namespace QEL {
namespace {

using sample::hear;

/// Changes speech as if the speaker had a longer throat.
std::vector<short> deeper(const std::vector<short>& samples) {
    return sample::fromTract(samples, 0.85);
}

/// A recognizer that learns voices, with the shipped models.
class VoiceTest : public testing::Test {
protected:
    // Keeps the engine, the recognizer around it and its only active context together, so that a
    // test can reach all three. The methods are const since they change only what the references
    // point to, which lets tests hold a const Recognizer.
    struct Recognizer {
        Ref<EngineAcoustic> engine;
        Ref<RecognizerSync> core;
        Ref<IRecognizerContextGrammar> context;

        void say(const char* phrase) const {
            // The front end also adapts to the voice, and adds random noise. Begin with the same
            // state each time.
            core->resetFeatureProperties();
            engine->getFeature()->resetRandomSeed(1);
            hear(*core, deeper(sample::speech(phrase)));
        }
        /// Returns what the phrase costs per frame. The better the models know the voice, the lower
        /// this is.
        float costOf(const char* phrase) const {
            // Hears the phrase but confirms nothing, so a measurement never teaches the models.
            say(phrase);
            const auto& c = *dynamicCast<RecognizerContext>(context);
            const Ref<Hypo> hypo = c.getHypo(ModelScore(1));
            // The index of the last frame counts from 0, so a hypothesis that ends in frame 149 is
            // divided by 150. The division makes phrases of different length comparable. The
            // hypothesis needs at least one item.
            return hypo->getScore().toFloat() / static_cast<float>(hypo->items.back().to + 1);
        }
        /// Confirms all words of the phrase. Returns how many milliseconds were learnt from.
        int teach(const char* phrase) const {
            // The correction refers to what was heard last, so the phrase has to be played first.
            // The range stops before its end: three words are confirmed with 0 and 3.
            say(phrase);
            return context->tokenCorrection(true, 0, static_cast<unsigned>(context->getTokenN()),
                                            String());
        }
        void setProfile(const Ref<DbUserProfile>& profile) const {
            core->setProfile(profile.get());
        }
        // Tests look for learnt data in the profile returned here, not in the object they handed
        // to setProfile.
        Ref<DbUserProfile> getProfile() const { return core->getProfile(); }
    };

    // Builds a separate engine and recognizer from the parts of the shipped one: its models, front
    // end, filler words, configuration and dictionary. The tests thereby get an EngineAcoustic
    // whose tree, count and thresholds they can set.
    static Recognizer make() {
        const Ref<RecognizerSync> shipped = sample::recognizer();
        const Ref<AbstractEngineAcoustic> acoustic = shipped->getEngineAcoustic();
        Recognizer r;
        r.engine = new EngineAcoustic(acoustic->getHmmSet().get());
        r.engine->setFeature(acoustic->getFeature().get());
        // Several tests teach a single short phrase and expect performAdaptation to succeed with
        // it, so the engine must be content with little data.
        r.engine->setMinCount(50);
        // The core also gets a profile when the shipped recognizer has none for its user.
        const Ref<DbUserProfile> profile = shipped->getUserProfile()
                                               ? Ref<DbUserProfile>(shipped->getProfile())
                                               : Ref(new DbUserProfile("trained", false));
        r.core = new RecognizerSync(r.engine.get(), profile.get(), shipped->getFillerDict().get());
        r.core->setDefaultConfiguration(shipped->getDefaultConfiguration().get());
        // Takes the dictionary of the first shipped context, so there has to be at least one.
        r.context = RecognizerContextGrammar::construct(
            r.core.get(), shipped->getContexts()[0]->getDictionary().get());
        sample::loadNumbers(r.context->getGrammarSet().get());
        // Activated last, when the grammars are in place. The garbage test also switches its
        // context off while it loads a grammar.
        r.context->setActive(true);
        return r;
    }

    // Copies one kind of learnt data together with the entry that tells for which models it was
    // made. Without that entry the recognizer would ignore the data, as
    // forgetsWhatWasLearntWithOtherModels shows.
    static void copyVoice(const Ref<DbUserProfile>& from, const char* key,
                          const Ref<DbUserProfile>& to) {
        for (const char* name : {key, kAdaptedModels}) {
            to->setProperty(from->getProperty(name).get());
        }
    }

    // Returns an adaptation tree over all models except those whose names begin with "/sil/". An
    // engine that uses it leaves the missing models as they are. The models are added before build
    // arranges them.
    static Ref<GaussAdaptTree> treeWithoutSilence(const Ref<ModelerFeature>& models) {
        const Ref<GaussAdaptTree> tree(new GaussAdaptTree(dynamicCast<MixGaussMap>(models.get())));
        for (int i = 0; i < models->getModelN(); ++i) {
            if (!models->nameOf(i).startsWith("/sil/")) tree->add(models->nameOf(i));
        }
        tree->build(1, 1, 1);
        return tree;
    }

    static Ref<DbUserProfile> newProfile(const char* name) {
        return new DbUserProfile(name, false);
    }

    /// Stores the profile and reads it again, as another process would do.
    static Ref<DbUserProfile> stored(const Ref<DbUserProfile>& profile) {
        // The result shares no object with the given profile, so a test can alter one and still
        // use the other.
        const std::string bytes =
            written([&](ObjectOutputStream* out) { out->writeReference(profile); });
        Ref<DbUserProfile> back;
        read(streamOver(bytes).get(), back);
        return back;
    }
};

// Goes through the whole cycle: measure, teach, adapt, measure again, then carry the profile over
// to a second recognizer and finally change the speaker.
TEST_F(VoiceTest, hearsAVoiceBetterOnceItHasLearntIt) {
    const Recognizer r = make();
    r.setProfile(newProfile("ann"));
    const float before = r.costOf("four-seven-two");
    EXPECT_EQ(r.teach("four-seven-two"), 0) << "Nobody has asked it to learn.";
    r.core->enableAdaptation();
    EXPECT_GT(r.teach("four-seven-two"), 500);
    EXPECT_GT(r.teach("nine"), 200);
    // The time of both phrases adds up: more than 500 and more than 200 milliseconds make more
    // than 700.
    EXPECT_GT(r.core->getAccumulatedAdaptationT(), 700);
    EXPECT_TRUE(r.core->performAdaptation());
    EXPECT_EQ(r.core->getAdaptationProgress(), 100);
    const float after = r.costOf("four-seven-two");
    // The cost must fall by more than a tenth. If it was 5 per frame, it has to be below 4.5 now.
    EXPECT_LT(after, 0.9f * before);

    // A new process recognises the voice as well, and goes on with the statistics.
    const Ref<DbUserProfile> profile = stored(r.getProfile());
    // This recognizer has an engine of its own, so the voice can only come from the profile.
    const Recognizer later = make();
    later.setProfile(profile);
    // Means get rounded when they are stored.
    EXPECT_NEAR(later.costOf("four-seven-two"), after, 0.01f);
    EXPECT_GT(later.core->getAccumulatedAdaptationT(), 700);

    // For other speakers, nothing may change.
    later.setProfile(newProfile("bob"));
    // Setting a profile without a voice must bring back the first cost, and the time gathered for
    // the former speaker must not be counted for the new one.
    EXPECT_NEAR(later.costOf("four-seven-two"), before, 0.01f);
    EXPECT_EQ(later.core->getAccumulatedAdaptationT(), 0);
}

TEST_F(VoiceTest, leavesModelsOutsideItsTreeAndForgetsTheOthersWithTheirSpeaker) {
    const Recognizer r = make();
    // Adaptation gives the engine another model object. This reference keeps the unadapted one for
    // the comparisons below.
    const Ref<ModelerFeature> plain(r.engine->getModelerFeature().get());
    const auto teachAnn = [&] {
        r.setProfile(newProfile("ann"));
        r.core->enableAdaptation();
        return r.teach("four-seven-two");
    };
    // Each call begins with an empty profile, so both runs count the same phrase once. The first
    // uses the engine's own tree, the second the tree without silence. If the first learns from
    // 900 milliseconds, the second must stay below 850.
    const int everything = teachAnn();
    r.engine->setGaussAdaptTree(treeWithoutSilence(plain).get());
    // Nothing is learnt from frames that fit silence as well.
    EXPECT_LT(teachAnn(), everything - 50);
    ASSERT_TRUE(r.core->performAdaptation());

    const Ref<ModelerFeature> voice(r.engine->getModelerFeature().get());
    // The first dimension of a model's first Gaussian is enough to tell whether the model was
    // moved.
    const auto firstMean = [](const Ref<ModelerFeature>& models, int i) {
        const auto& map = *dynamicCast<MixGaussMap>(models.get());
        return map.getMeanScalar(map.getMixture(i).firstGauss, 0);
    };
    const int silence = plain->indexOf("/sil/");
    EXPECT_EQ(firstMean(voice, silence), firstMean(plain, silence));
    EXPECT_NE(firstMean(voice, 0), firstMean(plain, 0));
    r.setProfile(newProfile("bob"));
    // Only the local reference may be left. A higher count would mean that the adapted models of
    // the former speaker stay in memory.
    EXPECT_EQ(voice->getRefCount(), 1);

    // Silence isn't adapted even when the profile asks for another tree, and pauses don't count as
    // speech.
    const Ref<DbUserProfile> eve = newProfile("eve");
    eve->setProperty("recomputeMllrTree", 1);
    r.setProfile(eve);
    r.core->enableAdaptation();
    const int speechMs = r.teach("four-seven-two");
    const auto& models = *dynamicCast<MixGaussMap>(plain.get());
    // The statistics are kept with the unadapted models, although the engine has worked with
    // adapted ones in between.
    const MixGaussDiagAccu& sums = *models.getAccus();
    double pauseN = 0;
    // The Gaussians of a mixture lie side by side, beginning at firstGauss, so their masses can be
    // summed by counting up.
    for (int k = 0; k < models.getMixture(silence).gaussCount; ++k) {
        pauseN += sums.getAccuMass(models.getMixture(silence).firstGauss + k);
    }
    // Some frames must have gone to silence, or the next check would prove nothing about pauses.
    EXPECT_GT(pauseN, 5);
    // A frame adds a mass of about 1 and lasts 10 milliseconds. With a total mass of 120, of which
    // 20 went to silence, the returned time must be about 1000.
    EXPECT_NEAR(speechMs, 10 * (sums.getTotalMass().toFloat() - pauseN), 10);
    ASSERT_TRUE(r.core->performAdaptation());
    // The models are fetched from the engine again, since performAdaptation has replaced them.
    EXPECT_EQ(firstMean(r.engine->getModelerFeature(), silence), firstMean(plain, silence));
    EXPECT_NE(firstMean(r.engine->getModelerFeature(), 0), firstMean(plain, 0));
}

TEST_F(VoiceTest, learnsNothingFromGarbage) {
    const Ref<RecognizerSync> recognizer = sample::recognizer();
    const auto context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    // Loads a grammar with the given words as its only rule, plays the same speech each time and
    // confirms whatever was recognised. Only the grammar differs between the calls, so the
    // returned times can be compared.
    const auto learnFrom = [&](const char* words) {
        const std::string jsgf =
            std::string("#JSGF V1.0;\ngrammar g;\npublic <g> = ") + words + ";\n";
        context->setActive(false);
        RuleGrammarJsgf::loadJsgf(StringReader::construct(jsgf.c_str()).get(), false,
                                  context->getGrammarSet().get())
            ->setEnabled(true);
        context->setActive(true);
        recognizer->enableAdaptation();
        hear(*recognizer, sample::speech());
        const int n = context->getTokenN();
        return context->tokenCorrection(true, 0, static_cast<unsigned>(n), "");
    };
    const int whole = learnFrom("four seven two");
    // Two of the three words are now heard as garbage and must not be learnt from. If the whole
    // phrase gave 900 milliseconds, less than 600 may be left.
    EXPECT_LT(learnFrom("<GARBAGE> seven <GARBAGE>"), whole - 300);
}

TEST_F(VoiceTest, stillHearsOtherWordsThanItHasLearnt) {
    const Ref<RecognizerSync> recognizer = sample::recognizer();
    const auto context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    sample::loadNumbers(context->getGrammarSet().get());
    context->setActive(true);
    recognizer->enableAdaptation();
    // Gathers 30 seconds of one word. The assertion inside ends the test when a round teaches
    // nothing, as the loop would otherwise never finish.
    while (recognizer->getAccumulatedAdaptationT() < 30000) {
        hear(*recognizer, sample::speech("nine"));
        ASSERT_GT(context->tokenCorrection(true, 0, 1, ""), 0);
    }
    EXPECT_TRUE(recognizer->performAdaptation());
    // The means have been pulled towards a single word, and still the three other words must be
    // recognised.
    EXPECT_EQ(hear(*recognizer, sample::speech()), "four seven two ");
}

TEST_F(VoiceTest, takesProfilesOfRecognizersWithOtherFeatures) {
    const Recognizer r = make();
    r.setProfile(newProfile("ann"));
    const float before = r.costOf("four-seven-two");
    const Ref<DbUserProfile> old = r.getProfile();
    const Ref<Properties> statistics = old->getFeatureProperties();
    // Vectors of 200 values take the place of the profile's own statistics, as if a front end with
    // another number of features had written them.
    const Vector<float> longer(200);
    for (const char* key : {"mean", "ivar"}) {
        statistics->setProperty(Ref<Property>(new PropertyVectorFloat(key, longer)).get());
    }
    // getFeatureProperties returns a copy, so the changed set has to be stored in the profile
    // again.
    old->setFeatureProperties(statistics.get());

    const Recognizer later = make();
    later.setProfile(old);
    // Statistics of the wrong length must neither fail nor have an effect: the cost is that of a
    // speaker who brings none.
    EXPECT_FLOAT_EQ(later.costOf("four-seven-two"), before);
}

TEST_F(VoiceTest, learnsEachGaussianByItselfWhenThereIsMuchSpeech) {
    const Recognizer r = make();
    const Ref<ModelerFeature> models(r.engine->getModelerFeature().get());
    const auto& plain = *dynamicCast<MixGaussMap>(models.get());
    r.setProfile(newProfile("ann"));
    const float before = r.costOf("four-seven-two");
    // The threshold is in milliseconds. One phrase gives more than 500, which is enough here to
    // adapt the Gaussians one by one. The result is then stored as mapSpeakerData and not as
    // mllrSpeakerData.
    r.engine->setMapThreshold(500);
    r.core->enableAdaptation();
    r.teach("four-seven-two");
    EXPECT_TRUE(r.core->performAdaptation());
    const float after = r.costOf("four-seven-two");
    EXPECT_LT(after, 0.9f * before);
    // Only the means may change. Otherwise, words that weren't taught would be recognised badly.
    const Ref<ModelerFeature> voice(r.engine->getModelerFeature().get());
    const auto& moved = *dynamicCast<MixGaussMap>(voice.get());
    for (int g = 0; g < plain.getGaussN(); ++g) {
        ASSERT_EQ(moved.getInvCovScalar(g, 0), plain.getInvCovScalar(g, 0));
        ASSERT_EQ(moved.getWeight(g), plain.getWeight(g));
    }
    Ref<DbUserProfile> profile = r.getProfile();
    EXPECT_TRUE(profile->hasOwnProperty("mapSpeakerData"));
    EXPECT_FALSE(profile->hasOwnProperty("mllrSpeakerData"));

    // What is learnt after the profile was finalised is added, and kept.
    r.core->finalizeAdaptation();
    // Finalising removes the gathered statistics but keeps the adapted models, on which the next
    // round builds.
    EXPECT_FALSE(r.getProfile()->hasOwnProperty("adaptationSpeakerData"));
    r.core->enableAdaptation();
    // The phrase is far shorter than 100 seconds, so this round can't move each Gaussian by itself
    // again. It has to refine the models stored by the first round.
    r.engine->setMapThreshold(100000);
    r.teach("four-seven-two");
    EXPECT_TRUE(r.core->performAdaptation());
    const float refined = r.costOf("four-seven-two");
    EXPECT_LT(refined, after);
    profile = stored(r.getProfile());
    // Only a profile that holds the results of both rounds gives a new recognizer the refined
    // cost.
    const Recognizer later = make();
    later.setProfile(profile);
    EXPECT_NEAR(later.costOf("four-seven-two"), refined, 0.01f) << "Models are stored rounded.";
}

TEST_F(VoiceTest, goesAPartOfTheWayHoweverOftenAWordIsSaid) {
    const Recognizer r = make();
    const Ref<ModelerFeature> models(r.engine->getModelerFeature().get());
    auto& plain = *dynamicCast<MixGaussMap>(models.get());
    r.engine->setGaussAdaptTree(treeWithoutSilence(models).get());
    // With a threshold of 0, the Gaussians are adapted one by one from the start.
    r.engine->setMapThreshold(0);
    r.engine->setMapWeight(40);
    r.setProfile(newProfile("ann"));
    r.core->enableAdaptation();
    while (r.core->getAccumulatedAdaptationT() < 20000) ASSERT_GT(r.teach("nine"), 0);
    EXPECT_TRUE(r.core->performAdaptation());

    const Ref<ModelerFeature> voice(r.engine->getModelerFeature().get());
    const auto& moved = *dynamicCast<MixGaussMap>(voice.get());
    const MixGauss& silence = plain.getMixture(plain.indexOf("/sil/"));
    int movedN = 0;
    for (int g = 0; g < plain.getGaussN(); ++g) {
        // The statistics of the unadapted models tell how many frames each Gaussian got and the
        // sum of these frames.
        const double mass = plain.requireAccus().getAccuMass(g);
        const Vector<double> sums = plain.requireAccus().getAccuMean(g);
        // Position of the Gaussian within the silence model. If that model begins at 10 and has 4
        // Gaussians, 9 gives -1, 10 to 13 give 0 to 3, and 14 gives 4; only 0 to 3 belong to it.
        const int inSilence = g - silence.firstGauss;
        const bool stays = mass == 0 || (inSilence >= 0 && inSilence < silence.gaussCount);
        double gone = 0;
        double whole = 0;
        for (int d = 0; d < plain.getDimN(); ++d) {
            const double mean{plain.getMeanScalar(g, d)};
            // The way leads from the old mean to the average of the frames heard. Gaussians that
            // must stay get 1 instead, which avoids a division by a mass of 0 and makes gone the
            // plain sum of their shifts.
            const double way = stays ? 1 : sums[d] / mass - mean;
            gone += way * (double{moved.getMeanScalar(g, d)} - mean);
            whole += way * way;
        }
        if (stays) {
            ASSERT_EQ(gone, 0) << g;
        }
        // Gaussians with a mass below 50 are left out, so the fraction is only checked where many
        // frames were heard.
        if (stays || mass < 50) continue;
        // The quotient is the part of the way that the mean has moved. With an old mean of 2 and
        // an average of 5, the new mean must be near 3, however many frames there were.
        EXPECT_NEAR(gone / whole, 1 / 3.0, 0.05) << g;
        ++movedN;
    }
    // Makes sure that the loop has compared a fair number of Gaussians.
    EXPECT_GT(movedN, 10);
}

TEST_F(VoiceTest, speakersOfOneGroupTeachOnlyThemselves) {
    const Recognizer r = make();
    const Ref<DbUserProfile> group(new DbUserProfile("group", true));
    r.setProfile(newProfile("ann"));
    r.core->enableAdaptation();
    r.teach("nine");
    // The group now owns statistics from one "nine", which its members inherit.
    copyVoice(r.getProfile(), "adaptationSpeakerData", group);
    const auto massOf = [](const Ref<DbUserProfile>& profile) {
        const Ref<Property> data = profile->getProperty("adaptationSpeakerData");
        return checkedCast<PropertyAdaptationData>(data.get())->getAccu()->getTotalMass();
    };
    // Taken before anyone else learns, as the mass that the group must keep.
    const ModelScore shared = massOf(group);
    for (const char* name : {"bob", "eve"}) {
        const Ref<DbUserProfile> profile = newProfile(name);
        // The parent is set first, so that the recognizer finds the group's statistics when it
        // gets the profile.
        profile->setParentProfile(group.get());
        r.setProfile(profile);
        r.core->enableAdaptation();
        r.teach("nine");
        const Ref<DbUserProfile> learnt = r.getProfile();
        EXPECT_EQ(massOf(group), shared) << name;
        // Each member has the group's share plus its own "nine": a shared mass of 50 gives about
        // 100. If the first member had added to the group, the second would get about 150.
        EXPECT_NEAR(massOf(learnt).toFloat(), 2 * shared.toFloat(), 3) << name;
    }
}

TEST_F(VoiceTest, ownVoiceCountsBeforeThatOfTheGroup) {
    const Recognizer r = make();
    r.engine->setMapThreshold(200);
    r.setProfile(newProfile("ann"));
    r.core->enableAdaptation();
    r.teach("nine");
    ASSERT_TRUE(r.core->performAdaptation());
    const Ref<DbUserProfile> group(new DbUserProfile("group", true));
    // The group gets finished models here, while the test before gave it statistics only.
    copyVoice(r.getProfile(), "mapSpeakerData", group);

    const Ref<DbUserProfile> bob = newProfile("bob");
    bob->setParentProfile(group.get());
    r.setProfile(bob);
    const float before = r.costOf("four-seven-two");
    // Bob says far less than this, so his own voice must take effect without models adapted
    // Gaussian by Gaussian.
    r.engine->setMapThreshold(100000);
    r.core->enableAdaptation();
    r.teach("four-seven-two");
    ASSERT_TRUE(r.core->performAdaptation());
    const float after = r.costOf("four-seven-two");
    EXPECT_NE(after, before);
    const Ref<DbUserProfile> learnt = r.getProfile();
    // Another speaker in between makes the engine drop Bob's voice, so it has to be built again
    // from his profile and that of the group.
    r.setProfile(newProfile("eve"));
    r.setProfile(learnt);
    EXPECT_FLOAT_EQ(r.costOf("four-seven-two"), after);

    // If a profile was finalised with the group's voice, learning goes on from there.
    const Ref<DbUserProfile> dan = newProfile("dan");
    dan->setParentProfile(group.get());
    r.setProfile(dan);
    r.core->finalizeAdaptation();
    // Sets the finalised profile again before learning goes on, as a new session would.
    r.setProfile(r.getProfile());
    r.core->enableAdaptation();
    r.teach("four-seven-two");
    ASSERT_TRUE(r.core->performAdaptation());
    // Dan began with the models of the group and must own a set of them in the end.
    EXPECT_TRUE(r.getProfile()->hasOwnProperty("mapSpeakerData"));
}

TEST_F(VoiceTest, isStoredWithTheModelsOfEverybody) {
    const Recognizer r = make();
    // Writes the engine, reads it back and returns the bytes of its models alone, so that other
    // stored settings don't disturb the comparison.
    const auto storedModels = [&] {
        const std::string bytes = written([&](ObjectOutputStream* out) { r.engine->write(out); });
        const Ref<RefObject> back = EngineAcoustic::readAndConstruct(streamOver(bytes).get());
        return written([&](ObjectOutputStream* out) {
            out->writeReference(checkedCast<EngineAcoustic>(back.get())->getModelerFeature());
        });
    };
    const std::string plain = storedModels();
    r.setProfile(newProfile("ann"));
    r.core->enableAdaptation();
    r.teach("four-seven-two");
    EXPECT_TRUE(r.core->performAdaptation());
    const Ref<ModelerFeature> models = r.engine->getModelerFeature();
    EXPECT_TRUE(storedModels() == plain);
    // Writing must not take the voice away from the running engine: it still uses the same adapted
    // models.
    EXPECT_EQ(r.engine->getModelerFeature(), models);
}

TEST_F(VoiceTest, forgetsWhatWasLearntWithOtherModels) {
    const Recognizer r = make();
    r.setProfile(newProfile("ann"));
    const float plain = r.costOf("four-seven-two");
    r.core->enableAdaptation();
    r.teach("four-seven-two");
    ASSERT_TRUE(r.core->performAdaptation());
    const Ref<DbUserProfile> learnt = r.getProfile();
    ASSERT_LT(r.costOf("four-seven-two"), 0.95f * plain);

    const Recognizer other = make();
    auto& models = *checkedCast<MixGaussMap>(other.engine->getModelerFeature().get());
    Vector<float> mean;
    models.getMean(0, mean);
    // One changed mean is enough to make these other models than those named in the profile. The
    // change is so small that the cost stays close to the plain one.
    mean[0] += 1;
    models.setMean(0, mean);
    other.setProfile(stored(learnt));
    EXPECT_NEAR(other.costOf("four-seven-two"), plain, 0.01f);
    EXPECT_EQ(other.core->getAccumulatedAdaptationT(), 0);

    // Older profiles don't tell for which models they were made.
    const Ref<DbUserProfile> old = stored(learnt);
    old->remove(kAdaptedModels);
    r.setProfile(old);
    EXPECT_NEAR(r.costOf("four-seven-two"), plain, 0.01f);
    // The transforms are ignored but not deleted as long as nothing new is learnt.
    EXPECT_TRUE(r.getProfile()->hasOwnProperty("mllrSpeakerData"))
        << "Its own recognizer needs it.";
    r.core->enableAdaptation();
    r.teach("nine");
    // New statistics belong to the present models. The old transforms don't fit them and have to
    // be gone once the phrase is taught.
    EXPECT_FALSE(r.getProfile()->hasOwnProperty("mllrSpeakerData"));
}

TEST_F(VoiceTest, beginsAnewWhereSilenceWasLost) {
    const Recognizer r = make();
    r.setProfile(newProfile("ann"));
    const float plain = r.costOf("four-seven-two");
    r.engine->setMapThreshold(500);
    r.core->enableAdaptation();
    r.teach("four-seven-two");
    ASSERT_TRUE(r.core->performAdaptation());
    const Ref<DbUserProfile> learnt = stored(r.getProfile());
    r.setProfile(learnt);
    // First shows that the stored voice works, so that its loss below can only come from the
    // change made to silence.
    EXPECT_LT(r.costOf("four-seven-two"), 0.95f * plain);

    const Ref<Property> data = learnt->getProperty(kMapData);
    MixGaussMap& models = *checkedCast<PropertyMapData>(data.get())->getModeler();
    const int silence = models.getMixture(models.indexOf("/sil/")).firstGauss;
    // Alters the models inside the profile. The weight of a silence Gaussian now differs from that
    // in the engine, as if silence had been adapted too.
    models.setWeight(silence, models.getWeight(silence) + 1);
    const Ref<UserProfile> shown(new UserProfile(learnt.get()));
    // The check can be made without setting the profile.
    EXPECT_FALSE(r.core->canUseVoice(shown.get()));
    r.setProfile(learnt);
    EXPECT_NEAR(r.costOf("four-seven-two"), plain, 0.01f);
    EXPECT_EQ(r.core->getAccumulatedAdaptationT(), 0);
    r.core->enableAdaptation();
    r.teach("nine");
    EXPECT_FALSE(r.getProfile()->hasOwnProperty(kMapData));
}

/// Data for other models are ignored, but the rest of the profile works.
TEST_F(VoiceTest, leavesOutWhatDoesNotFit) {
    const Recognizer r = make();
    r.setProfile(newProfile("eve"));
    const float plain = r.costOf("nine");
    r.core->enableAdaptation();
    r.teach("nine");
    const Ref<DbUserProfile> profile = newProfile("ann");
    // Claims that the data below were made for the right models, so only their shape can give them
    // away.
    profile->setProperty(r.getProfile()->getProperty(kAdaptedModels).get());
    // A single model with two dimensions, which doesn't fit the models of the engine.
    const Ref<MixGaussDiagMap32> foreign = build::makeModels({{"x", {{{0, 0}, {1, 1}, 0}}}}, false);
    // Creates the statistics that are stored as adaptationSpeakerData below.
    foreign->createAccus();
    const Ref<PropertyMapData> models(new PropertyMapData("mapSpeakerData"));
    models->setModeler(foreign.get());
    const Ref<PropertyMllrData> transforms(new PropertyMllrData("mllrSpeakerData"));
    transforms->setMllrMatrix(6, Matrix<double>(2, 3));
    const Ref<PropertyAdaptationData> statistics(
        new PropertyAdaptationData("adaptationSpeakerData"));
    statistics->setAccu(foreign->getAccus().get());
    // The casts give the three references a common type, which the list needs.
    for (Property* data :
         {static_cast<Property*>(models.get()), static_cast<Property*>(transforms.get()),
          static_cast<Property*>(statistics.get())}) {
        profile->setProperty(data);
    }
    profile->setProperty("recomputeMllrTree", 1);
    // The profile gets a set of its own before the next line changes a value in it.
    profile->setEngineProperties(Ref(new Properties).get());
    profile->getOwnEngineProperties()->setProperty("speedVsAccuracy", 0.25f);
    r.setProfile(profile);
    EXPECT_EQ(r.core->getSpeedVsAccuracy(), 0.25f);
    // The profile has just set 0.25. The cost is compared at 0.5 instead, so that only the foreign
    // data could make a difference.
    r.core->setSpeedVsAccuracy(0.5f);
    // Exactly equal, since no part of the foreign data may have touched the models.
    EXPECT_EQ(r.costOf("nine"), plain);
    r.core->enableAdaptation();
    EXPECT_GT(r.teach("nine"), 200);
}

// --- Stored forms

TEST(StoredEngine, readsEachVersionAsFarAsItGoes) {
    TessaronInit();
    const Ref<EngineAcoustic> engine(new EngineAcoustic(tinyHmms().get()));
    engine->setFeature(Ref(new FeatFeatureVector(2, 100)).get());
    engine->setAdaptConfidence(0.5f);
    // Set in milliseconds but stored in frames of 10 milliseconds, so 100000 appears as 10000 in
    // the bytes below. The threshold of 60000 is stored as 60 seconds.
    engine->setMaxAdaptationTime(100000);
    engine->setMapThreshold(60000);
    const auto read = [](const std::string& stored) {
        return Ref<EngineAcoustic>(checkedCast<EngineAcoustic>(
            EngineAcoustic::readAndConstruct(streamOver(stored).get()).get()));
    };
    const auto written = [](const Ref<EngineAcoustic>& e) {
        // The qualified name is needed because the lambda hides the function of the same name.
        return QEL::written([&](ObjectOutputStream* out) { e->write(out); });
    };
    // The bytes come from an engine that was itself read, and another round must reproduce them.
    const std::string bytes = written(read(written(engine)));
    EXPECT_TRUE(written(read(bytes)) == bytes);
    // Behind the weight, there are the confidence, the highest number of frames, the threshold in
    // seconds, the count and a flag.
    EXPECT_TRUE(bytes.ends_with(streamBytes(0.5f, 10000LL, 60.0f, 5000.0f, false)));
    // What each version from 10 to 14 lacks at the end. The tail has 4 + 8 + 4 + 4 + 1 = 21 bytes.
    // Version 11 added the confidence, which leaves 17; version 12 the frames and the threshold,
    // which leaves 5; version 13 the count, which leaves 1.
    const std::size_t tailSize[] = {21, 17, 5, 1, 0};
    for (int version = 10; version <= 14; ++version) {
        std::string older = bytes.substr(0, bytes.size() - tailSize[version - 10]);
        // The version is a four-byte number with the high byte first, so small values change only
        // the byte at index 3.
        older[3] = static_cast<char>(version);
        EXPECT_EQ(read(older)->getAdaptConfidence(), version == 10 ? 0.0f : 0.5f) << version;
        // One byte less must be noticed, also where the shorter text could pass for an older
        // version.
        EXPECT_THROW(read(older.substr(0, older.size() - 1)), IOException) << version;
    }
    // The neighbours of the accepted range. Version 8 is a form of its own, which the next test
    // reads.
    for (char version : {9, 15}) {
        std::string other = bytes;
        other[3] = version;
        EXPECT_THROW(read(other), IOException);
    }
}

/// In the oldest form, each part of the models is stored by itself.
TEST(StoredEngine, isPutTogetherFromTheOldestForm) {
    TessaronInit();
    const Ref<AttribMap> attribs(new AttribMap);
    AttribBinary::newInstance("voiced", attribs.get());
    const Ref<InstMap> units(new InstMap(attribs.get()));
    const Ref<Inst> voiced = InstBinary::newInstance("voiced", true, units.get());
    InstSymbol::newInstance("a", units->getIndex(voiced.get()), units.get());
    const Ref<TopoMap> topos(new TopoMap(units.get()));
    TopoFwd::newInstance("t", {1}, ModelScore(1), ModelScore(1), topos.get());
    const Ref<MixGaussDiagMap32> models =
        build::makeModels({{"a", {{{5, 0}, {1, 1}, 0}}}, {"b", {{{0, 5}, {1, 1}, 0}}}}, false);
    // Builds a tree with three leaves, of which only the last one differs. The topologies use 0
    // everywhere, as there is just one; the models use 1 there, which is "b".
    const auto treeOf = [&](Modeler* modeler, int whenVoiced) {
        const auto leaf = build::TreeBuilder::leaf;
        return build::TreeBuilder().make(units.get(), modeler, 0, 0,
                                         {leaf(0), leaf(0), leaf(whenVoiced)}, {});
    };
    const Ref<Inducer> topoInducer(treeOf(topos.get(), 0).get());
    const Ref<Inducer> modelInducer(treeOf(models.get(), 1).get());
    const Ref<Feature> feature(new FeatFeatureVector(2, 100));
    // The parts have to be written in just this order, as the reader expects them. The units were
    // built on the attributes and the topologies on the units, and they are stored in the same
    // sequence.
    const std::string stored = written([&](ObjectOutputStream* out) {
        out->write(8);
        out->writeReference(feature);
        out->write(0);
        attribs->save(out);
        units->saveShallow(out);
        topos->saveShallow(out);
        out->writeReference(topoInducer);
        out->writeReference(models);
        out->write(false);  // There is no selector.
        out->writeReference(modelInducer);
        out->write(0);  // There is no tree.
        for (int i = 0; i < 3; ++i) out->write(false);
        out->writeReference(Ref<FastMatch>());
        out->write(4.0f);
    });
    const Ref<RefObject> back = EngineAcoustic::readAndConstruct(streamOver(stored).get());

    auto* engine = checkedCast<EngineAcoustic>(back.get());
    EXPECT_EQ(engine->getFramesPerSecond(), 100);
    // The attribute unit was created first and has index 0, so "a" comes second.
    EXPECT_EQ(engine->getInstMap()->forName("a"), 1);
    const Ref<HmmMap> hmms = engine->getHmmMap();
    EXPECT_EQ(hmms->getModeler()->nameOf(1), "b");
    // Reading creates new objects, so the trees are compared by their bytes.
    const auto bytesOf = [](const Ref<Inducer>& inducer) {
        return written([&](ObjectOutputStream* out) { out->writeReference(inducer); });
    };
    EXPECT_TRUE(bytesOf(hmms->getTopoInducer()) == bytesOf(topoInducer));
    EXPECT_TRUE(bytesOf(hmms->getModelInducer()) == bytesOf(modelInducer));
}

TEST(StoredEngine, damagedFormsGiveAnExceptionOrASoundEngine) {
    const Ref<EngineAcoustic> engine(new EngineAcoustic(tinyHmms().get()));
    engine->setFeature(Ref(new FeatFeatureVector(2, 100)).get());
    // With a tree in the engine, the damage also reaches the stored form of the tree.
    const Ref<GaussAdaptTree> tree(
        new GaussAdaptTree(checkedCast<MixGaussMap>(engine->getModelerFeature().get())));
    tree->addAll();
    tree->build(0, 1, 1);
    engine->setGaussAdaptTree(tree.get());
    const std::string bytes = written([&](ObjectOutputStream* out) { engine->write(out); });
    const Ref<DbUserProfile> profile(new DbUserProfile("ann", false));
    const Ref<PropertyMllrData> transforms(new PropertyMllrData("mllrSpeakerData"));
    // Two rows and three columns suit features with two dimensions: a factor for each and an
    // offset.
    transforms->setMllrMatrix(0, Matrix<double>(2, 3));
    profile->setProperty(transforms.get());
    // Reading may throw. If it returns an engine, that engine must also get through setting a
    // voice and adapting, where a wrong index or size would show.
    forEachDamage(bytes, [&](const std::string& damaged) {
        const Ref<RefObject> back = EngineAcoustic::readAndConstruct(streamOver(damaged).get());
        auto* e = checkedCast<EngineAcoustic>(back.get());
        e->setProfile(profile.get());
        e->enableAdaptation(true);
        e->performAdaptation(profile.get());
    });
}

}  // namespace
}  // namespace QEL
