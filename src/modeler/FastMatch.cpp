#include "modeler/FastMatch.h"

#include <algorithm>
#include <bit>
#include <climits>

#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "base/VectorVariants.h"

namespace QEL {

namespace {

#ifdef __x86_64__
// Eight numbers at a time, which stay in a register. Elsewhere that would take longer.
typedef int Lanes __attribute__((vector_size(32)));
typedef int LanesInMemory __attribute__((vector_size(32), aligned(4), may_alias));
constexpr int kLaneN = sizeof(Lanes) / sizeof(int);

/// `findLowestPassages` for the second sounds of some registers. Lowers `least` to their costs.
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

/// By second sound the lowest sum of what the frames up to some place cost in the first one, and
/// those from there on in the second one. `spent` lies n apart. Returns the lowest of all.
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

/// What each sound costs beyond the best one in a frame, up to a limit, on top of those before.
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

}  // namespace

FastMatch::FastMatch(ModelerFeature* detailed, ModelerFeature* fastMatch)
    : detailedModeler_(detailed), fastMatchModeler_(fastMatch) {
    modelToSlot_.resize_(detailed->getModelN(), fastMatch->getModelN());
    reset();
}

void FastMatch::map(const String& detailedName, const String& fastMatchName) {
    const int d = detailedModeler_->indexOf(detailedName);
    if (d == INDEXNULL) {
        QEL_THROW(IllegalArgumentException,
                  String("No such model in underlying detailed Modeler object: ") + detailedName);
    }
    const int f = fastMatchModeler_->indexOf(fastMatchName);
    if (f == INDEXNULL) {
        QEL_THROW(IllegalArgumentException,
                  "No such model in underlying fast-match Modeler object");
    }
    int slot = find(slotModels_, f);
    if (slot < 0) slot = slotModels_.pushBack(f);
    if (d >= modelToSlot_.size()) modelToSlot_.resize_(d + 1, fastMatchModeler_->getModelN());
    modelToSlot_[d] = slot;
}

void FastMatch::reset() {
    const int slotN = slotModels_.size();
    window_.resize(lookAheadN_, slotN);
    // Rows from before must not be taken off the new sums.
    window_.fill(ModelScore::fromRaw(0));
    levels_.resize_(lookAheadN_, ModelScore::fromRaw(0));
    lastFrame_ = firstExpected_ = lastExpected_ = INDEXNULL;
    expected_.resize(lookAheadN_ + kFurthestN, slotN);
    furtherModels_ = slotModels_;
    for (int& model : furtherModels_) model = furtherModelOf(model);
    hasFurtherModels_ = furtherModels_ != slotModels_;
    slotScores_.resize_(slotN, ModelScore::fromRaw(0));
    lookAheadCosts_.resize_(slotN, ModelScore::fromRaw(0));
    windowSums_ = Array<long long>(static_cast<unsigned>(slotN), 0LL);
}

/// The model itself where there is no other one for that.
int FastMatch::furtherModelOf(int model) const {
    if (!fastMatchModeler_->hasNames()) return model;
    try {
        const int further = fastMatchModeler_->indexOf(kFurther + fastMatchModeler_->nameOf(model));
        return further == INDEXNULL ? model : further;
    } catch (const Exception&) {
        return model;  // Some names may have been erased.
    }
}

void FastMatch::process(FeatureFrame* frame, int t) {
    const int slotN = slotModels_.size();
    if ((lastFrame_ != INDEXNULL && t != lastFrame_ + 1) || slotScores_.size() != slotN) reset();
    // Sound may come in pieces that end here.
    if (hasFurtherModels_ && lastExpected_ != INDEXNULL) expect(frame, t);
    const bool isExpected =
        lastExpected_ != INDEXNULL && t <= lastExpected_ && t > lastExpected_ - kFurthestN;
    if (isExpected && !hasFurtherModels_) {
        std::copy_n(expected_[t % expected_.rows()], slotN, slotScores_.data());
    } else {
        fastMatchModeler_->modelScore(frame, t, slotModels_.data(), slotScores_.data(),
                                      static_cast<unsigned>(slotN));
    }
    lastFrame_ = t;
    ModelScore* row = window_[t % lookAheadN_];
    const long long worst = WORSTSCORE.raw();
    long long best = worst;
    ModelScore level = WORSTSCORE;
    for (int i = 0; i < slotN; ++i) {
        const ModelScore score = min(slotScores_[i], WORSTSCORE);
        windowSums_[i] += std::int64_t{score.raw()} - row[i].raw();
        row[i] = score;
        level = min(level, score);
        best = std::min(best, windowSums_[i]);
    }
    levels_[t % lookAheadN_] = level;
    if (!normalizeCosts_) best = 0;
    for (int i = 0; i < slotN; ++i) {
        lookAheadCosts_[i] =
            ModelScore::fromRaw(static_cast<int>(std::min(windowSums_[i] - best, worst)));
    }
}

void FastMatch::expect(FeatureFrame* frame, int t) {
    if (t <= lastExpected_ || t <= lastFrame_) return;
    if (slotScores_.size() != slotModels_.size()) reset();
    fastMatchModeler_->modelScore(frame, t, furtherModels_.data(), expected_[t % expected_.rows()],
                                  static_cast<unsigned>(furtherModels_.size()));
    if (firstExpected_ == INDEXNULL) firstExpected_ = t;
    lastExpected_ = t;
}

void FastMatch::findPassages(int furtherN, int followingN) {
    const int n = slotModels_.size();
    anyPassages_.resize(0);
    anyPassages_.resize_(n, kNotFound);
    if (n == 0) return;
    // Before the window is full, it begins with empty rows.
    int first = std::max(lastFrame_, lookAheadN_ - 2) - lookAheadN_ + 2;
    if (hasFurtherModels_) first = std::max(first, firstExpected_);
    const int last = std::min(lastExpected_, std::max(lastFrame_, lookAheadN_ - 1) + furtherN);
    const int frameN = std::max(lastFrame_, last) - first + 1;
    // By frame and slot what all frames before it cost.
    passageScratch_.resize(0);
    passageScratch_.resize_((std::max(frameN, 1) + 1) * n, 0);
    int* sums = passageScratch_.data();
    // What a frame costs at most, so that 32 bits hold two sums of all frames.
    const int most = std::min(ModelScore(1000).raw(), INT_MAX / 2 / std::max(frameN, 1));
    for (int t = first; t < first + frameN; ++t, sums += n) {
        addFrame(knownScores(t), n, most, sums, sums + n);
    }
    // Where the second sound begins, after a frame at least.
    passagePlaceN_ = std::max(frameN, 1);
    const int* const spent = passageScratch_.data() + n;
    passageRest_.resize(passagePlaceN_ * n);
    for (int place = 0; place < passagePlaceN_; ++place) {
        const int* const before = spent + place * n;
        const int* const end = before + std::min(followingN, frameN - place - 1) * n;
        for (int q = 0; q < n; ++q) passageRest_[place * n + q] = end[q] - before[q];
    }
    passages_.resize(n * n);
}

void FastMatch::findPassagesFrom(int slot) const {
    const int n = anyPassages_.size();
    const int* const spent = passageScratch_.data() + n + slot;
    int* const costs = passages_.data() + slot * n;
    anyPassages_[slot] = findLowestPassages(spent, passageRest_.data(), n, passagePlaceN_, costs);
}

ModelScore FastMatch::costOfPassageToSome(int slot, std::uint64_t followers) const {
    const int n = anyPassages_.size();
    const std::uint64_t all = n < kMaxSlotN ? (std::uint64_t{1} << n) - 1 : kAnySlot;
    followers &= all;
    if (followers == 0 || followers == all) {
        return ModelScore::fromRaw(anyPassages_[slot]);
    }
    const int* const costs = passages_.data() + slot * n;
    int lowest = INT_MAX;
    for (; followers != 0; followers &= followers - 1) {
        lowest = std::min(lowest, costs[std::countr_zero(followers)]);
    }
    return ModelScore::fromRaw(lowest);
}

void FastMatch::setLookAheadN(int n) {
    if (n < 1) QEL_THROW(IllegalArgumentException, "lookAheadN must be >= 1");
    if (static_cast<long long>(n) * std::max(slotModels_.size(), 1) > kMaxWindow) {
        QEL_THROW(IOException, "FastMatch: impossible look-ahead");
    }
    lookAheadN_ = n;
    reset();
}

// version, both modelers, slots of the models, models of the slots, window, reserved, normalisation
void FastMatch::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(detailedModeler_);
    out->writeReference(fastMatchModeler_);
    QEL::write(out, modelToSlot_);
    QEL::write(out, slotModels_);
    out->write(lookAheadN_);
    out->write(0.0f);
    out->write(normalizeCosts_);
}

Ref<FastMatch> FastMatch::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    Ref<ModelerFeature> detailed;
    Ref<ModelerFeature> small;
    readNonNull(in, detailed);
    readNonNull(in, small);
    const Ref<FastMatch> match(new FastMatch(detailed.get(), small.get()));
    const int none = small->getModelN();
    read(in, match->modelToSlot_);
    read(in, match->slotModels_);
    for (int model : match->slotModels_) {
        if (model < 0 || model >= none) QEL_THROW(IOException, "FastMatch: no such model");
    }
    for (int slot : match->modelToSlot_) {
        if (slot != none && (slot < 0 || slot >= match->slotModels_.size())) {
            QEL_THROW(IOException, "FastMatch: no such slot");
        }
    }
    if (match->modelToSlot_.size() < detailed->getModelN()) {
        match->modelToSlot_.resize_(detailed->getModelN(), none);
    }
    match->setLookAheadN(in->readInt());
    in->readFloat();
    match->normalizeCosts_ = in->readBoolean();
    return match;
}

// in-place header, pairs of names, window, reserved, normalisation
void FastMatch::saveWithoutModelers(ObjectOutputStream* out) const {
    if (out->holds(this)) {
        QEL_THROW(IllegalStateException, "FastMatch is in the stream already");
    }
    out->writeReferenceHeader(this);
    const auto isMapped = [&](int slot) { return slot >= 0 && slot < slotModels_.size(); };
    out->write(static_cast<int>(std::count_if(modelToSlot_.begin(), modelToSlot_.end(), isMapped)));
    for (int d = 0; d < modelToSlot_.size(); ++d) {
        if (!isMapped(modelToSlot_[d])) continue;
        out->write(detailedModeler_->nameOf(d));
        out->write(fastMatchModeler_->nameOf(slotModels_[modelToSlot_[d]]));
    }
    out->write(lookAheadN_);
    out->write(0.0f);
    out->write(normalizeCosts_);
}

Ref<FastMatch> FastMatch::loadWithoutModelers(ObjectInputStream* in, ModelerFeature* detailed,
                                              ModelerFeature* fastMatch) {
    try {
        in->skipReferenceHeader(classInfo());
    } catch (const EOFException&) {
        throw;
    } catch (const IOException&) {
        QEL_THROW(Exception, "detected corrupt file in FastMatch::loadWithoutModelers");
    }
    const Ref<FastMatch> match(new FastMatch(detailed, fastMatch));
    for (int n = in->readCount(); n > 0; --n) {
        const String detailedName = in->readString();
        match->map(detailedName, in->readString());
    }
    match->setLookAheadN(in->readInt());
    in->readFloat();
    match->normalizeCosts_ = in->readBoolean();
    return match;
}

}  // namespace QEL
