#include "client/facade/RuleGrammars.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/FileInputStream.h"
#include "base/ObjectInputStream.h"
#include "client/facade/DRKQ1InputStream.h"
#include "client/facade/GrammarText.h"
#include "client/facade/GrammarWords.h"
#include "client/facade/PropertyText.h"
#include "grammar/RuleGrammarAbnf.h"
#include "grammar/RuleGrammarJsgf.h"
#include "grammar/RuleGrammarXml.h"

namespace ORV {

using namespace QEL;

namespace {

constexpr int kNotFound = -1;

int indexOf(const std::vector<String>& list, const String& text) {
    const auto it = std::find(list.begin(), list.end(), text);
    return it == list.end() ? kNotFound : static_cast<int>(it - list.begin());
}

/// Where the text of a grammar begins, behind a byte order mark and the line break with which a raw
/// string may open. `kNotFound` for the name of a file.
int textStart(const String& source) {
    int i = source.charAt(0) == 0xFEFF ? 1 : 0;
    while (source.charAt(i) == ' ' || source.charAt(i) == '\r' || source.charAt(i) == '\n') ++i;
    return source.charAt(i) == '#' || source.charAt(i) == '<' ? i : kNotFound;
}

bool isText(const String& source) { return textStart(source) != kNotFound; }

bool isReadable(const String& path) { return access(MessageLog::toHost(path).c_str(), R_OK) == 0; }

/// When a file was changed last, in nanoseconds, or 0.
long long changeTime(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return 0;
    return status.st_mtim.tv_sec * 1000000000LL + status.st_mtim.tv_nsec;
}

/// A grammar text that holds '|' comes in pieces when its end isn't marked.
bool isCutText(const Array<String>& pieces) {
    for (int i = 1; i < pieces.size(); ++i) {
        const String& rest = pieces[i];
        if (isText(pieces[i - 1]) && rest.length() > 0 && !isText(rest) && !rest.startsWith("-") &&
            !isReadable(rest)) {
            return true;
        }
    }
    return false;
}

bool hasPublicRule(const IRuleGrammar& grammar) {
    const Array<String> rules = grammar.listRuleNames();
    return std::any_of(rules.begin(), rules.end(),
                       [&](const String& rule) { return grammar.isRulePublic(rule); });
}

std::vector<Ref<IRuleGrammar>> grammarsOf(const IGrammarSet& set) {
    std::vector<Ref<IRuleGrammar>> grammars;
    for (const String& name : set.listGrammars()) grammars.push_back(set.getGrammar(name));
    return grammars;
}

/// Enables or disables a grammar that was just read into the set. One without its root rule can't
/// be, and leaves the set as it was before.
void switchNew(IGrammarSet& set, IRuleGrammar& grammar,
               const std::vector<Ref<IRuleGrammar>>& before, bool enabled) {
    try {
        grammar.setEnabled(enabled);
    } catch (...) {
        const String name = grammar.getGrammarName();
        const auto replaced =
            std::find_if(before.begin(), before.end(),
                         [&](const Ref<IRuleGrammar>& g) { return g->getGrammarName() == name; });
        if (replaced != before.end()) {
            set.putGrammar(replaced->get(), true);
        } else {
            set.removeGrammar(name);
        }
        throw;
    }
}

const char* verb(bool enabled) { return enabled ? "enable" : "disable"; }

}  // namespace

void RuleGrammars::adopt() {
    postponed_.clear();
    sources_.clear();
    names_.clear();
    fileTimes_.clear();
    reportedWords_ = {};
    isPrepared_ = false;
    if (!engine_.grammar) return;
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    for (const String& name : set->listGrammars()) {
        sources_.push_back(name);
        names_.push_back(name);
        engine_.grammarActive |= set->getGrammar(name)->isEnabled();
    }
}

// What the host asks for.

int RuleGrammars::add(const char* source, When when) {
    if (!source || !*source) return 0;
    const String name = MessageLog::fromHost(source);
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
    return give({Command::Remove, MessageLog::fromHost(name)}, when);
}

int RuleGrammars::setEnabled(const char* grammar, const char* rule, bool enabled, When when) {
    if (!grammar || !*grammar || !rule || !*rule) return 0;
    if (!engine_.recognizer) {
        log_.report("ERROR: can't ", verb(enabled), " grammar: ", grammar, "<", rule,
                    "> [can't find recognizer]");
        return 0;
    }
    if (when != When::Now) {
        log_.report("WARNING: postponed ", enabled ? "enabling" : "disabling",
                    " grammar: ", grammar, "<", rule, ">");
    }
    return give({enabled ? Command::Enable : Command::Disable, MessageLog::fromHost(grammar),
                 MessageLog::fromHost(rule)},
                when);
}

int RuleGrammars::set(const char* list, When when) {
    if (!list || !*list) return 0;
    const String grammars = MessageLog::fromHost(list);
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
    const int isActive = setAll(grammars);
    return prepare() ? isActive : 0;
}

bool RuleGrammars::prepare() {
    if (std::exchange(isPrepared_, true) || !engine_.grammar || !engine_.grammarActive) return true;
    if (!canActivate()) return false;
    reportProblemWords();
    return true;
}

bool RuleGrammars::canActivate() {
    try {
        engine_.grammar->setActive(true);
        engine_.grammar->setActive(false);
        return true;
    } catch (...) {
        log_.report("ERROR: can't active rule grammars [", MessageLog::currentMessage(), "]");
        return false;
    }
}

void RuleGrammars::disableBroken(const std::vector<String>& sources) {
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    std::vector<Ref<IRuleGrammar>> sound;
    const auto grammarOf = [&](const String& source) {
        return set->getGrammar(names_[static_cast<std::size_t>(indexOf(sources_, source))]);
    };
    for (const String& source : sources) grammarOf(source)->setEnabled(false);
    for (const String& source : sources) {
        const Ref<IRuleGrammar> grammar = grammarOf(source);
        grammar->setEnabled(true);
        if (canActivate()) {
            sound.push_back(grammar);
        } else {
            log_.report("WARNING: disabled broken grammar: ", source);
        }
        grammar->setEnabled(false);
    }
    for (const Ref<IRuleGrammar>& grammar : sound) grammar->setEnabled(true);
    engine_.grammarActive = !sound.empty();
}

void RuleGrammars::reportProblemWords() {
    static constexpr int kShownN = 20;
    if (!engine_.grammar) return;
    const Array<String> words = engine_.grammar->getProblemWords();
    if (words == reportedWords_) return;
    reportedWords_ = words;
    if (words.empty()) return;
    std::string list;
    for (int i = 0; i < std::min(words.size(), kShownN); ++i) {
        list += (i > 0 ? ", " : "") + MessageLog::toHost(words[i]);
    }
    if (words.size() > kShownN) {
        list += " and " + std::to_string(words.size() - kShownN) + " others";
    }
    log_.report("WARNING: can't hear words without pronunciation: ", list);
}

int RuleGrammars::give(Command command, When when) {
    if (when != When::Now) {
        postponed_.push_back(std::move(command));
        return 1;
    }
    runPostponed();
    const int result = execute(command);
    updateActivity();
    return result;
}

void RuleGrammars::runPostponed() {
    for (const Command& command : std::exchange(postponed_, {})) execute(command);
    updateActivity();
}

void RuleGrammars::updateActivity() {
    if (!engine_.grammar) return;
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    engine_.grammarActive = std::any_of(names_.begin(), names_.end(), [&](const String& name) {
        const Ref<IRuleGrammar> grammar = set->contains(name) ? set->getGrammar(name) : nullptr;
        return grammar && grammar->isEnabled();
    });
}

int RuleGrammars::execute(const Command& command) {
    isPrepared_ = false;
    std::string failure;
    try {
        return execute_(command, failure);
    } catch (...) {
        log_.report(failure, MessageLog::currentMessage(), "]");
    }
    return 0;
}

/// Names what it begins, for the report of a failure.
int RuleGrammars::execute_(const Command& command, std::string& failure) {
    const std::string name = MessageLog::toHost(command.name);
    const bool enabled = command.kind == Command::Enable;
    switch (command.kind) {
        case Command::SetAll:
            failure = "ERROR: can't set grammars: " + name + " [";
            return setAll(command.name);
        case Command::Reload:
            failure = "ERROR: can't load grammar: " + name + " [";
            return load(command.name, true);
        case Command::Remove:
            if (command.name == "*") {
                failure = "ERROR: can't remove all grammars [";
                return removeAll();
            }
            failure = "ERROR: can't remove grammar: " + name + " [";
            return remove(command.name);
        case Command::Enable:
        case Command::Disable:
            if (command.name == "*" && command.rule == "*") {
                failure = std::string("ERROR: can't ") + verb(enabled) + " all grammars [";
                return enableAll(enabled);
            }
            failure = std::string("ERROR: can't ") + verb(enabled) + " grammar: " + name + "<" +
                      MessageLog::toHost(command.rule) + "> [";
            return enable(command.name, command.rule, enabled);
    }
    return 0;
}

// How it is done.

int RuleGrammars::setAll(const String& list) {
    isPrepared_ = false;
    execute({Command::Disable, "*", "*"});
    engine_.dictationActive = engine_.grammarActive = engine_.fsmActive = false;
    const Array<String> sources = splitText(list, list.indexOf(1) >= 0 ? 1 : '|');
    if (isCutText(sources)) {
        log_.report(
            "WARNING: cut grammar text at '|' [a text that holds '|' must end with byte 1]");
    }
    std::vector<String> loaded;
    for (const String& source : sources) {
        if (!(source.length() > 0)) continue;
        try {
            if (load(source, false) && source.charAt(0) != '-') loaded.push_back(source);
        } catch (...) {
            log_.report("ERROR: can't load grammar: ", source, " [", MessageLog::currentMessage(),
                        "]");
        }
    }
    std::erase_if(loaded, [&](const String& source) {
        if (indexOf(sources_, source) != kNotFound) return false;
        log_.report("WARNING: replaced grammar by the next one of the same name: ", source);
        return true;
    });
    const bool hasOthers = loaded.size() > 1 || engine_.dictationActive || engine_.fsmActive;
    if (!loaded.empty() && hasOthers && !canActivate()) disableBroken(loaded);
    if (!engine_.isActive()) log_.report("WARNING: no grammar is active [nothing can be heard]");
    return engine_.isActive();
}

bool RuleGrammars::useOtherDecoder(const String& source) {
    if (engine_.dictation) {
        engine_.dictationActive = true;
        return true;
    }
    if (!engine_.fsm) return false;
    engine_.fsmActive = true;
    Array<unsigned long long> starts;
    const Array<String> pieces = splitText(source, '#');
    for (int i = 1; i < pieces.size(); ++i) {
        if (!(pieces[i].length() > 0)) continue;
        long long offset = 0;
        if (!pieces[i].getLong(offset)) offset = 0;
        pushBackUnique(starts, engine_.fsmInitialState + static_cast<unsigned long long>(offset));
    }
    if (starts.size() == 0) starts.pushBack(engine_.fsmInitialState);
    if (auto* fsm = dynamicCast<IRecognizerContextFsm>(engine_.fsm)) {
        fsm->defineStartingPoints(starts);
    } else if (auto* fsm2 = dynamicCast<IRecognizerContextFsm2>(engine_.fsm)) {
        fsm2->defineStartingPoints(starts);
    }
    return true;
}

int RuleGrammars::load(const String& source, bool reload) {
    if (!(source.length() > 0)) return 0;
    if (source.charAt(0) == '-') {
        if (!useOtherDecoder(source)) {
            log_.report("ERROR: can't load grammar: ", source,
                        " [can't find dictation, fsm decoders]");
            return 0;
        }
        log_.report("INFO: loaded grammar: ", source);
        return 1;
    }
    if (!engine_.grammar) {
        log_.report("ERROR: can't load grammar: ", source, " [can't find grammar decoder]");
        return 0;
    }

    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    const int known = indexOf(sources_, source);
    const String knownName =
        known == kNotFound ? String() : names_[static_cast<std::size_t>(known)];
    Ref<IRuleGrammar> earlier;
    if (known != kNotFound && set->contains(knownName)) earlier = set->getGrammar(knownName);
    const bool isEnabled = reload ? earlier && earlier->isEnabled() : true;

    Ref<IRuleGrammar> grammar = reload ? nullptr : earlier;
    if (!grammar) {
        const std::vector<Ref<IRuleGrammar>> before = grammarsOf(*set);
        grammar = read(source);
        if (!grammar) return 0;
        const String name = grammar->getGrammarName();
        switchNew(*set, *grammar, before, isEnabled);
        log_.report("INFO: loaded grammar: ", source);
        const RuleTable& rules = grammar->getRules();
        rules.forEach([&](unsigned int k) {
            if (!rules.valueAt(k)->isRedefined) return;
            log_.report("WARNING: only the last definition counts of rule: ", rules.keyAt(k));
        });
        if (!hasPublicRule(*grammar)) {
            log_.report("WARNING: grammar has no public rule: ", source);
        } else if (!isEnabled && known == kNotFound) {
            log_.report("WARNING: grammar is disabled until it is enabled or set: ", name);
        }
        // The old one leaves only now, so that a mistake in the new text costs nothing.
        if (earlier && !(name == knownName)) set->removeGrammar(knownName);
    } else if (const auto file = fileTimes_.find(MessageLog::toHost(source));
               file != fileTimes_.end() && file->second != changeTime(file->first)) {
        log_.report("WARNING: kept grammar as it was loaded [the file has changed since]: ",
                    source);
    }

    note(source, grammar->getGrammarName());
    grammar->setEnabled(isEnabled);
    if (isEnabled) engine_.grammarActive = true;
    return 1;
}

void RuleGrammars::note(const String& source, const String& name) {
    const int known = indexOf(sources_, source);
    const int named = indexOf(names_, name);
    if (known == kNotFound) {
        if (named == kNotFound) {
            sources_.push_back(source);
            names_.push_back(name);
        } else {
            sources_[static_cast<std::size_t>(named)] = source;
        }
    } else if (named != known) {
        names_[static_cast<std::size_t>(known)] = name;
        if (named != kNotFound) {
            sources_.erase(sources_.begin() + named);
            names_.erase(names_.begin() + named);
        }
    }
}

Ref<IRuleGrammar> RuleGrammars::read(const String& source) {
    const bool isFile = !isText(source);
    if (isFile && !isReadable(source)) {
        log_.report("ERROR: can't find grammar: ", source);
        return nullptr;
    }
    if (isFile) {
        const std::string path = MessageLog::toHost(source);
        fileTimes_[path] = changeTime(path);
    }
    IGrammarSet* set = engine_.grammar->getGrammarSet().get();
    try {
        if (isFile && (source.endsWith(".tn") || source.endsWith(".tn.gz"))) {
            const Ref<ObjectInputStream> in(new ObjectInputStream(
                DRKQ1InputStream::construct(Ref(new FileInputStream(source)).get()).get()));
            return RuleGrammarJsgfFactory::loadObject(in.get(), true, set);
        }
        const GrammarText text = isFile ? GrammarText::read(source)
                                        : GrammarText::of(source.substring(textStart(source)));
        addGrammarWords(text.reader().get(), engine_.grammar->getDictionary().get(), log_);
        const String uri = isFile ? String("file:") + source : String("file:-");
        switch (text.format()) {
            case GrammarText::Xml:
                return RuleGrammarXmlFactory::loadXml(text.bytes().get(), uri, "UTF-8", true, set);
            case GrammarText::Abnf:
                return RuleGrammarAbnfFactory::loadAbnf(text.bytes().get(), uri, "UTF-8", true,
                                                        set);
            case GrammarText::Jsgf:
                break;
        }
        return RuleGrammarJsgfFactory::loadJsgf(text.reader().get(), true, set);
    } catch (...) {
        log_.report("ERROR: can't load grammar: ", source, " [", MessageLog::currentMessage(), "]");
        return nullptr;
    }
}

int RuleGrammars::remove(const String& name) {
    if (!engine_.grammar) {
        log_.report("ERROR: can't remove grammar: ", name, " [can't find grammar decoder]");
        return 0;
    }
    const int i = indexOf(names_, name);
    if (i == kNotFound) {
        log_.report("ERROR: can't remove grammar: ", name, " [unknown grammar name]");
        return 0;
    }
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    if (set->contains(name)) set->removeGrammar(name);
    log_.report("INFO: removed grammar: ", name);
    sources_.erase(sources_.begin() + i);
    names_.erase(names_.begin() + i);
    return 1;
}

int RuleGrammars::removeAll() {
    if (!engine_.grammar) {
        log_.report("ERROR: can't remove all grammars [can't find grammar decoder]");
        return 0;
    }
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    for (const String& name : names_) {
        if (set->contains(name)) set->removeGrammar(name);
    }
    log_.report("INFO: removed all grammars");
    sources_.clear();
    names_.clear();
    return 1;
}

int RuleGrammars::enable(const String& grammar, const String& rule, bool enabled) {
    const auto refuse = [&](const char* reason) {
        log_.report("ERROR: can't ", verb(enabled), " grammar: ", grammar, "<", rule, "> [", reason,
                    "]");
        return 0;
    };
    if (!engine_.grammar) return refuse("can't find grammar decoder");
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    const Ref<IRuleGrammar> g = set->contains(grammar) ? set->getGrammar(grammar) : nullptr;
    if (!g) return refuse("unknown grammar name");
    if (rule == "*") {
        g->setEnabled(enabled);
    } else if (g->isRuleDefined(rule) && g->isRulePublic(rule)) {
        g->setEnabled(rule, enabled);
    } else {
        return refuse("unknown rule name");
    }
    log_.report("INFO: ", verb(enabled), "d grammar: ", grammar, "<", rule, ">");
    return 1;
}

int RuleGrammars::enableAll(bool enabled) {
    if (!engine_.grammar) {
        log_.report("ERROR: can't ", verb(enabled), " all grammars [can't find grammar decoder]");
        return 0;
    }
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    for (const String& name : names_) {
        if (set->contains(name)) set->getGrammar(name)->setEnabled(enabled);
    }
    log_.report("INFO: ", verb(enabled), "d all grammars");
    return 1;
}

bool RuleGrammars::hasActive(When when) {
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
            reportProblemWords();
        } catch (...) {
            log_.report("ERROR: can't active rule grammars [", MessageLog::currentMessage(), "]");
        }
    }
    return engine_.isActive();
}

int RuleGrammars::list(char* buffer, int size) const {
    if (!buffer || size < 1) return 0;
    *buffer = 0;
    if (!engine_.grammar) {
        log_.report("ERROR: can't list grammars [can't find ",
                    engine_.recognizer ? "grammar decoder]" : "recognizer]");
        return 0;
    }
    std::size_t room = static_cast<std::size_t>(size) - 1;
    const auto append = [&](const std::string& text) {
        if (text.size() > room) return false;
        room -= text.size();
        buffer = std::copy(text.begin(), text.end(), buffer);
        *buffer = 0;
        return true;
    };
    for (std::size_t i = 0; i < names_.size(); ++i) {
        if ((i > 0 && !append("|")) || !append(MessageLog::toHost(names_[i]))) return 0;
    }
    return 1;
}

}  // namespace ORV
