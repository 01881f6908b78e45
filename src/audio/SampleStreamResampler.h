#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "audio/IAudioStream.h"

namespace QEL {

/// A stream at another sampling rate: up to 8 times that of the source, or below it.
class SampleStreamResampler : public ISampleStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStreamResampler", ISampleStream)

public:
    /// The roll-off is the edge of the pass band, as a share of half the lower rate. Beta shapes
    /// the window of the filter: the higher, the less gets through beyond the edge.
    SampleStreamResampler(ISampleStream* source, int outputRate, double rolloff, double beta);
    /// The source itself if it has the rate.
    static Ref<ISampleStream> resample(ISampleStream* source, int outputRate, double rolloff,
                                       double beta);

    /// An estimate on the safe side.
    unsigned int available() const override;
    bool isActive() const override { return source_->isActive(); }
    long long getStartTime() const override { return source_->getStartTime(); }
    unsigned int getFrameRate() const override { return outputRate_; }
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

private:
    /// The coefficients between two neighbours in the table are interpolated.
    struct Filter {
        std::vector<short> coefficients;  ///< One half, 256 to a zero crossing.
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
    unsigned int chunkSize_;  ///< The most that is read from the source at once.
    double factor_;           ///< Output rate by input rate.
    Filter filter_;

    // Times are input samples with 15 fraction bits. Around an output sample, `tapN_` input
    // samples count on each side.
    std::int64_t timeStep_;
    int reach_;
    int tapN_;
    int tapStep_;               ///< From tap to tap in the filter, in 1/128 of its entries.
    int phaseStep_;             ///< Phases are multiples of this.
    std::vector<short> taps_;   ///< For each phase if they are few, else for the current one.
    std::vector<short> input_;  ///< The next output sample lies between `reach_` and the next.
    int inputEnd_;
    std::int64_t time_;

    std::vector<short> output_;
    std::size_t outputPosition_ = 0;
    int maskedN_;  ///< The first output samples, which the start of the filter spoils.
    // Other threads ask what is available.
    std::atomic<int> zerosReady_{0};
    std::atomic<int> samplesReady_{0};
    bool ended_ = false;
    bool drained_ = false;
};

}  // namespace QEL
