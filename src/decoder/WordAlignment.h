#pragma once

#include <functional>

#include "hmm/Label.h"
#include "hmm/ScoreCache.h"
#include "hmm/Viterbi.h"

namespace QEL {

/// Finds the states in which the words of an utterance were spoken. Keeps them: results that are
/// asked for while somebody speaks begin with the same words each time.
class WordAlignment {
public:
    struct Word {
        unsigned int word;  ///< Of the vocabulary.
        int entry;          ///< Of the dictionary.
        int from;
        int to;  ///< The last frame.

        bool operator==(const Word&) const = default;
    };

    /// Writes the words into the label, and their states. `aligner` makes a fresh aligner for the
    /// word with this number. When no path fits a word's frames, which is tried with the beam and
    /// then without one, the label gets only the word.
    void align(const Array<Word>& words, ModelScore beam, ScoreCache* cache,
               const std::function<Ref<Viterbi>(int)>& aligner, Label* label);
    /// Forgets the utterance.
    void clear();

private:
    void keepBeginning(const Array<Word>& words);
    void alignWord(const Word& word, ModelScore beam, ScoreCache* cache,
                   const std::function<Ref<Viterbi>()>& aligner);

    Array<Word> words_;
    Label states_{String(), INT_MAX};
};

}  // namespace QEL
