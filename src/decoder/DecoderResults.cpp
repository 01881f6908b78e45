// The results of the decoder.

#include <algorithm>

#include "decoder/Decoder.h"

namespace QEL {

Decoder::Backtrace Decoder::predecessor(unsigned int node, int firstClass) const {
    Backtrace best{.node = node};
    best.arc = lattice_.findBestPredecessorArc(node, firstClass, *trellisTree_->multiplexer,
                                               best.token, best.score);
    best.frame = lattice_.nodes[node].frame;
    return best;
}

ModelScore Decoder::weightedFinalCost(ModelScore weight, unsigned long long state) const {
    if (weight == ModelScore(0)) return weight;
    return weigh(weigh(weight, trellisTree_->lmWeight), fsm_->cost(state));
}

Decoder::Backtrace Decoder::backtrace(unsigned int n, ModelScore weight, BacktraceType type,
                                      int rightClass) const {
    Backtrace best;
    const DecoderNode& node = lattice_.nodes[n];
    const ModelScore finalCost = weightedFinalCost(weight, node.state);
    if (finalCost >= WORSTSCORE) return best;
    for (unsigned int a = node.firstArc; a != DecoderNode::kNone; a = lattice_.arcs[a].next) {
        const DecoderArc& arc = lattice_.arcs[a];
        const bool fits =
            type == ALL ||
            type == (trellisTree_->isFiller(arc.entry) ? FILLER_ONLY : NON_FILLER_ONLY);
        if (!fits) continue;
        const int slot = trellisTree_->multiplexer->at(arc.mpx).getClassSlots()[rightClass];
        const TrellisToken& token = arc.tokens[slot];
        if (!token.isReachable()) continue;
        const ModelScore score = sumOf(arc.cost, token.score, finalCost);
        if (score < best.score) best = {n, a, token, score, finalCost, node.frame};
    }
    return best;
}

Decoder::Backtrace Decoder::findBestArc(int frame, ModelScore weight, BacktraceType type) const {
    Backtrace best;
    if (frame < 0 || frame > lattice_.getLastFrame()) return best;
    const int unknown = trellisTree_->multiplexer->rightProjector->getClassN();
    for (unsigned int n = lattice_.firstNodeOfFrame[frame]; n != DecoderNode::kNone;
         n = lattice_.nodes[n].next) {
        const Backtrace end = backtrace(n, weight, type, unknown);
        if (end.score < best.score) best = end;
    }
    return best;
}

Decoder::Backtrace Decoder::findBestFinalArc(ModelScore weight, int frameN) const {
    const int last = lattice_.getLastFrame();
    Backtrace best;
    for (int f = frameN >= 1 && frameN <= last ? frameN - 1 : last; f >= 0 && !best.exists(); --f) {
        best = findBestArc(f, weight, ALL);
    }
    return best;
}

ModelScore Decoder::bestBacktraceScore(ModelScore weight, BacktraceType type,
                                       ModelScore& finalCost) const {
    finalCost = ModelScore(0);
    if (!isAlive()) return WORSTSCORE;
    const int last = lattice_.getLastFrame();
    const Backtrace best = findBestArc(last, weight, type);
    if (!best.exists()) return WORSTSCORE;
    finalCost = best.finalCost;
    return scoreBehindBest(totalAt(last, best.score) - totalOfBest());
}

int Decoder::bestBacktraceFrameN(ModelScore weight, BacktraceType type) const {
    const int last = lattice_.getLastFrame();
    Backtrace end = findBestArc(last, weight, type);
    if (!end.exists()) return 0;
    TrellisToken token = end.token;
    while (type != NON_FILLER_ONLY && end.exists() && trellisTree_->isFiller(entryOf(end))) {
        token = end.token;
        // The weight is 0, since only the last word end has the cost of ending a sentence.
        end = backtrace(token.index(), ModelScore(0), ALL, firstClassOf(entryOf(end)));
    }
    return last - lattice_.nodes[token.index()].frame - 1;
}

ModelScore Decoder::getAcousticPortionOfBestScore() const {
    if (!isAlive()) return WORSTSCORE;
    int entry;
    const TrellisToken best = search_.getBestTokenWithoutFsmScore(lattice_.nodes, entry);
    if (!best.isReachable() || entry == INDEXNULL) return getBestScore();
    traceTo(predecessor(best.index(), firstClassOf(entry)));
    const long long cost = trace_.words.empty() ? 0 : trace_.words.back().cost;
    return ScoreBase::limit(scoreBase_.total() + best.score.raw() - cost);
}

bool Decoder::isWithinSentence() const {
    if (!isAlive()) return false;
    int entry;
    const TrellisToken best = search_.getBestTokenWithoutFsmScore(lattice_.nodes, entry);
    return best.isReachable() && fsm_->cost(lattice_.nodes[best.index()].state) >= WORSTSCORE;
}

// --- The best hypothesis

Array<Decoder::Backtrace> Decoder::wordsUpTo(const Backtrace& end) const {
    Array<Backtrace> words;
    for (Backtrace word = end; word.exists();
         word = predecessor(word.token.index(), firstClassOf(entryOf(word)))) {
        words.pushBack(word);
    }
    return words;
}

Decoder::WordCost Decoder::costOf(const DecoderNode& from, const DecoderArc& arc,
                                  const DecoderNode& to) const {
    if (to.autoPunctIndex == DecoderNode::kNoPunct) return {arc.cost, ModelScore(0), to.state};
    // Several arcs may have the word; the cheapest one to the state counts.
    Array<WordArc> wordArcs;
    copyWordArcs(*fsm_, from.state, dict_->getVocabIndex(arc.entry), wordArcs);
    ModelScore best = WORSTSCORE;
    WordCost result{arc.cost, ModelScore(0), from.state};
    for (const WordArc& word : wordArcs) {
        const WordArc punct = arcOf(word.target, punctuationOf(to));
        if (punct.target != to.state || sumOf(word.cost, punct.cost) >= best) continue;
        best = sumOf(word.cost, punct.cost);
        const ModelScore cost = sumOf(weigh(trellisTree_->lmWeight, punct.cost), autoPunctCost);
        result = {arc.cost - cost, cost, word.target};
    }
    return result;
}

void Decoder::addHypoToken(Hypo* hypo, const Backtrace& word, long long before) const {
    const DecoderNode& node = lattice_.nodes[word.node];
    const DecoderNode& from = startOf(word);
    const DecoderArc& arc = lattice_.arcs[word.arc];
    const WordCost cost = costOf(from, arc, node);
    const int last = node.frame - 1;
    // Punctuation is added first: of words with the same frames, the one added last is put in
    // front.
    if (emitAutoPunct && node.autoPunctIndex != DecoderNode::kNoPunct) {
        hypo->put(punctuationOf(node), false, last, last, ModelScore(0), cost.punctuation,
                  node.state, ModelScore(1), true);
    }
    hypo->put(arc.entry, trellisTree_->isFiller(arc.entry), from.frame, last,
              ScoreBase::limit(totalAt(node.frame, word.token.score) - before), cost.word,
              cost.state, ModelScore(1), false);
}

/// Stops where the path meets a word of the last trace, since all words before are the same.
void Decoder::traceTo(Backtrace word) const {
    Array<Backtrace> added;  // In reverse order: the last word first.
    int keptN = trace_.words.size();
    const auto isKnown = [&] {
        while (keptN > 0 && trace_.words[keptN - 1].end.frame > word.frame) --keptN;
        if (keptN == 0) return false;
        const Backtrace& known = trace_.words[keptN - 1].end;
        // All of these are compared, since after a clean-up nodes and arcs of later frames get the
        // old numbers.
        return known.frame == word.frame && known.node == word.node && known.arc == word.arc &&
               known.token.word == word.token.word && known.token.score == word.token.score;
    };
    while (word.exists() && !isKnown()) {
        added.pushBack(word);
        word = predecessor(word.token.index(), firstClassOf(entryOf(word)));
    }
    if (!word.exists()) keptN = 0;

    if (!trace_.hypo) trace_.hypo = new Hypo(dict_.get());
    const Array<HypoItem>& items = trace_.hypo->items;
    trace_.words.resize(keptN);
    trace_.hypo->items.resize(keptN > 0 ? trace_.words.back().itemN : 0);
    for (int i = added.size(); i > 0; --i) {
        const Backtrace& end = added[i - 1];
        const long long cost = trace_.words.empty() ? 0 : trace_.words.back().cost;
        HypoSummary summary = summaryOfTrace();
        int n = items.size();
        // Leaves room for the word's punctuation.
        if (items.size() < Hypo::kMaxWordN - 1) {
            addHypoToken(trace_.hypo.get(), end, totalOfTrace());
        }
        for (; n < items.size(); ++n) summary.add(items[n]);
        trace_.words.pushBack({end, n, cost + lattice_.arcs[end.arc].cost.raw(), summary});
    }
}

long long Decoder::totalOfTrace() const {
    if (trace_.words.empty()) return 0;
    const Backtrace& last = trace_.words.back().end;
    return totalAt(last.frame, last.score);
}

Ref<Hypo> Decoder::hypo(ModelScore weight, int frameN) const {
    const Ref<Hypo> hypo(new Hypo(dict_.get()));
    const Backtrace end = findBestFinalArc(weight, frameN);
    if (!end.exists()) return hypo;
    traceTo(predecessor(end.token.index(), firstClassOf(entryOf(end))));
    const Array<HypoItem>& before = trace_.hypo->items;
    hypo->items.ensureCapacity(static_cast<std::size_t>(before.size()) + 2);
    std::copy(before.begin(), before.end(), hypo->items.extend_(before.size()));
    if (before.size() < Hypo::kMaxWordN - 1) addHypoToken(hypo.get(), end, totalOfTrace());
    hypo->startState = startOf(trace_.words.empty() ? end : trace_.words[0].end).state;
    hypo->finalCost = weigh(trellisTree_->lmWeight, fsm_->cost(lattice_.nodes[end.node].state));
    hypo->endsInLastFrame = end.frame == frameIndex_;
    return hypo;
}

HypoSummary Decoder::summarizeHypo(ModelScore weight) const {
    const Backtrace end = findBestFinalArc(weight, -1);
    if (!end.exists()) return {};
    traceTo(predecessor(end.token.index(), firstClassOf(entryOf(end))));
    HypoSummary summary = summaryOfTrace();
    if (trace_.hypo->items.size() >= Hypo::kMaxWordN - 1) return summary;
    const Ref<Hypo> last(new Hypo(dict_.get()));
    addHypoToken(last.get(), end, totalOfTrace());
    for (const HypoItem& item : last->items) summary.add(item);
    return summary;
}

// --- Its states

Ref<LabelMap> Decoder::getLabel(ScoreCache* cache, ModelScore weight, int frameN) const {
    const Ref<LabelMap> map(new LabelMap(dict_->getVocab().get(), trellisTree_->hmmMap.get()));
    const Backtrace end = findBestFinalArc(weight, frameN);
    if (!end.exists()) return map;
    Label* label = Label::newInstance("foo", end.frame, map.get());
    const Array<Backtrace> ends = wordsUpTo(end);
    Array<WordAlignment::Word> words;
    for (int i = ends.size(); i > 0; --i) {
        const int entry = entryOf(ends[i - 1]);
        words.pushBack({dict_->getVocabIndex(entry), entry, startOf(ends[i - 1]).frame,
                        ends[i - 1].frame - 1});
    }
    const auto entryAt = [&](int i) {
        return i >= 0 && i < words.size() ? words[i].entry : INDEXNULL;
    };
    alignment_.align(
        words, trellisTree_->beamWidth, cache,
        [&](int i) {
            return Ref<Viterbi>(new Viterbi(entryAt(i - 1), entryAt(i), entryAt(i + 1),
                                            hmmDict_.get(), words[i].from));
        },
        label);
    return map;
}

// --- Which part of the result can't change any more

int Decoder::getLastFinalizedFrame() const {
    struct Place {
        unsigned int node;
        int firstClass;
    };
    DecoderNodesContainer container(static_cast<unsigned>(lattice_.nodes.size()), true);
    search_.listActiveDecoderNodes(container);
    IndexSet<int, LongPair> seen;
    Array<Place> open;
    const auto visit = [&](std::uint32_t node, int entry) {
        const int c = firstClassOf(entry);
        const LongPair key{static_cast<long long>(node), c};
        if (seen.contains(key)) return;
        seen.put(key);
        open.pushBack({node, c});
    };
    for (unsigned int n : container.list) {
        unsigned int a = lattice_.nodes[n].firstArc;
        if (a == DecoderNode::kNone) return -1;
        for (; a != DecoderNode::kNone; a = lattice_.arcs[a].next) {
            for (const TrellisToken& token : lattice_.arcs[a].tokens) {
                if (token.isReachable()) visit(token.index(), lattice_.arcs[a].entry);
            }
        }
    }
    while (open.size() >= 2) {
        Place& last = open.back();
        Place& other = open[open.size() - 2];
        if (lattice_.nodes[other.node].frame > lattice_.nodes[last.node].frame) {
            std::swap(last, other);
        }
        const Place place = open.takeBack();
        const Backtrace word = predecessor(place.node, place.firstClass);
        if (!word.exists()) return -1;
        visit(word.token.index(), entryOf(word));
    }
    return open.empty() ? -1 : lastFrameInCommon(predecessor(open[0].node, open[0].firstClass));
}

// When the search has given up the best hypothesis since its last word ended, the paths that are
// alive no longer contain it.
int Decoder::lastFrameInCommon(Backtrace word) const {
    const Backtrace end = findBestFinalArc(ModelScore(0), -1);
    if (!end.exists()) return -1;
    traceTo(predecessor(end.token.index(), firstClassOf(entryOf(end))));
    const auto isSame = [&](const Backtrace& other) {
        return other.node == word.node && other.arc == word.arc &&
               other.token.index() == word.token.index();
    };
    int n = trace_.words.size();
    while (word.exists()) {
        while (n > 0 && trace_.words[n - 1].end.frame > word.frame) --n;
        if (isSame(end) || (n > 0 && isSame(trace_.words[n - 1].end))) return word.frame - 1;
        word = predecessor(word.token.index(), firstClassOf(entryOf(word)));
    }
    return -1;
}

}  // namespace QEL
