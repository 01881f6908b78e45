#pragma once

#include <optional>
#include <vector>

#include "client/facade/FacadeState.h"

namespace ORV {

/// Changes the speaker whose voice and words the recognizer knows. While an utterance is recognised
/// the changes wait, and are made before the next one. Callers hold the API mutex. Answers are 1
/// for success, also for what waits, and 0 for failure.
class SpeakerChanges {
public:
    explicit SpeakerChanges(FacadeState& state) : state_(state) {}

    /// Notes the speaker that `applyProfileId` is to bring. Drops the words that wait, since they
    /// were for the speaker before.
    void requestProfileId(const char* id);
    int applyProfileId();
    /// Whether a speaker is chosen whose profile can be kept here.
    bool hasSpeaker() const;
    int saveProfile() { return give(Command::Save); }
    int resetProfile() { return give(Command::Reset); }
    /// Notes the words that `applyProfileWords` or the next utterance is to bring.
    void requestProfileWords(const char* words);
    int applyProfileWords();
    const char* getProfileWords();
    /// Drops the words that wait. The profile says which ones count.
    void forgetWords();
    /// For a server that connects. "" while those of the profile have still to be read.
    QEL::String getKnownWords() const;
    void setKeepAttribute(bool keep);
    void setLearning(int level);

    /// Whether the next utterance brings another profile or other words.
    bool isWaiting() const;
    void runPostponed();
    /// Makes the changes that wait, unless an utterance is being recognised. Call it before
    /// something that builds on them.
    void catchUp();
    /// Brings the recognizer up to date for the utterance that begins.
    void prepareUtterance();
    /// Makes the changes that wait, for an utterance that only the speaker recognizer hears.
    void prepareSpeaker();
    ProfileTarget getTarget() const;
    /// What the speaker recognizer is to listen to, and for whom.
    SpeakerRecognition::Task getTask();

private:
    enum class Command { Save, Reset };
    /// A command that waits, with the speaker and the words for which it was given.
    struct Postponed {
        Command command;
        QEL::String profileId;
        std::optional<QEL::String> words;
    };

    /// Reads the words from the profile again if the host is to see them in another form.
    void updateWords();
    int applyWords(const QEL::String& words);
    void makeChanges();
    int give(Command command);
    int run(Command command);
    /// Does what follows from a change: another speaker brings other words, and ends the test of
    /// the speaker before.
    int takeOver(UserProfiles::Change change);

    FacadeState& state_;
    std::vector<Postponed> postponed_;
    bool wordsAreOutdated_ = false;  ///< Whether they have to be read from the profile again.
    std::optional<QEL::String> waitingWords_;  ///< For the next utterance and its speaker.
};

}  // namespace ORV
