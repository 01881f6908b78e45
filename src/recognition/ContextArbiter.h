#pragma once

#include "recognition/RecognizerContext.h"

namespace QEL {

/// A context that takes part in the utterance.
struct ActiveDecoder {
    Ref<DecoderBase> decoder_;
    Ref<RecognizerContext> context_;
    int place_;  ///< In the last comparison; results may be asked for at any time in between.
    Ref<EngineResultContainer> result_{};
    ModelScore score_{0};  ///< By which they are ranked.
    int wordN_ = 0;
    ModelScore scoreOffset_{0};
    int revivalFrameX_ = 0;  ///< The frame in which it started; 0 from the beginning.
    // After a revival the frames since then, as far as somebody has needed them.
    Ref<ScoreCache> scoreCache_{};
    int cachedFrameN_ = 0;

    bool isRevived() const { return revivalFrameX_ > 0; }
};

/// Compares the contexts that listen to the same utterance. Whoever has heard less of it than the
/// others is charged with silence.
class ContextArbiter {
public:
    void beginUtterance() { silenceSums_.resize(0); }
    void addFrame(ModelScore silenceScore) {
        silenceSums_.pushBack((silenceSums_.empty() ? 0 : silenceSums_.back()) +
                              silenceScore.raw());
    }
    int getFrameN() const { return silenceSums_.size(); }

    /// Whether a hypothesis that began in the frame has words, but silence fits as well.
    bool isSilence(const Hypo& hypo, int firstFrame) const;
    /// Puts the best first. The beam is that of the hypotheses.
    void arbiter(Array<ActiveDecoder>& decoders, ModelScore beam) const;
    /// The first decoder that is too far behind the best one to go on, or null.
    static ActiveDecoder* findFallenBehind(Array<ActiveDecoder>& decoders, int frameX);
    /// What silence costs from one frame to another, both included.
    long long getArbiterSilencePadding(int from, int to) const;

private:
    Array<long long> silenceSums_;  // Up to each frame of the utterance.
};

}  // namespace QEL
