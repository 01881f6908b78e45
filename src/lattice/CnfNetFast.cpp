/*
 * Builds networks of word slots from a graph, from plain text or from another network. For a
 * graph, the nodes are first divided into clusters along time, and each arc with a usable word is
 * then put in the list of one cluster. Each list that isn't empty becomes a slot, in which arcs of
 * the same word are merged and the probability left over goes to an empty arc. The graph's nodes
 * must be sorted by frame, and its arcs must lead forward.
 */
#include <algorithm>
#include <cmath>

#include "base/Exception.h"
#include "base/IndexMap.h"
#include "base/Tokenizer.h"
#include "lattice/CnfNet.h"

namespace QEL {

namespace {

constexpr int kNoIndex = -1;

using Alternatives = IndexMap<int, int, CnfNetArc>;

/// Divides a graph into slots along time. Each cluster consists of consecutive nodes that no arc
/// joins.
class NodeClusters {
public:
    explicit NodeClusters(XLattice& graph) : graph_(graph) {
        findStarts();
        moveLateNodes();
    }

    int size() const { return starts_.size(); }
    int of(int node) const { return clusterOf_[node]; }

private:
    void findStarts() {
        const int n = graph_.getNodeN();
        // For each node, the last cluster from which an arc leads to it.
        Array<int> reachedFrom(static_cast<unsigned>(n), kNoIndex);
        int frame = graph_.getStartFrameX();
        for (int i = 0; i < n; ++i) {
            const XLatticeNode& node = graph_.nodes[i];
            QEL_ASSERT_AS(frame <= node.frameX, "prevNodeFrameX<=node.getFrameX()");
            frame = node.frameX;
            // An arc from the current cluster keeps this node out of it, so the node opens the
            // next one. With arcs from node 0 to nodes 1 and 2, node 1 opens cluster 1, and node 2
            // joins it because it is reached only from cluster 0.
            if (i == 0 || reachedFrom[i] == size() - 1) starts_.pushBack(i);
            clusterOf_.pushBack(size() - 1);
            for (int a : node.outArcs) {
                const int right = graph_.arcs[a].rightX;
                if (right != LatticeIndexNULL) reachedFrom[right] = size() - 1;
            }
        }
    }

    /// Moves nodes to the next cluster when that is nearer, unless an arc joins them with it.
    void moveLateNodes() {
        // Works from the last cluster back, so `next` holds what remains of the following cluster
        // after its own late nodes have left. The borders in `starts_` stay as they were; only
        // `clusterOf_` changes.
        IndexSet<int, int> next(16);
        for (int i = size() > 0 ? starts_.back() : 0; i < graph_.getNodeN(); ++i) next.put(i);
        for (int j = size() - 2; j >= 0; --j) {
            const int from = graph_.nodes[starts_[j]].frameX;
            const int to = graph_.nodes[starts_[j + 1]].frameX;
            IndexSet<int, int> staying(16);
            for (int i = starts_[j]; i < starts_[j + 1]; ++i) {
                const int frame = graph_.nodes[i].frameX;
                // Between starts at 10 and 20, a node at 16 moves, as 4 < 6, and one at 15 stays.
                // The first node of a cluster is at distance 0 from the start and stays too, so no
                // cluster loses all its nodes.
                if (to - frame < frame - from && !nodeHasArcsTo(&graph_, i, next)) {
                    clusterOf_[i] = j + 1;
                    next.put(i);
                } else {
                    staying.put(i);
                }
            }
            next = std::move(staying);
        }
    }

    XLattice& graph_;
    Array<int> starts_;
    Array<int> clusterOf_;
};

/// Extends an alternative by another one with the same word. Doesn't add up the probabilities.
void widen(CnfNetArc& arc, bool isFiller, float score, float cost, int fromX, int toX) {
    arc.isFiller = arc.isFiller && isFiller;
    arc.score = std::min(arc.score, score);
    arc.cost = std::min(arc.cost, cost);
    arc.fromX = std::min(arc.fromX, fromX);
    arc.toX = std::max(arc.toX, toX);
}

void addArc(Alternatives& entries, const XLattice& graph, const XLatticeArc& arc) {
    const int fromX = arc.getFromX(graph);
    const int toX = arc.getToX(graph);
    if (!entries.contains(arc.dictX)) {
        CnfNetArc first;
        first.dictX = arc.dictX;
        first.isFiller = arc.isFiller;
        first.isAutoPunct = arc.isAutoPunct;
        // The worst value, so that the minimum in `widen` takes the score and cost of the first
        // arc.
        first.score = first.cost = static_cast<float>(kUnreachableCost);
        first.fromX = fromX;
        first.toX = toX;
        entries.put(arc.dictX, first);
    }
    CnfNetArc& entry = entries.get(arc.dictX);
    widen(entry, arc.isFiller, arc.score, arc.cost, fromX, toX);
    // Probabilities of arcs with the same dictX add up: 0.2 and 0.3 contribute 0.5. `conf` must
    // equal `post` here, since joinPronunciations starts from it.
    entry.post = entry.conf = static_cast<float>(std::exp(static_cast<double>(arc.logpost)) +
                                                 static_cast<double>(entry.post));
}

/// Joins the pronunciations of each word. Until then, `conf` holds the probability of the best
/// pronunciation.
Alternatives joinPronunciations(const Alternatives& entries, const Dict& dict) {
    Alternatives words;
    entries.forEach([&](int i) {
        const CnfNetArc& entry = entries.valueAt(i);
        const int vocabX = static_cast<int>(dict.getVocabIndex(entry.dictX));
        if (!words.contains(vocabX)) {
            words.put(vocabX, entry);
            return;
        }
        CnfNetArc& word = words.get(vocabX);
        // Compares with `conf` because `post` may already be the sum of several pronunciations.
        // With 0.3 and then 0.4, the word ends with a `post` of 0.7 and the dictX of the second.
        if (word.conf < entry.post) {
            word.conf = entry.post;
            word.dictX = entry.dictX;
        }
        word.post += entry.post;
        widen(word, entry.isFiller, entry.score, entry.cost, entry.fromX, entry.toX);
    });
    return words;
}

}  // namespace

void CnfNet::fastAlgo(XLattice* graph, const Array<String>& keepFillers, bool byDictX) {
    const Dict& words = *graph->dict;
    const IndexSet<int, unsigned int> kept = vocabIndicesOf(words, keepFillers);
    const NodeClusters clusters(*graph);
    const int arcN = graph->getArcN();
    // For each cluster, a list of its arcs. The one that was added last comes first.
    Array<int> firstArcOf(static_cast<unsigned>(clusters.size()), kNoIndex);
    Array<int> nextArc(static_cast<unsigned>(arcN), kNoIndex);
    const auto put = [&](int a, int cluster) {
        nextArc[a] = firstArcOf[cluster];
        firstArcOf[cluster] = a;
    };
    const auto forEachWord = [&](auto f) {
        for (int a = 0; a < arcN; ++a) {
            const XLatticeArc& arc = graph->arcs[a];
            if (!arc.hasWord() || arc.leftX == LatticeIndexNULL || arc.rightX == LatticeIndexNULL ||
                static_cast<double>(arc.logpost) == kUnreachableCost ||
                (arc.isFiller && !kept.contains(words.getVocabIndex(arc.dictX)))) {
                continue;
            }
            const int left = clusters.of(arc.leftX);
            const int right = clusters.of(arc.rightX);
            QEL_ASSERT_AS(left < right, "leftClusterX<rightClusterX");
            f(a, left, right);
        }
    };
    // Arcs between neighbouring clusters must all be listed before the second pass, which compares
    // the longer ones with these lists. A longer arc is listed at once, so it also attracts those
    // that come after it.
    forEachWord([&](int a, int left, int right) {
        if (right == left + 1) put(a, left);
    });
    // Words that span several clusters go to the one with the most similar arc.
    forEachWord([&](int a, int left, int right) {
        if (right == left + 1) return;
        QEL_ASSERT_AS(nextArc[a] == kNoIndex, "arc2nextClusterArcX[iArc]==-1");
        // Remains the choice when none of the clusters has an arc yet. Arcs that don't overlap
        // still have a similarity slightly above 0, and on ties the earlier cluster wins.
        int best = left;
        float bestSimilarity = 0;
        for (int c = left; c < right; ++c) {
            for (int b = firstArcOf[c]; b != kNoIndex; b = nextArc[b]) {
                const float similarity = getArcSimilarity(graph, graph->arcs[a], graph->arcs[b]);
                if (similarity <= bestSimilarity) continue;
                bestSimilarity = similarity;
                best = c;
            }
        }
        put(a, best);
    });

    for (int first : firstArcOf) {
        if (first == kNoIndex) continue;
        Alternatives alternatives;
        for (int a = first; a != kNoIndex; a = nextArc[a]) {
            addArc(alternatives, *graph, graph->arcs[a]);
        }
        if (!byDictX) alternatives = joinPronunciations(alternatives, words);
        CnfNetNode node;
        // Each subtraction is capped at what is left, so this can't fall below 0. Posteriors of
        // 0.6 and 0.3 leave about 0.1 for an empty arc; 0.7 and 0.5 leave nothing, and no empty
        // arc is added.
        int missing = ModelScore(1).raw();
        alternatives.forEach([&](int i) {
            CnfNetArc arc = alternatives.valueAt(i);
            // From here on `conf` is the probability of the whole alternative, no longer that of
            // its best pronunciation.
            arc.conf = arc.post;
            missing -= std::min(missing, ModelScore(arc.post).raw());
            node.arcXs.pushBack(arcs.pushBack(arc));
        });
        if (missing > 0) {
            node.arcXs.pushBack(arcs.pushBack(CnfNetArc::makeEmpty(
                ModelScore::fromRaw(missing).toFloat(), LatticeIndexNULL, LatticeIndexNULL)));
        }
        nodes.pushBack(std::move(node));
    }
}

// Stops at the first end of a line, so later lines are ignored. Every word before it yields one
// element, found or not, which keeps positions equal to those in the text.
Array<int> CnfNet::entriesOf(const String& text, const Dict& dict) {
    Array<int> entries;
    StringTokenizer words(text);
    while (true) {
        const int type = words.nextToken();
        if (type == Tokenizer::kEndOfLine || type == Tokenizer::kEndOfInput) return entries;
        entries.pushBack(dict.findEntry(words.getLexeme()));
    }
}

CnfNet::CnfNet(const String& text, Dict* dict) : dict(dict) {
    for (int entry : entriesOf(text, *dict)) {
        CnfNetArc arc;
        arc.dictX = entry;
        arc.post = arc.conf = 1;
        // Text has no times, so positions take their place: word i runs from i to i + 1.
        arc.fromX = nodes.size();
        arc.toX = arc.fromX + 1;
        CnfNetNode node;
        node.arcXs.pushBack(arcs.pushBack(arc));
        nodes.pushBack(std::move(node));
    }
}

void CnfNet::append(const CnfNet* other) {
    // Must be read before arcs are added: with 5 arcs here, index 2 of the other network becomes
    // 7. The values of dictX are copied unchanged, so both networks need the same dictionary.
    const int shift = arcs.size();
    // A copy, since `other` may be this network.
    const Array<CnfNetNode> addedNodes = other->nodes;
    const Array<CnfNetArc> addedArcs = other->arcs;
    for (CnfNetNode node : addedNodes) {
        for (int& a : node.arcXs) a += shift;
        nodes.pushBack(std::move(node));
    }
    for (const CnfNetArc& arc : addedArcs) arcs.pushBack(arc);
}

}  // namespace QEL
