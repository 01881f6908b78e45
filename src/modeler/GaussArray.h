#pragma once

#include "modeler/GaussPool.h"
#include "modeler/MixGaussMap.h"

namespace QEL {

/// The diagonal Gaussians that a selector is built over.
class GaussArray {
public:
    virtual ~GaussArray() = default;
    virtual int getGaussN() const = 0;
    virtual int getDimN() const = 0;
    virtual float getMeanScalar(int gauss, int dim) const = 0;
    /// The inverse variance as the cost of a Gaussian has it: 1 / (2 variance).
    virtual float getIvarScalar(int gauss, int dim) const = 0;
};

/// The Gaussians of a mixture model.
class MixGaussMap2GaussArrayAdapter : public GaussArray {
public:
    explicit MixGaussMap2GaussArrayAdapter(MixGaussMap* map) : map_(map) { map->toScoringForm(); }

    int getGaussN() const override { return map_->getGaussN(); }
    int getDimN() const override { return map_->getDimN(); }
    float getMeanScalar(int gauss, int dim) const override {
        return map_->getMeanScalar(gauss, dim);
    }
    float getIvarScalar(int gauss, int dim) const override {
        return map_->getInvCovScalar(gauss, dim);
    }

private:
    Ref<MixGaussMap> map_;
};

/// The Gaussians of a full-precision pool.
class GaussPool2GaussArrayAdapter : public GaussArray {
public:
    explicit GaussPool2GaussArrayAdapter(GaussPool* pool) : pool_(pool) {}

    int getGaussN() const override { return pool_->getSize(); }
    int getDimN() const override { return static_cast<int>(pool_->getDimN()); }
    float getMeanScalar(int gauss, int dim) const override {
        return pool_->getMeanScalar(gauss, static_cast<unsigned>(dim));
    }
    float getIvarScalar(int gauss, int dim) const override {
        return pool_->getIvarScalar(gauss, static_cast<unsigned>(dim));
    }

private:
    Ref<GaussPool> pool_;
};

}  // namespace QEL
