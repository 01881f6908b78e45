#include "hmm/SparseScores.h"

#include <climits>
#include <utility>

namespace QEL {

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

const Array<int>& SparseScores::addTo(BitSet& known, const Array<int>& models) {
    added_.resize(0);
    for (const int m : models) {
        if (known.test(m)) continue;
        known.set(m);
        added_.pushBack(m);
    }
    return added_;
}

void SparseScores::score(int t, const Array<int>& models, ModelScore* costs,
                         unsigned short* nearestGauss) {
    Array<ModelScore*> rows;
    for (Array<ModelScore>& row : rows_) rows.pushBack(row.data());
    modeler_->scoreSequence({frames_[0]}, addTo(inFirst_, models), {rows[0]}, nullptr,
                            nearestGauss);
    modeler_->scoreBetween(frames_, levels_, addTo(inAll_, models), rows, nearestGauss);
    // A model that training never saw has no finite cost.
    const ModelScore* const row = rows[t - firstX_];
    for (const int m : models) costs[m] = min(row[m], WORSTSCORE);
}

}  // namespace QEL
