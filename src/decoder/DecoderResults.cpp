// What the decoder has recognised.

#include <algorithm>

#include "decoder/Decoder.h"

namespace QEL {

Decoder::Backtrace Decoder::predecessor(unsigned int node, int firstClass) const {
    Backtrace best{.node = node};
    best.arc = lattice_.findBestPredecessorArc(node, firstClass, *trellisTree->multiplexer,
                                               best.token, best.score);
    best.frame = lattice_.nodes[node].frame;
    return best;
}

ModelScore Decoder::weightedFinalCost(ModelScore weight, unsigned long long state) const {
    if (weight == ModelScore(0)) return weight;
    return weigh(weigh(weight, trellisTree->lmWeight), fsm->cost(state));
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
            type == (trellisTree->isFiller(arc.entry) ? FILLER_ONLY : NON_FILLER_ONLY);
        if (!fits) continue;
        const int slot = trellisTree->multiplexer->at(arc.mpx).getClassSlots()[rightClass];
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
    const int unknown = trellisTree->multiplexer->rightProjector->getClassN();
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
    const Backtrace best = findBestArc(lattice_.getLastFrame(), weight, type);
    finalCost = best.finalCost;
    return best.score;
}

int Decoder::bestBacktraceFrameN(ModelScore weight, BacktraceType type) const {
    const int last = lattice_.getLastFrame();
    Backtrace end = findBestArc(last, weight, type);
    if (!end.exists()) return 0;
    TrellisToken token = end.token;
    while (type != NON_FILLER_ONLY && end.exists() &&
           trellisTree->isFiller(lattice_.arcs[end.arc].entry)) {
        token = end.token;
        // Only the last word end has an exit cost.
        end = backtrace(token.index(), ModelScore(0), ALL,
                        firstClassOf(lattice_.arcs[end.arc].entry));
    }
    return last - lattice_.nodes[token.index()].frame - 1;
}

ModelScore Decoder::getAcousticPortionOfBestScore() const {
    const ModelScore bestScore = trellisTree->bestScore;
    if (bestScore >= WORSTSCORE) return WORSTSCORE;
    int entry;
    const TrellisToken best = trellisTree->getBestTokenWithoutFsmScore(lattice_.nodes, entry);
    if (!best.isReachable() || entry == INDEXNULL) return bestScore;
    ModelScore score = best.score;
    for (Backtrace word = predecessor(best.index(), firstClassOf(entry)); word.exists();
         word = predecessor(word.token.index(), firstClassOf(lattice_.arcs[word.arc].entry))) {
        score -= lattice_.arcs[word.arc].cost;
    }
    return score;
}

// --- The best hypothesis

void Decoder::addHypoToken(Hypo* hypo, const Backtrace& end, ModelScore before) const {
    const DecoderNode& node = lattice_.nodes[end.node];
    const DecoderNode& from = lattice_.nodes[end.token.index()];
    const DecoderArc& arc = lattice_.arcs[end.arc];
    const ModelScore score = end.token.score - before;
    const bool isFiller = trellisTree->isFiller(arc.entry);
    const int last = node.frame - 1;
    if (node.autoPunctIndex == DecoderNode::kNoPunct) {
        hypo->put(arc.entry, isFiller, from.frame, last, score, arc.cost, node.state, ModelScore(1),
                  false);
        return;
    }
    const int punct = autoPunctTokens[node.autoPunctIndex];
    const unsigned long long behindWord =
        isFiller ? from.state : arcOf(from.state, arc.entry).target;
    const WordArc punctArc = arcOf(behindWord, punct);
    const ModelScore cost = sumOf(weigh(trellisTree->lmWeight, punctArc.cost), autoPunctCost);
    hypo->put(arc.entry, isFiller, from.frame, last, score, arc.cost - cost, behindWord,
              ModelScore(1), false);
    if (emitAutoPunct) {
        hypo->put(punct, false, last, last, ModelScore(0), cost, punctArc.target, ModelScore(1),
                  true);
    }
}

Ref<Hypo> Decoder::hypo(ModelScore weight, int frameN) const {
    const Ref<Hypo> hypo(new Hypo(dict.get()));
    const Backtrace end = findBestFinalArc(weight, frameN);
    if (!end.exists()) return hypo;
    // From the last word to the first, then put in their order.
    Array<Backtrace> words{end};
    for (;;) {
        const Backtrace& word = words.back();
        const Backtrace before =
            predecessor(word.token.index(), firstClassOf(lattice_.arcs[word.arc].entry));
        if (!before.exists()) {
            hypo->startState = lattice_.nodes[word.token.index()].state;
            break;
        }
        words.pushBack(before);
    }
    ModelScore before(0);
    for (int i = words.size() - 1; i >= 0; --i) {
        addHypoToken(hypo.get(), words[i], before);
        before = words[i].score;
    }
    hypo->finalCost = weigh(trellisTree->lmWeight, fsm->cost(lattice_.nodes[end.node].state));
    hypo->endsInLastFrame = end.frame == lattice_.getLastFrame();
    return hypo;
}

// --- What can't change any more

int Decoder::getLastFinalizedFrame() const {
    struct Place {
        unsigned int node;
        int firstClass;
    };
    DecoderNodesContainer container(static_cast<unsigned>(lattice_.nodes.size()), true);
    trellisTree->listActiveDecoderNodes(container);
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
        const Place place = last;
        open.resize(open.size() - 1);
        const Backtrace word = predecessor(place.node, place.firstClass);
        if (!word.exists()) return -1;
        visit(word.token.index(), lattice_.arcs[word.arc].entry);
    }
    return open.empty() ? -1 : lattice_.nodes[open[0].node].frame - 1;
}

}  // namespace QEL
