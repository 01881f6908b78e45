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
    : modeler_(modeler), inFirst_(modelN), inAll_(modelN) {
    clear();
}

void SparseScores::clear() { firstX_ = INT_MIN; }

void SparseScores::begin(int t, const Array<Ref<FeatureFrame>>& frames,
                         const Array<ModelScore>& levels) {
    for (Array<ModelScore>& row : rows_) row.resize_(inAll_.size(), WORSTSCORE);
    Array<Ref<ModelerFeature::PreparedFeature>> prepared;
    if (t == firstX_ + kStep) {
        prepared.pushBack(frames_[kStep]);
        std::swap(rows_[0], rows_[kStep]);
        std::swap(inFirst_, inAll_);
    } else {
        inFirst_.clearAll();
    }
    for (int f = prepared.size(); f <= kStep; ++f) {
        prepared.pushBack(modeler_->prepareFeature(frames[f].get(), t + f));
    }
    inAll_.clearAll();
    frames_ = prepared;
    levels_ = levels;
    firstX_ = t;
}

void SparseScores::score(int t, const ArrayRange<int>& models, ModelScore* costs,
                         unsigned short* nearestGauss) {
    // Mostly one of both sets has nearly all of them.
    addTo(inAll_, models, newInAll_);
    if (!newInAll_.empty()) {
        Array<ModelScore*> rows;
        for (Array<ModelScore>& row : rows_) rows.pushBack(row.data());
        addTo(inFirst_, newInAll_, newInFirst_);
        modeler_->scoreSequence({frames_[0]}, newInFirst_, {rows[0]}, nullptr, nearestGauss);
        modeler_->scoreBetween(frames_, levels_, newInAll_, rows, nearestGauss);
    }
    // A model that training never saw has no finite cost.
    const ModelScore* const row = rows_[t - firstX_].data();
    for (const int m : models) costs[m] = min(row[m], WORSTSCORE);
}

}  // namespace QEL
