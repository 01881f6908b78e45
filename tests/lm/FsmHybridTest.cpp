/*
 * Tests FsmHybrid and its variants, automata in which the words of a language model and the rules
 * of a grammar stand side by side. Listing works out from the model and the rules alone what each
 * way to say a sentence costs; forEachPath gets the same from an automaton, and the two must
 * agree. bestOf keeps the cheapest path with its parse and serves the tests of outer grammars,
 * weights and large grammars. Further tests cover arc iterators, the packing of states into
 * numbers and the stored form.
 */
#include <gtest/gtest.h>

#include <set>

#include "Models.h"
#include "base/MessageOf.h"
#include "base/PlaceOf.h"
#include "base/StreamBytes.h"
#include "grammar/RandomRules.h"
#include "grammar/RuleGrammarJsgf.h"
#include "lm/FsmHybrid.h"

namespace QEL {
namespace {

// Within a dictated text, a rule pays this for each of its words after the first. The first one
// pays for entering the rule.
constexpr ModelScore kWordCost = ModelScore::fromRaw(100);

/// A part of an utterance: either a word of the dictation, or what a rule has recognised.
struct Piece {
    // Empty for dictation, and then `words` holds a single word. Otherwise the name without
    // brackets, such as "g.r0".
    std::string rule;
    Sentence words;
};
using Pieces = std::vector<Piece>;

/// Lists all ways to say a sentence, with their costs. For models without outer grammars.
class Listing {
public:
    // `historySize` is the number of words that the model looks back, one less than its order.
    // `grammarWords` are words that only rules may say, not the dictation.
    Listing(LanguageModel* lm, std::size_t historySize, std::map<std::string, Language> rules,
            std::set<std::string> grammarWords)
        : lm_(lm),
          historySize_(historySize),
          rules_(std::move(rules)),
          grammarWords_(std::move(grammarWords)) {}

    // Ways with equal costs fall together in the set, so its size isn't the number of ways.
    std::set<int> costsOf(const Sentence& sentence) const {
        std::set<int> costs;
        Pieces pieces;
        forEachSplit(sentence, pieces, costs);
        return costs;
    }
    /// Returns the cost of one way to say the sentence, or `WORSTSCORE`.
    ModelScore costOf(const Pieces& pieces) const {
        // The history begins as if `<s>` had been said repeatedly, and it keeps its length
        // throughout.
        Words history(historySize_, lm_->vocab->getIndex("<s>"));
        ModelScore sum(0);
        for (const Piece& piece : pieces) {
            const bool isRule = !piece.rule.empty();
            // Impossible splits are rejected here, not while they are built: a rule must be able
            // to say exactly these words, and a dictated word must not belong to the rules alone.
            if (isRule ? !rules_.at(piece.rule).count(piece.words)
                       : grammarWords_.count(piece.words[0]) != 0) {
                return WORSTSCORE;
            }
            const std::string word = isRule ? "<" + piece.rule + ">" : piece.words[0];
            // For the model, a whole rule is a single word. "c a" said by g.r1 costs "<g.r1>", one
            // kWordCost for "a", and then "</s>".
            sum += add(history, lm_->vocab->getIndex(word.c_str()));
            for (std::size_t i = 1; i < piece.words.size(); ++i) sum += kWordCost;
        }
        return sum + add(history, lm_->vocab->getIndex("</s>"));
    }

private:
    // Scores the word after the history, then drops the oldest word, so that the next call again
    // finds historySize_ words.
    ModelScore add(Words& history, unsigned int word) const {
        history.push_back(word);
        const float score = lm_->score(history.data(), static_cast<int>(historySize_));
        history.erase(history.begin());
        return LanguageModel::toCost(score);
    }
    // Cuts off the first piece in each possible way and goes on with the rest; `pieces` is
    // restored after each try. With two rules, three words have 41 splits: 11 begin with a
    // dictated word, and 2 * (11 + 3 + 1) with a rule of one, two or three words.
    void forEachSplit(const Sentence& rest, Pieces& pieces, std::set<int>& costs) const {
        if (rest.empty()) {
            const ModelScore cost = costOf(pieces);
            if (cost < WORSTSCORE) costs.insert(cost.raw());
            return;
        }
        const auto take = [&](const std::string& rule, std::size_t n) {
            const auto end = rest.begin() + static_cast<std::ptrdiff_t>(n);
            pieces.push_back({rule, {rest.begin(), end}});
            forEachSplit({end, rest.end()}, pieces, costs);
            pieces.pop_back();
        };
        take("", 1);
        for (const auto& rule : rules_) {
            // Starts at 1, so a rule that says nothing is not a piece.
            for (std::size_t n = 1; n <= rest.size(); ++n) take(rule.first, n);
        }
    }

    // Not owned: the model has to outlive the listing.
    LanguageModel* lm_;
    std::size_t historySize_;
    std::map<std::string, Language> rules_;
    std::set<std::string> grammarWords_;
};

using Path = Array<unsigned long long>;

/// Calls f(states, cost) for each path that accepts the sentence. The cost contains that of ending
/// there.
template <class F>
void forEachPath(const Fsm& fsm, const Sentence& sentence, Path& states, ModelScore cost, F f) {
    // On the first call `states` must hold just the start state, so its length less one is the
    // number of words already said.
    const auto at = static_cast<std::size_t>(states.size()) - 1;
    if (at == sentence.size()) {
        // WORSTSCORE means that a sentence can't end in this state.
        const ModelScore exit = fsm.cost(states.back());
        if (exit < WORSTSCORE) f(states, cost + exit);
        return;
    }
    const Ref<FsmArcIterator> arcs = fsm.arcs(states.back());
    const unsigned int label = fsm.getInputVocab()->getIndex(sentence[at].c_str());
    // seekLabel finds the first arc with the word and nextArc(true) the others, so the path
    // branches here when a word begins several rules.
    for (bool more = arcs->seekLabel(label); more; more = arcs->nextArc(true)) {
        EXPECT_EQ(arcs->inpLabel, label);
        const ModelScore sum = cost + arcs->cost;
        // f gets this very array, which changes once f returns. A caller that wants to keep a path
        // must copy it.
        states.pushBack(arcs->next);
        forEachPath(fsm, sentence, states, sum, f);
        states.resize(states.size() - 1);
    }
}

Array<String> toStrings(const Sentence& sentence) {
    Array<String> words;
    for (const std::string& word : sentence) words.pushBack(word.c_str());
    return words;
}

// Turns a parse back into what Listing::costOf takes: tokens directly in the sequence are
// dictation, nested parses are rules.
Pieces piecesOf(const Ref<IRuleParse>& parse) {
    Pieces pieces;
    for (const Ref<IRule>& item : dynamicCast<RuleSequence>(parse->getRule())->rules) {
        if (const auto* token = dynamicCast<RuleToken>(item)) {
            pieces.push_back({"", {token->text.utf8()}});
            continue;
        }
        const auto* rule = dynamicCast<RuleParse>(item);
        Piece piece{rule->getRuleName()->getRuleName().utf8(), {}};
        for (const String& word : rule->getTokens()) piece.words.push_back(word.utf8());
        pieces.push_back(piece);
    }
    return pieces;
}

/// Makes a model with the words a, b and d, the tokens of two rules, and N-grams of all these.
Ref<LmNgram8Linear> modelWithRules(unsigned seed, int order) {
    build::NgramTable table = RandomNgrams(seed).table(order, 7);
    // The place in this list is the index of the word, and tests below count on it: 0 is "<s>", 1
    // is "</s>" and 3 is "a". "<g.r1>" isn't in the list, so r1 is a rule that the model lacks.
    table.words = {"<s>", "</s>", "<UNK>", "a", "d", "b", "<g.r0>"};
    return build::makeLanguageModel(table);
}

// Compares the machine with Listing in two ways. For each sentence the sets of costs must be
// equal, which finds missing and surplus paths. And the parse of a path, when Listing works out
// its cost, must give the cost of that path, which finds wrong parses.
template <class Machine>
void expectWhatListingSays(unsigned seed, bool determinized) {
    SCOPED_TRACE(std::string(Machine::classInfo()->name) + " " + std::to_string(seed));
    // Listing knows no weights, so these rules must not have any.
    const NamedRules rules = Generator(seed, false).rules();
    const Ref<GrammarSet> set(new GrammarSet);
    const Ref<IRuleGrammar> grammar = RuleGrammar::construct("g", set.get());
    for (const auto& [name, rule] : rules) grammar->setRule(name.c_str(), rule.get(), true);
    // Only these two can be entered from the text. Another rule counts only where one of them
    // refers to it.
    for (const char* name : {"r0", "r1"}) grammar->setEnabled(name, true);

    const Ref<LmNgram8Linear> lm = modelWithRules(seed, 3);
    const Ref<Machine> fsm(new Machine(lm.get()));
    fsm->setWordTransitionCost(kWordCost);
    fsm->setGrammarSet(set.get(), determinized);
    // The length of the history comes from the machine, not from the model, since the kinds of
    // machines needn't look back equally far.
    const Listing listing(
        lm.get(), static_cast<std::size_t>(fsm->getOrderN() - 1),
        {{"g.r0", say(rules[0].second.get(), rules)}, {"g.r1", say(rules[1].second.get(), rules)}},
        {"c"});

    for (Sentence sentence : allSentences(3)) {
        // Only the model has this word, not the rules.
        if (sentence.size() == 3 && sentence[1] == "a") sentence[1] = "d";
        std::set<int> costs;
        Path states{fsm->initial()};
        forEachPath(*fsm, sentence, states, ModelScore(0), [&](const Path& path, ModelScore cost) {
            costs.insert(cost.raw());
            // An empty sentence has no words to parse, so only its cost is compared.
            if (sentence.empty()) return;
            // If a rule is said three times in a row, it looks like one that goes on.
            const std::string last = fsm->toString(path.back()).utf8();
            if (last.find("r0>::<g.r0") != last.npos || last.find("r1>::<g.r1") != last.npos)
                return;
            const Pieces pieces = piecesOf(fsm->getRuleParse(path, toStrings(sentence)));
            EXPECT_EQ(listing.costOf(pieces), cost) << testing::PrintToString(sentence) << last;
        });
        ASSERT_EQ(costs, listing.costsOf(sentence)) << testing::PrintToString(sentence);
    }
}

TEST(FsmHybridBase, keepsThePlacesOfItsOperations) {
    // One operation lies between the first two, and none between the other two. An operation
    // inserted there would change these differences.
    EXPECT_EQ(placeOf(&FsmNgram::resetInitialState), placeOf(&Fsm::write) + 2);
    EXPECT_EQ(placeOf(&FsmHybridBase::getGrammarSet), placeOf(&FsmNgram::getExitSymbol) + 1);
}

TEST(FsmHybrid, saysWhatTextAndRulesSayTogether) {
    for (unsigned seed = 1; seed <= 60; ++seed) {
        // A quarter of the seeds run determinized, which must change neither the costs nor the
        // parses.
        const bool determinized = seed % 4 == 0;
        expectWhatListingSays<FsmHybrid>(seed, determinized);
        expectWhatListingSays<FsmHybrid3o>(seed, determinized);
        expectWhatListingSays<FsmHybrid4>(seed, determinized);
        expectWhatListingSays<FsmHybrid4o>(seed, determinized);
    }
}

// For texts with one grammar: only the first in the list becomes the top level.
Ref<GrammarSet> grammarOf(const char* text) {
    const Ref<GrammarSet> set(new GrammarSet);
    RuleGrammarJsgf::loadJsgf(StringReader::construct(text).get(), false, set.get())
        ->setEnabled(true);
    set->setTopLevel(set->listGrammars()[0], true);
    return set;
}

/// The lowest cost of a sentence, or `WORSTSCORE`, and the parse of that path.
struct Best {
    ModelScore cost = WORSTSCORE;
    std::string parse;
    std::string partialParse;
};

template <class Machine>
Best bestOf(const Machine& fsm, const Sentence& sentence) {
    Best best;
    Path states{fsm.initial()};
    forEachPath(fsm, sentence, states, ModelScore(0), [&](const Path& path, ModelScore cost) {
        // Of several paths with the lowest cost, the first one stays. If there is no path at all,
        // the cost remains WORSTSCORE and the parses empty.
        if (cost >= best.cost) return;
        const Array<String> words = toStrings(sentence);
        const Ref<IRuleParse> partial = fsm.getPartialRuleParse(path, words);
        best = {cost, RuleGrammar::toStringDebug(fsm.getRuleParse(path, words).get()).utf8(),
                partial ? RuleGrammar::toStringDebug(partial.get()).utf8() : ""};
    });
    return best;
}

template <class Machine>
class OuterGrammarTest : public testing::Test {
protected:
    OuterGrammarTest() {
        lm->vocab->put("note");
        fsm->setWordTransitionCost(kWordCost);
        // TEXT in an outer grammar now stands for dictated words. The first of them is scored as
        // if "a b" had come before, and leaving the text costs as much as the word "d".
        fsm->setGrammarToLmTransition("TEXT", {"a", "b"}, "d");
    }
    ModelScore cost(std::initializer_list<const char*> words) const {
        // The three `<s>` give even a single word a full history. Only the last word is charged:
        // cost({"a", "b", "d"}) is that of "d" after "a b".
        Words indices(3, lm->vocab->getIndex("<s>"));
        for (const char* word : words) indices.push_back(lm->vocab->getIndex(word));
        return LanguageModel::toCost(
            lm->score(indices.data(), static_cast<int>(indices.size()) - 1));
    }

    // Must be declared before `fsm`, which is constructed from it.
    const Ref<LmNgram8Linear> lm = modelWithRules(5, 3);
    const Ref<Machine> fsm{new Machine(lm.get())};
};

using OuterMachines = testing::Types<FsmHybrid3o, FsmHybrid4o>;
TYPED_TEST_SUITE(OuterGrammarTest, OuterMachines);

TYPED_TEST(OuterGrammarTest, letsTextStandInsideRules) {
    const Ref<GrammarSet> outer =
        grammarOf("grammar o; public <r> = note TEXT stop {t} | note TEXT | stop;");
    this->fsm->setOuterGrammarSet(outer.get());
    const auto best = [&](const Sentence& sentence) { return bestOf(*this->fsm, sentence); };
    const auto cost = [&](std::initializer_list<const char*> words) { return this->cost(words); };

    EXPECT_EQ(best({"stop"}).cost, kWordCost);
    // With an outer grammar, dictation is possible only where TEXT stands, and TEXT takes at least
    // one word. That rules out "note", "note stop" and a lone "a".
    EXPECT_EQ(best({"note"}).cost, WORSTSCORE);
    EXPECT_EQ(best({"note", "stop"}).cost, WORSTSCORE);
    EXPECT_EQ(best({"a"}).cost, WORSTSCORE);
    // kWordCost is for "note". Then come "b" after "a b" and "a" after "b b".
    const ModelScore text = kWordCost + cost({"a", "b", "b"}) + cost({"b", "b", "a"});
    EXPECT_EQ(best({"note", "b", "a"}).cost, text + cost({"b", "a", "d"}));
    const Best whole = best({"note", "b", "a", "stop"});
    // "stop" adds nothing to the cost of the sentence without it: leaving the text is paid with
    // the "d" after "b a" in both.
    EXPECT_EQ(whole.cost, text + cost({"b", "a", "d"}));
    EXPECT_EQ(whole.parse,
              "RuleParse(<o.r>, RuleAlternatives([RuleSequence([RuleToken(\"note\"), "
              "RuleParse(<TEXT>, RuleSequence([RuleToken(\"b\"), RuleToken(\"a\")])), "
              "RuleTag(RuleToken(\"stop\"), \"t\")])]))");
    EXPECT_EQ(whole.partialParse, whole.parse);
    // The sentence isn't complete, since "stop" could still follow.
    EXPECT_TRUE(best({"note", "b"}).partialParse.empty());

    // A transition that is set later also takes effect.
    this->fsm->setGrammarToLmTransition("stop", {}, String());
    EXPECT_EQ(best({"a"}).cost, cost({"a"}));
    const unsigned long long start = this->fsm->initial();
    // Word 3 is "a". The start lies in the outer grammar, so a textual context must not move it.
    this->fsm->setInitialState(Array<unsigned int>{3});
    EXPECT_EQ(this->fsm->initial(), start);
}

TYPED_TEST(OuterGrammarTest, forbidsTextOfWeightZero) {
    // A weight of 0 has to close this way completely, not just make it expensive.
    const Ref<GrammarSet> outer = grammarOf("grammar o; public <r> = note (/0/ TEXT | /1/ stop);");
    this->fsm->setOuterGrammarSet(outer.get());
    EXPECT_LT(bestOf(*this->fsm, {"note", "stop"}).cost, WORSTSCORE);
    EXPECT_EQ(bestOf(*this->fsm, {"note", "a"}).cost, WORSTSCORE);
}

TYPED_TEST(OuterGrammarTest, letsRulesStandInsideTextInsideRules) {
    const Ref<GrammarSet> outer = grammarOf("grammar o; public <r> = note TEXT;");
    const Ref<GrammarSet> inner = grammarOf("grammar g; public <r0> = c c;");
    this->fsm->setOuterGrammarSet(outer.get());
    this->fsm->setGrammarSet(inner.get(), false);
    // Emptying the caches must not change the costs found afterwards.
    this->fsm->flushTransientCaches();
    const auto cost = [&](std::initializer_list<const char*> words) { return this->cost(words); };
    const Best best = bestOf(*this->fsm, {"note", "c", "c", "a"});
    // In order: "note", the rule after "a b", its second "c", "a" after the rule, and "d" for
    // leaving the text. The history holds the token of the rule, not its words.
    EXPECT_EQ(best.cost, kWordCost + cost({"a", "b", "<g.r0>"}) + kWordCost +
                             cost({"b", "<g.r0>", "a"}) + cost({"<g.r0>", "a", "d"}));
    EXPECT_EQ(best.parse,
              "RuleParse(<o.r>, RuleSequence([RuleToken(\"note\"), RuleParse(<TEXT>, "
              "RuleSequence([RuleParse(<g.r0>, RuleSequence([RuleToken(\"c\"), "
              "RuleToken(\"c\")])), RuleToken(\"a\")]))]))");
    // The rule needs a second "c", so the sentence can't end inside it.
    EXPECT_EQ(bestOf(*this->fsm, {"note", "c"}).cost, WORSTSCORE);

    // States of the old machine lead either nowhere or on in the text.
    Path states{this->fsm->initial()};
    for (const char* word : {"note", "b"}) {
        const Ref<FsmArcIterator> arcs = this->fsm->arcs(states.back());
        ASSERT_TRUE(arcs->seekLabel(this->lm->vocab->getIndex(word)));
        states.pushBack(arcs->next);
    }
    this->fsm->setOuterGrammarSet(nullptr);
    // The other machine gives its states new numbers.
    if (std::is_same_v<TypeParam, FsmHybrid3o>) {
        EXPECT_FALSE(this->fsm->arcs(states[0])->begin());
        EXPECT_FALSE(this->fsm->arcs(states[1])->begin());
        EXPECT_TRUE(this->fsm->arcs(states[2])->begin());
    }
    // Dictation is open from the start again and ends with "</s>" instead of "d".
    EXPECT_EQ(bestOf(*this->fsm, {"a"}).cost, cost({"a"}) + cost({"a", "</s>"}));
}

class FsmHybridTest : public testing::Test {
protected:
    ModelScore costOf(const Sentence& sentence) const { return bestOf(*fsm, sentence).cost; }

    const Ref<LmNgram8Linear> lm = modelWithRules(5, 3);
    const Ref<FsmHybrid> fsm{new FsmHybrid(lm.get())};
    // Both rules begin with "c", so one word leads to two different arcs.
    const Ref<GrammarSet> set = grammarOf("grammar g; public <r0> = c c; public <r1> = c a;");
};

TEST_F(FsmHybridTest, walksAllArcsInOrder) {
    fsm->setGrammarSet(set.get(), false);
    fsm->setLmWordActivation("<s>", false);
    const Ref<FsmArcIterator> arcs = fsm->arcs(fsm->initial());
    std::vector<std::string> labels;
    for (bool more = arcs->begin(); more; more = arcs->nextArc(false)) {
        labels.push_back(lm->vocab->getWord(arcs->inpLabel).utf8());
    }
    // The first word is switched off. "c" begins both rules. The tokens of rules aren't words.
    EXPECT_EQ(labels, (std::vector<std::string>{"</s>", "<UNK>", "a", "d", "b", "c", "c"}));
    EXPECT_EQ(arcs->size(), 7);
    EXPECT_FALSE(arcs->seekLabel(lm->vocab->getIndex("<g.r0>")));
    EXPECT_FALSE(arcs->seekLabel(99999));

    // The copy goes on by itself, whatever happens to the other iterator.
    const unsigned int c = lm->vocab->getIndex("c");
    ASSERT_TRUE(arcs->seekLabel(c));
    const unsigned long long first = arcs->next;
    const Ref<FsmArcIterator> copy = arcs->copy();
    fsm->arcs(fsm->initial())->seekLabel(c);
    // The copy stands on the first "c" and moves to the second; there is no third. The original
    // must still be on the first.
    EXPECT_TRUE(copy->nextArc(true));
    EXPECT_NE(copy->next, first);
    EXPECT_FALSE(copy->nextArc(true));
    EXPECT_EQ(arcs->next, first);

    // The look-ahead must give the same costs as the arcs.
    Array<unsigned int> words;
    // Goes two indices past the vocabulary, where WORSTSCORE is expected for want of arcs. Since
    // words[i] is i, the costs can be looked up by word.
    for (unsigned int word = 0; word < lm->vocab->getSize() + 2; ++word) words.pushBack(word);
    const unsigned long long inside = first;
    for (unsigned long long state : {fsm->initial(), inside}) {
        const Ref<FsmArcIterator> all = fsm->arcs(state);
        Array<ModelScore> costs;
        all->minCost(words, costs);
        for (unsigned int word : words) {
            ModelScore lowest = WORSTSCORE;
            for (bool more = all->seekLabel(word); more; more = all->nextArc(true)) {
                lowest = min(lowest, all->cost);
            }
            EXPECT_EQ(costs[word], lowest) << word;
        }
    }
    // The state lies inside an unfinished rule, where no dictated word can follow, so there are no
    // model scores to return.
    EXPECT_FALSE(fsm->arcs(inside)->getAllScores(nullptr));
    // The vocabulary gets a new word while there are iterators.
    const unsigned int joined = lm->vocab->put("joined");
    ASSERT_TRUE(arcs->seekLabel(joined));
    EXPECT_EQ(arcs->getAllScores(nullptr)->costs[joined], arcs->cost);
}

TEST_F(FsmHybridTest, tellsWhatCanFollow) {
    FsmHybridTemplate<FsmHybridState> machine(lm.get());
    // Without a grammar, the words count from index 0 and no arc enters a rule.
    EXPECT_EQ(machine.getLmIteratorBegin(), 0);
    EXPECT_EQ(machine.getEmbeddedGrammarEntryArcN(), 0);
    machine.setGrammarSet(set.get(), false);
    machine.setLmWordActivation("<s>", false);
    // The words are "</s>", "<UNK>", "a", "b" and "d". "c" only occurs in rules, and the tokens of
    // rules aren't words.
    EXPECT_EQ(machine.getLmArcN(), 5);
    // Word 0, "<s>", is off, so the first active word is 1. The two entries are the "c" of r0 and
    // the "c" of r1.
    EXPECT_EQ(machine.getLmIteratorBegin(), 1);
    EXPECT_EQ(machine.getEmbeddedGrammarEntryArcN(), 2);
    const unsigned int size = lm->vocab->getSize();
    for (unsigned int word = 0; word < size; ++word) {
        machine.setLmWordActivation(lm->vocab->getWord(word), false);
    }
    // With all words switched off, the begin lies behind the last word, as in an empty range.
    EXPECT_EQ(machine.getLmIteratorBegin(), size);

    // For the words of a rule, the cheapest way into the rule counts.
    machine.useCarryForwardCost(true);
    FsmHybridState inside;
    inside.words = {0, lm->vocab->getIndex("<g.r0>")};
    // A lower cost replaces the stored one (5, then 3), a higher one (4) doesn't.
    for (double cost : {5.0, 3.0, 4.0}) {
        machine.updateGrammarTransitionCostMatrix(inside, ModelScore(cost));
    }
    EXPECT_EQ(machine.getWithinGrammarWordTransitionCost(inside), ModelScore(3));
}

TEST_F(FsmHybridTest, chargesForRules) {
    const ModelScore five(5);
    // The cost of "</s>", which is word 1, after "<s>" and the token of a rule. This is what is
    // left to pay once the rule is finished.
    const auto rest = [&](const char* token) {
        const unsigned int words[] = {0, lm->vocab->getIndex(token), 1};
        return LanguageModel::toCost(lm->score(words, 2));
    };
    // The default cost also holds for rules that the model lacks, even when it is changed.
    fsm->setGrammarRuleTransitionCost(String(), ModelScore(1));
    fsm->setGrammarSet(set.get(), false);
    fsm->setGrammarRuleTransitionCost(String(), five);
    // The model has no "<g.r1>", so entering costs the default: the 5 set last, not the 1 that
    // held when the grammar was set. "a" adds nothing, as this fixture sets no cost for words in
    // rules.
    EXPECT_EQ(costOf({"c", "a"}), five + rest("<g.r1>"));
    const unsigned int token[] = {0, 0, lm->vocab->getIndex("<g.r0>")};
    const ModelScore entering = LanguageModel::toCost(lm->score(token, 2));
    // "<g.r0>" is in the model, so its score counts and not the default.
    EXPECT_EQ(costOf({"c", "c"}), entering + rest("<g.r0>"));
    // From here on, the second word of a rule costs as much as entering it, so two words pay
    // twice.
    fsm->useCarryForwardCost(true);
    EXPECT_EQ(costOf({"c", "c"}), entering + entering + rest("<g.r0>"));
    EXPECT_EQ(costOf({"c", "a"}), five + five + rest("<g.r1>"));

    // A weight of 0 forbids words. Adding other costs must not allow them again.
    fsm->setGrammarSet(grammarOf("grammar g; public <r0> = /0/ y | /1/ c (/0/ y | /1/ c);").get(),
                       false);
    EXPECT_LT(costOf({"c", "c"}), WORSTSCORE);
    for (const Sentence& sentence : {Sentence{"y"}, Sentence{"c", "y"}}) {
        EXPECT_EQ(costOf(sentence), WORSTSCORE);
    }
    Array<ModelScore> costs;
    // The look-ahead must report the forbidden word as impossible too.
    fsm->arcs(fsm->initial())->minCost(Array<unsigned int>{lm->vocab->getIndex("y")}, costs);
    EXPECT_EQ(costs[0], WORSTSCORE);
}

TEST_F(FsmHybridTest, staysAsItWasWhenAGrammarFails) {
    fsm->setGrammarSet(set.get(), true);
    EXPECT_TRUE(fsm->isDeterminized());
    const ModelScore cost = costOf({"c", "a"});
    EXPECT_LT(cost, WORSTSCORE);
    // The names that the machine has for rules aren't words.
    EXPECT_EQ(costOf({"g.r0"}), WORSTSCORE);
    // <gone.x> is defined nowhere, so setting this grammar throws. The old grammar has to stay in
    // force, which means that nothing may be replaced before the new one is complete.
    const Ref<GrammarSet> broken = grammarOf("grammar g; public <r> = <gone.x>;");
    EXPECT_THROW(fsm->setGrammarSet(broken.get(), false), Exception);
    EXPECT_EQ(fsm->getGrammarSet(), set);
    EXPECT_EQ(costOf({"c", "a"}), cost);
    EXPECT_EQ(messageOf([&] { fsm->setOuterGrammarSet(broken.get()); }),
              "FsmHybridBase type doesn't support outer grammars");
    const unsigned long long start = fsm->initial();
    // This machine refuses an outer grammar, but taking away one that isn't there is allowed and
    // changes nothing.
    fsm->setOuterGrammarSet(nullptr);
    EXPECT_EQ(fsm->initial(), start);
    fsm->setGrammarSet(nullptr, false);
    // Without a grammar, a state consists of its two words alone.
    EXPECT_EQ(fsm->toString(fsm->initial()), "(<s>::<s>)");
}

// Forty alternatives call the same list of 60000 words. With a copy for each call, that would be
// 40 * 60000 = 2.4 million words.
TEST_F(FsmHybridTest, callsLongListsFromManyPlaces) {
    std::string text = "grammar g; public <r> = ";
    for (int i = 0; i < 40; ++i) text += "x" + std::to_string(i) + " <list> | ";
    text += "y; <list> = w0";
    for (int i = 1; i < 60000; ++i) text += "|w" + std::to_string(i);
    fsm->setGrammarSet(grammarOf((text + ";").c_str()).get(), false);
    for (int i = 0; i < 40; ++i) {
        ASSERT_LT(costOf({"x" + std::to_string(i), "w59999"}), WORSTSCORE) << i;
    }
}

TEST_F(FsmHybridTest, callsRulesFromThousandsOfPlaces) {
    // text(2, "how") gives "x0 <how>|x1 <how>".
    const auto text = [](int n, const std::string& callee) {
        std::string alternatives;
        for (int i = 0; i < n; ++i) {
            alternatives += (i > 0 ? "|x" : "x") + std::to_string(i) + " <" + callee + ">";
        }
        return alternatives;
    };
    const std::string how = "; <how> = now | (then | later) [again];";
    for (const int n : {700, 25000}) {
        fsm->setGrammarSet(
            grammarOf(("grammar g; public <r0> = " + text(n, "how") + how).c_str()).get(), false);
        // The first and the last caller are tried. After either, the path must enter <how>, take
        // "then" and still find the optional "again".
        const std::string last = "x" + std::to_string(n - 1);
        for (const std::string& first : {std::string("x0"), last}) {
            EXPECT_LT(costOf({first, "then", "again"}), WORSTSCORE) << first;
        }
    }
    // Two levels of calls: <r0> calls <s> from 80 places, and <s> calls <how> from 80, which makes
    // 80 * 80 = 6400 ways to reach <how>.
    fsm->setGrammarSet(
        grammarOf(("grammar g; public <r0> = " + text(80, "s") + "; <s> = " + text(80, "how") + how)
                      .c_str())
            .get(),
        false);
    for (const char* word : {"x0", "x40", "x79"}) {
        for (const char* next : {"x0", "x40", "x79"}) {
            EXPECT_LT(costOf({word, next, "now"}), WORSTSCORE) << word << next;
        }
    }
}

TEST_F(FsmHybridTest, countsTheWeightOfAPhraseThatTextFollows) {
    const auto use = [&](const char* rule, bool determinized) {
        fsm->setGrammarSet(
            grammarOf((std::string("grammar g; public <r0> = ") + rule).c_str()).get(),
            determinized);
    };
    // Both forms give "ask" alone a share of 1 in 10. In the first the weight stands at the
    // beginning of the rule, in the second behind "ask", where it matters only once it is clear
    // that "now" doesn't follow.
    for (const char* rule : {"/1/ ask | /9/ ask now;", "ask (/1/ <NULL> | /9/ now);"}) {
        for (const bool determinized : {false, true}) {
            SCOPED_TRACE(std::string(rule) + (determinized ? " determinized" : ""));
            // The same sentences are first measured without weights, so the differences below
            // contain nothing but the weight.
            use("ask;", determinized);
            const ModelScore atEnd = costOf({"ask"});
            const ModelScore beforeText = costOf({"ask", "a"});
            const ModelScore beforeRule = costOf({"ask", "ask"});
            use(rule, determinized);
            const ModelScore weight = costOf({"ask"}) - atEnd;
            EXPECT_GT(weight, ModelScore(0));
            EXPECT_EQ(costOf({"ask", "a"}) - beforeText, weight);
            // The rule is said twice here and must pay its weight each time.
            EXPECT_EQ(costOf({"ask", "ask"}) - beforeRule, weight + weight);

            // The look-ahead must give the same costs as the arcs.
            const Array<unsigned int> words{lm->vocab->getIndex("a"), lm->vocab->getIndex("ask")};
            const Ref<FsmArcIterator> start = fsm->arcs(fsm->initial());
            // Visits each state that "ask" leads to, as there may be several when the rule isn't
            // determinized.
            for (bool more = start->seekLabel(words[1]); more; more = start->nextArc(true)) {
                const Ref<FsmArcIterator> inside = fsm->arcs(start->next);
                Array<ModelScore> costs;
                inside->minCost(words, costs);
                for (int i = 0; i < words.size(); ++i) {
                    EXPECT_EQ(costs[i], inside->seekLabel(words[i]) ? inside->cost : WORSTSCORE);
                }
            }
        }
    }
}

TEST_F(FsmHybridTest, costsTheSameDeterminized) {
    for (unsigned seed = 1; seed <= 40; ++seed) {
        const NamedRules rules = Generator(seed).rules();
        const Ref<GrammarSet> weighted(new GrammarSet);
        const Ref<IRuleGrammar> grammar = RuleGrammar::construct("g", weighted.get());
        for (const auto& [name, rule] : rules) grammar->setRule(name.c_str(), rule.get(), true);
        for (const char* name : {"r0", "r1"}) grammar->setEnabled(name, true);
        std::vector<ModelScore> costs[2];
        for (const bool determinized : {false, true}) {
            fsm->setGrammarSet(weighted.get(), determinized);
            for (const Sentence& sentence : allSentences(3)) {
                // Determinizing may merge paths, so only the lowest cost of a sentence is
                // compared, not how many paths there are or what the others cost.
                ModelScore least = WORSTSCORE;
                Path states{fsm->initial()};
                forEachPath(*fsm, sentence, states, ModelScore(0),
                            [&](const Path&, ModelScore cost) { least = min(least, cost); });
                // The flag serves as index, 0 for false and 1 for true. Both lists follow the
                // order of allSentences, so equal places mean equal sentences.
                costs[determinized].push_back(least);
            }
        }
        ASSERT_EQ(costs[0], costs[1]) << seed;
    }
}

TEST_F(FsmHybridTest, startsAfterATextualContext) {
    const auto start = [&](const Array<String>& words) {
        fsm->setInitialState(words);
        return std::string(fsm->toString(fsm->initial()).utf8());
    };
    // A state keeps two words: "d" drops out of "d a b", while a single "b" is filled up with
    // "<s>".
    EXPECT_EQ(start({"d", "a", "b"}), "(a::b)");
    EXPECT_EQ(start({"b"}), "(<s>::b)");
    fsm->setGrammarSet(set.get(), false);
    // Setting a grammar keeps the chosen context. Only resetInitialState goes back to the default
    // start.
    EXPECT_EQ(fsm->toString(fsm->initial()), "(<s>::b::null)");
    EXPECT_EQ(fsm->toString(fsm->defaultInitial()), "(<s>::<s>::null)");
    fsm->resetInitialState();
    EXPECT_EQ(fsm->initial(), fsm->defaultInitial());
    EXPECT_EQ(messageOf([&] { start({"strange"}); }), "Undefined BOS symbol 'strange'");
}

// Packs a state into a number, unpacks it with the same mapper and returns its text. A value that
// doesn't fit throws on the way.
template <class State>
std::string roundTrip(State state, const Vocab* vocab) {
    const Ref<HybridStateMapper> mapper(new HybridStateMapper);
    return State::unpack(state.pack(*mapper), *mapper).toString(vocab).utf8();
}

TEST(HybridState, refusesWhatDoesNotFit) {
    const Ref<Vocab> vocab = VocabBase::construct(true);
    const auto state = [](auto state, unsigned int word, unsigned long long grammar) {
        state.words.fill(word);
        state.grammarState = grammar;
        return state;
    };
    const std::string none = "VOCABINDEXNULL";
    const std::string outside = "OUT_OF_BOUNDS";
    const auto plain = [&](unsigned int word, unsigned long long grammar) {
        return roundTrip(state(FsmHybridState(), word, grammar), vocab.get());
    };
    // Two words of 21 bits and a grammar state of 22 bits fill 64 bits. These are the highest
    // values that come through: 0x3FFFFD is 4194301.
    EXPECT_EQ(plain(0x1FFFFE, 0x3FFFFD), "(" + outside + "::" + outside + "::4194301)");
    // The highest value of 21 bits no longer counts as a word but reads as VOCABINDEXNULL.
    EXPECT_EQ(plain(0x1FFFFF, 0x7FFFFFFF), "(" + none + "::" + none + "::null)");
    EXPECT_EQ(plain(VOCABINDEXNULL, ~0ULL), "(" + none + "::" + none + "::-1)");
    EXPECT_EQ(messageOf([&] { plain(0x200000, 0); }),
              "Vocab index exceeds bit range, needs to be within bit range for FsmHybrid");
    // Refused are also the two highest values of 22 bits, not just 0x400000, the first that needs
    // 23.
    for (unsigned long long grammar : {0x3FFFFEu, 0x3FFFFFu, 0x400000u}) {
        EXPECT_EQ(messageOf([&] { plain(0, grammar); }),
                  "grammar state index exceeds bit range, needs to be within bit range for "
                  "FsmHybrid");
    }
    // Words have only 16 bits in this kind of state, so 65535 already reads as VOCABINDEXNULL.
    EXPECT_EQ(roundTrip(state(FsmHybridState3o(), 65535, 5), vocab.get()),
              "(" + none + "::" + none + "::5::null)");
    for (unsigned int word : {65536u, 0x1FFFFFu}) {
        EXPECT_EQ(messageOf([&] { roundTrip(state(FsmHybridState4(), word, 5), vocab.get()); }),
                  "Vocab index exceeds 16bit range, needs to be within 16bit range for FsmHybrid");
    }
    EXPECT_THROW(roundTrip(state(FsmHybridState3o(), 0, 0x3FFFF), vocab.get()),
                 IllegalArgumentException);
    // This kind takes three words of 21 bits, where FsmHybridState4 refuses all above 16 bits.
    EXPECT_EQ(roundTrip(state(FsmHybridState4o(), 0x1FFFFE, 0xFFFE), vocab.get()),
              "(" + outside + "::" + outside + "::" + outside + "::65534::null)");
}

TEST(FsmHybrid4o, readsStatesFromText) {
    const Ref<LmNgram8Linear> lm = modelWithRules(5, 3);
    const Ref<FsmHybrid4o> fsm(new FsmHybrid4o(lm.get()));
    // The text lists three words, the state in the inner grammar and the state in the outer one.
    // testState has to give it back unchanged.
    for (const char* text : {"<s> a b 5 7", "VOCABINDEXNULL a b null null"}) {
        EXPECT_EQ(fsm->testState(text), text);
    }
    // The upper 32 bits depend on the words, so other grammar states may only change the lower
    // half.
    EXPECT_EQ(fsm->getState("a b d 1 2") >> 32, fsm->getState("a b d 3 4") >> 32);
    EXPECT_THROW(fsm->getState("a b d 1"), IllegalArgumentException);
    // A parse needs one state more than there are words: the one before the first word and one
    // after each.
    EXPECT_EQ(
        RuleGrammar::toStringDebug(
            fsm->getRuleParseDebug({"<s> <s> <s> null null", "<s> <s> a null null"}, {"a"}).get()),
        "RuleParse(<dictation>, RuleSequence([RuleToken(\"a\")]))");
}

/// Checks the settings of a machine by its stored form.
template <class Machine>
std::string storedForm(const Machine& fsm) {
    return written([&](ObjectOutputStream* out) { fsm.write(out); });
}

TEST(FsmHybrid, hasAStoredForm) {
    // Reading creates the parts of a machine by their classes, so the classes have to be
    // registered before.
    CFGTokenVocab::registerClassForDeserialization();
    GrammarSet::registerClassForDeserialization();
    LmNgram8Linear::registerClassForDeserialization();
    RuleData::registerClassForDeserialization();
    RuleGrammar::registerClassForDeserialization();
    RuleGrammarJsgf::registerClassForDeserialization();
    VocabBase::registerClassForDeserialization();
    const Ref<LmNgram8Linear> lm = modelWithRules(5, 3);
    const Ref<FsmHybrid3o> fsm(new FsmHybrid3o(lm.get()));
    fsm->setGrammarToLmTransition("TEXT", {"a"}, "d");
    fsm->setGrammarToLmTransition("MORE", {}, String());
    fsm->setGrammarRuleTransitionCost("<g.r0>", ModelScore(2.5f));
    fsm->setGrammarRuleTransitionCost(String(), ModelScore(3));
    fsm->setWordTransitionCost(kWordCost);
    fsm->useCarryForwardCost(true);
    fsm->setDefaultExitSymbol(String("d"));
    // Makes the default "d" the current exit symbol, which the copy must have as well.
    fsm->resetExitSymbol();
    const auto written_ = [&](auto... items) { return streamBytes(items...); };
    // Fixes the order in which settings are stored: the word cost, then the other values directly
    // behind it.
    EXPECT_NE(storedForm(*fsm).find(written_(kWordCost, false, true, 1)), std::string::npos);
    const Ref<GrammarSet> outer = grammarOf("grammar o; public <r> = note TEXT;");
    const Ref<GrammarSet> inner = grammarOf("grammar g; public <r0> = c c;");
    fsm->setOuterGrammarSet(outer.get());
    fsm->setGrammarSet(inner.get(), false);

    const std::string bytes = storedForm(*fsm);
    const auto read = [](const std::string& stored) {
        const Ref<RefObject> object =
            FsmHybrid3o::readAndConstruct(streamOver(stored).get(), nullptr, nullptr);
        return Ref<FsmHybrid3o>(dynamicCast<FsmHybrid3o>(object));
    };
    const Ref<FsmHybrid3o> copy = read(bytes);
    EXPECT_EQ(copy->getExitSymbol(), lm->vocab->getIndex("d"));
    // These are a text inside the outer rule, an inner rule inside that text, and a sentence that
    // the outer grammar doesn't allow.
    for (const Sentence& sentence :
         {Sentence{"note", "a"}, Sentence{"note", "c", "c"}, Sentence{"a"}}) {
        EXPECT_EQ(bestOf(*copy, sentence).cost, bestOf(*fsm, sentence).cost);
    }
    // Compares the copy with a copy of itself, so the form must no longer change once it has been
    // read.
    EXPECT_EQ(storedForm(*read(storedForm(*copy))), storedForm(*copy));
    // A stream with nothing behind its first number has to end in an exception, not in half a
    // machine.
    EXPECT_THROW(read(streamBytes(6)), IOException);

    // What can be read from damaged bytes must also be fit for use: the arcs of the initial state
    // are walked, and each state behind them is asked for its cost.
    forEachDamage(bytes, [&](const std::string& damaged) {
        const Ref<FsmHybrid3o> sound = read(damaged);
        const Ref<FsmArcIterator> arcs = sound->arcs(sound->initial());
        for (bool more = arcs->begin(); more; more = arcs->nextArc(false)) sound->cost(arcs->next);
    });
}

}  // namespace
}  // namespace QEL
