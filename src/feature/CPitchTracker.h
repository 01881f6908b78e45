#pragma once

#include <optional>
#include <vector>

#include "feature/PitchSearch.h"

namespace QEL {

/// Takes what a `CPitchTracker` finds.
class CPitchTrackerCallbackInterface {
public:
    virtual ~CPitchTrackerCallbackInterface() = default;
    /// Periods in samples, one for each block; 0 where there is no pitch.
    virtual void ProcessPitchData(const int* values, int count) = 0;
};

/// Follows the pitch of a signal: the spectrum of a spectrum's magnitudes proposes periods, the
/// best path through them is chosen some frames later, and a correlation refines it to the sample.
class CPitchTracker {
public:
    // Settings. A change takes effect when `needsInit` is set.
    bool needsInit = true;
    CPitchTrackerCallbackInterface* callback = nullptr;  ///< Not owned.
    int samplesPerSec = 10000;
    int blockSize = 128;    ///< Samples between results.
    int startOffset = 200;  ///< Where the first analysed frame has its centre.
    int minF0 = 50;
    int maxF0 = 550;
    int lowPass = 900;  ///< In Hz.
    int lookAheadMs = 250;
    int analysisRate = 37;  ///< Analysed frames a second. Results between them are interpolated.
    int targetRate = 1600;  ///< About the sampling rate of what is analysed.
    bool usesAutoCorrelation = false;
    bool smooths = false;
    float voicingThreshold = 0.0f;  ///< 0 for none. What is less like itself has no pitch.

    void _init();
    /// The next samples begin a new signal.
    void restart();
    void ProcessSampleData(const short* samples, int count);
    /// No more samples follow.
    void CompleteSampleData();
    bool isComplete() const { return isComplete_; }
    /// Delivers the results that are ready.
    void Flush();
    void PrintDebugInfo();

private:
    void beginSignal();
    void filter(const short* samples, int count);
    const float* filtered(long long start, int count);
    void analyse();
    void scoreByCepstrum();
    void scoreByAutoCorrelation();
    void finalise();
    void addResult(int period);

    bool needsRestart_ = true;
    bool isComplete_ = false;

    // Derived from the settings.
    int maxPeriod_ = 0;
    int minPeriod_ = 0;
    int windowLength_ = 0;
    int shift_ = 0;
    int interleave_ = 0;  // Results between two analysed frames.
    int lookAhead_ = 0;   // In analysed frames.
    int decimation_ = 0;
    int spectrumSize_ = 0;
    float unit_ = 0;  // Samples from one candidate to the next.
    int candidateCount_ = 0;
    int firstCandidate_ = 0;
    int searchRange_ = 0;
    int searchStep_ = 0;
    int sumLength_ = 0;

    std::vector<short> history_;  // The latest samples, a ring as long as the moving sum.
    std::size_t historyIndex_ = 0;
    int sum_ = 0;
    std::vector<float> ring_;  // Filtered samples.
    std::vector<float> segment_;
    std::vector<float> gauss_;
    std::vector<double> spectrum_;
    std::vector<float> scores_;
    std::optional<PitchPath> path_;

    long long consumed_ = 0;
    long long nextCenter_ = 0;
    long long resultPosition_ = 0;
    int pendingCount_ = 0;      // Analysed frames that are not final.
    std::vector<int> results_;  // Not delivered.
    int smoothingRow_[2] = {};  // The latest two, before smoothing.
    int smoothingCount_ = 0;
};

/// A bell of `size` values, 1 in the middle and 0 at the ends.
void CalcGaussWindow(float* window, int size);

}  // namespace QEL
