/*
 * Measures the steps from speech to segments: feature frames, Fourier transforms, segmenters, the
 * scoring of sounds and mixtures, and the buffer for frames. Several have a counterpart built on
 * KissFFT, SpeexDSP, Eigen or plain loops. The speech is loaded once at 8000 Hz. Functions that
 * work through all of it report a factor of real time by setSeconds(), while the others report
 * only the time of a pass.
 */
#include <benchmark/benchmark.h>
#include <kissfft/kiss_fftr.h>
#include <speex/speex_preprocess.h>

#include <Eigen/Core>
#include <cmath>
#include <random>

#include "client/features/DsrStreamBuffer.h"
#include "client/features/FeatureFrameProducer.h"
#include "client/features/FeatureFrameProducerG4.h"
#include "client/features/MixtureModel.h"
#include "client/segmenter/FeatureDicSet.h"
#include "client/segmenter/SegmenterG2.h"
#include "client/segmenter/SegmenterG3.h"
#include "client/segmenter/SegmenterG4.h"
#include "client/segmenter/Utterances.h"

// All benchmarks use the same seven seconds of speech again and again.

namespace {

using namespace ORV;

const std::vector<short>& speech() {
    static const std::vector<short> samples = recordedSpeech(40);
    return samples;
}

void setSeconds(benchmark::State& state) {
    const double seconds = static_cast<double>(speech().size()) / 8000;
    // The library divides this by the measured time, so 7 seconds of speech in 100 passes that
    // take 2 seconds give 350.
    state.counters["times realtime"] = benchmark::Counter(
        seconds * static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}

void produceFrames(benchmark::State& state) {
    FeatureFrameProducer producer(8000, true, false);
    // Reserves 9 bytes for every 80 samples and a fixed part. For 56000 samples that is 48 + 6300
    // + 9 = 6357 bytes. The product is formed before the division, so little is lost by rounding.
    std::vector<char> out(48 + 9 * speech().size() / 80 + 9);
    for (auto _ : state) {
        // The producer is kept across the passes, so it has to be reset before it gets the same
        // speech again.
        producer.resetFrames(state.range(0) != 0, 2);
        producer.nextFrames(speech().data(), static_cast<int>(speech().size()), out.data());
        benchmark::DoNotOptimize(out.data());
    }
    setSeconds(state);
}
BENCHMARK(produceFrames)->ArgName("pitch")->Arg(0)->Arg(1);

void transformFixedPoint(benchmark::State& state) {
    const auto n = static_cast<std::size_t>(state.range(0));
    std::vector<short> samples(n);
    // Real input needs only half of the spectrum and the middle value, 129 numbers for n = 256.
    std::vector<Complex> out(n / 2 + 1);
    for (auto _ : state) {
        // Starts 1.25 seconds into the speech. The copy is made in every pass here and in the
        // function below, so it burdens both alike.
        std::copy_n(speech().begin() + 10000, n, samples.begin());
        std::int8_t exponent = 0;
        FIXP_FFT_NEW(samples.data(), out.data(), &exponent, static_cast<unsigned>(n));
        benchmark::DoNotOptimize(out.data());
    }
}
BENCHMARK(transformFixedPoint)->Arg(256)->Arg(512);

void transformWithKissFft(benchmark::State& state) {
    const auto n = static_cast<std::size_t>(state.range(0));
    kiss_fftr_cfg plan = kiss_fftr_alloc(static_cast<int>(n), 0, nullptr, nullptr);
    std::vector<float> samples(n);
    std::vector<kiss_fft_cpx> out(n / 2 + 1);
    for (auto _ : state) {
        // The copy also converts the samples to float, so this conversion is measured.
        std::copy_n(speech().begin() + 10000, n, samples.begin());
        kiss_fftr(plan, samples.data(), out.data());
        benchmark::DoNotOptimize(out.data());
    }
    kiss_fftr_free(plan);
}
BENCHMARK(transformWithKissFft)->Arg(256)->Arg(512);

template <class Segmenter>
void segment(benchmark::State& state, Segmenter&& segmenter) {
    const std::string bytes = encode(speech(), 1);
    // Called once, not in every pass: the segmenter keeps its state, and the repeated speech
    // reaches it as one long stream. A rest of fewer than 3200 bytes is left out in each pass.
    segmenter.resume();
    for (auto _ : state) {
        for (std::size_t i = 0; i + 3200 <= bytes.size(); i += 3200) {
            segmenter.addData(bytes.data() + i, 3200);
        }
    }
    setSeconds(state);
}
void segmentByVolume(benchmark::State& state) { segment(state, SegmenterG2(8000, 1, nullptr)); }
void segmentByFeatures(benchmark::State& state) {
    segment(state, SegmenterG3(8000, 1, nullptr, nullptr));
}
void segmentByModels(benchmark::State& state) { segment(state, SegmenterG4(8000, 1, nullptr)); }
BENCHMARK(segmentByVolume);
BENCHMARK(segmentByFeatures);
BENCHMARK(segmentByModels);

void segmentWithSpeexDsp(benchmark::State& state) {
    // Frames of 160 samples last 20 ms at 8000 Hz. The size is fixed here, and each later call
    // must pass just as many.
    SpeexPreprocessState* const speex = speex_preprocess_state_init(160, 8000);
    int on = 1, off = 0;
    speex_preprocess_ctl(speex, SPEEX_PREPROCESS_SET_VAD, &on);
    speex_preprocess_ctl(speex, SPEEX_PREPROCESS_SET_DENOISE, &off);
    std::vector<short> frame(160);
    for (auto _ : state) {
        for (std::size_t i = 0; i + 160 <= speech().size(); i += 160) {
            // The preprocessor writes its result into the frame, so it works on a copy and the
            // shared speech stays unchanged.
            std::copy_n(speech().begin() + static_cast<std::ptrdiff_t>(i), 160, frame.begin());
            benchmark::DoNotOptimize(speex_preprocess_run(speex, frame.data()));
        }
    }
    speex_preprocess_state_destroy(speex);
    setSeconds(state);
}
BENCHMARK(segmentWithSpeexDsp);

// Each call begins with the same seed, so points(64) returns the first 64 of points(100). The
// frames used below therefore coincide with points of the sound.
std::vector<FeatureDic::Point> points(int count) {
    std::mt19937 random(1);
    std::normal_distribution<float> normal;
    std::vector<FeatureDic::Point> all(static_cast<std::size_t>(count));
    for (auto& point : all) {
        for (float& x : point) x = normal(random);
    }
    return all;
}

void matchSound(benchmark::State& state) {
    FeatureDic dictionary("sound", points(100));
    const std::vector<FeatureDic::Point> frames = points(64);
    std::size_t i = 0;
    // Takes the 64 frames in turn, so that a pass doesn't always see the same input.
    for (auto _ : state) benchmark::DoNotOptimize(dictionary.match(frames[i++ % 64]));
}
BENCHMARK(matchSound);

/// Computes only the distances, with a logarithm for each term.
void sixLogarithmsForEachFrame(benchmark::State& state) {
    const std::vector<FeatureDic::Point> sound = points(100);
    const std::vector<FeatureDic::Point> frames = points(64);
    std::size_t i = 0;
    for (auto _ : state) {
        const FeatureDic::Point& frame = frames[i++ % 64];
        for (const FeatureDic::Point& p : sound) {
            float sum = 0;
            for (std::size_t k = 0; k < 6; ++k) {
                // The logarithm dampens large differences: a distance of 0 adds 0, 1 adds about
                // 0.69 and 10 about 4.6. With 100 points a pass computes 600 logarithms.
                sum += std::log(1 + (frame[k] - p[k]) * (frame[k] - p[k]));
            }
            benchmark::DoNotOptimize(sum);
        }
    }
}
BENCHMARK(sixLogarithmsForEachFrame);

/// Collects cepstra with their differences, in the form that models need.
struct Vectors : FeatureFrameProducerG4Listener {
    // The members are complete before the body runs, so featureCreated() can already append to the
    // vector while the speech is processed. The producer keeps a pointer to this object, which
    // therefore must not be copied or moved.
    Vectors() : producer(8000, 80, 160, 256, 30, 4000, 125, 3750, 12, 32, 3) {
        producer.setFeatureFrameProducerListener(this);
        producer.nextFramesG4(speech().data(), static_cast<int>(speech().size()));
    }
    // Appends an empty array and lets the producer fill it in place.
    void featureCreated() override { producer.getCurrentDelta(all.emplace_back().data()); }
    FeatureFrameProducerG4 producer;
    std::vector<std::array<float, 32>> all;
};

void scoreMixtures(benchmark::State& state) {
    MixtureModel model;
    // Loading happens before the loop and isn't measured.
    model.loadDefault8k();
    const Vectors vectors;
    std::size_t i = 0;
    for (auto _ : state) {
        // Needs at least one vector, as the remainder of a division by 0 is undefined.
        const auto& x = vectors.all[i++ % vectors.all.size()];
        for (int m = 0; m < 3; ++m) benchmark::DoNotOptimize(model.calcScoreTopOne(m, x.data()));
    }
}
BENCHMARK(scoreMixtures);

void scoreMixturesWithEigen(benchmark::State& state) {
    // The same number of Gaussians. Their values are random, since the time doesn't depend on them.
    const Eigen::MatrixXf means = Eigen::MatrixXf::Random(32, 384) * 50;
    // Absolute values keep the factors from being negative, so a greater distance never lowers a
    // cost.
    const Eigen::MatrixXf precisions = Eigen::MatrixXf::Random(32, 384).cwiseAbs();
    const Eigen::RowVectorXf weights = Eigen::RowVectorXf::Random(384);
    const Vectors vectors;
    std::size_t i = 0;
    Eigen::RowVectorXf costs(384);
    for (auto _ : state) {
        const Eigen::Map<const Eigen::VectorXf> x(vectors.all[i++ % vectors.all.size()].data(), 32);
        // Each column is one Gaussian. The vector is subtracted from all 384 columns, and the
        // squares are multiplied by the precisions and summed per column, which leaves one cost
        // for each Gaussian.
        costs =
            weights +
            (precisions.array() * (means.colwise() - x).array().square()).colwise().sum().matrix();
        // The three models own the columns 0 to 127, 128 to 255 and 256 to 383. The lowest cost in
        // each is the best Gaussian.
        for (int m = 0; m < 3; ++m)
            benchmark::DoNotOptimize(costs.segment(128 * m, 128).minCoeff());
    }
}
BENCHMARK(scoreMixturesWithEigen);

void readPlainFrames(benchmark::State& state) {
    const std::vector<float> values(12 * 3000);  // 30 seconds of values.
    float frame[12];
    for (auto _ : state) {
        QEL::DsrStreamBuffer buffer(16000, 100, 0, false);
        buffer.writeResizing(values.data(), static_cast<unsigned>(values.size()));
        // Comes after the writing and before the reading. It tells the buffer that nothing will
        // follow, so the loop below can end after the last frame.
        buffer.deactivate();
        while (buffer.read(frame)) benchmark::DoNotOptimize(frame);
    }
}
BENCHMARK(readPlainFrames);

/// Measures a buffer that moves its rest to the beginning after each frame.
void readPlainFramesFromTheStart(benchmark::State& state) {
    const std::vector<float> values(12 * 3000);
    float frame[12];
    for (auto _ : state) {
        std::vector<float> buffer = values;
        // The size must be a multiple of 12, or the last copy would run past the end.
        while (!buffer.empty()) {
            std::copy_n(buffer.begin(), 12, frame);
            // Moves all remaining values forward. The first of the 3000 frames moves 35988 floats,
            // and a whole pass 53982000, so the cost grows with the square of the length.
            buffer.erase(buffer.begin(), buffer.begin() + 12);
            benchmark::DoNotOptimize(frame);
        }
    }
}
BENCHMARK(readPlainFramesFromTheStart);

}  // namespace
