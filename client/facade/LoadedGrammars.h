#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/facade/GrammarEntries.h"
#include "client/facade/LoadedRecognizer.h"
#include "client/facade/MessageLog.h"

namespace ORV {

/// Which grammars the recognizer has, where they came from, and which of them are heard. Changes
/// are made at once, so only between utterances. Answers are 1 for success and 0 for failure, with
/// the reason in the log. What the recognizer itself refuses is thrown.
class LoadedGrammars {
public:
    LoadedGrammars(const MessageLog& log, LoadedRecognizer& engine) : log_(log), engine_(engine) {}

    /// Begins with the grammars that the recognizer brings along.
    void adopt();

    /// Loads and enables a list besides what is enabled. 0 when nothing of it can be heard.
    int enableList(const QEL::String& list);
    /// Whether `enableList` would read files.
    bool needsFiles(const QEL::String& list);
    /// One that is loaded already is only read again to reload it, or when it was broken.
    int load(const QEL::String& source, bool reload);
    int remove(const QEL::String& name);
    int removeAll();
    int enable(const QEL::String& grammar, const QEL::String& rule, bool enabled);
    int enableAll(bool enabled);
    /// The names, separated by '|', as far as the buffer goes.
    int list(char* buffer, int size) const;

    /// Has the context of the grammars listen when one of them is enabled.
    void updateActivity();
    /// Whether the context takes all that is enabled.
    bool canActivate();
    /// When it refuses, switches off the grammars that it refuses alone, so that the others are
    /// heard. False when none can be.
    bool leaveOutBroken();
    /// Before the next change, which may mend what was left out.
    void takeBack();

    static const char* verb(bool enabled) { return enabled ? "enable" : "disable"; }

private:
    using Entry = GrammarEntries::Entry;

    struct EnabledRules {
        explicit EnabledRules(const QEL::IRuleGrammar& source);

        QEL::String grammar;
        std::vector<QEL::String> names;
    };

    /// Why the context refuses what is enabled, or nothing.
    std::optional<std::string> tryToActivate();
    void reportRefusal(const std::string& reason) const;
    /// Like `load`, but nothing is thrown.
    bool tryToLoad(const QEL::String& source, bool reload);
    /// Reads those anew that use a grammar which was removed: they bring it back. False when there
    /// are none.
    bool bringBackUsed();
    /// Warns of what is probably a mistake in a grammar that was read.
    void reportMistakes(const QEL::IRuleGrammar& grammar, const QEL::String& source) const;
    /// The name that the host means. It may write that of a file as the path is, though characters
    /// such as '#' are escaped in it.
    QEL::String toName(const QEL::String& text) const;
    /// Listens with the dictation, or else with the stored machine from states such as "-#1#2" on.
    /// False when there is neither.
    bool useOtherDecoder(const QEL::String& source);
    void enable(const EnabledRules& rules);

    const MessageLog& log_;
    LoadedRecognizer& engine_;
    GrammarEntries entries_;
    std::size_t enabled_ = 0;  ///< The entry that was last found to be enabled.
    std::vector<EnabledRules> leftOut_;
};

}  // namespace ORV
