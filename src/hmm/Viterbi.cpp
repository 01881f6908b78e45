/*
 * Aligns frames to a fixed row of HMMs by dynamic programming. For each frame, registerModels()
 * opens a column of tokens per active HMM and requests the needed scores, evaluate() moves the
 * tokens within their HMMs, propagate() hands exit tokens to the next HMM, and nextFrame() drops
 * HMMs outside the beam. These steps must run in this order, because they share the current
 * columns, frame_ and threshold_. Every token records how many states back its path came from, and
 * backtrace() follows these counts from the last HMM's exit to the start.
 */
#include "hmm/Viterbi.h"

#include <algorithm>

#include "base/Exception.h"
#include "hmm/HmmDict.h"
#include "hmm/Label.h"
#include "hmm/ScoreCache.h"

namespace QEL {

namespace {

// Columns overlap by one token: the exit token's place becomes state 0 of the next column. With 3
// states, two columns take 7 tokens and begin at 0 and 3. Only the latest column therefore still
// has its exit token.
TrellisToken* lastColumn(ViterbiTrellis& trellis) {
    return trellis.tokens.end() - trellis.stateN - 1;
}

const TrellisToken& exitOf(const ViterbiTrellis& trellis) { return trellis.tokens.back(); }

}  // namespace

Viterbi::Viterbi(const Array<int>& hmms, HmmSet* hmmSet, int startFrame) : hmmSet_(hmmSet) {
    init(Array<unsigned short>(static_cast<unsigned>(hmms.size()), InstIndexNULL), hmms,
         startFrame);
}

Viterbi::Viterbi(const Array<unsigned short>& units, const Array<int>& hmms, HmmSet* hmmSet,
                 int startFrame)
    : hmmSet_(hmmSet) {
    init(units, hmms, startFrame);
}

Viterbi::Viterbi(unsigned short left, int entry, unsigned short right, HmmDict* dict,
                 int startFrame)
    : hmmSet_(dict->hmmMap) {
    Array<int> hmms;
    dict->getHmmArray(left, entry, right, hmms);
    init(dict->dict->getPron(entry), hmms, startFrame);
}

// Reduces the neighbouring words to the units that touch this one: the last of the left word and
// the first of the right word.
Viterbi::Viterbi(int left, int entry, int right, HmmDict* dict, int startFrame)
    : Viterbi(left == INDEXNULL ? InstIndexNULL : dict->dict->getLastInst(left), entry,
              right == INDEXNULL ? InstIndexNULL : dict->dict->getFirstInst(right), dict,
              startFrame) {}

void Viterbi::init(const Array<unsigned short>& units, const Array<int>& hmms, int startFrame) {
    if (units.size() != hmms.size()) {
        QEL_THROW(IllegalArgumentException, "Viterbi::Viterbi Array sizes do not match.");
    }
    if (hmms.empty()) QEL_THROW(IllegalArgumentException, "Viterbi: no HMMs");
    // Must be set before columnOf() below, which files the new column under this frame.
    frame_ = startFrame;
    trellises_.resize(hmms.size());
    for (int k = 0; k < hmms.size(); ++k) {
        ViterbiTrellis& trellis = trellises_[k];
        trellis.unit = units[k];
        trellis.hmmIndex = hmms[k];
        trellis.hmm = (*hmmSet_)[hmms[k]];
        trellis.stateN = static_cast<unsigned short>(trellis.hmm->getStateN());
    }
    ViterbiTrellis& first = trellises_[0];
    first.frame = startFrame;
    first.bestScore = ModelScore(0);
    TrellisToken& start = *columnOf(first);
    start.score = ModelScore(0);
    start.setIndex(1);
}

// Opens the column on the first call in a frame and returns the same one afterwards. Opening it
// resizes the array, so pointers from earlier frames may dangle.
TrellisToken* Viterbi::columnOf(ViterbiTrellis& trellis) const {
    const int stateN = trellis.stateN;
    Array<TrellisToken>& tokens = trellis.tokens;
    if (tokens.empty()) {
        tokens.resize(stateN + 1);
        trellis.frames.pushBack(frame_);
    } else if (trellis.frames.back() != frame_) {
        const int begin = tokens.size() - 1;
        tokens.resize(begin + stateN + 1);
        if (trellis.frames.back() == frame_ - 1) {
            // Continues from the previous frame's states in a fresh copy. The old column stays as
            // it was, for backtrace().
            std::copy_n(tokens.begin() + begin - stateN, stateN, tokens.begin() + begin);
        } else {
            // After a gap in activity, this place still holds the old exit token, which must not
            // become a path in state 0.
            tokens[begin] = TrellisToken();
        }
        trellis.frames.pushBack(frame_);
    }
    return lastColumn(trellis);
}

// Frames must come one by one from the start frame, since columns are filed under the internal
// counter and not under this argument.
void Viterbi::process(int frame, ScoreCache* cache) {
    cache->reset();
    registerModels(cache);
    cache->computeScores(frame);
    evaluate(cache);
    propagate(cache);
    nextFrame();
}

void Viterbi::process(int frame, FeatureFrame* feature, ScoreCache* cache) {
    cache->add(frame, feature);
    registerModels(cache);
    cache->computeScores(frame);
    evaluate(cache);
    propagate(cache);
    nextFrame();
}

void Viterbi::registerModels(ScoreCache* cache) {
    for (ViterbiTrellis& trellis : trellises_) {
        if (!isActive(trellis)) continue;
        // This opens the frame's column. evaluate() takes the last column as it finds it, so it
        // would overwrite the previous frame's without this call.
        const TrellisToken* column = columnOf(trellis);
        const int* models = trellis.hmm->getModels();
        for (int s = 0; s < trellis.stateN; ++s) {
            if (column[s].isReachable()) cache->registerModel(models[s]);
        }
    }
}

ModelScore Viterbi::evaluate(ScoreCache* cache) {
    bestScore_ = WORSTSCORE;
    for (ViterbiTrellis& trellis : trellises_) {
        if (!isActive(trellis)) continue;
        TrellisToken* column = lastColumn(trellis);
        const auto n = static_cast<std::uint32_t>(trellis.stateN + 1);
        // Marks each token with its own state. The topology copies the mark along with the path,
        // so afterwards it names the state of origin. A token in state 2 that came from state 1
        // ends up with 1, and one that stayed with 0.
        for (std::uint32_t s = 0; s < n; ++s) column[s].setIndex(s);
        trellis.bestScore = trellis.hmm->getTopo()->evaluate(trellis.hmm->getModels(), column,
                                                             static_cast<int>(n), *cache);
        // Turns the state from which each path came into a count of states back.
        for (std::uint32_t s = 0; s < n; ++s) column[s].setIndex(s - column[s].index());
        // The last HMM is left out, so a good score there cannot push the others out of the beam.
        if (&trellis != &trellises_.back()) bestScore_ = min(bestScore_, trellis.bestScore);
    }
    // With a best cost of 250 and a beam of 100, an HMM at 350 is given up and one just below it
    // stays.
    threshold_ = static_cast<long long>(bestScore_.raw()) + beam.raw();
    return bestScore_;
}

void Viterbi::propagate(ScoreCache*) {
    for (int k = 0; k + 1 < trellises_.size(); ++k) {
        if (!isActive(trellises_[k])) continue;
        ViterbiTrellis& next = trellises_[k + 1];
        TrellisToken entry = exitOf(trellises_[k]);
        // The beam does not hold back entries into the last HMM.
        if (entry.score.raw() >= threshold_ && k + 2 < trellises_.size()) continue;
        // The count of frames starts again in the new HMM, which makes a timed topology charge its
        // base penalty.
        entry.setDur(0);
        if (isActive(next)) {
            TrellisToken& first = *lastColumn(next);
            // Entries arrive after evaluate(), so they are first scored in the next frame. Here
            // they compete with the path that stayed in state 0.
            if (entry.score < first.score) first = entry;
            next.bestScore = min(next.bestScore, entry.score);
            continue;
        }
        next.frame = frame_;
        TrellisToken* column = columnOf(next);
        column[0] = entry;
        // Clears states that columnOf() may have copied from a given-up search one frame ago. The
        // exit is unreachable too, so a path cannot run through this HMM within the same frame.
        std::fill(column + 1, column + next.stateN + 1, TrellisToken());
        next.bestScore = entry.score;
    }
}

void Viterbi::nextFrame() {
    for (ViterbiTrellis& trellis : trellises_) {
        if (!isActive(trellis)) continue;
        if (trellis.bestScore.raw() < threshold_) {
            trellis.frame = frame_ + 1;
            continue;
        }
        trellis.bestScore = WORSTSCORE;
        // Once active, the last HMM stays so whatever its cost, and score() finds a column for
        // each later frame. Others can come back through propagate().
        trellis.frame = &trellis == &trellises_.back() ? frame_ + 1 : INDEXNULL;
    }
    ++frame_;
}

// Answers only for the latest column of the last HMM, as earlier exit tokens have been
// overwritten.
ModelScore Viterbi::score(int frame) const {
    const ViterbiTrellis& last = trellises_.back();
    return last.frames.empty() || last.frames.back() != frame ? WORSTSCORE : exitOf(last).score;
}

// Walks back from the exit, writing a state at its first frame. Say the exit at frame 12 has count
// 1 in an HMM of 3 states: frame 12 was spoken in state 2. If the column of frame 11 has count 0
// there, frame 11 was too. If that of frame 10 has count 1, state 2 began in frame 11 and frame 10
// belongs to state 1.
ModelScore Viterbi::backtrace(int frame, Label* label) const {
    const ModelScore result = score(frame);
    int k = trellises_.size() - 1;
    const int exitStep = result < WORSTSCORE ? static_cast<int>(exitOf(trellises_[k]).index()) : 0;
    // A path that ends here has come from a state of the HMM. Without such a state, no frame has
    // led to the end.
    if (exitStep < 1 || exitStep > trellises_[k].stateN) return WORSTSCORE;

    const auto write = [&](int state, bool beginsHmm) {
        LabelItem& item = (*label)[label->addFrame(frame)];
        item.state = static_cast<std::int8_t>(state);
        if (!beginsHmm) return;
        item.inst = trellises_[k].unit;
        item.hmm = trellises_[k].hmmIndex;
    };
    int state = trellises_[k].stateN - exitStep;  // The state in which the frame was spoken.
    for (;; --frame) {
        const ViterbiTrellis& trellis = trellises_[k];
        // Frames ascend but may have gaps where the HMM was inactive, so the column is searched
        // for, not computed.
        const int* at = std::lower_bound(trellis.frames.begin(), trellis.frames.end(), frame - 1);
        if (at == trellis.frames.end() || *at != frame - 1) break;
        const auto column = (at - trellis.frames.begin()) * trellis.stateN;
        const int step = static_cast<int>(trellis.tokens[column + state].index());
        if (step == 0) continue;
        // A count no greater than the state stays inside this HMM. A greater one came in through
        // state 0 with the count of the previous HMM's exit, and is taken from that HMM's end
        // below.
        if (step <= state) {
            write(state, false);
            state -= step;
            continue;
        }
        if (k == 0) break;
        write(state, true);
        --k;
        state = trellises_[k].stateN - step;
    }
    write(state, true);
    return result;
}

}  // namespace QEL
