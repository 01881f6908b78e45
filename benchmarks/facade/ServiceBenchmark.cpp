/*
 * Times the client against a scripted server, its Speex log writer and its formant tracker, each
 * beside an independent way to do similar work. The two server benchmarks talk to the same script,
 * so their difference shows what the client adds to the bare exchange. The log and formant
 * benchmarks work on the same reproducible noise. Where a connection or an external program isn't
 * available, the benchmark is skipped with an error.
 */
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>

#include <Eigen/Dense>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <random>
#include <unsupported/Eigen/Polynomials>

#include "base/TempDir.h"
#include "client/OrvDsrsRecognizer.h"
#include "client/facade/AudioFile.h"
#include "client/facade/FormantTracker.h"
#include "client/link/ScriptedServer.h"

namespace {

using namespace ORV;
using Clock = std::chrono::steady_clock;

double secondsSince(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// Measures the time from the end of speech to the server's result.

void answerTo(ScriptedServer::Connection& c) {
    // The first byte of a frame is its type. Types 9, 1 and 12 get a reply each, while others,
    // such as the audio of type 11, are just consumed. An empty frame ends the conversation.
    for (std::string f; !(f = c.receiveFrame()).empty();) {
        if (f[0] == 9) c.send(message('I', "960000"));
        if (f[0] == 1) c.send(message('C', ""));
        if (f[0] == 12) c.send(message('A', "hello"));
    }
}

void answerFromServer(benchmark::State& state) {
    ScriptedServer server(answerTo);
    struct Result {
        std::mutex mutex;
        std::condition_variable came;
        bool isThere = false;
    } result;
    void* const handle = orvInitialize(1, nullptr, nullptr);
    auto& facade = *static_cast<OrvDsrsRecognizer*>(handle);
    orvSetResultEvent(
        handle,
        [](OrvResult* r, void* user) {
            // Events for other states are ignored, so only the accepted result ends the wait.
            if (r->state != ORV_RESULT_ACCEPTED) return;
            auto& seen = *static_cast<Result*>(user);
            const std::lock_guard lock(seen.mutex);
            seen.isThere = true;
            seen.came.notify_all();
        },
        &result, nullptr, nullptr);
    // The server's name contains its port after a colon, as the plain socket's benchmark also
    // relies on.
    orvSetServerProperties(handle, ("serverAudioFormat=MSB serverName=" + server.name()).c_str());
    if (!orvConnect(handle, "")) return state.SkipWithError("not connected");
    const std::vector<char> speech(8000);
    for (auto _ : state) {
        facade.feedDataResume(false, 1, 1);
        facade.feedData(speech.data(), static_cast<int>(speech.size()));
        // The audio has already been handed over here, so the time covers the pause and what
        // follows it.
        const Clock::time_point end = Clock::now();
        facade.feedDataPause(false, false);
        std::unique_lock lock(result.mutex);
        // Takes the flag back while the lock is held, so that the next round waits for its own
        // result and not for this one.
        result.came.wait(lock, [&] { return std::exchange(result.isThere, false); });
        state.SetIterationTime(secondsSince(end));
    }
    orvDisconnect(handle);
    orvTerminate(handle);
}
BENCHMARK(answerFromServer)->UseManualTime()->Unit(benchmark::kMicrosecond);

/// Gets the same frames from a program that does nothing else.
void answerFromPlainSocket(benchmark::State& state) {
    ScriptedServer server(answerTo);
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    // Takes the digits behind the colon, such as "4000" from "host:4000", and puts the port into
    // network byte order.
    address.sin_port = htons(
        static_cast<std::uint16_t>(std::stoi(server.name().substr(server.name().find(':') + 1))));
    if (::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
        return state.SkipWithError("not connected");
    }
    // Without this option, TCP could hold back the small last frame until earlier data are
    // acknowledged, and that delay would be measured too.
    const int on = 1;
    ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    const std::string start = frame(1, std::string(5, 0));
    const std::string audio = frame(11, std::string(8000, 0));
    for (auto _ : state) {
        // Unlike in answerFromServer, the clock starts before the audio is sent, so its transfer
        // is included.
        const Clock::time_point end = Clock::now();
        // The last string is the single byte 12, the type to which the script answers "hello".
        for (const std::string& bytes : {start, audio, std::string("\x0C")}) {
            (void)!::send(socket, bytes.data(), bytes.size(), 0);
        }
        std::string received;
        // TCP keeps no message borders, so the bytes are gathered until the text is complete. The
        // reply to the first frame lands in the same string and does no harm. A closed connection
        // or an error ends the loop.
        while (received.find("hello") == received.npos) {
            char buffer[100];
            const auto n = ::recv(socket, buffer, sizeof buffer, 0);
            if (n <= 0) break;
            received.append(buffer, static_cast<std::size_t>(n));
        }
        state.SetIterationTime(secondsSince(end));
    }
    ::close(socket);
}
BENCHMARK(answerFromPlainSocket)->UseManualTime()->Unit(benchmark::kMicrosecond);

// Writes ten seconds of noise as a Speex log.

std::vector<short> noise() {
    std::vector<short> samples(10 * 16000);
    // The fixed seed gives the same samples in each call and each run.
    std::minstd_rand random(1);
    for (short& sample : samples) sample = static_cast<short>(random() % 8000);
    return samples;
}

void writeSpeexLog(benchmark::State& state) {
    const QEL::TempDir directory;
    const std::vector<short> samples = noise();
    for (auto _ : state) {
        AudioFile file("benchmark");
        // The rate, the 8 and the 1 are the numbers that the speexenc command below gets as rate,
        // quality and complexity.
        file.open((directory / "a.spx").c_str(), 16000, 16, 1, 'm', 8, 1);
        file.write(reinterpret_cast<const char*>(samples.data()),
                   static_cast<int>(2 * samples.size()));
        file.close();
    }
}
BENCHMARK(writeSpeexLog)->Unit(benchmark::kMillisecond)->UseRealTime();

void writeWithSpeexenc(benchmark::State& state) {
    const QEL::TempDir directory;
    const std::vector<short> samples = noise();
    // The size is passed along because the samples contain zero bytes, at which a plain C string
    // would end.
    const std::string in = directory.write(
        "a.raw", {reinterpret_cast<const char*>(samples.data()), 2 * samples.size()});
    // The / binds more tightly than the +, so the redirection is simply the tail of the output
    // path in the finished command.
    const std::string command = "speexenc --quiet -w --rate 16000 --quality 8 --comp 1 " + in +
                                " " + directory / "a.spx 2>/dev/null";
    for (auto _ : state) {
        if (std::system(command.c_str()) != 0) return state.SkipWithError("no speexenc");
    }
}
// Real time is needed because the encoder runs in a child process, whose processor time isn't
// counted for this one. Starting the shell and the program is included.
BENCHMARK(writeWithSpeexenc)->Unit(benchmark::kMillisecond)->UseRealTime();

// Finds the formants of frames of 20 ms.

constexpr int kRate = 16000;
// 20 ms at 16 kHz.
constexpr int kFrame = 320;
constexpr int kAnalysis = 512;

void findFormants(benchmark::State& state) {
    const std::vector<short> samples = noise();
    FormantTracker tracker(kRate, kAnalysis, 100);
    std::size_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(tracker.find(&samples[i], kFrame));
        // Moves on by 10 ms, so frames overlap by half. The start stays below 150,000 and the
        // frame thus ends well within the 160,000 samples.
        i = (i + 160) % 150000;
    }
}
BENCHMARK(findFormants);

/// Finds all resonances. Our code then chooses the formants among these.
void findFormantsWithEigen(benchmark::State& state) {
    constexpr int kOrder = 12;
    const std::vector<short> samples = noise();
    const FormantTracker tracker(kRate, kAnalysis, 100);
    // Uses the tracker's own window, so both benchmarks weight the samples alike. The map only
    // refers to the tracker's memory.
    const Eigen::Map<const Eigen::ArrayXd> window(tracker.window.data(), kFrame);
    // The 12 extra zeros let a frame shifted by up to 12 samples be read in full. Only the head is
    // overwritten later, so they stay zero.
    Eigen::VectorXd frame = Eigen::VectorXd::Zero(kFrame + kOrder);
    Eigen::Vector<double, kOrder + 1> correlation;
    Eigen::Matrix<double, kOrder, kOrder> equations;
    Eigen::Vector<double, kOrder + 1> polynomial;
    Eigen::PolynomialSolver<double, kOrder> solver;
    std::size_t i = 0;
    for (auto _ : state) {
        const Eigen::Map<const Eigen::Array<short, Eigen::Dynamic, 1>> input(&samples[i], kFrame);
        frame.head(kFrame) = (input.cast<double>() * window).matrix();
        for (int k = 0; k <= kOrder; ++k) {
            // The autocorrelation at lag k. The divisor falls from 512 at lag 0 to 500 at lag 12.
            correlation[k] = frame.head(kFrame).dot(frame.segment(k, kFrame)) / (kAnalysis - k);
        }
        for (int row = 0; row < kOrder; ++row) {
            // An entry depends only on the distance from the diagonal, which makes the matrix
            // symmetric, as the Cholesky solver below requires. It must also be positive definite.
            for (int k = 0; k < kOrder; ++k) equations(row, k) = correlation[std::abs(row - k)];
        }
        // Solves for the 12 coefficients that predict a sample from those before it. Eigen expects
        // the constant term first and the highest power last, hence the reversal and the 1 at
        // index 12.
        polynomial.head(kOrder) = -equations.llt().solve(correlation.tail(kOrder)).reverse();
        polynomial[kOrder] = 1;
        solver.compute(polynomial);
        Eigen::Array<double, kOrder, 2> found;
        for (int k = 0; k < kOrder; ++k) {
            const std::complex<double> root = solver.roots()[k];
            // A root's angle gives the frequency: a quarter of pi is 2000 Hz. Conjugate roots give
            // the same value with opposite signs.
            found(k, 0) = std::arg(root) * kRate / (2 * M_PI);
            // The distance from the unit circle gives the bandwidth: a root of magnitude 0.95 has
            // about 261 Hz, and one closer to the circle has less.
            found(k, 1) = -std::log(std::abs(root)) * kRate / M_PI;
        }
        benchmark::DoNotOptimize(found);
        i = (i + 160) % 150000;
    }
}
BENCHMARK(findFormantsWithEigen);

}  // namespace
