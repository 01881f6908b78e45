#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/facade/LoadedRecognizer.h"
#include "client/facade/MessageLog.h"

namespace ORV {

/// The grammars of the loaded recognizer: which there are, which are active, and how the host
/// changes that. While an utterance is recognised its changes wait, and are made in their order
/// before the next one. Callers hold the API mutex.
class RuleGrammars {
public:
    enum class When { Now, BeforeNextUtterance };

    RuleGrammars(const MessageLog& log, LoadedRecognizer& engine) : log_(log), engine_(engine) {}

    /// Begins with the grammars that the recognizer brings along.
    void adopt();

    // Of the answers see `OrvDsrsRecognizer`: 1 also for what waits.
    int add(const char* source, When when);
    int remove(const char* name, When when);
    int setEnabled(const char* grammar, const char* rule, bool enabled, When when);
    int set(const char* list, When when);
    bool hasActive(When when);
    int list(char* buffer, int size) const;

    void runPostponed();
    /// After a change: prepares the context for what is enabled, so that the utterance needn't
    /// wait, and tells the log which words can't be heard. False when nothing can.
    bool prepare();

private:
    struct Command {
        enum Kind { SetAll, Reload, Remove, Enable, Disable } kind;
        QEL::String name;  ///< For `SetAll` the list.
        QEL::String rule{""};
    };

    /// Runs it now, behind those that wait, or keeps it.
    int give(Command command, When when);
    int execute(const Command& command);
    int execute_(const Command& command, std::string& failure);
    /// Which grammars are enabled decides whether their context listens.
    void updateActivity();

    /// Whether the context takes all that is enabled. The log says why not.
    bool canActivate();
    /// Of grammars that can't be active together, leaves those enabled that can alone.
    void disableBroken(const std::vector<QEL::String>& sources);
    void reportProblemWords();
    int setAll(const QEL::String& list);
    int load(const QEL::String& source, bool reload);
    /// Listens with the dictation, or else with the stored machine from states such as "-#1#2" on.
    /// False when there is neither.
    bool useOtherDecoder(const QEL::String& source);
    QEL::Ref<QEL::IRuleGrammar> read(const QEL::String& source);
    /// Remembers where a grammar came from.
    void note(const QEL::String& source, const QEL::String& name);
    int remove(const QEL::String& name);
    int removeAll();
    int enable(const QEL::String& grammar, const QEL::String& rule, bool enabled);
    int enableAll(bool enabled);

    const MessageLog& log_;
    LoadedRecognizer& engine_;
    std::vector<Command> postponed_;
    std::vector<QEL::String> sources_;
    std::vector<QEL::String> names_;              ///< One for each source.
    std::map<std::string, long long> fileTimes_;  ///< When files that were read had changed last.
    QEL::Array<QEL::String> reportedWords_;
    bool isPrepared_ = false;
};

}  // namespace ORV
