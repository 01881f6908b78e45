/*
 * Turns the path pairs of RobustFsmParser into rule parses. getRuleParse leaves out the deleted
 * steps, hands the remaining words and states to the grammar set, and lets Annotator wrap the
 * edits in tags when asked. Annotator walks the words of the parse in step with the path, so both
 * must hold the same words in the same order. The overload for a word list afterwards puts the
 * heard words in place of wildcards.
 */
#include "parser/RobustFsmGrammarSetParser.h"

#include "grammar/Rule.h"
#include "parser/FsmBackPtrTable.h"

namespace QEL {

namespace {

constexpr const char* kNoMessage = nullptr;
constexpr const char* kWildcard = "%wildcard%";

FsmPath::Operation editOf(const FsmPath& path, int i) {
    return static_cast<FsmPath::Operation>(path.operations[i]);
}

/// Writes the edits of an alignment into its parse.
class Annotator {
public:
    Annotator(const FsmPath& grammar, const FsmPath& input) : grammar_(grammar), input_(input) {}

    void annotate(RuleParse& parse) {
        parse.rule = rewriteTokens(parse.rule, ParseWalk::EveryWord,
                                   [this](const Ref<IRule>& rule) { return annotateWord(rule); });
        // Words skipped at the very end have no word after them that could carry their tag, so a
        // NULL rule carries it below.
        collectSkipped();
        if (at_ != grammar_.labels.size()) QEL_THROW(IllegalArgumentException, kNoMessage);
        if (!*skipped_.utf8()) return;
        const Ref<IRule> tag = tagSkipped(new RuleName(String(), "NULL"));
        if (auto* sequence = dynamicCast<RuleSequence>(parse.rule)) {
            sequence->append(tag.get());
        } else {
            parse.rule = new RuleSequence(Array<Ref<IRule>>{parse.rule, tag});
        }
    }

private:
    void collectSkipped() {
        for (; at_ < grammar_.labels.size() && editOf(grammar_, at_) == FsmPath::Deletion; ++at_) {
            skipped_ = skipped_ + input_.getInputWord(static_cast<unsigned int>(at_)) + " ";
        }
    }
    Ref<IRule> tagSkipped(const Ref<IRule>& rule) {
        const String text = "<deleted> " + skipped_ + "</deleted>";
        skipped_ = "";
        return new RuleTag(rule.get(), text);
    }
    // For a match of a, a skipped uh and a c heard as d, the second word of the parse first
    // collects uh, then gets the substituted tag with d and around it the deleted tag with uh.
    Ref<IRule> annotateWord(const Ref<IRule>& rule) {
        collectSkipped();
        if (at_ == grammar_.labels.size()) {
            QEL_THROW(IllegalArgumentException, "too many tokens in parse");
        }
        const int item = at_++;
        // GARBAGE has taken its word, but stays as it is.
        if (!dynamicCast<RuleToken>(rule)) return rule;
        Ref<IRule> result = rule;
        switch (editOf(grammar_, item)) {
            case FsmPath::Match:
                break;
            case FsmPath::Insertion:
                result = new RuleTag(rule.get(), "<inserted/>");
                break;
            case FsmPath::Substitution:
                result = new RuleTag(rule.get(),
                                     "<substituted> " +
                                         input_.getInputWord(static_cast<unsigned int>(item)) +
                                         " </substituted>");
                break;
            default:
                QEL_THROW(IllegalArgumentException, kNoMessage);
        }
        return *skipped_.utf8() ? tagSkipped(result) : result;
    }

    const FsmPath& grammar_;
    const FsmPath& input_;
    // The next step of the path; both paths share this index.
    int at_ = 0;
    String skipped_ = "";
};

}  // namespace

Ref<IRuleParse> RobustFsmGrammarSetParser::getRuleParse(const FsmPath* grammar,
                                                        const FsmPath* input, bool annotate) const {
    // Must stay one longer than the words: the initial state, then the state after each word.
    Array<unsigned long long> states{grammarFsm_->initial()};
    Array<String> words;
    const int n = grammar->labels.size();
    // readPaths keeps the start when it is the only step. It has no word, so the set is asked to
    // parse an empty phrase.
    if (n == 1 && grammar->labels[0] == VOCABINDEXNULL) {
        return grammarFsm_->getRuleParse(states, words);
    }
    bool isEdited = false;
    for (int i = 0; i < n; ++i) {
        const FsmPath::Operation edit = editOf(*grammar, i);
        isEdited = isEdited || edit != FsmPath::Match;
        // A deleted word leaves the grammar where it was, so it adds neither a word nor a state.
        if (edit == FsmPath::Deletion) continue;
        if (edit == FsmPath::NotSet || edit > FsmPath::Substitution) {
            QEL_THROW(IllegalArgumentException, kNoMessage);
        }
        words.pushBack(grammar->getInputWord(static_cast<unsigned int>(i)));
        states.pushBack(grammar->states[i]);
    }
    if (words.empty()) return nullptr;
    const Ref<IRuleParse> result = grammarFsm_->getRuleParse(states, words);
    // A plain pointer to what result keeps alive; annotate changes that object in place. Any other
    // kind of parse gives null.
    auto* parse = dynamicCast<RuleParse>(result);
    if (parse && input && isEdited && annotate) Annotator(*grammar, *input).annotate(*parse);
    return parse;
}

Ref<IRuleParse> RobustFsmGrammarSetParser::parse(const Array<String>& words, bool annotate) const {
    const Array<Ref<FsmPath>> paths = fsmParse(words);
    if (paths.size() < 2) return nullptr;
    const Ref<IRuleParse> result = getRuleParse(paths[0].get(), paths[1].get(), annotate);
    if (!result || getWildcard() == VOCABINDEXNULL) return result;
    // With edits, the words of the grammar are not those of the input one by one.
    Array<String> heard;
    // Counts the words of the input. For a, x and b with x deleted, b has number 2 there but
    // becomes heard[1], its place in the parse.
    int next = 0;
    for (int i = 0; i < paths[0]->labels.size(); ++i) {
        const FsmPath::Operation edit = editOf(*paths[0], i);
        if (edit != FsmPath::Deletion && edit != FsmPath::NotSet) {
            // An inserted word was never heard. If it is a wildcard, it is replaced by the same
            // text and so stays as it is.
            heard.pushBack(edit == FsmPath::Insertion ? String(kWildcard) : words[next]);
        }
        if (edit != FsmPath::Insertion && edit != FsmPath::NotSet) ++next;
    }
    replaceWildcards(result, heard);
    return result;
}

Array<Ref<IRuleParse>> RobustFsmGrammarSetParser::parse(Fsm* input, bool annotate, int n) const {
    const Array<Ref<FsmPath>> paths = goodPath(input, n);
    Array<Ref<IRuleParse>> parses;
    // goodPath appends the path of the grammar first and that of the input right behind it.
    for (int i = 0; i + 1 < paths.size(); i += 2) {
        parses.pushBack(getRuleParse(paths[i].get(), paths[i + 1].get(), annotate));
    }
    return parses;
}

Ref<IRuleParse> RobustFsmGrammarSetParser::parse(Fsm* input, bool annotate) const {
    const Array<Ref<IRuleParse>> parses = parse(input, annotate, 1);
    return parses.empty() ? nullptr : parses[0];
}

void RobustFsmGrammarSetParser::replaceWildcards(const Ref<IRuleParse>& parse,
                                                 const Array<String>& words) const {
    if (!parse) return;
    int next = 0;
    rewriteTokens(Ref<IRule>(parse), ParseWalk::EveryWord, [&](const Ref<IRule>& rule) {
        // Counts the words that are no tokens too, or later tokens would get the wrong words.
        const int i = next++;
        auto* token = dynamicCast<RuleToken>(rule);
        if (token && i < words.size() && token->text == kWildcard) token->text = words[i];
        return rule;
    });
}

}  // namespace QEL
