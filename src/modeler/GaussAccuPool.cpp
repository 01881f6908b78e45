/*
 * Gathers weighted sums of feature frames for a growing array of Gaussians. Frames come in through
 * modelAccu or accu, which check their arguments and then call the virtual addFrame. Changes to
 * the array itself are built from initSingle, copyGauss, addGauss and incrCapacity, which
 * subclasses extend to cover their own sums. size counts the Gaussians in use and capacity the
 * places allocated, so a new index must be counted in size before initSingle accepts it. When a
 * pool is read, readShape has to run before readSums, which takes its lengths from the shape.
 */
#include "modeler/GaussAccuPool.h"

#include <climits>

#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "modeler/MixGaussMap.h"

namespace QEL {

namespace {

void addMean(double* to, const double* from, unsigned int n) {
    for (unsigned int d = 0; d < n; ++d) to[d] += from[d];
}

/// By how much the capacity must grow to hold so many Gaussians.
int shortfall(long long needed, int capacity) {
    // The sum arrives in 64 bits, so a value beyond INT_MAX is caught here before it is narrowed.
    if (needed > INT_MAX) throwException(OutOfMemoryError("out of memory"));
    return static_cast<int>(needed - capacity);
}

}  // namespace

int GaussAccuPool::incrementN_ = 100;

GaussAccuPool::GaussAccuPool(int capacity, unsigned int dimN)
    : capacity(capacity),
      dimN(dimN),
      accuMean(capacity, static_cast<int>(dimN)),
      accuMass(static_cast<unsigned>(capacity)),
      accuWLH(static_cast<unsigned>(capacity)) {}

int GaussAccuPool::add() {
    // The extra 1 is for the Gaussian being added, so incrementN_ places stay free: with 100, a
    // full pool of 8 grows to 109 and then holds 9.
    if (size == capacity) incrCapacity(incrementN_ + 1);
    const int g = size++;
    initSingle(g);
    return g;
}

int GaussAccuPool::add(int n) {
    if (n < 1) QEL_THROW(IllegalArgumentException, nullptr);
    const int first = size;
    const long long needed = static_cast<long long>(first) + n;
    // The spare places are part of the growth: with size 8, capacity 10 and n = 5, needed is 13
    // and the new capacity 113.
    if (needed > capacity) incrCapacity(shortfall(needed + incrementN_, capacity));
    // Raised before the loop because initSingle throws for an index that isn't below size.
    size = first + n;
    for (int g = first; g < size; ++g) initSingle(g);
    return first;
}

int GaussAccuPool::indexOf(const String&) const { QEL_THROW(NotImplementedException, nullptr); }

const String& GaussAccuPool::nameOf(int) const { QEL_THROW(NotImplementedException, nullptr); }

void GaussAccuPool::modelScore(FeatureFrame*, int, const int*, ModelScore*, unsigned int) {
    QEL_THROW(NotImplementedException, nullptr);
}

void GaussAccuPool::checkFrame(const FeatureFrame& frame, int g) const {
    if (dimN != frame.getValueN()) {
        QEL_THROW(IllegalArgumentException, "pattern/Gaussian mismatch");
    }
    checkRange(g, 1);
}

void GaussAccuPool::modelAccu(FeatureFrame* frame, int, int g, ModelScore weight) {
    checkFrame(*frame, g);
    // The raw weight counts in steps of 1/256, so raw 384 adds the frame 1.5 times. The
    // FrameFloats temporary ends with this statement, so addFrame must not keep the pointer.
    addFrame(FrameFloats(*frame).data(), g, weight.raw() * (1.0 / 256));
}

void GaussAccuPool::accu(const Vector<float>& pattern, int, int first,
                         const Vector<double>& posterior) {
    if (dimN != static_cast<unsigned>(pattern.size())) {
        QEL_THROW(IllegalArgumentException, "pattern/Gaussian mismatch");
    }
    // Checks the whole range first, so that a bad index throws before any Gaussian has changed.
    checkRange(first, posterior.size());
    for (int j = 0; j < posterior.size(); ++j) addFrame(pattern.data(), first + j, posterior[j]);
}

int GaussAccuPool::addFrom(int i, int j) {
    if (!isInUse(i) || !isInUse(j)) {
        QEL_THROW(IllegalArgumentException, "Illegal GaussAccuPool index/indices");
    }
    if (size == capacity) incrCapacity(1);
    const int k = size++;
    // Overwrites all sums in the new place, which is why initSingle isn't called for it.
    copyGauss(k, *this, j);
    addGauss(k, *this, i);
    // addGauss leaves out the costs, while copyGauss has already brought those of j.
    accuWLH[k] += accuWLH[i];
    return k;
}

void GaussAccuPool::copyRange(int, GaussAccuPool*, int, int) {
    QEL_THROW(Exception, "Not implemented for this GaussAccuPool");
}

// Scaling sums and masses alike keeps each mean, the sum divided by the mass, as it was. Places
// beyond size are scaled too; they are rewritten when put to use.
void GaussAccuPool::scale(double factor) {
    for (double& x : accuMean.block()) x *= factor;
    for (double& x : accuMass) x *= factor;
    for (double& x : accuWLH) x *= factor;
}

void GaussAccuPool::remove(int g) {
    checkRange(g, 1);
    // Goes upwards so that each row is read before it is overwritten. Gaussians after g move down
    // by one, so indices kept elsewhere must be adapted.
    for (int j = g + 1; j < size; ++j) copyGauss(j - 1, *this, j);
    --size;
}

void GaussAccuPool::checkSplit(const Vector<unsigned short>& flags, unsigned int n) const {
    if (flags.size() != size || n <= 1 || n % 2 != 0) QEL_THROW(IllegalArgumentException, nullptr);
    const auto kept = std::count(flags.begin(), flags.end(), 0);
    // At least one Gaussian must be marked. This also rejects an empty pool, where both counts are
    // 0.
    if (kept == flags.size()) QEL_THROW(IllegalArgumentException, nullptr);
    // Throws for the kinds without squares for each dimension, which can't move any.
    if (kept > 0) getAccuVar(0);
}

// Works from back to front, so that a row is moved before its place is refilled. With flags 0 1 0
// and n = 2, old 2 moves to 3, places 2 and 1 are cleared for old 1, and the loop ends with dst =
// src = 0.
void GaussAccuPool::split(const Vector<unsigned short>& flags, unsigned int n) {
    checkSplit(flags, n);
    const auto marked = flags.size() - std::count(flags.begin(), flags.end(), 0);
    const long long extra = (static_cast<long long>(n) - 1) * marked;
    // Grows to exactly what is needed, so that add below finds room and makes no spare places.
    if (size + extra > capacity) incrCapacity(shortfall(size + extra, capacity));
    // Must be taken before add raises size, as it is the last of the old Gaussians.
    int src = size - 1;
    add(static_cast<int>(extra));
    // Gaussians before the first marked one stay where they are.
    for (int dst = size - 1; dst > src; --src) {
        if (flags[src] == 0) {
            copyGauss(dst--, *this, src);
            continue;
        }
        for (unsigned int k = 0; k < n; ++k) initSingle(dst--);
    }
}

void GaussAccuPool::initSingle(int g) {
    if (!isInUse(g)) QEL_THROW(IndexOutOfBoundsException, nullptr);
    std::fill_n(accuMean[g], dimN, 0.0);
    accuMass[g] = 0.0;
    accuWLH[g] = 0.0;
}

// capacity changes last. An override has to resize its own arrays to capacity + n before it calls
// this.
void GaussAccuPool::incrCapacity(int n) {
    const int newCapacity = capacity + n;
    accuMean.adjust(newCapacity, static_cast<int>(dimN));
    accuMass.adjust(newCapacity);
    accuWLH.adjust(newCapacity);
    capacity = newCapacity;
}

double GaussAccuPool::getAccuVarScalar(int, unsigned int) const {
    QEL_THROW(NotImplementedException, nullptr);
}

Vector<double> GaussAccuPool::getAccuVar(int) const { QEL_THROW(NotImplementedException, nullptr); }

void GaussAccuPool::setAccuVar(int, const Vector<double>&) {
    QEL_THROW(NotImplementedException, nullptr);
}

void GaussAccuPool::checkRange(int first, int n) const {
    // Subtracts because first + n could overflow. With size 5, first = 3 allows n up to 2, and n =
    // 0 passes even at first = 5.
    if (first < 0 || n > size - first) {
        QEL_THROW(IndexOutOfBoundsException, "GaussAccuPool: no such Gaussian");
    }
}

void GaussAccuPool::checkAddition(const GaussAccuPool& source, int s, int t) const {
    if (!source.isInUse(s)) QEL_THROW(IllegalArgumentException, "Illegal source pool index");
    if (!isInUse(t)) QEL_THROW(IllegalArgumentException, "Illegal target(this) pool index");
}

Vector<double> GaussAccuPool::sumOf(const Array<int>& gauss, double& mass) const {
    Vector<double> sum(dimN);
    for (const int g : gauss) {
        checkRange(g, 1);
        addMean(sum.data(), accuMean[g], dimN);
        // Adds to what the caller passes in, so mass must start at 0 for a plain sum. A Gaussian
        // listed twice counts twice.
        mass += accuMass[g];
    }
    return sum;
}

void GaussAccuPool::addFrame(const float* x, int g, double weight) {
    double* mean = accuMean[g];
    for (unsigned int d = 0; d < dimN; ++d) mean[d] += x[d] * weight;
    accuMass[g] += weight;
}

void GaussAccuPool::copyGauss(int to, const GaussAccuPool& source, int g) {
    std::copy_n(source.accuMean[g], dimN, accuMean[to]);
    accuMass[to] = source.accuMass[g];
    accuWLH[to] = source.accuWLH[g];
}

void GaussAccuPool::addGauss(int to, const GaussAccuPool& source, int g) {
    addMean(accuMean[to], source.accuMean[g], dimN);
    accuMass[to] += source.accuMass[g];
}

// capacity, dimension, size
void GaussAccuPool::writeShape(ObjectOutputStream* out) const {
    out->write(capacity);
    out->write(dimN);
    out->write(size);
}

void GaussAccuPool::readShape(ObjectInputStream* in) {
    capacity = in->readCount();
    dimN = static_cast<unsigned>(in->readCount());
    size = in->readCount();
    if (size > capacity) QEL_THROW(IOException, "GaussAccuPool: more Gaussians than room");
}

// weighted costs, masses, means
void GaussAccuPool::writeSums(ObjectOutputStream* out) const {
    QEL::write(out, accuWLH);
    QEL::write(out, accuMass);
    QEL::write(out, accuMean);
}

void GaussAccuPool::readSums(ObjectInputStream* in) {
    // Follows the order of writeSums. The arrays are read at the length of capacity, not size.
    read(in, accuWLH, capacity);
    read(in, accuMass, capacity);
    read(in, accuMean, capacity, static_cast<int>(dimN));
}

void GaussAccuPool::checkSameShape(const GaussAccuPool& other) const {
    // A different capacity is refused as well, although addSums visits only Gaussians in use.
    if (other.capacity != capacity || other.dimN != dimN || other.size != size) {
        QEL_THROW(IllegalArgumentException, "GaussAccuPool size mismatch");
    }
}

void GaussAccuPool::addSums(const GaussAccuPool& other) {
    for (int g = 0; g < size; ++g) {
        accuWLH[g] += other.accuWLH[g];
        accuMass[g] += other.accuMass[g];
        addMean(accuMean[g], other.accuMean[g], dimN);
    }
}

String GaussAccuPool::toString() const {
    StringBuffer text;
    text->append_("Capacity: %d\nSize: %d\nDimN: %u\n", capacity, size, dimN);
    return text;
}

String GaussAccuPool::toString(int g) const {
    const StringBuffer text = describe(g);
    text->append("\n");
    return text;
}

// Ends without a line break, so that a subclass can append rows of its own.
StringBuffer GaussAccuPool::describe(int g) const {
    if (!isInUse(g)) QEL_THROW(IndexOutOfBoundsException, nullptr);
    StringBuffer text;
    text->append("AccuWLH : ");
    text->append(String::valueOf(accuWLH[g]));
    text->append("\nAccuMass: ");
    text->append(String::valueOf(accuMass[g]));
    text->append("\nAccuMean: ");
    appendRow(text, accuMean[g], dimN);
    return text;
}

void GaussAccuPool::appendRow(StringBuffer& text, const double* row, unsigned int n) {
    for (unsigned int d = 0; d < n; ++d) text->append_("%20.10f  ", row[d]);
}

}  // namespace QEL
