#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/Ref.h"
#include "feature/Feature.h"
#include "recognition/IDictionary.h"
#include "recognition/IRecognizerContext.h"

namespace training {

/// The number of values of a frame. It consists of cepstra, then the first and then the second
/// differences of the lower ones. Differences of higher cepstra are left out, since they hardly
/// help to tell sounds apart.
inline constexpr int kCepstrumN = 13;
inline constexpr int kDifferenceN = 8;
inline constexpr int kDimN = kCepstrumN + 2 * kDifferenceN;
/// The number of values if all differences are there.
inline constexpr int kWholeDimN = 3 * kCepstrumN;
/// Converts the index of a value to its index in a frame with all differences.
constexpr std::size_t placeInWhole(std::size_t d) {
    return d < kCepstrumN + kDifferenceN ? d : d + kCepstrumN - kDifferenceN;
}

/// The frequency bands from which the cepstra are computed: their number, and their limits in Hz.
inline constexpr int kBandN = 25;
inline constexpr int kLowestBand = 180;
inline constexpr int kHighestBand = 7200;

/// A recording with its words and features. There is a row of `dimN` features for each frame.
struct Utterance {
    std::string id;
    std::vector<std::string> words;
    std::vector<float> features;
    int dimN = kDimN;

    /// The words with blanks between them.
    std::string text() const;
    int frameN() const { return static_cast<int>(features.size()) / dimN; }
    const float* frame(int t) const { return features.data() + std::ptrdiff_t{t} * dimN; }
};

/// The recordings of a speaker.
struct Voice {
    std::string wavs;
    std::vector<Utterance> utterances;
};

/// The pronunciations of words. Phones have numbers in the order of their names; the last one is
/// silence.
class Lexicon {
public:
    explicit Lexicon(const std::string& path);

    int phoneN() const { return static_cast<int>(phones.size()); }
    int silence() const { return phoneN() - 1; }
    const std::vector<std::vector<int>>& pronunciationsOf(const std::string& word) const;

    std::vector<std::string> phones;
    std::map<std::string, std::vector<std::vector<int>>> words;
};

/// What to do with words that the dictionary has already: keep their pronunciations, or add further
/// ones.
enum class Known { Keep, Extend };
/// Adds the words of the lexicon to the dictionary.
void addWords(QEL::IDictionary& dictionary, const Lexicon& lexicon, Known known = Known::Keep);

/// Adds a JSGF grammar to the context and enables it.
void addGrammar(QEL::IRecognizerContextGrammar& context, QEL::IInputStream* jsgf);

/// Makes the stages of the front end that turn speech at 16 kHz into cepstra, 100 times a second.
QEL::Ref<QEL::Feature> makeCepstra(unsigned cepstrumN = kCepstrumN);
QEL::Ref<QEL::Feature> addDifferences(QEL::Feature* cepstra, int differenceN = kDifferenceN);

/// Computes the features of a recording: a row of `kDimN` values for each frame. With another
/// `differenceN`, rows are longer or shorter.
std::vector<float> featuresOf(std::vector<short> samples, int differenceN = kDifferenceN);

/// Reads the samples of a WAV file, or of a file that contains only samples.
std::vector<short> readWav(const std::string& path);

/// Reads lists of recordings. Each line has the id of a recording and its words. Recordings without
/// a file are left out.
std::vector<Utterance> listUtterances(const std::vector<std::string>& lists,
                                      const std::string& wavs);
/// Reads a list and sorts the recordings by speaker. Ids begin with the speaker's name.
std::vector<Voice> listVoices(const std::string& list, const std::string& wavs);
/// Reads lists of recordings and computes the features of each.
std::vector<Utterance> readUtterances(const std::vector<std::string>& lists,
                                      const std::string& wavs);

/// Calls f(i) for each i from 0 to n - 1, on all processors.
void parallel(int n, const std::function<void(int)>& f);

}  // namespace training
