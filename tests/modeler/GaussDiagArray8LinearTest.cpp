#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/StreamBytes.h"
#include "modeler/GaussDiagArray8Linear.h"

namespace QEL {
namespace {

constexpr int kGaussN = 60;

/// Makes Gaussians with random codes. Some are so far from each other that the distance needs more
/// than 32 bits.
GaussDiagArray8Linear randomGaussians(int dimN, int maxIsigma, std::mt19937& random) {
    const std::string bytes = written([&](ObjectOutputStream* out) {
        for (const int n : {0, dimN, kGaussN, 8, 6}) out->write(n);
        for (int i = 0; i < dimN * kGaussN; ++i) {
            const bool isExtreme = maxIsigma == 63 && i / dimN % 3 == 0;
            out->write(static_cast<unsigned char>(isExtreme ? 255 : random() % 256));
            out->write(static_cast<unsigned char>(isExtreme ? 63 : random() % (maxIsigma + 1)));
        }
        for (const float x : {0.0f, 255.0f, 63.0f}) out->write(x);
    });
    return GaussDiagArray8Linear(streamOver(bytes).get());
}

// Processors compare different numbers of Gaussians at once, and so do these two functions. The
// result must be the same.
TEST(GaussDiagArray8Linear, findsTheLowestDistanceInEveryWay) {
    std::mt19937 random(1);
    for (const int dimN : {1, 13, 25, 29, 32, 33, 64, 70, 128}) {
        for (const int maxIsigma : {3, 20, 63}) {
            const GaussDiagArray8Linear gaussians = randomGaussians(dimN, maxIsigma, random);
            std::vector<int> starts;
            for (int g = 0; g < kGaussN; ++g) {
                const int start = static_cast<int>(random() % 2000000) - 1000000;
                starts.push_back(g % 17 == 16 ? INT_MAX - g : start);
            }
            unsigned char codes[ScoringFrame::kMaxDimN];
            for (unsigned char& code : codes) code = static_cast<unsigned char>(random() % 256);
            ScoringFrame frame;
            for (int d = 0; d < dimN; ++d) frame.minusCodes[d] = static_cast<short>(-codes[d]);
            frame.fillUp(dimN);

            std::vector<GaussRange> ranges;
            std::vector<int> expected;
            unsigned short nearest[kGaussN] = {};
            for (const int count : {8, 1, 0, 3, 16, 4, 12, 7, 9}) {
                const int first = ranges.empty() ? 0 : ranges.back().first + ranges.back().count;
                ranges.push_back({first, count, &nearest[ranges.size()]});
                int lowest = INT_MAX;
                for (int g = first; g < first + count; ++g) {
                    lowest = std::min(
                        lowest, gaussians.distance(codes, g, starts[std::size_t(g)], INT_MAX));
                }
                expected.push_back(lowest);
            }
            const auto rangeN = static_cast<int>(ranges.size());
            std::vector<int> found(ranges.size());
            gaussians.lowestDistances(frame, ranges.data(), rangeN, starts.data(), found.data());
            EXPECT_EQ(found, expected) << dimN << " dimensions, inverse sigmas to " << maxIsigma;
            for (std::size_t r = 0; r < ranges.size(); ++r) {
                found[r] = gaussians.lowestDistance(frame, ranges[r].first, ranges[r].count,
                                                    starts.data(), nearest[r]);
            }
            EXPECT_EQ(found, expected) << dimN << " dimensions, inverse sigmas to " << maxIsigma;
        }
    }
}

TEST(GaussDiagArray8Linear, codesFramesLikeMeans) {
    std::mt19937 random(2);
    const GaussDiagArray8Linear gaussians = randomGaussians(11, 3, random);
    const float x[] = {-1e30f, -0.6f, 0.4f, 0.5f, NAN, 254.4f, 254.5f, 255.4f, 1e30f, 7.0f, NAN};
    unsigned char codes[ScoringFrame::kMaxDimN];
    gaussians.prepareFeature(x, codes);
    const std::vector<int> expected = {0, 0, 0, 1, 0, 254, 255, 255, 255, 7, 0};
    EXPECT_EQ(std::vector<int>(codes, codes + 11), expected);
}

}  // namespace
}  // namespace QEL
