/*
 * Sends each frame through a matrix that moves it by a number of steps: the lowering matrix at -1,
 * no change at 0, the raising one at 1. shift applies either matrix alone, and learn turns the
 * costs of doing so into new steps, for which setSteps rebuilds current_; nextFrame then uses
 * that. The constructor finds which columns matter in each row, and setSteps and apply keep to
 * those. Profiles carry the learnt steps and weight, while write stores the starting ones.
 */
#include "feature/FeatTract.h"

#include <algorithm>
#include <cmath>

#include "base/Log.h"

namespace QEL {

namespace {

constexpr float kMostSteps = 2;
/// What is learnt of a voice never stands still.
constexpr float kMostWeight = 4000;

// NaN fails these comparisons, so it is turned away like a value out of range.
bool isUsable(float steps, float weight) {
    return std::abs(steps) <= kMostSteps && weight > 0 && weight <= kMostWeight;
}

}  // namespace

FeatTract::FeatTract(Feature* source, Shift lower, Shift raise, float steps, float weight)
    : SingleSourceFeature(source),
      lower_(std::move(lower)),
      raise_(std::move(raise)),
      firstSteps_(steps),
      firstWeight_(weight) {
    const auto n = static_cast<int>(source->getDimN());
    // The parameters have been moved from, so the members are checked. Both matrices have to be
    // square, as a frame keeps its size.
    for (const Shift* shift : {&lower_, &raise_}) {
        const Matrix<float>& m = shift->matrix;
        const auto isFinite = [](float x) { return std::isfinite(x); };
        if (m.rows() != n || m.cols() != n || !std::isfinite(shift->logDeterminant) ||
            !std::all_of(m.block().begin(), m.block().end(), isFinite)) {
            QEL_THROW(IllegalArgumentException, "FeatTract: impossible matrix");
        }
    }
    if (!isUsable(steps, weight))
        QEL_THROW(IllegalArgumentException, "FeatTract: impossible voice");
    for (int i = 0; i < n; ++i) {
        // The value itself always counts.
        Columns columns{i, i + 1};
        for (int j = 0; j < n; ++j) {
            if (lower_.matrix[i][j] == 0 && raise_.matrix[i][j] == 0) continue;
            // A row with values in columns 1 and 5 and its diagonal between them gets {1, 6}. One
            // range covers both matrices, so it also fits every mixture of them.
            columns = {std::min(columns.begin, j), std::max(columns.end, j + 1)};
        }
        columns_.push_back(columns);
    }
    current_ = Matrix<float>(n, n);
    setSteps(steps, weight);
}

/// Between the two matrices and none, and a little beyond them, a parabola is as good as exact.
void FeatTract::setSteps(float steps, float weight) {
    weight_ = weight;
    steps_ = steps;
    for (int i = 0; i < current_.rows(); ++i) {
        const Columns columns = columns_[static_cast<std::size_t>(i)];
        for (int j = columns.begin; j < columns.end; ++j) {
            const float same = i == j ? 1.0f : 0.0f;
            // The parabola meets lower_ at -1, no change at 0 and raise_ at 1. Off the diagonal,
            // 0.2 in lower_ and -0.1 in raise_ give slope -0.15 and bend 0.05, so half a step
            // gives -0.075 + 0.0125 = -0.0625.
            const float slope = (raise_.matrix[i][j] - lower_.matrix[i][j]) / 2;
            const float bend = (raise_.matrix[i][j] + lower_.matrix[i][j]) / 2 - same;
            current_[i][j] = same + steps * slope + steps * steps * bend;
        }
    }
}

void FeatTract::learn(const Costs& costs) {
    // Costs are a parabola whose lowest point is the speaker's.
    const double slope = (costs.raised - costs.lowered) / 2;
    const double bend = costs.raised + costs.lowered;
    // Such an utterance fits no better anywhere near.
    if (!(bend > 0) || !std::isfinite(slope)) return;
    // What is known acts as a parabola of curvature weight_ around steps_, to which the
    // utterance's is added. From 0.5 steps and weight 100, costs of 30 lowered and 10 raised give
    // slope -10 and bend 40, hence weight 140 and 0.5 + 10 / 140 = 0.571 steps.
    const double weight = double{weight_} + bend;
    const double steps = double{steps_} - slope / weight;
    // Kept within what isUsable accepts, since these values go into the profile and are checked
    // when they come back.
    setSteps(std::clamp(static_cast<float>(steps), -kMostSteps, kMostSteps),
             std::min(static_cast<float>(weight), kMostWeight));
}

// shift and nextFrame both come through here and share input_, so they must not run at the same
// time on one object. The frame is copied before out is written, so the two may be the same
// memory.
void FeatTract::apply(const Matrix<float>& matrix, const FeatureFrame& frame, int* out) {
    if (frame.getValueN() != columns_.size()) {
        QEL_THROW(IllegalArgumentException, "FeatTract: another stage's frame");
    }
    // The scales of values in and out cancel.
    input_.assign(frame.values(), frame.values() + frame.getValueN());
    for (std::size_t i = 0; i < columns_.size(); ++i) {
        const float* const row = matrix[static_cast<int>(i)];
        float sum = 0;
#pragma GCC unroll 4
        for (int j = columns_[i].begin; j < columns_[i].end; ++j)
            sum += row[j] * input_[static_cast<std::size_t>(j)];
        out[i] = saturate<int>(sum);
    }
}

void FeatTract::shift(const Shift& shift, const FeatureFrame& frame, FeatureFrame& shifted) {
    shifted.resize(getDimN());
    apply(shift.matrix, frame, shifted.values());
}

bool FeatTract::nextFrame() {
    const FeatureFrame* frame = nextSourceFrame();
    if (!frame) return false;
    apply(current_, *frame, nextOutput(getDimN()));
    return true;
}

void FeatTract::getFeatureProperties(Properties* properties) {
    properties->setProperty(getPropertyName("steps"), firstSteps_);
    properties->setProperty(getPropertyName("weight"), firstWeight_);
}

void FeatTract::updateFeatureProfile(Properties* profile) {
    profile->setProperty(getPropertyName("steps"), steps_);
    profile->setProperty(getPropertyName("weight"), weight_);
}

void FeatTract::setFeatureProfile(Properties* profile) {
    const String stepsKey = getPropertyName("steps");
    const String weightKey = getPropertyName("weight");
    // Starts from the constructor's values, so that a profile without these keys doesn't leave the
    // voice of the last one in place.
    float steps = firstSteps_;
    float weight = firstWeight_;
    // Profiles may be older than this stage.
    if (profile->hasFloat(stepsKey) && profile->hasFloat(weightKey)) {
        steps = profile->getFloat(stepsKey);
        weight = profile->getFloat(weightKey);
        if (!isUsable(steps, weight)) {
            *Log::getErr() << "WARNING: FeatTract: impossible voice in a profile\n";
            steps = firstSteps_;
            weight = firstWeight_;
        }
    }
    // Rebuilding current_ goes over all rows, so it is left out when nothing has changed.
    if (steps != steps_ || weight != weight_) setSteps(steps, weight);
}

// version, source, for lower and higher: matrix and logarithm of its determinant; steps, weight,
// name
void FeatTract::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(source_);
    for (const Shift* shift : {&lower_, &raise_}) {
        QEL::write(out, shift->matrix);
        out->write(shift->logDeterminant);
    }
    out->write(firstSteps_);
    out->write(firstWeight_);
    out->write(name_);
}

Ref<Feature> FeatTract::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<Feature> source = readSource(in);
    Shift lower;
    Shift raise;
    for (Shift* shift : {&lower, &raise}) {
        read(in, shift->matrix);
        shift->logDeterminant = in->readFloat();
    }
    const float steps = in->readFloat();
    const float weight = in->readFloat();
    const Ref<FeatTract> tract(
        new FeatTract(source.get(), std::move(lower), std::move(raise), steps, weight));
    tract->name_ = in->readString();
    return tract;
}

}  // namespace QEL
