#pragma once

#include <algorithm>

#include "hmm/ScoreCache.h"
#include "hmm/TrellisToken.h"

namespace QEL::detail {

/// How a step adds costs of the usual 32 bits.
struct PlainTokens {
    using Token = TrellisToken;
    using Score = ModelScore;
    static constexpr Score kWorst = WORSTSCORE;
    static constexpr bool kPassesGaps = false;

    const ModelScore* scores;

    // A sum of two costs that are no greater than the worst one stays in range.
    Score accumulate(Score path, int model) const { return min(path + scores[model], kWorst); }
    void speak(Token& token, int model) const { token.score = accumulate(token.score, model); }
    static Score limitLoop(Score cost) { return cost; }
    static void leave(Token&) {}
};

/// The same for topologies that charge for the frames in the HMM, which the tokens count.
struct TimedTokens : PlainTokens {
    static constexpr bool kPassesGaps = true;

    ModelScore basePenalty;
    const ModelScore* incrPenalty;  // By the number of frames, up to 255.
    const ModelScore* exitPenalty;

    void speak(Token& token, int model) const {
        long long sum = token.score.raw();
        std::uint32_t d = token.dur();
        if (d == 0) sum += basePenalty.raw();
        if (d < 255) ++d;
        token.setDur(d);
        sum += scores[model].raw();
        sum += incrPenalty[d].raw();
        token.score = ModelScore::fromRaw(static_cast<int>(std::min<long long>(sum, kWorst.raw())));
    }
    void leave(Token& token) const {
        const long long sum =
            static_cast<long long>(token.score.raw()) + exitPenalty[token.dur()].raw();
        token.score = ModelScore::fromRaw(static_cast<int>(std::min<long long>(sum, 0x7FFFFFFF)));
    }
};

/// The same for costs of 16 bits. The norm keeps them small from frame to frame.
struct TinyTokens {
    using Token = TinyTrellisToken;
    using Score = TinyScore;
    static constexpr Score kWorst = TinyTrellisToken::kWorst;
    static constexpr bool kPassesGaps = false;

    const ModelScore* scores;
    TinyScore norm;

    void speak(Token& token, int model) const {
        token.score = token.score + TinyScore(scores[model]) - norm;
    }
    // Keeps paths that loop for long from wrapping around.
    static Score limitLoop(Score cost) { return std::min(cost, TinyScore::fromRaw(15984)); }
    static void leave(Token&) {}
};

template <class Token, class Score>
inline void move(Token& to, const Token& from, Score cost) {
    to = from;
    to.score = cost;
}

/// Adds the costs of the current frame up to the first state that no path has reached. Returns the
/// number of states before it.
template <class T>
inline int addAcoustics(const T& t, const int* models, typename T::Token* tokens, int stateN) {
    int i = 0;
    for (; i < stateN && tokens[i].isReachable(); ++i) t.speak(tokens[i], models[i]);
    return i;
}

/// Takes the tokens through a frame. All states have the same two costs.
template <class T>
inline typename T::Score stepForward(const T& t, const int* models, typename T::Token* tokens,
                                     int n, typename T::Score loopCost, typename T::Score fwdCost) {
    const int k = addAcoustics(t, models, tokens, n - 1) - 1;
    if (k < 0) return T::kWorst;
    const typename T::Score last = tokens[k].score;
    move(tokens[k + 1], tokens[k], last + fwdCost);
    if (k == n - 2) t.leave(tokens[k + 1]);
    tokens[k].score = T::limitLoop(last + loopCost);
    typename T::Score best = std::min(tokens[k + 1].score, tokens[k].score);
    for (int j = k - 1; j >= 0; --j) {
        const typename T::Score e = tokens[j].score;
        if (e + fwdCost < tokens[j + 1].score) {
            move(tokens[j + 1], tokens[j], e + fwdCost);
            best = std::min(best, e + fwdCost);
        }
        tokens[j].score = T::limitLoop(e + loopCost);
        best = std::min(best, tokens[j].score);
    }
    return best;
}

/// Takes the tokens through a frame. Each state has costs to stay, to go on, and to skip a state.
template <class T>
inline typename T::Score stepSkip(const T& t, const int* models, typename T::Token* tokens, int n,
                                  const typename T::Score* costs) {
    const int stateN = n - 1;
    for (int i = addAcoustics(t, models, tokens, stateN); T::kPassesGaps && i < stateN; ++i) {
        if (tokens[i].isReachable()) t.speak(tokens[i], models[i]);
    }
    tokens[stateN] = tokens[stateN - 1];
    if (tokens[stateN - 1].isReachable()) {
        const typename T::Score* cost = costs + 3 * (stateN - 1);
        const typename T::Score e = tokens[stateN - 1].score;
        tokens[stateN].score = e + cost[1];
        tokens[stateN - 1].score = e + cost[0];
    }
    for (int j = stateN - 2; j >= 0; --j) {
        if (!tokens[j].isReachable()) continue;
        const typename T::Score* cost = costs + 3 * j;
        const typename T::Score e = tokens[j].score;
        if (e + cost[2] < tokens[j + 2].score) move(tokens[j + 2], tokens[j], e + cost[2]);
        if (e + cost[1] < tokens[j + 1].score) move(tokens[j + 1], tokens[j], e + cost[1]);
        tokens[j].score = T::limitLoop(e + cost[0]);
    }
    t.leave(tokens[stateN]);
    typename T::Score best = tokens[0].score;
    for (int i = 1; i < n; ++i) best = std::min(best, tokens[i].score);
    return best;
}

/// Takes the tokens through a frame in which each path goes on. The first token keeps its path as
/// well.
template <class T>
inline typename T::Score stepStrictlyForward(const T& t, const int* models,
                                             typename T::Token* tokens, int n) {
    for (int i = 0; i < n - 1; ++i) {
        if (tokens[i].isReachable()) t.speak(tokens[i], models[i]);
    }
    std::copy_backward(tokens, tokens + n - 1, tokens + n);
    t.leave(tokens[n - 1]);
    typename T::Score best = tokens[0].score;
    for (int i = 1; i < n; ++i) best = std::min(best, tokens[i].score);
    return best;
}

}  // namespace QEL::detail
