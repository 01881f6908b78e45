#pragma once

#include "base/LruMap.h"
#include "base/Random.h"
#include "modeler/GaussPoolDiag.h"
#include "modeler/StcAccu.h"

namespace QEL {

/// Gathers the scatter of the frames around the Gaussians that were used last. When a Gaussian has
/// to go, its scatter moves to the statistics of its transform, and only then has to be weighted
/// for each dimension.
class StcCacheAccu : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/StcCacheAccu", RefObject)

public:
    /// Takes diagonal Gaussians and the statistics of each transform. `cacheSize` is how many
    /// Gaussians there is room for.
    StcCacheAccu(GaussPool* pool, const Array<Ref<StcAccu>>& accus, int cacheSize);
    String toString() const override { return ""; }

    /// Adds a transformed frame to a Gaussian, which keeps the transform that it came with.
    void accu(const Vector<float>& x, double gamma, int g, int stc);
    /// Adds a frame to consecutive Gaussians. With `sample` it goes to a single one, which is drawn
    /// by the posteriors, else to all whose posterior is above a part of the highest one.
    void accu(const Vector<float>& x, const Vector<double>& gamma, int first, int stc, bool sample,
              double threshold);

    /// Moves what a slot has gathered to the statistics.
    void flush(int slot);
    /// Moves what all slots have gathered to the statistics, and frees them.
    void flushAll();
    void clear(int slot);
    /// Discards all statistics.
    void clearAccus();

    const Array<Ref<StcAccu>>& getAccus() const { return accus_; }
    GaussPoolDiag& getPool() const { return *pool_; }

private:
    struct Scatter {
        int stc = 0;
        double mass = 0.0;
        Array<Matrix<double>> blocks;  // The upper triangles of the scatter matrices.
    };

    void checkPool() const;

    Ref<GaussPoolDiag> pool_;
    // The number of Gaussians when the statistics began: splitting gives Gaussians other numbers.
    int gaussN_;
    Array<Ref<StcAccu>> accus_;
    LruMap<int, Scatter> slots_;
    Random random_;
};

}  // namespace QEL
