#include "client/facade/RuleGrammars.h"

#include <algorithm>
#include <utility>

#include "client/facade/GrammarSource.h"
#include "client/facade/HostText.h"
#include "grammar/GrammarSet.h"

namespace ORV {

using namespace QEL;

namespace {

/// Lists the first names. Names with blanks are quoted, also with hard blanks, as web pages have
/// them: these make one word of what looks like two.
std::string firstOf(const Array<String>& names) {
    constexpr int kShownN = 20;
    constexpr unsigned short kHardBlank = 0xA0;
    std::string list;
    for (int i = 0; i < std::min(names.size(), kShownN); ++i) {
        const bool hasBlank = names[i].indexOf(' ') >= 0 || names[i].indexOf(kHardBlank) >= 0;
        const char* const quote = hasBlank ? "\"" : "";
        list += (i > 0 ? ", " : "") + (quote + toHost(names[i])) + quote;
    }
    if (names.size() > kShownN) {
        list += " and " + std::to_string(names.size() - kShownN) + " others";
    }
    return list;
}

}  // namespace

void RuleGrammars::adopt() {
    postponed_.clear();
    reportedWords_ = reportedRules_ = {};
    isPrepared_ = false;
    loaded_.adopt();
}

int RuleGrammars::add(const char* source, When when) {
    if (!source || !*source) return 0;
    String name = fromHost(source);
    // The end mark, which `set` asks for, isn't part of the text.
    if (name.endsWith("\1")) name = name.substring(0, name.length() - 1);
    if (!engine_.recognizer) {
        log_.report("ERROR: can't add grammar: ", name, " [can't find recognizer]");
        return 0;
    }
    if (when != When::Now) log_.report("WARNING: postponed adding grammar: ", name);
    return give({Command::Reload, name}, when);
}

int RuleGrammars::remove(const char* name, When when) {
    if (!name || !*name || !engine_.recognizer) return 0;
    if (when != When::Now) log_.report("WARNING: postponed removing grammar: ", name);
    return give({Command::Remove, fromHost(name)}, when);
}

int RuleGrammars::setEnabled(const char* grammar, const char* rule, bool enabled, When when) {
    if (!grammar || !*grammar || !rule || !*rule) return 0;
    if (!engine_.recognizer) {
        log_.report("ERROR: can't ", LoadedGrammars::verb(enabled), " grammar: ", grammar, "<",
                    rule, "> [can't find recognizer]");
        return 0;
    }
    if (when != When::Now) {
        log_.report("WARNING: postponed ", enabled ? "enabling" : "disabling",
                    " grammar: ", grammar, "<", rule, ">");
    }
    return give({enabled ? Command::Enable : Command::Disable, fromHost(grammar), fromHost(rule)},
                when);
}

int RuleGrammars::set(const char* list, When when) {
    if (!list || !*list) return 0;
    const String grammars = fromHost(list);
    if (toHost(grammars) != list) {
        log_.report("WARNING: grammars are not in UTF-8 and may lack words: ", grammars);
    }
    if (!engine_.recognizer) {
        log_.report("ERROR: can't set grammars: ", grammars, " [can't find recognizer]");
        return 0;
    }
    if (when != When::Now) {
        log_.report("WARNING: postponed setting grammars: ", grammars);
        // Of two lists in a row only the last one counts.
        if (!postponed_.empty() && postponed_.back().kind == Command::SetAll) postponed_.pop_back();
        return give({Command::SetAll, grammars}, when);
    }
    runPostponed();
    const int isActive = execute({Command::SetAll, grammars});
    return prepare() ? isActive : 0;
}

bool RuleGrammars::prepare() {
    if (std::exchange(isPrepared_, true)) return true;
    if (!isActivityKnown_) updateActivity();
    if (!engine_.grammar || !engine_.grammarActive) return true;
    if (!loaded_.canActivate() && !loaded_.leaveOutBroken()) return false;
    reportSilence();
    return true;
}

void RuleGrammars::reportSilence() {
    if (!engine_.grammar) return;
    const Ref<IGrammarSet> grammars = engine_.grammar->getGrammarSet();
    const auto* set = dynamicCast<GrammarSet>(grammars);
    const Array<String> rules = set ? set->getCompiledRules()->listSilentRules() : Array<String>();
    if (rules != reportedRules_ && !rules.empty()) {
        log_.report("WARNING: can't hear rules that have no words or never end: ", firstOf(rules));
    }
    reportedRules_ = rules;
    const Array<String> words = engine_.grammar->getProblemWords();
    if (words != reportedWords_ && !words.empty()) {
        log_.report("WARNING: can't hear words without pronunciation: ", firstOf(words),
                    " [write \"five\", not \"Five\", \"5\" or \"five!\", each word by itself and "
                    "apostrophes straight, or add the word: //addWord WORD SPOKEN-FORM "
                    "\"SOUNDS\"]");
    }
    reportedWords_ = words;
}

int RuleGrammars::setAll(const String& list) {
    engine_.dictationActive = engine_.grammarActive = engine_.fsmActive = false;
    return loaded_.enableList(list);
}

int RuleGrammars::give(Command command, When when) {
    if (when != When::Now) {
        postponed_.push_back(std::move(command));
        return 1;
    }
    for (const Command& waiting : std::exchange(postponed_, {})) execute(waiting);
    // Updated when the grammars are used: thousands may be added one by one.
    isActivityKnown_ = false;
    return execute(command);
}

bool RuleGrammars::isWaitingForFiles() {
    return std::any_of(postponed_.begin(), postponed_.end(), [this](const Command& c) {
        if (c.kind == Command::SetAll) return loaded_.needsFiles(c.name);
        return c.kind == Command::Reload && !GrammarSource(c.name).isText();
    });
}

void RuleGrammars::runPostponed() {
    for (const Command& command : std::exchange(postponed_, {})) execute(command);
    updateActivity();
}

void RuleGrammars::updateActivity() {
    loaded_.updateActivity();
    isActivityKnown_ = true;
}

int RuleGrammars::execute(const Command& command) {
    isPrepared_ = false;
    std::string failure;
    try {
        loaded_.takeBack();
        return execute_(command, failure);
    } catch (...) {
        log_.report(failure, MessageLog::currentMessage(), "]");
    }
    return 0;
}

/// Should the command fail, `failure` gets the beginning of the line that reports it.
int RuleGrammars::execute_(const Command& command, std::string& failure) {
    const std::string name = toHost(command.name);
    const bool enabled = command.kind == Command::Enable;
    switch (command.kind) {
        case Command::SetAll:
            failure = "ERROR: can't set grammars: " + name + " [";
            return setAll(command.name);
        case Command::Reload:
            failure = "ERROR: can't load grammar: " + name + " [";
            return loaded_.load(command.name, true);
        case Command::Remove:
            if (command.name == "*") {
                failure = "ERROR: can't remove all grammars [";
                return loaded_.removeAll();
            }
            failure = "ERROR: can't remove grammar: " + name + " [";
            return loaded_.remove(command.name);
        case Command::Enable:
        case Command::Disable:
            if (command.name == "*" && command.rule == "*") {
                failure = std::string("ERROR: can't ") + LoadedGrammars::verb(enabled) +
                          " all grammars [";
                return loaded_.enableAll(enabled);
            }
            failure = std::string("ERROR: can't ") + LoadedGrammars::verb(enabled) +
                      " grammar: " + name + "<" + toHost(command.rule) + "> [";
            return loaded_.enable(command.name, command.rule, enabled);
    }
    return 0;
}

bool RuleGrammars::hasActive(When when) {
    if (!isActivityKnown_) updateActivity();
    if (when == When::Now) {
        try {
            const auto check = [](IRecognizerContext& context) {
                context.setActive(true);
                context.setActive(false);
            };
            if (engine_.dictation) check(*engine_.dictation);
            if (engine_.grammar && engine_.grammar->getGrammarSet()->listGrammars().size() > 0) {
                check(*engine_.grammar);
            }
            if (engine_.fsm) check(*engine_.fsm);
            reportSilence();
        } catch (...) {
            log_.report("ERROR: can't active rule grammars [", MessageLog::currentMessage(), "]");
        }
    }
    return engine_.isActive();
}

}  // namespace ORV
