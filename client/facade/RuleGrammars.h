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

    // Of the answers see `OrvDsrsRecognizer`: 1 also for what waits.
    int add(const char* source, When when);
    int remove(const char* name, When when);
    int setEnabled(const char* grammar, const char* rule, bool enabled, When when);
    int set(const char* list, When when);
    bool hasActive(When when);
    int list(char* buffer, int size) const { return loaded_.list(buffer, size); }

    /// Whether what waits would read files, which may still change until the next utterance.
    bool isWaitingForFiles();
    void runPostponed();
    /// After a change: prepares the context for what is enabled, so that the utterance needn't
    /// wait, and tells the log what can't be heard. False when nothing can.
    bool prepare();

private:
    struct Command {
        enum Kind { SetAll, Reload, Remove, Enable, Disable } kind;
        QEL::String name;  ///< For `SetAll` the list.
        QEL::String rule{""};
    };

    /// Runs the command now, behind those that wait, or keeps it.
    int give(Command command, When when);
    int execute(const Command& command);
    int execute_(const Command& command, std::string& failure);
    int setAll(const QEL::String& list);
    void updateActivity();
    /// Tells the log what can't be heard, unless it was told before.
    void reportSilence();

    const MessageLog& log_;
    LoadedRecognizer& engine_;
    LoadedGrammars loaded_;
    std::vector<Command> postponed_;
    QEL::Array<QEL::String> reportedWords_, reportedRules_;
    bool isPrepared_ = false;
    bool isActivityKnown_ = true;  ///< Whether the context of the grammars is known to be needed.
};

}  // namespace ORV
