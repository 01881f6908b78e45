#include "decoder/TrellisHmm.h"

namespace QEL {

bool TrellisHmm::markAnyModels(BitSet& marked, const TrellisToken* row, Wanted wanted) const {
    const int* const models = hmm_->getModels();
    const int stateN = tokenN_ - 1;
    int s = 0;
    for (; s < stateN && (wanted == Wanted::All || row[s].isReachable()); ++s) {
        marked.set(models[s]);
    }
    if (wanted == Wanted::Soon && s > 0 && s < stateN) marked.set(models[s++]);
    return s == stateN;
}

}  // namespace QEL
