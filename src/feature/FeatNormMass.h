#pragma once

#include "base/Vector.h"
#include "feature/Feature.h"

namespace QEL {

/// Takes a running mean off the values of its source and may divide by their deviation. The
/// statistics live on from stream to stream and in the user's profile; their mass, an effective
/// number of frames, says how slowly they follow.
class FeatNormMass : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatNormMass", Feature)

public:
    FeatNormMass(Feature* source, int lookaheadN);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatNormMass>(); }

    void setMinLookAheadN(int n);
    void zeroMeanUnitVar();
    void setMean(const Vector<float>& newMean, float newMass);
    void setMeanIsd(const Vector<float>& newMean, const Vector<float>& newIsd, float newMass);
    /// Takes the frames since the last update into the mean. Throws when there were none ever.
    void update();
    /// Forgets the frames since the last update.
    void clear();
    void setMass(float newMass);
    /// The mass that the statistics reach: with less they follow sooner.
    void setGreatestMass(float mass) { maxMass_ = mass; }

    bool nextFrame() override;
    int getLastAvailableFrameX(bool& ended) override;
    unsigned int getDimN() const override { return dimension_; }
    void updateFeatureProfile(Properties* profile) override;
    void setFeatureProfile(Properties* profile) override;
    void getFeatureProperties(Properties* properties) override;
    void write(ObjectOutputStream* out) const override;
    unsigned int getReqCacheN() const override { return static_cast<unsigned>(lookaheadN_ + 1); }
    unsigned int getLookaheadN() const override { return static_cast<unsigned>(lookaheadN_); }
    bool resetFeature(IAudioStream* stream, bool flag) override;

private:
    static constexpr int kVersion = 3;

    /// Of the frames before the last update and since.
    float wholeMass() const { return static_cast<float>(count_) + mass_; }
    /// Also takes the mass that a single frame has left.
    void setMeanIsd_(const Vector<float>& newMean, const Vector<float>& newIsd, float newMass);
    void addFrame(const FeatureFrame& frame);
    /// Begins anew when the statistics are those of a damaged file.
    void dropImpossible();

    unsigned int dimension_;
    Vector<float> mean_;
    Vector<float> isd_;
    Vector<double> sum_;
    Vector<double> sumSq_;
    unsigned int count_ = 0;
    bool normalizesVariance_ = false;
    float mass_ = 0.0f;
    float maxMass_ = 1000.0f;
    int updateInterval_ = 0;  // 0: frames that pass change nothing.
    float profileMass_ = 1000.0f;
    int lookaheadN_;
    int minLookaheadN_;
    int currentLookaheadN_;
};

}  // namespace QEL
