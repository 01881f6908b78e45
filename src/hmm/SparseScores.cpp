#include "hmm/SparseScores.h"

#include <climits>
#include <utility>

namespace QEL {

namespace {

/// Lists the models that a set lacks, and adds them to it.
void addTo(BitSet& known, const ArrayRange<int>& models, Array<int>& added) {
    added.resize(0);
    int* to = added.extend_(models.size());
    std::uint32_t* const words = known.words().data();
    for (const int m : models) {
        std::uint32_t& word = words[m >> 5];
        const std::uint32_t bit = 1u << (m & 31);
        *to = m;
        to += !(word & bit);
        word |= bit;
    }
    added.resize(static_cast<int>(to - added.begin()));
}

}  // namespace

SparseScores::SparseScores(ModelerFeature* modeler, int modelN)
    : modeler_(modeler), frames_(kStep + 1, nullptr), inFirst_(modelN), inAll_(modelN) {
    for (Array<ModelScore>& row : rows_) {
        row.resize_(modelN, WORSTSCORE);
        costs_.pushBack(row.data());
    }
    clear();
}

void SparseScores::clear() { firstX_ = INT_MIN; }

void SparseScores::begin(int t, const Array<Ref<FeatureFrame>>& frames,
                         const Array<ModelScore>& levels) {
    if (t == firstX_ + kStep) {
        frames_[0] = frames_[kStep];
        std::swap(costs_[0], costs_[kStep]);
        std::swap(inFirst_, inAll_);
    } else {
        frames_[0] = modeler_->prepareFeature(frames[0].get(), t);
        inFirst_.clearAll();
    }
    for (int f = 1; f <= kStep; ++f) {
        frames_[f] = modeler_->prepareFeature(frames[f].get(), t + f);
    }
    inAll_.clearAll();
    levels_ = levels;
    firstX_ = t;
}

void SparseScores::score(int t, const ArrayRange<int>& models, ModelScore* costs,
                         unsigned short* nearestGauss) {
    // Mostly one of both sets has nearly all of them.
    addTo(inAll_, models, newInAll_);
    if (!newInAll_.empty()) {
        addTo(inFirst_, newInAll_, newInFirst_);
        if (!newInFirst_.empty()) {
            modeler_->scoreSequence({frames_[0]}, newInFirst_, {costs_[0]}, nullptr, nearestGauss);
        }
        modeler_->scoreBetween(frames_, levels_, newInAll_, costs_, nearestGauss);
    }
    // A model that training never saw has no finite cost.
    const ModelScore* const row = costs_[t - firstX_];
    for (const int m : models) costs[m] = min(row[m], WORSTSCORE);
}

}  // namespace QEL
