#include "decoder/WordEndPaths.h"

#include <algorithm>

namespace QEL {

WordEndPaths::WordEndPaths(const HmmMultiplexerItem& item, const HmmSet& set) {
    Array<const Hmm*> hmms;
    for (int hmm : item.getValues()) hmms.pushBack(&set.at(hmm));
    build(hmms, item.getUnknownSlot());
}

WordEndPaths::WordEndPaths(const HmmMultiplexerItem& item, const Hmm& hmm) {
    Array<const Hmm*> hmms;
    hmms.resize_(item.getValues().size(), &hmm);
    build(hmms, item.getUnknownSlot());
}

void WordEndPaths::build(const Array<const Hmm*>& hmms, int unknown) {
    pathN_ = hmms.size();
    unknownPath_ = unknown;
    if (hmms.empty()) return;
    const Topo* topo = hmms[0]->getTopo().get();
    stateN_ = topo->getStateN();
    const bool isAlike = std::all_of(hmms.begin(), hmms.end(),
                                     [&](const Hmm* hmm) { return hmm->getTopo().get() == topo; });
    if (isAlike) topo_ = dynamicCast<TopoFwd>(topo);
    if (!topo_) hmms_ = hmms;

    Array<int> ends;  // For each path its last state so far.
    ends.resize_(pathN_, INDEXNULL);
    const auto append = [&](int path, int s) {
        if (s == 0) firsts_.pushBack(states_.size());
        ends[path] = states_.pushBack({ends[path], hmms[path]->getModels()[s]});
    };
    for (int s = 0; s < stateN_ - 1; ++s) {
        const int level = states_.size();
        lastInner_ = level;
        for (int p = 0; p < pathN_; ++p) {
            if (p == unknownPath_) continue;
            int same = level;
            if (!topo_) same = states_.size();
            while (same < states_.size() && (states_[same].before != ends[p] ||
                                             states_[same].model != hmms[p]->getModels()[s])) {
                ++same;
            }
            if (same < states_.size()) {
                ends[p] = same;
            } else {
                append(p, s);
            }
        }
    }
    firstN_ = stateN_ > 1 ? firsts_.size() : 0;
    sharedN_ = states_.size();
    if (unknownPath_ >= 0) {
        for (int s = 0; s < stateN_ - 1; ++s) append(unknownPath_, s);
    }
    for (int p = 0; p < pathN_; ++p) append(p, stateN_ - 1);
    states_.minimizeCapacity();
    for (const State& state : states_) {
        const int word = state.model >> 5;
        ModelBits* const known = std::find_if(models_.begin(), models_.end(),
                                              [&](const ModelBits& m) { return m.word == word; });
        ModelBits& models = known != models_.end() ? *known : models_[models_.pushBack({word, 0})];
        models.bits |= 1u << (state.model & 31);
    }
    models_.minimizeCapacity();
}

void WordEndPaths::copyPath(const TrellisToken* tokens, int path, TrellisToken* row) const {
    const TrellisToken& last = tokens[lastStateOf(path)];
    if (!last.isReachable() && last.word == kClosed) {
        std::fill_n(row, stateN_ + 1, TrellisToken());
        return;
    }
    row[stateN_] = exitsOf(tokens)[path];
    int at = stateN_;
    forEachState(path, [&](int s) { row[--at] = tokens[s]; });
}

// --- Entering

void WordEndPaths::enter(TrellisToken* tokens, TrellisToken entered) const {
    std::fill_n(tokens, getTokenN(), TrellisToken());
    for (int s : firsts_) tokens[s] = entered;
}

WordEndPaths::OpenStates WordEndPaths::enter(TrellisToken* tokens, TrellisToken entered,
                                             const Array<bool>& marks) const {
    std::fill_n(tokens, states_.size(), TrellisToken{WORSTSCORE, kClosed});
    std::fill_n(tokens + states_.size(), pathN_, TrellisToken());
    OpenStates open = 0;
    bool areAllOpen = true;
    for (int p = 0; p < pathN_; ++p) {
        areAllOpen &= marks[p];
        if (!marks[p]) continue;
        forEachState(p, [&](int s) {
            tokens[s] = states_[s].before == INDEXNULL ? entered : TrellisToken();
            open |= OpenStates{1} << (s & 63);
        });
    }
    return areAllOpen || states_.size() > 63 ? kAllOpen : open;
}

void WordEndPaths::improve(TrellisToken* tokens, TrellisToken entered, bool revives) const {
    for (int s : firsts_) {
        const int isOpen =
            (int{revives} & int{tokens[s].word != kClosed}) | int{tokens[s].isReachable()};
        const bool isBetter = (isOpen & int{entered.score < tokens[s].score}) != 0;
        tokens[s] = choose(isBetter, entered, tokens[s]);
    }
}

// --- A frame

void WordEndPaths::markModels(BitSet& marked, const TrellisToken* tokens, Wanted wanted,
                              OpenStates open) const {
    forEachOpen(open, 0, states_.size(), [&](int s) {
        const int before = states_[s].before;
        if (wanted == Wanted::All || tokens[s].isReachable() ||
            (wanted == Wanted::Soon && before != INDEXNULL && tokens[before].isReachable() &&
             tokens[s].word != kClosed)) {
            marked.set(states_[s].model);
        }
    });
}

WordEndPaths::Scores WordEndPaths::evaluate(const ScoreCache& cache, TrellisToken* tokens,
                                            bool& areAllReached, Scratch& scratch,
                                            OpenStates open) const {
    if (!topo_) return evaluatePaths(cache, tokens, scratch);
    if (scratch.size() < states_.size()) scratch.resize(states_.size());
    return areAllReached && stateN_ > 1
               ? evaluateReached(cache.getScores(), tokens, areAllReached, scratch.data(), open)
               : evaluateOpen(cache.getScores(), tokens, areAllReached, scratch.data(), open);
}

/// Does the same as `evaluateOpen`, but without branches, since all open states are reached.
WordEndPaths::Scores WordEndPaths::evaluateReached(const ModelScore* costs, TrellisToken* tokens,
                                                   bool& areAllReached, TrellisToken* spoken,
                                                   OpenStates open) const {
    const ModelScore loopCost = topo_->getLoopCost();
    const ModelScore fwdCost = topo_->getFwdCost();
    const State* const states = states_.data();
    const int innerN = states_.size() - pathN_;
    ModelScore worst = fwdCost;
    const auto speak = [&](int i) {
        return spoken[i] = {min(tokens[i].score + costs[states[i].model], WORSTSCORE),
                            tokens[i].word};
    };
    const auto stepFirst = [&](int i) {
        const ModelScore score = speak(i).score + loopCost;
        tokens[i].score = score;
        worst = max(worst, score);
        return score;
    };
    const auto step = [&](int i) {
        const TrellisToken now = speak(i);
        const TrellisToken before = spoken[states[i].before];
        const ModelScore looped = now.score + loopCost;
        const ModelScore entered = before.score + fwdCost;
        const ModelScore score = min(looped, entered);
        tokens[i] = {score, choose(entered < looped, before.word, now.word)};
        worst = max(worst, score);
        return score;
    };
    TrellisToken* const exits = tokens + states_.size();
    const auto leave = [&](int path) {
        const TrellisToken last = spoken[innerN + path];
        const ModelScore score = last.score + fwdCost;
        exits[path] = {score, last.word};
        return score;
    };

    ModelScore best = WORSTSCORE;
    ModelScore exit = WORSTSCORE;
    const auto finish = [&](int from, int to) {
        forEachOpen(open, innerN + from, innerN + to, [&](int s) {
            best = min(best, step(s));
            exit = min(exit, leave(s - innerN));
        });
    };
    ModelScore unknownBest = WORSTSCORE;
    if (unknownPath_ >= 0) {
        unknownBest = stepFirst(sharedN_);
        for (int s = sharedN_ + 1; s < innerN; ++s) unknownBest = min(unknownBest, step(s));
        unknownBest = min(unknownBest, step(innerN + unknownPath_));
        unknownBest = min(unknownBest, leave(unknownPath_));
    }
    forEachOpen(open, 0, firstN_, [&](int s) { best = min(best, stepFirst(s)); });
    forEachOpen(open, firstN_, sharedN_, [&](int s) { best = min(best, step(s)); });
    finish(0, unknownPath_);
    finish(unknownPath_ + 1, pathN_);
    best = min(best, exit);
    if (best == WORSTSCORE && unknownPath_ >= 0) {
        areAllReached = false;
        return {unknownBest, exits[unknownPath_].score};
    }
    areAllReached = worst < WORSTSCORE;
    return {best, exit};
}

WordEndPaths::Scores WordEndPaths::evaluateOpen(const ModelScore* costs, TrellisToken* tokens,
                                                bool& areAllReached, TrellisToken* spoken,
                                                OpenStates open) const {
    const ModelScore loopCost = topo_->getLoopCost();
    const ModelScore fwdCost = topo_->getFwdCost();
    const State* const states = states_.data();
    bool isEachReached = true;
    // Takes state i through the frame and returns its new score.
    const auto step = [&](int i) {
        const State state = states[i];
        TrellisToken& token = tokens[i];
        const bool isFirst = state.before == INDEXNULL;
        const TrellisToken before = isFirst ? TrellisToken() : spoken[state.before];
        if (!isFirst && before.score == kUnreached) {
            spoken[i].score = kUnreached;
            isEachReached = false;
            return WORSTSCORE;
        }
        const ModelScore entered = before.score + fwdCost;
        if (!token.isReachable()) {
            spoken[i].score = kUnreached;
            if (isFirst || token.word == kClosed) {
                isEachReached = false;
                return WORSTSCORE;
            }
            token = {entered, before.word};
            isEachReached &= entered < WORSTSCORE;
            return entered;
        }
        const TrellisToken now{min(token.score + costs[state.model], WORSTSCORE), token.word};
        spoken[i] = now;
        const ModelScore looped = now.score + loopCost;
        token = !isFirst && entered < looped ? TrellisToken{entered, before.word}
                                             : TrellisToken{looped, now.word};
        isEachReached &= token.isReachable();
        return token.score;
    };
    const int innerN = states_.size() - pathN_;
    TrellisToken* const exits = tokens + states_.size();
    const auto stepLast = [&](int path, Scores& scores) {
        scores.best = min(scores.best, step(innerN + path));
        const TrellisToken& last = spoken[innerN + path];
        if (last.score == kUnreached) return;
        exits[path] = {last.score + fwdCost, last.word};
        scores.exit = min(scores.exit, exits[path].score);
    };

    Scores scores;
    // Whether the last states can be reached yet. In the first frames of a word they can't.
    bool isNearEnd = stateN_ < 3;
    forEachOpen(open, 0, sharedN_, [&](int s) {
        scores.best = min(scores.best, step(s));
        isNearEnd |= s >= lastInner_ && spoken[s].score != kUnreached;
    });
    if (isNearEnd) {
        forEachOpen(open, innerN, states_.size(), [&](int s) {
            if (s != lastStateOf(unknownPath_)) stepLast(s - innerN, scores);
        });
    }
    isEachReached &= isNearEnd;
    scores.best = min(scores.best, scores.exit);
    if (unknownPath_ >= 0) {
        Scores unknown;
        for (int s = sharedN_; s < innerN; ++s) unknown.best = min(unknown.best, step(s));
        stepLast(unknownPath_, unknown);
        unknown.best = min(unknown.best, unknown.exit);
        if (scores.best == WORSTSCORE) scores = unknown;
    }
    areAllReached = isEachReached;
    return scores;
}

WordEndPaths::Scores WordEndPaths::evaluatePaths(const ScoreCache& cache, TrellisToken* tokens,
                                                 Scratch& row) const {
    if (row.size() <= stateN_) row.resize(stateN_ + 1);
    Scores scores;
    Scores unknown;
    for (int p = 0; p < pathN_; ++p) {
        copyPath(tokens, p, row.data());
        if (!row[0].isReachable()) continue;
        const Hmm& hmm = *hmms_[p];
        const ModelScore best =
            hmm.getTopo()->evaluate(hmm.getModels(), row.data(), stateN_ + 1, cache);
        int at = stateN_;
        tokens[states_.size() + p] = row[at];
        forEachState(p, [&](int s) { tokens[s] = row[--at]; });
        Scores& to = p == unknownPath_ ? unknown : scores;
        to.best = min(to.best, best);
        to.exit = min(to.exit, row[stateN_].score);
    }
    return scores.best == WORSTSCORE ? unknown : scores;
}

}  // namespace QEL
