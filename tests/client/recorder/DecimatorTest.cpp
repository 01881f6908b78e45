#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <random>
#include <vector>

#include "client/recorder/Decimator.h"

namespace {

TEST(DecimatorTest, EqualsThePlainFilter) {
    constexpr std::int64_t kFilter[] = {689135663,  578178791,  308431222, 26763062,
                                        -132622362, -129159848, -26505207, 67819395,
                                        83058307,   26079711,   -41203569};
    std::minstd_rand random(1);
    std::vector<short> input(3000);
    for (short& x : input) x = static_cast<short>(random());
    std::vector<short> expected;
    for (int middle = 1; middle + 10 < static_cast<int>(input.size()); middle += 3) {
        std::int64_t sum = 0;
        for (int k = -10; k <= 10; ++k) {
            if (middle + k >= 0) {
                sum += kFilter[std::abs(k)] * input[static_cast<std::size_t>(middle + k)];
            }
        }
        const double rounded = std::floor(static_cast<double>(sum + (1 << 30)) / 2147483648.0);
        expected.push_back(static_cast<short>(std::clamp(rounded, -32768.0, 32767.0)));
    }
    for (const std::size_t pieceSize : {3000, 1024, 7, 1}) {
        ORV::Decimator decimator;
        std::vector<short> out;
        for (std::size_t i = 0; i < input.size(); i += pieceSize) {
            decimator.add(&input[i], std::min(pieceSize, input.size() - i), out);
        }
        EXPECT_EQ(out, expected);
    }
}

}  // namespace
