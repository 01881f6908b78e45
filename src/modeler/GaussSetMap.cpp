#include "modeler/GaussSetMap.h"

#include <climits>

#include "modeler/Disabled.h"

namespace QEL {

GaussSetMap::GaussSetMap(GaussPool* pool, GaussAccuPool* accus, StcMap* transforms)
    : gaussPool(pool), gaussAccuPool(accus), stcMap(transforms) {}

GaussPool& GaussSetMap::requirePool(const char* text) const {
    if (!gaussPool) QEL_THROW(IllegalStateException, text);
    return *gaussPool;
}

void GaussSetMap::setGaussPool(GaussPool* pool) {
    const GaussPool& old = requirePool("Operation not permitted");
    if (pool->getSize() != old.getSize() || pool->getDimN() != old.getDimN()) {
        StringBuffer text;
        text->append_(
            "GaussPool object doesn't match specs: %d models instead of %d , %u dimension instead "
            "of %u",
            pool->getSize(), old.getSize(), pool->getDimN(), old.getDimN());
        QEL_THROW(IllegalArgumentException, String(text));
    }
    gaussPool = pool;
}

void GaussSetMap::setGaussAccuPool(GaussAccuPool* accus) {
    if (!gaussAccuPool) QEL_THROW(IllegalStateException, "Operation not permitted");
    if (accus->size != gaussAccuPool->size || accus->dimN != gaussAccuPool->dimN) {
        QEL_THROW(IllegalArgumentException, "GaussAccuPool object doesn't match specs");
    }
    gaussAccuPool = accus;
}

// Sets

bool GaussSetMap::isInPools(long long first, long long n) const {
    return first >= 0 && n >= 0 && first + n <= INT_MAX &&
           (!gaussPool || first + n <= gaussPool->getSize()) &&
           (!gaussAccuPool || first + n <= gaussAccuPool->size);
}

const GaussSet& GaussSetMap::getSet(int i) const {
    const GaussSet& set = map_.getValue(i);
    if (!isInPools(set.offset, set.gaussN)) {
        QEL_THROW(IndexOutOfBoundsException, "GaussSetMap: a set without its Gaussians");
    }
    return set;
}

int GaussSetMap::gaussOf(int set, unsigned int k) const {
    if (k >= map_.getValue(set).gaussN) {
        QEL_THROW(IndexOutOfBoundsException, "Illegal index for Gaussian");
    }
    return getSet(set).offset + static_cast<int>(k);
}

int GaussSetMap::put(const String& name, unsigned int gaussN, const String& stcName, int offset) {
    const int known = getIndex(name);
    if (known != map_.none) return known;
    if (getSize() == INT_MAX) {
        QEL_THROW(IndexOutOfBoundsException, "GaussSetMap overflow. Too many elements");
    }
    if (offset == INDEXNULL && (gaussPool || gaussAccuPool)) {
        const int n = gaussN > INT_MAX ? INT_MAX : static_cast<int>(gaussN);
        if (gaussAccuPool && n < 1) QEL_THROW(IllegalArgumentException, nullptr);
        if (gaussPool && gaussAccuPool && gaussPool->getSize() != gaussAccuPool->size) {
            QEL_THROW(IllegalStateException, "GaussPool/GaussAccuPool size mismatch.");
        }
        if (gaussPool) offset = gaussPool->add(n);
        if (gaussAccuPool) offset = gaussAccuPool->add(n);
    }
    const bool hasStc = stcMap && stcName.length() > 0;
    return map_.put(name, {gaussN, offset, hasStc ? stcMap->getIndex(stcName) : INDEXNULL});
}

int GaussSetMap::assignStc(const String& setName, const String& stcName) {
    const int set = getIndex(setName);
    const int stc = stcMap ? stcMap->getIndex(stcName) : INDEXNULL;
    if (set == map_.none || stc == INDEXNULL) return INDEXNULL;
    map_.getValue(set).stcIndex = stc;
    // The cached costs belong to the frame without the transform.
    if (gaussPool) gaussPool->cachedFrame = INDEXNULL;
    return stc;
}

Ref<GaussSetIterator> GaussSetMap::begin() const { return new GaussSetIterator(this, 0); }

Ref<GaussSetIterator> GaussSetMap::find(int i) const { return new GaussSetIterator(this, i); }

Ref<GaussSetIterator> GaussSetMap::find(const String& name) const {
    return new GaussSetIterator(this, getIndex(name));
}

int GaussSetIterator::checked() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null");
    return getIndex();
}

// Set count; for each its name, number of Gaussians, first Gaussian and the name of its transform.

void GaussSetMap::save(ObjectOutputStream* out) const {
    out->write(getSize());
    map_.forEach([&](int i) {
        const GaussSet& set = map_.valueAt(i);
        out->write(map_.keyAt(i));
        out->write(set.gaussN);
        out->write(set.offset);
        out->write(hasTransform(set) ? stcMap->map().getKey(set.stcIndex) : String(""));
    });
}

void GaussSetMap::load(ObjectInputStream* in) {
    struct Stored {
        String name;
        GaussSet set;
        String stcName;
    };
    Array<Stored> sets;
    for (int n = in->readCount(); n > 0; --n) {
        Stored stored;
        stored.name = in->readString();
        stored.set.gaussN = static_cast<unsigned>(in->readCount());
        stored.set.offset = in->readInt();
        stored.stcName = in->readString();
        if (stored.set.offset != INDEXNULL && !isInPools(stored.set.offset, stored.set.gaussN)) {
            QEL_THROW(IOException, "GaussSetMap: a set outside of its pool");
        }
        sets.pushBack(stored);
    }
    for (const Stored& stored : sets) {
        if (getIndex(stored.name) != map_.none) continue;
        // A set without Gaussians stays so: none are made here.
        const int i = put(stored.name, stored.set.gaussN, stored.stcName, 0);
        map_.valueAt(i).offset = stored.set.offset;
    }
}

String GaussSetMap::toString(int i) const {
    const GaussSet& set = map_.getValue(i);
    StringBuffer text("<GaussSet name=\"");
    text->append(map_.getKey(i));
    text->append_("\" gaussN=\"%u\"", set.gaussN);
    if (set.offset != INDEXNULL) text->append_(" offset=\"%d\"", set.offset);
    if (set.stcIndex != INDEXNULL) text->append_(" stcIndex=\"%d\"", set.stcIndex);
    text->append("/>");
    return text;
}

String GaussSetMap::toString() const {
    StringBuffer text("<GaussSetMap>\n");
    map_.forEach([&](int i) {
        text->append(toString(i));
        text->append("\n");
    });
    text->append("</GaussSetMap>");
    return text;
}

// Gaussians

Vector<float> GaussSetMap::getMean(int set, unsigned int k) const {
    Vector<float> mean;
    requirePool().getMean_(gaussOf(set, k), mean);
    return mean;
}

Vector<float> GaussSetMap::getIvar(int set, unsigned int k) const {
    Vector<float> ivar;
    requirePool().getInvConv(gaussOf(set, k), ivar);
    return ivar;
}

void GaussSetMap::setMean(const Vector<float>& v, int set, unsigned int k) {
    requirePool().setMean(gaussOf(set, k), v);
}

void GaussSetMap::setIvar(const Vector<float>& v, int set, unsigned int k) {
    requirePool().setIvar(gaussOf(set, k), v);
}

Ref<GaussSetMap> GaussSetMap::copy() const {
    if (!gaussPool) QEL_THROW(NullPointerException, "No GaussPool assigned");
    if (stcMap) QEL_THROW(NotImplementedException, "Easy to add!");
    const Ref<GaussSetMap> other(new GaussSetMap(gaussPool->copy().get(), nullptr));
    map_.forEach([&](int i) { other->map_.put(map_.keyAt(i), map_.valueAt(i)); });
    return other;
}

void GaussSetMap::copyModel(int set, GaussSetMap* other) {
    GaussPool& pool = requirePool();
    const GaussSet& own = getSet(set);
    const GaussSet& source = other->map_.getValue(set);
    if (own.offset != source.offset || own.gaussN != source.gaussN) {
        QEL_THROW(IllegalStateException, "Can't copy model - size mismatch");
    }
    if (!other->gaussPool) QEL_THROW(NullPointerException, "No GaussPool assigned");
    other->getSet(set);
    for (unsigned int k = 0; k < own.gaussN; ++k) {
        pool.copyGauss(own.offset + static_cast<int>(k), other->gaussPool);
    }
}

void GaussSetMap::addModel(GaussSetMap* other, int set) {
    const String& name = other->map_.getKey(set);
    GaussPool& pool = requirePool();
    if (!other->gaussPool) QEL_THROW(NullPointerException, "No GaussPool assigned");
    if (!other->gaussAccuPool) QEL_THROW(NullPointerException, "No GaussAccuPool defined.");
    if (!gaussAccuPool) {
        QEL_THROW(IllegalStateException, "No associated GaussAccuPool object available");
    }
    const GaussSet source = other->getSet(set);
    const int n = static_cast<int>(source.gaussN);
    const int known = getIndex(name);
    if (known != map_.none && getSet(known).gaussN != source.gaussN) {
        QEL_THROW(IllegalStateException, "Can't copy model - size mismatch");
    }
    // Copies nothing, but throws when the pools don't fit together.
    pool.copyRange(0, other->gaussPool.get(), 0, 0);
    gaussAccuPool->copyRange(0, other->gaussAccuPool.get(), 0, 0);
    const int first = getSet(put(name, source.gaussN, "", INDEXNULL)).offset;
    pool.copyRange(first, other->gaussPool.get(), source.offset, n);
    gaussAccuPool->copyRange(first, other->gaussAccuPool.get(), source.offset, n);
}

// Statistics

const Vector<float>& GaussSetMap::transform(const Vector<float>& x, int frameIndex,
                                            const GaussSet& set) const {
    if (!hasTransform(set)) return x;
    return stcMap->map().getValue(set.stcIndex)->transform(x, frameIndex);
}

void GaussSetMap::checkAccu(int set) const {
    if (!gaussAccuPool) QEL_THROW(NullPointerException, "no GaussAccuPool");
    getSet(set);
}

void GaussSetMap::accu(const Vector<float>& x, int frameIndex, int i, const Vector<double>& gamma) {
    checkAccu(i);
    const GaussSet& set = getSet(i);
    if (static_cast<unsigned>(gamma.size()) != set.gaussN) {
        QEL_THROW(IllegalArgumentException, "GaussSetMap: needs a posterior for each Gaussian");
    }
    if (stcAccuMode && hasTransform(set)) {
        stcMap->accu(x, frameIndex, set.stcIndex, set.offset, gamma);
        return;
    }
    gaussAccuPool->accu(transform(x, frameIndex, set), frameIndex, set.offset, gamma);
}

void GaussSetMap::clearAccusModel(const String& name) {
    if (!gaussAccuPool) {
        QEL_THROW(NoSuchElementException, "No associated GaussAccuPool object available");
    }
    const GaussSet& set = getSet(castName(name));
    for (unsigned int k = 0; k < set.gaussN; ++k) {
        gaussAccuPool->initSingle(set.offset + static_cast<int>(k));
    }
}

// Estimation

void GaussSetMap::checkEstimation() const {
    if (stcAccuMode) QEL_THROW(NotImplementedException, nullptr);
    if (!gaussAccuPool) {
        QEL_THROW(IllegalStateException, "No associated GaussAccuPool object available");
    }
}

void GaussSetMap::mapEst(double minMass, double varFloor, double tauMean, double tauVar) {
    if (tauMean < 0.0) {
        Log::getInfo()->write("GaussSetMap:: no MAP adaptation. Weight is < 0");
        return;
    }
    checkEstimation();
    GaussPool& pool = requirePool("No associated GaussPool object available");
    map_.forEach([&](int i) { getSet(i); });
    long long keptN = 0;
    long long gaussN = 0;
    map_.forEach([&](int i) {
        const GaussSet& set = map_.valueAt(i);
        keptN += pool.mapEstModel(gaussAccuPool.get(), set.offset, set.gaussN, minMass, varFloor,
                                  tauMean, tauVar);
        gaussN += set.gaussN;
    });
    *Log::getInfo() << "mapEst: " << String::valueOf(keptN) << " of " << String::valueOf(gaussN)
                    << " Gaussians not adapted due to small mass.\n";
}

int GaussSetMap::mapEstModel(const String& name, double minMass, double varFloor, double tauMean,
                             double tauVar) {
    if (tauMean < 0.0) {
        Log::getInfo()->write("GaussSetMap:: no MAP adaptation. Weight is -ve");
        return 0;
    }
    checkEstimation();
    GaussPool& pool = requirePool("No associated GaussPool object available");
    const GaussSet& set = getSet(castName(name));
    return pool.mapEstModel(gaussAccuPool.get(), set.offset, set.gaussN, minMass, varFloor, tauMean,
                            tauVar);
}

void GaussSetMap::mleModel(const String& name, double minMass, double varFloor) {
    checkEstimation();
    const GaussSet& set = getSet(castName(name));
    if (!gaussPool) gaussPool = gaussAccuPool->createGaussPool();
    gaussPool->mleModel(gaussAccuPool.get(), set.offset, set.gaussN, minMass, varFloor);
}

void GaussSetMap::kmeans(const Matrix<float>&, int, unsigned int, bool) {
    disabled("GaussSetMap::kmeans");
}

void GaussSetMap::rgsInit(const Matrix<float>&, int) {
    requirePool();
    disabled("GaussSetMap::rgsInit");
}

void GaussSetMap::mle(double, double) { disabled("GaussSetMap::mle"); }

void GaussSetMap::ebwEst(double, double, double, double) { disabled("GaussSetMap::ebwEst"); }

void GaussSetMap::ebwEst(double, double, double, double, const Ref<GaussPool>&) {
    disabled("GaussSetMap::ebwEst");
}

}  // namespace QEL
