#include "base/Exception.h"
#include "lattice/CnfNet.h"

namespace QEL {

int CnfNet::setHypoConfidences(Hypo* hypo) const {
    if (hypo->getDict() != dict) {
        throwException(Exception("CnfNet::setHypoConfidences - hypo is based on different dict."));
    }
    Array<unsigned int> words;
    for (const CnfNetArc& arc : arcs) {
        words.pushBack(arc.dictX == LatticeIndexNULL ? VOCABINDEXNULL
                                                     : dict->getVocabIndex(arc.dictX));
    }
    int n = 0;
    for (HypoItem& item : hypo->items) {
        // Punctuation is inserted, so nobody can have misheard it.
        if (item.isAutoPunct) continue;
        const unsigned int word = dict->getVocabIndex(item.word);
        int best = 0;
        float confidence = 0;
        for (int a = 0; a < arcs.size(); ++a) {
            if (words[a] != word || arcs[a].dictX == LatticeIndexNULL) continue;
            const int overlap = std::min(item.to, arcs[a].toX) - std::max(item.from, arcs[a].fromX);
            if (overlap <= best) continue;
            best = overlap;
            confidence = arcs[a].conf;
        }
        if (best == 0) continue;
        item.confidence = ModelScore(confidence);
        ++n;
    }
    return n;
}

}  // namespace QEL
