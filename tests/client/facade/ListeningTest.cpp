#include <gmock/gmock.h>

#include <random>
#include <utility>

#include "client/facade/Host.h"
#include "client/segmenter/Utterances.h"
#include "recognition/DbUserProfile.h"
#include "recognition/SpeakerManager.h"
#include "recognition/UserProfile.h"

// Tests how the shipped recognizer adapts to the present speaker.
namespace {

using namespace QEL;
using testing::FloatNear;
using testing::Pointwise;

std::string noise(double seconds, int loudness) {
    std::minstd_rand random(1);
    std::vector<short> samples(static_cast<std::size_t>(seconds * 16000));
    for (short& s : samples) {
        s = static_cast<short>(static_cast<int>(random() % (2U * loudness)) - loudness);
    }
    return ORV::encode(samples, 1);
}

/// Does what a new process would do in which ann speaks.
class Session {
public:
    explicit Session(const std::string& store) : store_(store) {
        facade_.setProfilePathName(store.c_str());
        facade_.setLearning(1);
        EXPECT_TRUE(facade_.allocate("recognizer/en.tn.gz")) << host_.log();
        EXPECT_EQ(facade_.setRuleGrammars("#JSGF V1.0; grammar g;"
                                          "public <g> = (two | four | seven | nine)+;\x01"),
                  1)
            << host_.log();
        EXPECT_EQ(facade_.setProfileId("ann"), 1) << host_.log();
    }

    /// Returns whether the result was accepted.
    bool hear(const std::string& sound, float confidenceLevel = 0.5f) {
        facade_.setConfidenceLevel(confidenceLevel);
        host_.hear(sound);
        return host_.events().back().state == ORV_RESULT_ACCEPTED;
    }

    /// Saves the profile. Returns the mean of the speaker's cepstra, and behind it the mean's
    /// weight.
    std::vector<float> save() {
        EXPECT_EQ(facade_.saveProfile(), 1) << host_.log();
        const Ref<IUserProfile> profile =
            SpeakerManagerFactory::construct(store_.c_str())->getUserProfile("ann");
        const Ref<Properties> learnt = static_cast<const UserProfile*>(profile.get())
                                           ->getDbUserProfile()
                                           ->getFeatureProperties();
        const Vector<float> mean = learnt->get<PropertyVectorFloat>("cep.mean")->getValue();
        std::vector<float> all(mean.begin(), mean.end());
        all.push_back(static_cast<float>(learnt->getInt("cep.meanFrameN")));
        return all;
    }

private:
    const std::string store_;
    Host host_{false};
    OrvDsrsRecognizer& facade_ = host_.facade();
};

TEST(Listening, goesOnInTheNextProcess) {
    const TempDir directory;
    Session whole(directory / "whole");
    const std::vector<float> untaught = whole.save();
    EXPECT_TRUE(whole.hear(recording("four-seven-two")));
    EXPECT_TRUE(whole.hear(recording("nine")));
    const std::vector<float> taught = whole.save();
    EXPECT_GT(taught.back(), untaught.back() + 100);

    for (const char* name : {"four-seven-two", "nine"}) {
        Session part(directory / "parts");
        EXPECT_TRUE(part.hear(recording(name)));
        part.save();
    }
    // The values differ a little, since the front end adds random noise.
    EXPECT_THAT(Session(directory / "parts").save(), Pointwise(FloatNear(0.3f), taught));
}

TEST(Listening, learnsFromTheSpeakerAlone) {
    const TempDir directory;
    Session session(directory / "store");
    const float untaughtWeight = session.save().back();
    EXPECT_TRUE(session.hear(recording("four-seven-two")));
    const std::vector<float> taught = session.save();
    const struct {
        const char* what;
        std::string sound;
        float confidenceLevel;
        bool isAccepted;
    } cases[] = {
        {"too unsure for the host", recording("nine"), 1.5f, false},
        {"soft noise", noise(3, 30), 0.5f, false},
        {"loud noise", noise(3, 3000), 0.5f, false},
        {"silence", std::string(96000, '\0'), 0.5f, false},
        {"a word after a long pause", noise(6, 30) + recording("nine"), 0.5f, true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(session.hear(c.sound, c.confidenceLevel), c.isAccepted) << c.what;
        std::vector<float> now = session.save();
        // Perhaps somebody else speaks now, whom the mean doesn't fit.
        EXPECT_EQ(std::exchange(now.back(), taught.back()), untaughtWeight) << c.what;
        EXPECT_THAT(now, Pointwise(FloatNear(0.01f), taught)) << c.what;
    }
    EXPECT_TRUE(session.hear(recording("nine")));
    EXPECT_GT(session.save().back(), untaughtWeight);
}

}  // namespace
