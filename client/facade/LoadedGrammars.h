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

    /// Loads the grammars of a list and enables them besides those that are enabled. 0 when none of
    /// them can be heard.
    int enableList(const QEL::String& list);
    /// Whether `enableList` would read files.
    bool needsFiles(const QEL::String& list);
    /// Loads a grammar. One that is loaded already is only read again with `reload`, or when it was
    /// broken.
    int load(const QEL::String& source, bool reload);
    int remove(const QEL::String& name);
    int removeAll();
    int enable(const QEL::String& grammar, const QEL::String& rule, bool enabled);
    int enableAll(bool enabled);
    /// Writes the names, separated by '|', as far as the buffer goes.
    int list(char* buffer, int size) const;

    /// Switches the context of the grammars on when one of them is enabled, and else off.
    void updateActivity();
    /// Whether the context takes all that is enabled.
    bool canActivate();
    /// When the context refuses the enabled grammars, switches off those that are broken, so that
    /// the others are heard. False when none can be.
    bool leaveOutBroken();
    /// Enables the grammars that `leaveOutBroken` has switched off. Call it before the next change,
    /// which may mend them.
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
    /// Reads the grammars again that import a grammar which was removed: that brings it back. False
    /// when there are none.
    bool bringBackUsed();
    /// Warns of what is probably a mistake in a grammar that was read.
    void reportMistakes(const QEL::IRuleGrammar& grammar, const QEL::String& source) const;
    /// The name of the grammar that the host means. For a grammar from a file, the host may write
    /// the path as it is, though the name has characters such as '#' escaped.
    QEL::String toName(const QEL::String& text) const;
    /// For a list without grammars: switches dictation on, or else the recognizer's stored state
    /// machine, which begins at states such as "-#1#2" names. False when there is neither.
    bool useOtherDecoder(const QEL::String& source);
    void enable(const EnabledRules& rules);
    static void keepSwitchedOff(const QEL::IRuleGrammar& earlier, QEL::IRuleGrammar& grammar);

    const MessageLog& log_;
    LoadedRecognizer& engine_;
    GrammarEntries entries_;
    std::size_t enabled_ = 0;  ///< The index of the entry that was last found to be enabled.
    std::vector<EnabledRules> leftOut_;
};

}  // namespace ORV
