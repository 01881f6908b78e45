/*
 * Evaluates and inverts a function given by points that are joined by straight lines. Both
 * constructors end in checkOrder, which records whether the y values strictly rise or strictly
 * fall; getInverse and isInvertible depend on these flags. The flags aren't stored, because
 * readAndConstruct goes through the constructor, which checks the arrays and sets them anew.
 */
#include "util/InterpolatedArray.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

InterpolatedArray::InterpolatedArray(const Array<float>& xVal, const Array<float>& yVal)
    : xVal_(xVal), yVal_(yVal) {
    if (yVal.empty()) QEL_THROW(IllegalArgumentException, "yVal empty.");
    if (yVal.size() != xVal.size()) {
        QEL_THROW(IllegalArgumentException, "Dimensions of yVal and xVal do not match.");
    }
    checkOrder();
}

InterpolatedArray::InterpolatedArray(const Array<float>& yVal) : yVal_(yVal) {
    if (yVal.empty()) QEL_THROW(IllegalArgumentException, "yVal empty.");
    const int n = yVal.size();
    // Five values get x at 0, 0.25, 0.5, 0.75 and 1. A single value gets 0 without a division by
    // zero.
    const float step = n > 1 ? 1.0f / static_cast<float>(n - 1) : 0.0f;
    xVal_.ensureCapacity(static_cast<std::size_t>(n));
    for (int i = 0; i < n; ++i) xVal_.pushBack(static_cast<float>(i) * step);
    checkOrder();
}

// Both flags start out true and are only ever cleared. Equal neighbours clear both, while a single
// point keeps both.
void InterpolatedArray::checkOrder() {
    for (int i = 0; i + 1 < yVal_.size(); ++i) {
        if (yVal_[i] >= yVal_[i + 1]) rises_ = false;
        if (yVal_[i] <= yVal_[i + 1]) falls_ = false;
    }
}

float InterpolatedArray::getValue(float x) const {
    // Negated so that not-a-number ends here, too.
    if (!(x > xVal_[0])) return yVal_[0];
    const int n = xVal_.size();
    int hi = 1;
    while (hi < n && !(xVal_[hi] >= x)) ++hi;
    if (hi == n) return yVal_[n - 1];
    const int lo = hi - 1;
    // With ascending x values, lo lies below x and hi doesn't, so the divisor is positive. For
    // points (0, 10) and (2, 20), x = 0.5 gives t = 0.25 and the result 12.5.
    const float t = (x - xVal_[lo]) / (xVal_[hi] - xVal_[lo]);
    return yVal_[lo] + (yVal_[hi] - yVal_[lo]) * t;
}

float InterpolatedArray::getInverse(float y) const {
    if (!rises_ && !falls_) QEL_THROW(IllegalArgumentException, "Not monotone.");
    const int n = yVal_.size();
    const auto reaches = [&](float value) {
        return (!rises_ || value >= y) && (!falls_ || value <= y);
    };
    // The first point at or past y, or n when there is none. For y values 0, 10, 20, y = 5 gives k
    // = 1 and the line from point 0 to 1. y = 25 gives k = 3, so lo and hi meet at 2 and y is
    // rejected.
    const int k =
        static_cast<int>(std::find_if(yVal_.begin(), yVal_.end(), reaches) - yVal_.begin());
    const int lo = std::max(k - 1, 0);
    const int hi = std::min(k, n - 1);
    if (lo == hi) {
        if (y != yVal_[lo]) QEL_THROW(IllegalArgumentException, "y-value out of range.");
        return xVal_[lo];
    }
    return xVal_[lo] + ((xVal_[hi] - xVal_[lo]) * (y - yVal_[lo])) / (yVal_[hi] - yVal_[lo]);
}

bool InterpolatedArray::isInvertible(float y) const {
    if (!rises_ && !falls_) return false;
    const auto [low, high] = std::minmax(yVal_[0], yVal_.back());
    return low <= y && y <= high;
}

String InterpolatedArray::toString() const {
    StringBuffer text(64);
    text->append("<InterpolatedArray  xVal=\"");
    for (float x : xVal_) text->append_("%f ", static_cast<double>(x));
    text->append("\"  yVal=\"");
    for (float y : yVal_) text->append_("%f ", static_cast<double>(y));
    text->append("\" />");
    return text;
}

// x values, y values
void InterpolatedArray::write(ObjectOutputStream* out) const {
    QEL::write(out, xVal_);
    QEL::write(out, yVal_);
}

Ref<InterpolatedArray> InterpolatedArray::readAndConstruct(ObjectInputStream* in) {
    Array<float> xVal, yVal;
    read(in, xVal);
    read(in, yVal);
    return new InterpolatedArray(xVal, yVal);
}

}  // namespace QEL
