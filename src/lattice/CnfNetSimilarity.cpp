/*
 * Measures how alike two units, two words or two arcs of a graph are. Units are compared by their
 * attributes, words by aligning their units, and arcs by shared time and equal words. The
 * clustering of graphs uses the arc measure to place long arcs.
 */
#include "lattice/CnfNet.h"
#include "lattice/WordSimilarity.h"

namespace QEL {

float CnfNet::phoneSimilarity(unsigned short p, unsigned short q, AbstractInstMap* units) {
    if (p == InstIndexNULL || q == InstIndexNULL) return 0;
    int countedN = 0;
    int agreeingN = 0;
    for (int k = 0; k < units->getAttribN(); ++k) {
        const auto attrib = static_cast<unsigned short>(k);
        const unsigned short usual = units->getDefaultAttribValue(attrib);
        const unsigned short valueOfP = units->getAttribValue(p, attrib);
        const unsigned short valueOfQ = units->getAttribValue(q, attrib);
        // An attribute that has its default value in both units says nothing about their likeness
        // and isn't counted. If three others remain and two of them agree, the result is 2/3.
        if (valueOfP == usual && valueOfQ == usual) continue;
        ++countedN;
        agreeingN += valueOfP == valueOfQ;
    }
    // Not-a-number when no attribute tells units apart.
    return static_cast<float>(agreeingN) / static_cast<float>(countedN);
}

float CnfNet::phoneSimilarity(const String& p, const String& q, AbstractInstMap* units) {
    return phoneSimilarity(units->forDesc(p, ':'), units->forDesc(q, ':'), units);
}

float CnfNet::wordSimilarity(const Array<unsigned short>& a, const Array<unsigned short>& b,
                             AbstractInstMap* units) {
    Array<double> row;
    return detail::wordSimilarity(a, b, row, [&](unsigned short p, unsigned short q) {
        return phoneSimilarity(p, q, units);
    });
}

float CnfNet::wordSimilarity(const String& a, const String& b, AbstractInstMap* units) {
    return wordSimilarity(units->getIndices(a), units->getIndices(b), units);
}

// Shared time divided by the whole span of both arcs, halved when the words differ. Arcs from 10
// to 20 and from 15 to 30 share 5 of 20, which gives 0.25, or 0.125 for different words.
float CnfNet::getArcSimilarity(XLattice* graph, const XLatticeArc& a, const XLatticeArc& b) const {
    const float wordFactor =
        dict->getVocabIndex(a.dictX) == dict->getVocabIndex(b.dictX) ? 1 : 0.5f;
    const int fromA = a.getFromX(*graph), toA = a.getToX(*graph);
    const int fromB = b.getFromX(*graph), toB = b.getToX(*graph);
    const int together = std::max(toA, toB) - std::min(fromA, fromB);
    constexpr float kNoOverlap = 1e-6f;
    // Both arcs lie at one and the same frame, and the division below would be 0 by 0.
    if (together == 0) return kNoOverlap * wordFactor;
    const float overlap = static_cast<float>(std::min(toA, toB) - std::max(fromA, fromB)) /
                          static_cast<float>(together);
    // Staying above 0 without an overlap lets equal words still rank before different ones.
    return (overlap > 0 ? overlap : kNoOverlap) * wordFactor;
}

bool nodeHasArcsTo(XLattice* graph, int node, const IndexSet<int, int>& nodes) {
    for (int arcX : graph->getNode(node).outArcs) {
        if (nodes.contains(graph->getArc(arcX).rightX)) return true;
    }
    return false;
}

}  // namespace QEL
