/*
 * Keeps linear transforms under names and re-estimates them from statistics. createAccus makes one
 * StcAccu per item, in item order; accu passes a frame through the item's present transform into a
 * common cache, and mle turns the statistics into updates for both the matrices and the means of
 * the Gaussians. Whatever touches the statistics needs createAccus first and throws otherwise.
 * saveAccus and loadAccus let the statistics of several runs be added up.
 */
#include "modeler/StcMap.h"

#include "base/Log.h"

namespace QEL {

StcCacheAccu& StcMap::requireAccus() const {
    if (!accus_) QEL_THROW(NoSuchElementException, "No Accus created");
    return *accus_;
}

void StcMap::createAccus(GaussPool* pool, int cacheSize) {
    if (!pool) QEL_THROW(NullPointerException, "No GaussPool assigned");
    Array<Ref<StcAccu>> accus;
    // Position i here is position i in the map. mle pairs the two by that index, so an item added
    // later makes it throw.
    map_.forEach([&](int i) { accus.pushBack(new StcAccu(map_.valueAt(i)->getMatrix().get())); });
    accus_ = new StcCacheAccu(pool, accus, cacheSize);
}

void StcMap::accu(const Vector<float>& x, int frameIndex, int stcIndex, int first,
                  const Vector<double>& gamma) {
    StcCacheAccu& accus = requireAccus();
    const Vector<float>& transformed = map_.getValue(stcIndex)->transform(x, frameIndex);
    accus.accu(transformed, gamma, first, stcIndex, isSampling_, threshold_);
}

void StcMap::flushAccus() { requireAccus().flushAll(); }

void StcMap::clearAccus() { requireAccus().clearAccus(); }

void StcMap::mle(const Array<int>& gaussToStc, double minMass) {
    const StcCacheAccu& cache = requireAccus();
    GaussPoolDiag& pool = cache.getPool();
    const int itemN = getSize();
    if (itemN != cache.getAccus().size()) {
        QEL_THROW(Exception, "Mismatch in number of StcMatrices and number of StcAccus");
    }
    if (pool.getSize() != gaussToStc.size()) {
        QEL_THROW(Exception, "Mismatch in size of GaussPool and size of index map");
    }
    for (int i = 0; i < itemN; ++i) {
        if (map_.valueAt(i)->getMatrix()->getDimN() != static_cast<int>(pool.getDimN())) {
            QEL_THROW(Exception, "Mismatch in feature dimensionality");
        }
    }
    // Everything is computed before the first item changes, so a throw from estimate leaves the
    // items' matrices as they were.
    Array<Ref<StcMatrix>> updates;
    // A matrix of its own for each item, since items may share one.
    Array<Ref<StcMatrix>> matrices;
    for (int i = 0; i < itemN; ++i) {
        const StcItem& item = *map_.valueAt(i);
        updates.pushBack(cache.getAccus()[i]->estimate(item.getName(), iterationN_, minMass));
        matrices.pushBack(new StcMatrix(item.getMatrix().get()));
        // The frames were gathered behind the present transform, so the estimate goes on top of
        // it: the new matrix is the update times the old one.
        matrices[i]->transformWith(updates[i].get());
    }
    for (int i = 0; i < itemN; ++i) {
        map_.valueAt(i)->setMatrix(matrices[i].get());
        for (int g = 0; g < gaussToStc.size(); ++g) {
            // The means already live in the space of the old transform, so they take the update
            // alone, not the product. A Gaussian whose index matches no item keeps its mean.
            if (gaussToStc[g] == i) updates[i]->applyTo(&pool, g);
        }
    }
}

// item count, items
void StcMap::write(ObjectOutputStream* out) const {
    out->write(getSize());
    map_.forEach([&](int i) { out->writeReference(map_.valueAt(i)); });
}

Ref<StcMap> StcMap::readAndConstruct(ObjectInputStream* in) {
    const Ref<StcMap> map(new StcMap);
    for (int n = in->readCount(); n > 0; --n) {
        Ref<StcItem> item;
        readNonNull(in, item);
        map->put(item->getName(), item);
    }
    return map;
}

void StcMap::saveAccus(ObjectOutputStream* out) const {
    QEL::write(out, requireAccus().getAccus());
}

void StcMap::loadAccus(ObjectInputStream* in) {
    const Array<Ref<StcAccu>>& accus = requireAccus().getAccus();
    if (in->readInt() != accus.size()) QEL_THROW(IOException, "Mismatch in number of items");
    // All are read and checked before one is added, so a mismatch further on leaves the statistics
    // untouched.
    Array<Ref<StcAccu>> loaded;
    for (const Ref<StcAccu>& accu : accus) {
        Ref<StcAccu> other;
        readNonNull(in, other);
        *Log::getInfo() << other->toString();
        if (!accu->isCompatibleWith(other.get())) {
            QEL_THROW(IllegalArgumentException, "StcAccu mismatch");
        }
        loaded.pushBack(other);
    }
    for (int i = 0; i < accus.size(); ++i) accus[i]->accu(loaded[i].get());
}

String StcMap::toString() const { return String("ItemN=") + String::valueOf(getSize()); }

}  // namespace QEL
