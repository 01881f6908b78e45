#pragma once

#include <optional>
#include <vector>

#include "feature/PitchSearch.h"

namespace QEL {

/// Takes what a `CPitchTracker` finds.
class CPitchTrackerCallbackInterface {
public:
    virtual ~CPitchTrackerCallbackInterface() = default;
    /// Takes the periods of some blocks in samples; 0 for a block without pitch.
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
    int blockSize = 128;    ///< How many samples lie between two results.
    int startOffset = 200;  ///< The sample in the middle of the first frame that is analysed.
    int minF0 = 50;
    int maxF0 = 550;
    int lowPass = 900;  ///< The highest frequency that is looked at, in Hz.
    int lookAheadMs = 250;
    /// How many frames a second are analysed. Results between them are interpolated.
    int analysisRate = 37;
    int targetRate = 1600;  ///< The sampling rate for the analysis, in Hz. It is only met roughly.
    bool usesAutoCorrelation = false;
    bool smooths = false;
    /// A frame that is less like its own past than this has no pitch. 0 for no threshold.
    float voicingThreshold = 0.0f;

    void _init();
    /// Begins a new signal with the next samples.
    void restart();
    void ProcessSampleData(const short* samples, int count);
    /// Tells that the signal has ended.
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
    int interleave_ = 0;  // How many results lie between two analysed frames.
    int lookAhead_ = 0;   // How many analysed frames later the pitch is chosen.
    int decimation_ = 0;
    int spectrumSize_ = 0;
    float unit_ = 0;  // How many samples lie between two candidates.
    int candidateCount_ = 0;
    int firstCandidate_ = 0;
    int searchRange_ = 0;
    int searchStep_ = 0;
    int sumLength_ = 0;

    std::vector<short> history_;  // The latest samples, in a ring as long as the moving sum.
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
    int pendingCount_ = 0;      // How many analysed frames have no final result yet.
    std::vector<int> results_;  // Results that were not delivered yet.
    int smoothingRow_[2] = {};  // The latest two results, before smoothing.
    int smoothingCount_ = 0;
};

/// Fills a window with a bell: 1 in the middle and 0 at the ends.
void CalcGaussWindow(float* window, int size);

}  // namespace QEL
