/*
 * Works from masses and weighted sums alone, with no sums of squares, and turns them into a merge
 * cost: the dist functions pool each group through sumOf, and likelihoodRatio compares the two
 * resulting means. Reading starts from an empty pool and fills it in the order in which write puts
 * things out, shape first and sums second.
 */
#include "modeler/GaussAccuPoolEuclid.h"

#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "modeler/GaussPoolEuclid.h"

namespace QEL {

GaussAccuPoolEuclid::GaussAccuPoolEuclid(GaussPoolEuclid* pool)
    : GaussAccuPool(pool->getCapacity(), pool->getDimN()) {
    add(pool->getSize());
}

void GaussAccuPoolEuclid::accuFrom(GaussAccuPool* source, int s, int t) {
    const auto& from = *checkedCast<GaussAccuPoolEuclid>(source);
    checkAddition(from, s, t);
    addGauss(t, from, s);
}

Ref<GaussPool> GaussAccuPoolEuclid::createGaussPool() const {
    const Ref<GaussPool> pool(new GaussPoolEuclid(capacity, dimN));
    pool->add(size);
    return pool;
}

double GaussAccuPoolEuclid::dist(int i, int j) const { return dist(Array<int>{i}, Array<int>{j}); }

double GaussAccuPoolEuclid::dist(const Array<int>& a, const Array<int>& b) const {
    double mass[2] = {};
    const Vector<double> sums[2] = {sumOf(a, mass[0]), sumOf(b, mass[1])};
    return likelihoodRatio(sums[0], mass[0], sums[1], mass[1]);
}

double GaussAccuPoolEuclid::likelihoodRatio(const Vector<double>& s1, double m1,
                                            const Vector<double>& s2, double m2) const {
    // Written as a negation, so that a NaN mass is refused as well; both masses are divisors
    // below.
    if (!(m1 > 0.0 && m2 > 0.0)) QEL_THROW(IllegalArgumentException, nullptr);
    double distance = 0.0;
    for (unsigned int d = 0; d < dimN; ++d) {
        const double diff = s1[d] / m1 - s2[d] / m2;
        distance += diff * diff;
    }
    // In one dimension, masses 2 and 2 with sums 2 and 6 have means 1 and 3. The squared
    // difference 4 times 2 * 2 / 4 gives 4, the same as four units of mass at distance 1 from the
    // common mean 2.
    return m1 * m2 / (m1 + m2) * distance;
}

// shape, common sums
void GaussAccuPoolEuclid::write(ObjectOutputStream* out) const {
    writeShape(out);
    writeSums(out);
}

Ref<GaussAccuPoolEuclid> GaussAccuPoolEuclid::readAndConstruct(ObjectInputStream* in) {
    const Ref<GaussAccuPoolEuclid> pool(new GaussAccuPoolEuclid(0, 0));
    pool->readShape(in);
    pool->readSums(in);
    return pool;
}

void GaussAccuPoolEuclid::loadObjectAdd(ObjectInputStream* in) {
    addSums(*readLike<GaussAccuPoolEuclid>(in));
}

String GaussAccuPoolEuclid::toString(int g) const {
    const StringBuffer text = describe(g);
    text->append("\n\n");
    return text;
}

}  // namespace QEL
