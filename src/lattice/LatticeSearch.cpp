/*
 * Finds the cheapest way through a lattice under a finite state machine, and tells whether a
 * sequence of words occurs in it. The first search keeps one record for each pair of node and
 * machine state, chained by frame. It starts from the nodes of frame 0, expands the chains frame
 * by frame, picks an end and then walks the predecessors back to fill a Hypo. The second search
 * needs no machine: it walks pairs of node and word position, and remembers which ones it has
 * seen.
 */
#include "base/Exception.h"
#include "base/Log.h"
#include "decoder/WordArc.h"
#include "fsm/FsmWeights.h"
#include "lattice/Hypo.h"
#include "lattice/Lattice.h"
#include "lattice/ReferenceWords.h"

namespace QEL {

namespace {

/// The best way to a node of the lattice in some state of the machine.
struct LatticeBackPtr {
    int node;
    unsigned long long state;
    // The index of the record from which the arc was followed, or LatticeIndexNULL if the arc
    // leaves a start node.
    int predecessor;
    int arc;
    ModelScore score;  ///< The cost of the whole way.
    ModelScore cost;   ///< The cost of the arc.
    int next;          ///< The next record of the same frame.
};

struct Weights {
    ModelScore dictWeight;
    ModelScore lmWeight;
    ModelScore lmPenalty;
    ModelScore fillerPenalty;
    ModelScore autoPunctPenalty;
};

/// Follows all ways through a lattice that a machine accepts, frame by frame.
class BestPathSearch {
public:
    BestPathSearch(const Lattice& lattice, const Fsm& fsm, const Weights& weights)
        : lattice_(lattice),
          fsm_(fsm),
          weights_(weights),
          firstOfFrame_(static_cast<unsigned>(lattice.getFrameN()), LatticeIndexNULL) {}

    // Start nodes get no record of their own: their arcs are followed with no predecessor and a
    // score of 0.
    void run(unsigned long long startState) {
        const Start start{startState, LatticeIndexNULL, ModelScore(0)};
        for (int i = lattice_.getFirstNode(0); i != LatticeIndexNULL; i = lattice_.nodeAt(i).next) {
            followWords(i, start);
        }
        for (int frame = 0; frame < lattice_.getFrameN(); ++frame) {
            // A new record goes to the head of its chain, so one that is added to the frame being
            // walked is not met by this loop. That is why followPunctuation has to go on by
            // itself.
            for (int b = firstOfFrame_[frame]; b != LatticeIndexNULL; b = ways_[b].next) expand(b);
        }
    }

    /// Finds the end of the best sentence, in the latest frame where one ends.
    int findEnd() const {
        // Frame 0 is left out. With 5 frames the order is 4, 3, 2, 1, and the first frame with a
        // usable end is taken, even if an earlier one holds a cheaper way.
        for (int frame = lattice_.getFrameN() - 1; frame > 0; --frame) {
            ModelScore best = WORSTSCORE;
            int end = LatticeIndexNULL;
            for (int b = firstOfFrame_[frame]; b != LatticeIndexNULL; b = ways_[b].next) {
                const ModelScore total = sumOfWeighted(exitCostOf(b), ways_[b].score);
                // This also passes over ways whose total is no better than WORSTSCORE. Among
                // equals the first in the chain stays, which is the newest record.
                if (total >= best) continue;
                best = total;
                end = b;
            }
            if (end != LatticeIndexNULL) return end;
        }
        return LatticeIndexNULL;
    }

    ModelScore exitCostOf(int b) const {
        return weigh(weights_.lmWeight, fsm_.cost(ways_[b].state));
    }
    const LatticeBackPtr& at(int b) const { return ways_[b]; }

private:
    struct Start {
        unsigned long long state;
        int way;
        ModelScore score;
    };

    Start startAt(int b) const { return {ways_[b].state, b, ways_[b].score}; }

    /// Follows all arcs from a node but punctuation. Each is either a word or a noise.
    void followWords(int node, const Start& from) {
        for (int a = lattice_.nodeAt(node).firstArc; a != LatticeIndexNULL;
             a = lattice_.arcAt(a).next) {
            if (lattice_.arcAt(a).isFiller) {
                followFiller(a, from);
            } else {
                followWord(a, from);
            }
        }
    }

    void expand(int b) {
        // A copy, since relax may add to ways_ and so move its records while the arcs are
        // followed.
        const Start from = startAt(b);
        for (int a = lattice_.nodeAt(ways_[b].node).firstArc; a != LatticeIndexNULL;
             a = lattice_.arcAt(a).next) {
            const LatticeArc& arc = lattice_.arcAt(a);
            if (arc.isFiller) {
                followFiller(a, from);
            } else if (arc.isAutoPunct) {
                followPunctuation(a, from);
            } else {
                followWord(a, from);
            }
        }
    }

    ModelScore wordCost(const LatticeArc& arc) const {
        // The word's own cost is scaled by both weights, whereas the cost from the machine gets
        // only lmWeight.
        return weigh(weights_.lmWeight,
                     weigh(weights_.dictWeight, lattice_.dict->getCost(arc.word)));
    }

    // A noise leaves the machine in its state, and is charged fillerPenalty in place of lmPenalty.
    void followFiller(int a, const Start& from) {
        const ModelScore charge =
            sumOfWeighted(wordCost(lattice_.arcAt(a)), weights_.fillerPenalty);
        relax(a, from, charge, from.state);
    }

    void followWord(int a, const Start& from) {
        const LatticeArc& arc = lattice_.arcAt(a);
        // One arc of the lattice may branch here, as the machine can offer several targets for the
        // word. If it offers none, the way ends.
        copyWordArcs(fsm_, from.state, lattice_.dict->getVocabIndex(arc.word), wordArcs_);
        for (const WordArc& way : wordArcs_) {
            relax(a, from,
                  sumOfWeighted(wordCost(arc), weigh(weights_.lmWeight, way.cost),
                                weights_.lmPenalty),
                  way.target);
        }
    }

    /// Follows punctuation. It ends in the frame where it begins, so what comes next is followed at
    /// once.
    void followPunctuation(int a, const Start& from) {
        // This needs a list of its own: followWords below may call followWord, which refills
        // wordArcs_ while this loop is still running.
        Array<WordArc> ways;
        copyWordArcs(fsm_, from.state, lattice_.dict->getVocabIndex(lattice_.arcAt(a).word), ways);
        for (const WordArc& way : ways) {
            const int reached =
                relax(a, from,
                      sumOfWeighted(weigh(weights_.lmWeight, way.cost), weights_.autoPunctPenalty),
                      way.target);
            // Also done when the record was there before, since a better score must be carried on
            // to the nodes behind it.
            if (reached != LatticeIndexNULL) {
                followWords(ways_[reached].node, startAt(reached));
            }
        }
    }

    /// Notes the way along an arc, if it is the best so far. Returns the node to which the arc
    /// leads; none for an arc without a target.
    int relax(int a, const Start& from, ModelScore charge, unsigned long long state) {
        const LatticeArc& arc = lattice_.arcAt(a);
        if (arc.to == LatticeIndexNULL) return LatticeIndexNULL;
        // The charge leaves out arc.score, so that the record can report the two apart.
        const ModelScore total = sumOfWeighted(from.score, arc.score, charge);
        int& first = firstOfFrame_[lattice_.nodeAt(arc.to).frame];
        int b = first;
        // Node and state together are the key, so ways that meet in one node with different states
        // live on side by side.
        while (b != LatticeIndexNULL && (ways_[b].node != arc.to || ways_[b].state != state)) {
            b = ways_[b].next;
        }
        if (b == LatticeIndexNULL) {
            // The old head becomes `next` of the new record before `first` is set to the new
            // index.
            return first = ways_.pushBack({arc.to, state, from.way, a, total, charge, first});
        }
        // The record keeps its index, so later records that name it as predecessor now follow the
        // better way. On a tie the way found first stays.
        if (total < ways_[b].score) {
            ways_[b].predecessor = from.way;
            ways_[b].arc = a;
            ways_[b].score = total;
            ways_[b].cost = charge;
        }
        return b;
    }

    const Lattice& lattice_;
    const Fsm& fsm_;
    // A copy, since bestPath passes a temporary that is gone before run is called.
    const Weights weights_;
    Array<LatticeBackPtr> ways_;
    Array<int> firstOfFrame_;
    Array<WordArc> wordArcs_;
};

}  // namespace

// The states stored in the nodes are not used: the search carries its own, beginning with
// startState, or with the machine's initial state if that is FSMSTATENULL. It throws when there is
// no state or no node to start from, but returns a Hypo without words when no way can end.
Ref<Hypo> Lattice::bestPath(Fsm* fsm, ModelScore dictWeight, ModelScore lmWeight,
                            ModelScore lmPenalty, ModelScore fillerPenalty,
                            ModelScore autoPunctPenalty, unsigned long long startState) const {
    if (startState == FSMSTATENULL) startState = fsm->initial();
    if (startState == FSMSTATENULL) {
        QEL_THROW(IllegalStateException, "FSM has no initial state.");
    }
    if (getFrameN() == 0) QEL_THROW(IllegalStateException, "Lattice is empty");
    if (getFirstNode(0) == LatticeIndexNULL) {
        QEL_THROW(IllegalStateException, "Lattice has no start nodes at frame 0.");
    }
    BestPathSearch search(*this, *fsm,
                          {dictWeight, lmWeight, lmPenalty, fillerPenalty, autoPunctPenalty});
    search.run(startState);
    const Ref<Hypo> hypo(new Hypo(dict.get()));
    const int end = search.findEnd();
    if (end == LatticeIndexNULL) return hypo;
    // Goes from the last arc back to the first, so `put` receives the words in reverse.
    for (int b = end; b != LatticeIndexNULL; b = search.at(b).predecessor) {
        const LatticeBackPtr& way = search.at(b);
        const LatticeArc& arc = arcs_[way.arc];
        // The arc begins in the frame of the node before it and ends one frame before the node it
        // reaches: from a node at 12 to a node at 20 it covers 12 to 19. Punctuation that stays at
        // 20 is noted as 20 to 19.
        const int from =
            way.predecessor == LatticeIndexNULL ? 0 : nodes_[search.at(way.predecessor).node].frame;
        hypo->put(arc.word, arc.isFiller, from, nodes_[way.node].frame - 1, arc.score, way.cost,
                  way.state, ModelScore(1), arc.isAutoPunct);
    }
    hypo->finalCost = search.exitCostOf(end);
    // False when findEnd had to fall back to an earlier frame.
    hypo->endsInLastFrame = nodes_[search.at(end).node].frame == getFrameN() - 1;
    return hypo;
}

// The sequence may begin at any node. An empty one counts as found, and a word that the vocabulary
// lacks settles the answer without a search.
bool Lattice::findWordSequence(const Array<String>& words) const {
    if (words.empty()) return true;
    Array<unsigned int> indices;
    for (const String& word : words) {
        indices.pushBack(detail::findWord(word, *dict->getVocab(), Log::getInfo(),
                                          "WARNING: input word '",
                                          "' is not in the Lattice vocabulary"));
        if (indices.back() == VOCABINDEXNULL) return false;
    }
    // Shared by the searches from all nodes, so a place that led nowhere from one start is not
    // walked again from another.
    IndexSet<int, FindWordSequenceSearchState> failed(16);
    bool isFound = false;
    forEachNode([&](int i) { isFound = isFound || findNext(indices, i, 0, failed); });
    return isFound;
}

bool Lattice::findNext(const Array<unsigned int>& words, int node, int position,
                       IndexSet<int, FindWordSequenceSearchState>& failed) const {
    // Each place is only visited once: the first visit has either failed or ended the search.
    Array<FindWordSequenceSearchState> open;
    const auto visit = [&](int i, int k) {
        if (failed.contains({i, k})) return;
        // Marked when it is queued and not when it is taken, so a place enters `open` once even if
        // many arcs lead to it.
        failed.put({i, k});
        open.pushBack({i, k});
    };
    visit(node, position);
    while (!open.empty()) {
        const FindWordSequenceSearchState at = open.takeBack();
        for (int a = nodes_[at.node].firstArc; a != LatticeIndexNULL; a = arcs_[a].next) {
            const LatticeArc& arc = arcs_[a];
            // An arc without a target doesn't count, even if it carries the last word.
            if (arc.to == LatticeIndexNULL) continue;
            if (arc.isFiller) {
                // A noise uses up no word. For the words a b, the arcs a, noise, b are met at
                // positions 0, 1 and 1, and the last one ends the search.
                visit(arc.to, at.position);
            } else if (dict->getVocabIndex(arc.word) == words[at.position]) {
                if (at.position == words.size() - 1) return true;
                visit(arc.to, at.position + 1);
            }
        }
    }
    return false;
}

}  // namespace QEL
