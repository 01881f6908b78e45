#pragma once

#include "recognition/RecognizerContext.h"

namespace QEL {

/// A context that takes part in the present utterance, with its search.
struct ActiveDecoder {
    Ref<DecoderBase> decoder_;
    Ref<RecognizerContext> context_;
    /// Its place in the last regular comparison. The array's order also changes whenever results
    /// are asked for.
    int place_;
    Ref<EngineResultContainer> result_{};
    ModelScore score_{0};  ///< The score by which the contexts are ranked.
    int wordN_ = 0;
    ModelScore scoreOffset_{0};
    /// The frame in which the search was started again; 0 if it runs from the beginning.
    int revivalFrameX_ = 0;
    // Only for a search that was started again: the frames since then, as far as they were needed.
    Ref<ScoreCache> scoreCache_{};
    int cachedFrameN_ = 0;

    bool isRevived() const { return revivalFrameX_ > 0; }
};

/// Compares the contexts that listen to the same utterance. If a context has heard fewer frames
/// than the others, the missing ones cost it as much as silence.
class ContextArbiter {
public:
    void beginUtterance() { silenceSums_.resize(0); }
    void addFrame(ModelScore silenceScore) {
        silenceSums_.pushBack((silenceSums_.empty() ? 0 : silenceSums_.back()) +
                              silenceScore.raw());
    }
    int getFrameN() const { return silenceSums_.size(); }

    /// Whether the hypothesis has words, but silence fits the audio as well. `firstFrame` is the
    /// frame in which the hypothesis began.
    bool isSilence(const Hypo& hypo, int firstFrame) const;
    /// Sorts the contexts, the best first. `beam` is that of the hypotheses.
    void arbiter(Array<ActiveDecoder>& decoders, ModelScore beam) const;
    /// Returns the first context that is too much worse than the best one to go on, or null.
    static ActiveDecoder* findFallenBehind(Array<ActiveDecoder>& decoders, int frameX);
    /// The cost of silence in the frames `from` to `to`, including both.
    long long getArbiterSilencePadding(int from, int to) const;

private:
    Array<long long> silenceSums_;  // For each frame of the utterance the cost of silence up to it.
};

}  // namespace QEL
