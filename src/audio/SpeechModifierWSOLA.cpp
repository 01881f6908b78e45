/*
 * Changes the tempo without touching the pitch, by cross-fading half windows taken from suitable
 * places in the source. After `reset`, each `process` call fills the input, picks the place where
 * the next frame starts, writes half a window of output and drops the input before that place. The
 * output always advances by half a window, so the tempo depends on how far the input moves.
 * Between frames, the input starts at the last frame, and its second half is already faded out and
 * waiting for the next one.
 */
#include "audio/SpeechModifierWSOLA.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/Exception.h"

namespace QEL {

namespace {

/// Adds up eight sums side by side. That is quick, and gives the same result on every processor.
float dotProduct(const float* a, const float* b, int n) {
    float sums[8] = {};
    int i = 0;
    for (; i + 8 <= n; i += 8) {
        for (int k = 0; k < 8; ++k) sums[k] += a[i + k] * b[i + k];
    }
    // The remaining values, at most seven, go to the first sums. For n = 19, two rounds of eight
    // are followed by three single products.
    for (int k = 0; i < n; ++i, ++k) sums[k] += a[i] * b[i];
    return ((sums[0] + sums[1]) + (sums[2] + sums[3])) +
           ((sums[4] + sums[5]) + (sums[6] + sums[7]));
}

short weighted(short sample, float weight) { return static_cast<short>(sample * weight); }

}  // namespace

SpeechModifierWSOLA::SpeechModifierWSOLA(int windowSize) : half_(windowSize / 2) {
    if (windowSize < 2 || !std::has_single_bit(static_cast<unsigned>(windowSize))) {
        QEL_THROW(IllegalArgumentException, "window size needs to be power of 2");
    }
    for (int i = 0; i < windowSize; ++i) {
        // Rises from 0 to 1 and falls again. The falling half and the rising half add up to about
        // 1, so a cross-fade keeps the level.
        window_.push_back(
            static_cast<float>((1 - std::cos(6.28318530718 * i / (windowSize - 1))) * 0.5));
    }
    overlap_.resize(static_cast<std::size_t>(half_));
    // The most that `process` ever asks for, so the input isn't reallocated while running. A
    // window of 512 gives 769 + 50 * 256 = 13569 samples.
    input_.reserve(static_cast<std::size_t>(windowSize + 1 + half_) +
                   static_cast<std::size_t>(maxSpeed_) * overlap_.size());
}

Ref<ISampleStream> SpeechModifierWSOLA::reset(ISampleStream* source) {
    source_ = source;
    frameRate_ = source->getFrameRate();
    output_ = new SampleStreamBuffer(frameRate_, source->getStartTime());
    inputPosition_ = outputPosition_ = 0;
    speedRatio_ = 1;
    times_.clear();
    input_.clear();
    isStarted_ = false;
    return output_;
}

long long SpeechModifierWSOLA::outputTime2inputTime(long long outputMs) const {
    if (outputMs == 0) return 0;
    if (times_.empty()) return -1;
    // Output times never decrease, so a binary search works. It finds the first frame that ends at
    // or after the given time: with the pairs (20, 10) and (40, 20), an output time of 15 gives
    // 40. Times past the last frame give the input time of that frame.
    const auto at =
        std::lower_bound(times_.begin(), times_.end(), outputMs,
                         [](const auto& entry, long long ms) { return entry.second < ms; });
    return at == times_.end() ? times_.back().first : at->first;
}

/// Reads from the source until there are n samples, or until it ends.
void SpeechModifierWSOLA::fillInput(int n) {
    const std::size_t old = input_.size();
    if (old >= static_cast<std::size_t>(n)) return;
    input_.resize(static_cast<std::size_t>(n));
    const unsigned int got =
        source_->read(input_.data() + old, static_cast<unsigned>(input_.size() - old));
    // Cuts off what the source didn't deliver, so that the size tells how much is really there.
    input_.resize(old + got);
}

bool SpeechModifierWSOLA::process(float speed) {
    if (inputPosition_ < 0) {
        QEL_THROW(IllegalArgumentException, "SpeechModifierWSOLA needs to be reset first");
    }
    if (!(static_cast<double>(speed) >= 0.1)) {
        QEL_THROW(IllegalArgumentException, "Speed value is too small");
    }
    if (speed > maxSpeed_) QEL_THROW(IllegalArgumentException, "Speed value is too big");

    if (!isStarted_) {
        // There is no earlier frame to fade out yet, so the first half window of the source stands
        // in for it. A shorter source is padded with zeros.
        fillInput(half_);
        input_.resize(overlap_.size());
        for (std::size_t i = 0; i < overlap_.size(); ++i) {
            overlap_[i] = weighted(input_[i], window_[overlap_.size() + i]);
        }
        isStarted_ = true;
    }
    const float half = static_cast<float>(half_);
    // More than `processFrame` needs at least, to leave the search room behind the shift. For
    // speed 2 and a half window of 256 this is 1281 samples, against 1024 needed.
    fillInput(static_cast<int>(3 * half + 1 + std::max(speed, 1.0f) * half));
    return processFrame(speed);
}

/// Finds the place near the shift where the source is most like what follows the last frame.
int SpeechModifierWSOLA::findSimilar(int shift, float speed) const {
    const int inputN = static_cast<int>(input_.size());
    const int natural = half_;  // From here, the source goes on as it is.
    const int range = static_cast<int>(frameRate_ / 200);
    const int margin = static_cast<int>(frameRate_ / 1000);
    // Searches 5 ms to both sides, but starts no earlier than 1 ms into the input.
    const int first = shift + std::max(-range, margin - shift);
    // A whole window must still fit behind the chosen place, as `processFrame` reads that much.
    const int last = shift + std::min(range, inputN - 2 * half_ - shift);

    const int begin = std::min(first, shift);
    const std::vector<float> wanted(input_.begin() + natural, input_.begin() + natural + half_);
    const std::vector<float> samples(input_.begin() + begin,
                                     input_.begin() + std::max(last, shift) + half_);
    int best = shift;
    float bestScore = -1e8f;
    for (int c = first; c <= last; ++c) {
        // Close to the natural continuation the source resembles itself almost perfectly. Such
        // places would win and pull the tempo back to normal.
        if (c > natural - margin && c < natural + margin) continue;
        const float score = dotProduct(wanted.data(), samples.data() + c - begin, half_);
        if (score > bestScore) {
            bestScore = score;
            best = c;
        }
    }
    if (speed < 3) {
        const float* const found = samples.data() + best - begin;
        const float scale = std::sqrt(dotProduct(wanted.data(), wanted.data(), half_) *
                                      dotProduct(found, found, half_));
        // If even the best place is hardly alike, this frame goes on at the normal tempo instead
        // of making an audible break. The first test avoids dividing by zero in silence.
        if (scale > 1e-6f && dotProduct(wanted.data(), found, half_) / scale < 0.15f)
            return natural;
    }
    return best;
}

bool SpeechModifierWSOLA::processFrame(float speed) {
    int shift = static_cast<int>(speed * static_cast<float>(half_));
    // Keeps the tempo for this frame when the speed so far has gone beyond the wanted one.
    if ((speed < 1 && speed > speedRatio_) || (speed > 1 && speed < speedRatio_)) shift = half_;
    // Counts at least half a window as shift, since `findSimilar` may fall back to the natural
    // continuation.
    if (static_cast<int>(input_.size()) < 2 * half_ + std::max(shift, half_)) {
        output_->deactivate();
        return false;
    }
    const int position = shift == half_ ? half_ : findSimilar(shift, speed);

    const auto halfN = static_cast<std::size_t>(half_);
    const short* const segment = input_.data() + position;
    for (std::size_t i = 0; i < halfN; ++i) {
        overlap_[i] = static_cast<short>(overlap_[i] + weighted(segment[i], window_[i]));
    }
    output_->writeResizing(overlap_.data(), static_cast<unsigned>(half_));
    for (std::size_t i = 0; i < halfN; ++i) {
        overlap_[i] = weighted(segment[halfN + i], window_[halfN + i]);
    }
    // Only now, because `segment` points into the input. Afterwards the input starts with this
    // frame, and the part that is fading out begins at `half_`.
    input_.erase(input_.begin(), input_.begin() + position);

    inputPosition_ += position;
    outputPosition_ += half_;
    // A running average over about the last ten frames. From 1, a frame that moves by half of
    // `half_` gives 0.9 + 0.05 = 0.95.
    speedRatio_ = static_cast<float>(0.9 * static_cast<double>(speedRatio_) +
                                     0.1 * (static_cast<double>(position) / half_));
    times_.push_back({getCurrentInputTime(), getCurrentOutputTime()});
    return true;
}

}  // namespace QEL
