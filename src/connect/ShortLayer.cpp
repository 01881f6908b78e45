#include "connect/ShortLayer.h"

#include <climits>
#include <cmath>
#include <cstring>

#include "base/VectorVariants.h"

namespace QEL {

namespace {

constexpr int kMostUnits = 1 << 16;  // The most units of a layer, and the most inputs.
constexpr int kMostWeights = 1 << 23;
constexpr int kMostWeightBits = 20;

/// Whether the sum stays within 32 bits for all inputs, in whatever order they are added.
bool sumFits(const short* weights, int n, int bias) {
    std::int64_t sum = std::abs(std::int64_t{bias});
    for (int k = 0; k < n; ++k) sum += std::int64_t{std::abs(weights[k])} * ShortLayer::kHighest;
    return sum <= INT_MAX;
}

// Adds the products of all inputs to the sums of n units. In `weights`, blocks of units follow each
// other. Each has the weights of two inputs for one unit after the other, then of the next two.

// Without optimisation, compilers lack registers for the first form.
#if defined(__ARM_FEATURE_SIMD32) && defined(__OPTIMIZE__)

constexpr int kUnitBlock = 4;

/// Two inputs, at least one of which isn't 0, and where their weights stand in a block.
struct ActivePair {
    int offset;
    int values;
};

// Assembler, since one instruction makes two products. For the same loops in C++, compilers need
// nearly twice as many.

/// Adds the products of some pairs of inputs, four pairs at a time.
void addPairs(const short* block, const ActivePair* pairs, const ActivePair* end, int* sums) {
    int s0 = sums[0];
    int s1 = sums[1];
    int s2 = sums[2];
    int s3 = sums[3];
    while (pairs != end) {
        __asm__(
            ".rept 4\n"
            "ldmia %[pairs]!, {r4, r5}\n"
            "add r4, r4, %[block]\n"
            "ldmia r4, {r4, r6, r8, r9}\n"
            "smlad %[s0], r4, r5, %[s0]\n"
            "smlad %[s1], r6, r5, %[s1]\n"
            "smlad %[s2], r8, r5, %[s2]\n"
            "smlad %[s3], r9, r5, %[s3]\n"
            ".endr"
            : [s0] "+&r"(s0), [s1] "+&r"(s1), [s2] "+&r"(s2), [s3] "+&r"(s3), [pairs] "+&r"(pairs)
            : [block] "r"(block)
            : "r4", "r5", "r6", "r8", "r9", "memory");
    }
    sums[0] = s0;
    sums[1] = s1;
    sums[2] = s2;
    sums[3] = s3;
}

/// Adds the products of all inputs. Their number must be a multiple of 8.
void addAll(const short* block, const short* in, const short* end, int* sums) {
    int s0 = sums[0];
    int s1 = sums[1];
    int s2 = sums[2];
    int s3 = sums[3];
    while (in != end) {
        __asm__(
            ".rept 2\n"
            "ldmia %[in]!, {r4, r5}\n"
            "ldmia %[block]!, {r6, r8, r9, r10}\n"
            "smlad %[s0], r6, r4, %[s0]\n"
            "smlad %[s1], r8, r4, %[s1]\n"
            "smlad %[s2], r9, r4, %[s2]\n"
            "smlad %[s3], r10, r4, %[s3]\n"
            "ldmia %[block]!, {r6, r8, r9, r10}\n"
            "smlad %[s0], r6, r5, %[s0]\n"
            "smlad %[s1], r8, r5, %[s1]\n"
            "smlad %[s2], r9, r5, %[s2]\n"
            "smlad %[s3], r10, r5, %[s3]\n"
            ".endr"
            : [s0] "+&r"(s0), [s1] "+&r"(s1), [s2] "+&r"(s2), [s3] "+&r"(s3), [in] "+&r"(in),
              [block] "+&r"(block)
            :
            : "r4", "r5", "r6", "r8", "r9", "r10", "memory");
    }
    sums[0] = s0;
    sums[1] = s1;
    sums[2] = s2;
    sums[3] = s3;
}

void addProducts(const short* weights, int stride, const short* in, int n, int* sums) {
    constexpr int kInputN = 256;
    ActivePair pairs[kInputN / 2 + 3];
    for (int first = 0; first < stride; first += kInputN) {
        const int last = std::min(stride, first + kInputN);
        ActivePair* end = pairs;
        for (int k = first; k < last; k += 2) {
            end->offset = k * kUnitBlock * static_cast<int>(sizeof(short));
            std::memcpy(&end->values, in + k, sizeof end->values);
            end += end->values != 0;
        }
        // Picking the pairs that aren't 0 only pays when they are less than four fifths of all.
        const bool takesAll = (end - pairs) * 10 > (last - first) * 4;
        while ((end - pairs) % 4 != 0) *end++ = {0, 0};
        for (int u = 0; u < n; u += kUnitBlock) {
            const short* const block = weights + u * stride;
            if (takesAll) {
                addAll(block + first * kUnitBlock, in + first, in + last, sums + u);
            } else {
                addPairs(block, pairs, end, sums + u);
            }
        }
    }
}

#else

constexpr int kUnitBlock = 1;

// Left out by the thread checker, which would look at each weight and spend four fifths of its time
// on that. Weights never change.
QEL_VECTOR_VARIANTS
[[gnu::no_sanitize_thread]] void addProducts(const short* weights, int stride, const short* in,
                                             int n, int* sums) {
    for (int u = 0; u < n; ++u, weights += stride) {
        int sum = 0;
        for (int k = 0; k < stride; ++k) sum += weights[k] * in[k];
        sums[u] += sum;
    }
}

#endif

}  // namespace

int ShortLayer::placeOf(int unit, int input) const {
    const int block = unit / kUnitBlock * kUnitBlock;
    return block * padded(inputN_) + input / 2 * 2 * kUnitBlock + (unit - block) * 2 + input % 2;
}

ShortLayer::ShortLayer(int unitN, int inputN, int weightBits, const Array<int>& biases,
                       const Array<short>& weights)
    : unitN_(unitN),
      inputN_(inputN),
      weightBits_(weightBits),
      biases_(biases),
      weights_(static_cast<unsigned>((unitN + kUnitBlock - 1) / kUnitBlock * kUnitBlock *
                                     padded(inputN)),
               0) {
    const short* from = weights.data();
    for (int u = 0; u < unitN; ++u) {
        for (int k = 0; k < inputN; ++k) weights_[placeOf(u, k)] = *from++;
    }
}

ShortLayer::ShortLayer(const Matrix<float>& rows, int inputBits) {
    const int unitN = rows.rows();
    const int inputN = rows.cols() - 1;
    if (unitN < 1 || inputN < 1 || std::max(unitN, inputN) > kMostUnits ||
        rows.block().size() > kMostWeights) {
        QEL_THROW(IllegalArgumentException, "ShortLayer: impossible size");
    }
    Array<int> biases(static_cast<unsigned>(unitN));
    Array<short> weights(static_cast<unsigned>(unitN * inputN));
    for (int bits = kMostWeightBits; bits >= kLeastWeightBits; --bits) {
        bool fits = true;
        for (int u = 0; u < unitN && fits; ++u) {
            short* const row = weights.data() + u * inputN;
            for (int k = 0; k < inputN; ++k) {
                const float weight = std::nearbyint(std::ldexp(rows[u][k], bits));
                fits = fits && std::abs(weight) <= SHRT_MAX;
                row[k] = saturate<short>(weight);
            }
            const float bias = std::nearbyint(std::ldexp(rows[u][inputN], inputBits + bits));
            biases[u] = saturate<int>(bias);
            fits = fits && sumFits(row, inputN, biases[u]);
        }
        if (!fits) continue;
        *this = ShortLayer(unitN, inputN, bits, biases, weights);
        return;
    }
    QEL_THROW(IllegalArgumentException, "ShortLayer: too large weights");
}

// unit count, input count, bits of weights, biases, weights unit by unit
void ShortLayer::write(ObjectOutputStream* out) const {
    out->write(unitN_);
    out->write(inputN_);
    out->write(weightBits_);
    for (int bias : biases_) out->write(bias);
    for (int u = 0; u < unitN_; ++u) {
        for (int k = 0; k < inputN_; ++k) out->write(weights_[placeOf(u, k)]);
    }
}

ShortLayer ShortLayer::read(ObjectInputStream* in) {
    const int unitN = in->readInt();
    const int inputN = in->readInt();
    const int weightBits = in->readInt();
    if (unitN < 1 || inputN < 1 || std::max(unitN, inputN) > kMostUnits ||
        std::int64_t{unitN} * inputN > kMostWeights || weightBits < kLeastWeightBits ||
        weightBits > kMostWeightBits) {
        QEL_THROW(IOException, "ShortLayer: impossible size");
    }
    Array<int> biases;
    readElements(in, biases, unitN);
    Array<short> weights;
    readElements(in, weights, std::int64_t{unitN} * inputN);
    for (int u = 0; u < unitN; ++u) {
        if (!sumFits(weights.data() + u * inputN, inputN, biases[u])) {
            QEL_THROW(IOException, "ShortLayer: too large weights");
        }
    }
    return {unitN, inputN, weightBits, biases, weights};
}

void ShortLayer::evaluate(const short* in, int* sums) const {
    std::copy(biases_.begin(), biases_.end(), sums);
    addProducts(weights_.data(), padded(inputN_), in, unitN_, sums);
}

}  // namespace QEL
