#pragma once

#include <algorithm>
#include <cstring>

#include "base/BitSet.h"
#include "hmm/Hmm.h"
#include "hmm/ScoreCache.h"
#include "hmm/TrellisToken.h"

namespace QEL {

/// Copies a row of tokens. Nearly all HMMs have three or six states; for these it is faster not to
/// call a function.
inline void copyTokens(const TrellisToken* row, int tokenN, TrellisToken* to) {
    if (tokenN == 4) {
        std::memcpy(to, row, 4 * sizeof *row);
    } else if (tokenN == 7) {
        std::memcpy(to, row, 7 * sizeof *row);
    } else {
        std::copy_n(row, tokenN, to);
    }
}

/// The data of an HMM that a search needs in each frame. They take 16 bytes and can lie side by
/// side, while the HMMs themselves are spread over the memory, and a large tree has thousands.
class TrellisHmm {
public:
    TrellisHmm() = default;
    /// The HMM must live as long as this object.
    explicit TrellisHmm(const Hmm& hmm);

    /// The size of a row: a token for each state, and one for the path that leaves the HMM.
    int getTokenN() const { return isPlain() ? tokenN_ : hmm_->getStateN() + 1; }
    int getFirstModel() const { return isPlain() ? models_[0] : hmm_->getModels()[0]; }

    /// Takes a row of tokens through a frame. Returns the best score.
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
        Soon,  ///< Also the states right behind those that were reached.
        All
    };
    /// Marks the models of the states that a row has reached, or of more states. Returns whether
    /// all of the HMM's models are marked now.
    bool markModels(BitSet& marked, const TrellisToken* row, Wanted wanted) const {
        if (tokenN_ <= kMost || wanted == Wanted::All) return markOneByOne(marked, row, wanted);
        // This is by far the most frequent case, so it has no branches.
        std::uint32_t* const words = marked.words().data();
        const auto mark = [&](int m, std::uint32_t isWanted) {
            words[models_[m] >> 5] |= isWanted << (models_[m] & 31);
        };
        // The number of the state that must be reached before the second model is needed.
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
    static constexpr int kMost = 3;  // So many models fit in here.
    // The number of tokens when the models are `Doubled`.
    static constexpr int kDoubledN = 2 * kMost + 1;

    /// Gives the model of a state in an HMM with six states, where each two neighbouring states
    /// have the same model. Long sounds have such HMMs.
    struct Doubled {
        const std::uint16_t* models;
        int operator[](int s) const { return models[s / 2]; }
    };

    bool isPlain() const { return tokenN_ != 0; }
    bool isDoubled() const { return tokenN_ == kDoubledN; }

    bool markOneByOne(BitSet& marked, const TrellisToken* row, Wanted wanted) const;

    union {
        const Hmm* hmm_ = nullptr;
        // Only used when the HMM is plain: then paths go from state to state, and the models fit in
        // here.
        const TopoFwd* forward_;
    };
    std::uint16_t models_[kMost];
    std::uint16_t tokenN_ = 0;  // 0 when the HMM isn't plain.
};

}  // namespace QEL
