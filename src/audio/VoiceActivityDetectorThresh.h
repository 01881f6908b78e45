#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>

#include "audio/VoiceActivityDetectorFramework.h"

namespace QEL {

/// Takes loud chunks for speech, together with some time before and after. Bridges short pauses.
class AdcSegmenterThresh : public VoiceActivityDetectorSPI {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/AdcSegmenterThresh", VoiceActivityDetectorSPI)

public:
    /// Times are in milliseconds: how much is kept before speech (`attackT`) and after it
    /// (`delayT`), which pauses are bridged (`timeoutT`), and the length of a chunk.
    AdcSegmenterThresh(float sensitivity, float threshold, int attackT, int delayT, int timeoutT,
                       int chunkT);
    static Ref<AdcSegmenterThresh> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<AdcSegmenterThresh>(); }

    void setSensitivity(float value) override;
    float getSensitivity() const override { return sensitivity_; }
    float getThresholdForSensitivity(float value) const override;
    void setTimeout(int ms) override { timeout_ = chunksOf(ms); }
    int getTimeout() const override { return msOf(timeout_); }
    void beginSegmentation(VoiceActivityDetectorContext& context) override;
    void continueSegmentation(VoiceActivityDetectorContext& context) override;
    String toString() const override;
    void write(ObjectOutputStream* out) const override;

private:
    int chunksOf(int ms) const {
        return static_cast<int>((std::int64_t{ms} + chunkMs_ - 1) / chunkMs_);
    }
    /// Limited, since a long time rounded up to whole chunks may exceed the highest number.
    int msOf(int chunks) const {
        return static_cast<int>(std::min<std::int64_t>(std::int64_t{chunks} * chunkMs_, INT_MAX));
    }

    float sensitivity_;
    float effectiveThreshold_ = 0;
    float baseThreshold_;
    int chunkMs_;
    // Settings, as numbers of chunks.
    int attack_ = 0;
    int timeout_ = 0;
    int delay_ = 0;
    unsigned int quietCount_ = 0;  ///< How many chunks have passed since the last loud one.
    std::int64_t keptCount_ = 0;   ///< How much of the history is kept while nobody speaks.
    unsigned int chunkSize_ = 0;   ///< The samples of a chunk.
};

class VoiceActivityDetectorThresh : public VoiceActivityDetectorFramework {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/VoiceActivityDetectorThresh",
               VoiceActivityDetectorFramework)

public:
    using VoiceActivityDetectorFramework::VoiceActivityDetectorFramework;
    VoiceActivityDetectorThresh(float sensitivity, float threshold, int attackT, int delayT,
                                int timeoutT, int chunkT)
        : VoiceActivityDetectorFramework(
              new AdcSegmenterThresh(sensitivity, threshold, attackT, delayT, timeoutT, chunkT)) {}
    static Ref<VoiceActivityDetectorThresh> readAndConstruct(ObjectInputStream* in) {
        const auto framework = VoiceActivityDetectorFramework::readAndConstruct(in);
        return new VoiceActivityDetectorThresh(framework->getSpi().get());
    }
    static void registerClassForDeserialization() { registerReader<VoiceActivityDetectorThresh>(); }
};

class VoiceActivityDetectorThreshFactory {
public:
    static Ref<VoiceActivityDetectorThresh> construct(float sensitivity, float threshold,
                                                      int attackT, int delayT, int timeoutT,
                                                      int chunkT) {
        return new VoiceActivityDetectorThresh(sensitivity, threshold, attackT, delayT, timeoutT,
                                               chunkT);
    }
};

}  // namespace QEL
