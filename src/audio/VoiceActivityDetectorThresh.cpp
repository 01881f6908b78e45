#include "audio/VoiceActivityDetectorThresh.h"

#include <algorithm>
#include <cstdint>

#include "audio/AdcUtil.h"
#include "base/Exception.h"
#include "base/ObjectOutputStream.h"
#include "base/StringBuffer.h"

namespace QEL {

AdcSegmenterThresh::AdcSegmenterThresh(float sensitivity, float threshold, int attackT, int delayT,
                                       int timeoutT, int chunkT)
    : sensitivity_(sensitivity), baseThreshold_(threshold), chunkMs_(chunkT) {
    if (chunkT < 1) QEL_THROW(IllegalArgumentException, "Illegal chunk duration");
    if (!(threshold >= 0 && threshold <= 1)) {
        QEL_THROW(IllegalArgumentException, "Illegal value for speech power threshold");
    }
    attack_ = chunksOf(attackT);
    delay_ = chunksOf(delayT);
    timeout_ = chunksOf(timeoutT);
    setSensitivity(sensitivity);
}

// sensitivity, threshold, chunk duration, attack, timeout and delay in chunks
void AdcSegmenterThresh::write(ObjectOutputStream* out) const {
    out->write(sensitivity_);
    out->write(baseThreshold_);
    out->write(chunkMs_);
    out->write(attack_);
    out->write(timeout_);
    out->write(delay_);
}

Ref<AdcSegmenterThresh> AdcSegmenterThresh::readAndConstruct(ObjectInputStream* in) {
    const float sensitivity = in->readFloat();
    const float threshold = in->readFloat();
    const int chunkMs = in->readInt();
    const Ref<AdcSegmenterThresh> segmenter =
        new AdcSegmenterThresh(sensitivity, threshold, 0, 0, 0, chunkMs);
    segmenter->attack_ = in->readInt();
    segmenter->timeout_ = in->readInt();
    segmenter->delay_ = in->readInt();
    for (const int chunks : {segmenter->attack_, segmenter->timeout_, segmenter->delay_}) {
        if (chunks < segmenter->chunksOf(INT_MIN) || chunks > segmenter->chunksOf(INT_MAX)) {
            QEL_THROW(IOException, "AdcSegmenterThresh: impossible duration");
        }
    }
    return segmenter;
}

String AdcSegmenterThresh::toString() const {
    StringBuffer text;
    text->append_(
        "<AdcSegmenterThresh sensitivity=\"%f\" threshold=\"%f\" attackT=\"%d\" "
        "delayT=\"%d\" timeoutT=\"%d\" chunkT=\"%d\"/>",
        static_cast<double>(sensitivity_), static_cast<double>(baseThreshold_), msOf(attack_),
        msOf(delay_), msOf(timeout_), chunkMs_);
    return text;
}

void AdcSegmenterThresh::setSensitivity(float value) {
    sensitivity_ = value;
    effectiveThreshold_ = getThresholdForSensitivity(value);
}

float AdcSegmenterThresh::getThresholdForSensitivity(float value) const {
    const double base = static_cast<double>(baseThreshold_);
    const double range = value >= 0.5f ? base - 0.06 : 0.9 - base;
    const double t = base + 2 * range * (0.5 - static_cast<double>(value));
    // The curve is steeper for high thresholds: 0.25 stands for a power of 0.03, 0.75 for 0.3, and
    // 1 for 1.
    if (t <= 0.25) return static_cast<float>(0.12 * t);
    if (t <= 0.75) return static_cast<float>(0.03 + static_cast<double>(0.54f) * (t - 0.25));
    return static_cast<float>(0.3 + static_cast<double>(2.8f) * (t - 0.75));
}

void AdcSegmenterThresh::beginSegmentation(VoiceActivityDetectorContext& context) {
    chunkSize_ = static_cast<unsigned>(static_cast<std::uint64_t>(chunkMs_) *
                                       context.getSampleRate() / 1000);
    if (chunkSize_ == 0) {
        QEL_THROW(IllegalArgumentException, "Chunks without samples at this sampling rate");
    }
    quietCount_ = static_cast<unsigned>(std::max({timeout_, delay_, 0})) + 1;
    keptCount_ = std::max<std::int64_t>(std::int64_t{timeout_} - delay_, attack_);
}

void AdcSegmenterThresh::continueSegmentation(VoiceActivityDetectorContext& context) {
    context.readChunk(chunkSize_);
    if (context.getChunkSize() == 0) return;
    const float power = AdcUtil::getPower(context.getChunkBegin(), context.getChunkSize());
    const float threshold = effectiveThreshold_;
    const auto start = static_cast<std::int64_t>(context.getChunkStartTime());
    const auto end = static_cast<std::int64_t>(context.getChunkEndTime());
    context.sendAudioLevel(threshold > 0 ? power * threshold / threshold : threshold,
                           static_cast<int>(start));

    const bool isLoud = power > threshold;
    if (!isLoud && static_cast<int>(quietCount_) >= delay_) {
        const std::int64_t first = end - keptCount_ * chunkSize_;
        if (first > 0) {
            context.discardSamplesBefore(static_cast<std::uint64_t>(std::min(first, end)));
        }
        if (quietCount_ < INT_MAX) ++quietCount_;
        return;
    }
    // How far back the speech begins: it includes the pause, or else the time before a new segment.
    std::int64_t back = 0;
    if (isLoud && quietCount_ > 0) {
        back = static_cast<int>(quietCount_) > timeout_ ? attack_ : quietCount_;
    }
    const std::int64_t first = std::clamp(
        start - back * chunkSize_, static_cast<std::int64_t>(context.getHistoryStartTime()), end);
    context.emitSamples(static_cast<std::uint64_t>(first), static_cast<std::uint64_t>(end));
    quietCount_ = isLoud ? 0 : quietCount_ + 1;
}

}  // namespace QEL
