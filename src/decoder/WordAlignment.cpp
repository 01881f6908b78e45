#include "decoder/WordAlignment.h"

#include <algorithm>

#include "base/Log.h"

namespace QEL {

void WordAlignment::clear() {
    words_.resize(0);
    states_.clear(0, INT_MAX);
}

/// Keeps the first words that are the same as last time, without the last of them: its states
/// depend on the next word, which may be another one now.
void WordAlignment::keepBeginning(const Array<Word>& words) {
    const auto [known, same] =
        std::mismatch(words_.begin(), words_.end(), words.begin(), words.end());
    const int n = std::max(static_cast<int>(known - words_.begin()) - 1, 0);
    if (n < words_.size()) states_.clear(words_[n].from, INT_MAX);
    words_.resize(n);
}

void WordAlignment::align(const Array<Word>& words, ModelScore beam, ScoreCache* cache,
                          const std::function<Ref<Viterbi>(int)>& aligner, Label* label) {
    keepBeginning(words);
    for (int i = words_.size(); i < words.size(); ++i) {
        alignWord(words[i], beam, cache, [&] { return aligner(i); });
        words_.pushBack(words[i]);
    }
    for (int i = 0; i < states_.getSize(); ++i) {
        const LabelItem& item = std::as_const(states_)[i];
        (*label)[label->addFrame(item.frame)] = item;
    }
}

void WordAlignment::alignWord(const Word& word, ModelScore beam, ScoreCache* cache,
                              const std::function<Ref<Viterbi>()>& aligner) {
    states_[states_.addFrame(word.from)].word = word.word;
    for (const ModelScore tried : {beam, WORSTSCORE}) {
        const Ref<Viterbi> viterbi = aligner();
        viterbi->beam = tried;
        for (int t = word.from; t <= word.to; ++t) viterbi->process(t, cache);
        if (viterbi->backtrace(word.to, &states_) < WORSTSCORE) return;
        if (word.to > word.from) states_.clear(word.from + 1, word.to);
        *Log::getInfo() << (tried == WORSTSCORE
                                ? "WARNING! Alignment failed."
                                : "WARNING! had to rerun viterbi with bigger beams.")
                        << "\n";
    }
}

}  // namespace QEL
