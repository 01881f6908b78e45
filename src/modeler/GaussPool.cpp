#include "modeler/GaussPool.h"

#include "base/Exception.h"
#include "modeler/GaussAccuPool.h"

namespace QEL {

GaussPool::GaussPool(int capacity) { resizeCaches(capacity); }

Ref<GaussPool> GaussPool::loadObject(ObjectInputStream* in) {
    Ref<GaussPool> pool;
    read(in, pool);
    return pool;
}

Ref<GaussPool> GaussPool::copy() const { QEL_THROW(NotImplementedException, nullptr); }

void GaussPool::copyRange(int, GaussPool*, int, int) {
    QEL_THROW(NotImplementedException, nullptr);
}

void GaussPool::remove(int) { QEL_THROW(NotImplementedException, nullptr); }

void GaussPool::merge(GaussAccuPool*, int, int) { QEL_THROW(NotImplementedException, nullptr); }

double GaussPool::GaussDistance(GaussAccuPool*, int, int) {
    QEL_THROW(NotImplementedException, nullptr);
}

void GaussPool::checkRange(int first, long long n) const {
    if (first < 0 || n < 0 || first + n > getSize()) {
        QEL_THROW(IndexOutOfBoundsException, "GaussPool: no such Gaussian");
    }
}

void GaussPool::checkDimension(const Vector<float>& x) const {
    if (static_cast<unsigned>(x.size()) == getDimN()) return;
    QEL_THROW(IllegalArgumentException,
              "Dimensionality mismatch, expected dimN=" + std::to_string(getDimN()) +
                  ", got dimN=" + std::to_string(x.size()));
}

void GaussPool::refuseSelector() const {
    if (selector) QEL_THROW(Exception, "GaussSelectors in GaussPools are disabled");
}

// Caches

void GaussPool::resizeCaches(int capacity) {
    scoreCache.adjust(capacity, missScore_);
    bestCostCache.adjust(capacity, missScore_);
    bestIndexCache.adjust(capacity);
    bestCountCache.adjust(capacity);
}

void GaussPool::clearCache(const Vector<float>& x, int frameIndex) {
    if (frameIndex != INDEXNULL) {
        std::fill(scoreCache.begin(), scoreCache.end(), missScore_);
        std::fill(bestCostCache.begin(), bestCostCache.end(), missScore_);
        cachedInput = x;
    }
    cachedFrame = frameIndex;
    if (selector) selector->score(x);
}

bool GaussPool::isCached(const Vector<float>& x, int frameIndex) const {
    return frameIndex != INDEXNULL && frameIndex == cachedFrame && x.array() == cachedInput.array();
}

void GaussPool::scoreN(const Vector<float>& x, int frameIndex, int, int first,
                       const Vector<float>& weights, Vector<double>& out, bool noCache) {
    checkDimension(x);
    checkRange(first, out.size());
    if (weights.size() < out.size()) {
        QEL_THROW(IllegalArgumentException, "GaussPool: fewer weights than Gaussians");
    }
    if (noCache) frameIndex = INDEXNULL;
    if (noCache || cachedFrame != frameIndex) clearCache(x, frameIndex);
    const int n = out.size();
    float* const cached = scoreCache.data() + first;
    // Ranges may overlap, so some of the costs may be known already.
    if (frameIndex != INDEXNULL && std::find(cached, cached + n, missScore_) == cached + n) {
        for (int k = 0; k < n; ++k) out[k] = static_cast<double>(cached[k] + weights[k]);
        return;
    }
    scoreN_(x, first, out);
    for (int k = 0; k < n; ++k) {
        if (frameIndex != INDEXNULL) cached[k] = static_cast<float>(out[k]);
        out[k] += static_cast<double>(weights[k]);
    }
}

ModelScore GaussPool::score1(const Vector<float>& x, int frameIndex, int first, unsigned int count,
                             unsigned short& best) {
    checkDimension(x);
    checkRange(first, count);
    if (cachedFrame != frameIndex) clearCache(x, frameIndex);
    if (frameIndex == INDEXNULL || count == 0) return score1_(x, first, count, best);
    if (bestCostCache[first] == missScore_ || bestCountCache[first] != count) {
        bestCostCache[first] = score1_(x, first, count, bestIndexCache[first]).toFloat();
        bestCountCache[first] = count;
    }
    best = bestIndexCache[first];
    return ModelScore(bestCostCache[first]);
}

}  // namespace QEL
