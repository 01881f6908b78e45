#pragma once

#include <cstdint>

#include "base/Ref.h"
#include "base/Vector.h"

namespace QEL {

/// Knuth's subtractive generator. Every generator has a sequence of its own, unless a fixed seed
/// is in force. Serves one thread at a time; making one is safe from any thread.
class Random : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/Random", RefObject)

public:
    Random();
    explicit Random(double seed);

    /// With a seed other than 0, all generators that are made from now on repeat the same numbers.
    /// 0 ends that. Returns the former seed.
    static double useSeed(double seed);

    /// A random number from a up to before b.
    double uniform(double a, double b);
    double uniformFast(double a, double b);
    /// Adds noise to numbers in 16.16 format: a draw of `uniformFast(-width / 2, width / 2)` for
    /// each. Results out of range become the nearest limit.
    void addNoise(int width, int* values, int n) { addNoise(width, values, n, values); }
    void addNoise(int width, const int* values, int n, int* out);
    double gauss(double mean, double sigma);
    /// Draws an index by cumulative probabilities: the first one that lies above a random number.
    /// -1 when there is none.
    int multinomial(const Vector<double>& cumulative);

private:
    void start(double seed);

    double seed_ = 0.0;
    // Not a constant: compilers for 32 bits would replace the multiplication by a long row of
    // shifts.
    std::uint32_t fastFactor_ = 997;
    long long seedRegister_ = 0;
    int next_ = 0;
    int nextLagged_ = 0;
    long long lagTable_[56] = {};
    bool haveSpareGauss_ = false;
    double spareGauss_ = 0.0;
};

/// A small generator. Each one gives the same numbers.
class RandomInt : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/RandomInt", RefObject)

public:
    unsigned int next();
    float uniform(float a, float b);

private:
    unsigned int multiplier_ = 784588716;
    unsigned int modulus_ = 2147483647;
    unsigned int quotient_ = 2;
    unsigned int remainder_ = 578306215;
    unsigned int state_ = 93186752;
};

}  // namespace QEL
