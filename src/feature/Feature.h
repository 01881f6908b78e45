#pragma once

#include <climits>

#include "audio/IAudioStream.h"
#include "base/Array.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "feature/FeatureFrame.h"
#include "util/Properties.h"

namespace QEL {

/// No frame.
inline constexpr int FrameIndexNULL = INT_MIN + 1;

/// Above this, a stored size of a stage is damage.
inline constexpr int kMaxFeatureSize = 1 << 20;

/// A stage of feature extraction: computes numbered frames on demand from those of its sources and
/// keeps the latest ones. One thread uses a graph of stages at a time.
class Feature : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/Feature", RefObject)

public:
    Feature();

    /// Computes the next frame. False when the input can't supply it now.
    virtual bool nextFrame() = 0;
    /// The newest frame that could be computed now. `ended` tells that nothing more will come.
    virtual int getLastAvailableFrameX(bool& ended);
    virtual unsigned int getDimN() const = 0;
    virtual Array<Ref<Feature>> getSourceFeatures() const = 0;
    /// A stage that has heard nothing leaves the profile as it is.
    virtual void updateFeatureProfile(Properties*) {}
    virtual void setFeatureProfile(Properties*) {}
    virtual void getFeatureProperties(Properties*) {}
    /// Throws when the frame is not computed yet, or not kept any more.
    virtual Ref<FeatureFrame> getCachedFrame(int frameX);
    virtual float getFramesPerSecond() const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
    /// How many frames of a source are read for one frame.
    virtual unsigned int getReqCacheN() const { return 1; }
    /// How far ahead of its own frame the stage reads.
    virtual unsigned int getLookaheadN() const { return 0; }
    virtual void setRandomSeed(double) {}
    /// True when the stage takes its input from the stream.
    virtual bool resetFeature(IAudioStream* stream, bool flag);
    virtual unsigned int getSupportedFrameRateFeature(const IAudioStream*) { return 0; }

    // For the whole graph below this stage.

    /// Begins a new stream; null detaches the graph. Throws when no stage can process it.
    void reset(IAudioStream* stream, bool flag);
    /// The sample rate that the graph would accept for the stream, or 0.
    unsigned int getSupportedFrameRate(const IAudioStream* stream);
    void setProfile(Properties* profile);
    void updateProfile(Properties* profile);
    void getProperties(Properties* properties);
    void resetRandomSeed(double seed);

    /// Keeps at least n frames.
    void requestMinCacheSize(unsigned int n) { requestCacheSize(nullptr, n, n); }
    void requestCacheSize(const Feature* requester, unsigned int minN, unsigned int lookahead);
    /// Appends this stage and all below it, each before its sources.
    void getFeatureDependencies(Array<Ref<Feature>>& out);
    /// The key under which this stage keeps a value in profiles.
    String getPropertyName(const String& key) const;

    int getCurrentFrameX() const { return currentFrameX_; }
    const Ref<FeatureFrame>& getCurrentFrame() const;
    const String& getName() const { return name_; }
    void setName(const String& value) { name_ = value; }

protected:
    FeatureFrame* getNextCacheFrame();
    /// The next output frame with n values.
    int* nextOutput(unsigned int n);
    void resizeFrameCache(unsigned int n);
    void emptyCache();
    /// The index of the frame to compute.
    int wantedFrameX() const { return currentFrameX_ == FrameIndexNULL ? 0 : currentFrameX_ + 1; }
    /// Lets a source compute its frames up to an index. False when it can't.
    static bool pull(Feature* source, int frameX);
    /// The frame of a source. Holds no count: the source's cache does.
    static const FeatureFrame& frameOf(Feature* source, int frameX) {
        const int slot = source->slotOf(frameX);
        return slot < 0 ? *source->getCachedFrame(frameX) : *source->cacheFrames_[slot];
    }
    /// Reads a source, which must not be null.
    static Ref<Feature> readSource(ObjectInputStream* in);

    // Values as real numbers and back.
    static float toReal(int value) { return static_cast<float>(value) * (1.0f / 65536.0f); }
    static int toValue(float x) { return saturate<int>(x * 65536.0f); }

    String name_;
    int currentFrameX_ = FrameIndexNULL;

private:
    struct CacheRequest {
        const Feature* requester;  // Null for a caller outside the graph.
        unsigned int lookahead;
        unsigned int behind;  // How far back it reads, at most.
    };

    /// Where a frame is kept; -1 when it isn't.
    int slotOf(int frameX) const;

    Array<Ref<FeatureFrame>> cacheFrames_;
    Array<int> cacheFrameX_;
    int cacheSlot_ = FrameIndexNULL;
    Array<CacheRequest> cacheRequests_;
};

/// What stages that read one other stage have in common.
class SingleSourceFeature : public Feature {
public:
    Array<Ref<Feature>> getSourceFeatures() const override { return {source_}; }
    float getFramesPerSecond() const override { return source_->getFramesPerSecond(); }

protected:
    explicit SingleSourceFeature(Feature* source) : source_(source) {}

    /// The source's frame for the next output frame; null when there is none now.
    const FeatureFrame* nextSourceFrame() {
        const int want = wantedFrameX();
        return pull(source_.get(), want) ? &frameOf(source_.get(), want) : nullptr;
    }
    /// The newest frame that can be computed when this many more of the source are needed.
    int getLastAvailableFrameX_(bool& ended, int framesAhead);

    const Ref<Feature> source_;
};

}  // namespace QEL
