#include "util/InterpolatedArray.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

InterpolatedArray::InterpolatedArray(const Array<float>& xVal, const Array<float>& yVal)
    : xVal(xVal), yVal(yVal) {
    if (yVal.empty()) QEL_THROW(IllegalArgumentException, "yVal empty.");
    if (yVal.size() != xVal.size()) {
        QEL_THROW(IllegalArgumentException, "Dimensions of yVal and xVal do not match.");
    }
    checkOrder();
}

InterpolatedArray::InterpolatedArray(const Array<float>& yVal) : yVal(yVal) {
    if (yVal.empty()) QEL_THROW(IllegalArgumentException, "yVal empty.");
    const int n = yVal.size();
    const float step = n > 1 ? 1.0f / static_cast<float>(n - 1) : 0.0f;
    xVal.ensureCapacity(static_cast<std::size_t>(n));
    for (int i = 0; i < n; ++i) xVal.pushBack(static_cast<float>(i) * step);
    checkOrder();
}

void InterpolatedArray::checkOrder() {
    for (int i = 0; i + 1 < yVal.size(); ++i) {
        if (yVal[i] >= yVal[i + 1]) rises_ = false;
        if (yVal[i] <= yVal[i + 1]) falls_ = false;
    }
}

float InterpolatedArray::getValue(float x) const {
    if (!(x > xVal[0])) return yVal[0];
    const int n = xVal.size();
    int hi = 1;
    while (hi < n && !(xVal[hi] >= x)) ++hi;
    if (hi == n) return yVal[n - 1];
    const int lo = hi - 1;
    const float t = (x - xVal[lo]) / (xVal[hi] - xVal[lo]);
    return yVal[lo] + (yVal[hi] - yVal[lo]) * t;
}

float InterpolatedArray::getInverse(float y) const {
    if (!rises_ && !falls_) QEL_THROW(IllegalArgumentException, "Not monotone.");
    const int n = yVal.size();
    const auto reaches = [&](float value) {
        return (!rises_ || value >= y) && (!falls_ || value <= y);
    };
    const int k = static_cast<int>(std::find_if(yVal.begin(), yVal.end(), reaches) - yVal.begin());
    const int lo = std::max(k - 1, 0);
    const int hi = std::min(k, n - 1);
    if (lo == hi) {
        if (y != yVal[lo]) QEL_THROW(IllegalArgumentException, "y-value out of range.");
        return xVal[lo];
    }
    return xVal[lo] + ((xVal[hi] - xVal[lo]) * (y - yVal[lo])) / (yVal[hi] - yVal[lo]);
}

bool InterpolatedArray::isInvertible(float y) const {
    if (!rises_ && !falls_) return false;
    const auto [low, high] = std::minmax(yVal[0], yVal.back());
    return low <= y && y <= high;
}

String InterpolatedArray::toString() const {
    StringBuffer text(64);
    text->append("<InterpolatedArray  xVal=\"");
    for (float x : xVal) text->append_("%f ", static_cast<double>(x));
    text->append("\"  yVal=\"");
    for (float y : yVal) text->append_("%f ", static_cast<double>(y));
    text->append("\" />");
    return text;
}

// x values, y values
void InterpolatedArray::write(ObjectOutputStream* out) const {
    QEL::write(out, xVal);
    QEL::write(out, yVal);
}

Ref<InterpolatedArray> InterpolatedArray::readAndConstruct(ObjectInputStream* in) {
    Array<float> xVal, yVal;
    read(in, xVal);
    read(in, yVal);
    return new InterpolatedArray(xVal, yVal);
}

}  // namespace QEL
