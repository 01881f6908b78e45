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
    explicit TrellisHmm(const Hmm& hmm);

    const Hmm& get() const { return *hmm_; }
    /// Of a row: one for each state and one for leaving.
    int getTokenN() const { return tokenN_; }
    int getFirstModel() const { return forward_ ? models_[0] : hmm_->getModels()[0]; }

    /// Takes a row of tokens through a frame. Returns the best cost.
    ModelScore evaluate(TrellisToken* row, const ScoreCache& cache) const {
        if (!forward_) return hmm_->getTopo()->evaluate(hmm_->getModels(), row, tokenN_, cache);
        if (!row->isReachable()) return WORSTSCORE;
        return forward_->evaluateReached(models_, row, tokenN_, cache.getScores());
    }

    enum class Wanted {
        Reached,
        Soon,  ///< And those behind them.
        All
    };
    /// Marks the models of the states that a row has reached, or of more. Whether it marked all.
    bool markModels(BitSet& marked, const TrellisToken* row, Wanted wanted) const {
        if (!forward_) return markModelsOf(hmm_->getModels(), marked, row, wanted);
        if (tokenN_ != 4 || wanted == Wanted::All) {
            return markModelsOf(models_, marked, row, wanted);
        }
        // By far the most frequent case. Without branches.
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
    static constexpr int kMost = 6;

    template <class Model>
    bool markModelsOf(const Model* models, BitSet& marked, const TrellisToken* row,
                      Wanted wanted) const {
        const int stateN = tokenN_ - 1;
        int s = 0;
        for (; s < stateN && (wanted == Wanted::All || row[s].isReachable()); ++s) {
            marked.set(models[s]);
        }
        if (wanted == Wanted::Soon && s > 0 && s < stateN) marked.set(models[s++]);
        return s == stateN;
    }

    const Hmm* hmm_ = nullptr;
    const TopoFwd* forward_ = nullptr;  // None unless the models are here.
    int tokenN_ = 0;
    std::uint16_t models_[kMost];
};

}  // namespace QEL
