/*
 * Builds the tree by splitting the Gaussians in two, from the root down, until the wanted depth is
 * reached. cluster copies means and variances and lists the Gaussians that are narrow enough;
 * build hands each node a range of that list, and split reorders the range so that the first
 * child's Gaussians lead, which leaves each leaf a range of its own. A split is a two-means
 * clustering, run by Division on two Clusters. At the end encode packs the list, while the node
 * Gaussians stay in c for construct.
 */
#include "modeler/XTreeClustering.h"

#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/Random.h"

namespace QEL {

double XTreeBase::distThresh_ = 0.01;
int XTreeBase::maxTrial_ = 10;
int XTreeBase::maxIter_ = 30;

namespace {

constexpr double kLn2Pi = 1.837877065266679;

/// One half of a node's Gaussians.
struct Cluster {
    explicit Cluster(int dimN)
        : mean(dimN), spread(dimN), meanSum(dimN), squareSum(dimN), spreadSum(dimN) {}

    /// How badly a Gaussian and this cluster fit each other. The quotients come first and are added
    /// in order, so that the compiler may compute several at once.
    double divergence(const float* otherMean, const float* otherSpread, double* terms) const {
        const float* m = mean.data();
        const float* s = spread.data();
        const std::size_t dimN = mean.size();
        for (std::size_t j = 0; j < dimN; ++j) {
            const float diff = otherMean[j] - m[j];
            const double square = static_cast<double>(diff * diff);
            const double a = static_cast<double>(otherSpread[j]);
            const double b = static_cast<double>(s[j]);
            // Two equal Gaussians give 2 per dimension, the least possible; variances of 1 and
            // means 2 apart give 5 + 5 = 10. The sum is symmetric: twice the two-way
            // Kullback-Leibler divergence, plus that constant.
            terms[j] = (a + square) / b + (b + square) / a;
        }
        double sum = 0.0;
        for (std::size_t j = 0; j < dimN; ++j) sum += terms[j];
        return sum;
    }

    void start(const float* newMean, const float* newSpread) {
        std::copy_n(newMean, mean.size(), mean.begin());
        std::copy_n(newSpread, spread.size(), spread.begin());
    }
    void clearSums() {
        count = 0;
        for (auto* sums : {&meanSum, &squareSum, &spreadSum}) {
            std::fill(sums->begin(), sums->end(), 0.0);
        }
    }
    void add(const float* otherMean, const float* otherSpread) {
        ++count;
        for (std::size_t j = 0; j < mean.size(); ++j) {
            meanSum[j] += static_cast<double>(otherMean[j]);
            squareSum[j] += static_cast<double>(otherMean[j] * otherMean[j]);
            spreadSum[j] += static_cast<double>(otherSpread[j]);
        }
    }
    // The new variance is the average variance plus the scatter of the means. For means 1 and 3
    // with variance 1 each, m is 2, square is 8, and (2 + 10 - 8) / 2 = 2. The count must be above
    // 0.
    void update() {
        const double factor = 1.0 / count;
        for (std::size_t j = 0; j < mean.size(); ++j) {
            const float m = static_cast<float>(factor * meanSum[j]);
            const float square = m * m * static_cast<float>(count);
            mean[j] = m;
            spread[j] = static_cast<float>(
                (spreadSum[j] + squareSum[j] - static_cast<double>(square)) * factor);
        }
    }
    float constant() const {
        double sum = 0.0;
        for (const float s : spread) sum += std::log(static_cast<double>(s));
        return static_cast<float>(0.5 * (sum + static_cast<double>(mean.size()) * kLn2Pi));
    }

    std::vector<float> mean;
    std::vector<float> spread;
    std::vector<double> meanSum;
    std::vector<double> squareSum;
    std::vector<double> spreadSum;
    int count = 0;
};

/// Divides the Gaussians of a node between two clusters.
struct Division {
    Division(const Matrix<float>& means, const Matrix<float>& spreads, int* gauss, int count)
        : means(means),
          spreads(spreads),
          gauss(gauss),
          count(count),
          first(means.cols()),
          second(means.cols()),
          isFirst(static_cast<std::size_t>(count)),
          terms(static_cast<std::size_t>(means.cols())) {}

    void start(int seed1, int seed2) {
        first.start(means[seed1], spreads[seed1]);
        second.start(means[seed2], spreads[seed2]);
    }
    /// Gives each Gaussian to the cluster that it fits better, and moves both. Returns how badly
    /// they fit on average.
    double assign() {
        first.clearSums();
        second.clearSums();
        double total = 0.0;
        for (int i = 0; i < count; ++i) {
            const float* mean = means[gauss[i]];
            const float* spread = spreads[gauss[i]];
            const double toFirst = first.divergence(mean, spread, terms.data());
            const double toSecond = second.divergence(mean, spread, terms.data());
            isFirst[i] = toFirst < toSecond;
            total += isFirst[i] ? toFirst : toSecond;
            (isFirst[i] ? first : second).add(mean, spread);
        }
        // With one side empty neither moves, as update divides by the count. split then sees the 0
        // and goes on to other seeds.
        if (first.count > 0 && second.count > 0) {
            first.update();
            second.update();
        }
        return total / count;
    }
    /// Brings the Gaussians of the first cluster to the front.
    void order() {
        // The front is filled in place, since end never runs ahead of i, and the others wait in
        // rest. If only 7 of the list 7, 8, 9 is in the second cluster, the list becomes 8, 9, 7.
        std::vector<int> rest;
        int* end = gauss;
        for (int i = 0; i < count; ++i) {
            if (isFirst[i]) {
                *end++ = gauss[i];
            } else {
                rest.push_back(gauss[i]);
            }
        }
        std::copy(rest.begin(), rest.end(), end);
    }

    const Matrix<float>& means;
    const Matrix<float>& spreads;
    int* gauss;
    int count;
    Cluster first;
    Cluster second;
    std::vector<char> isFirst;
    std::vector<double> terms;
};

/// Draws two different Gaussians of the node. May fail when most are alike.
std::pair<int, int> drawSeeds(Random& random, const int* gauss, int count) {
    const auto draw = [&] { return gauss[static_cast<int>(random.uniformFast(0.0, count))]; };
    int first = 0;
    int second = 0;
    for (int i = 0; i < 20 && first == second; ++i) {
        first = draw();
        second = draw();
    }
    if (first != second) return {first, second};
    // When 20 attempts gave no different pair, neighbours by number serve instead. They need not
    // belong to the node, as seeds only lend the clusters their first means and variances.
    return first > 0 ? std::pair(first - 1, first) : std::pair(0, 1);
}

}  // namespace

void XTreeBase::cluster(Clustering& c, const GaussArray& gaussians, int treeDepth, int featureN) {
    gaussN_ = modelGaussN_ = gaussians.getGaussN();
    depth_ = treeDepth;
    dimN_ = featureN;
    c.means.resize(gaussN_, dimN_);
    c.spreads.resize(gaussN_, dimN_);
    for (int g = 0; g < gaussN_; ++g) {
        double sum = 0.0;
        for (int d = 0; d < dimN_; ++d) {
            c.means[g][d] = gaussians.getMeanScalar(g, d);
            // The scalar is 0.5 / variance, so this yields the variance; split turns it back for
            // the nodes.
            c.spreads[g][d] = 0.5f / gaussians.getIvarScalar(g, d);
            sum += static_cast<double>(c.spreads[g][d]);
        }
        // An infinite or NaN sum fails the test too, so a Gaussian with an inverse variance of 0
        // stays out of the tree, though gaussN_ still counts it.
        if (sum < 1e8) c.gauss.pushBack(g);
    }
    *Log::getInfo() << "Building X-Tree on " << String::valueOf(c.gauss.size()) << " out of "
                    << String::valueOf(gaussN_) << " Gaussians\nBuilding X-Tree";
    // Each leaf needs a Gaussian. From depth 31 on the bound is 2 to the 31st, more than an int
    // can count, so the call throws before the shifts below.
    if (c.gauss.size() < 1LL << std::min(depth_, 31)) {
        QEL_THROW(Exception, "Can not cluster XTree -- not enough Gaussians for desired depth");
    }
    leafStarts_.resize_(1 << depth_, 0);
    leafSizes_.resize_(1 << depth_, 0);
    c.nodeMeans = Matrix<float>(2 << depth_, dimN_);
    c.nodeIvars = Matrix<float>(2 << depth_, dimN_);
    c.nodeConstants = Vector<float>(2u << depth_);
    build(c, 1, 0, 0, c.gauss.size());
    encode(c.gauss);
}

void XTreeBase::build(Clustering& c, int node, int level, int start, int count) {
    if (level >= depth_) {
        const int leaf = node - (1 << depth_);
        leafStarts_[leaf] = start;
        leafSizes_[leaf] = count;
        if (node % ((1 << depth_) / 50 + 1) == 0) *Log::getInfo() << ".";
        return;
    }
    // Each child must keep a Gaussian for every leaf below it: at depth 3 the root's children need
    // 4 each. The count is at least twice that on every level, so no leaf stays empty.
    const int firstN = split(c, node, start, count, 1 << (depth_ - level - 1));
    build(c, 2 * node, level + 1, start, firstN);
    build(c, 2 * node + 1, level + 1, start + firstN, count - firstN);
}

/// Orders the Gaussians by the child to which they go. Returns how many go to the first.
int XTreeBase::split(Clustering& c, int node, int start, int count, int minN) {
    int* const gauss = c.gauss.begin() + start;
    // With a fixed seed, the same Gaussians and settings give the same tree again.
    Random random(0.123456789);
    Division division(c.means, c.spreads, gauss, count);
    double lastMean = 1e10;
    for (int trial = 0; trial < maxTrial_; ++trial) {
        const auto [seed1, seed2] = drawSeeds(random, gauss, count);
        division.start(seed1, seed2);
        bool isDone = false;
        for (int pass = 1; !isDone; ++pass) {
            const double mean = division.assign();
            // As a negation, the test also ends the loop on a NaN mean. A fall from 8.500 to 8.495
            // is below the default threshold of 0.01 and ends it too.
            isDone = !(lastMean - mean > distThresh_ && pass < maxIter_);
            lastMean = mean;
        }
        if (division.first.count < minN || division.second.count < minN) continue;
        // minN is at least 1, so the last assign updated both clusters. Each mean and variance
        // thus describes exactly the Gaussians that its child receives.
        division.order();
        int child = 2 * node;
        for (const Cluster* cluster : {&division.first, &division.second}) {
            std::copy(cluster->mean.begin(), cluster->mean.end(), c.nodeMeans[child]);
            for (int d = 0; d < dimN_; ++d) c.nodeIvars[child][d] = 0.5f / cluster->spread[d];
            c.nodeConstants[child++] = cluster->constant();
        }
        return division.first.count;
    }
    // No balanced division was found: each child gets half of the Gaussians, and a copy of its
    // parent's own.
    for (const int child : {2 * node, 2 * node + 1}) {
        std::copy_n(c.nodeMeans[node], dimN_, c.nodeMeans[child]);
        std::copy_n(c.nodeIvars[node], dimN_, c.nodeIvars[child]);
        c.nodeConstants[child] = c.nodeConstants[node];
    }
    // The order stays as it is. 7 Gaussians become 3 and 4; both halves reach minN, because the
    // count is at least 2 * minN.
    return count / 2;
}

}  // namespace QEL
