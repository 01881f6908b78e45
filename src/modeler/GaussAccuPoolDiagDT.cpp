/*
 * Extends the diagonal statistics with accuGenMass, the summed magnitude of the negative weights
 * of each Gaussian. With cancelStats on, accu also notes in frameMass how much positive and
 * negative mass a Gaussian got from a frame, and cancelMass takes the part common to both out of
 * accuGenMass and empties the table. Only positive weights make entries, so for a pair of Gaussian
 * and frame they have to come before the negative ones. Entries go by index, so remove and split
 * settle them before indices shift.
 */
#include "modeler/GaussAccuPoolDiagDT.h"

#include <climits>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ObjectInputStream.h"

namespace QEL {

GaussAccuPoolDiagDT::GaussAccuPoolDiagDT(const Ref<GaussPoolDiag>& pool, bool cancelStats)
    : GaussAccuPoolDiagDT(pool.get(), cancelStats) {}

GaussAccuPoolDiagDT::GaussAccuPoolDiagDT(GaussPoolDiag* pool, bool cancelStats)
    : GaussAccuPoolDiag(pool->getCapacity(), pool->getDimN()),
      accuGenMass(static_cast<unsigned>(pool->getCapacity())),
      cancelStats(cancelStats) {
    // Done here because the base constructor that takes a pool would add the Gaussians before
    // accuGenMass exists.
    if (pool->getSize() > 0) add(pool->getSize());
    if (cancelStats) {
        Log::getInfo()->write("GaussAccuPoolDiagDT: cancelled statistics enabled\n");
    }
}

void GaussAccuPoolDiagDT::accu(const Vector<float>& pattern, int frameIndex, int first,
                               const Vector<double>& posterior) {
    // Throws for bad arguments before the masses below are touched. Weights of both signs go into
    // the common sums.
    GaussAccuPoolDiag::accu(pattern, frameIndex, first, posterior);
    for (int j = 0; j < posterior.size(); ++j) {
        const double weight = posterior[j];
        if (isNegligible(weight)) continue;
        const GaussAtFrame key{first + j, frameIndex};
        if (weight < 0.0) {
            // Subtracting a negative weight raises the sum: -0.3 adds 0.3.
            accuGenMass[key.gauss] -= weight;
            const int known = frameMass.getIndex(key);
            if (known != frameMass.none) frameMass.valueAt(known).negMass -= weight;
        } else if (cancelStats) {
            addFrameMass(key, weight);
        }
    }
}

void GaussAccuPoolDiagDT::addFrameMass(const GaussAtFrame& key, double mass) {
    constexpr long long kLarge = 100000000;
    const int known = frameMass.getIndex(key);
    if (known != frameMass.none) {
        frameMass.valueAt(known).posMass += mass;
        return;
    }
    const long long before = storageOfFrameMass();
    frameMass.put(key, {mass, 0.0});
    const long long after = storageOfFrameMass();
    // Logs only growth that starts above the limit: going from 90 to 180 million bytes is silent,
    // the next growth is logged.
    if (after == before || before <= kLarge) return;
    *Log::getInfo() << "Memory consumption of frame-specific mass accu: " << String::valueOf(after)
                    << "\n";
}

long long GaussAccuPoolDiagDT::storageOfFrameMass() const {
    // Estimates allocated, not used, places. Room for 1000 values and 1000 keys with 2048 buckets
    // gives 40192. The long long factors keep the products from overflowing an int.
    return 16LL * frameMass.values().capacity() + 16LL * frameMass.keys().getCapacity() +
           4LL * frameMass.keys().getBucketCount();
}

void GaussAccuPoolDiagDT::cancelMass() {
    if (!cancelStats) return;
    frameMass.forEach([&](int i) {
        const FrameMass& mass = frameMass.valueAt(i);
        // Weights 0.8 and -0.9 for one frame cancel 0.8, so 0.1 stays in accuGenMass; with 0.8 and
        // -0.3 nothing stays.
        accuGenMass[frameMass.keyAt(i).gauss] -= std::min(mass.posMass, mass.negMass);
    });
    // Must be read before the table is emptied. 300 entries ask for 600 places.
    const long long room = std::max(2LL * frameMass.getSize(), 1LL);
    frameMass.removeAllElements();
    frameMass.ensureCapacity(static_cast<int>(std::min<long long>(room, INT_MAX)));
}

void GaussAccuPoolDiagDT::modelAccu(const Ref<FeatureFrame>&, int, int, ModelScore) {
    QEL_THROW(NotImplementedException, nullptr);
}

void GaussAccuPoolDiagDT::accuFrom(const Ref<GaussAccuPool>& source, int s, int t) {
    auto* from = checkedCast<GaussAccuPoolDiagDT>(source.get());
    GaussAccuPoolDiag::accuFrom(from, s, t);
    // The base call has checked s and t and leaves this sum out, so it is added just once.
    accuGenMass[t] += from->accuGenMass[s];
}

void GaussAccuPoolDiagDT::scale(double factor) {
    GaussAccuPoolDiag::scale(factor);
    for (double& x : accuGenMass) x *= factor;
}

// The masses of frames go by the numbers of Gaussians.
void GaussAccuPoolDiagDT::remove(int g) {
    // Comes before cancelMass, so that a bad index throws with frameMass still intact.
    checkRange(g, 1);
    cancelMass();
    GaussAccuPoolDiag::remove(g);
}

void GaussAccuPoolDiagDT::split(const Vector<unsigned short>& flags, unsigned int n) {
    checkSplit(flags, n);
    // Has to run while the indices in frameMass still name the Gaussians they were noted for.
    cancelMass();
    GaussAccuPoolDiag::split(flags, n);
}

void GaussAccuPoolDiagDT::initSingle(int g) {
    GaussAccuPoolDiag::initSingle(g);
    accuGenMass[g] = 0.0;
}

void GaussAccuPoolDiagDT::incrCapacity(int n) {
    accuGenMass.adjust(capacity + n);
    GaussAccuPoolDiag::incrCapacity(n);
}

void GaussAccuPoolDiagDT::copyGauss(int to, const GaussAccuPool& source, int g) {
    GaussAccuPoolDiag::copyGauss(to, source, g);
    // copyRange also accepts a plain GaussAccuPoolDiag, which has no such sum; accuGenMass[to]
    // then keeps its value.
    if (const auto* from = dynamicCast<GaussAccuPoolDiagDT>(&source)) {
        accuGenMass[to] = from->accuGenMass[g];
    }
}

void GaussAccuPoolDiagDT::addGauss(int to, const GaussAccuPool& source, int g) {
    GaussAccuPoolDiag::addGauss(to, source, g);
    accuGenMass[to] += static_cast<const GaussAccuPoolDiagDT&>(source).accuGenMass[g];
}

// shape, whether statistics are cancelled, common sums, squares, negative masses
void GaussAccuPoolDiagDT::write(ObjectOutputStream* out) const {
    writeShape(out);
    // Sits between shape and sums, where readAndConstruct expects it. frameMass isn't stored, so
    // cancelMass has to run first if its entries are to count.
    out->write(cancelStats);
    writeSums(out);
    QEL::write(out, accuVar);
    QEL::write(out, accuGenMass);
}

Ref<GaussAccuPoolDiagDT> GaussAccuPoolDiagDT::readAndConstruct(ObjectInputStream* in) {
    const Ref<GaussAccuPoolDiagDT> pool(new GaussAccuPoolDiagDT);
    pool->readShape(in);
    pool->cancelStats = in->readBoolean();
    pool->readSums(in);
    read(in, pool->accuVar, pool->capacity, static_cast<int>(pool->dimN));
    read(in, pool->accuGenMass, pool->capacity);
    return pool;
}

void GaussAccuPoolDiagDT::loadObjectAdd(ObjectInputStream* in) {
    const Ref<GaussAccuPoolDiagDT> other = readLike<GaussAccuPoolDiagDT>(in);
    addAll(*other);
    // addAll covers only the sums of the base classes. The stored cancelStats doesn't affect this
    // pool.
    for (int g = 0; g < size; ++g) accuGenMass[g] += other->accuGenMass[g];
}

String GaussAccuPoolDiagDT::toString(int g) const {
    return GaussAccuPoolDiag::toString(g) + "\nAccuGenMass: " + String::valueOf(accuGenMass[g]) +
           "\n";
}

}  // namespace QEL
