#include "base/SampledFunctions.h"

namespace QEL {

namespace {

constexpr int kLog[32] = {0,      16242,  29247,  40095,  49399,  57545,  64789,  71312,
                          77244,  82683,  87705,  92370,  96725,  100808, 104651, 108282,
                          111722, 114990, 118103, 121075, 123918, 126643, 129259, 131775,
                          134197, 136533, 138789, 140970, 143080, 145125, 147108, 149032};

constexpr int kOne = 0x10000;

}  // namespace

Fixed16 sampledLog(Fixed16 x) {
    constexpr int kRange = 9 * kOne;
    if (x.raw() < kOne) return Fixed16::fromRaw(0);
    const int p = x.raw() - kOne;
    if (p >= kRange) return Fixed16::fromRaw(kLog[31]);
    const int j = static_cast<int>(((std::int64_t{p} * 32 << 16) / kRange) >> 16);
    if (j > 30) return Fixed16::fromRaw(kLog[31]);
    const int left = static_cast<int>(std::int64_t{j} * kRange / 32);
    const int right = static_cast<int>(std::int64_t{j + 1} * kRange / 32);
    const Fixed16 rise = Fixed16::fromRaw(kLog[j + 1] - kLog[j]);
    return Fixed16::fromRaw(kLog[j]) +
           rise * Fixed16::fromRaw(p - left) / Fixed16::fromRaw(right - left);
}

}  // namespace QEL
