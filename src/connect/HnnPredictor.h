#pragma once

#include "base/IndexMap.h"
#include "base/Matrix.h"
#include "feature/FeatureFrame.h"

namespace QEL {

/// Tells how likely each child of a tree's node is. Serves one thread at a time, since it keeps the
/// costs of the last frame: many models ask for them.
class HnnPredictor : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnPredictor", RefObject)

public:
    virtual String getName() const = 0;
    /// How many classes there are. A class is the position of a child.
    virtual int getClassN() const = 0;
    /// The logarithm of the share of frames that belong to the class.
    virtual double getPrior(int c) const = 0;
    // The cost of a class, -ln of its probability. `t` is the number of the frame, or of the first
    // row of the block.
    virtual ModelScore getPosterior(const Matrix<Fixed16>& block, int t, int c) = 0;
    virtual ModelScore getPosterior(FeatureFrame* frame, int t, int c) = 0;
    virtual void computePosteriors(const Matrix<Fixed16>& block, int t) = 0;
    virtual void computePosteriors(FeatureFrame* frame, int t) = 0;
    virtual void write(ObjectOutputStream* out) const = 0;

    /// How many classes have both a prior and a cost. Stored predictors may have more of one than
    /// of the other.
    virtual int getUsableClassN() const { return getClassN(); }
};

/// The predictors of a tree by their names, which are those of its nodes.
class HnnPredictorMap : public IndexMapRef<RefObject, int, String, Ref<HnnPredictor>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnPredictorMap", RefObject)

public:
    /// Replaces a predictor of the same name. Returns the index.
    int put(HnnPredictor* predictor);
    /// The predictor of this name, or null.
    HnnPredictor* find(const String& name) const;
    void remove(const String& name) { map_.remove(name); }

    void write(ObjectOutputStream* out) const;
    void read(ObjectInputStream* in);

    String toString() const override;
};

}  // namespace QEL
