#pragma once

#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

/// A function that is given by points with straight lines between them. Outside of them it is
/// constant. Never changes, so threads may share one.
class InterpolatedArray : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/InterpolatedArray", RefObject)

public:
    /// The x values must ascend.
    InterpolatedArray(const Array<float>& xVal, const Array<float>& yVal);
    /// Places the points evenly between 0 and 1.
    explicit InterpolatedArray(const Array<float>& yVal);
    static Ref<InterpolatedArray> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<InterpolatedArray>(); }

    float getValue(float x) const;
    /// Finds the x that belongs to y. Throws unless the y values strictly rise or strictly fall,
    /// and y lies among them.
    float getInverse(float y) const;
    bool isInvertible(float y) const;
    const Array<float>& getXVal() const { return xVal_; }
    const Array<float>& getYVal() const { return yVal_; }

    String toString() const override;
    void write(ObjectOutputStream* out) const;

private:
    void checkOrder();

    Array<float> xVal_;
    Array<float> yVal_;  // Never empty.
    bool rises_ = true;
    bool falls_ = true;
};

}  // namespace QEL
