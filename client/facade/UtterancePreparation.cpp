#include "client/facade/UtterancePreparation.h"

#include "base/Exception.h"
#include "client/facade/HostText.h"

namespace ORV {

using namespace QEL;

void UtterancePreparation::prepare() {
    grammars_.runPostponed();
    // The profile first: it brings settings of its own, over which those of the host win.
    speakerChanges_.prepareUtterance();
    applySettings();
    state_.profiles.startLearning(speakerChanges_.getTarget());
    grammars_.prepare();
}

void UtterancePreparation::applySettings() const {
    IRecognizer& recognizer = *state_.engine.recognizer;
    const RecognitionSettings s = state_.settings.copy();
    recognizer.setSpeedVsAccuracy(s.speedVsAccuracy);
    recognizer.setCompleteTimeout(s.completeTimeout);
    recognizer.setWildcardModelPenalty(
        ModelScore::fromRaw(saturate<int>(s.wildcardModelPenalty * 256.0f)));
    try {
        recognizer.setAdaptConfidence(s.adaptationConfidenceLevel);
    } catch (const Exception& e) {
        state_.log.report("WARNING: can't set adapt confidence [", e.message(), "]");
    }
}

void UtterancePreparation::prepareAhead() {
    savePostponed();
    const auto attempt = [this](auto step) {
        const std::lock_guard api(state_.apiMutex);
        if (!state_.engine.recognizer || state_.queue.isLinked() || state_.queue.isEnding()) return;
        // Not when words of the speaker wait: they would come too late for the grammars.
        if (!speakerChanges_.isWaiting() && !grammars_.isWaitingForFiles()) step();
    };
    attempt([this] { grammars_.runPostponed(); });
    // A step of its own, so that the host may have its turn in between.
    attempt([this] { grammars_.prepare(); });
}

void UtterancePreparation::savePostponed() noexcept {
    try {
        const std::lock_guard api(state_.apiMutex);
        speakerChanges_.runPostponed();
    } catch (...) {
        state_.log.reportFailure();
    }
}

DatSettings UtterancePreparation::describeSettings() {
    const RecognitionSettings s = state_.settings.copy();
    DatSettings d;
    d.recognizerFileName = toHost(state_.engine.fileName);
    d.speakerRecognizerFileName = toHost(state_.voices.getFileName());
    d.grammarFileNames = state_.grammarNames;
    d.speedVsAccuracy = s.speedVsAccuracy;
    d.confidenceLevel = s.confidenceLevel;
    d.completeTimeout = s.completeTimeout;
    d.wildcardModelPenalty = s.wildcardModelPenalty;
    d.mode = s.mode;
    d.learning = state_.profiles.getLearning();
    d.profileId = toHost(state_.profiles.getRequestedProfileId());
    d.maxDecodingTime = s.maxDecodingTime;
    d.maxResponseTime = s.maxResponseTime;
    d.maxDecodingRate = s.maxDecodingRate;
    d.targetResponseTime = s.targetResponseTime;
    d.targetDecodingRate = s.targetDecodingRate;
    d.segmenterType = devices_.getSegmenterType();
    d.segmenterProperties = devices_.getSegmenterProperties();
    return d;
}

SessionSettings UtterancePreparation::describeSession() {
    if (devices_.getSamplesPerSec() == 0) devices_.setSamplesPerSec(16000);
    const RecognitionSettings s = state_.settings.copy();
    return {devices_.getSamplesPerSec(),
            s.mode,
            s.confidenceLevel,
            s.speedVsAccuracy,
            s.completeTimeout,
            state_.words.getKeepAttribute(),
            toHost(state_.profiles.getRequestedProfileId()),
            toHost(speakerChanges_.getKnownWords())};
}

}  // namespace ORV
