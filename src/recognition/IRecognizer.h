#pragma once

#include "audio/IAudioStream.h"
#include "recognition/IRecognizerContext.h"
#include "recognition/IUserProfile.h"

namespace QEL {

class IVoiceActivityDetector;

/// Recognises speech for its contexts, which give the results.
class IRecognizer : public IInstallable {
    QEL_OBJECT("com/trevix/recognition/IRecognizer", IInstallable)

public:
    enum State { IDLE = 1, PROCESSING = 2, DETACHED = 3 };

    virtual State getState() const = 0;
    virtual void removeContext(const IRecognizerContext* context) = 0;
    virtual Array<Ref<IRecognizerContext>> getContexts() const = 0;
    virtual int getSupportedFrameRate(const IAudioStream* stream) = 0;
    virtual void setAudioSource(IAudioStream* stream) = 0;
    /// How many milliseconds of audio can be decoded now.
    virtual int getAvailable() const = 0;
    virtual bool isFinished() const = 0;
    /// Decodes this many milliseconds of audio, or all that is there if `ms` is negative. Returns
    /// the contexts that have new results, the best first.
    virtual Array<Ref<IRecognizerContext>> decode(int ms, bool finishNow) = 0;
    virtual long long getProcessedAudioTime() const = 0;
    virtual void releaseResultInfo() = 0;
    virtual void resetState() = 0;
    virtual Ref<IVoiceActivityDetector> getVoiceActivityDetector() const = 0;
    /// Sets a value from 0 (fastest) to 1 (most accurate).
    virtual void setSpeedVsAccuracy(float value) = 0;
    virtual float getSpeedVsAccuracy() const = 0;
    /// Sets how many milliseconds of silence end a result.
    virtual void setCompleteTimeout(int ms) = 0;
    virtual int getCompleteTimeout() const = 0;

    // Adaptation to a speaker's voice
    virtual void enableAdaptation() = 0;
    virtual void disableAdaptation() = 0;
    virtual bool performAdaptation() = 0;
    virtual void finalizeAdaptation() = 0;
    virtual long long getAccumulatedAdaptationT() = 0;
    virtual int getAdaptationProgress() = 0;
    virtual void setAdaptConfidence(float value) = 0;
    virtual float getAdaptConfidence() = 0;
    virtual void revertUserProfile() = 0;
    virtual void setUserProfile(const IUserProfile* profile) = 0;
    virtual Ref<IUserProfile> getUserProfile() = 0;

    virtual void setWildcardModelPenalty(ModelScore penalty) = 0;
    virtual ModelScore getWildcardModelPenalty() const = 0;
    virtual void resetFeatureProperties() = 0;
    virtual unsigned long long getProcessingCyclesSpent() const = 0;
    /// Call it when the last utterance was refused: the front end then forgets what it learnt from
    /// it, and trusts less in what it has learnt before.
    virtual void forgetUtterance() {}
    /// Whether the profile's data about a voice fit this recognizer. This is also true when there
    /// are none.
    virtual bool canUseVoice(const IUserProfile* /*profile*/) { return true; }
};

}  // namespace QEL
