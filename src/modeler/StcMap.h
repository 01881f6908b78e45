#pragma once

#include "base/IndexIterator.h"
#include "modeler/StcCacheAccu.h"
#include "modeler/StcItem.h"

namespace QEL {

/// Named transforms, which Gaussian sets refer to by index. A training pass is `createAccus`,
/// `accu` for every frame, `flushAccus` and `mle`; then the variances are estimated anew.
class StcMap : public IndexMapRef<RefObject, int, String, Ref<StcItem>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/StcMap", RefObject)

public:
    static Ref<StcMap> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<StcMap>(); }
    void write(ObjectOutputStream* out) const;
    String toString() const override;

    // Settings of the training; they are not stored.
    void setIterationN(int n) { iterationN_ = n; }
    /// With sampling, a frame goes to one Gaussian, which is drawn by the posteriors.
    void setSampling(bool on) { isSampling_ = on; }
    /// The part of the best posterior below which a Gaussian gets nothing of a frame.
    void setThreshold(double threshold) { threshold_ = threshold; }

    /// Begins new statistics over diagonal Gaussians; `cacheSize` of them are gathered at a time.
    void createAccus(GaussPool* pool, int cacheSize);
    void wasteAccus() { accus_ = nullptr; }
    void accu(const Vector<float>& x, int frameIndex, int stcIndex, int first,
              const Vector<double>& gamma);
    /// Moves all that was gathered to the statistics.
    void flushAccus();
    void clearAccus();
    void saveAccus(ObjectOutputStream* out) const;
    /// Adds stored statistics.
    void loadAccus(ObjectInputStream* in);
    /// Improves every transform, and moves the means of the Gaussians along. Takes the index of
    /// each Gaussian's transform.
    void mle(const Array<int>& gaussToStc, double minMass);

private:
    StcCacheAccu& requireAccus() const;

    int iterationN_ = 50;
    bool isSampling_ = false;
    double threshold_ = 0.01;
    Ref<StcCacheAccu> accus_;
};

class StcIterator : public MapIterator<int, const StcMap> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/StcIterator", RefObject)

public:
    using MapIterator::MapIterator;
    String toString() const override {
        return isNull() ? String("(null)") : getMap()->map().getValue(getIndex())->toString();
    }
};

}  // namespace QEL
