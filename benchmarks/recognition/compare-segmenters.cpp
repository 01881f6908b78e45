// Compares the segmenters in rooms: how much speech is heard through them, what else passes for it,
// and how late its end is found.
//
//     compare-segmenters RECOGNIZER GRAMMAR LIST WAVS BACKGROUNDS [WAY...]
//
// LIST has lines of an id and its words, the recordings stand in WAVS, and BACKGROUNDS holds WAV
// files of what else is heard in rooms, such as music.wav. Each recording is said amid a stretch of
// its background, which begins before or after the segmenter has listened to the room. A WAY is a
// segmenter with its properties, as in "G4 mode=2".

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <map>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "benchmarks/recognition/Microphone.h"
#include "training/Corpus.h"
#include "training/Failure.h"
#include "training/Surroundings.h"

namespace {

using Samples = std::vector<short>;

constexpr int kRate = Microphone::kRate;
constexpr std::size_t kBlock = kRate / 50;  // So many samples are fed at once.
constexpr double kHiss = 5;                 // The noise of the microphone itself.

struct Scene {
    std::string title;
    int loudest;             // The loudest sample of each recording.
    bool isAcrossRoom;       // Whether the speaker is some metres away.
    std::string background;  // Without a background, there is only the noise of the microphone.
    double distance;         // How much quieter than speech the background is, in decibels.
    // Whether the background begins after the segmenter has listened to the room.
    bool beginsLate;
};

struct Recording {
    std::string words;
    Samples samples;
    std::size_t end = 0;  // The end of the speech.
};

/// The effective value of the samples in the louder parts.
double loudnessOf(const Samples& samples) {
    std::vector<double> blocks;
    for (std::size_t i = 0; i + kBlock <= samples.size(); i += kBlock) {
        double sum = 0;
        for (std::size_t k = i; k < i + kBlock; ++k) sum += double(samples[k]) * samples[k];
        blocks.push_back(sum / kBlock);
    }
    if (blocks.empty()) return 1;
    std::sort(blocks.begin(), blocks.end());
    const auto begin = blocks.begin() + static_cast<std::ptrdiff_t>(blocks.size() * 7 / 10);
    return std::sqrt(std::accumulate(begin, blocks.end(), 0.0) / double(blocks.end() - begin)) + 1;
}

std::size_t endOfSpeech(const Samples& samples) {
    const double least = loudnessOf(samples) / 10;
    std::size_t end = 0;
    for (std::size_t i = 0; i + kBlock <= samples.size(); i += kBlock) {
        double sum = 0;
        for (std::size_t k = i; k < i + kBlock; ++k) sum += double(samples[k]) * samples[k];
        if (std::sqrt(sum / kBlock) > least) end = i + kBlock;
    }
    return end;
}

/// Endless noise, which the microphone hears besides the speaker.
class Background {
public:
    /// `loudness` is the effective value of the sound. `sound` may be null.
    Background(const Samples* sound, double loudness, double hiss)
        : sound_(sound), gain_(sound ? loudness / loudnessOf(*sound) : 0), hiss_(0, hiss) {
        // Don't begin at the start, since music may begin quietly.
        if (sound) at_ = sound->size() / 3;
    }

    short next(double speech = 0) {
        double x = speech + hiss_(random_);
        if (sound_) {
            x += gain_ * (*sound_)[at_];
            at_ = (at_ + 1) % sound_->size();
        }
        return static_cast<short>(std::clamp(x, -32768.0, 32767.0));
    }

    Samples take(int count) {
        Samples samples(static_cast<std::size_t>(count));
        for (short& x : samples) x = next();
        return samples;
    }

private:
    const Samples* sound_;
    double gain_;
    std::normal_distribution<double> hiss_;
    std::mt19937 random_{1};
    std::size_t at_ = 0;
};

/// Returns a second of the room's noise, for the segmenter to listen to.
Samples listen(Background& room, bool isQuiet) {
    return isQuiet ? Background(nullptr, 0, kHiss).take(kRate) : room.take(kRate);
}

struct Figures {
    int heard = 0;
    int others = 0;  // The number of results for which nothing was said.
    // The number of utterances besides those that were recognised, whether they had a result or
    // not.
    int utteranceN = 0;
    std::vector<double> delays;  // The times from the end of speech to the result, in seconds.

    double middleDelay() {
        if (delays.empty()) return 0;
        const auto middle = delays.begin() + static_cast<std::ptrdiff_t>(delays.size() / 2);
        std::nth_element(delays.begin(), middle, delays.end());
        return *middle;
    }
};

Figures hearSpeech(Microphone& microphone, Background& room,
                   const std::vector<Recording>& recordings) {
    constexpr std::size_t kBefore = 3 * kRate / 2;
    constexpr std::size_t kAfter = 5 * kRate / 2;
    Figures figures;
    Samples block;
    for (const Recording& r : recordings) {
        bool isHeard = false;
        for (std::size_t i = 0; i < kBefore + r.samples.size() + kAfter; ++i) {
            const std::size_t k = i - kBefore;
            block.push_back(room.next(i >= kBefore && k < r.samples.size() ? r.samples[k] : 0));
            if (block.size() < kBlock) continue;
            const std::vector<Microphone::Result> results = microphone.feed(block);
            block.clear();
            for (const Microphone::Result& result : results) {
                if (result.words != r.words || isHeard) {
                    ++figures.others;
                    continue;
                }
                isHeard = true;
                ++figures.heard;
                figures.delays.push_back((double(i) - double(kBefore + r.end)) / kRate);
            }
        }
    }
    figures.utteranceN = microphone.getUtteranceN() - figures.heard;
    return figures;
}

/// Returns how many results there are when only the background is heard.
int hearBackground(Microphone& microphone, Background& room, int seconds) {
    int resultN = 0;
    Samples block(kBlock);
    for (int i = 0; i < 50 * seconds; ++i) {
        for (short& x : block) x = room.next();
        resultN += static_cast<int>(microphone.feed(block).size());
    }
    return resultN;
}

std::vector<Recording> prepare(const std::vector<training::Utterance>& utterances,
                               const std::string& wavs, const Scene& scene) {
    std::vector<Recording> recordings;
    for (const training::Utterance& u : utterances) {
        Recording r{u.text(), training::readWav(wavs + "/" + u.id + ".wav")};
        r.end = endOfSpeech(r.samples);
        if (scene.isAcrossRoom) {
            r.samples.resize(r.samples.size() + kRate / 2);
            r.samples = training::acrossRoom(r.samples, static_cast<int>(recordings.size()));
        }
        int most = 1;
        for (const short x : r.samples) most = std::max(most, std::abs(int{x}));
        for (short& x : r.samples) x = static_cast<short>(x * scene.loudest / most);
        recordings.push_back(std::move(r));
    }
    return recordings;
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 6) {
        std::fprintf(stderr, "usage: %s RECOGNIZER GRAMMAR LIST WAVS BACKGROUNDS [WAY...]\n",
                     argv[0]);
        return 2;
    }
    const std::string wavs = argv[4];
    std::vector<std::string> ways(argv + 6, argv + argc);
    if (ways.empty()) ways = {"G2", "G2 measured", "G2 room", "G3", "G4"};
    std::vector<training::Utterance> utterances = training::listUtterances({argv[3]}, wavs);
    std::map<std::string, Samples> backgrounds;
    for (const auto& file : std::filesystem::directory_iterator(argv[5])) {
        backgrounds[file.path().stem()] = training::readWav(file.path());
    }

    std::vector<Scene> scenes;
    for (const int loudest : {20000, 8000, 2600, 1300}) {
        for (const bool isAcrossRoom : {false, true}) {
            scenes.push_back(
                {isAcrossRoom ? "across a room" : "quiet", loudest, isAcrossRoom, "", 0, false});
        }
    }
    for (const auto& [name, sound] : backgrounds) {
        for (const double distance : {20.0, 10.0}) {
            for (const bool beginsLate : {false, true})
                scenes.push_back({name, 8000, false, name, distance, beginsLate});
        }
    }
    std::printf("%zu recordings: heard (%%), other results, other utterances, delay (s)\n%-30s",
                utterances.size(), "");
    for (const std::string& way : ways) std::printf("%20s", way.c_str());
    for (const Scene& scene : scenes) {
        const std::vector<Recording> recordings = prepare(utterances, wavs, scene);
        const Samples* const sound =
            scene.background.empty() ? nullptr : &backgrounds.at(scene.background);
        double loudness = 0;
        for (const Recording& r : recordings) loudness += loudnessOf(r.samples);
        loudness /= double(recordings.size()) * std::pow(10, scene.distance / 20);
        std::string title = scene.title + ", " + std::to_string(scene.loudest);
        if (sound) title += ", " + std::to_string(static_cast<int>(scene.distance)) + " dB";
        if (scene.beginsLate) title += ", late";
        std::printf("\n%-30s", title.c_str());
        for (const std::string& way : ways) {
            Background room(sound, loudness, kHiss);
            Microphone microphone(argv[1], argv[2], way, 0.5f, listen(room, scene.beginsLate));
            Figures f = hearSpeech(microphone, room, recordings);
            std::printf("%6.0f %3d %3d %5.2f", 100.0 * f.heard / double(recordings.size()),
                        f.others, f.utteranceN, f.middleDelay());
            std::fflush(stdout);
        }
    }
    std::printf(
        "\n\nresults and utterances in an hour without speech to the host, beginning late\n");
    constexpr int kSeconds = 1200;
    for (const auto& [name, sound] : backgrounds) {
        for (const double loudness : {100.0, 1000.0}) {
            std::printf("%-30s",
                        (name + ", " + std::to_string(static_cast<int>(loudness))).c_str());
            for (const std::string& way : ways) {
                Background room(&sound, loudness, kHiss);
                Microphone microphone(argv[1], argv[2], way, 0.5f, listen(room, true));
                const int resultN = hearBackground(microphone, room, kSeconds);
                std::printf("%13d %6d", resultN * 3600 / kSeconds,
                            microphone.getUtteranceN() * 3600 / kSeconds);
                std::fflush(stdout);
            }
            std::printf("\n");
        }
    }
    return 0;
} catch (...) {
    return training::reportFailure();
}
