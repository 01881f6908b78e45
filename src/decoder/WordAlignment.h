#pragma once

#include <functional>

#include "hmm/Label.h"
#include "hmm/ScoreCache.h"
#include "hmm/Viterbi.h"

namespace QEL {

/// Finds the states in which the words of an utterance were spoken. It keeps them, since results
/// that are asked for while somebody speaks begin with the same words each time.
class WordAlignment {
public:
    struct Word {
        unsigned int word;  ///< The word's number in the vocabulary.
        int entry;          ///< The word's entry in the dictionary.
        int from;
        int to;  ///< The word's last frame.

        bool operator==(const Word&) const = default;
    };

    /// Writes the words and their states into the label. `aligner` makes a new aligner for the word
    /// with the given number. Alignment is tried with the beam first, then without one. If no path
    /// fits the word's frames, the label gets the word without states.
    void align(const Array<Word>& words, ModelScore beam, ScoreCache* cache,
               const std::function<Ref<Viterbi>(int)>& aligner, Label* label);
    /// Removes all that was kept of the utterance.
    void clear();

private:
    void keepBeginning(const Array<Word>& words);
    void alignWord(const Word& word, ModelScore beam, ScoreCache* cache,
                   const std::function<Ref<Viterbi>()>& aligner);

    Array<Word> words_;
    Label states_{String(), INT_MAX};
};

}  // namespace QEL
