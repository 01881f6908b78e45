#pragma once

#include "base/Vector.h"
#include "feature/Feature.h"

namespace QEL {

/// Subtracts a running mean from the values of its source, and may divide them by their deviation.
/// The statistics are kept from stream to stream, and in the speaker's profile. Their mass, an
/// effective number of frames, decides how slowly they follow.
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
    /// Adds the frames since the last update to the mean. Throws when there never were any.
    void update();
    /// Forgets the frames since the last update.
    void clear();
    void setMass(float newMass);
    /// Limits the mass of the statistics: the lower, the sooner they follow.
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

    /// The number of frames before and since the last update.
    float wholeMass() const { return static_cast<float>(count_) + mass_; }
    /// Like `setMeanIsd`, but also takes a mass as low as a single frame leaves.
    void setMeanIsd_(const Vector<float>& newMean, const Vector<float>& newIsd, float newMass);
    void addFrame(const FeatureFrame& frame);
    /// Begins anew when the statistics can't be right, since they came from a damaged file.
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
    int updateInterval_ = 0;  // Updates after so many frames; 0 for never.
    float profileMass_ = 1000.0f;
    int lookaheadN_;
    int minLookaheadN_;
    int currentLookaheadN_;
};

}  // namespace QEL
