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
    /// Diagonal Gaussians, the statistics of each transform, and for how many Gaussians there is
    /// room.
    StcCacheAccu(GaussPool* pool, const Array<Ref<StcAccu>>& accus, int cacheSize);
    String toString() const override { return ""; }

    /// Adds a transformed frame to a Gaussian, which keeps the transform that it came with.
    void accu(const Vector<float>& x, double gamma, int g, int stc);
    /// Adds it to consecutive Gaussians: to those whose posterior is above a part of the highest
    /// one, or to a single one that is drawn by the posteriors.
    void accu(const Vector<float>& x, const Vector<double>& gamma, int first, int stc, bool sample,
              double threshold);

    /// Moves what a slot has gathered to the statistics.
    void flush(int slot);
    /// The same for all slots, which then are free.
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
        Array<Matrix<double>> blocks;  // The upper triangles.
    };

    void checkPool() const;

    Ref<GaussPoolDiag> pool_;
    int gaussN_;  // When the statistics began: splitting gives Gaussians other numbers.
    Array<Ref<StcAccu>> accus_;
    LruMap<int, Scatter> slots_;
    Random random_;
};

}  // namespace QEL
