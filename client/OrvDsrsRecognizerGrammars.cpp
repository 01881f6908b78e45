// What the host wants to hear.

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/FileInputStream.h"
#include "base/ObjectInputStream.h"
#include "base/Tokenizer.h"
#include "client/OrvDsrsRecognizer.h"
#include "client/facade/DRKQ1InputStream.h"
#include "client/facade/GrammarText.h"
#include "grammar/RuleGrammarAbnf.h"
#include "grammar/RuleGrammarJsgf.h"
#include "grammar/RuleGrammarXml.h"

using namespace QEL;

namespace {

constexpr int kNotFound = -1;

int indexOf(const std::vector<String>& list, const String& text) {
    const auto it = std::find(list.begin(), list.end(), text);
    return it == list.end() ? kNotFound : static_cast<int>(it - list.begin());
}

const char* verb(bool enabled) { return enabled ? "enable" : "disable"; }

Ref<SyntaxTable> wordLineSyntax() {
    static const Ref<SyntaxTable> table = [] {
        const Ref<SyntaxTable> t(new SyntaxTable);
        t->plainSyntax();
        t->setClassOf('"', SyntaxTable::Quote);
        return t;
    }();
    return table;
}

}  // namespace

int OrvDsrsRecognizer::addRuleGrammar(const char* source) {
    if (!source || !*source) return 0;
    const std::lock_guard api(apiMutex_);
    const String name = toString(source);
    if (!engine_.recognizer) {
        report("ERROR: can't add grammar: ", name, " [can't find recognizer]");
        return 0;
    }
    if (isRecognizing()) report("WARNING: postponed adding grammar: ", name);
    return run({Command::Reload, name});
}

int OrvDsrsRecognizer::removeRuleGrammar(const char* name) {
    if (!name || !*name) return 0;
    const std::lock_guard api(apiMutex_);
    if (!engine_.recognizer) return 0;
    if (isRecognizing()) report("WARNING: postponed removing grammar: ", name);
    return run({Command::Remove, toString(name)});
}

int OrvDsrsRecognizer::setRuleGrammarEnabled(const char* grammar, const char* rule, bool enabled) {
    if (!grammar || !*grammar || !rule || !*rule) return 0;
    const std::lock_guard api(apiMutex_);
    if (!engine_.recognizer) {
        report("ERROR: can't ", verb(enabled), " grammar: ", grammar, "<", rule,
               "> [can't find recognizer]");
        return 0;
    }
    if (isRecognizing()) {
        report("WARNING: postponed ", enabled ? "enabling" : "disabling", " grammar: ", grammar,
               "<", rule, ">");
    }
    return run({enabled ? Command::Enable : Command::Disable, toString(grammar), toString(rule)});
}

int OrvDsrsRecognizer::setRuleGrammars(const char* list) {
    if (!list || !*list) return 0;
    const std::lock_guard api(apiMutex_);
    const String grammars = toString(list);
    if (!engine_.recognizer) {
        report("ERROR: can't set grammars: ", grammars, " [can't find recognizer]");
        return 0;
    }
    pendingGrammars_ = grammars;
    if (isRecognizing()) {
        report("WARNING: postponed setting grammars: ", grammars);
        return 1;
    }
    applyPendingGrammars();
    return engine_.isActive();
}

/// Runs it now, or before the next utterance.
int OrvDsrsRecognizer::run(Command command) {
    if (isRecognizing()) {
        commands_.push_back(std::move(command));
        return 1;
    }
    interpretCommands_();
    const int result = execute(command);
    interpretCommands_();
    return result;
}

void OrvDsrsRecognizer::interpretCommands_() {
    for (const Command& command : std::exchange(commands_, {})) execute(command);
    if (!engine_.grammar) return;
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    engine_.grammarActive =
        std::any_of(grammarNames_.begin(), grammarNames_.end(), [&](const String& name) {
            const Ref<IRuleGrammar> grammar = set->contains(name) ? set->getGrammar(name) : nullptr;
            return grammar && grammar->isEnabled();
        });
}

int OrvDsrsRecognizer::execute(const Command& command) {
    const bool enabled = command.kind == Command::Enable;
    std::string failure;
    try {
        switch (command.kind) {
            case Command::Reload:
                failure = "ERROR: can't load grammar: " + toHost(command.name) + " [";
                return addRuleGrammar_(command.name, true);
            case Command::Remove:
                if (command.name == "*") {
                    failure = "ERROR: can't remove all grammars [";
                    return removeAllRuleGrammars_();
                }
                failure = "ERROR: can't remove grammar: " + toHost(command.name) + " [";
                return removeRuleGrammar_(command.name);
            case Command::Enable:
            case Command::Disable:
                if (command.name == "*" && command.rule == "*") {
                    failure = std::string("ERROR: can't ") + verb(enabled) + " all grammars [";
                    return setAllRuleGrammarsEnabled_(enabled);
                }
                failure = std::string("ERROR: can't ") + verb(enabled) +
                          " grammar: " + toHost(command.name) + "<" + toHost(command.rule) + "> [";
                return setRuleGrammarEnabled_(command.name, command.rule, enabled);
        }
    } catch (...) {
        report(failure, currentMessage(), "]");
    }
    return 0;
}

void OrvDsrsRecognizer::applyPendingGrammars() {
    const String list = std::exchange(pendingGrammars_, String(""));
    if (!(list.length() > 0)) return;
    execute({Command::Disable, "*", "*"});
    engine_.dictationActive = engine_.grammarActive = engine_.fsmActive = false;
    for (const String& source : split(list, list.indexOf(1) >= 0 ? 1 : '|')) {
        if (!(source.length() > 0)) continue;
        try {
            addRuleGrammar_(source, false);
        } catch (...) {
            report("ERROR: can't load grammar: ", source, " [", currentMessage(), "]");
        }
    }
}

bool OrvDsrsRecognizer::useOtherDecoder(const String& source) {
    if (engine_.dictation) {
        engine_.dictationActive = true;
        return true;
    }
    if (!engine_.fsm) return false;
    engine_.fsmActive = true;
    Array<unsigned long long> starts;
    const Array<String> pieces = split(source, '#');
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

int OrvDsrsRecognizer::addRuleGrammar_(const String& source, bool reload) {
    if (!(source.length() > 0)) return 0;
    if (source.charAt(0) == '-') {
        if (!useOtherDecoder(source)) {
            report("ERROR: can't load grammar: ", source, " [can't find dictation, fsm decoders]");
            return 0;
        }
        report("INFO: loaded grammar: ", source);
        return 1;
    }
    if (!engine_.grammar) {
        report("ERROR: can't load grammar: ", source, " [can't find grammar decoder]");
        return 0;
    }

    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    const int known = indexOf(grammarSources_, source);
    const String knownName =
        known == kNotFound ? String() : grammarNames_[static_cast<std::size_t>(known)];
    Ref<IRuleGrammar> earlier;
    if (known != kNotFound && set->contains(knownName)) earlier = set->getGrammar(knownName);
    const bool isEnabled = reload ? earlier && earlier->isEnabled() : true;

    Ref<IRuleGrammar> grammar = reload ? nullptr : earlier;
    if (!grammar) {
        grammar = loadGrammar(source);
        if (!grammar) return 0;
        report("INFO: loaded grammar: ", source);
        // The old one leaves only now, so that a mistake in the new text costs nothing.
        if (earlier && !(grammar->getGrammarName() == knownName)) set->removeGrammar(knownName);
    }

    noteGrammar(source, grammar->getGrammarName());
    grammar->setEnabled(isEnabled);
    if (isEnabled) engine_.grammarActive = true;
    return 1;
}

void OrvDsrsRecognizer::noteGrammar(const String& source, const String& name) {
    const int known = indexOf(grammarSources_, source);
    const int named = indexOf(grammarNames_, name);
    if (known == kNotFound) {
        if (named == kNotFound) {
            grammarSources_.push_back(source);
            grammarNames_.push_back(name);
        } else {
            grammarSources_[static_cast<std::size_t>(named)] = source;
        }
    } else if (named != known) {
        grammarNames_[static_cast<std::size_t>(known)] = name;
        if (named != kNotFound) {
            grammarSources_.erase(grammarSources_.begin() + named);
            grammarNames_.erase(grammarNames_.begin() + named);
        }
    }
}

Ref<IRuleGrammar> OrvDsrsRecognizer::loadGrammar(const String& source) {
    const bool isText = source.charAt(0) == '#' || source.charAt(0) == '<';
    if (!isText && access(toHost(source).c_str(), R_OK) != 0) {
        report("ERROR: can't find grammar: ", source);
        return nullptr;
    }
    IGrammarSet* set = engine_.grammar->getGrammarSet().get();
    try {
        if (!isText && (source.endsWith(".tn") || source.endsWith(".tn.gz"))) {
            const Ref<ObjectInputStream> in(new ObjectInputStream(
                DRKQ1InputStream::construct(Ref(new FileInputStream(source)).get()).get()));
            return RuleGrammarJsgfFactory::loadObject(in.get(), true, set);
        }
        const ORV::GrammarText text =
            isText ? ORV::GrammarText::of(source) : ORV::GrammarText::read(source);
        addWords(text.reader().get());
        const String uri = isText ? String("file:-") : String("file:") + source;
        switch (text.format()) {
            case ORV::GrammarText::Xml:
                return RuleGrammarXmlFactory::loadXml(text.bytes().get(), uri, "UTF-8", true, set);
            case ORV::GrammarText::Abnf:
                return RuleGrammarAbnfFactory::loadAbnf(text.bytes().get(), uri, "UTF-8", true,
                                                        set);
            case ORV::GrammarText::Jsgf:
                break;
        }
        return RuleGrammarJsgfFactory::loadJsgf(text.reader().get(), true, set);
    } catch (...) {
        report("ERROR: can't load grammar: ", source, " [", currentMessage(), "]");
        return nullptr;
    }
}

void OrvDsrsRecognizer::addWords(IReader* text) {
    static const String kAddWord = "//addWord";
    int addedN = 0;
    try {
        const Ref<IDictionary> dictionary = engine_.grammar->getDictionary();
        for (String line = text->getLine(); !line.isNull(); line = text->getLine()) {
            if (!line.startsWith(kAddWord)) continue;
            const String entry = line.substring(kAddWord.length()).trim();
            StringTokenizer tokenizer(entry, wordLineSyntax().get());
            Array<String> tokens;
            while (tokenizer.nextToken() == Tokenizer::kWord)
                tokens.pushBack(tokenizer.getLexeme());
            if (tokens.size() < 2) {
                report("WARNING: detected illegal word (missing spoken form): ", line.trim());
                continue;
            }
            Ref<IWord> word;
            if (tokens.size() == 2) {
                word = WordFactory::construct(tokens[0], tokens[1]);
            } else {
                Array<String> prons;
                prons.pushBack(tokens[2]);
                double cost = 0;
                if (tokens.size() == 3) {
                    word = WordFactory::construct(tokens[0], tokens[1], prons);
                } else {
                    tokens[3].getDouble(cost);
                    Array<float> costs;
                    costs.pushBack(static_cast<float>(cost));
                    word = WordFactory::construct(tokens[0], tokens[1], prons, costs);
                }
            }
            if (!dictionary->checkWord(word.get())) {
                report("WARNING: detected illegal word (illegal spoken form): ", line.trim());
                continue;
            }
            dictionary->addWord(word.get());
            ++addedN;
        }
        report("INFO: added ", addedN, " words");
    } catch (...) {
        report("ERROR: can't add words [", currentMessage(), "]");
    }
}

int OrvDsrsRecognizer::removeRuleGrammar_(const String& name) {
    if (!engine_.grammar) {
        report("ERROR: can't remove grammar: ", name, " [can't find grammar decoder]");
        return 0;
    }
    const int i = indexOf(grammarNames_, name);
    if (i == kNotFound) {
        report("ERROR: can't remove grammar: ", name, " [unknown grammar name]");
        return 0;
    }
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    if (set->contains(name)) set->removeGrammar(name);
    report("INFO: removed grammar: ", name);
    grammarSources_.erase(grammarSources_.begin() + i);
    grammarNames_.erase(grammarNames_.begin() + i);
    return 1;
}

int OrvDsrsRecognizer::removeAllRuleGrammars_() {
    if (!engine_.grammar) {
        report("ERROR: can't remove all grammars [can't find grammar decoder]");
        return 0;
    }
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    for (const String& name : grammarNames_) {
        if (set->contains(name)) set->removeGrammar(name);
    }
    report("INFO: removed all grammars");
    grammarSources_.clear();
    grammarNames_.clear();
    return 1;
}

int OrvDsrsRecognizer::setRuleGrammarEnabled_(const String& grammar, const String& rule,
                                              bool enabled) {
    const auto refuse = [&](const char* reason) {
        report("ERROR: can't ", verb(enabled), " grammar: ", grammar, "<", rule, "> [", reason,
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
    report("INFO: ", verb(enabled), "d grammar: ", grammar, "<", rule, ">");
    return 1;
}

int OrvDsrsRecognizer::setAllRuleGrammarsEnabled_(bool enabled) {
    if (!engine_.grammar) {
        report("ERROR: can't ", verb(enabled), " all grammars [can't find grammar decoder]");
        return 0;
    }
    const Ref<IGrammarSet> set = engine_.grammar->getGrammarSet();
    for (const String& name : grammarNames_) {
        if (set->contains(name)) set->getGrammar(name)->setEnabled(enabled);
    }
    report("INFO: ", verb(enabled), "d all grammars");
    return 1;
}

bool OrvDsrsRecognizer::hasActiveRuleGrammars() {
    const std::lock_guard api(apiMutex_);
    if (!isRecognizing()) {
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
        } catch (...) {
            report("ERROR: can't active rule grammars [", currentMessage(), "]");
        }
    }
    return engine_.isActive();
}

int OrvDsrsRecognizer::listRuleGrammars(char* buffer, int size) {
    if (!buffer || size < 1) return 0;
    *buffer = 0;
    const std::lock_guard api(apiMutex_);
    if (!engine_.grammar) {
        report("ERROR: can't list grammars [can't find ",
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
    for (std::size_t i = 0; i < grammarNames_.size(); ++i) {
        if ((i > 0 && !append("|")) || !append(toHost(grammarNames_[i]))) return 0;
    }
    return 1;
}
