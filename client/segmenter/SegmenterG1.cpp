#include "client/segmenter/SegmenterG1.h"

#include <cstdint>

#include "audio/G711.h"
#include "client/vevezuroz.h"

namespace ORV {

namespace {

constexpr int kMaxBufferBlocks = 7500;  // Ten minutes.

int add(int threshold, int noise) {
    return static_cast<int>(std::min<std::int64_t>(std::int64_t{threshold} + noise, 0x7FFFFFFF));
}

}  // namespace

SegmenterG1::SegmenterG1(int samplesPerSec, int dataType, Logger*)
    : SegmenterBase(samplesPerSec, dataType) {
    prepareRestBuffer_();
    publishLevels();
}

void SegmenterG1::setSamplesPerSec(int samplesPerSec) {
    const MutexLock lock(mutex_);
    if (samplesPerSec == samplesPerSec_) return;
    samplesPerSec_ = samplesPerSec;
    prepareRestBuffer_();
}

void SegmenterG1::setDataType(int dataType) {
    const MutexLock lock(mutex_);
    if (dataType == dataType_) return;
    dataType_ = dataType;
    prepareRestBuffer_();
}

void SegmenterG1::setPrePostMinTime(int preTimeMs, int, int postTimeMs, int, int minTimeMs) {
    const MutexLock lock(mutex_);
    preBlocks_ = preTimeMs / kBlockMs;
    postBlocks_ = postTimeMs / kBlockMs;
    minBlocks_ = minTimeMs / kBlockMs;
    prepareBuffer_();
}

void SegmenterG1::setMaxTime(int ms) {
    const MutexLock lock(mutex_);
    maxBlocks_ = ms / kBlockMs;
}

void SegmenterG1::setThreshold(int threshold) {
    const MutexLock lock(mutex_);
    threshold_ = std::max(threshold, 0);
    publishLevels();
}

void SegmenterG1::setAttackThreshold(int threshold) {
    const MutexLock lock(mutex_);
    attackThreshold_ = std::max(threshold, 0);
    publishLevels();
}

void SegmenterG1::setOutThreshold(int threshold) {
    const MutexLock lock(mutex_);
    outThreshold_ = std::max(threshold, 0);
    publishLevels();
}

void SegmenterG1::prepareBuffer_() {
    const int length = std::max({minBlocks_ + preBlocks_, postBlocks_, 0}) + 2;
    ring_.resize(unitCount_ * 2, std::min(length, kMaxBufferBlocks));
}

void SegmenterG1::prepareRestBuffer_() {
    unitCount_ = static_cast<int>(std::int64_t{std::max<int>(samplesPerSec_, 0)} * kBlockMs / 1000);
    if (dataType_ == ORV_DATA_MU_LAW || dataType_ == ORV_DATA_A_LAW) unitCount_ /= 2;
    cutter_.resize(unitCount_ * 2);
    prepareBuffer_();
}

void SegmenterG1::clearVolumeHistoryBuffer_() { std::fill(volumes_.begin(), volumes_.end(), 0); }

void SegmenterG1::publishLevels() {
    SegmenterLevels levels;
    levels.volume = volume_;
    levels.threshold = add(threshold_, noiseLevel_);
    levels.attackThreshold = add(attackThreshold_, noiseLevel_);
    levels.outThreshold = add(outThreshold_, noiseLevel_);
    levels_.set(levels);
}

void SegmenterG1::resume() {
    const MutexLock lock(mutex_);
    if (active_) return;
    ring_.clear();
    cutter_.clear();
    clearVolumeHistoryBuffer_();
    blockCount_ = provided_ = lastEnd_ = 0;
    volume_ = 0;
    inSpeech_ = false;
    loudRun_ = quietRun_ = 0;
    active_ = true;
    publishLevels();
}

void SegmenterG1::suspend() {
    const MutexLock lock(mutex_);
    if (!active_) return;
    if (inSpeech_) {
        const unsigned char silence = dataType_ == ORV_DATA_MU_LAW  ? 0xFF
                                      : dataType_ == ORV_DATA_A_LAW ? 0xD5
                                                                    : 0;
        cutter_.finish(silence, [this](const unsigned char* block) { segment_(block); });
    }
    // Set this before the listener is told of the end, since it may call `suspend` again.
    if (!active_.exchange(false)) return;
    if (inSpeech_) {
        inSpeech_ = false;
        fireAudioEnded_(blockCount_);
    }
    volume_ = 0;
    loudRun_ = quietRun_ = 0;
    publishLevels();
}

void SegmenterG1::addData(const char* data, int byteCount) {
    const MutexLock lock(mutex_);
    if (!active_) return;
    cutter_.add(reinterpret_cast<const unsigned char*>(data), byteCount,
                [this](const unsigned char* block) {
                    segment_(block);
                    return active_.load();
                });
}

// Analysis of a block

/// Returns a 16-bit sample, or for coded audio the greater magnitude of two samples.
int SegmenterG1::decode(const unsigned char* unit) const {
    switch (dataType_) {
        case ORV_DATA_PCM_MSB:
            return static_cast<short>(unit[0] << 8 | unit[1]);
        case ORV_DATA_MU_LAW:
            return std::max(magnitudeOf(QEL::ulaw2linear(unit[0])),
                            magnitudeOf(QEL::ulaw2linear(unit[1])));
        case ORV_DATA_A_LAW:
            return std::max(magnitudeOf(QEL::alaw2linear(unit[0])),
                            magnitudeOf(QEL::alaw2linear(unit[1])));
        default:
            return static_cast<short>(unit[0] | unit[1] << 8);
    }
}

void SegmenterG1::measure(const unsigned char* block) {
    int clipLevel = peak_ - peak_ / 32;
    if (clipLevel < threshold_) clipLevel = 32000;
    int clipRun = 0;
    int sum = 0;
    double squares = 0;
    for (int i = 0; i < unitCount_; ++i) {
        const int value = decode(block + 2 * i);
        const int magnitude = magnitudeOf(value);
        peak_ = std::max(peak_, magnitude);
        if (magnitude > clipLevel) {
            ++clipRun;
        } else {
            // Shorter runs are normal peaks, not clipping.
            if (clipRun > 4) clipCount_ += clipRun;
            clipRun = 0;
        }
        sum += value;
        const float level = static_cast<float>(value - offset_) * (1.0f / 32768);
        squares += level * level;
    }
    volume_ = volumeOf(squares / unitCount_ * 8192 + 1);
    offset_ = sum / unitCount_;
}

void SegmenterG1::segment_(const unsigned char* block) {
    ring_.store(blockCount_, block);
    measure(block);
    volumes_[static_cast<std::size_t>(blockCount_) % kHistorySize] = volume_;
    ++blockCount_;
    publishLevels();
    if (inSpeech_) {
        inSpeech();
    } else {
        inSilence();
    }
    if (active_) publishLevels();
}

void SegmenterG1::inSilence() {
    if (volume_ <= add(threshold_, noiseLevel_)) {
        loudRun_ = 0;
        updateNoiseLevel(volume_);
        return;
    }
    quietRun_ = 0;
    if (++loudRun_ <= minBlocks_) return;
    inSpeech_ = true;
    tooLong_ = false;
    clipCount_ = 0;
    fireAudioStarted_(blockCount_);
}

void SegmenterG1::inSpeech() {
    ++loudRun_;
    if (maxBlocks_ > 0 && maxBlocks_ < std::int64_t{loudRun_} + preBlocks_) tooLong_ = true;
    if (volume_ > add(threshold_, noiseLevel_)) {
        quietRun_ = 0;
        if (tooLong_) {
            // After an utterance that was too long, let the noise level rise until this audio
            // counts as quiet. Else it would never end.
            updateNoiseLevel(volume_);
        } else {
            fireAudioProvided_(blockCount_);
        }
        return;
    }
    if (++quietRun_ >= postBlocks_) {
        inSpeech_ = false;
        fireAudioEnded_(blockCount_);
        quietRun_ = loudRun_ = 0;
    } else if (quietRun_ == 1 && !tooLong_) {
        // Hold back the next quiet blocks, since they may be the end.
        fireAudioProvided_(blockCount_);
    }
}

void SegmenterG1::fireAudioStarted_(int end) {
    const int attackThreshold = add(attackThreshold_, noiseLevel_);
    int k = 0;
    while (k < preBlocks_ && volumeAt(end - 1 - k++) >= attackThreshold) {
    }
    provided_ = std::max(end - k, lastEnd_);
    reporter_.start(timeOf(provided_));
    fireAudioProvided_(end);
}

void SegmenterG1::fireAudioProvided_(int to) {
    while (reporter_.isOpen()) {
        const UnitRing::Piece piece = ring_.takePiece(provided_, to);
        if (piece.unitCount == 0) break;
        reporter_.provide(piece.data, piece.byteCount);
    }
}

void SegmenterG1::fireAudioEnded_(int end) {
    if (tooLong_) {
        lastEnd_ = provided_;
        reporter_.end(timeOf(end), UtteranceReporter::Companion::TooLong);
        return;
    }
    // Quiet blocks belong to the utterance only as long as they fade out.
    const int outThreshold = add(outThreshold_, noiseLevel_);
    int k = 0;
    while (k < quietRun_ && volumeAt(end - 1 - quietRun_ + k++) >= outThreshold) {
    }
    lastEnd_ = end - quietRun_ + k;
    fireAudioProvided_(lastEnd_);
    const bool isTooLoud =
        std::int64_t{clipCount_} * 25 > std::int64_t{unitCount_} * (loudRun_ - quietRun_);
    reporter_.end(timeOf(lastEnd_), isTooLoud ? UtteranceReporter::Companion::TooLoud
                                              : UtteranceReporter::Companion::None);
}

void SegmenterG1::updateNoiseLevel(int volume) {
    constexpr int kRate = 8, kStartUpRate = 64, kStartUpUpdates = 16;  // Rates are parts of 256.
    if (startUpCount_ < kStartUpUpdates) {
        startUpNoiseSum_ = volume + startUpNoiseSum_ * (256 - kStartUpRate) / 256;
        noiseLevel_ = startUpNoiseSum_ * kStartUpRate / 256;
        // Let the slower average begin with the same level.
        if (++startUpCount_ == kStartUpUpdates) noiseSum_ = noiseLevel_ * 256 / kRate;
        return;
    }
    noiseSum_ = volume + noiseSum_ * (256 - kRate) / 256;
    noiseLevel_ = noiseSum_ * kRate / 256;
}

}  // namespace ORV
