/*
 * Times parts of the recognizer's client, most of them next to a simpler or library-based
 * counterpart that does comparable work. Audio goes through the decimator or Speex's resampler, an
 * hour of samples into the stream buffer or a plain array, and a made-up sentence through the
 * client's formatter or fmt. The latency benchmarks report their own measured times: one waits for
 * the recognizer's result events, the other only bounces a value between two threads. Both use the
 * same small mailbox of mutex, condition variable and latest state.
 */
#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <speex/speex_resampler.h>

#include <chrono>
#include <cmath>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <thread>
#include <vector>

#include "client/OrvDsrsRecognizer.h"
#include "client/facade/OrvDsrsRecognizerTools.h"
#include "client/facade/ResultContext.h"
#include "client/facade/UtteranceBuffers.h"
#include "client/recorder/Decimator.h"

namespace {

using Clock = std::chrono::steady_clock;

double secondsSince(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// A minute of audio from the microphone, in blocks as the recorder sends them.

constexpr std::size_t kBlock = 9600;

// Built by the first call and shared by both decimation benchmarks. Its 2,880,000 samples are
// exactly 300 blocks, so no block reaches past the end.
const std::vector<short>& minute() {
    static const std::vector<short> samples = [] {
        std::vector<short> x(60 * 48000);
        for (std::size_t i = 0; i < x.size(); ++i) {
            // A tone of about 76 Hz whose phase starts again every 7919 samples. The amplitude of
            // 9000 fits a short.
            x[i] = static_cast<short>(9000 * std::sin(0.01 * static_cast<double>(i % 7919)));
        }
        return x;
    }();
    return samples;
}

void decimate(benchmark::State& state) {
    ORV::Decimator decimator;
    std::vector<short> out;
    for (auto _ : state) {
        for (std::size_t i = 0; i < minute().size(); i += kBlock) {
            // Clearing keeps the capacity, so later blocks can reuse the memory.
            out.clear();
            decimator.add(&minute()[i], kBlock, out);
            benchmark::DoNotOptimize(out.data());
        }
    }
}
BENCHMARK(decimate)->Unit(benchmark::kMillisecond);

void decimateWithSpeex(benchmark::State& state) {
    int error = 0;
    // One channel from 48 to 16 kHz at quality 0, the lowest and fastest that Speex offers.
    SpeexResamplerState* const resampler = speex_resampler_init(1, 48000, 16000, 0, &error);
    std::vector<short> out(kBlock);
    for (auto _ : state) {
        for (std::size_t i = 0; i < minute().size(); i += kBlock) {
            // Speex reads the available sizes from these variables and overwrites them with what
            // it consumed and wrote, so they are set anew for each block. A block yields about
            // 3200 samples, for which out has ample room.
            spx_uint32_t inN = kBlock;
            spx_uint32_t outN = kBlock;
            speex_resampler_process_int(resampler, 0, &minute()[i], &inN, out.data(), &outN);
            benchmark::DoNotOptimize(out.data());
        }
    }
    speex_resampler_destroy(resampler);
}
BENCHMARK(decimateWithSpeex)->Unit(benchmark::kMillisecond);

// Measures the time from the end of speech to the result, if decoding takes no time.

struct Answer {
    // Guards state, which one thread sets and another waits for.
    std::mutex mutex;
    std::condition_variable came;
    // Holds only the latest value: one that is replaced before the waiting thread looks is lost to
    // it.
    int state = -1;

    void set(int value) {
        {
            // The value changes under the mutex, so a waiting thread can't miss it between its
            // test and its sleep. The lock ends before the notification, so that the woken thread
            // needn't wait for it.
            const std::lock_guard lock(mutex);
            state = value;
        }
        came.notify_all();
    }
    void wait(int value) {
        std::unique_lock lock(mutex);
        came.wait(lock, [&] { return state == value; });
    }
};

void answer(benchmark::State& state) {
    Answer answer;
    void* const handle = orvInitialize(1, nullptr, nullptr);
    // The handle is the recognizer object itself, which lets the benchmark feed audio directly.
    auto& facade = *static_cast<OrvDsrsRecognizer*>(handle);
    // The callback captures nothing and gets the Answer through its user pointer. The Answer must
    // therefore live until orvTerminate has returned.
    orvSetResultEvent(
        handle,
        [](OrvResult* result, void* user) { static_cast<Answer*>(user)->set(result->state); },
        &answer, nullptr, nullptr);
    orvSetMode(handle, 0);
    const std::vector<char> speech(3200);
    for (auto _ : state) {
        facade.feedDataResume(false, 1, 1);
        facade.feedData(speech.data(), static_cast<int>(speech.size()));
        // The clock starts only when the result has been created, so the start of the utterance
        // isn't measured. In later rounds the state is still ACCEPTED from the round before, so
        // this really waits for the new result.
        answer.wait(ORV_RESULT_CREATED);
        const Clock::time_point end = Clock::now();
        facade.feedDataPause(false, false);
        answer.wait(ORV_RESULT_ACCEPTED);
        state.SetIterationTime(secondsSince(end));
    }
    orvTerminate(handle);
}
BENCHMARK(answer)->UseManualTime()->Unit(benchmark::kMicrosecond);

/// Passes something to another thread and back.
void handOver(benchmark::State& state) {
    // The values that pass through Answer::state. The thread acts on Asked and Stopped, and
    // ignores others.
    enum { Idle, Asked, Answered, Stopped };
    Answer answer;
    std::thread other([&] {
        for (;;) {
            std::unique_lock lock(answer.mutex);
            answer.came.wait(lock,
                             [&] { return answer.state == Asked || answer.state == Stopped; });
            if (answer.state == Stopped) return;
            // Set directly rather than with answer.set(), which would lock the mutex that this
            // thread already holds.
            answer.state = Answered;
            lock.unlock();
            answer.came.notify_all();
        }
    });
    for (auto _ : state) {
        const Clock::time_point start = Clock::now();
        answer.set(Asked);
        answer.wait(Answered);
        state.SetIterationTime(secondsSince(start));
    }
    // Wakes the thread for the last time. Without it, join() would wait forever.
    answer.set(Stopped);
    other.join();
}
BENCHMARK(handOver)->UseManualTime()->Unit(benchmark::kMicrosecond);

// An utterance of an hour at 16 kHz, which nobody reads yet.

constexpr unsigned int kHour = 3600u * 16000;
// A tenth of a second. An hour is exactly 36,000 pieces, so the loops below end precisely at
// kHour.
constexpr unsigned int kPiece = 1600;

void bufferAnHour(benchmark::State& state) {
    const std::vector<short> piece(kPiece, 1);
    for (auto _ : state) {
        // A new buffer in each round, so that its allocation, growth and release are part of the
        // time.
        const QEL::Ref<ORV::SampleStreamBufferEx> buffer(
            new ORV::SampleStreamBufferEx(16000, 0, 5 * 16000, "", ""));
        for (unsigned int i = 0; i < kHour; i += kPiece) buffer->write(piece.data(), kPiece);
        benchmark::DoNotOptimize(buffer.get());
    }
}
BENCHMARK(bufferAnHour)->Unit(benchmark::kMillisecond);

// The floor for bufferAnHour: one allocation of 115.2 MB whose size is known beforehand, filled by
// bare copies without locks or bookkeeping.
void copyAnHour(benchmark::State& state) {
    const std::vector<short> piece(kPiece, 1);
    for (auto _ : state) {
        const std::unique_ptr<short[]> buffer(new short[kHour]);
        for (unsigned int i = 0; i < kHour; i += kPiece) {
            std::memcpy(&buffer[i], piece.data(), 2 * kPiece);
        }
        benchmark::DoNotOptimize(buffer.get());
    }
}
BENCHMARK(copyAnHour)->Unit(benchmark::kMillisecond);

// A result of ten words with four alternatives each, with times and confidences.

QEL::Ref<ResultContext> sentence() {
    const QEL::Ref<ResultContext> result(new ResultContext);
    for (int i = 0; i < 10; ++i) {
        // Word i lasts from 300 * i to 300 * i + 300, so word 3 spans 900 to 1200.
        result->tokens.push_back({"hello", "HELLO", 0.9f, 300 * i, 300 * i + 300});
        result->slots.push_back({});
        // The first entry repeats the token's own word, and the other four are its alternatives.
        for (const char* word : {"hello", "hallo", "yellow", "fellow", "hollow"}) {
            result->slots.back().push_back({word, "HELLO", 0.25f, 300 * i, 300 * i + 300});
        }
    }
    return result;
}

void writeAlternatives(benchmark::State& state) {
    const QEL::Ref<ResultContext> result = sentence();
    QEL::StringBuffer out(256);
    for (auto _ : state) {
        // Empties the one buffer that all rounds write to.
        out->setLength(0);
        ORV::OrvDsrsRecognizerTools::makeWrittenText_withAlternatives(
            result.get(), {}, result->getConfidenceGraph().get(), 1000, true, true, false, 0.5f, "",
            true, out);
        benchmark::DoNotOptimize(out->utf8());
    }
    // The label shows the output's size, so that the times of both writers can be judged against
    // the amount of text.
    state.SetLabel(std::to_string(out->getByteLength()) + " bytes");
}
BENCHMARK(writeAlternatives);

void writeAlternativesWithFmt(benchmark::State& state) {
    const QEL::Ref<ResultContext> result = sentence();
    fmt::memory_buffer out;
    for (auto _ : state) {
        out.clear();
        for (const auto& slot : result->slots) {
            // Comparing addresses recognizes the first element without a counter, so separators
            // only stand between elements.
            if (&slot != &result->slots.front()) out.push_back('|');
            for (const auto& word : slot) {
                if (&word != &slot.front()) out.push_back(' ');
                // A word with confidence 0.25 from 300 to 600 ends in ":0.250000:1300:1600". The
                // 1000 is the same number that the other benchmark passes to the client's
                // formatter.
                fmt::format_to(std::back_inserter(out), "{}:{:.6f}:{}:{}", word.written,
                               static_cast<double>(word.confidence), word.start + 1000,
                               word.end + 1000);
            }
        }
        benchmark::DoNotOptimize(out.data());
    }
    state.SetLabel(std::to_string(out.size()) + " bytes");
}
BENCHMARK(writeAlternativesWithFmt);

}  // namespace
