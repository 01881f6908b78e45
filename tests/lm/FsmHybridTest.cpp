#include <gtest/gtest.h>

#include <set>

#include "Models.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "grammar/RandomRules.h"
#include "grammar/RuleGrammarJsgf.h"
#include "lm/FsmHybrid.h"

namespace QEL {
namespace {

constexpr ModelScore kWordCost = ModelScore::fromRaw(100);

/// A piece of an utterance: a word that was dictated, or what a rule said.
struct Piece {
    std::string rule;
    Sentence words;
};
using Pieces = std::vector<Piece>;

/// Lists all ways to say a sentence, with their costs, for models without outer grammars.
class Listing {
public:
    Listing(LanguageModel* lm, std::size_t historySize, std::map<std::string, Language> rules,
            std::set<std::string> grammarWords)
        : lm_(lm),
          historySize_(historySize),
          rules_(std::move(rules)),
          grammarWords_(std::move(grammarWords)) {}

    std::set<int> costsOf(const Sentence& sentence) const {
        std::set<int> costs;
        Pieces pieces;
        forEachSplit(sentence, pieces, costs);
        return costs;
    }
    /// The cost of one way to say it, or `WORSTSCORE`.
    ModelScore costOf(const Pieces& pieces) const {
        Words history(historySize_, lm_->vocab->getIndex("<s>"));
        ModelScore sum(0);
        for (const Piece& piece : pieces) {
            const bool isRule = !piece.rule.empty();
            if (isRule ? !rules_.at(piece.rule).count(piece.words)
                       : grammarWords_.count(piece.words[0]) != 0) {
                return WORSTSCORE;
            }
            const std::string word = isRule ? "<" + piece.rule + ">" : piece.words[0];
            sum += add(history, lm_->vocab->getIndex(word.c_str()));
            for (std::size_t i = 1; i < piece.words.size(); ++i) sum += kWordCost;
        }
        return sum + add(history, lm_->vocab->getIndex("</s>"));
    }

private:
    ModelScore add(Words& history, unsigned int word) const {
        history.push_back(word);
        const float score = lm_->score(history.data(), static_cast<int>(historySize_));
        history.erase(history.begin());
        return LanguageModel::toCost(score);
    }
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
            for (std::size_t n = 1; n <= rest.size(); ++n) take(rule.first, n);
        }
    }

    LanguageModel* lm_;
    std::size_t historySize_;
    std::map<std::string, Language> rules_;
    std::set<std::string> grammarWords_;
};

using Path = Array<unsigned long long>;

/// Calls f(states, cost) for each path that reads the sentence, with the exit cost.
template <class F>
void forEachPath(const Fsm& fsm, const Sentence& sentence, Path& states, ModelScore cost, F f) {
    const auto at = static_cast<std::size_t>(states.size()) - 1;
    if (at == sentence.size()) {
        const ModelScore exit = fsm.cost(states.back());
        if (exit < WORSTSCORE) f(states, cost + exit);
        return;
    }
    const Ref<FsmArcIterator> arcs = fsm.arcs(states.back());
    const unsigned int label = fsm.getInputVocab()->getIndex(sentence[at].c_str());
    for (bool more = arcs->seekLabel(label); more; more = arcs->nextArc(true)) {
        EXPECT_EQ(arcs->inpLabel, label);
        const ModelScore sum = cost + arcs->cost;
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

/// Words a, b and d, rule tokens for one rule of two, and N-grams of them all.
Ref<LmNgram8Linear> modelWithRules(unsigned seed, int order) {
    build::NgramTable table = RandomNgrams(seed).table(order, 7);
    table.words = {"<s>", "</s>", "<UNK>", "a", "d", "b", "<g.r0>"};
    return build::makeLanguageModel(table);
}

template <class Machine>
void expectWhatListingSays(unsigned seed, bool determinized) {
    SCOPED_TRACE(std::string(Machine::classInfo()->name) + " " + std::to_string(seed));
    const NamedRules rules = Generator(seed, false).rules();
    const Ref<GrammarSet> set(new GrammarSet);
    const Ref<IRuleGrammar> grammar = RuleGrammar::construct("g", set.get());
    for (const auto& [name, rule] : rules) grammar->setRule(name.c_str(), rule.get(), true);
    for (const char* name : {"r0", "r1"}) grammar->setEnabled(name, true);

    const Ref<LmNgram8Linear> lm = modelWithRules(seed, 3);
    const Ref<Machine> fsm(new Machine(lm.get()));
    fsm->setWordTransitionCost(kWordCost);
    fsm->setGrammarSet(set.get(), determinized);
    const Listing listing(
        lm.get(), static_cast<std::size_t>(fsm->getOrderN() - 1),
        {{"g.r0", say(rules[0].second.get(), rules)}, {"g.r1", say(rules[1].second.get(), rules)}},
        {"c"});

    for (Sentence sentence : allSentences(3)) {
        // The model alone knows this word.
        if (sentence.size() == 3 && sentence[1] == "a") sentence[1] = "d";
        std::set<int> costs;
        Path states{fsm->initial()};
        forEachPath(*fsm, sentence, states, ModelScore(0), [&](const Path& path, ModelScore cost) {
            costs.insert(cost.raw());
            if (sentence.empty()) return;
            // A rule that is said thrice looks like one that goes on.
            const std::string last = fsm->toString(path.back()).utf8();
            if (last.find("r0>::<g.r0") != last.npos || last.find("r1>::<g.r1") != last.npos)
                return;
            const Pieces pieces = piecesOf(fsm->getRuleParse(path, toStrings(sentence)));
            EXPECT_EQ(listing.costOf(pieces), cost) << testing::PrintToString(sentence) << last;
        });
        ASSERT_EQ(costs, listing.costsOf(sentence)) << testing::PrintToString(sentence);
    }
}

TEST(FsmHybrid, saysWhatTextAndRulesSayTogether) {
    for (unsigned seed = 1; seed <= 60; ++seed) {
        const bool determinized = seed % 4 == 0;
        expectWhatListingSays<FsmHybrid>(seed, determinized);
        expectWhatListingSays<FsmHybrid3o>(seed, determinized);
        expectWhatListingSays<FsmHybrid4>(seed, determinized);
        expectWhatListingSays<FsmHybrid4o>(seed, determinized);
    }
}

}  // namespace
}  // namespace QEL
