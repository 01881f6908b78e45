#include <functional>
#include <numeric>

#include "base/Log.h"
#include "modeler/GaussSetMap.h"

namespace QEL {

namespace {

constexpr int kMaxPlaceN = 65536;  // So many places can be named by `GaussList`.

/// The Gaussians from `first` on, in the order in which they are to be split: those whose frames
/// cost least come first. Gaussians without frames, whose costs are 0, come last.
template <class CostOf>
Array<int> byCost(const GaussAccuPool& accus, int first, int n, CostOf costOf) {
    Array<int> order(static_cast<unsigned>(n));
    std::iota(order.begin(), order.end(), first);
    const auto hasFrames = [&](int g) { return accus.accuMass[g] > 0.0; };
    std::stable_sort(order.begin(), order.end(), [&](int a, int b) {
        if (hasFrames(a) != hasFrames(b)) return hasFrames(a);
        return costOf(accus.accuWLH[a]) < costOf(accus.accuWLH[b]);
    });
    return order;
}

}  // namespace

void GaussSetMap::requirePools() const {
    if (!gaussPool || !gaussAccuPool) {
        QEL_THROW(IllegalStateException, "GaussPool and/or GaussAccuPool not defined.");
    }
}

void GaussSetMap::checkTiling() const {
    long long end = 0;
    bool isTiled = true;
    map_.forEach([&](int i) {
        isTiled = isTiled && map_.valueAt(i).offset == end;
        end += map_.valueAt(i).gaussN;
    });
    if (!isTiled || end != gaussPool->getSize() || end != gaussAccuPool->size) {
        QEL_THROW(IllegalStateException, "GaussSetMap: the sets don't tile the GaussPool");
    }
}

void GaussSetMap::updateOffsets() {
    int end = 0;
    for (int i = 0; i < getSize(); ++i) {
        map_.valueAt(i).offset = end;
        end += getGaussN(i);
    }
}

void GaussSetMap::checkSplitting(unsigned int factor) const {
    requirePools();
    if (factor < 2 || factor % 2 != 0) QEL_THROW(IllegalArgumentException, nullptr);
    checkTiling();
}

Array<GaussSetMap::GaussList> GaussSetMap::splitEach(unsigned int maxSplit, unsigned int factor) {
    checkSplitting(factor);
    Array<GaussList> chosen;
    for (int i = 0; i < getSize(); ++i) {
        const int n = getGaussN(i);
        const int offset = map_.valueAt(i).offset;
        const bool isWhole = maxSplit == 0 || static_cast<unsigned>(n) <= maxSplit;
        GaussList selection(isWhole ? static_cast<unsigned>(n) : maxSplit);
        if (isWhole) {
            std::iota(selection.begin(), selection.end(), static_cast<unsigned short>(0));
        } else {
            const Array<int> order = byCost(*gaussAccuPool, offset, n, [](double cost) {
                return saturate<long long>(cost * 256.0);
            });
            for (int k = 0; k < selection.size(); ++k) {
                selection[k] = static_cast<unsigned short>(order[k] - offset);
            }
        }
        chosen.pushBack(selection);
    }
    return splitChosen(chosen, factor);
}

Array<GaussSetMap::GaussList> GaussSetMap::splitAll(unsigned int splitN, unsigned int factor) {
    checkSplitting(factor);
    const int gaussN = gaussPool->getSize();
    if (splitN == 0 || splitN >= static_cast<unsigned>(gaussN)) return splitEach(0, factor);
    const Array<int> order =
        byCost(*gaussAccuPool, 0, gaussN, [](double cost) { return cost == cost ? cost : 1e300; });
    Array<bool> isChosen(static_cast<unsigned>(gaussN), false);
    for (unsigned int k = 0; k < splitN; ++k) isChosen[order[k]] = true;
    Array<GaussList> chosen;
    for (int i = 0; i < getSize(); ++i) {
        GaussList selection;
        for (int k = 0; k < getGaussN(i); ++k) {
            if (isChosen[map_.valueAt(i).offset + k]) {
                selection.array().pushBack(static_cast<unsigned short>(k));
            }
        }
        chosen.pushBack(selection);
    }
    return splitChosen(chosen, factor);
}

Array<GaussSetMap::GaussList> GaussSetMap::splitChosen(const Array<GaussList>& chosen,
                                                       unsigned int factor) {
    GaussFlags flags(static_cast<unsigned>(gaussPool->getSize()));
    for (int i = 0; i < getSize(); ++i) {
        if (getGaussN(i) > kMaxPlaceN && chosen[i].size() > 0) {
            QEL_THROW(IllegalStateException,
                      "GaussSetMap: " + map_.keyAt(i) + " has too many Gaussians to split");
        }
        for (const unsigned short k : chosen[i]) flags[map_.valueAt(i).offset + k] = 1;
    }
    gaussPool->split(flags, factor, 0.4, 0.6, false);
    for (int i = 0; i < getSize(); ++i) {
        map_.valueAt(i).gaussN += static_cast<unsigned>(chosen[i].size()) * (factor - 1);
    }
    updateOffsets();
    gaussAccuPool = gaussPool->createAccus();
    return chosen;
}

GaussSetMap::GaussFlags GaussSetMap::thresholdSplit(int i, double threshold, int maxRefN, double lo,
                                                    double hi, bool oneDim) {
    requirePools();
    const GaussSet set = getSet(i);
    checkTiling();
    GaussFlags result(set.gaussN);
    const auto limit = static_cast<unsigned>(maxRefN);
    if (limit <= set.gaussN) {
        Log::getInfo()->write("The number of Gaussians has already reached maxRefN \n");
        return result;
    }
    const Vector<double>& masses = gaussAccuPool->accuMass;
    Array<int> heaviest;
    for (int k = 0; k < result.size(); ++k) {
        if (masses[set.offset + k] > threshold) heaviest.pushBack(set.offset + k);
    }
    std::stable_sort(heaviest.begin(), heaviest.end(),
                     [&](int a, int b) { return masses[a] > masses[b]; });
    GaussFlags flags(static_cast<unsigned>(gaussPool->getSize()));
    unsigned int splitN = 0;
    const Ref<IWriter> log = Log::getInfo();
    for (const int g : heaviest) {
        if (splitN == limit - set.gaussN) break;
        *log << "Split " << g - set.offset << " with mass " << String::valueOf(masses[g]) << " \n";
        flags[g] = result[g - set.offset] = 1;
        ++splitN;
    }
    if (splitN == limit - set.gaussN && splitN < set.gaussN) log->write("The maxRefN is reached\n");
    if (splitN == 0) return result;
    // Throws for statistics that can't be split.
    gaussAccuPool->checkSplit(flags, 2);
    gaussPool->split(flags, 2, lo, hi, oneDim);
    gaussAccuPool->split(flags, 2);
    map_.valueAt(i).gaussN += splitN;
    updateOffsets();
    return result;
}

/// The place of the set's Gaussian that loses the least likelihood when it is joined with Gaussian
/// k, or -1.
int GaussSetMap::nearestTo(int k, const GaussSet& set) const {
    float best = GaussPool::missScore_;
    int nearest = -1;
    for (int j = 0; j < static_cast<int>(set.gaussN); ++j) {
        if (j == k || !(gaussAccuPool->accuMass[set.offset + j] > 0.0)) continue;
        const auto distance = static_cast<float>(
            gaussPool->GaussDistance(gaussAccuPool.get(), set.offset + k, set.offset + j));
        if (!(distance < best)) continue;
        best = distance;
        nearest = j;
    }
    return nearest;
}

Array<Pair<int, int>> GaussSetMap::thresholdMerge(int i, double threshold) {
    requirePools();
    const GaussSet set = getSet(i);
    checkTiling();
    const int n = static_cast<int>(set.gaussN);
    Array<Pair<int, int>> merged;
    const auto isLight = [&](int k) {
        const double mass = gaussAccuPool->accuMass[set.offset + k];
        return mass > 0.0 && mass <= threshold && merged.size() < n - 1;
    };
    bool hasPartner = true;
    for (int k = 0; k < n && hasPartner; ++k) {
        for (int light = k; isLight(light);) {
            const int partner = nearestTo(light, set);
            hasPartner = partner >= 0;
            if (!hasPartner && merged.empty()) {
                QEL_THROW(IllegalStateException, "No closest gauss distance found.");
            }
            if (!hasPartner) break;
            const int keep = std::min(light, partner);
            const int drop = std::max(light, partner);
            *Log::getInfo() << "Merging " << drop << " to " << keep << "\n";
            gaussPool->merge(gaussAccuPool.get(), set.offset + keep, set.offset + drop);
            merged.pushBack({keep, drop});
            light = keep;
        }
    }
    Array<int> dropped;
    for (const Pair<int, int>& pair : merged) dropped.pushBack(pair.second);
    std::sort(dropped.begin(), dropped.end(), std::greater<>());
    for (const int k : dropped) {
        gaussPool->remove(set.offset + k);
        gaussAccuPool->remove(set.offset + k);
    }
    map_.valueAt(i).gaussN -= static_cast<unsigned>(dropped.size());
    updateOffsets();
    return merged;
}

}  // namespace QEL
