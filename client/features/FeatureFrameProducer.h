#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

#include "client/features/FeatureFrameCompressor.h"
#include "client/features/FixedPointFft.h"
#include "client/features/Histogram.h"
#include "client/features/PitchTracker.h"
#include "feature/MelBank.h"

namespace ORV {

/// Turns samples into the mel cepstra that the recognition server wants, one for each frame shift,
/// and compresses them. Computes in whole numbers, the same on every processor.
///
/// One thread feeds it. The settings may come from another; they take effect at the next reset.
class FeatureFrameProducer {
public:
    /// Rates without parameters of their own get those of 16000.
    FeatureFrameProducer(int samplesPerSec, bool removeDc, bool spectralSubtraction);
    virtual ~FeatureFrameProducer() = default;
    FeatureFrameProducer(const FeatureFrameProducer&) = delete;
    FeatureFrameProducer& operator=(const FeatureFrameProducer&) = delete;

    int getSamplesPerSec() const { return samplesPerSec_; }
    int getShift() const { return shift_; }

    /// The amplitude of the noise that is added to the samples, 0 for none.
    void setDither(int amplitude) { dither_ = amplitude; }
    /// Samples from one frame to the next, at most a second of them. Other values are ignored.
    void setShiftN(int shift);
    /// Hertz; -1 keeps a value. Takes no maximum frequency once it is above 8000.
    void setMelParameters(int maxFrequency, int lowerLimit, int upperLimit);
    /// Takes any maximum frequency. For the thread that feeds the frames, since the candidates of
    /// the pitch are limited at once.
    void setMelParameters(int maxFrequency, int lowerLimit, int upperLimit, int firstCandidate,
                          int candidateCount);

    /// Starts an utterance.
    void resetFrames();
    void resetFrames(bool withPitch, int compressionMode);
    /// Appends the records of all frames that the samples complete, at most one for each shift.
    /// Returns their size.
    int nextFrames(const short* samples, int count, char* out);
    /// Like `nextFrames`, for exactly one shift of samples.
    int nextFrame(const short* shiftSamples, char* out);

protected:
    struct Parameters {
        int shift;
        int windowLength;
        int fftSize;
        int maxFrequency;
        int lowerLimit;
        int upperLimit;
        int bandCount = 30;
        int cepstrumCount = 12;
    };
    static Parameters parametersFor(int samplesPerSec);
    FeatureFrameProducer(int samplesPerSec, const Parameters& parameters);

    /// Calls f with each whole shift; keeps the rest for the next call.
    template <class F>
    void forEachShift(const short* samples, int count, F f) {
        if (pendingCount_ > 0) {
            const int n = std::min(count, shift_ - pendingCount_);
            std::copy_n(samples, n, pending_.begin() + pendingCount_);
            samples += n;
            count -= n;
            pendingCount_ += n;
            if (pendingCount_ < shift_) return;
            pendingCount_ = 0;
            f(pending_.data());
        }
        for (; count >= shift_; samples += shift_, count -= shift_) f(samples);
        std::copy_n(samples, count, pending_.begin());
        pendingCount_ = count;
    }

    // The steps from samples to a cepstrum.

    /// Takes the latest window for the next steps; false until there is one.
    bool takeWindow(const short* shiftSamples);
    /// The latest window as it was fed.
    void copyWindow(short* out) const;
    void removeMean();
    void addDither();
    /// The power of each bin. Returns how often the transform halved its values.
    std::int8_t computePower();
    void computeBands();
    void subtractNoise(int exponent);
    void computeCepstrum(int exponent);

    bool nextFrameForCep(const short* shiftSamples);
    bool nextFrameForPitch(const short* samples);
    /// Whether the shift completes a frame, by its cepstrum or by its pitch.
    bool produceFrame(const short* shiftSamples);
    void estimateNoiseForSS(const int* bandEnergies);
    const QEL::MelBank& melBank() const { return *melBank_; }
    int getUniformRandomizedInt();
    int getUniformRandomizedNumber(int n) { return getUniformRandomizedInt() % n; }

    int samplesPerSec_;
    int shift_;
    int windowLength_;
    int fftSize_;
    int binCount_;
    int bandCount_;
    int cepstrumCount_;
    int maxFrequency_;
    int lowerLimit_;
    int upperLimit_;
    bool removesDc_ = false;
    std::atomic<int> dither_{0};
    bool subtractsNoise_ = false;
    bool estimatesNoise_ = true;

    std::vector<short> ring_;  ///< Holds the window and whole shifts.
    int ringPosition_ = 0;
    bool ringIsFull_ = false;
    std::vector<short> window_;
    std::vector<int> power_;
    int scaleShift_ = 0;  ///< Energies are to be shifted by this.
    std::vector<int> bandEnergies_;
    std::vector<float> cepstrum_;

    PitchTracker pitchTracker_;
    int pitchMode_ = 0;  ///< -1: none; 1, 2: the alternative analysers.
    bool withPitch_ = false;
    short pitch_ = -1;
    std::int8_t pitchQuality_ = -1;  ///< In percent; -128 while there is none.
    FeatureFrameCompressor compressor_;

private:
    struct Settings {
        int shift;
        int maxFrequency;
        int lowerLimit;
        int upperLimit;
    };

    void initHamm();
    void initMel();
    void initCep();
    void initSpectralSubtraction();
    void prepareRing();
    void applySettings();
    int windowOffset() const { return static_cast<int>(ring_.size()) - windowLength_; }

    std::mutex settingsMutex_;
    Settings settings_;  ///< The settings, which the next reset puts in force.

    std::vector<short> pending_;
    int pendingCount_ = 0;
    std::int32_t randomState_ = 93186752;
    std::vector<short> hamming_;
    std::vector<short> transformInput_;
    std::vector<Complex> transformed_;
    std::optional<QEL::MelBank> melBank_;
    std::vector<short> cosines_;  ///< A row for each coefficient.
    std::vector<int> logs_;
    std::vector<Histogram<int>> noiseHistograms_;
    std::vector<int> noise_;
};

}  // namespace ORV
