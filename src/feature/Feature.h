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

/// Stands for no frame.
inline constexpr int FrameIndexNULL = INT_MIN + 1;

/// A stored size above this means that the file is damaged.
inline constexpr int kMaxFeatureSize = 1 << 20;

/// A stage of feature extraction: computes numbered frames on demand from those of its sources and
/// keeps the latest ones. One thread uses a graph of stages at a time.
class Feature : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/Feature", RefObject)

public:
    Feature();

    /// Computes the next frame. False when the input can't supply it now.
    virtual bool nextFrame() = 0;
    /// The number of the newest frame that could be computed now. `ended` is set when no more input
    /// will come.
    virtual int getLastAvailableFrameX(bool& ended);
    virtual unsigned int getDimN() const = 0;
    virtual Array<Ref<Feature>> getSourceFeatures() const = 0;
    /// Stores in the profile what the stage has learnt of the speaker. A stage that has heard
    /// nothing leaves the profile as it is.
    virtual void updateFeatureProfile(Properties*) {}
    virtual void setFeatureProfile(Properties*) {}
    virtual void getFeatureProperties(Properties*) {}
    /// A frame that was computed before. Throws when it isn't computed yet, or isn't kept any more.
    virtual Ref<FeatureFrame> getCachedFrame(int frameX);
    virtual float getFramesPerSecond() const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
    /// How many frames of a source are read for one frame.
    virtual unsigned int getReqCacheN() const { return 1; }
    /// How far ahead of its own frame the stage reads.
    virtual unsigned int getLookaheadN() const { return 0; }
    virtual void setRandomSeed(double) {}
    /// Prepares the stage for a new stream. Returns whether it takes its input directly from the
    /// stream.
    virtual bool resetFeature(IAudioStream* stream, bool flag);
    virtual unsigned int getSupportedFrameRateFeature(const IAudioStream*) { return 0; }

    // These concern all stages of the graph below this one.

    /// Begins a new stream; null detaches the graph. Throws when no stage can process it.
    void reset(IAudioStream* stream, bool flag);
    /// The sample rate that the graph would accept for the stream, or 0.
    unsigned int getSupportedFrameRate(const IAudioStream* stream);
    void setProfile(Properties* profile);
    void updateProfile(Properties* profile);
    void getProperties(Properties* properties);
    void resetRandomSeed(double seed);

    /// Has this stage keep at least the latest n frames.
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
    /// Begins the next frame, which has n values. Returns where to write them.
    int* nextOutput(unsigned int n);
    void resizeFrameCache(unsigned int n);
    void emptyCache();
    /// The number of the frame to compute next.
    int wantedFrameX() const { return currentFrameX_ == FrameIndexNULL ? 0 : currentFrameX_ + 1; }
    /// Has a source compute its frames up to this one. False when it can't.
    static bool pull(Feature* source, int frameX);
    /// A frame of a source. Holds no reference: the source keeps the frame.
    static const FeatureFrame& frameOf(Feature* source, int frameX) {
        const int slot = source->slotOf(frameX);
        return slot < 0 ? *source->getCachedFrame(frameX) : *source->cacheFrames_[slot];
    }
    /// Reads a source, which must not be null.
    static Ref<Feature> readSource(ObjectInputStream* in);

    // Convert values in 16.16 format to real numbers and back.
    static float toReal(int value) { return static_cast<float>(value) * (1.0f / 65536.0f); }
    static int toValue(float x) { return saturate<int>(x * 65536.0f); }

    String name_;
    int currentFrameX_ = FrameIndexNULL;

private:
    struct CacheRequest {
        const Feature* requester;  // Null for a caller outside the graph.
        unsigned int lookahead;
        unsigned int behind;  // How many frames back it reads at most.
    };

    /// Where a frame is kept; -1 when it isn't.
    int slotOf(int frameX) const;

    Array<Ref<FeatureFrame>> cacheFrames_;
    Array<int> cacheFrameX_;
    int cacheSlot_ = FrameIndexNULL;
    Array<CacheRequest> cacheRequests_;
};

/// The common part of all stages that read a single other stage.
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
    /// The number of the newest frame that can be computed when it takes so many more frames of the
    /// source.
    int getLastAvailableFrameX_(bool& ended, int framesAhead);

    const Ref<Feature> source_;
};

}  // namespace QEL
