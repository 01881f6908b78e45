#include <optional>

#include "base/Exception.h"
#include "base/Log.h"
#include "lattice/XLattice.h"

namespace QEL {

namespace {

/// Arcs of two graphs with equal keys are the same.
struct ArcKey {
    int dictX = LatticeIndexNULL;
    int leftX = LatticeIndexNULL;
    int rightX = LatticeIndexNULL;

    bool operator==(const ArcKey&) const = default;
    std::uint32_t hashCode() const {
        return static_cast<std::uint32_t>(rightX ^ dictX) +
               (static_cast<std::uint32_t>(leftX) << 16);
    }
};

/// The units before and behind each node, in the most probable words there.
class NodeContexts {
public:
    explicit NodeContexts(const XLattice& graph)
        : graph_(graph),
          before_(static_cast<unsigned>(graph.getArcN()), InstIndexNULL),
          behind_(static_cast<unsigned>(graph.getArcN()), InstIndexNULL) {
        graph.findLeftRightCtxs(before_, behind_);
    }

    /// Checks that there are arcs on both sides, as for all nodes but the first and the last.
    void check(int node) const {
        QEL_ASSERT_AS(graph_.nodes[node].inArcs.size() > 0, "predArcArray.size() > 0");
        QEL_ASSERT_AS(graph_.nodes[node].outArcs.size() > 0, "succArcArray.size() > 0");
    }
    unsigned short before(int node) const { return before_[graph_.nodes[node].outArcs[0]]; }
    unsigned short behind(int node) const { return behind_[graph_.nodes[node].inArcs[0]]; }

private:
    const XLattice& graph_;
    Array<unsigned short> before_;
    Array<unsigned short> behind_;
};

int copyNode(XLattice& graph, const XLatticeNode& node) {
    XLatticeNode copy;
    copy.frameX = node.frameX;
    copy.alpha = node.alpha;
    copy.beta = node.beta;
    return graph.nodes.pushBack(std::move(copy));
}

/// Finds for each node of `other` the one in `graph` that has the same frame, and with
/// `useContexts` the same units around it. Nodes without such a partner are added to `merged`.
Array<int> mapNodes(const XLattice& graph, const XLattice& other, bool useContexts,
                    XLattice& merged) {
    const std::optional<NodeContexts> contexts =
        useContexts ? std::make_optional<NodeContexts>(graph) : std::nullopt;
    const std::optional<NodeContexts> otherContexts =
        useContexts ? std::make_optional<NodeContexts>(other) : std::nullopt;
    Array<Array<int>> innerNodes(static_cast<unsigned>(graph.getFrameN() + 1));
    for (int i = 1; i < graph.getNodeN() - 1; ++i) {
        // After merging with a longer graph, there may be nodes behind the end.
        const int frame = graph.nodes[i].frameX;
        if (frame < innerNodes.size()) innerNodes[frame].pushBack(i);
    }
    const auto fits = [&](int node, int candidate) {
        if (!useContexts) return true;
        if (graph.nodes[candidate].outArcs.empty()) {
            *Log::getInfo() << "ERROR: node " << candidate << " has no successor arcs\n";
        }
        contexts->check(candidate);
        return contexts->before(candidate) == otherContexts->before(node) &&
               contexts->behind(candidate) == otherContexts->behind(node);
    };
    const int endX = other.getNodeN() - 1;
    Array<int> result(static_cast<unsigned>(endX + 1), LatticeIndexNULL);
    result[endX] = graph.getNodeN() - 1;
    result[0] = 0;
    for (int j = 1; j < endX; ++j) {
        if (useContexts) otherContexts->check(j);
        const int frame = other.nodes[j].frameX;
        if (frame < innerNodes.size()) {
            const Array<int>& list = innerNodes[frame];
            const int* found =
                std::find_if(list.begin(), list.end(), [&](int i) { return fits(j, i); });
            if (found != list.end()) result[j] = *found;
        }
        if (result[j] == LatticeIndexNULL) result[j] = copyNode(merged, other.nodes[j]);
    }
    return result;
}

/// A sequence of words, from a node on.
struct WordRow {
    int endX = 0;
    int wordN = 0;
    String text;
    Array<unsigned short> units;
    float score = 0;
    float cost = 0;
    double dictCost = 0;
};

WordRow extended(const WordRow& row, const XLatticeArc& arc, const Dict& dict) {
    WordRow longer = row;
    longer.endX = arc.rightX;
    ++longer.wordN;
    const String word = dict.getAt(arc.dictX)->getWord();
    longer.text = row.wordN == 0 ? word : row.text + " " + word;
    for (unsigned short unit : dict.getPron(arc.dictX)) longer.units.pushBack(unit);
    longer.score += arc.score;
    longer.cost += arc.cost;
    longer.dictCost += dict.getCost(arc.dictX).raw() / 256.0;
    return longer;
}

XLatticeArc arcOf(int startX, const WordRow& row, Dict& dict) {
    Vocab& vocab = *dict.getVocab();
    const unsigned int word = vocab.isExtendable() ? vocab.put(row.text) : vocab.getIndex(row.text);
    XLatticeArc arc;
    arc.dictX = dict.append(word, row.units, ModelScore(row.dictCost));
    arc.score = row.score;
    arc.cost = row.cost;
    arc.leftX = startX;
    arc.rightX = row.endX;
    arc.wordN = static_cast<std::int8_t>(std::min(row.wordN, 127));
    return arc;
}

}  // namespace

void XLattice::merge(const Ref<XLattice>& other, bool useContexts) {
    if (other->nodes.empty()) {
        Log::getInfo()->write("XLattice::merge: attempt to merge in an empty lattice");
        return;
    }
    if (nodes.empty()) {
        nodes = other->nodes;
        arcs = other->arcs;
        return;
    }
    // A new graph, so that this one stays as it is when the two don't fit together.
    const Ref<XLattice> merged(new XLattice(this, false));
    for (const XLatticeNode& node : nodes) copyNode(*merged, node);
    const Array<int> newIndex = mapNodes(*this, *other, useContexts, *merged);
    IndexSet<int, ArcKey> known(16);
    const auto add = [&](const XLatticeArc& arc) {
        const ArcKey key{arc.dictX, arc.leftX, arc.rightX};
        // Leaves out punctuation between two nodes that have become one.
        if (arc.leftX == arc.rightX || known.contains(key)) return;
        known.put(key);
        merged->addArc(arc);
    };
    for (const XLatticeArc& arc : arcs) add(arc);
    for (XLatticeArc arc : other->arcs) {
        arc.leftX = newIndex[arc.leftX];
        if (arc.rightX != LatticeIndexNULL) arc.rightX = newIndex[arc.rightX];
        add(arc);
    }
    merged->sortNodes();
    nodes.swap(merged->nodes);
    arcs.swap(merged->arcs);
}

void XLattice::addMultiWords(int maxWords) {
    if (nodes.empty()) return;
    Array<XLatticeArc> added;
    for (int i = 0; i < getNodeN(); ++i) {
        WordRow start;
        start.endX = i;
        Array<WordRow> open{start};
        while (!open.empty()) {
            const WordRow row = open.takeBack();
            if (row.wordN > maxWords) continue;
            if (row.wordN >= 2) added.pushBack(arcOf(i, row, *dict));
            // In reverse, since the last one is taken first.
            for (int k = nodes[row.endX].outArcs.size() - 1; k >= 0; --k) {
                const XLatticeArc& arc = arcs[nodes[row.endX].outArcs[k]];
                if (!arc.isFiller && arc.rightX != LatticeIndexNULL) {
                    open.pushBack(extended(row, arc, *dict));
                }
            }
        }
    }
    for (const XLatticeArc& arc : added) addArc(arc);
    computePosteriors(posteriorScale);
}

}  // namespace QEL
