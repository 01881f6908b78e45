/*
 * Finds the cheapest alignments between a machine of input words and a grammar machine, where
 * words may be inserted, skipped or substituted at a price. goodPath builds one Search and calls
 * next up to n times; each call goes on with the queue and table that the last one left. fsmParse
 * goes through matchExactly when there are words and no edits are allowed, else it wraps the words
 * in a WordChain for goodPath. Both routes record their steps in a FsmBackPtrTableEx, and
 * readPaths turns a chain of entries into a grammar path and an input path of equal length.
 */
#include "parser/RobustFsmParser.h"

#include <algorithm>
#include <climits>

#include "base/Log.h"
#include "base/PriorityQueue.h"
#include "fsm/FsmTools.h"
#include "grammar/FsmGrammarSetBase.h"
#include "parser/FsmBackPtrTable.h"

namespace QEL {

namespace {

constexpr std::int64_t kWorst = WORSTSCORE.raw();
constexpr unsigned int kNone = FsmBackPtrTableEx::none;
/// The most pairs of states that a search in a recursive grammar visits: words can be inserted
/// there without end. After that, it returns what it has found.
constexpr int kMaxRecursiveEntries = 500000;
/// What the wildcard costs besides its arc.
constexpr int kWildcardCost = 1 << ModelScore::kFractionBits;

bool isRecursive(const Fsm& grammar) {
    const auto* set = dynamicCast<FsmGrammarSetBase>(&grammar);
    return set && set->isRecursive();
}

/// The arcs of a state. Others may move the machine's own iterator meanwhile.
class StateArcs {
public:
    StateArcs(const Fsm& fsm, unsigned long long state) : iterator_(fsm.arcs(state)) {
        // An array iterator lends its arcs without a copy, and iterator_ keeps them alive. They
        // must already be ordered by label, since withLabel searches by halving.
        if (const auto* array = dynamicCast<FsmArrayArcIterator>(iterator_)) {
            arcs_ = array->arcs;
            return;
        }
        const Ref<FsmArcIterator> own = iterator_->copy();
        for (bool more = own->begin(); more; more = own->nextArc(false)) {
            gathered_.pushBack({own->inpLabel, own->cost, own->next});
        }
        // Stable, so that arcs with the same label stay in the order of the machine, which can
        // decide between ways of equal cost.
        std::stable_sort(gathered_.begin(), gathered_.end(), isBefore);
        arcs_ = gathered_;
    }
    StateArcs(const StateArcs&) = delete;
    StateArcs& operator=(const StateArcs&) = delete;

    const FsmCfgArc* begin() const { return arcs_.begin(); }
    const FsmCfgArc* end() const { return arcs_.end(); }
    ArrayRange<FsmCfgArc> withLabel(unsigned int label) const {
        const auto range = std::equal_range(begin(), end(), FsmCfgArc{label, {}, 0}, isBefore);
        return {range.first, range.second};
    }

private:
    static bool isBefore(const FsmCfgArc& a, const FsmCfgArc& b) { return a.inpLabel < b.inpLabel; }

    Ref<FsmArcIterator> iterator_;
    Array<FsmCfgArc> gathered_;
    ArrayRange<FsmCfgArc> arcs_;
};

/// A machine that reads the words one after the other. State i lies before word i.
class WordChain : public Fsm {
public:
    explicit WordChain(const Array<String>& words) : vocab_(VocabBase::construct(true)) {
        for (const String& word : words) labels_.pushBack(vocab_->put(word));
    }

    unsigned long long initial() const override { return 0; }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override {
        const Ref<FsmArrayArcIterator> iterator(new FsmArrayArcIterator);
        if (state < static_cast<unsigned long long>(labels_.size())) {
            iterator->arcs.pushBack(
                {labels_[static_cast<std::ptrdiff_t>(state)], ModelScore::fromRaw(0), state + 1});
        }
        iterator->begin();
        return iterator;
    }
    ModelScore cost(unsigned long long state) const override {
        // Only the state behind the last word can end the phrase, so no word is left unread unless
        // a skip pays for it.
        const bool isEnd = state == static_cast<unsigned long long>(labels_.size());
        return isEnd ? ModelScore::fromRaw(0) : WORSTSCORE;
    }
    Ref<Vocab> getInputVocab() const override { return vocab_; }
    void write(ObjectOutputStream*) const override {
        QEL_THROW(NotImplementedException, "WordChain is never stored.");
    }

private:
    Ref<VocabBase> vocab_;
    Array<unsigned int> labels_;
};

Ref<FsmPath> newPath(const Ref<Vocab>& vocab, unsigned long long start, std::int64_t finalCost) {
    const Ref<FsmPath> path(new FsmPath(vocab.get()));
    path->startState = start;
    path->finalCost = ModelScore::fromRaw(static_cast<int>(finalCost));
    return path;
}

/// Appends the steps that lead to an entry to both paths.
void readPaths(const FsmBackPtrTableEx& table, unsigned int last, FsmPath& grammar,
               FsmPath& input) {
    Array<unsigned int> steps;
    // Runs from the last entry back to the first. With kNone it collects nothing, and both paths
    // stay without steps.
    for (unsigned int i = last; i != kNone; i = table[i].backPointer) steps.pushBack(i);
    // Leaves out the start, unless it is the only step.
    if (steps.size() > 1 && table[steps.back()].edit == FsmPath::NotSet) {
        steps.resize(steps.size() - 1);
    }
    for (int k = steps.size(); k > 0; --k) {
        const ParserBackPtr& entry = table[steps[k - 1]];
        // Entries hold the cost of the whole way, paths that of single steps: totals of 0, 3 and 5
        // give steps of 3 and 2.
        const ModelScore before =
            entry.backPointer == kNone ? ModelScore::fromRaw(0) : table[entry.backPointer].cost;
        const auto item = static_cast<unsigned int>(steps.size() - k);

        grammar.set(item, entry.cost - before, entry.key.grammarState, entry.label, entry.edit);
        input.set(item, entry.cost - before, entry.key.tokenState, entry.inputLabel, entry.edit);
    }
}

}  // namespace

void RobustFsmParser::setInsertable(unsigned int word, ModelScore cost) {
    if (word != VOCABINDEXNULL) insertions_.costs.put(word, cost);
}

void RobustFsmParser::setSkippable(unsigned int word, ModelScore cost) {
    // Words that the vocabulary lacks all share this number, so a cost stored under it would count
    // for each of them.
    if (word != VOCABINDEXNULL) skips_.costs.put(word, cost);
}

void RobustFsmParser::setSubstitutable(unsigned int word, unsigned int inputWord, ModelScore cost) {
    if (word == VOCABINDEXNULL || inputWord == VOCABINDEXNULL) return;
    substitutions_.costs.put({word, inputWord}, cost);
}

void RobustFsmParser::reset() {
    insertions_.costs.removeAllElements();
    skips_.costs.removeAllElements();
    substitutions_.costs.removeAllElements();
    // The general costs must go back too, or edits would stay allowed for words without a cost of
    // their own.
    insertable_ = skippable_ = substitutable_ = WORSTSCORE;
}

unsigned int RobustFsmParser::wordIndex(const String& word) const {
    const Ref<Vocab> vocab = baseFsm_->getInputVocab();
    return vocab->extendable ? vocab->put(word) : vocab->getIndex(word);
}

bool RobustFsmParser::allowsEdits() const {
    return insertions_.arePossible(insertable_) || skips_.arePossible(skippable_) ||
           substitutions_.arePossible(substitutable_);
}

// Splits at each byte up to the blank and turns a line break into an empty word, with CR LF
// counting as one break. The text "a b", CR LF, "c" gives a, b, an empty word and c.
Array<String> RobustFsmParser::tokenize(const String& text) {
    Array<String> words;
    const char* begin = text.utf8();
    for (const char* p = begin;; ++p) {
        // Unsigned, or bytes of letters beyond ASCII could be negative and would split words.
        const auto c = static_cast<unsigned char>(*p);
        if (c > ' ') continue;
        if (p != begin) words.pushBack(String(begin, static_cast<std::size_t>(p - begin)));
        if (c == '\r' && p[1] == '\n') ++p;
        if (c == '\r' || c == '\n') words.pushBack("");
        if (c == 0) return words;
        begin = p + 1;
    }
}

/// A search that continues the cheapest hypothesis first. Each hypothesis is a pair of states with
/// the way that led there.
class RobustFsmParser::Search {
public:
    Search(const RobustFsmParser& parser, Fsm* input, int n);

    /// Appends the next pair of paths. False when there is none.
    bool next(Array<Ref<FsmPath>>& paths);

private:
    struct TokenArc {
        unsigned int label;
        unsigned int word;  ///< The number of the same word in the grammar's vocabulary.
        ModelScore cost;
        unsigned long long next;
    };
    // A slice of tokenArcs_. It holds numbers, not pointers, since that array can move when it
    // grows.
    struct ArcRange {
        int first;
        int count;
    };
    // The total is the cost of the entry plus exit, the cost of ending the phrase there in both
    // machines.
    struct Final {
        unsigned int entry = 0;
        std::int64_t total = kWorst;
        std::int64_t exit = kWorst;
    };

    unsigned int wordOf(unsigned int label);
    ArcRange tokenArcsOf(unsigned long long state);
    // The null state means the end of the input and ranks behind every state.
    int rankOf(unsigned long long state) const {
        return state == FSMSTATENULL ? ranks_.getSize() : ranks_.getIndex(state);
    }
    /// Takes the entry for `best` when the phrase can end there at a lower cost.
    bool tryFinal(unsigned int i, Final& best);
    void expand(unsigned int i);
    void followArcs(unsigned int from, const BackPtrKey& at, std::int64_t cost,
                    const TokenArc& token, const StateArcs& arcs);
    unsigned int put(const BackPtrKey& key, unsigned int from, unsigned int label,
                     std::int64_t cost, FsmPath::Operation edit, unsigned int inputLabel);
    void pruneBehind(unsigned int match);

    const RobustFsmParser& parser_;
    Fsm& input_;
    const Fsm& grammar_;
    const Ref<Vocab> inputVocab_;
    const Ref<Vocab> grammarVocab_;
    const int maxEntries_;
    const bool canInsert_;
    const bool canSkip_;
    const bool canSubstitute_;
    FsmBackPtrTableEx table_;
    PriorityQueue<unsigned int, ModelScore> queue_;
    // Entries that already ended a returned pair, so that a later call to next doesn't return them
    // again.
    IndexSet<unsigned int, unsigned int> emitted_;

    // Marks a word that was not looked up yet, since VOCABINDEXNULL already says that the grammar
    // lacks it.
    static constexpr unsigned int kUnknown = 0xFFFFFFFE;
    /// For each word of the input, its number in the grammar's vocabulary.
    Array<unsigned int> words_;
    IndexMap<int, unsigned long long, ArcRange> tokenStates_;
    Array<TokenArc> tokenArcs_;

    /// The states of the input, each behind all that lead to it. The index is the state's rank.
    IndexSet<int, unsigned long long> ranks_;
    // The highest rank that a token has led to in this call of next. Matches below it don't prune.
    int anchor_ = 0;
    // Whether the queue was pruned since anchor_ last moved.
    bool isPruned_ = false;
};

// References are counted only for a single result: a later call to next looks through the whole
// table for ends, so with n above 1 no entry may be freed.
RobustFsmParser::Search::Search(const RobustFsmParser& parser, Fsm* input, int n)
    : parser_(parser),
      input_(*input),
      grammar_(*parser.baseFsm_),
      inputVocab_(input->getInputVocab()),
      grammarVocab_(grammar_.getInputVocab()),
      maxEntries_(isRecursive(grammar_) ? kMaxRecursiveEntries : INT_MAX),
      canInsert_(parser.insertions_.arePossible(parser.insertable_)),
      canSkip_(parser.skips_.arePossible(parser.skippable_)),
      canSubstitute_(parser.substitutions_.arePossible(parser.substitutable_)),
      table_(parser.countReferences_ && n <= 1) {
    if (parser.pruneAtAnchors_) {
        for (unsigned long long state : FsmTools::topologicalSort(input)) ranks_.put(state);
    }
    const BackPtrKey start{input->initial(), grammar_.initial()};
    if (start.tokenState == FSMSTATENULL) {
        QEL_THROW(IllegalStateException, "Token FSM has no initial state.");
    }
    if (start.grammarState == FSMSTATENULL) {
        QEL_THROW(IllegalStateException, "Base FSM has no initial state.");
    }
    // Becomes entry 0, from which next reads the start states. The edit NotSet is how readPaths
    // knows it.
    put(start, kNone, VOCABINDEXNULL, 0, FsmPath::NotSet, VOCABINDEXNULL);
}

/// The number of an input word in the grammar's vocabulary. Looked up when the word is met, since
/// vocabularies may grow while arcs are read.
unsigned int RobustFsmParser::Search::wordOf(unsigned int label) {
    // A label without a known word is treated like a word that the grammar lacks.
    if (label == VOCABINDEXNULL || !inputVocab_) return VOCABINDEXNULL;
    if (inputVocab_ == grammarVocab_) return label;
    if (label >= inputVocab_->size || !inputVocab_->defined(label)) return VOCABINDEXNULL;
    if (label >= static_cast<unsigned int>(words_.size())) {
        words_.resize_(static_cast<int>(label) + 1, kUnknown);
    }
    unsigned int& word = words_[label];
    if (word == kUnknown) word = grammarVocab_->getIndex(inputVocab_->getWord(label));
    return word;
}

// The same input state comes up with many grammar states, so its arcs are read and translated just
// once.
RobustFsmParser::Search::ArcRange RobustFsmParser::Search::tokenArcsOf(unsigned long long state) {
    const int known = tokenStates_.getIndex(state);
    if (known != tokenStates_.none) return tokenStates_.valueAt(known);
    const int first = tokenArcs_.size();
    const Ref<FsmArcIterator> arc = input_.arcs(state);
    for (bool more = arc->begin(); more; more = arc->nextArc(false)) {
        tokenArcs_.pushBack({arc->inpLabel, wordOf(arc->inpLabel), arc->cost, arc->next});
    }
    const ArcRange range{first, tokenArcs_.size() - first};
    tokenStates_.put(state, range);
    return range;
}

bool RobustFsmParser::Search::tryFinal(unsigned int i, Final& best) {
    const BackPtrKey key = table_[i].key;
    const std::int64_t cost = table_[i].cost.raw();
    const ModelScore inputExit = input_.cost(key.tokenState);
    if (inputExit >= WORSTSCORE) return false;
    // Asked last, since this takes long while nothing is cached.
    const ModelScore grammarExit = grammar_.cost(key.grammarState);
    if (grammarExit >= WORSTSCORE) return false;
    const std::int64_t exit = std::int64_t{inputExit.raw()} + grammarExit.raw();
    if (exit + cost >= best.total) return false;
    best = {i, exit + cost, exit};
    return true;
}

bool RobustFsmParser::Search::next(Array<Ref<FsmPath>>& paths) {
    Final best;
    // Ends that an earlier call reached but didn't return count again, so they compete with what
    // the queue still holds.
    for (unsigned int i = 0; i < static_cast<unsigned int>(table_.size()); ++i) {
        if (!emitted_.contains(i)) tryFinal(i, best);
    }
    // The best end holds a reference of its own, or its entry could be freed and reused before
    // readPaths gets to it.
    if (best.total < kWorst) table_.incrementReferenceCount(best.entry);
    anchor_ = 0;
    isPruned_ = false;
    while (!queue_.empty()) {
        if (table_.size() >= maxEntries_) {
            *Log::getErr() << "RobustFsmParser: gave up a recursive grammar after " << maxEntries_
                           << " pairs of states\n";
            break;
        }
        // The queue gives the highest priority first, so costs go in negated.
        const ModelScore cost = -queue_.topPriority();
        // Hypotheses come in order of cost, so as long as no step costs less than zero, none that
        // is left can end more cheaply. On a tie the search goes on.
        if (best.total < cost.raw()) break;
        const unsigned int i = queue_.pop();
        // An entry is queued anew when its cost falls. With items at 5 and 3, the one at 3 is
        // expanded, and the one at 5 finds a cost of 3 and only gives back its reference.
        if (table_[i].cost == cost) {
            const Final former = best;
            if (tryFinal(i, best)) {
                table_.incrementReferenceCount(i);
                if (former.total < kWorst) table_.decrementReferenceCount(former.entry);
            }
            expand(i);
        }
        // Comes after expand, since the item's reference keeps the entry while its successors take
        // theirs.
        table_.decrementReferenceCount(i);
    }
    if (best.total >= kWorst) return false;
    emitted_.put(best.entry);
    const BackPtrKey start = table_[0].key;
    const Ref<FsmPath> grammar = newPath(grammarVocab_, start.grammarState, best.exit);
    const Ref<FsmPath> input = newPath(inputVocab_, start.tokenState, best.exit);
    readPaths(table_, best.entry, *grammar, *input);
    paths.pushBack(grammar);
    paths.pushBack(input);
    return true;
}

unsigned int RobustFsmParser::Search::put(const BackPtrKey& key, unsigned int from,
                                          unsigned int label, std::int64_t cost,
                                          FsmPath::Operation edit, unsigned int inputLabel) {
    if (cost >= kWorst) return kNone;
    // Sums far below zero are capped so that they fit an int; the line before has already turned
    // away those that are too high.
    const auto score = ModelScore::fromRaw(static_cast<int>(std::max(cost, -kWorst)));
    const unsigned int i =
        table_.put(key.tokenState, key.grammarState, from, label, score, edit, inputLabel);
    // The reference from the table belongs to this queue item, and whoever takes the item out must
    // give it back.
    if (i != kNone) queue_.push(i, -score);
    return i;
}

void RobustFsmParser::Search::expand(unsigned int i) {
    // A copy, since the table moves when it grows.
    const BackPtrKey at = table_[i].key;
    const std::int64_t cost = table_[i].cost.raw();
    const ArcRange tokens = tokenArcsOf(at.tokenState);
    const StateArcs arcs(grammar_, at.grammarState);
    const auto moveAnchor = [&](unsigned long long state) {
        if (!parser_.pruneAtAnchors_ || rankOf(state) <= anchor_) return;
        anchor_ = rankOf(state);
        isPruned_ = false;
    };
    for (int k = 0; k < tokens.count; ++k) {
        const TokenArc token = tokenArcs_[tokens.first + k];
        followArcs(i, at, cost, token, arcs);
        moveAnchor(token.next);
        if (!canSkip_) continue;
        const ModelScore skip = parser_.skips_.get(token.word, parser_.skippable_);
        if (skip >= WORSTSCORE) continue;
        // The input moves on while the grammar stays. The way pays for the skip and also for the
        // token's own arc, as a match would.
        put({token.next, at.grammarState}, i, VOCABINDEXNULL, cost + skip.raw() + token.cost.raw(),
            FsmPath::Deletion, token.label);
    }
    if (tokens.count == 0 && arcs.begin() != arcs.end()) {
        // Stands for the end of the input, where missing last words can still be inserted. Its
        // null next state keeps followArcs from matching or substituting.
        const TokenArc end{VOCABINDEXNULL, VOCABINDEXNULL, WORSTSCORE, FSMSTATENULL};
        if (canInsert_) followArcs(i, at, cost, end, arcs);
        moveAnchor(FSMSTATENULL);
    }
}

void RobustFsmParser::Search::followArcs(unsigned int from, const BackPtrKey& at, std::int64_t cost,
                                         const TokenArc& token, const StateArcs& arcs) {
    const bool isAtEnd = token.next == FSMSTATENULL;
    const auto match = [&](const FsmCfgArc& arc) {
        const unsigned int i =
            put({token.next, arc.next}, from, arc.inpLabel,
                cost + token.cost.raw() + arc.cost.raw(), FsmPath::Match, token.label);
        if (i != kNone && parser_.pruneAtAnchors_) pruneBehind(i);
    };
    // Only the token's own word can be followed now, and the arcs are sorted by label, so the
    // others needn't be looked at.
    if (!canInsert_ && !canSubstitute_) {
        for (const FsmCfgArc& arc : arcs.withLabel(token.word)) match(arc);
        return;
    }
    for (const FsmCfgArc& arc : arcs) {
        const unsigned int word = arc.inpLabel;
        if (word == token.word) {
            if (!isAtEnd) match(arc);
            continue;
        }
        if (canInsert_) {
            const ModelScore insertion = parser_.insertions_.get(word, parser_.insertable_);
            if (insertion < WORSTSCORE) {
                // The input stays where it is, so the same insertion can come up again for another
                // token arc of the state. The table refuses repeats, whose cost is no lower.
                put({at.tokenState, arc.next}, from, word, cost + insertion.raw() + arc.cost.raw(),
                    FsmPath::Insertion, VOCABINDEXNULL);
            }
        }
        if (canSubstitute_ && !isAtEnd) {
            const ModelScore substitution =
                parser_.substitutions_.get({word, token.word}, parser_.substitutable_);
            if (substitution < WORSTSCORE) {
                put({token.next, arc.next}, from, word,
                    cost + substitution.raw() + token.cost.raw() + arc.cost.raw(),
                    FsmPath::Substitution, token.label);
            }
        }
    }
}

/// When a match ends a long run and leads the search, drops the hypotheses that lag behind it.
void RobustFsmParser::Search::pruneBehind(unsigned int match) {
    const ParserBackPtr& entry = table_[match];
    const int rank = rankOf(entry.key.tokenState);
    // Prunes once per anchor, and only for a match that is as cheap as the cheapest item in the
    // queue. The queue can't be empty here, since put has just added the match.
    if (isPruned_ || entry.matchRun < parser_.anchorLength_ || rank < anchor_ ||
        entry.cost > -queue_.topPriority()) {
        return;
    }
    Array<std::pair<unsigned int, ModelScore>> kept;
    while (!queue_.empty()) {
        const ModelScore priority = queue_.topPriority();
        const unsigned int i = queue_.pop();
        // With a window of 3, a match at rank 12 keeps items from rank 9 up.
        if (rankOf(table_[i].key.tokenState) >= rank - parser_.anchorWindow_) {
            kept.pushBack({i, priority});
        } else {
            // A dropped item gives back its reference, while the kept ones carry theirs into the
            // queue again.
            table_.decrementReferenceCount(i);
        }
    }
    for (const auto& [i, priority] : kept) queue_.push(i, priority);
    isPruned_ = true;
}

Array<Ref<FsmPath>> RobustFsmParser::goodPath(Fsm* input, int n) const {
    Array<Ref<FsmPath>> paths;
    Search search(*this, input, n);
    // Each call appends two paths, so fewer than n pairs come back when the search runs dry.
    for (int i = 0; i < n && search.next(paths); ++i) {
    }
    return paths;
}

Array<Ref<FsmPath>> RobustFsmParser::fsmParse(const Array<String>& words) const {
    // matchExactly reads the first word at once, so a phrase without words has to go through the
    // search.
    if (!words.empty() && !allowsEdits()) return matchExactly(words);
    return fsmParse(Ref<Fsm>(new WordChain(words)).get());
}

unsigned int RobustFsmParser::getWildcard() const {
    const Ref<Vocab> vocab = baseFsm_->getInputVocab();
    const unsigned int wildcard = vocab->getIndex("%wildcard%");
    // Rules have this word for GARBAGE.
    return wildcard != VOCABINDEXNULL ? wildcard : vocab->getIndex("%wildcard");
}

/// Finds alignments without edits. Each entry is a state with the number of words that were read to
/// get there.
Array<Ref<FsmPath>> RobustFsmParser::matchExactly(const Array<String>& words) const {
    // Goes depth first, which also decides between ways of equal cost. But ways that get cheaper
    // and cheaper can make it visit an entry without end, so after this many steps it goes on word
    // by word.
    constexpr int kMaxDepthFirst = 1 << 20;
    const Ref<Vocab> vocab = baseFsm_->getInputVocab();
    const unsigned int wildcard = getWildcard();
    const unsigned long long initial = baseFsm_->initial();
    if (initial == FSMSTATENULL) {
        QEL_THROW(IllegalStateException, "This FSM has no initial state.");
    }
    const auto n = static_cast<unsigned long long>(words.size());
    // The keys are the number of words read and the grammar state. References are not counted,
    // since the scan at the end needs all entries.
    FsmBackPtrTableEx table(false);
    Array<unsigned int> open;
    const auto read = [&](unsigned long long state, unsigned int from, unsigned long long at,
                          std::int64_t cost) {
        const String& word = words[static_cast<std::ptrdiff_t>(at)];
        const StateArcs arcs(*baseFsm_, state);
        const auto follow = [&](unsigned int label, int extra) {
            for (const FsmCfgArc& arc : arcs.withLabel(label)) {
                const std::int64_t total = cost + arc.cost.raw() + extra;
                if (total >= kWorst) continue;
                const unsigned int i =
                    table.put(at + 1, arc.next, from, label,
                              ModelScore::fromRaw(static_cast<int>(std::max(total, -kWorst))),
                              FsmPath::Match, VOCABINDEXNULL);
                // An entry behind the last word has nothing left to read and waits for the scan
                // below.
                if (i != kNone && at + 1 < n) open.pushBack(i);
            }
        };
        // The word itself comes first, so it beats a wildcard that leads to the same state at the
        // same total cost.
        follow(vocab->getIndex(word), 0);
        // Words in percent signs are marks that the wildcard doesn't take; a lone percent sign
        // counts as one too.
        const bool isMark = word.startsWith("%") && word.endsWith("%");
        if (!isMark) follow(wildcard, kWildcardCost);
    };
    read(initial, kNone, 0, 0);
    // While the search is depth first, items leave at the back and first stays 0. Later they stay
    // in place and first moves past them. Either way it ends when nothing is open.
    for (int steps = 0, first = 0; first < open.size(); ++steps) {
        const bool isDepthFirst = steps < kMaxDepthFirst;
        const unsigned int i = isDepthFirst ? open.takeBack() : open[first++];
        const ParserBackPtr entry = table[i];
        read(entry.key.grammarState, i, entry.key.tokenState, entry.cost.raw());
    }

    unsigned int best = kNone;
    std::int64_t bestTotal = kWorst;
    ModelScore bestExit = WORSTSCORE;
    for (unsigned int i = 0; i < static_cast<unsigned int>(table.size()); ++i) {
        if (table[i].key.tokenState != n) continue;
        const ModelScore exit = baseFsm_->cost(table[i].key.grammarState);
        // The comparison is strict, so among equal totals the entry made first wins.
        if (exit >= WORSTSCORE || std::int64_t{exit.raw()} + table[i].cost.raw() >= bestTotal) {
            continue;
        }
        best = i;
        bestTotal = std::int64_t{exit.raw()} + table[i].cost.raw();
        bestExit = exit;
    }
    // If no entry can end the phrase, best is still kNone: both paths come back without steps and
    // with WORSTSCORE as their final cost.
    const Ref<FsmPath> grammar = newPath(vocab, initial, bestExit.raw());
    const Ref<FsmPath> input = newPath(vocab, initial, bestExit.raw());
    readPaths(table, best, *grammar, *input);
    // The path of the input has the words of the grammar, and tells how many were read.
    input->labels = grammar->labels;
    return {grammar, input};
}

}  // namespace QEL
