#pragma once

#include "base/BitSet.h"
#include "hmm/Hmm.h"
#include "hmm/ScoreCache.h"
#include "hmm/TrellisToken.h"

namespace QEL {

/// What a search needs of an HMM in each frame, beside its tokens: HMMs themselves are all over the
/// memory.
class TrellisHmm {
public:
    TrellisHmm() = default;
    explicit TrellisHmm(const Hmm& hmm)
        : hmm_(&hmm), three_(hmm.getTopo()->asThreeStates()), tokenN_(hmm.getStateN() + 1) {
        if (three_) std::copy_n(hmm.getModels(), kThree, models_);
    }

    const Hmm& get() const { return *hmm_; }
    /// Of a row: one for each state and one for leaving.
    int getTokenN() const { return tokenN_; }
    int getFirstModel() const { return three_ ? models_[0] : hmm_->getModels()[0]; }

    /// Takes a row of tokens through a frame. Returns the best cost.
    ModelScore evaluate(TrellisToken* row, const ScoreCache& cache) const {
        if (!three_) return hmm_->getTopo()->evaluate(hmm_->getModels(), row, tokenN_, cache);
        return row->isReachable() ? three_->evaluateThree(models_, row, cache.getScores())
                                  : WORSTSCORE;
    }

    enum class Wanted {
        Reached,
        Soon,  ///< And those behind them.
        All
    };
    /// Marks the models of the states that a row has reached, or of more. Whether it marked all.
    bool markModels(BitSet& marked, const TrellisToken* row, Wanted wanted) const {
        if (!three_ || wanted == Wanted::All) return markAnyModels(marked, row, wanted);
        // Without branches.
        std::uint32_t* const words = marked.words().data();
        const auto mark = [&](int s, std::uint32_t isWanted) {
            words[models_[s] >> 5] |= isWanted << (models_[s] & 31);
        };
        const std::uint32_t first{row[0].isReachable()};
        const std::uint32_t second = first & std::uint32_t{row[1].isReachable()};
        const bool isSoon = wanted == Wanted::Soon;
        const std::uint32_t third = isSoon ? second : second & std::uint32_t{row[2].isReachable()};
        mark(0, first);
        mark(1, isSoon ? first : second);
        mark(2, third);
        return third != 0;
    }

private:
    static constexpr int kThree = 3;

    bool markAnyModels(BitSet& marked, const TrellisToken* row, Wanted wanted) const;

    const Hmm* hmm_ = nullptr;
    const TopoFwd* three_ = nullptr;  // None for other topologies.
    int tokenN_ = 0;
    int models_[kThree];  // For it.
};

}  // namespace QEL
