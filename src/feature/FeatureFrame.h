#pragma once

#include "base/Array.h"
#include "base/Exception.h"
#include "base/Ref.h"

namespace QEL {

/// The values of one moment of speech, in 16.16 fixed point.
class FeatureFrame : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatureFrame", RefObject)

public:
    FeatureFrame() = default;
    explicit FeatureFrame(unsigned int n) { resize(n); }

    unsigned int getValueN() const { return static_cast<unsigned>(values_.size()); }
    /// The values without any checks, for inner loops.
    int* values() { return values_.data(); }
    const int* values() const { return values_.data(); }
    int& operator[](int i) { return values_[checked(i)]; }
    int operator[](int i) const { return values_[checked(i)]; }

    /// Sets the number of values. They are only kept when the number stays the same.
    void resize(unsigned int n) {
        if (n != getValueN()) values_ = Array<int>(n);
    }
    String toString() const override;

private:
    int checked(int i) const {
        if (i < 0 || i >= values_.size()) {
            QEL_THROW(IndexOutOfBoundsException, "Illegal index for vector element");
        }
        return i;
    }

    Array<int> values_;
};

}  // namespace QEL
