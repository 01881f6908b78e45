#include "decoder/TrellisHmm.h"

#include <algorithm>

namespace QEL {

TrellisHmm::TrellisHmm(const Hmm& hmm) : hmm_(&hmm), tokenN_(hmm.getStateN() + 1) {
    const int stateN = hmm.getStateN();
    const int* const models = hmm.getModels();
    const bool fit = stateN <= kMost && std::all_of(models, models + stateN, [](int model) {
                         return model >= 0 && model <= 0xFFFF;
                     });
    if (!fit) return;
    forward_ = hmm.getTopo()->asForward();
    std::copy_n(models, stateN, models_);
}

}  // namespace QEL
