#pragma once

#include <string>
#include <vector>

#include "client/facade/LoadedGrammars.h"

namespace ORV {

/// How the host changes the grammars of the loaded recognizer. While an utterance is recognised its
/// changes wait, and are made in their order before the next one. Callers hold the API mutex.
class RuleGrammars {
public:
    enum class When { Now, BeforeNextUtterance };

    RuleGrammars(const MessageLog& log, LoadedRecognizer& engine)
        : log_(log), engine_(engine), loaded_(log, engine) {}

    /// Begins with the grammars that the recognizer brings along.
    void adopt();

    // Answers are those of `OrvDsrsRecognizer`: 1 also for a change that waits.
    int add(const char* source, When when);
    int remove(const char* name, When when);
    int setEnabled(const char* grammar, const char* rule, bool enabled, When when);
    int set(const char* list, When when);
    bool hasActive(When when);
    int list(char* buffer, int size) const { return loaded_.list(buffer, size); }

    /// Whether a change that waits will read files. They may still change until the next utterance.
    bool isWaitingForFiles();
    void runPostponed();
    /// Gets the context ready for the enabled grammars, so that the next utterance needn't wait.
    /// Tells the log what can't be heard. False when nothing can.
    bool prepare();

private:
    struct Command {
        enum Kind { SetAll, Reload, Remove, Enable, Disable } kind;
        QEL::String name;  ///< For `SetAll`, the list.
        QEL::String rule{""};
    };

    /// Runs the command now, after those that wait, or keeps it for the next utterance.
    int give(Command command, When when);
    int execute(const Command& command);
    int execute_(const Command& command, std::string& failure);
    int setAll(const QEL::String& list);
    void updateActivity();
    /// Tells the log which words and rules can't be heard, but each only once.
    void reportSilence();

    const MessageLog& log_;
    LoadedRecognizer& engine_;
    LoadedGrammars loaded_;
    std::vector<Command> postponed_;
    QEL::Array<QEL::String> reportedWords_, reportedRules_;
    bool isPrepared_ = false;
    /// False after a change, until the context of the grammars was switched on or off for it.
    bool isActivityKnown_ = true;
};

}  // namespace ORV
