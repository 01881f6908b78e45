#include "modeler/PassageMatch.h"

#include <algorithm>
#include <bit>

#include "base/Exception.h"
#include "base/VectorVariants.h"

namespace QEL {

namespace {

#ifdef __x86_64__
// Computes with eight numbers at a time, which stay in a register. On other processors that would
// take longer.
typedef int Lanes __attribute__((vector_size(32)));
typedef int LanesInMemory __attribute__((vector_size(32), aligned(4), may_alias));
constexpr int kLaneN = sizeof(Lanes) / sizeof(int);

/// Does the work of `findLowestPassages` for N registers full of second sounds. Lowers `least` to
/// their costs.
template <int N>
[[gnu::always_inline]] inline void findLowestOfLanes(const int* spent, const int* left, int n,
                                                     int placeN, int* costs, Lanes& least) {
    Lanes lowest[N];
    const auto forEachLanes = [](auto f) {
#pragma GCC unroll 4
        for (int i = 0; i < N; ++i) f(i);
    };
    const auto addUp = [&](int i, Lanes& cost) {
        cost = *reinterpret_cast<const LanesInMemory*>(left + i * kLaneN) + *spent;
    };
    forEachLanes([&](int i) { addUp(i, lowest[i]); });
    for (int place = 1; place < placeN; ++place) {
        spent += n;
        left += n;
        forEachLanes([&](int i) {
            Lanes cost;
            addUp(i, cost);
            lowest[i] = cost < lowest[i] ? cost : lowest[i];
        });
    }
    forEachLanes([&](int i) {
        *reinterpret_cast<LanesInMemory*>(costs + i * kLaneN) = lowest[i];
        least = lowest[i] < least ? lowest[i] : least;
    });
}
#endif

/// For each second sound, finds the place to change to it that costs least: the frames before it
/// cost `spent` in the first sound, those from there on `left` in the second one. The values of
/// `spent` lie n apart. Returns the lowest cost of all.
QEL_VECTOR_VARIANTS int findLowestPassages(const int* spent, const int* left, int n, int placeN,
                                           int* costs) {
    int first = 0;
    int lowest = INT_MAX;
#ifdef __x86_64__
    Lanes least = Lanes{} + INT_MAX;
    for (; first + 4 * kLaneN <= n; first += 4 * kLaneN) {
        findLowestOfLanes<4>(spent, left + first, n, placeN, costs + first, least);
    }
    for (; first + kLaneN <= n; first += kLaneN) {
        findLowestOfLanes<1>(spent, left + first, n, placeN, costs + first, least);
    }
    for (int i = 0; i < kLaneN; ++i) lowest = lowest < least[i] ? lowest : least[i];
    if (first == n) return lowest;
#endif
    for (int q = first; q < n; ++q) costs[q] = spent[0] + left[q];
    for (int place = 1; place < placeN; ++place) {
        const int before = spent[place * n];
        const int* const behind = left + place * n;
        for (int q = first; q < n; ++q) {
            const int cost = before + behind[q];
            costs[q] = costs[q] < cost ? costs[q] : cost;
        }
    }
    for (int q = first; q < n; ++q) lowest = lowest < costs[q] ? lowest : costs[q];
    return lowest;
}

/// Adds a frame's costs to the sums of the frames before. Counts what each sound costs more than
/// the best one, up to a limit.
QEL_VECTOR_VARIANTS void addFrame(const ModelScore* scores, int n, int most, const int* before,
                                  int* sums) {
    int level = INT_MAX;
    for (int p = 0; p < n; ++p) level = level < scores[p].raw() ? level : scores[p].raw();
    const int limit = ModelScore::fromRawSaturated(std::int64_t{level} + most).raw();
    for (int p = 0; p < n; ++p) {
        const int score = scores[p].raw();
        sums[p] = before[p] + ((score < limit ? score : limit) - level);
    }
}

/// The model for looking further that belongs to a model. The same model when there is none.
int furtherModelOf(const ModelerFeature& modeler, int model) {
    if (!modeler.hasNames()) return model;
    try {
        const int further = modeler.indexOf(PassageMatch::kNamePrefix + modeler.nameOf(model));
        return further == INDEXNULL ? model : further;
    } catch (const Exception&) {
        return model;  // Some names may have been erased.
    }
}

}  // namespace

void PassageMatch::reset(const ModelerFeature& modeler, const Array<int>& slotModels, int windowN) {
    firstFrame_ = lastFrame_ = INDEXNULL;
    scores_.resize(windowN + kFurthestN, slotModels.size());
    models_ = slotModels;
    for (int& model : models_) model = furtherModelOf(modeler, model);
    hasOwnModels_ = models_ != slotModels;
}

void PassageMatch::expect(ModelerFeature* modeler, FeatureFrame* frame, int t) {
    modeler->modelScore(frame, t, models_.data(), scores_[t % scores_.rows()],
                        static_cast<unsigned>(models_.size()));
    if (firstFrame_ == INDEXNULL) firstFrame_ = t;
    lastFrame_ = t;
}

void PassageMatch::find(const SimpleMatrix<ModelScore>& window, int windowEnd, int furtherN,
                        int followingN) {
    const int n = models_.size();
    lowest_.resize(0);
    lowest_.resize_(n, kNotFound);
    if (n == 0) return;
    const int windowN = window.rows();
    // Until the window is full, its first rows are empty.
    int first = std::max(windowEnd, windowN - 2) - windowN + 2;
    if (hasOwnModels_) first = std::max(first, firstFrame_);
    const int last = std::min(lastFrame_, std::max(windowEnd, windowN - 1) + furtherN);
    const int frameN = std::max(windowEnd, last) - first + 1;
    sums_.resize(0);
    sums_.resize_((std::max(frameN, 1) + 1) * n, 0);
    int* sums = sums_.data();
    // The most that a frame may cost, so that 32 bits hold two sums over all frames.
    const int most = std::min(ModelScore(1000).raw(), INT_MAX / 2 / std::max(frameN, 1));
    for (int t = first; t < first + frameN; ++t, sums += n) {
        const ModelScore* const scores =
            t > windowEnd || hasOwnModels_ ? scores_[t % scores_.rows()] : window[t % windowN];
        addFrame(scores, n, most, sums, sums + n);
    }
    // The second sound begins after one frame at the earliest.
    placeN_ = std::max(frameN, 1);
    stayN_ = std::min(windowN, placeN_);
    const int* const spent = sums_.data() + n;
    rest_.resize(placeN_ * n);
    for (int place = 0; place < placeN_; ++place) {
        const int* const before = spent + place * n;
        const int* const end = before + std::min(followingN, frameN - place - 1) * n;
        for (int q = 0; q < n; ++q) rest_[place * n + q] = end[q] - before[q];
    }
    costs_.resize(n * n);
}

void PassageMatch::findFrom(int slot) const {
    const int n = lowest_.size();
    const int* const spent = sums_.data() + n + slot;
    int* const costs = costs_.data() + slot * n;
    lowest_[slot] = findLowestPassages(spent, rest_.data(), n, placeN_, costs);
}

ModelScore PassageMatch::costToSome(int slot, std::uint64_t followers) const {
    const int n = lowest_.size();
    const std::uint64_t all = n < kMaxSlotN ? (std::uint64_t{1} << n) - 1 : kAnySlot;
    followers &= all;
    if (followers == 0 || followers == all) return ModelScore::fromRaw(lowest_[slot]);
    const int* const costs = costs_.data() + slot * n;
    int lowest = INT_MAX;
    for (; followers != 0; followers &= followers - 1) {
        lowest = std::min(lowest, costs[std::countr_zero(followers)]);
    }
    return ModelScore::fromRaw(lowest);
}

}  // namespace QEL
