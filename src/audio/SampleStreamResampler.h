#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "audio/IAudioStream.h"

namespace QEL {

/// Gives a stream another sampling rate: any lower one, or up to 8 times that of the source.
class SampleStreamResampler : public ISampleStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStreamResampler", ISampleStream)

public:
    /// `rolloff` is where the filter begins to cut off, as a share of half the lower rate. `beta`
    /// shapes the filter's window: the higher, the less passes beyond that.
    SampleStreamResampler(ISampleStream* source, int outputRate, double rolloff, double beta);
    /// Resamples the source. Returns the source itself if it has the rate already.
    static Ref<ISampleStream> resample(ISampleStream* source, int outputRate, double rolloff,
                                       double beta);

    /// An estimate, which is never too high.
    unsigned int available() const override;
    bool isActive() const override { return source_->isActive(); }
    long long getStartTime() const override { return source_->getStartTime(); }
    unsigned int getFrameRate() const override { return outputRate_; }
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

private:
    /// The coefficients of the filter. Between two entries of the table, values are interpolated.
    struct Filter {
        /// One half of the filter, with 256 entries from one zero crossing to the next.
        std::vector<short> coefficients;
        std::vector<short> differences;
        unsigned int outputScale;
        int zeroCrossings;
    };

    static Filter makeFilter(double rolloff, double beta);
    void setTaps(unsigned int phase, short* taps) const;
    void convertChunk();
    void convertRest();
    void convert(int inputN);

    Ref<ISampleStream> source_;
    unsigned int outputRate_;
    unsigned int chunkSize_;  ///< The most samples that are read from the source at once.
    double factor_;           ///< The output rate divided by the input rate.
    Filter filter_;

    // Times count input samples and have 15 fraction bits. For an output sample, `tapN_` input
    // samples are used on each side.
    std::int64_t timeStep_;
    int reach_;
    int tapN_;
    int tapStep_;    ///< How far taps lie apart in the filter, in 1/128 of an entry.
    int phaseStep_;  ///< All phases are multiples of this.
    /// The taps for each phase, if there are few phases. Else only those for the current one.
    std::vector<short> taps_;
    /// Input samples. The next output sample lies between the ones at `reach_` and behind it.
    std::vector<short> input_;
    int inputEnd_;
    std::int64_t time_;

    std::vector<short> output_;
    std::size_t outputPosition_ = 0;
    /// How many output samples are replaced by 0, since the filter has no full input for them.
    int maskedN_;
    // Atomic, since other threads ask how much is available.
    std::atomic<int> zerosReady_{0};
    std::atomic<int> samplesReady_{0};
    bool ended_ = false;
    bool drained_ = false;
};

}  // namespace QEL
