#include <cmath>

#include "base/Exception.h"
#include "base/IndexMap.h"
#include "base/PriorityQueue.h"
#include "lattice/ClusterOrder.h"
#include "lattice/CnfNet.h"
#include "lattice/SlotMerger.h"
#include "lattice/WordClusterSet.h"

namespace QEL {

namespace {

/// Arcs with a lower posterior are left out. Given as its natural logarithm.
constexpr float kMinLogPost = -20;
constexpr float kWorstScore = 1e10f;
/// The least number of words among which slots are made at a time.
constexpr int kPartSize = 1000;

bool isProbable(const XLatticeArc& arc) { return arc.logpost >= kMinLogPost && arc.logpost <= 0; }

/// Whether some time belongs to both words. Only looks at the time that all arcs of a word have in
/// common.
bool shareAStretch(const WordCluster& a, const WordCluster& b) {
    return std::min(a.minToX, b.minToX) > std::max(a.maxFromX, b.maxFromX);
}

double overlapSimilarity(const WordCluster& a, const WordCluster& b) {
    const int overlap = std::min(a.maxToX, b.maxToX) - std::max(a.minFromX, b.minFromX);
    if (overlap <= 0) return 0;
    const int lengths = a.maxToX - a.minFromX + (b.maxToX - b.minFromX);
    return 2.0 * overlap / lengths * static_cast<double>(a.post * b.post);
}

/// Sums up the arcs of a cluster. `entries` are the pronunciations of the arcs.
void summarize(WordClusterSet& set, WordCluster& cluster, const Array<int>& entries) {
    const XLattice& graph = *set.lattice;
    cluster.score = cluster.cost = kWorstScore;
    set.forEachArc(cluster, [&](int arcX) {
        const XLatticeArc& arc = graph.arcs[arcX];
        const int length = set.spans[arcX].toX - set.spans[arcX].fromX + 1;
        cluster.score = std::min(cluster.score,
                                 length > 0 ? arc.score / static_cast<float>(length) : arc.score);
        cluster.cost = std::min(cluster.cost, arc.cost);
    });
    double total = 0;
    double best = -1;
    for (int entry : entries) {
        const auto forEachOfEntry = [&](auto f) {
            set.forEachArc(cluster, [&](int arcX) {
                if (graph.arcs[arcX].dictX == entry) {
                    f(static_cast<double>(graph.arcs[arcX].logpost));
                }
            });
        };
        double highest = -kUnreachableCost;
        forEachOfEntry([&](double logpost) { highest = std::max(highest, logpost); });
        double sum = 0;
        forEachOfEntry([&](double logpost) { sum += std::exp(logpost - highest); });
        const double post = std::exp(std::log(sum) + highest);
        total += post;
        if (post > best) {
            best = post;
            cluster.dictX = entry;
        }
    }
    cluster.post = static_cast<float>(total);
}

/// Groups of clusters that may merge: they have the same word, and overlap in time, directly or
/// through others. Merging never moves a cluster to another group.
class Rivals {
public:
    Rivals(const Array<WordCluster>& clusters, bool byDictX) {
        const bool areSorted = std::is_sorted(
            clusters.begin(), clusters.end(),
            [](const WordCluster& a, const WordCluster& b) { return a.minFromX < b.minFromX; });
        IndexMap<int, unsigned int, Latest> latestOf;
        for (int c = 0; c < clusters.size(); ++c) {
            const WordCluster& cluster = clusters[c];
            Latest& latest = latestOf.valueAt(
                latestOf.put(byDictX ? static_cast<unsigned int>(cluster.dictX) : cluster.vocabX));
            if (latest.group < 0 || (areSorted && cluster.minFromX >= latest.endX)) {
                latest.group = groups_.pushBack({});
                latest.endX = cluster.maxToX;
            }
            latest.endX = std::max(latest.endX, cluster.maxToX);
            groups_[latest.group].pushBack(c);
            groupOf_.pushBack(latest.group);
        }
    }

    Array<int>& of(int cluster) { return groups_[groupOf_[cluster]]; }

private:
    struct Latest {
        int group = -1;
        int endX = 0;
    };

    Array<Array<int>> groups_;
    Array<int> groupOf_;
};

}  // namespace

CnfNet::CnfNet(XLattice* graph, const Array<String>& keepFillers, bool skipInterWordClustering,
               bool clusterByDictX)
    : dict(graph->dict), clusterByDictX(clusterByDictX) {
    if (graph->getNodeN() == 0) return;
    WordClusterSet set(graph);
    intraWordClustering(graph, set, keepFillers);
    interWordClustering(set, skipInterWordClustering);
}

bool CnfNet::canCluster(const VocabAndDictIndex& a, const VocabAndDictIndex& b) const {
    return clusterByDictX ? a.dictX == b.dictX : a.vocabX == b.vocabX;
}

IndexSet<int, unsigned int> CnfNet::vocabIndicesOf(const Dict& dict,
                                                   const Array<String>& keepFillers) {
    IndexSet<int, unsigned int> indices(16);
    for (const String& word : keepFillers) {
        const unsigned int vocabX = dict.getVocab()->getIndex(word);
        if (vocabX == VOCABINDEXNULL) {
            throwException(Exception(("unknown word " + word + " used in keepFillers").utf8()));
        }
        indices.put(vocabX);
    }
    return indices;
}

void CnfNet::intraWordClustering(XLattice* graph, WordClusterSet& set,
                                 const Array<String>& keepFillers) {
    graph->checkInvariants();
    const IndexSet<int, unsigned int> kept = vocabIndicesOf(*dict, keepFillers);
    const int arcN = graph->getArcN();
    Array<VocabAndDictIndex> keys(static_cast<unsigned>(arcN));
    for (int a = 0; a < arcN; ++a) {
        const int dictX = graph->arcs[a].dictX;
        if (dictX != LatticeIndexNULL) keys[a] = {dict->getVocabIndex(dictX), dictX};
    }

    // Begins with a cluster for all arcs that have the same word, start and end.
    set.clusters.ensureCapacity(static_cast<std::size_t>(arcN));
    PriorityQueue<int, float> byPosterior;
    Array<int> entries;
    for (int a = 0; a < arcN; ++a) {
        const XLatticeArc& seed = graph->arcs[a];
        if (!seed.hasWord() || (seed.isFiller && !kept.contains(keys[a].vocabX)) ||
            set.arc2clusterX[a] != -1 || !isProbable(seed)) {
            continue;
        }
        const int c = set.newSeedCluster(a);
        const auto [fromX, toX] = set.spans[a];
        entries.resize(0);
        entries.pushBack(seed.dictX);
        for (int b = a + 1; b < arcN && set.spans[b].fromX == fromX; ++b) {
            if (set.spans[b].toX != toX || !graph->arcs[b].hasWord() ||
                !canCluster(keys[a], keys[b]) || set.arc2clusterX[b] != -1 ||
                !isProbable(graph->arcs[b])) {
                continue;
            }
            pushBackUnique(entries, graph->arcs[b].dictX);
            set.assignArcToCluster(b, c);
        }
        summarize(set, set.clusters[c], entries);
        byPosterior.push(c, set.clusters[c].post);
    }

    Rivals rivals(set.clusters, clusterByDictX);
    while (!byPosterior.empty()) {
        const int c = byPosterior.pop();
        const WordCluster& cluster = set.clusters[c];
        if (cluster.isEmpty()) continue;
        double best = 0;
        int winner = -1;
        Array<int>& ofSameWord = rivals.of(c);
        for (int j : ofSameWord) {
            const WordCluster& other = set.clusters[j];
            if (j == c || !shareAStretch(cluster, other) ||
                other.isAutoPunct != cluster.isAutoPunct) {
                continue;
            }
            const double similarity = overlapSimilarity(cluster, other);
            if (similarity > best) {
                best = similarity;
                winner = j;
            }
        }
        if (winner == -1) continue;
        set.mergeClusters(winner, c);
        ofSameWord.removeElement(
            std::lower_bound(ofSameWord.begin(), ofSameWord.end(), std::max(winner, c)));
    }
    for (int i = 0; i < set.clusters.size(); ++i) {
        const WordCluster& cluster = set.clusters[i];
        if (cluster.isEmpty()) continue;
        for (int j : rivals.of(i)) {
            const WordCluster& other = set.clusters[j];
            if (j > i && !other.isEmpty() && other.isAutoPunct == cluster.isAutoPunct &&
                std::min(cluster.maxToX, other.maxToX) >
                    std::max(cluster.minFromX, other.minFromX) &&
                !set.clustersContainSuccessors(i, j)) {
                set.mergeClusters(i, j);
            }
        }
    }
    set.squeeze();

    arcs.removeAllElements();
    for (const WordCluster& cluster : set.clusters) {
        CnfNetArc arc;
        arc.dictX = cluster.dictX;
        arc.isFiller = cluster.isFiller;
        arc.isAutoPunct = cluster.isAutoPunct;
        arc.post = arc.conf = cluster.post;
        arc.score = cluster.score;
        arc.cost = cluster.cost;
        arc.fromX = cluster.minFromX;
        arc.toX = cluster.maxToX;
        arcs.pushBack(arc);
    }
}

void CnfNet::interWordClustering(WordClusterSet& set, bool skip) {
    const int n = arcs.size();
    nodes.removeAllElements();
    if (skip) {
        for (int k = 0; k < n; ++k) {
            CnfNetNode node;
            node.arcXs.pushBack(k);
            nodes.pushBack(std::move(node));
        }
        return;
    }
    // Done part by part, since no slot reaches from one part into another. For hours of speech, all
    // words at once would take gigabytes.
    const detail::ClusterOrder order(set.findSuccessors());
    int from = 0;
    for (int to : order.findParts(kPartSize)) {
        Array<CnfNetArc> words;
        Array<Array<unsigned short>> units;
        for (int k = from; k < to; ++k) {
            words.pushBack(arcs[k]);
            units.pushBack(unitsOf(arcs[k].dictX));
        }
        detail::SlotMerger merger(words, units, *dict->getInstMap(), order.part(from, to));
        for (CnfNetNode& node : merger.run()) {
            for (int& a : node.arcXs) a += from;
            nodes.pushBack(std::move(node));
        }
        from = to;
    }
    // Slots are completed in the order of their first words, which gives empty alternatives their
    // numbers.
    Array<int> slotOf(static_cast<unsigned>(n), -1);
    for (int i = 0; i < nodes.size(); ++i) slotOf[nodes[i].arcXs[0]] = i;
    for (int i : slotOf) {
        if (i >= 0) complete(nodes[i]);
    }
}

void CnfNet::complete(CnfNetNode& node) {
    constexpr double kAlmostAll = 0.99999;
    Array<int>& slot = node.arcXs;
    double sum = 0;
    long long fromSum = 0;
    long long toSum = 0;
    for (int a : slot) {
        sum += static_cast<double>(arcs[a].post);
        fromSum += arcs[a].fromX;
        toSum += arcs[a].toX;
    }
    if (sum < kAlmostAll) {
        slot.pushBack(arcs.pushBack(CnfNetArc::makeEmpty(static_cast<float>(1 - sum),
                                                         static_cast<int>(fromSum / slot.size()),
                                                         static_cast<int>(toSum / slot.size()))));
    } else if (sum > 1) {
        const double factor = 1 / sum;
        for (int a : slot) {
            arcs[a].post = arcs[a].conf =
                static_cast<float>(static_cast<double>(arcs[a].post) * factor);
        }
    }
    for (int u = 0; u < slot.size(); ++u) {
        for (int v = u + 1; v < slot.size();) {
            if (arcs[slot[u]].dictX != arcs[slot[v]].dictX) {
                ++v;
                continue;
            }
            arcs[slot[u]].post += arcs[slot[v]].post;
            slot[v] = slot.back();
            slot.resize(slot.size() - 1);
        }
    }
    for (int u = 0; u < slot.size(); ++u) {
        int best = u;
        for (int v = u + 1; v < slot.size(); ++v) {
            if (arcs[slot[v]].post > arcs[slot[best]].post) best = v;
        }
        std::swap(slot[u], slot[best]);
    }
}

}  // namespace QEL
