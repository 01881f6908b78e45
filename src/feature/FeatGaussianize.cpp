/*
 * Replaces a value by the normal quantile of its rank among recent values of the same dimension.
 * nextFrame pulls the source up to the look-ahead, lets remember put the new frames into one ring
 * per dimension, then ranks the wanted frame against these rings and looks the rank up in a table
 * built once per object. The rings outlive a stream unless resetFeature gets its flag. write and
 * readAndConstruct must keep the same field order.
 */
#include "feature/FeatGaussianize.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace QEL {

namespace {

// Bounds a history read from a stream, over its dimensions together: 16777216 floats take 64 MiB.
constexpr int kMaxHistorySize = 1 << 24;

/// Maps a probability to the value below which a normal distribution stays with that probability.
InterpolatedArray normalQuantiles() {
    struct Point {
        int p;  // The probability in steps of 0.00001.
        float z;
    };
    Array<Point> points{{10, -3.719f},    {50, -3.291f},   {100, -3.09f},   {500, -2.576f},
                        {1000, -2.326f},  {2500, -1.96f},  {5000, -1.645f}, {10000, -1.282f},
                        {25000, -0.674f}, {33333, -0.431f}};
    // Mirrors the ten entries about one half, as the curve is symmetric: {2500, -1.96} gives
    // {97500, 1.96}.
    for (int i = 0; i < 10; ++i) points.pushBack({100000 - points[i].p, -points[i].z});
    for (int i = -40; i <= 40; ++i) {
        const double p = 0.5 * std::erfc(-i / 10.0 / std::numbers::sqrt2);
        points.pushBack({static_cast<int>(std::lround(p * 100000)), static_cast<float>(i / 10.0)});
    }
    std::sort(points.begin(), points.end(), [](Point a, Point b) { return a.p < b.p; });
    Array<float> x;
    Array<float> y;
    for (const Point& point : points) {
        x.pushBack(static_cast<float>(point.p / 100000.0));
        y.pushBack(point.z);
    }
    return InterpolatedArray(x, y);
}

int countBelow(const float* values, unsigned int n, float limit) {
    int count = 0;
    for (unsigned int i = 0; i < n; ++i) count += values[i] < limit;
    return count;
}

}  // namespace

FeatGaussianize::FeatGaussianize(Feature* source, Feature*, float parameter, unsigned int historyN,
                                 unsigned int lookaheadN)
    : SingleSourceFeature(source),
      dimN_(source->getDimN()),
      parameter_(parameter),
      historyN_(historyN),
      lookaheadN_(lookaheadN),
      history_(static_cast<int>(dimN_), static_cast<int>(historyN)),
      quantileTable_(normalQuantiles()) {
    if (historyN == 0) QEL_THROW(IllegalArgumentException, "historyN must be >=1");
    source->requestCacheSize(this, getReqCacheN(), getLookaheadN());
}

bool FeatGaussianize::resetFeature(IAudioStream*, bool flag) {
    // Leaves old numbers in the rings, as position_ and full_ alone decide how many entries count.
    if (flag) {
        position_ = 0;
        full_ = false;
    }
    emptyCache();
    return false;
}

void FeatGaussianize::remember(const FeatureFrame& frame) {
    for (unsigned int d = 0; d < dimN_; ++d) history_[d][position_] = toReal(frame.values()[d]);
    if (++position_ == historyN_) {
        position_ = 0;
        full_ = true;
    }
}

bool FeatGaussianize::nextFrame() {
    const int t = wantedFrameX();
    const int until = t + static_cast<int>(lookaheadN_);
    pull(source_.get(), until);
    const int last = source_->getCurrentFrameX();
    if (last == FrameIndexNULL) return false;
    // The first frame of a stream brings in the whole look-ahead; later ones add the one frame
    // that has newly come within reach. Near the end last stays below until, so nothing is added
    // and the rings stand still.
    for (int u = t == 0 ? 0 : until; u <= std::min(until, last); ++u) {
        remember(frameOf(source_.get(), u));
    }
    if (t > last) return false;

    const int* in = frameOf(source_.get(), t).values();
    int* out = nextOutput(dimN_);
    const unsigned int n = full_ ? historyN_ : position_;
    const float scale = 1.0f / static_cast<float>(n + 1);
    for (unsigned int d = 0; d < dimN_; ++d) {
        // Ranks start at 1 and the divisor is n + 1, which keeps the probability above 0: with 3
        // values remembered and 1 of them lower, 2 / 4 = 0.5 gives an output of 0.
        const int rank = 1 + countBelow(history_[d], n, toReal(in[d]));
        out[d] = toValue(quantileTable_.getValue(static_cast<float>(rank) * scale));
    }
    return true;
}

// version, source, second source, parameter, history, look-ahead, name
void FeatGaussianize::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(source_);
    out->writeReference(Ref<Feature>());
    out->write(parameter_);
    out->write(historyN_);
    out->write(lookaheadN_);
    out->write(name_);
}

Ref<Feature> FeatGaussianize::readAndConstruct(ObjectInputStream* in) {
    if (in->readInt() != kVersion) throwException(Exception(nullptr));
    const Ref<Feature> source = readSource(in);
    Ref<Feature> secondSource;
    read(in, secondSource);
    const float parameter = in->readFloat();
    const int dimN = std::max(static_cast<int>(source->getDimN()), 1);
    // The limit shrinks as the dimension grows: 40 dimensions allow at most 16777216 / 40 = 419430
    // frames. The max above keeps a source without values from causing a division by zero.
    const int historyN = in->readSize(std::min(kMaxFeatureSize, kMaxHistorySize / dimN));
    const int lookaheadN = in->readSize(kMaxFeatureSize);
    if (historyN < 1) QEL_THROW(IOException, "FeatGaussianize: history without values");
    const Ref<FeatGaussianize> stage(new FeatGaussianize(source.get(), secondSource.get(),
                                                         parameter, static_cast<unsigned>(historyN),
                                                         static_cast<unsigned>(lookaheadN)));
    stage->name_ = in->readString();
    return stage;
}

}  // namespace QEL
