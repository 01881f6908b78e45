// Finds the phones in what `make-frames` wrote anew, with a network that has learnt from them:
//
//     align-phones DATA LISTS FRAMES [MODELS]
//
// FRAMES/costs has what each frame of the recordings as they are costs, a 16-bit number for each
// state of each phone, times kCostScale. FRAMES/labels and FRAMES/models are written anew.
// FRAMES/phrases gets a line for each few words between pauses: person, number, first frame and end
// in the recording, words.

#include <cstdio>
#include <fstream>
#include <sstream>

#include "recognition/TessaronInit.h"
#include "training/Failure.h"
#include "training/Trainer.h"
#include "training/TrainingSet.h"

namespace {

using namespace training;

constexpr float kCostScale = 256;

/// For each model the number of the phone's state that it belongs to.
std::vector<int> statesOf(const ContextTrees& trees) {
    std::vector<int> states;
    int n = 0;
    for (const ContextTrees::Model& model : trees.models) {
        if (model.name.ends_with(":0") || &model == &trees.models.back()) ++n;
        states.push_back(n - 1);
    }
    return states;
}

struct Recording {
    int person;
    int number;
    int frameN;
    int lead;
    std::size_t firstFrame;  ///< The index of its first frame among all frames of version 0.
};

std::vector<Recording> readRecordings(const std::string& path) {
    std::ifstream in(path);
    if (!in) throw std::runtime_error("can't read " + path);
    std::vector<Recording> recordings;
    std::size_t frameN = 0;
    for (std::string line; std::getline(in, line);) {
        std::istringstream fields(line);
        Recording recording{};
        int version = 0;
        fields >> recording.person >> version >> recording.number >> recording.frameN >>
            recording.lead;
        if (version != 0) continue;
        recording.firstFrame = frameN;
        frameN += std::size_t(recording.frameN);
        recordings.push_back(recording);
    }
    return recordings;
}

std::vector<short> readNumbers(const std::string& path) {
    std::ifstream in(path, std::ios::binary | std::ios::ate);
    if (!in) throw std::runtime_error("can't read " + path);
    std::vector<short> numbers(static_cast<std::size_t>(in.tellg()) / 2);
    in.seekg(0);
    in.read(reinterpret_cast<char*>(numbers.data()),
            static_cast<std::streamsize>(numbers.size() * 2));
    return numbers;
}

/// Some words between two pauses.
struct Phrase {
    int from;
    int to;
    std::vector<std::string> words;
};

std::vector<Phrase> findPhrases(const std::vector<SpokenPhone>& phones,
                                const std::vector<std::string>& words, int silence) {
    constexpr int kPause = 12;
    constexpr std::size_t kMostWords = 6;
    std::vector<Phrase> phrases;
    Phrase phrase{};
    std::size_t word = 0;
    int from = 0;
    const auto end = [&] {
        if (!phrase.words.empty() && phrase.words.size() <= kMostWords) phrases.push_back(phrase);
        phrase = {};
    };
    for (const SpokenPhone& phone : phones) {
        const int to = phone.ends.back();
        if (phone.phone == silence) {
            if (to - from >= kPause) end();
        } else {
            if (phrase.words.empty()) phrase.from = from;
            phrase.to = to;
            if (phone.place == kFirst || phone.place == kOnly)
                phrase.words.push_back(words[word++]);
        }
        from = to;
    }
    end();
    return phrases;
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 4) {
        std::fprintf(stderr, "usage: %s DATA LISTS FRAMES [MODELS]\n", argv[0]);
        return 2;
    }
    const std::string directory = argv[3];
    QEL::TessaronInit();
    const TrainingSet set(argv[1], argv[2], argc > 4 ? std::atoi(argv[4]) : kModelN);
    const Trainer trainer(set.source, set.trees, set.wide);

    const std::vector<int> states = statesOf(set.trees);
    const auto stateN = std::size_t(states.back()) + 1;
    const std::vector<Recording> recordings = readRecordings(directory + "/recordings");
    const std::vector<short> costs = readNumbers(directory + "/costs");
    const Recording& last = recordings.back();
    if (costs.size() != (last.firstFrame + std::size_t(last.frameN)) * stateN) {
        throw std::runtime_error("the costs are of other recordings or models");
    }
    std::vector<std::vector<short>> labels(recordings.size());
    std::vector<std::vector<Phrase>> phrases(recordings.size());
    parallel(static_cast<int>(recordings.size()), [&](int i) {
        const Recording& r = recordings[std::size_t(i)];
        const Voice& person = set.people[std::size_t(r.person)];
        const std::vector<std::string>& words = person.utterances[std::size_t(r.number)].words;
        const std::vector<SpokenPhone> phones = trainer.align(
            words, r.frameN,
            [&](int t, const std::vector<int>& wanted, std::vector<float>& costOf) {
                const short* const frame = &costs[(r.firstFrame + std::size_t(t)) * stateN];
                for (int m : wanted) {
                    costOf[std::size_t(m)] = frame[states[std::size_t(m)]] / kCostScale;
                }
            });
        labels[std::size_t(i)] = trainer.labelsOf(phones, r.frameN);
        phrases[std::size_t(i)] = findPhrases(phones, words, set.lexicon.silence());
    });
    set.writeModels(directory + "/models");
    std::ofstream out(directory + "/labels", std::ios::binary);
    std::size_t lostN = 0;
    for (const std::vector<short>& found : labels) {
        if (!found.empty() && found[0] < 0) ++lostN;
        out.write(reinterpret_cast<const char*>(found.data()),
                  static_cast<std::streamsize>(found.size() * 2));
    }
    std::ofstream listed(directory + "/phrases");
    for (std::size_t i = 0; i < recordings.size(); ++i) {
        const Recording& r = recordings[i];
        for (const Phrase& phrase : phrases[i]) {
            listed << r.person << ' ' << r.number << ' ' << phrase.from - r.lead << ' '
                   << phrase.to - r.lead;
            for (const std::string& word : phrase.words) listed << ' ' << word;
            listed << '\n';
        }
    }
    std::printf("%zu recordings, %zu of them without phones\n", labels.size(), lostN);
    return 0;
} catch (...) {
    return training::reportFailure();
}
