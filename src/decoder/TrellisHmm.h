#pragma once

#include <algorithm>
#include <cstring>

#include "base/BitSet.h"
#include "hmm/Hmm.h"
#include "hmm/ScoreCache.h"
#include "hmm/TrellisToken.h"

namespace QEL {

/// Nearly all HMMs have three or six states. To call a function for their rows would take longer.
inline void copyTokens(const TrellisToken* row, int tokenN, TrellisToken* to) {
    if (tokenN == 4) {
        std::memcpy(to, row, 4 * sizeof *row);
    } else if (tokenN == 7) {
        std::memcpy(to, row, 7 * sizeof *row);
    } else {
        std::copy_n(row, tokenN, to);
    }
}

/// What a search needs of an HMM in each frame, beside its tokens. HMMs themselves are all over the
/// memory, and a large tree has thousands, so this takes 16 bytes.
class TrellisHmm {
public:
    TrellisHmm() = default;
    /// The HMM has to stay.
    explicit TrellisHmm(const Hmm& hmm);

    /// Of a row: one for each state and one for leaving.
    int getTokenN() const { return isPlain() ? tokenN_ : hmm_->getStateN() + 1; }
    int getFirstModel() const { return isPlain() ? models_[0] : hmm_->getModels()[0]; }

    /// Takes a row of tokens through a frame. Returns the best cost.
    ModelScore evaluate(TrellisToken* row, const ScoreCache& cache) const {
        if (!isPlain()) {
            return hmm_->getTopo()->evaluate(hmm_->getModels(), row, getTokenN(), cache);
        }
        if (!row->isReachable()) return WORSTSCORE;
        const ModelScore* const costs = cache.getScores();
        return isDoubled() ? forward_->evaluateReached(Doubled{models_}, row, kDoubledN, costs)
                           : forward_->evaluateReached(models_, row, tokenN_, costs);
    }

    enum class Wanted {
        Reached,
        Soon,  ///< And those behind them.
        All
    };
    /// Marks the models of the states that a row has reached, or of more. Whether it marked all.
    bool markModels(BitSet& marked, const TrellisToken* row, Wanted wanted) const {
        if (tokenN_ <= kMost || wanted == Wanted::All) return markOneByOne(marked, row, wanted);
        // By far the most frequent case. Without branches.
        std::uint32_t* const words = marked.words().data();
        const auto mark = [&](int m, std::uint32_t isWanted) {
            words[models_[m] >> 5] |= isWanted << (models_[m] & 31);
        };
        // The state that has to be reached for the second model.
        const int step = isDoubled() ? 2 : 1;
        const int s = wanted == Wanted::Soon ? step - 1 : step;
        const std::uint32_t first{row[0].isReachable()};
        const std::uint32_t second = first & std::uint32_t{row[s].isReachable()};
        const std::uint32_t third = second & std::uint32_t{row[s + step].isReachable()};
        mark(0, first);
        mark(1, second);
        mark(2, third);
        return third != 0;
    }

private:
    static constexpr int kMost = 3;                  // Models that have room here.
    static constexpr int kDoubledN = 2 * kMost + 1;  // Tokens of an HMM with `Doubled` models.

    /// By state. The HMMs of long sounds have six states, of which each two have the same model.
    struct Doubled {
        const std::uint16_t* models;
        int operator[](int s) const { return models[s / 2]; }
    };

    bool isPlain() const { return tokenN_ != 0; }
    bool isDoubled() const { return tokenN_ == kDoubledN; }

    bool markOneByOne(BitSet& marked, const TrellisToken* row, Wanted wanted) const;

    union {
        const Hmm* hmm_ = nullptr;
        const TopoFwd* forward_;  // Of a plain HMM: one that goes forward, with its models here.
    };
    std::uint16_t models_[kMost];
    std::uint16_t tokenN_ = 0;  // Of a plain one, else 0.
};

}  // namespace QEL
