#include "base/Exception.h"
#include "base/IndexMap.h"
#include "decoder/WordArc.h"
#include "lattice/XLattice.h"

namespace QEL {

namespace {

/// Follows all ways through a graph and a machine at the same time. Each node of the result stands
/// for a node of the graph together with a state of the machine.
class Rescoring {
public:
    Rescoring(const XLattice& graph, const Fsm& fsm, float dictWeight, float beam, int stateLimit,
              int frameN)
        : graph_(graph),
          fsm_(fsm),
          dictWeight_(static_cast<double>(dictWeight)),
          lmWeight_(static_cast<double>(graph.lmWeight)),
          beam_(static_cast<double>(beam)),
          stateLimit_(stateLimit),
          reached_(static_cast<unsigned>(graph.getNodeN())),
          bestOfFrame_(static_cast<unsigned>(frameN), kUnreachableCost) {
        bestOfFrame_[0] = 0;
    }

    void run(unsigned long long startState) {
        reached_[0].put(startState, {addNode(0), 0});
        for (int i = 0; i < graph_.getNodeN() - 1; ++i) {
            expand(i);
            reached_[i].removeAllElements();
        }
    }

    /// Moves the nodes and arcs into the result: the start first, then the nodes that words leave,
    /// the end last. Leaves out arcs to other nodes, which lead nowhere. Leaves only the start when
    /// no sentence is complete.
    void moveInto(XLattice& result) {
        const States& ends = reached_[graph_.getNodeN() - 1];
        result.nodes.resize(1);
        result.nodes[0].frameX = frames_[0];
        if (ends.getSize() == 0) return;
        Array<int> newIndex(static_cast<unsigned>(frames_.size()), LatticeIndexNULL);
        newIndex[0] = 0;
        const auto number = [&](int node) {
            if (newIndex[node] != LatticeIndexNULL) return;
            XLatticeNode copy;
            copy.frameX = frames_[node];
            newIndex[node] = result.nodes.pushBack(std::move(copy));
        };
        for (const XLatticeArc& arc : arcs_) number(arc.leftX);
        number(ends.valueAt(0).node);
        for (XLatticeArc& arc : arcs_) {
            arc.leftX = newIndex[arc.leftX];
            arc.rightX = newIndex[arc.rightX];
            result.addArc(arc);
        }
    }

private:
    struct NodeAndScore {
        int node = 0;
        float score = 0;
    };
    struct States : IndexMap<int, unsigned long long, NodeAndScore> {
        States() : IndexMap(1) {}  // Small, since many nodes are never reached.
    };

    int addNode(int graphNode) { return frames_.pushBack(graph_.nodes[graphNode].frameX); }

    void expand(int i) {
        const States& states = reached_[i];
        double best = kUnreachableCost;
        states.forEach(
            [&](int k) { best = std::min(best, static_cast<double>(states.valueAt(k).score)); });
        const double limit = bestOfFrame_[graph_.nodes[i].frameX] + beam_;
        for (int k = 0; k < states.getHighWater(); ++k) {
            const auto score = static_cast<double>(states.valueAt(k).score);
            if (score > best && score > limit) continue;
            for (int arcX : graph_.nodes[i].outArcs) {
                follow(graph_.arcs[arcX], states.keyAt(k), states.valueAt(k));
            }
        }
    }

    void follow(const XLatticeArc& arc, unsigned long long state, NodeAndScore from) {
        const Dict& dict = *graph_.dict;
        double wordCost = 0;
        if (!arc.hasWord()) {
            // The arc pays a penalty as a filler, which is taken off here.
            if (graph_.lmWeight != 0) {
                wordCost = static_cast<double>(-graph_.fillerPenalty / graph_.lmWeight);
            }
        } else if (!arc.isAutoPunct) {
            wordCost = dictWeight_ * dict.getCost(arc.dictX).raw() / 256;
        }
        if (arc.isFiller) {
            enter(arc, from, wordCost, state);
            return;
        }
        copyWordArcs(fsm_, state, arc.hasWord() ? dict.getVocabIndex(arc.dictX) : VOCABINDEXNULL,
                     wordArcs_);
        for (const WordArc& way : wordArcs_) {
            if (isForbidden(way.cost)) continue;
            enter(arc, from, wordCost + way.cost.raw() / 256.0, way.target);
        }
    }

    /// Whether a way is forbidden. With the weight 0, it would cost nothing.
    bool isForbidden(ModelScore cost) const { return lmWeight_ == 0 && cost >= WORSTSCORE; }

    void enter(const XLatticeArc& arc, NodeAndScore from, double cost, unsigned long long state) {
        const int target = arc.rightX;
        if (target == graph_.getNodeN() - 1) {
            const ModelScore exitCost = fsm_.cost(state);
            if (isForbidden(exitCost)) return;
            cost += exitCost.raw() / 256.0;
            state = FSMSTATENULL;  // All sentences end in one node.
        }
        const double score = static_cast<double>(arc.score) + static_cast<double>(from.score) +
                             lmWeight_ * cost +
                             static_cast<double>(arc.getPenalty(graph_.getPenalties()));
        double& bestOfFrame = bestOfFrame_[graph_.nodes[target].frameX];
        bestOfFrame = std::min(bestOfFrame, score);
        const int node = nodeFor(target, state, score);
        if (node == LatticeIndexNULL) return;
        XLatticeArc copy;
        copy.dictX = arc.dictX;
        copy.score = arc.score;
        copy.cost = lmWeight_ == 0 ? 0 : static_cast<float>(cost);
        copy.leftX = from.node;
        copy.rightX = node;
        copy.isFiller = arc.isFiller;
        copy.isAutoPunct = arc.isAutoPunct;
        arcs_.pushBack(copy);
    }

    /// The node for a node of the graph in some state. When there are too many states already, it
    /// replaces the worst. None when all others are better.
    int nodeFor(int target, unsigned long long state, double score) {
        States& states = reached_[target];
        const int known = states.getIndex(state);
        if (known != States::none) {
            NodeAndScore& value = states.valueAt(known);
            if (static_cast<double>(value.score) > score) value.score = static_cast<float>(score);
            return value.node;
        }
        if (stateLimit_ == 0 || states.getSize() < stateLimit_) {
            const int node = addNode(target);
            states.put(state, {node, static_cast<float>(score)});
            return node;
        }
        int worst = States::none;
        float worstScore = 0;
        states.forEach([&](int k) {
            if (states.valueAt(k).score <= worstScore) return;
            worst = k;
            worstScore = states.valueAt(k).score;
        });
        if (worst == States::none || !(score < static_cast<double>(worstScore))) {
            return LatticeIndexNULL;
        }
        const int node = addNode(target);
        states.keys().replaceAt(worst, state);
        states.valueAt(worst) = {node, static_cast<float>(score)};
        return node;
    }

    const XLattice& graph_;
    const Fsm& fsm_;
    double dictWeight_;
    double lmWeight_;
    double beam_;
    int stateLimit_;
    Array<States> reached_;  // For each node of the graph, the states in which it was reached.
    Array<double> bestOfFrame_;
    Array<int> frames_;  // The frame of each node of the result.
    Array<XLatticeArc> arcs_;
    Array<WordArc> wordArcs_;
};

}  // namespace

XLattice::XLattice(Lattice* lattice, Fsm* fsm, float dictWeight, float lmWeight, float lmPenalty,
                   float fillerPenalty, float autoPunctPenalty, float beam, int stateLimit,
                   bool includeExitCosts, unsigned long long startState)
    : dict(lattice->dict) {
    buildFull(lattice, fsm, dictWeight, lmWeight, lmPenalty, fillerPenalty, autoPunctPenalty, beam,
              stateLimit, includeExitCosts, startState);
}

void XLattice::buildFull(Lattice* lattice, Fsm* fsm, float dictWeight, float weight,
                         float wordPenalty, float noisePenalty, float punctPenalty, float beam,
                         int stateLimit, bool includeExitCosts, unsigned long long startState) {
    if (!(beam > 0)) QEL_THROW(IllegalArgumentException, "Assertion failed: beam > 0.0");
    const Ref<XLattice> graph(new XLattice(lattice, dictWeight, weight, wordPenalty, noisePenalty,
                                           punctPenalty, includeExitCosts));
    graph->checkInvariants();
    const bool isEmpty = graph->getNodeN() == 0;
    if (!isEmpty && startState == FSMSTATENULL) {
        QEL_THROW(IllegalStateException, "FSM has no initial state");
    }
    nodes.removeAllElements();
    arcs.removeAllElements();
    if (isEmpty) return;
    Rescoring rescoring(*graph, *fsm, dictWeight, beam, stateLimit, lattice->getFrameN());
    rescoring.run(startState);
    rescoring.moveInto(*this);
    storePenalties(weight, graph->getPenalties());
}

}  // namespace QEL
