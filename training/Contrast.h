#pragma once

#include <array>
#include <map>
#include <vector>

#include "training/ContextTrees.h"
#include "training/Mixture.h"

namespace training {

/// A phone of a recording.
struct SpokenPhone {
    int phone;
    Place place;
    std::array<int, ContextTrees::kStateN> ends;  ///< By state the frame behind it.
};

/// A recording with the phones that were said.
struct Spoken {
    Utterance frames;
    std::vector<SpokenPhone> phones;
};

/// Makes words that were said fit better than words that sound like them.
class Contrast {
public:
    Contrast(const PublicModel& source, const ContextTrees& trees, const Lexicon& lexicon,
             const std::vector<Spoken>& recordings);

    void improve(std::vector<Mixture>& models) const;

private:
    using Pronunciation = std::vector<int>;

    /// A word of a recording: some phones between two others.
    struct Word {
        const Spoken* recording;
        std::size_t from;
        std::size_t to;
        const Pronunciation* said;
    };
    /// How much better a model is to fit a frame of a word; below 0, how much worse.
    struct Wish {
        int model;
        int frame;
        float weight;
    };
    class Search;

    void findRivals(const PublicModel& source);
    std::vector<Wish> compare(const Word& word, Search& search) const;

    const ContextTrees& trees_;
    const Lexicon& lexicon_;
    std::vector<Word> words_;
    /// By what was said the words most like it.
    std::map<Pronunciation, std::vector<Pronunciation>> rivals_;
};

}  // namespace training
