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

}  // namespace QEL
