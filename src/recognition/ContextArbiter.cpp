/*
 * Compares searches that run on the same utterance by cost, where lower is better. `arbiter` ranks
 * them and stores their scores and word counts, `findFallenBehind` picks one to give up, and
 * `isSilence` tests a hypothesis against plain silence. Ranking and the silence test rest on
 * running sums of the silence cost, so `beginUtterance` must come first and `addFrame` once for
 * each frame, in order. Raw scores are fixed-point numbers with 256 for 1.
 */
#include "recognition/ContextArbiter.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

namespace {

void skipFillerHypoItems(const Hypo& hypo, int& i) {
    while (i < hypo.items.size() && hypo.items[i].isFiller) ++i;
}

/// Whether both hypotheses have the same words, without fillers. The words are compared as texts,
/// since their dictionaries number them differently.
bool isIdenticalNonFillerHypo(const Hypo& a, const Hypo& b) {
    // Each index skips its own fillers, so a word, a noise and a word equal the same two words
    // without the noise. If `a` ends first, `b` must have ended too; the end of `b` is tested
    // before its word is fetched.
    for (int i = 0, j = 0;; ++i, ++j) {
        skipFillerHypoItems(a, i);
        skipFillerHypoItems(b, j);
        if (i >= a.items.size()) return j >= b.items.size();
        if (j >= b.items.size() || a.getWord(static_cast<unsigned short>(i)) !=
                                       b.getWord(static_cast<unsigned short>(j))) {
            return false;
        }
    }
}

bool isOfKind(const RecognizerContext& context, const char* suffix) {
    const std::string_view name = context.getClass()->name;
    return name.ends_with(suffix);
}

// A dead search is caught before the offset is added, since a negative offset could make it look
// alive. The sum is formed in 64 bits and then saturated, so it can't wrap.
ModelScore comparisonScore(const ActiveDecoder& d) {
    const ModelScore score = d.decoder_->getAcousticPortionOfBestScore();
    if (score >= WORSTSCORE || d.decoder_->getBestScore() >= WORSTSCORE) return WORSTSCORE;
    return ModelScore::fromRawSaturated(std::int64_t{score.raw()} + d.scoreOffset_.raw());
}

}  // namespace

ActiveDecoder* ContextArbiter::findFallenBehind(Array<ActiveDecoder>& decoders, int frameX) {
    if (decoders.size() < 2) return nullptr;
    ModelScore best = WORSTSCORE;
    ModelScore activeBeam(0);
    Array<ModelScore> scores;
    for (const ActiveDecoder& d : decoders) {
        const ModelScore score = comparisonScore(d);
        scores.pushBack(score);
        // A search that was started again can be given up, but it never sets the mark for the
        // others.
        if (d.isRevived() || score >= best) continue;
        best = score;
        activeBeam = ModelScore(d.context_->getActiveDecoderBeamWidth());
    }
    for (int i = 0; i < decoders.size(); ++i) {
        const RecognizerContext& context = *decoders[i].context_;
        const ModelScore passiveBeam(context.getPassiveDecoderBeamWidth());
        const ModelScore score = scores[i];
        const std::int64_t behind = std::int64_t{score.raw()} - best.raw();
        // To be given up, a search must be behind by more than the active beam of the best context
        // and also more than its own passive beam. With beams of 50 and 80, one that is 70 behind
        // stays and one that is 90 behind is returned. A negative passive beam exempts a context.
        if (passiveBeam < ModelScore(0) || behind <= activeBeam.raw() ||
            behind <= passiveBeam.raw()) {
            continue;
        }
        *Log::getInfo() << "   Pruned decoder '" << context.getName() << "' frameX=" << frameX
                        << " bestScore=" << best.toFloat() << " decoderScore=" << score.toFloat()
                        << "\n";
        // Points into the caller's array, so it is valid only until that array changes.
        return &decoders[i];
    }
    return nullptr;
}

long long ContextArbiter::getArbiterSilencePadding(int from, int to) const {
    // An empty range is settled before the assertions, so `from` may lie one behind the last
    // frame.
    if (from > to) return 0;
    const int n = silenceSums_.size();
    QEL_ASSERT_AS(0 <= from && from < n, "0<=from && from<(Int)silenceScoresForArbiter_.size()");
    QEL_ASSERT_AS(0 <= to && to < n, "0<=to && to <(Int)silenceScoresForArbiter_.size()");
    // With sums of 5, 12 and 20, frames 1 to 2 cost 20 - 5 = 15.
    return silenceSums_[to] - (from > 0 ? silenceSums_[from - 1] : 0);
}

bool ContextArbiter::isSilence(const Hypo& hypo, int firstFrame) const {
    // How much more all pauses together may cost than silence. A path through silence costs a
    // little more than silence itself; in a long pause this could become more than what words gain.
    constexpr ModelScore kMostOfPauses(60);
    if (silenceSums_.empty()) return false;
    const auto silenceOf = [&](int from, int to) {
        // Items count frames from the start of their own search, while the sums count from the
        // start of the utterance.
        return getArbiterSilencePadding(firstFrame + from, firstFrame + to);
    };
    long long cost = 0;
    bool hasWords = false;
    for (const HypoItem& item : hypo.items) {
        cost += item.score.raw();
        hasWords |= !item.isFiller;
    }
    // Also ensures that `items` isn't empty before `back()` is called.
    if (!hasWords) return false;
    const long long silence = silenceOf(0, hypo.items.back().to);
    // Return early, since words mostly fit far better than silence: an utterance of hours has
    // thousands of pauses, and this function is called in each.
    if (silence > cost) return false;
    // The early return doesn't change the outcome: what is added to `silence` below is never
    // negative.
    long long pauses = 0;
    for (const HypoItem& item : hypo.items) {
        if (item.isFiller) pauses += item.score.raw() - silenceOf(item.from, item.to);
    }
    // What the pauses cost beyond 60 is forgiven, by adding it to the silence. With a cost of
    // 1000, silence at 980 and pauses 90 above silence, 980 + 30 exceeds 1000 and the words stand.
    // With pauses only 50 above, 980 is compared and the result is silence.
    return silence + std::max(pauses - kMostOfPauses.raw(), 0LL) <= cost;
}

void ContextArbiter::arbiter(Array<ActiveDecoder>& decoders, ModelScore beam) const {
    if (decoders.size() < 2) return;
    Array<long long> keys;
    Array<int> ends;
    int maxEnd = 0;
    for (ActiveDecoder& d : decoders) {
        const RecognizerContext& context = *d.context_;
        const HypoSummary hypo = d.decoder_->summarizeHypo(beam);
        d.wordN_ = hypo.wordN;
        const ModelScore factor(context.getAcousticScoreFactor());
        const std::int64_t score = ModelScore::fromRawSaturated(hypo.score).raw();
        // The product of two raw values carries the factor 256 twice, and the shift removes one:
        // 512 * 384 >> 8 is 768, that is 2 * 1.5 = 3. Penalty and offset are added afterwards, so
        // they aren't scaled.
        keys.pushBack((score * factor.raw() >> 8) +
                      ModelScore(context.getAcousticScorePenalty()).raw() + d.scoreOffset_.raw());
        // Converts the end to frames of the utterance: 40 in a search started again at frame 100
        // becomes 140.
        ends.pushBack(hypo.to + d.revivalFrameX_);
        maxEnd = std::max(maxEnd, ends.back());
    }
    // The sums reach only to the last frame added; a larger end would fail the assertion in
    // `getArbiterSilencePadding`.
    maxEnd = std::min(maxEnd, silenceSums_.size() - 1);
    for (int i = 0; i < decoders.size(); ++i) {
        ActiveDecoder& d = decoders[i];
        if (ends[i] < maxEnd) {
            // Frames that a shorter path hasn't heard cost it as much as silence.
            const auto padding = static_cast<float>(getArbiterSilencePadding(ends[i] + 1, maxEnd));
            // The padding stands for acoustic cost, so it gets the same factor as the score. A
            // path that ends at 80 pays for frames 81 to 100 if the longest ends at 100.
            keys[i] += saturate<int>(d.context_->getAcousticScoreFactor() * padding);
        }
        // A search that is alive is always better than a dead one, whatever it costs.
        d.score_ = d.decoder_->getBestScore() >= WORSTSCORE
                       ? WORSTSCORE
                       : min(ModelScore::fromRawSaturated(keys[i]),
                             ModelScore::fromRaw(WORSTSCORE.raw() - 1));
    }
    // `std::sort` may reorder equal elements, so `place_` decides ties and keeps the ranking
    // repeatable.
    std::sort(decoders.begin(), decoders.end(), [](const ActiveDecoder& a, const ActiveDecoder& b) {
        return a.score_ != b.score_ ? a.score_ < b.score_ : a.place_ < b.place_;
    });
    // Only the first two places are looked at. The stored word counts are compared first, which
    // spares building both hypotheses when they differ. After the swap the first `score_` may be
    // worse than the second, so the array is then no longer strictly ordered by score.
    if (isOfKind(*decoders[0].context_, "Dictation") &&
        isOfKind(*decoders[1].context_, "Grammar") && decoders[0].wordN_ == decoders[1].wordN_ &&
        isIdenticalNonFillerHypo(*decoders[0].decoder_->hypo(beam, -1),
                                 *decoders[1].decoder_->hypo(beam, -1))) {
        std::swap(decoders[0], decoders[1]);
        *Log::getInfo() << "INFO: RecognizerSync::arbiter swapping dictation & grammar context due "
                           "to same hypo\n";
    }
}

}  // namespace QEL
