/*
 * Keeps one named grammar as a table from rule names to RuleData, and converts between that form
 * and trees of IRule nodes. Two vocabularies back the data: one for tokens, which construct and
 * loadObject take from the grammar set, and the grammar's own stringTable, which RuleData refers
 * to by index. Changes to rules require an unlocked grammar and raise contentId, so that a changed
 * grammar can be told from its former state. The stream functions must agree on the order of
 * fields. The remaining helpers work on trees alone, collecting tokens and tags or printing a tree
 * for debugging.
 */
#include "grammar/RuleGrammar.h"

#include "base/ObjectOutputStream.h"
#include "base/StringBuffer.h"
#include "grammar/Rule.h"
#include "grammar/RuleGrammarProxy.h"

namespace QEL {

namespace {

// Ends the stream form of a grammar. The reader checks it last, which reveals that it has got out
// of step with the writer.
constexpr int kMagic = 12345;
/// The most that is reserved ahead, whatever a file claims.
constexpr int kMaxReserve = 1 << 16;

// Only ever raises the capacity, because the token vocabulary may be shared and already have room
// for more than this grammar needs.
template <class I>
void reserve(IndexSet<I, String>& texts, int n) {
    const I capacity = static_cast<I>(std::min(n, kMaxReserve));
    if (capacity > texts.getCapacity()) texts.setCapacity(capacity);
}

/// Calls onToken and onTag in the order of the text, each tag before what it encloses.
template <class OnToken, class OnTag>
void walkRule(const IRule* rule, const OnToken& onToken, const OnTag& onTag) {
    // Nodes visited before the refusal have already reached the callbacks, so a caller's array may
    // hold part of the result when this throws.
    const auto refuse = [] {
        QEL_THROW(IllegalArgumentException,
                  "Function does not allow for IRuleCount and IRuleName.");
    };
    // Children come through here as well, so a null anywhere in the tree is refused, not skipped.
    if (!rule) return refuse();
    const auto walk = [&](const Ref<IRule>& r) { walkRule(r.get(), onToken, onTag); };
    visitRule(*rule, RuleVisitor{
                         [&](const RuleParse& parse) { walk(parse.rule); },
                         [&](const RuleTag& tag) {
                             // Calling onTag before the descent gives outer tags first: tag "a"
                             // around tag "b" around a token yields a, then b.
                             onTag(tag.tag);
                             walk(tag.rule);
                         },
                         [&](const RuleToken& token) { onToken(token.text); },
                         [&](const RuleSequence& sequence) {
                             for (const Ref<IRule>& r : sequence.rules) walk(r);
                         },
                         [&](const RuleAlternatives& alternatives) {
                             // Each alternative is walked, whichever one a parse took, so the
                             // result holds the words of all branches.
                             for (const Ref<IRule>& r : alternatives.rules()) walk(r);
                         },
                         [](const RuleName& name) {
                             // These two names contribute no words or tags. Only the simple name
                             // is compared, and GARBAGE is refused like an ordinary reference.
                             if (name.simpleRuleName == "NULL" || name.simpleRuleName == "VOID")
                                 return;
                             QEL_THROW(
                                 IllegalArgumentException,
                                 "Function does not allow for an IRuleName other than <NULL> or "
                                 "<VOID>.");
                         },
                         [&](const IRule&) { refuse(); },
                     });
}

// Recurses through toStringDebug for the children. Two rules give "RuleSequence([r1, r2])", and
// with weights "RuleAlternatives([r1, r2], [w1, w2])". An empty list of rules gives "()" and
// leaves out the weights.
String debugText(const char* kind, const Array<Ref<IRule>>& rules, const Array<float>* weights) {
    StringBuffer text(64);
    text->append(kind);
    if (rules.empty()) {
        text->append("()");
        return text;
    }
    text->append("([");
    for (int i = 0; i < rules.size(); ++i) {
        if (i) text->append(", ");
        text->append(RuleGrammar::toStringDebug(rules[i].get()));
    }
    if (weights && !weights->empty()) {
        text->append("], [");
        for (int i = 0; i < weights->size(); ++i) {
            if (i) text->append(", ");
            text->append(String::valueOf((*weights)[i]));
        }
    }
    text->append("])");
    return text;
}

// Gives the second argument of the RuleCount text. A range from 2 to 5 becomes
// "BETWEEN_M_AND_N_TIMES,2, 5".
String debugText(const RuleCount& count) {
    const String minimum = String::valueOf(static_cast<unsigned int>(count.minimum));
    switch (count.count) {
        case IRuleCount::Optional:
            return "COUNT_OPTIONAL";
        case IRuleCount::OnceOrMore:
            return "ONCE_OR_MORE";
        case IRuleCount::ZeroOrMore:
            return "ZERO_OR_MORE";
        case IRuleCount::Times:
            return "M_TIMES," + minimum;
        case IRuleCount::AtLeast:
            return "AT_LEAST_M_TIMES," + minimum;
        // Also takes any value of count that is not among the cases above.
        default:
            return "BETWEEN_M_AND_N_TIMES," + minimum + ", " +
                   String::valueOf(static_cast<unsigned int>(count.maximum));
    }
}

}  // namespace

// The temporary Ref owns the new vocabulary until the other constructor has stored it in
// tokenVocab.
RuleGrammar::RuleGrammar(const String& name)
    : RuleGrammar(name, Ref<CFGTokenVocab>(new CFGTokenVocab).get()) {}

RuleGrammar::RuleGrammar(const String& name, CFGTokenVocab* tokens)
    : name(name), tokenVocab(tokens), stringTable(new CFGTagVocab) {
    if (name.isNull()) QEL_THROW(IllegalArgumentException, "grammar name null");
    if (!tokens) QEL_THROW(IllegalArgumentException, "token vocabulary null");
}

// Creates an empty grammar on the token vocabulary of the set and registers it there.
Ref<IRuleGrammar> RuleGrammar::construct(const String& name, IGrammarSet* set) {
    const Ref<CFGTokenVocab> tokens = requireLoadable(set)->getTokenVocab();
    const Ref<RuleGrammar> grammar(new RuleGrammar(name, tokens.get()));
    set->putGrammar(grammar.get(), true);
    return grammar;
}

Ref<IRuleGrammar> RuleGrammar::loadObject(ObjectInputStream* in, IGrammarSet* set) {
    Ref<RuleGrammar> grammar;
    // The vocabulary of the set is passed to readAndConstruct, so the grammar is built on it from
    // the start. A failed read throws before putGrammar is reached.
    readNonNull<RuleGrammar, CFGTokenVocab*>(in, grammar,
                                             requireLoadable(set)->getTokenVocab().get());
    set->putGrammar(grammar.get(), true);
    return grammar;
}

// For callers that need the rule to exist: an unknown name throws. The reference is into the
// table's RuleData, so changes made through it change the grammar.
RuleData& RuleGrammar::find(const String& name) const {
    const unsigned int i = rules.getIndex(name);
    if (i == RuleTable::none) {
        QEL_THROW(IllegalArgumentException, String("No such rule:") + name);
    }
    return *rules.valueAt(i);
}

void RuleGrammar::requireUnlocked() const {
    if (lockCount != 0) QEL_THROW(IllegalStateException, "RuleGrammar locked.");
}

// Builds a tree from the stored data, starting at position 0. An unknown name gives null, unlike
// find(). The consumed count is needed by the call but not used here.
Ref<IRule> RuleGrammar::getRule(const String& name) const {
    const unsigned int i = rules.getIndex(name);
    if (i == RuleTable::none) return nullptr;
    unsigned int consumed;
    return rules.valueAt(i)->convertToRule(0, consumed, tokenVocab.get(), stringTable.get());
}

// Adds a rule or replaces the one of that name. The tree is converted to RuleData here, and the
// grammar doesn't keep the tree itself.
void RuleGrammar::setRule(const String& name, const IRule* rule, bool isPublic) {
    requireUnlocked();
    if (!rule) QEL_THROW(IllegalArgumentException, "SetRule: rule==null.");
    ++contentId;
    const Ref<RuleData> data(new RuleData(rule, tokenVocab.get(), stringTable.get()));
    const unsigned int old = rules.getIndex(name);
    // The old entry must be looked up before put() replaces it, both for this mark and for the
    // enabled state below.
    data->isRedefined = old != RuleTable::none;
    if (isPublic) {
        data->isPublic = true;
        // A public rule that replaces another keeps its enabled state. A new public rule starts
        // disabled.
        data->enabled = old != RuleTable::none && rules.valueAt(old)->enabled;
    }
    rules.put(name, data);
}

void RuleGrammar::deleteRules() {
    requireUnlocked();
    ++contentId;
    rules.removeAllElements();
}

void RuleGrammar::deleteRule(const String& name) {
    requireUnlocked();
    // Called only for its exception, so that an unknown name leaves contentId and the table
    // untouched.
    find(name);
    ++contentId;
    const unsigned int i = rules.remove(name);
    // The slot remains reachable by its index after the removal. Clearing it drops the reference
    // to the RuleData.
    rules.valueAt(i) = nullptr;
}

// Switches the public rules and passes over the others. contentId rises once however many rules
// change, and not at all if none does.
void RuleGrammar::setEnabled(bool value) {
    requireUnlocked();
    bool changed = false;
    rules.forEach([&](unsigned int i) {
        RuleData& rule = *rules.valueAt(i);
        if (!rule.isPublic || rule.enabled == value) return;
        rule.enabled = value;
        changed = true;
    });
    if (changed) ++contentId;
}

// Unlike the overload for all rules, this one throws for a rule that isn't public. Setting the
// present state again changes nothing, contentId included.
void RuleGrammar::setEnabled(const String& ruleName, bool value) {
    requireUnlocked();
    RuleData& rule = find(ruleName);
    if (!rule.isPublic) {
        QEL_THROW(IllegalArgumentException,
                  String("Rule '") + ruleName + "' is not public in grammar " + name);
    }
    if (rule.enabled == value) return;
    rule.setEnabled(value);
    ++contentId;
}

// One enabled rule is enough. A grammar without rules counts as disabled.
bool RuleGrammar::isEnabled() const {
    bool enabled = false;
    rules.forEach([&](unsigned int i) { enabled = enabled || rules.valueAt(i)->enabled; });
    return enabled;
}

void RuleGrammar::saveObject(ObjectOutputStream* out) const { out->writeReference(this); }

// Takes back one lock and tells whether the grammar is now free. With a lockCount of 2, the first
// call returns false and the second true. Further calls leave the count at 0.
bool RuleGrammar::unlock() {
    if (lockCount != 0) --lockCount;
    return lockCount == 0;
}

// Makes contentId greater than id and never lowers it. With id 7, a contentId of 3 becomes 8,
// while 9 stays.
void RuleGrammar::touch(unsigned int id) {
    if (contentId <= id) contentId = id + 1;
}

// Returns the reference with its grammar name filled in, or null if the rule isn't defined.
Ref<IRuleName> RuleGrammar::resolve(const IRuleName* reference, const IGrammarSet* set) {
    const String rule = reference->getSimpleRuleName();
    const String grammarName = reference->getGrammarName();
    if (rule.isNull()) {
        QEL_THROW(GrammarException, "Rule name cannot be null in IRuleGrammar.");
    }
    // Names without a grammar, or with this one's, are looked up here. The set is used only for
    // other grammars, so it must not be null for those.
    if (grammarName.isNull() || grammarName == name) {
        return isDefined(rule) ? RuleName::construct(name, rule) : nullptr;
    }
    const Ref<IRuleGrammar> grammar = set->getGrammar(grammarName);
    if (!grammar || !grammar->isRuleDefined(rule)) return nullptr;
    return RuleName::construct(grammarName, rule);
}

Ref<IRuleGrammar> RuleGrammar::copy(CFGTokenVocab* tokens, bool keep) const {
    return copy_(tokens, keep);
}

// The copy starts unlocked by this grammar's locks, since lockCount isn't carried over.
Ref<RuleGrammar> RuleGrammar::copy_(CFGTokenVocab* tokens, bool keep) const {
    const Ref<RuleGrammar> result(new RuleGrammar(name, tokens));
    // The root rule is copied, too: without it, all public rules could be said.
    result->language = language;
    result->tagFormat = tagFormat;
    result->rootRuleName = rootRuleName;
    // Rule data refers to this table by index, so the rules copied below depend on it. A table of
    // its own lets the copy gain strings without touching the original.
    result->stringTable = stringTable->copy();
    result->addedWords = addedWords;
    rules.forEach([&](unsigned int i) {
        const Ref<RuleData>& rule = rules.valueAt(i);
        // Without keep, both vocabularies are passed, so that tokens can be carried over from the
        // old one to the new.
        result->rules.put(rules.keyAt(i),
                          keep ? rule->copy() : rule->copy(tokenVocab.get(), tokens));
    });
    // Gives the copy a higher contentId than its source, so the two can't be mistaken for the same
    // state.
    result->touch(contentId);
    return result;
}

// version, name, language, 0, numbers of strings and tokens, rules, added words, magic number
void RuleGrammar::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(name);
    out->write(language);
    // A fixed field that read() skips. Both sides must keep it, or all that follows shifts.
    out->write(0);
    out->write(stringTable->texts.getSize());
    out->write(tokenVocab->texts.getSize());
    out->write(rules.getSize());
    rules.forEach([&](unsigned int i) {
        out->write(rules.keyAt(i));
        out->writeReference(rules.valueAt(i), tokenVocab.get(), stringTable.get());
    });
    out->write(addedWords.size());
    for (const Ref<IWord>& word : addedWords) {
        // read() restores added words as WordInfo, so a word of another class can't be written.
        if (!dynamicCast<WordInfo>(word)) QEL_THROW(NotImplementedException, nullptr);
        out->writeReference(word);
    }
    out->write(kMagic);
}

// Fills a freshly built grammar in the order used by write(). It adds to the tables and doesn't
// clear them first.
void RuleGrammar::read(ObjectInputStream* in) {
    const int version = in->readByte();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    name = in->readString();
    if (name.isNull()) QEL_THROW(IOException, "RuleGrammar: grammar name null");
    language = in->readString();
    in->readInt();
    // The two counts serve only to reserve space. The entries themselves arrive with the rules.
    reserve(stringTable->texts, in->readCount());
    reserve(tokenVocab->texts, in->readCount());
    const int ruleCount = in->readCount();
    for (int i = 0; i < ruleCount; ++i) {
        const String ruleName = in->readString();
        Ref<RuleData> rule;
        readNonNull<RuleData, CFGTokenVocab*, CFGTagVocab*>(in, rule, tokenVocab.get(),
                                                            stringTable.get());
        rules.put(ruleName, rule);
    }
    // Gives back what was reserved beyond need. Only the grammar's own table is trimmed, not the
    // token vocabulary, which others may use.
    stringTable->texts.minimizeCapacity();
    const int wordCount = in->readCount();
    for (int i = 0; i < wordCount; ++i) {
        Ref<WordInfo> word;
        QEL::read(in, word);
        addedWords.pushBack(word);
    }
    if (in->readInt() != kMagic) QEL_THROW(IOException, " Missing magic number!");
}

Ref<RefObject> RuleGrammar::readAndConstruct(ObjectInputStream* in, CFGTokenVocab* tokens) {
    // The name given here is provisional, as read() replaces it.
    const Ref<RuleGrammar> grammar(new RuleGrammar("", tokens));
    grammar->read(in);
    return grammar;
}

Array<String> RuleGrammar::listPublicRuleNames() const {
    Array<String> names;
    rules.forEach([&](unsigned int i) {
        if (rules.valueAt(i)->isPublic) names.pushBack(rules.keyAt(i));
    });
    return names;
}

// Lists each name that the rules refer to once, in the order first met.
Array<String> RuleGrammar::listReferredNames() const {
    Array<String> names;
    // Indexed by string index, hence sized by the high-water mark and not by the number of
    // strings.
    Array<bool> met(stringTable->texts.getHighWater(), false);
    Array<unsigned int> positions;
    Array<unsigned int> references;
    rules.forEach([&](unsigned int i) {
        positions.resize(0);
        references.resize(0);
        rules.valueAt(i)->getReferences(positions, references);
        for (unsigned int reference : references) {
            // exchange marks the index and returns the former mark. References 4, 2, 4 thus add
            // the names at 4 and 2, and the second 4 is skipped.
            if (std::exchange(met[reference], true)) continue;
            names.pushBack(stringTable->getWord(reference));
        }
    });
    return names;
}

String RuleGrammar::toStringDebug(const IRule* rule) {
    if (!rule) return "";
    return visitRule(
        *rule,
        RuleVisitor{
            [](const RuleToken& token) {
                return String("RuleToken(\"") + RuleToken::escapeText(token.text) + "\")";
            },
            [](const RuleName& name) { return "<" + name.getRuleName() + ">"; },
            [](const RuleTag& tag) {
                return "RuleTag(" + toStringDebug(tag.rule.get()) + ", \"" +
                       RuleTag::escapeTag(tag.tag) + "\")";
            },
            [](const RuleSequence& s) { return debugText("RuleSequence", s.rules, nullptr); },
            [](const RuleAlternatives& a) {
                return debugText("RuleAlternatives", a.rules(), &a.weights());
            },
            [](const RuleCount& count) {
                return "RuleCount(" + toStringDebug(count.rule.get()) + ", " + debugText(count) +
                       ")";
            },
            [](const RuleParse& parse) {
                const String name =
                    parse.ruleName ? toStringDebug(parse.ruleName.get()) : String("<\?\?\?>");
                return "RuleParse(" + name + ", " + toStringDebug(parse.rule.get()) + ")";
            },
            [](const IRule&) -> String {
                // The lambda only throws, so its return type is spelled out: visitRule needs the
                // same type from every overload.
                QEL_THROW(IllegalArgumentException, "Illegal rule object.");
            },
        });
}

Array<String> RuleGrammarTools::getTokens(const IRule* rule) {
    Array<String> tokens;
    getTokens(rule, tokens);
    return tokens;
}

// Appends to tokens without clearing it, so the words of several trees can be gathered in one
// array.
void RuleGrammarTools::getTokens(const IRule* rule, Array<String>& tokens) {
    walkRule(
        rule, [&](const String& text) { tokens.pushBack(text); }, [](const String&) {});
}

Array<String> RuleGrammarTools::getTags(const IRule* rule) {
    Array<String> tags;
    getTags(rule, tags);
    return tags;
}

// Appends like the overload for tokens. Nested tags come out from the outermost inwards.
void RuleGrammarTools::getTags(const IRule* rule, Array<String>& tags) {
    walkRule(
        rule, [](const String&) {}, [&](const String& tag) { tags.pushBack(tag); });
}

}  // namespace QEL
