/*
 * Decides, one frame per call, where speech starts and ends. `segment_` masks the pitch of the
 * newest frame, then smooths an older one and turns it into a start score and a lasting score.
 * These drive the state: no speech, a candidate, speech, and an ended utterance whose end can
 * still move. Frames, scores and energies are kept in rings that are indexed by position modulo
 * their size. Calls must follow the order of the frames, since each decision advances
 * `decidedCount_` by one and the state's times are values of that count.
 */
#include <cmath>
#include <cstdint>

#include "client/segmenter/SegmenterG3.h"

namespace ORV {

namespace {

/// Marks a frame without pitch.
constexpr short kNoPitch = 32767;

/// The result is limited, since it can be scaled again and again.
int scaled(int level, int factor, int one) {
    // The product is formed in 64 bits, so it can't overflow before the limit applies.
    return static_cast<int>(std::min<std::int64_t>(std::int64_t{level} * factor / one, 0x7FFFFFFF));
}

}  // namespace

void SegmenterG3::resetDetection_() {
    for (FourStateSegmenterG3& unit : units_) unit.resetDetection_();
}

// Undoes what `inSpeech` has changed for a long utterance, so the next one begins with the
// configured limits. It also replaces an end time set for a single unit.
void SegmenterG3::resetParam() {
    decayRestartScore_ = settings_.decayRestartScoreThreshold;
    decayOutScore_ = settings_.decayOutScoreThreshold;
    for (FourStateSegmenterG3& unit : units_) unit.speechEndMinTime = settings_.postTime;
}

/// Makes it easier to end a long utterance.
void SegmenterG3::increaseOutThreshold() {
    // With `decayFactor100` at 50, a restart score of 300 becomes 450, then 675, then 1000, where
    // the cap holds it.
    const float factor = 1 + static_cast<float>(settings_.decayFactor100) / 100;
    const auto raised = [factor](int score, int min) {
        return std::clamp(QEL::saturate<int>(static_cast<float>(score) * factor), min, 1000);
    };
    decayRestartScore_ = raised(decayRestartScore_, 1);
    decayOutScore_ = raised(decayOutScore_, 0);
}

/// The mean of a value over `width` frames around `center`.
template <class F>
int SegmenterG3::windowMean(int center, int width, F value) {
    width = std::max(width, 1);
    // An even width takes one more frame after the centre than before it: width 4 around frame 10
    // covers 9 to 12. The cut window must still hold a frame, since its length is the divisor.
    const int first = center - (width - 1) / 2;
    const int begin = std::max(first, 0);
    const int end = std::min(first + width, producedCount_);
    std::int64_t sum = 0;
    for (int i = begin; i < end; ++i) sum += value(frameAt(i));
    return static_cast<int>(sum / (end - begin));
}

/// How much the power varies around a frame, in percent of the threshold. The frequency band that
/// varies most counts, among those in `filterBankMask`.
int SegmenterG3::powerVariation(int center) {
    const int width = std::max(settings_.smoothingTime4mv, 1);
    const int first = center - (width - 1) / 2;
    const int begin = std::max(first, 0);
    const int end = std::min(first + width, producedCount_);
    const int count = end - begin;
    int highest = 0;
    for (int k = 0; k < 4; ++k) {
        // Bit k selects `powers[k]`; the default 13 is 1 + 4 + 8, so index 1 is left out.
        if (!(settings_.filterBankMask >> k & 1)) continue;
        const auto powerAt = [&](int i) { return frameAt(i).powers[static_cast<std::size_t>(k)]; };
        int mean = 0;
        int variance = 0;
        for (int i = begin; i < end; ++i) mean += powerAt(i) / count;
        for (int i = begin; i < end; ++i) {
            variance += (powerAt(i) - mean) * (powerAt(i) - mean) / count;
        }
        const int deviation = static_cast<int>(std::sqrt(static_cast<double>(variance)));
        // A deviation of 512 at a threshold of 1023 gives 50. The added 1 prevents a division by
        // zero.
        highest = std::max(
            highest, static_cast<int>(deviation * std::int64_t{100} / (bandThreshold(k) + 1LL)));
    }
    return highest;
}

/// Returns how much the loudest channel exceeds its usual volume, in percent of its usual
/// deviation.
int SegmenterG3::spectralDeviation(const FeatureFrame& frame) {
    // At 32767 both users of this value count as switched off, so the channel histories don't
    // advance either.
    if (units_[kFbmv].threshold >= 32767 && settings_.keepRelativeDevThreshold100 >= 32767)
        return 0;
    const float scale = std::ldexp(32.0f, frame.scaleShift - 30);
    const int size = static_cast<int>(channels_.empty() ? 1 : channels_[0].volumes.size());
    int highest = 0;
    for (std::size_t c = 0; c < channels_.size(); ++c) {
        Channel& channel = channels_[c];
        const int volume = powerOf(static_cast<float>(frame.bandEnergies[c]) * scale);
        channel.volumes[channelIndex_] = volume;
        if (decidedCount_ % size == 0) {
            int sum = 0;
            for (const int v : channel.volumes) sum += v;
            channel.mean = sum / size;
        }
        const int difference = volume - channel.mean;
        const int square = static_cast<int>(std::int64_t{difference} * difference / 100);
        // Swaps the oldest square for the new one, so no loop is needed. Squares are stored
        // divided by 100, which makes the sum over 100 frames a variance.
        channel.squareSum += square - channel.squares[channelIndex_];
        channel.squares[channelIndex_] = square;
        const int deviation =
            std::min(static_cast<int>(std::sqrt(std::max(channel.squareSum, 0))), 32767);
        highest = std::max(highest, difference * 100 / (deviation + 1));
    }
    channelIndex_ = (channelIndex_ + 1) % static_cast<std::size_t>(size);
    return highest;
}

/// Makes a decision for the frame that is `analysisDelay` frames older than `newest`.
void SegmenterG3::segment_(int newest) {
    const Settings& s = settings_;
    FeatureFrame& latest = frameAt(newest);
    // The power that a frame needs for its pitch to count. The newest frame is masked before the
    // delay applies, because the windows below may already reach it.
    const std::int64_t powerLimit = std::int64_t{units_[kPower].deforceLimit} *
                                    (std::int64_t{units_[kPower].threshold} + noiseLevels_[0]) /
                                    100;
    if (latest.powers[0] < powerLimit) latest.pitchQuality = 0;
    if (latest.pitchQuality < s.acMaskThreshold) latest.pitch = kNoPitch;
    // 100 or 0, so that a mean is a percentage: 6 periodic frames of 8 give 75.
    latest.isPeriodic = latest.pitchQuality > s.qacThreshold ? 100 : 0;

    const int n = newest - analysisDelay();
    if (n < 0) return;
    FeatureFrame& frame = frameAt(n);
    int noiseAverages[4];
    for (std::size_t k = 0; k < 4; ++k) {
        const auto power = [k](const FeatureFrame& f) { return f.powers[k]; };
        frame.smoothedPowers[k] = windowMean(n, s.smoothingTime[k], power);
        // This window ends at frame n: for n = 100 and width 30 it covers 71 to 100.
        const int width = std::min(s.smoothingTime4noiseVolume, n + 1);
        noiseAverages[k] = windowMean(n - width / 2, width, power);
    }
    frame.smoothedQuality = static_cast<std::int8_t>(windowMean(
        n, s.autoCorrSmoothingTime, [](const FeatureFrame& f) { return f.pitchQuality; }));
    frame.smoothedPeriodicity =
        windowMean(n, s.qacSmoothingWidth, [](const FeatureFrame& f) { return f.isPeriodic; });

    Measures m{&frame, powerVariation(n), spectralDeviation(frame), 0, 0};
    // Must come before the scoring, since the units, the rings and the state methods use the new
    // count.
    ++decidedCount_;
    scoreUnits(m);
    const auto place = static_cast<std::size_t>(decidedCount_) % scores_.size();
    scores_[place] = m.startScore;
    energies_[place] = frame.powers[0];
    if (inSpeech_) {
        inSpeech(m);
    } else {
        notInSpeech(m);
    }
    // After this wait no new utterance can move the end. An end at 200 with `postForcedTime` 50
    // becomes final at 250, or at 310 if `wait4Decision` is 1 and `postTime` 60.
    if (hasEnded_ &&
        decidedCount_ >= std::int64_t{s.wait4Decision} * s.postTime + end_ + s.postForcedTime) {
        hasEnded_ = false;
        candidateStart_ = decidedCount_;
        endIsReady_ = true;
    }
    // Comes last, so new noise levels first affect the next frame.
    updateNoise(noiseAverages, frame);
}

void SegmenterG3::scoreUnits(Measures& m) {
    const Settings& s = settings_;
    const FeatureFrame& f = *m.frame;
    const bool isKnownSound = dictionaries_ && dictionaries_->match(f.cepstrum.data());
    const auto score = [this](Unit unit, std::int64_t value, int margin) {
        return units_[unit].processFrame_(decidedCount_, value, margin);
    };
    // Follows the loudness of the utterance: a reference of 10000 at 40 percent, without a
    // difference, gives 4000, unless the power threshold is higher.
    const int level =
        std::max(units_[kPower].threshold,
                 scaled(referenceLevel_, s.decayThreshold100, 100) - s.decayDiffThreshold);
    // Shifts the power so that it meets the unit's own threshold exactly when it reaches `level`.
    const int sn = score(kSn, std::int64_t{f.smoothedPowers[0]} - level + units_[kSn].threshold, 0);
    int power = score(kPower, f.smoothedPowers[0], noiseLevels_[0]);
    int highestBand = power;
    for (int k = 1; k < 4; ++k) {
        const auto i = static_cast<std::size_t>(k);
        const int band = score(static_cast<Unit>(kPower + k), f.smoothedPowers[i], noiseLevels_[k]);
        if (s.filterBankMask >> k & 1) highestBand = std::max(highestBand, band);
    }
    // A negative score of the full band stands, so a single strong band can't outweigh it.
    if (power >= 0) power = highestBand;
    if (isKnownSound && !inSpeech_) power = std::min(power, 0);

    const int mv = score(kMv, m.variation, 0);
    const int fbmv = score(kFbmv, m.deviation, 0);
    const int ac = score(kAc, f.smoothedQuality, 0);
    const int qac = score(kQac, f.smoothedPeriodicity, 0);
    const int liveliness = std::max(mv, fbmv) + std::max(ac, qac);
    m.startScore = power + liveliness;
    m.lastingScore = sn + liveliness;
}

/// Whether the frame sounds like a voice.
bool SegmenterG3::isVoiced(const Measures& m) const {
    // One sign is enough. Periodicity is a mean of 0s and 100s, so at the default threshold of 110
    // the other tests decide.
    const Settings& s = settings_;
    const FeatureFrame& f = *m.frame;
    return f.smoothedPeriodicity >= s.qacThreshold100 ||
           f.smoothedQuality >= s.keepSACThreshold100 ||
           f.pitchQuality >= s.keepPitchThreshold100 ||
           m.deviation >= s.keepRelativeDevThreshold100;
}

// Leaves speech but holds the end back: it becomes final when a new candidate opens or the wait in
// `segment_` is over.
void SegmenterG3::endSpeech(bool provides, int end) {
    hasEnded_ = true;
    inSpeech_ = false;
    provides_ = provides;
    end_ = end;
    resetParam();
}

/// Updates the loudest volume of the utterance, which falls with each frame.
void SegmenterG3::followLoudness(const Measures& m) {
    referenceLevel_ = std::max(m.frame->powers[0],
                               scaled(referenceLevel_, settings_.maxVolumeDecayRate10000, 10000));
}

void SegmenterG3::inSpeech(const Measures& m) {
    const Settings& s = settings_;
    const int now = decidedCount_;
    const int quality = m.frame->smoothedQuality;
    // A quality close to the best so far also counts: with a best of 80 and a decay of 20, from 60
    // up.
    if (isVoiced(m) || maxQuality_ - s.acDecayThreshold100 <= quality) lastKeep_ = now;
    followLoudness(m);
    maxQuality_ = std::max(maxQuality_, quality);
    provides_ = m.lastingScore >= decayRestartScore_;
    if (provides_) end_ = now;

    const int lateEnd = std::min(now, s.noEndWait != 0 ? end_ : end_ + s.postTime);
    // Scores between the out and the restart score don't move `end_`, and speech lasts until
    // `postTime` runs out: with `end_` 400 and `postTime` 60, until 460.
    if (m.lastingScore < decayOutScore_ || m.startScore < s.outScoreThreshold) {
        endSpeech(false, lateEnd);
    } else if (now - lastKeep_ > s.sacIntervalTimeThreshold) {
        // After so long without a voice, the tail is dropped and the last good frame is the end.
        endSpeech(false, end_);
    } else if (now >= end_ + s.postTime) {
        endSpeech(false, lateEnd);
    } else if (s.maxOutputTime > 0 && now - start_ + s.preTime > s.maxOutputTime) {
        endSpeech(true, now);
    }

    // With a start at 100, `decayTime` 1000 and an interval of 150, the limits rise at 1100, 1250,
    // 1400 and so on.
    const int excess = now - start_ - s.decayTime;
    if (s.decayTime <= 0 || excess < 0) return;
    if (excess == 0) {
        for (FourStateSegmenterG3& unit : units_) unit.speechEndMinTime = 6;
        increaseOutThreshold();
    } else if (s.decayIntervalTime > 0 && excess % s.decayIntervalTime == 0) {
        increaseOutThreshold();
    }
}

void SegmenterG3::notInSpeech(const Measures& m) {
    const Settings& s = settings_;
    const int now = decidedCount_;
    if (isCandidate_) {
        if (isVoiced(m)) hasEvidence_ = true;
        const int length = now - candidateStart_;
        // The evidence may come from an earlier frame of the candidate, while score and length
        // must suffice now. A candidate from 450 with `minTime` 20 is confirmed at 470 at the
        // earliest.
        if (m.startScore >= s.lastingScoreThreshold && length >= s.minTime && hasEvidence_) {
            maxQuality_ = std::max<int>(maxQuality_, m.frame->smoothedQuality);
            followLoudness(m);
            isCandidate_ = hasEnded_ = hasEvidence_ = false;
            inSpeech_ = true;
            lastKeep_ = now;
            start_ = candidateStart_;
            end_ = now;
        } else if (m.startScore < s.outScoreThreshold || length >= s.postTime + s.minTime) {
            // Scores between the two limits keep the candidate waiting, but no longer than
            // `postTime` plus `minTime`.
            isCandidate_ = hasEvidence_ = false;
            clips_.clearCount();
        }
    } else {
        startRun_ = m.startScore >= s.startConfirmScoreThreshold ? startRun_ + 1 : 0;
        if (startRun_ >= s.speechStartMinTime) openCandidate(m);
    }
}

void SegmenterG3::openCandidate(const Measures& m) {
    const Settings& s = settings_;
    const int now = decidedCount_;
    isCandidate_ = true;
    startRun_ = 0;
    tooLong_ = false;
    // Looks back at most `postTime`, and stays after the start of the previous utterance.
    candidateStart_ = std::max({start_ + 1, 0, now - s.postTime});
    const auto scoreAt = [this](int i) {
        return scores_[static_cast<std::size_t>(i) % scores_.size()];
    };
    // Stops at the first frame that scored enough, even if a later one was weaker.
    while (candidateStart_ < now && scoreAt(candidateStart_) < s.startScoreThreshold) {
        ++candidateStart_;
    }
    // The deviation isn't kept per frame, so only the present one is tested; the other signs are
    // looked up for the whole candidate.
    hasEvidence_ = m.deviation >= s.keepRelativeDevThreshold100;
    for (int i = candidateStart_; i <= now && !hasEvidence_; ++i) {
        const FeatureFrame& f = frameAt(i);
        hasEvidence_ = f.smoothedQuality > s.keepSACThreshold100 ||
                       f.pitchQuality > s.keepPitchThreshold100 ||
                       f.smoothedPeriodicity > s.qacThreshold100;
    }
    if (hasEnded_) {
        if (candidateStart_ <= end_) cutEnd();
        hasEnded_ = false;
        endIsReady_ = true;
    }
    referenceLevel_ = m.frame->powers[0];
    maxQuality_ = m.frame->smoothedQuality;
}

/// Finds the best border between an utterance that has ended and a new one that began before this
/// end.
void SegmenterG3::cutEnd() {
    const int now = decidedCount_;
    const auto place = [this](int i) { return static_cast<std::size_t>(i) % scores_.size(); };
    // The weights double with the distance, from 1 in the middle to 32 five frames away, and add
    // up to 125, the divisor.
    const auto energyAround = [&](int i) {
        std::int64_t sum = 0;
        for (int j = -5; j <= 5; ++j) {
            sum += (std::int64_t{1} << std::abs(j)) * energies_[place(std::clamp(i + j, 0, now))];
        }
        return sum / 125;
    };
    const int first = candidateStart_;
    const int last = end_;
    if (settings_.cutAtScoreBottom == 0) {
        // Halfway between the old end and now: 480 and 500 give 489, and the new utterance starts
        // at 490.
        end_ = (now + last) / 2 - 1;
    } else {
        std::int64_t lowest = INT64_MAX;
        for (int i = first; i <= last; ++i) {
            const std::int64_t value =
                settings_.cutAtScoreBottom == 1 ? scores_[place(i)] : energyAround(i);
            // Equal values pass, so the last of several lowest frames becomes the end.
            if (value > lowest) continue;
            lowest = value;
            end_ = i;
        }
    }
    candidateStart_ = end_ + 1;
}

// In speech the noise level is renewed only at intervals, by default 1080000 frames or three
// hours. Frames of a run that may open a candidate enter neither energy mean.
void SegmenterG3::updateNoise(const int* averages, const FeatureFrame& frame) {
    if (!inSpeech_ || decidedCount_ % settings_.noiseLevelUpdateIntervalTime == 0) {
        updateNoiseLevel(averages);
    }
    const double energy = frame.energy / static_cast<float>(2 * shift_);
    if (inSpeech_ || isCandidate_) {
        speechEnergy_.add(energy, 0x7FFFFFFF);
    } else if (startRun_ == 0) {
        noiseEnergy_.add(energy, 100);
    }
}

/// The noise level is the lowest of the latest averages.
void SegmenterG3::updateNoiseLevel(const int* averages) {
    const std::size_t size = noisePools_[0].size();
    // Limits the search below to slots already filled. One index serves the four pools, so it
    // moves after the loop.
    noiseCount_ = std::min(noiseCount_ + 1, size);
    for (int k = 0; k < 4; ++k) {
        std::vector<short>& pool = noisePools_[k];
        pool[noiseIndex_] = static_cast<short>(averages[k]);
        // Pool values of 900, 400 and 700 give 400, so a short loud sound doesn't raise the level.
        // During the first frames the average is used directly.
        noiseLevels_[k] =
            decidedCount_ < settings_.smoothingTime4noiseVolume
                ? averages[k]
                : *std::min_element(pool.begin(),
                                    pool.begin() + static_cast<std::ptrdiff_t>(noiseCount_));
    }
    noiseIndex_ = (noiseIndex_ + 1) % size;
}

}  // namespace ORV
