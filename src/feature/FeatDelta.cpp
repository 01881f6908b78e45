#include "feature/FeatDelta.h"

namespace QEL {

FeatDelta::FeatDelta(Feature* source, int dimN, int w)
    : SingleSourceFeature(source), dimN(static_cast<unsigned>(dimN)), w(w) {
    if (dimN <= 0 || w < 0) throwException(IllegalArgumentException(nullptr));
    source->requestCacheSize(this, getReqCacheN(), getLookaheadN());
}

void FeatDelta::updateTables(unsigned int newSourceDimN) {
    sourceDimN = newSourceDimN;
    kind = Array<int>(dimN);
    index = Array<int>(dimN);
    const int perPass[] = {4, 2, 1};
    int taken[3] = {};
    for (unsigned int i = 0; i < dimN;) {
        for (int k = Value; k <= Second; ++k) {
            for (int j = 0; j < perPass[k] && i < dimN; ++j) {
                if (taken[k] == static_cast<int>(sourceDimN)) break;
                kind[i] = k;
                index[i++] = taken[k]++;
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
    pull(source.get(), t + 2 * w);
    const int last = source->getCurrentFrameX();
    if (last == FrameIndexNULL || last < t) return false;

    // At the edges the nearest frame there is stands in.
    const int before = t - w >= 0 ? t - w : t;
    const int after = t + w <= last ? t + w : t;
    const int* now = frameOf(source.get(), t).values();
    const int* m1 = frameOf(source.get(), before).values();
    const int* m2 = frameOf(source.get(), t - 2 * w >= 0 ? t - 2 * w : before).values();
    const int* p1 = frameOf(source.get(), after).values();
    const int* p2 = frameOf(source.get(), t + 2 * w <= last ? t + 2 * w : after).values();

    const unsigned int n = frameOf(source.get(), t).getValueN();
    if (dimN > 3 * n) throwException(IllegalArgumentException(nullptr));
    int* out = nextOutput(dimN);
    if (dimN == 3 * n) {
        for (unsigned int j = 0; j < n; ++j) {
            out[j] = now[j];
            out[n + j] = firstDifference(m1[j], p1[j]);
            out[2 * n + j] = secondDifference(m2[j], now[j], p2[j]);
        }
        return true;
    }
    if (n != sourceDimN) updateTables(n);
    for (unsigned int i = 0; i < dimN; ++i) {
        const int j = index[i];
        out[i] = kind[i] == Value   ? now[j]
                 : kind[i] == First ? firstDifference(m1[j], p1[j])
                                    : secondDifference(m2[j], now[j], p2[j]);
    }
    return true;
}

// source, dimension, distance, name
void FeatDelta::write(ObjectOutputStream* out) const {
    out->writeReference(source);
    out->write(dimN);
    out->write(w);
    out->write(name);
}

Ref<Feature> FeatDelta::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const int dimN = in->readSize(kMaxFeatureSize);
    const int w = in->readSize(1 << 12);
    const Ref<FeatDelta> delta(new FeatDelta(source.get(), dimN, w));
    delta->name = in->readString();
    return delta;
}

}  // namespace QEL
