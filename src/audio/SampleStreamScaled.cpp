/*
 * Changes the speed or the pitch of a stream with the help of `SpeechModifierWSOLA`.
 * `SampleStreamScaled` works on demand: `read` processes frames until enough output is there, and
 * asks `getSpeed` before each one, so the speed can follow the time in the source.
 * `SampleStreamWarped` is driven by its caller instead: after `reset`, each `process` stretches a
 * frame and resamples it back to its former duration, which moves the pitch.
 */
#include "audio/SampleStreamScaled.h"

#include <algorithm>
#include <cfloat>

#include "base/Exception.h"
#include "base/FixedPointNumber.h"

namespace QEL {

SampleStreamScaled::SampleStreamScaled(ISampleStream* source, const Array<long long>& times,
                                       const Array<float>& speeds, float factor)
    : source_(source), factor_(factor) {
    if (times.size() != speeds.size()) {
        QEL_THROW(IllegalArgumentException, "Length of time-stamp and speed arrays have to match.");
    }
    modifier_ = new SpeechModifierWSOLA(512);
    const auto halfStepMs =
        static_cast<float>(modifier_->getAnalysisShift() * 1000.0 / source->getFrameRate());
    for (int i = 0; i < times.size(); ++i) {
        times_.pushBack(times[i]);
        speeds_.pushBack(speeds[i]);
        if (i + 1 == times.size() || !(speeds[i] > 3)) continue;
        // Comes down from a high speed in steps, each to half the speed before.
        for (float s = std::min(speeds[i], FLT_MAX) * 0.5f; s > 0 && speeds[i + 1] < s; s *= 0.5f) {
            const auto time =
                saturate<long long>(static_cast<float>(times[i + 1]) - s * 2 * halfStepMs);
            if (time <= times[i]) continue;
            times_.pushBack(time);
            speeds_.pushBack(s);
        }
    }
    output_ = modifier_->reset(source);
}

Ref<SampleStreamScaled> SampleStreamScaled::construct(ISampleStream* source,
                                                      const Array<long long>& times,
                                                      const Array<float>& speeds, float factor) {
    return new SampleStreamScaled(source, times, speeds, factor);
}

void SampleStreamScaled::close() {
    isClosed_ = true;
    source_->close();
    output_->close();
}

unsigned int SampleStreamScaled::read(short* buffer, unsigned int n) {
    if (isClosed_) return 0;
    while (output_->available() < n && output_->isActive()) modifier_->process(getSpeed());
    return output_->read(buffer, n);
}

float SampleStreamScaled::getSpeed() {
    if (times_.empty()) return 1;
    while (current_ + 1 < times_.size() && times_[current_ + 1] < getCurrentTime()) ++current_;
    // `current_` never goes back, and the first speed also holds before its time. The result is
    // kept between 0.3 and the maximum of the modifier; NaN becomes 0.3.
    const float speed = speeds_[current_] * factor_;
    return speed >= 0.3f ? std::min(speed, modifier_->getMaxSpeed()) : 0.3f;
}

void SampleStreamScaled::skipToTime(long long inputMs) {
    if (isClosed_) return;
    while (getCurrentTime() < inputMs && modifier_->process(getSpeed())) {
        output_->skipFrames(output_->available());
    }
    // Also drops output that was waiting when no frame had to be processed. A time in the past
    // doesn't rewind.
    output_->skipFrames(output_->available());
}

Ref<ISampleStream> SampleStreamWarped::reset(ISampleStream* source) {
    modified_ = modifier_->reset(source);
    output_ = new SampleStreamBuffer(source->getFrameRate(), source->getStartTime());
    isActive_ = true;
    return output_;
}

bool SampleStreamWarped::process(float factor) {
    if (!(static_cast<double>(factor) >= 0.3 && factor <= 3)) {
        QEL_THROW(IllegalArgumentException, "Illegal warping factor");
    }
    if (!isActive_) throwException("Currently inactive");
    const long long before = modifier_->getCurrentOutputTime();
    // Factor 2 runs at speed 0.5, which makes the frame twice as long; reading it at double pace
    // below restores the duration.
    if (!modifier_->process(1 / factor)) {
        output_->deactivate();
        isActive_ = false;
        return false;
    }
    const long long duration = modifier_->getCurrentOutputTime() - before;
    // Samples beyond this count stay in `modified_` for the next frame.
    const auto count = static_cast<int>(
        std::min<long long>(output_->getFrameRate() * duration / 1000, modified_->available()));
    stretched_.resize(count);
    const auto got =
        static_cast<int>(modified_->read(stretched_.data(), static_cast<unsigned>(count)));

    // At 16000 Hz, a stretched frame of 64 ms has 1024 samples. Factor 2 makes 512 of them, with a
    // step of 2.
    const auto n = static_cast<int>(static_cast<float>(count) * (1 / factor));
    warped_.resize(n);
    const float step = static_cast<float>(got) / static_cast<float>(n);
    for (int i = 0; i < n; ++i) {
        const float x = step * static_cast<float>(i);
        // The last sample has no right neighbour and is interpolated with itself.
        const int left = std::min(static_cast<int>(x), got - 1);
        const int right = std::min(left + 1, got - 1);
        const float share = x - static_cast<float>(left);
        warped_[i] = static_cast<short>(stretched_[left] * (1 - share) + stretched_[right] * share);
    }
    output_->writeResizing(warped_.data(), static_cast<unsigned>(n));
    return true;
}

void SampleStreamWarped::processAll(float factor) {
    // Stops at the first false, since another call would throw until the next `reset`.
    while (process(factor)) {
    }
}

long long SampleStreamWarped::getCurrentInputTime() const {
    if (!isActive_) throwException("Currently inactive");
    return modifier_->getCurrentInputTime();
}

}  // namespace QEL
