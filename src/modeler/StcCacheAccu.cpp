#include "modeler/StcCacheAccu.h"

namespace QEL {

StcCacheAccu::StcCacheAccu(GaussPool* pool, const Array<Ref<StcAccu>>& accus, int cacheSize)
    : pool_(checkedCast<GaussPoolDiag>(pool)),
      gaussN_(pool->getSize()),
      accus_(accus),
      slots_(cacheSize) {
    if (cacheSize < 1) QEL_THROW(IllegalArgumentException, "Illegal cache size");
    for (const Ref<StcAccu>& accu : accus) {
        if (accu->getDimN() > static_cast<int>(pool_->getDimN())) {
            QEL_THROW(Exception, "Mismatch in feature dimensionality");
        }
    }
}

void StcCacheAccu::checkPool() const {
    if (pool_->getSize() != gaussN_) {
        QEL_THROW(Exception, "Mismatch in size of GaussPool and size of index map");
    }
}

void StcCacheAccu::accu(const Vector<float>& x, double gamma, int g, int stc) {
    checkPool();
    pool_->checkRange(g, 1);
    if (stc < 0 || stc >= accus_.size()) {
        QEL_THROW(IndexOutOfBoundsException, "StcCacheAccu: no such transform");
    }
    if (x.size() != static_cast<int>(pool_->getDimN())) {
        QEL_THROW(IllegalArgumentException, "Mismatch in input dimensionality");
    }
    const auto place = slots_.getSlot(g, [&](int slot) { flush(slot); });
    Scatter& scatter = slots_.valueAt(place.slot);
    if (place.isNew) {
        scatter.stc = stc;
        clear(place.slot);
    }
    Vector<float> mean;
    pool_->getMean_(g, mean);
    Vector<double> diff(static_cast<unsigned>(x.size()));
    for (int d = 0; d < x.size(); ++d) diff[d] = static_cast<double>(x[d] - mean[d]);
    const double* start = diff.data();
    for (Matrix<double>& block : scatter.blocks) {
        const int n = block.rows();
        for (int r = 0; r < n; ++r) {
            const double weighted = start[r] * gamma;
            double* row = block[r];
            for (int c = r; c < n; ++c) row[c] += start[c] * weighted;
        }
        start += n;
    }
    scatter.mass += gamma;
}

void StcCacheAccu::accu(const Vector<float>& x, const Vector<double>& gamma, int first, int stc,
                        bool sample, double threshold) {
    pool_->checkRange(first, gamma.size());
    if (gamma.size() == 0) return;
    if (!sample) {
        const double highest = std::max(0.0, *std::max_element(gamma.begin(), gamma.end()));
        for (int k = 0; k < gamma.size(); ++k) {
            if (gamma[k] > highest * threshold) accu(x, gamma[k], first + k, stc);
        }
        return;
    }
    Vector<double> sums(gamma);
    for (int k = 1; k < sums.size(); ++k) sums[k] += sums[k - 1];
    const double u = random_.uniform(0.0, sums[sums.size() - 1]);
    int k = 0;
    while (k + 1 < sums.size() && !(u <= sums[k])) ++k;
    accu(x, gamma[k], first + k, stc);
}

void StcCacheAccu::clear(int slot) {
    Scatter& scatter = slots_.valueAt(slot);
    scatter.mass = 0.0;
    scatter.blocks.resize(0);
    for (const auto& block : accus_[scatter.stc]->getStatistics()) {
        scatter.blocks.pushBack(Matrix<double>(block.size(), block.size()));
    }
}

void StcCacheAccu::flush(int slot) {
    checkPool();
    Scatter& scatter = slots_.valueAt(slot);
    if (!(scatter.mass >= 1e-10)) return;
    Vector<float> ivars;
    pool_->getInvConv(slots_.keyAt(slot), ivars);
    StcAccu& accu = *accus_[scatter.stc];
    for (int b = 0; b < scatter.blocks.size(); ++b) {
        accu.add(b, scatter.blocks[b], ivars);
        scatter.blocks[b].fill(0.0);
    }
    accu.addMass(scatter.mass);
    scatter.mass = 0.0;
}

void StcCacheAccu::flushAll() {
    for (int slot = 0; slot < slots_.size(); ++slot) flush(slot);
    slots_.clear();
}

void StcCacheAccu::clearAccus() {
    for (int slot = 0; slot < slots_.size(); ++slot) flush(slot);
    for (const Ref<StcAccu>& accu : accus_) accu->clear();
}

}  // namespace QEL
