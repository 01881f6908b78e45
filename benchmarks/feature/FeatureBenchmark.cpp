/*
 * Measures how fast frames of recorded speech become features, and puts another implementation
 * beside each kind of work. The samples come from speech(), which all of them share, so paired
 * functions get the same input. Stages are built before the timed loop; those made of Feature
 * objects then run through pullAll, which feeds them a new stream in each pass. Benchmarks over
 * the whole recording report frames through setFrames, while the two transforms time a single
 * window.
 */
#include <aubio/aubio.h>
#include <benchmark/benchmark.h>
#include <kiss_fftr.h>

#include <algorithm>
#include <vector>

#include "audio/SampleStreamTools.h"
#include "client/segmenter/Utterances.h"
#include "feature/FeatAdc.h"
#include "feature/FeatGaussianize.h"
#include "feature/FeatPitch.h"
#include "feature/FixedFft.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"
#include "training/SampleVector.h"

// All benchmarks use the same seconds of speech at 16 kHz, in frames of 10 ms.

#ifdef HAVE_POCKETSPHINX
// Declared here, since the library's headers need others that no package installs.
extern "C" {
// The library's structs are plain void pointers here. C linkage matches names only, so no compiler
// checks these signatures against the library.
void const* ps_args();
void* cmd_ln_init(void* config, void const* definitions, int strict, ...);
void* ps_init(void* config);
int ps_free(void* decoder);
void* ps_get_fe(void* decoder);
void* ps_get_feat(void* decoder);
int fe_start_utt(void* frontEnd);
int fe_process_frames(void* frontEnd, short const** samples, std::size_t* n, float** cepstra,
                      int* frameN, int* frameX);
void* feat_array_alloc(void* features, int frameN);
int feat_s2mfc2feat_live(void* features, float** cepstra, int* frameN, int isFirst, int isLast,
                         void* out);
}
#endif

namespace {

using namespace QEL;

constexpr unsigned kRate = 16000;
constexpr unsigned kShift = 160;

// Resamples from 8000 to 16000 samples per second, hence the buffer of twice the size: 80 samples
// become 160, one frame. The static does this on the first call only, and the reference stays
// valid afterwards.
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

// The division drops a rest shorter than a frame, as the loops over kShift below do: 1000 samples
// count as 6 frames.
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

/// The front end of the shipped recognizer.
void wholeFrontEnd(benchmark::State& state) {
    TessaronInit();
    const Ref<ResourceManager> resources = ResourceManager::construct(RECOGNIZERS);
    const Ref<RecognizerSync> recognizer = RecognizerSync::construct("en", resources.get());
    pullAll(state, recognizer->getEngineAcoustic()->getFeature().get());
}
BENCHMARK(wholeFrontEnd);

#ifdef HAVE_POCKETSPHINX
void wholeFrontEndSphinx(benchmark::State& state) {
    constexpr int kBlock = 250;
    void* decoder = ps_init(cmd_ln_init(nullptr, ps_args(), 1, "-hmm",
                                        "/usr/share/pocketsphinx/model/en-us/en-us", "-logfn",
                                        "/dev/null", nullptr));
    if (!decoder) return state.SkipWithError("pocketsphinx-en-us is missing");
    std::vector<float> values(13 * kBlock);
    std::vector<float*> cepstra;
    // Each pointer leads to a row in one flat array: frame 2 starts at value 26.
    for (int t = 0; t < kBlock; ++t) cepstra.push_back(values.data() + 13 * t);
    void* features = feat_array_alloc(ps_get_feat(decoder), kBlock + 10);
    for (auto _ : state) {
        fe_start_utt(ps_get_fe(decoder));
        const short* samples = speech().data();
        std::size_t n = speech().size();
        int frameN = kBlock;
        // frameN goes in as the room in the block and comes back as the number of frames made. A
        // full block means that more may follow, so 600 frames would come as 250, 250 and 100.
        for (bool isFirst = true; frameN == kBlock; isFirst = false) {
            fe_process_frames(ps_get_fe(decoder), &samples, &n, cepstra.data(), &frameN, nullptr);
            // The next call can change the count it gets, and the loop condition still needs the
            // old one.
            int usedN = frameN;
            feat_s2mfc2feat_live(ps_get_feat(decoder), cepstra.data(), &usedN, isFirst, 0,
                                 features);
            benchmark::DoNotOptimize(features);
        }
    }
    setFrames(state);
    ps_free(decoder);
}
BENCHMARK(wholeFrontEndSphinx);
#endif

void transform(benchmark::State& state) {
    short samples[512];
    ComplexFreqPoint points[256];
    for (auto _ : state) {
        // Needs at least 20512 samples of speech. The copy is timed here and in transformKiss,
        // where it also converts to float.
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
    // A real transform of 512 samples gives 512 / 2 + 1 points in KISS FFT.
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
                // aubio works on samples from -1 to 1, so -16384 becomes -0.5.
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

/// Gaussianizes sixteen values of each frame, among their last 3000.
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
                // Stored before counting, but the range ends before this position, so a value is
                // not compared with itself. Position starts at 0 in each pass and entries are
                // rewritten before they are counted, so old passes don't influence the result.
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
