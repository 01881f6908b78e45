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

    /// Makes the generators that follow repeat their sequences; 0 ends that. Returns the request
    /// before.
    static double useSeed(double seed);

    /// In [a, b).
    double uniform(double a, double b);
    double uniformFast(double a, double b);
    /// Adds draws of `uniformFast(-width / 2, width / 2)` to numbers of 16.16. What is out of range
    /// becomes the nearest limit.
    void addNoise(int width, int* values, int n) { addNoise(width, values, n, values); }
    void addNoise(int width, const int* values, int n, int* out);
    double gauss(double mean, double sigma);
    /// The first index whose cumulative probability lies above the draw, or -1.
    int multinomial(const Vector<double>& cumulative);

private:
    void start(double seed);

    double seed_ = 0.0;
    // No constant, which compilers for 32 bits would replace by a long row of shifts.
    std::uint32_t fastFactor_ = 997;
    long long seedRegister_ = 0;
    int next_ = 0;
    int nextLagged_ = 0;
    long long lagTable_[56] = {};
    bool haveSpareGauss_ = false;
    double spareGauss_ = 0.0;
};

/// A small generator that always begins with the same numbers.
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
