#pragma once

#include <vector>

#include "base/Matrix.h"
#include "feature/Feature.h"

namespace QEL {

/// Makes all speakers sound as if their vocal tracts were as long: the longer the tract, the lower
/// lie all resonances. Frames go through a matrix for the speaker's pitch of resonances. What is
/// known of it lives on in the user's profile; whoever knows which models an utterance fits
/// teaches more.
class FeatTract : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatTract", Feature)

public:
    /// Raises or lowers the resonances of a frame by one step.
    struct Shift {
        Matrix<float> matrix;
        float logDeterminant;
    };
    /// How much more an utterance costs when it is lowered or raised by a step.
    struct Costs {
        double lowered = 0;
        double raised = 0;
    };

    /// Without a profile, speech is raised by `steps`. The more the `weight` of that, the more
    /// speech it takes to learn better.
    FeatTract(Feature* source, Shift lower, Shift raise, float steps, float weight);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatTract>(); }

    const Shift& getLower() const { return lower_; }
    const Shift& getRaise() const { return raise_; }
    /// By how many steps speech is raised.
    float getSteps() const { return steps_; }
    void shift(const Shift& shift, const FeatureFrame& frame, FeatureFrame& shifted);
    /// Holds from the next frame on.
    void learn(const Costs& costs);

    bool nextFrame() override;
    unsigned int getDimN() const override { return source_->getDimN(); }
    void updateFeatureProfile(Properties* profile) override;
    void setFeatureProfile(Properties* profile) override;
    void getFeatureProperties(Properties* properties) override;
    void write(ObjectOutputStream* out) const override;

private:
    static constexpr int kVersion = 0;

    /// A row's columns that aren't 0 in both matrices.
    struct Columns {
        int begin;
        int end;
    };

    void setSteps(float steps, float weight);
    void apply(const Matrix<float>& matrix, const FeatureFrame& frame, int* out);

    const Shift lower_;
    const Shift raise_;
    const float firstSteps_;
    const float firstWeight_;
    std::vector<Columns> columns_;  // By row.
    Matrix<float> current_;
    std::vector<float> input_;  // The frame that goes through a matrix.
    float steps_ = 0;
    float weight_ = 0;
};

}  // namespace QEL
