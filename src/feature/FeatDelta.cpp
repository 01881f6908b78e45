#include "feature/FeatDelta.h"

namespace QEL {

FeatDelta::FeatDelta(Feature* source, int dimN, int w)
    : SingleSourceFeature(source), dimN_(static_cast<unsigned>(dimN)), w_(w) {
    if (dimN <= 0 || w < 0) throwException(IllegalArgumentException(nullptr));
    source->requestCacheSize(this, getReqCacheN(), getLookaheadN());
}

void FeatDelta::updateTables(unsigned int newSourceDimN) {
    sourceDimN_ = newSourceDimN;
    kind_ = Array<int>(dimN_);
    index_ = Array<int>(dimN_);
    const int perPass[] = {4, 2, 1};
    int taken[3] = {};
    for (unsigned int i = 0; i < dimN_;) {
        for (int k = Value; k <= Second; ++k) {
            for (int j = 0; j < perPass[k] && i < dimN_; ++j) {
                if (taken[k] == static_cast<int>(sourceDimN_)) break;
                kind_[i] = k;
                index_[i++] = taken[k]++;
            }
        }
    }
}

namespace {

int firstDifference(int before, int after) {
    return static_cast<int>(static_cast<std::uint32_t>(before) - static_cast<std::uint32_t>(after));
}

int secondDifference(int before, int now, int after) {
    return static_cast<int>(static_cast<std::uint32_t>(before) -
                            2 * static_cast<std::uint32_t>(now) +
                            static_cast<std::uint32_t>(after));
}

}  // namespace

bool FeatDelta::nextFrame() {
    const int t = wantedFrameX();
    pull(source_.get(), t + 2 * w_);
    const int last = source_->getCurrentFrameX();
    if (last == FrameIndexNULL || last < t) return false;

    // At the edges, the frame itself stands in for the one that is missing.
    const int before = t - w_ >= 0 ? t - w_ : t;
    const int after = t + w_ <= last ? t + w_ : t;
    const int* now = frameOf(source_.get(), t).values();
    const int* m1 = frameOf(source_.get(), before).values();
    const int* m2 = frameOf(source_.get(), t - 2 * w_ >= 0 ? t - 2 * w_ : before).values();
    const int* p1 = frameOf(source_.get(), after).values();
    const int* p2 = frameOf(source_.get(), t + 2 * w_ <= last ? t + 2 * w_ : after).values();

    const unsigned int n = frameOf(source_.get(), t).getValueN();
    if (dimN_ > 3 * n) throwException(IllegalArgumentException(nullptr));
    int* out = nextOutput(dimN_);
    if (dimN_ == 3 * n) {
        for (unsigned int j = 0; j < n; ++j) {
            out[j] = now[j];
            out[n + j] = firstDifference(m1[j], p1[j]);
            out[2 * n + j] = secondDifference(m2[j], now[j], p2[j]);
        }
        return true;
    }
    if (n != sourceDimN_) updateTables(n);
    for (unsigned int i = 0; i < dimN_; ++i) {
        const int j = index_[i];
        out[i] = kind_[i] == Value   ? now[j]
                 : kind_[i] == First ? firstDifference(m1[j], p1[j])
                                     : secondDifference(m2[j], now[j], p2[j]);
    }
    return true;
}

// source, dimension, distance, name
void FeatDelta::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(dimN_);
    out->write(w_);
    out->write(name_);
}

Ref<Feature> FeatDelta::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const int dimN = in->readSize(kMaxFeatureSize);
    const int w = in->readSize(1 << 12);
    const Ref<FeatDelta> delta(new FeatDelta(source.get(), dimN, w));
    delta->name_ = in->readString();
    return delta;
}

}  // namespace QEL
