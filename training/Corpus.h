#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "base/Ref.h"
#include "feature/Feature.h"
#include "recognition/IDictionary.h"
#include "recognition/IRecognizerContext.h"

namespace training {

/// A frame has cepstra, then the first and the second differences of the lower ones. Those of the
/// higher ones hardly tell sounds apart.
inline constexpr int kCepstrumN = 13;
inline constexpr int kDifferenceN = 8;
inline constexpr int kDimN = kCepstrumN + 2 * kDifferenceN;
/// With the differences of all.
inline constexpr int kWholeDimN = 3 * kCepstrumN;
/// Where a value of a frame stands in one with all differences.
constexpr std::size_t placeInWhole(std::size_t d) {
    return d < kCepstrumN + kDifferenceN ? d : d + kCepstrumN - kDifferenceN;
}

/// The bands behind the cepstra: how many, and in Hz from where to where.
inline constexpr int kBandN = 25;
inline constexpr int kLowestBand = 180;
inline constexpr int kHighestBand = 7200;

/// A recording with its words and its features, a row of `dimN` for each frame.
struct Utterance {
    std::string id;
    std::vector<std::string> words;
    std::vector<float> features;
    int dimN = kDimN;

    /// The words with blanks between.
    std::string text() const;
    int frameN() const { return static_cast<int>(features.size()) / dimN; }
    const float* frame(int t) const { return features.data() + std::ptrdiff_t{t} * dimN; }
};

/// Recordings of one voice.
struct Voice {
    std::string wavs;
    std::vector<Utterance> utterances;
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

/// Whether words that a dictionary has keep their pronunciations or get further ones.
enum class Known { Keep, Extend };
/// Adds the words that a dictionary lacks.
void addWords(QEL::IDictionary& dictionary, const Lexicon& lexicon, Known known = Known::Keep);

/// Adds a grammar in JSGF and enables it.
void addGrammar(QEL::IRecognizerContextGrammar& context, QEL::IInputStream* jsgf);

/// What turns 16 kHz speech into cepstra, 100 times a second.
QEL::Ref<QEL::Feature> makeCepstra(unsigned cepstrumN = kCepstrumN);
QEL::Ref<QEL::Feature> addDifferences(QEL::Feature* cepstra, int differenceN = kDifferenceN);

/// A row of `kDimN` values for each frame of a recording, or of more with more differences.
std::vector<float> featuresOf(std::vector<short> samples, int differenceN = kDifferenceN);

/// The samples of a WAV file, or of a file that holds nothing else.
std::vector<short> readWav(const std::string& path);

/// The recordings of lists, which have lines of an id and its words, as far as they exist.
std::vector<Utterance> listUtterances(const std::vector<std::string>& lists,
                                      const std::string& wavs);
/// The voices of a list, whose ids begin with their names.
std::vector<Voice> listVoices(const std::string& list, const std::string& wavs);
/// The recordings with features.
std::vector<Utterance> readUtterances(const std::vector<std::string>& lists,
                                      const std::string& wavs);

/// The ids of one tenth of each list's recordings: for judging, not for training.
std::set<std::string> tenthOf(const std::vector<std::string>& lists, int tenth);

/// Runs f(i) for i below n on all processors.
void parallel(int n, const std::function<void(int)>& f);

}  // namespace training
