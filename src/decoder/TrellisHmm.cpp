#include "decoder/TrellisHmm.h"

namespace QEL {

TrellisHmm::TrellisHmm(const Hmm& hmm) : hmm_(&hmm) {
    const TopoFwd* const forward = hmm.getTopo()->asForward();
    const int stateN = hmm.getStateN();
    const int step = stateN == 2 * kMost ? 2 : 1;
    if (!forward || stateN > step * kMost) return;
    const int* const models = hmm.getModels();
    for (int s = 0; s < stateN; ++s) {
        const bool isSame = models[s] == models[s / step * step];
        if (!isSame || models[s] < 0 || models[s] > 0xFFFF) return;
        models_[s / step] = static_cast<std::uint16_t>(models[s]);
    }
    forward_ = forward;
    tokenN_ = static_cast<std::uint16_t>(stateN + 1);
}

bool TrellisHmm::markOneByOne(BitSet& marked, const TrellisToken* row, Wanted wanted) const {
    const int stateN = getTokenN() - 1;
    const auto modelOf = [&](int s) {
        return !isPlain() ? hmm_->getModels()[s] : isDoubled() ? Doubled{models_}[s] : models_[s];
    };
    int s = 0;
    for (; s < stateN && (wanted == Wanted::All || row[s].isReachable()); ++s) {
        marked.set(modelOf(s));
    }
    if (wanted == Wanted::Soon && s > 0 && s < stateN) marked.set(modelOf(s++));
    return s == stateN;
}

}  // namespace QEL
