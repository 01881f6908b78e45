#pragma once

#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

/// A function given by points and straight lines between them, constant outside. Never changes, so
/// threads may share one.
class InterpolatedArray : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/InterpolatedArray", RefObject)

public:
    /// The x values ascend.
    InterpolatedArray(const Array<float>& xVal, const Array<float>& yVal);
    /// Spreads the points evenly over 0 to 1.
    explicit InterpolatedArray(const Array<float>& yVal);
    static Ref<InterpolatedArray> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<InterpolatedArray>(); }

    float getValue(float x) const;
    /// The x of a y. Throws unless the y values strictly rise or strictly fall and reach y.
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
