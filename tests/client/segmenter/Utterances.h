#pragma once

#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

#include "audio/G711.h"
#include "client/segmenter/ISegmenter.h"

namespace ORV {

/// Notes the events that a segmenter reports.
class Utterances : public ISegmenterListener {
public:
    struct Utterance {
        int startMs = -1;
        int endMs = -1;
        std::string audio;
        std::string frames;
    };

    std::vector<Utterance> all;
    std::string events;  ///< A letter for each event: S(tarted), E(nded), too L(ong), too l(oud).
    /// If this is set, it is suspended as soon as an utterance ends.
    ISegmenter* suspendAtEnd = nullptr;
    bool resumesThen = false;

    void audioStarted(int timeMs) override {
        events += 'S';
        all.push_back({timeMs, -1, "", ""});
    }
    void audioProvided(const void* samples, int sampleBytes, const void* frames,
                       int frameBytes) override {
        all.back().audio.append(static_cast<const char*>(samples),
                                static_cast<std::size_t>(sampleBytes));
        if (frames) {
            all.back().frames.append(static_cast<const char*>(frames),
                                     static_cast<std::size_t>(frameBytes));
        }
    }
    void audioEnded(int timeMs) override {
        events += 'E';
        all.back().endMs = timeMs;
        if (suspendAtEnd) suspendAtEnd->suspend();
        if (resumesThen) suspendAtEnd->resume();
    }
    void audioTooLong() override { events += 'L'; }
    void audioTooLoud() override { events += 'l'; }
};

/// Returns 6915 ms of speech at 8 kHz: "call the office" from 1055 to 2021 ms, "turn left at the
/// next corner" from 3666 to 5523 ms. `noise` is the amplitude of noise that is added everywhere.
inline std::vector<short> recordedSpeech(int noise) {
    std::ifstream in(TEST_DATA "/speech.ulaw", std::ios::binary);
    std::vector<short> samples;
    std::minstd_rand random(1);
    for (std::istreambuf_iterator<char> i(in), end; i != end; ++i) {
        const int hiss = static_cast<int>(random() % static_cast<unsigned>(2 * noise + 1)) - noise;
        samples.push_back(
            static_cast<short>(QEL::ulaw2linear(static_cast<unsigned char>(*i)) / 2 + hiss));
    }
    return samples;
}

/// Converts samples to bytes of a data type.
inline std::string encode(const std::vector<short>& samples, int dataType) {
    std::string bytes;
    for (const short x : samples) {
        switch (dataType) {
            case 2:
                bytes += {static_cast<char>(x >> 8), static_cast<char>(x)};
                break;
            case 3:
                bytes += static_cast<char>(QEL::linear2ulaw(x));
                break;
            case 4:
                bytes += static_cast<char>(QEL::linear2alaw(x));
                break;
            default:
                bytes += {static_cast<char>(x), static_cast<char>(x >> 8)};
        }
    }
    return bytes;
}

/// Feeds all bytes in pieces of this size.
inline void feed(ISegmenter& segmenter, const std::string& bytes, std::size_t pieceBytes) {
    for (std::size_t i = 0; i < bytes.size(); i += pieceBytes) {
        const std::size_t n = std::min(pieceBytes, bytes.size() - i);
        // Each piece is copied, so that tools notice if the segmenter reads behind its end.
        const std::vector<char> piece(bytes.begin() + static_cast<std::ptrdiff_t>(i),
                                      bytes.begin() + static_cast<std::ptrdiff_t>(i + n));
        segmenter.addData(piece.data(), static_cast<int>(n));
    }
}

/// Returns all that a segmenter finds in a recording.
inline Utterances segment(ISegmenter& segmenter, const std::string& bytes,
                          std::size_t pieceBytes = 3200) {
    Utterances heard;
    segmenter.setSegmenterListener(&heard);
    segmenter.resume();
    feed(segmenter, bytes, pieceBytes);
    segmenter.suspend();
    segmenter.setSegmenterListener(nullptr);
    return heard;
}

}  // namespace ORV
