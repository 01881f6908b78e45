#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "base/Ref.h"
#include "feature/Feature.h"
#include "recognition/IDictionary.h"

namespace training {

/// A frame has cepstra, then their first and their second differences.
inline constexpr int kCepstrumN = 13;
inline constexpr int kDimN = 3 * kCepstrumN;

/// A recording with its words and its features, a row of `kDimN` for each frame.
struct Utterance {
    std::string id;
    std::vector<std::string> words;
    std::vector<float> features;

    int frameN() const { return static_cast<int>(features.size()) / kDimN; }
    const float* frame(int t) const { return features.data() + std::size_t(t) * kDimN; }
};

/// Pronunciations by word. Phones are numbered by their names; the last one is silence.
class Lexicon {
public:
    explicit Lexicon(const std::string& path);

    int phoneN() const { return static_cast<int>(phones.size()); }
    int silence() const { return phoneN() - 1; }
    const std::vector<std::vector<int>>& pronunciationsOf(const std::string& word) const;

    std::vector<std::string> phones;
    std::map<std::string, std::vector<std::vector<int>>> words;
};

/// Adds the words that a dictionary lacks.
void addWords(QEL::IDictionary& dictionary, const Lexicon& lexicon);

/// What turns 16 kHz speech into cepstra, 100 times a second.
QEL::Ref<QEL::Feature> makeCepstra();
QEL::Ref<QEL::Feature> addDifferences(QEL::Feature* cepstra);

/// A row of `kDimN` values for each frame of a recording.
std::vector<float> featuresOf(std::vector<short> samples);

/// The samples of a WAV file, or of a file that holds nothing else.
std::vector<short> readWav(const std::string& path);

/// The recordings of lists, which have lines of an id and its words, as far as they exist.
std::vector<Utterance> listUtterances(const std::vector<std::string>& lists,
                                      const std::string& wavs);
/// The same with features.
std::vector<Utterance> readUtterances(const std::vector<std::string>& lists,
                                      const std::string& wavs);

/// The ids of one tenth of each list's recordings: for judging, not for training.
std::set<std::string> tenthOf(const std::vector<std::string>& lists, int tenth);

/// Runs f(i) for i below n on all processors.
void parallel(int n, const std::function<void(int)>& f);

}  // namespace training
