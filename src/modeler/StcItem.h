#pragma once

#include "modeler/Modeler.h"
#include "modeler/StcMatrix.h"

namespace QEL {

/// A named transform. Serves one thread at a time.
class StcItem : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/StcItem", RefObject)

public:
    StcItem(const String& name, StcMatrix* matrix);
    static Ref<StcItem> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<StcItem>(); }
    void write(ObjectOutputStream* out) const;
    String toString() const override;

    const String& getName() const { return name_; }
    const Ref<StcMatrix>& getMatrix() const { return matrix_; }
    void setMatrix(StcMatrix* matrix);

    /// The frame after the transform. Valid until the next call. A frame with an index is only
    /// transformed once.
    const Vector<float>& transform(const Vector<float>& x, int frameIndex);
    /// Undoes the transform.
    void inverseTrf(const Vector<float>& x, Vector<float>& y) const;

private:
    String name_;
    Ref<StcMatrix> matrix_;
    Vector<float> output_;
    Vector<float> input_;
    int cachedFrame_ = INDEXNULL;  // The frame that the stored input and output belong to.
};

}  // namespace QEL
