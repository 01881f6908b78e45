// Whether a recognizer that learns its speakers' voices for months still hears them:
//
//     learn-voices RECOGNIZERS DATA [UTTERANCES [GRAMMAR...]]
//
// Some real people whom it wasn't trained on and some synthetic voices, from what
// training/data/get-people and get-voices made in DATA, say their shortest phrases again and again,
// by default 10,000 times each. They walk from room to room with it. The recognizer listens for all
// these phrases, and for those of grammars. It learns what it hears, right or wrong, as devices do,
// but for a fifth of the phrases: those must not become worse while others are learnt. Voices are
// stored and read again.
//
// Prints how many of each thousand utterances were misheard, all thousands being the same, behind
// what a recognizer mishears that doesn't learn. The numbers must not rise.
//
// It runs on all processors; `taskset -c 0,1` leaves the others alone.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include "base/FileInputStream.h"
#include "recognition/DbUserProfile.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/ResourceManager.h"
#include "recognition/SpeakerManager.h"
#include "recognition/TessaronInit.h"
#include "training/Corpus.h"
#include "training/Failure.h"
#include "training/SampleVector.h"
#include "training/Surroundings.h"
#include "util/Db.h"

using namespace QEL;

namespace {

constexpr std::size_t kVoicesPerList = 3;
constexpr std::size_t kPhrasesPerVoice = 20;
constexpr std::size_t kLongestPhrase = 4;
/// One of five phrases isn't learnt.
constexpr std::size_t kUnknownPhrase = 5;
constexpr int kThousand = 1000;
/// Results with a lower confidence count as noise. Devices don't learn from them.
constexpr float kConfidenceLevel = 0.5f;
/// How many utterances are said in a room. Then the recognizer learns from them, and the next room
/// follows.
constexpr int kRoomN = 50;
constexpr int kUtterancesUntilRestart = 500;

using Samples = std::vector<short>;

/// The surroundings of a speaker: a place in a room, and its noise.
class Room {
public:
    Room(const std::vector<Samples>& noises, unsigned number) : number_(static_cast<int>(number)) {
        std::mt19937 random(number);
        const auto between = [&](float low, float high) {
            return std::uniform_real_distribution<float>(low, high)(random);
        };
        isFar_ = random() % 4 == 0;
        loudness_ = std::pow(10.0f, between(-12, 3) / 20);
        noise_ = &noises[random() % noises.size()];
        noiseRatio_ =
            std::pow(10.0f, -(random() % 2 == 0 ? between(12, 25) : between(25, 50)) / 20);
    }
    /// Returns the words as they are heard there. Before and behind them, there is some more time
    /// that sounds like the recording's ends.
    Samples hear(const Samples& said, std::mt19937& random) const {
        constexpr std::size_t kBefore = 4800;
        constexpr std::size_t kBehind = 6400;
        const std::size_t edgeN = std::min<std::size_t>(said.size(), 800);
        Samples heard;
        const auto mirrored = [&](std::size_t i) {
            return i / edgeN % 2 == 0 ? i % edgeN : edgeN - 1 - i % edgeN;
        };
        for (std::size_t i = kBefore; i > 0; --i) heard.push_back(said[mirrored(i - 1)]);
        heard.insert(heard.end(), said.begin(), said.end());
        for (std::size_t i = 0; i < kBehind; ++i) {
            heard.push_back(said[said.size() - 1 - mirrored(i)]);
        }
        if (isFar_) heard = training::acrossRoom(heard, number_);
        const float gain = noiseRatio_ * levelOf(said) / std::max(levelOf(*noise_), 1.0f);
        std::size_t at = random() % noise_->size();
        for (short& x : heard) {
            const float sum = static_cast<float>(x) + gain * static_cast<float>((*noise_)[at]);
            x = saturate<short>(loudness_ * sum);
            at = (at + 1) % noise_->size();
        }
        return heard;
    }

private:
    static float levelOf(const Samples& samples) {
        double sum = 0;
        for (const short x : samples) sum += std::pow(double(x), 2);
        return static_cast<float>(
            std::sqrt(sum / double(std::max<std::size_t>(samples.size(), 1))));
    }

    int number_;
    bool isFar_;
    float loudness_;
    float noiseRatio_;
    const Samples* noise_;
};

/// A recognizer and its speaker.
class Device {
public:
    Device(const std::string& directory, const std::string& profiles)
        : resources_(ResourceManager::construct(directory.c_str())),
          recognizer_(RecognizerSync::construct("en", resources_.get())),
          context_(checkedCast<RecognizerContextGrammar>(recognizer_->getContexts()[0].get())) {
        Db((directory + "/profiles").c_str()).copyTo(profiles.c_str());
        store_ = SpeakerManagerFactory::construct(profiles.c_str());
        start();
    }

    bool knows(const training::Utterance& phrase) const {
        return phrase.words.size() <= kLongestPhrase &&
               std::all_of(phrase.words.begin(), phrase.words.end(), [&](const std::string& word) {
                   return context_->getDictionary()->isDefined(word.c_str());
               });
    }
    void listenFor(const std::vector<std::string>& grammars) {
        for (const std::string& grammar : grammars) {
            training::addGrammar(*context_, Ref(new FileInputStream(grammar.c_str())).get());
        }
        context_->setActive(true);
    }
    void start() { recognizer_->setUserProfile(store_->getUserProfile("somebody").get()); }
    void stop() { store_->saveUserProfile(recognizer_->getUserProfile().get()); }
    bool hears(const Samples& samples, const std::vector<std::string>& words, bool learns) {
        if (learns) recognizer_->enableAdaptation();
        recognizer_->setAudioSource(Ref(new training::SampleVector(samples, 16000)).get());
        std::vector<std::string> heard;
        while (!recognizer_->isFinished()) {
            for (const Ref<IRecognizerContext>& result : recognizer_->decode(-1, false)) {
                const int n = result->getTokenN();
                if (n == 0 || result->getConfidence() < kConfidenceLevel) continue;
                for (int i = 0; i < n; ++i) {
                    heard.emplace_back(result->getWrittenForm(static_cast<unsigned>(i)).utf8());
                }
                if (learns) result->tokenCorrection(true, 0, static_cast<unsigned>(n), String());
            }
        }
        return heard == words;
    }
    void learn() { recognizer_->performAdaptation(); }

private:
    Ref<ResourceManager> resources_;
    Ref<RecognizerSync> recognizer_;
    RecognizerContextGrammar* context_;
    Ref<ISpeakerManager> store_;
};

struct Speaker {
    std::string name;
    std::string wavs;
    std::vector<training::Utterance> phrases;
};

/// Returns those speakers of a list who say most of the phrases.
std::vector<Speaker> listSpeakers(const Device& device, const std::string& list,
                                  const std::string& wavs) {
    std::map<std::string, Speaker> byName;
    for (const training::Utterance& u : training::listUtterances({list}, wavs)) {
        // Synthetic voices have ids like "voices/en-us+f2/commands/stop", real ones like
        // "librispeech-84/3". Other ids with "voices/" are real voices that were changed; these are
        // left out.
        const bool isSynthetic = u.id.starts_with("voices/en");
        if ((!isSynthetic && u.id.starts_with("voices/")) || !device.knows(u)) continue;
        const std::size_t start = isSynthetic ? 7 : 0;
        const std::string name = u.id.substr(start, u.id.find('/', start) - start);
        Speaker& speaker = byName.try_emplace(name, Speaker{name, wavs, {}}).first->second;
        speaker.phrases.push_back(u);
    }
    std::vector<Speaker> speakers;
    for (auto& [name, speaker] : byName) speakers.push_back(std::move(speaker));
    std::stable_sort(speakers.begin(), speakers.end(), [](const Speaker& a, const Speaker& b) {
        return a.phrases.size() > b.phrases.size();
    });
    speakers.resize(std::min(speakers.size(), kVoicesPerList));
    for (Speaker& speaker : speakers) {
        speaker.phrases.resize(std::min(speaker.phrases.size(), kPhrasesPerVoice));
    }
    return speakers;
}

/// Writes a grammar with all phrases of the speakers.
void writeGrammar(const std::vector<Speaker>& speakers, const std::string& path) {
    std::ofstream out(path);
    out << "#JSGF V1.0; grammar said; public <said> = <VOID>";
    for (const Speaker& speaker : speakers) {
        for (const training::Utterance& phrase : speaker.phrases) {
            out << "\n|";
            for (const std::string& word : phrase.words) out << ' ' << word;
        }
    }
    out << ";\n";
}

std::vector<Samples> readNoises(const std::string& directory) {
    std::vector<Samples> noises;
    std::vector<std::string> paths;
    for (const auto& file : std::filesystem::directory_iterator(directory)) {
        paths.push_back(file.path());
    }
    std::sort(paths.begin(), paths.end());
    for (const std::string& path : paths) noises.push_back(training::readWav(path));
    return noises;
}

/// Returns how many utterances of each thousand were recognised wrongly.
std::vector<int> countErrors(Device& device, const Speaker& speaker,
                             const std::vector<Samples>& noises, int utteranceN, bool learns) {
    std::vector<Samples> recordings;
    for (const training::Utterance& u : speaker.phrases) {
        recordings.push_back(training::readWav(speaker.wavs + "/" + u.id + ".wav"));
    }
    std::vector<int> errors(std::size_t((utteranceN + kThousand - 1) / kThousand));
    std::mt19937 random;
    for (int i = 0; i < utteranceN; ++i) {
        // Begin again with the same random numbers, so that each thousand has the same phrases and
        // rooms.
        if (i % kThousand == 0) random.seed(1);
        const Room room(noises, static_cast<unsigned>(i % kThousand / kRoomN));
        const std::size_t k = random() % recordings.size();
        const Samples heard = room.hear(recordings[k], random);
        const bool isTaught = learns && k % kUnknownPhrase != 0;
        if (!device.hears(heard, speaker.phrases[k].words, isTaught)) {
            ++errors[std::size_t(i / kThousand)];
        }
        if (!learns || (i + 1) % kRoomN != 0) continue;
        device.learn();
        if ((i + 1) % kUtterancesUntilRestart != 0) continue;
        device.stop();
        device.start();
    }
    return errors;
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 3) {
        std::fprintf(stderr, "usage: %s RECOGNIZERS DATA [UTTERANCES [GRAMMAR...]]\n", argv[0]);
        return 2;
    }
    const int utteranceN = argc > 3 ? std::atoi(argv[3]) : 10 * kThousand;
    TessaronInit();
    const std::string data = argv[2];
    std::string folder = (std::filesystem::temp_directory_path() / "learn-voices.XXXXXX").string();
    if (!mkdtemp(folder.data())) throw std::runtime_error("can't make " + folder);
    const auto makeDevice = [&](const std::string& name) {
        return Device(argv[1], folder + "/" + name);
    };
    std::vector<Speaker> speakers;
    {
        const Device device = makeDevice("nobody");
        speakers = listSpeakers(device, data + "/people/judge.txt", data + "/people");
        for (Speaker& s : listSpeakers(device, data + "/voices.txt", data + "/wav")) {
            speakers.push_back(std::move(s));
        }
    }
    std::vector<std::string> grammars(argv + std::min(argc, 4), argv + argc);
    grammars.push_back(folder + "/said.jsgf");
    writeGrammar(speakers, grammars.back());
    const std::vector<Samples> noises = readNoises(data + "/noise");
    training::parallel(static_cast<int>(speakers.size()), [&](int i) {
        const Speaker& speaker = speakers[std::size_t(i)];
        std::string line;
        try {
            Device device = makeDevice(speaker.name);
            device.listenFor(grammars);
            for (const bool learns : {false, true}) {
                const int n = learns ? utteranceN : std::min(utteranceN, kThousand);
                for (const int errors : countErrors(device, speaker, noises, n, learns)) {
                    line += " " + std::to_string(errors);
                }
                if (!learns) line += ":";
            }
        } catch (const Exception& e) {
            line += std::string(" ") + e.getName() + ": " + e.message();
        }
        std::printf("%s, %zu phrases:%s\n", speaker.name.c_str(), speaker.phrases.size(),
                    line.c_str());
        std::fflush(stdout);
    });
    std::filesystem::remove_all(folder);
    return 0;
} catch (...) {
    return training::reportFailure();
}
