/*
 * Keeps a vector of counts for each mixture and, separately, clusters rows of counts. The pool
 * methods work on counts_, the only state, and build matching weight pools and partitions from it.
 * kmeans is static and uses no pool: it works on the matrices it's given, with findCluster
 * choosing a cluster for a row and the centers holding summed counts, not averages.
 */
#include "modeler/MixtureAccuPoolLinear.h"

#include <cmath>

#include "base/Random.h"
#include "modeler/MixturePoolLinear.h"

namespace QEL {

Ref<MixtureAccuPoolLinear> MixtureAccuPoolLinear::readAndConstruct(ObjectInputStream* in) {
    const Ref<MixtureAccuPoolLinear> pool(new MixtureAccuPoolLinear);
    pool->counts_.read(in);
    return pool;
}

// Mixtures

bool MixtureAccuPoolLinear::isCompatible(MixtureAccuPool* other) const {
    const auto* linear = dynamicCast<MixtureAccuPoolLinear>(other);
    return linear && counts_.hasShapeOf(linear->counts_);
}

const Vector<double>& MixtureAccuPoolLinear::getCounts(int i) const {
    counts_.check(i);
    return counts_[i];
}

void MixtureAccuPoolLinear::initSingle(int i) {
    if (getComponentN(i) == 0) {
        QEL_THROW(IllegalStateException, "Found zero length mixture accu vector");
    }
    std::fill(counts_[i].begin(), counts_[i].end(), 0.0);
}

void MixtureAccuPoolLinear::scale(double factor) {
    for (Vector<double>& counts : counts_) {
        for (double& count : counts) count *= factor;
    }
}

int MixtureAccuPoolLinear::add(unsigned int n) {
    if (n == 0) QEL_THROW(IllegalStateException, "Found zero length mixture accu vector");
    return counts_.add(Vector<double>(n));
}

int MixtureAccuPoolLinear::addModel(MixtureAccuPool* other, int i) {
    // The copy is complete before add runs, so the source may be this same pool even if adding
    // moves its storage.
    return counts_.add(Vector<double>(checkedCast<MixtureAccuPoolLinear>(other)->getCounts(i)));
}

Ref<MixturePool> MixtureAccuPoolLinear::createMixturePool() const {
    const Ref<MixturePool> pool(new MixturePoolLinear);
    pool->incrCapacity(getCapacity());
    for (int i = 0; i < getSize(); ++i) pool->add(static_cast<unsigned>(counts_[i].size()));
    return pool;
}

Ref<MixturePartition> MixtureAccuPoolLinear::createMixturePartition(
    const Array<Array<int>>& groups, const IntegerMap<int, int, int>& indexMap) const {
    return new MixtureLinearPartition(const_cast<MixtureAccuPoolLinear*>(this), groups, indexMap);
}

// Counts

void MixtureAccuPoolLinear::accu(const Vector<float>&, int i, const Vector<double>& posteriors) {
    counts_.check(i);
    counts_[i].add(counts_[i], posteriors);
}

float MixtureAccuPoolLinear::getCount(int i) const {
    float sum = 0.0f;
    for (const double count : getCounts(i)) sum += static_cast<float>(count);
    return sum;
}

void MixtureAccuPoolLinear::loadObjectAdd(ObjectInputStream* in) {
    Ref<MixtureAccuPoolLinear> other;
    readNonNull(in, other);
    // All checks come before the first addition, so a stream that doesn't match leaves the counts
    // unchanged. Even a different capacity is refused.
    if (other->getCapacity() != getCapacity() || other->getSize() != getSize()) {
        QEL_THROW(IllegalArgumentException, "Mismatch reading MixtureAccuPoolLinear");
    }
    if (!isCompatible(other.get())) {
        QEL_THROW(IllegalArgumentException, "Mismatch reading Mixture vector");
    }
    for (int i = 0; i < getSize(); ++i) counts_[i] += other->counts_[i];
}

void MixtureAccuPoolLinear::split(int i, const Vector<unsigned short>& flags, unsigned int n) {
    // Halving keeps the mixture's total when n is 2: a count of 10 becomes 5 and 5.
    counts_.split(i, flags, n, [](double count) { return count * 0.5; });
}

void MixtureAccuPoolLinear::merge(int i, const Array<Pair<int, int>>& pairs) {
    counts_.merge(i, pairs, "Merging marked unused accu", [](double a, double b) { return a + b; });
}

// Text

String MixtureAccuPoolLinear::toString() const {
    StringBuffer text;
    text->append_("Capacity: %d\nSize: %d\n", getCapacity(), getSize());
    return text;
}

String MixtureAccuPoolLinear::toString(int i) const {
    StringBuffer text;
    for (const double count : getCounts(i)) text->append_("%20.10f  ", count);
    return text;
}

// Clustering

namespace {

constexpr double kSmoothing = 0.01;
constexpr double kWorstCost = 4194304.0;

/// Finds the cluster whose distribution fits a row best; `termOf(k, j)` is what a count in column j
/// costs in cluster k.
template <class TermOf>
bool findCluster(const double* row, int clusterN, int dimN, TermOf termOf, unsigned int& cluster) {
    // With counts that aren't negative a cost can only grow, so both loops may stop early: nothing
    // beats 0, and a sum that has reached the best has lost. Ties go to the lower index. If no
    // cost is below kWorstCost, cluster keeps its old value.
    double best = kWorstCost;
    for (int k = 0; k < clusterN && best > 0.0; ++k) {
        double cost = 0.0;
        for (int j = 0; j < dimN && cost < best; ++j) cost += termOf(k, j) * row[j];
        if (!(cost < best)) continue;
        best = cost;
        cluster = static_cast<unsigned>(k);
    }
    return best < kWorstCost;
}

void addRow(double* to, const double* row, int n) {
    for (int j = 0; j < n; ++j) to[j] += row[j];
}

/// Begins with the sum of all rows in every cluster, a little apart.
void scatterCenters(const Matrix<double>& data, Matrix<double>& centers) {
    Random random;
    const int dimN = data.cols();
    for (int i = 0; i < data.rows(); ++i) addRow(centers[0], data[i], dimN);
    // Cluster 0 comes last, as in 1, 2, 0 for three clusters, because the others are derived from
    // its undisturbed sum. Cutting off at 0 keeps the logarithms in kmeans defined.
    for (int k = 1; k <= centers.rows(); ++k) {
        double* center = centers[k % centers.rows()];
        for (int j = 0; j < dimN; ++j) {
            center[j] = std::max(centers[0][j] + random.gauss(0.0, 0.001), 0.0);
        }
    }
}

}  // namespace

double MixtureAccuPoolLinear::kmeans(const Matrix<double>& data, unsigned int iterations,
                                     bool randomInit, Matrix<double>& centers,
                                     Array<unsigned int>& assignment) {
    const int rowN = data.rows();
    const int dimN = data.cols();
    const int clusterN = centers.rows();
    const auto isCluster = [&](unsigned int k) { return k < static_cast<unsigned>(clusterN); };
    // The entries passed in are checked too, because a row for which findCluster finds nothing in
    // the first round keeps its entry, which then indexes the centers.
    if (clusterN == 0 || centers.cols() != dimN ||
        !std::all_of(assignment.begin(), assignment.end(), isCluster)) {
        QEL_THROW(IllegalArgumentException, "kmeans: the centers don't fit the data");
    }
    assignment.resize(rowN);
    if (randomInit) scatterCenters(data, centers);
    // Keeps the logarithm finite for a count of 0. With 4 clusters the share is 0.0025, so a
    // cluster without counts costs -log(0.0025 / 0.01), about 1.39, for each count in a row.
    const double share = kSmoothing / clusterN;
    const auto massesOf = [&](const Matrix<double>& m) {
        Vector<double> masses(static_cast<unsigned>(clusterN));
        for (int k = 0; k < clusterN; ++k) {
            for (int j = 0; j < dimN; ++j) masses[k] += m[k][j];
        }
        return masses;
    };

    Vector<double> masses = massesOf(centers);
    Matrix<double> costs(clusterN, dimN);
    // Costs of the starting centers are tabulated first, because the centers are then cleared and
    // refilled with the rows assigned to them.
    for (int k = 0; k < clusterN; ++k) {
        for (int j = 0; j < dimN; ++j) {
            costs[k][j] = -std::log((centers[k][j] + share) / (masses[k] + kSmoothing));
        }
    }
    centers.fill(0.0);
    for (int i = 0; i < rowN; ++i) {
        findCluster(
            data[i], clusterN, dimN, [&](int k, int j) { return costs[k][j]; }, assignment[i]);
        addRow(centers[assignment[i]], data[i], dimN);
    }

    for (unsigned int pass = 1; pass <= iterations; ++pass) {
        Random random;
        Matrix<double> next(clusterN, dimN);
        masses = massesOf(centers);
        const double rows = rowN;
        // Fewer rows are reconsidered as passes go on. For 100 rows the threshold is 10000, 100,
        // 21.5 and 10 in passes 1 to 4, against a random number up to 100, so practically all rows
        // are tried at first, then about 22% and 10%.
        const double threshold = std::pow(rows * rows, 1.0 / pass);
        for (int i = 0; i < rowN; ++i) {
            const double* row = data[i];
            if (threshold > random.uniform(0.0, rows)) {
                // Has to be a copy, because findCluster writes to assignment[i] while it's still
                // comparing clusters.
                const unsigned int own = assignment[i];
                double mass = 0.0;
                for (int j = 0; j < dimN; ++j) mass += row[j];
                // The cost of the row in a cluster that counts it.
                const auto termOf = [&](int k, int j) {
                    const bool isOwn = static_cast<unsigned>(k) == own;
                    // The centers already include the row in its own cluster, so it's added for
                    // the others only. If the row has 2 in a column where its own cluster has 5
                    // and another has 4, the counts compared are 5 and 6.
                    const double count = isOwn ? centers[k][j] : row[j] + centers[k][j];
                    const double total = isOwn ? masses[k] : masses[k] + mass;
                    return -std::log((count + share) / (total + kSmoothing));
                };
                if (!findCluster(row, clusterN, dimN, termOf, assignment[i])) assignment[i] = 0;
            }
            // Sums go to next, so all rows of a pass are judged against the same centers. Rows
            // that weren't reconsidered are added too, or their cluster would lose them.
            addRow(next[assignment[i]], row, dimN);
        }
        centers = next;
    }
    return centers.entropy();
}

}  // namespace QEL
