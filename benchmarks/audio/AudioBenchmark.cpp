/*
 * Measures the audio classes of the program beside SpeexDSP, libsamplerate, SoundTouch and a
 * locked std::deque doing comparable work. The functions take their samples from speech() and
 * finish with setSeconds(), which turns the passes into a factor of real time, so that results for
 * different rates can be compared. A stream is used up by reading, so the functions that need one
 * build a new source in every pass and pull the result through with readAll().
 */
#include <benchmark/benchmark.h>
#include <samplerate.h>
#include <soundtouch/SoundTouch.h>
#include <speex/speex_resampler.h>

#include <deque>
#include <mutex>
#include <vector>

#include "audio/SampleStreamBuffer.h"
#include "audio/SampleStreamLogger.h"
#include "audio/SampleStreamTools.h"
#include "audio/SpeechModifierWSOLA.h"
#include "audio/VoiceActivityDetectorGsm.h"
#include "client/segmenter/Utterances.h"
#include "training/SampleVector.h"

// All benchmarks use the same seconds of speech again and again.

namespace {

using namespace QEL;

// Both recordings are made at the first call, whatever the rate, and slow has to stay above fast,
// whose initializer reads it. A rate other than 8000 gets the samples for 16000 Hz. The references
// stay valid until the program ends.
const std::vector<short>& speech(int rate) {
    static const std::vector<short> slow = ORV::recordedSpeech(40);
    static const std::vector<short> fast = [] {
        const Ref<ISampleStream> stream = SampleStreamTools::resample(
            Ref<ISampleStream>(new training::SampleVector(slow, 8000)).get(), 16000);
        // Twice the rate needs twice the samples: 8000 of them, one second, become 16000. The
        // vector starts with zeros, which remain at its end if the stream gives fewer.
        std::vector<short> samples(2 * slow.size());
        stream->read(samples.data(), static_cast<unsigned>(samples.size()));
        return samples;
    }();
    return rate == 8000 ? slow : fast;
}

// The flag kIsRate divides the value by the measured time: for 10 seconds of speech, 50 passes in
// 2 seconds give 10 * 50 / 2 = 250. Call this after the loop, when the passes are counted, and
// with the rate of the input, not of the output.
void setSeconds(benchmark::State& state, int rate) {
    const double seconds = static_cast<double>(speech(rate).size()) / rate;
    state.counters["times realtime"] = benchmark::Counter(
        seconds * static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}

/// Reads the whole stream in blocks of 10 ms.
std::size_t readAll(ISampleStream& stream) {
    short block[160];
    std::size_t all = 0;
    // The initial 160 only lets the loop start, since n is overwritten before it is added. A short
    // block still counts and then ends the loop: 400 samples come as 160, 160 and 80, while 320
    // samples need a third read that returns 0.
    for (unsigned n = 160; n == 160; all += n) n = stream.read(block, 160);
    return all;
}

void rates(benchmark::internal::Benchmark* b) {
    // Halves the rate, doubles it, and takes a ratio without a small fraction: 11025 / 16000 = 441
    // / 640.
    b->ArgNames({"from", "to"})->Args({16000, 8000})->Args({8000, 16000})->Args({16000, 11025});
}

void resample(benchmark::State& state) {
    const int from = static_cast<int>(state.range(0));
    const int to = static_cast<int>(state.range(1));
    for (auto _ : state) {
        // The reference lasts until the end of the pass, because resample() is given only the bare
        // pointer.
        const Ref<ISampleStream> source =
            new training::SampleVector(speech(from), static_cast<unsigned>(from));
        benchmark::DoNotOptimize(readAll(*SampleStreamTools::resample(source.get(), to)));
    }
    setSeconds(state, from);
}
BENCHMARK(resample)->Apply(rates);

void resampleWithSpeexDsp(benchmark::State& state) {
    const int from = static_cast<int>(state.range(0));
    const int to = static_cast<int>(state.range(1));
    const std::vector<short>& samples = speech(from);
    // The largest ratio in rates() is 2, so this holds the output of each pair, with 100 samples
    // to spare.
    std::vector<short> out(2 * samples.size() + 100);
    for (auto _ : state) {
        int error = 0;
        // A resampler keeps samples from one block to the next, so each pass starts with a fresh
        // one. Its setup is therefore part of the measured time.
        SpeexResamplerState* const speex = speex_resampler_init(
            1, static_cast<unsigned>(from), static_cast<unsigned>(to), 5, &error);
        std::size_t done = 0;
        for (std::size_t i = 0; i < samples.size();) {
            // Both variables go in as limits and come back as the numbers of samples really
            // consumed and written. The positions must advance by these results, not by 800, or
            // samples would be skipped when a block is taken only in part.
            auto in = static_cast<spx_uint32_t>(std::min<std::size_t>(samples.size() - i, 800));
            auto room = static_cast<spx_uint32_t>(out.size() - done);
            speex_resampler_process_int(speex, 0, &samples[i], &in, &out[done], &room);
            i += in;
            done += room;
        }
        benchmark::DoNotOptimize(out.data());
        speex_resampler_destroy(speex);
    }
    setSeconds(state, from);
}
BENCHMARK(resampleWithSpeexDsp)->Apply(rates);

void resampleWithLibsamplerate(benchmark::State& state) {
    const int from = static_cast<int>(state.range(0));
    const std::vector<short>& samples = speech(from);
    std::vector<float> in(samples.size());
    std::vector<float> out(2 * samples.size() + 100);
    std::vector<short> result(out.size());
    for (auto _ : state) {
        // The conversions from and to short stay inside the loop, because the other two resamplers
        // take and return shorts.
        src_short_to_float_array(samples.data(), in.data(), static_cast<int>(in.size()));
        SRC_DATA data{};
        data.data_in = in.data();
        data.data_out = out.data();
        data.input_frames = static_cast<long>(in.size());
        data.output_frames = static_cast<long>(out.size());
        // The ratio is output rate by input rate, so 16000 to 8000 gives 0.5. A whole recording is
        // converted in one call, and output_frames_gen then tells how much of out is filled.
        data.src_ratio = static_cast<double>(state.range(1)) / from;
        src_simple(&data, SRC_SINC_FASTEST, 1);
        src_float_to_short_array(out.data(), result.data(),
                                 static_cast<int>(data.output_frames_gen));
        benchmark::DoNotOptimize(result.data());
    }
    setSeconds(state, from);
}
BENCHMARK(resampleWithLibsamplerate)->Apply(rates);

void changeTempo(benchmark::State& state) {
    for (auto _ : state) {
        // At 16000 Hz, 512 samples last 32 ms, which is also the sequence length given to
        // SoundTouch below.
        const Ref<SpeechModifierWSOLA> modifier = new SpeechModifierWSOLA(512);
        const Ref<ISampleStream> source = new training::SampleVector(speech(16000), 16000);
        const Ref<ISampleStream> output = modifier->reset(source.get());
        // The loop has no body: process() does the work and returns false when it is done. Only
        // then is the output read.
        while (modifier->process(1.5f)) {
        }
        benchmark::DoNotOptimize(readAll(*output));
    }
    setSeconds(state, 16000);
}
BENCHMARK(changeTempo);

void changeTempoWithSoundTouch(benchmark::State& state) {
    const std::vector<short>& samples = speech(16000);
    std::vector<float> in(samples.begin(), samples.end());
    // Brings the samples into the range from -1 to 1 that SoundTouch expects for floats. This
    // happens once before the loop and isn't measured.
    for (float& x : in) x /= 32768;
    // A tempo of 1.5 leaves about two thirds of the samples, so the length of the input is enough.
    std::vector<float> out(in.size());
    for (auto _ : state) {
        soundtouch::SoundTouch touch;
        touch.setSampleRate(16000);
        touch.setChannels(1);
        touch.setTempo(1.5);
        // Uses the same lengths as the benchmarks above.
        touch.setSetting(SETTING_SEQUENCE_MS, 32);
        touch.setSetting(SETTING_SEEKWINDOW_MS, 10);
        touch.setSetting(SETTING_OVERLAP_MS, 16);
        touch.putSamples(in.data(), static_cast<unsigned>(in.size()));
        // Without flush() the last samples would stay inside SoundTouch, which waits for more
        // input to fill its next sequence.
        touch.flush();
        benchmark::DoNotOptimize(
            touch.receiveSamples(out.data(), static_cast<unsigned>(out.size())));
    }
    setSeconds(state, 16000);
}
BENCHMARK(changeTempoWithSoundTouch);

void findSpeech(benchmark::State& state) {
    const int rate = static_cast<int>(state.range(0));
    for (auto _ : state) {
        // A detector is made for every pass and asked for segments until it returns null. Each
        // segment is read to its end before the next one is requested.
        const Ref<VoiceActivityDetectorGsm> detector =
            VoiceActivityDetectorGsmFactory::construct(200, 100, 300, state.range(1) != 0);
        detector->setAudioSource(
            Ref<IAudioStream>(new training::SampleVector(speech(rate), static_cast<unsigned>(rate)))
                .get());
        while (const Ref<ISampleStream> segment = detector->getNextSegment()) readAll(*segment);
    }
    setSeconds(state, rate);
}
BENCHMARK(findSpeech)
    ->ArgNames({"rate", "pitch"})
    ->Args({8000, 0})
    ->Args({16000, 0})
    ->Args({16000, 1});

// Passing samples on, in a single thread: blocks of 20 ms are written, blocks of 10 ms are read.

void handOver(benchmark::State& state) {
    const std::vector<short>& samples = speech(16000);
    for (auto _ : state) {
        const Ref<SampleStreamBuffer> buffer = new SampleStreamBuffer(16000, 0);
        short block[160];
        // Every round takes out what it put in, 2 * 160 = 320 samples, so the buffer doesn't fill
        // up. That matters because no second thread could free a blocked write. A rest of fewer
        // than 320 samples is left out.
        for (std::size_t i = 0; i + 320 <= samples.size(); i += 320) {
            buffer->writeBlocking(&samples[i], 320);
            buffer->read(block, 160);
            buffer->read(block, 160);
            benchmark::DoNotOptimize(block);
        }
    }
    setSeconds(state, 16000);
}
BENCHMARK(handOver);

void handOverThroughADeque(benchmark::State& state) {
    const std::vector<short>& samples = speech(16000);
    for (auto _ : state) {
        std::mutex mutex;
        std::deque<short> buffer;
        short block[160];
        for (std::size_t i = 0; i + 320 <= samples.size(); i += 320) {
            {
                // The inner scope releases the lock before the reads below. A std::mutex can't be
                // locked twice by the same thread. As with separate callers, the write and each of
                // the two reads lock on their own.
                const std::lock_guard lock(mutex);
                buffer.insert(buffer.end(), &samples[i], &samples[i] + 320);
            }
            for (int k = 0; k < 2; ++k) {
                const std::lock_guard lock(mutex);
                std::copy_n(buffer.begin(), 160, block);
                buffer.erase(buffer.begin(), buffer.begin() + 160);
                benchmark::DoNotOptimize(block);
            }
        }
    }
    setSeconds(state, 16000);
}
BENCHMARK(handOverThroughADeque);

void logAndReplay(benchmark::State& state) {
    for (auto _ : state) {
        const Ref<ISampleStream> source = new training::SampleVector(speech(16000), 16000);
        const Ref<SampleStreamLogger> logger = SampleStreamLogger::construct(source.get());
        // The first reading draws the samples through the logger. The second takes them from its
        // log, so the order of these two lines matters.
        benchmark::DoNotOptimize(readAll(*logger));
        benchmark::DoNotOptimize(readAll(*logger->extractSamplesAfter(0)));
    }
    setSeconds(state, 16000);
}
BENCHMARK(logAndReplay);

}  // namespace
