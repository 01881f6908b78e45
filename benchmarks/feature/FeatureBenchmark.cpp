#include <aubio/aubio.h>
#include <benchmark/benchmark.h>
#include <kiss_fftr.h>

#include <algorithm>
#include <vector>

#include "audio/SampleStreamTools.h"
#include "client/segmenter/Utterances.h"
#include "feature/FeatAdc.h"
#include "feature/FeatDelta.h"
#include "feature/FeatFixedCep.h"
#include "feature/FeatGaussianize.h"
#include "feature/FeatNormMass.h"
#include "feature/FeatPitch.h"
#include "feature/FixedFft.h"
#include "training/SampleVector.h"

// All work on the same seconds of speech at 16 kHz, in frames of 10 ms.

namespace {

using namespace QEL;

constexpr unsigned kRate = 16000;
constexpr unsigned kShift = 160;

const std::vector<short>& speech() {
    static const std::vector<short> samples = [] {
        const std::vector<short> slow = ORV::recordedSpeech(40);
        std::vector<short> fast(2 * slow.size());
        SampleStreamTools::resample(
            Ref<ISampleStream>(new training::SampleVector(slow, 8000)).get(), kRate)
            ->read(fast.data(), static_cast<unsigned>(fast.size()));
        return fast;
    }();
    return samples;
}

void setFrames(benchmark::State& state) {
    state.SetItemsProcessed(state.iterations() *
                            static_cast<std::int64_t>(speech().size() / kShift));
}

void pullAll(benchmark::State& state, Feature* top) {
    for (auto _ : state) {
        const Ref<ISampleStream> stream(new training::SampleVector(speech(), kRate));
        top->reset(stream.get(), true);
        while (top->nextFrame()) benchmark::DoNotOptimize(top->getCurrentFrame()->values());
    }
    setFrames(state);
}

Ref<Feature> melCepstraOf(Feature* adc) {
    return new FeatFixedCep(adc, 512, 26, 8000, 100, 7600, 13, false);
}

void melCepstra(benchmark::State& state) {
    const Ref<Feature> adc(new FeatAdc(kRate, kShift, 400));
    pullAll(state, melCepstraOf(adc.get()).get());
}
BENCHMARK(melCepstra);

void melCepstraAubio(benchmark::State& state) {
    aubio_pvoc_t* spectrum = new_aubio_pvoc(512, kShift);
    aubio_mfcc_t* cepstra = new_aubio_mfcc(512, 26, 13, kRate);
    fvec_t* in = new_fvec(kShift);
    cvec_t* bins = new_cvec(512);
    fvec_t* out = new_fvec(13);
    for (auto _ : state) {
        for (std::size_t i = 0; i + kShift <= speech().size(); i += kShift) {
            for (std::size_t j = 0; j < kShift; ++j) {
                in->data[j] = static_cast<float>(speech()[i + j]) / 32768;
            }
            aubio_pvoc_do(spectrum, in, bins);
            aubio_mfcc_do(cepstra, bins, out);
            benchmark::DoNotOptimize(out->data);
        }
    }
    setFrames(state);
    del_fvec(out);
    del_cvec(bins);
    del_fvec(in);
    del_aubio_mfcc(cepstra);
    del_aubio_pvoc(spectrum);
}
BENCHMARK(melCepstraAubio);

/// All that the recognizer sees.
void wholeFrontEnd(benchmark::State& state) {
    const Ref<FeatAdc> adc(new FeatAdc(kRate, kShift, 400));
    adc->setPreEmphasis(-0.97f);
    adc->setRemoveMean(true);
    adc->setNoiseLevel(2);
    const Ref<Feature> delta(new FeatDelta(melCepstraOf(adc.get()).get(), 39, 2));
    pullAll(state, Ref<Feature>(new FeatNormMass(delta.get(), 0)).get());
}
BENCHMARK(wholeFrontEnd);

void transform(benchmark::State& state) {
    short samples[512];
    ComplexFreqPoint points[256];
    for (auto _ : state) {
        std::copy_n(speech().begin() + 20000, 512, samples);
        std::int8_t exponent = 0;
        FixedFft::transform(samples, points, exponent, 512);
        benchmark::DoNotOptimize(points);
    }
}
BENCHMARK(transform);

void transformKiss(benchmark::State& state) {
    const kiss_fftr_cfg config = kiss_fftr_alloc(512, 0, nullptr, nullptr);
    float samples[512];
    kiss_fft_cpx points[257];
    for (auto _ : state) {
        std::copy_n(speech().begin() + 20000, 512, samples);
        kiss_fftr(config, samples, points);
        benchmark::DoNotOptimize(points);
    }
    kiss_fftr_free(config);
}
BENCHMARK(transformKiss);

void pitch(benchmark::State& state) {
    const Ref<Feature> adc(new FeatAdc(kRate, kShift, 320));
    const Ref<FeatPitch> stage(new FeatPitch(adc.get(), 500));
    stage->setCorrelationThreshold(0.2f);
    pullAll(state, stage.get());
}
BENCHMARK(pitch);

void pitchAubio(benchmark::State& state) {
    aubio_pitch_t* stage = new_aubio_pitch("yinfft", 1024, kShift, kRate);
    fvec_t* in = new_fvec(kShift);
    fvec_t* out = new_fvec(1);
    for (auto _ : state) {
        for (std::size_t i = 0; i + kShift <= speech().size(); i += kShift) {
            for (std::size_t j = 0; j < kShift; ++j) {
                in->data[j] = static_cast<float>(speech()[i + j]) / 32768;
            }
            aubio_pitch_do(stage, in, out);
            benchmark::DoNotOptimize(out->data);
        }
    }
    setFrames(state);
    del_fvec(out);
    del_fvec(in);
    del_aubio_pitch(stage);
}
BENCHMARK(pitchAubio);

/// Sixteen values a frame among their last 3000.
void gaussianize(benchmark::State& state) {
    const Ref<Feature> adc(new FeatAdc(kRate, kShift, 16));
    pullAll(state, Ref<Feature>(new FeatGaussianize(adc.get(), nullptr, 0.0f, 3000, 10)).get());
}
BENCHMARK(gaussianize);

void gaussianizeCountIf(benchmark::State& state) {
    std::vector<std::vector<float>> history(16, std::vector<float>(3000));
    for (auto _ : state) {
        std::size_t position = 0;
        for (std::size_t i = 0; i + kShift <= speech().size(); i += kShift) {
            for (std::size_t d = 0; d < 16; ++d) {
                const float x = speech()[i + d];
                history[d][position] = x;
                benchmark::DoNotOptimize(std::count_if(
                    history[d].begin(), history[d].begin() + static_cast<std::ptrdiff_t>(position),
                    [x](float y) { return y < x; }));
            }
            position = (position + 1) % 3000;
        }
    }
    setFrames(state);
}
BENCHMARK(gaussianizeCountIf);

}  // namespace
