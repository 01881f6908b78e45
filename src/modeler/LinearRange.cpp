/*
 * Finds the value range over which the codes of the means are spread, by leaving out half of the
 * given quantile at either end of the sorted values.
 */
#include "modeler/LinearRange.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "base/QuantileSelector.h"

namespace QEL {

void checkQuantil(float quantil) {
    // Not-a-number fails both comparisons and so throws too.
    if (quantil >= 0.0f && quantil <= 1.0f) return;
    QEL_THROW(IllegalArgumentException,
              "MixGaussDiagMap8Linear::clusterCodebooks - quantil must be within [0,1]");
}

LinearRange<255> meanRangeOf(const Matrix<float>& means, float quantil) {
    checkQuantil(quantil);
    const QuantileSelector<float> values(means.block());
    // A quantile of 0.02 gives the bounds 0.01 and 0.99, so a few outliers don't stretch the
    // steps.
    const float half = 0.5f * quantil;
    LinearRange<255> range;
    range.set(values.getQuantile(half), values.getQuantile(1.0f - half));
    const auto text = [](auto x) { return String::valueOf(x); };
    *Log::getInfo() << "mean cb size=" << text(256) << "\nvalue range ["
                    << text(values.getQuantile(0.0f)) << "," << text(values.getQuantile(1.0f))
                    << "]\nquantization range using " << text(half) << "/"
                    << text(static_cast<double>(1.0f - half)) << " quantil = [" << text(range.min)
                    << "," << text(range.max) << "]\n";
    return range;
}

}  // namespace QEL
