#pragma once

#include "feature/Feature.h"

namespace QEL {

/// Passes on the frames of the one source that can process the current stream, so that a recognizer
/// takes several kinds of streams.
class FeatSelector : public Feature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatSelector", Feature)

public:
    explicit FeatSelector(const Array<Ref<Feature>>& sources);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatSelector>(); }

    bool nextFrame() override;
    int getLastAvailableFrameX(bool& ended) override;
    unsigned int getDimN() const override { return sources_[0]->getDimN(); }
    Array<Ref<Feature>> getSourceFeatures() const override { return sources_; }
    float getFramesPerSecond() const override;
    void write(ObjectOutputStream* out) const override;
    bool resetFeature(IAudioStream* stream, bool flag) override;

private:
    static constexpr int kVersion = 2;

    Array<Ref<Feature>> sources_;  // Never empty.
    Ref<Feature> selected_;        // Null until a stream's first frame.
};

}  // namespace QEL
