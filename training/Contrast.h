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
    std::array<int, ContextTrees::kStateN> ends;  ///< For each state the first frame behind it.
};

/// A recording with the phones that were said.
struct Spoken {
    Utterance frames;
    std::vector<SpokenPhone> phones;
};

/// Teaches models to tell words from those that sound like them.
///
/// Each word of the recordings competes with its rivals: the words of the lexicon that sound most
/// like it. All are searched in the same frames, between the same neighbours. The closer a rival
/// comes, the more the models on the word's path move towards these frames, and those on the
/// rival's path away from them. Where both paths go through the same model, it stays as it is.
class Contrast {
public:
    Contrast(const PublicModel& source, const ContextTrees& trees, const Lexicon& lexicon,
             const std::vector<Spoken>& recordings);

    /// The models are those of the trees, in the same order.
    void improve(std::vector<Mixture>& models) const;

private:
    using Pronunciation = std::vector<int>;

    /// A word of a recording. There is a phone before it and one behind it.
    struct Word {
        const Spoken* recording;
        std::size_t from;  // Its first phone.
        std::size_t to;    // The phone behind it.
        const Pronunciation* said;
    };
    /// A frame that a model should fit better, or worse.
    struct Wish {
        int model;
        Mixture::Weighted frame;
    };
    class Search;

    void findRivals(const PublicModel& source);
    /// What would help the word against its rivals.
    std::vector<Wish> compare(const Word& word, Search& search) const;

    const ContextTrees& trees_;
    const Lexicon& lexicon_;
    std::vector<Word> words_;
    /// For each word that was said, the other words that sound most like it.
    std::map<Pronunciation, std::vector<Pronunciation>> rivals_;
};

}  // namespace training
