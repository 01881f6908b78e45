#include "decoder/WordAlignment.h"

#include "base/Log.h"

namespace QEL {

void alignWord(Label* label, unsigned int word, int from, int to, ModelScore beam,
               ScoreCache* cache, const std::function<Ref<Viterbi>()>& aligner) {
    (*label)[label->addFrame(from)].word = word;
    for (const ModelScore tried : {beam, WORSTSCORE}) {
        const Ref<Viterbi> viterbi = aligner();
        viterbi->beam = tried;
        for (int t = from; t <= to; ++t) viterbi->process(t, cache);
        if (viterbi->backtrace(to, label) < WORSTSCORE) return;
        if (to > from) label->clear(from + 1, to);
        *Log::getInfo() << (tried == WORSTSCORE
                                ? "WARNING! Alignment failed."
                                : "WARNING! had to rerun viterbi with bigger beams.")
                        << "\n";
    }
}

}  // namespace QEL
