#include "base/SampledFunctions.h"

namespace QEL {

namespace {

constexpr int kTanh[64] = {
    963,   7661,  15858, 23933, 29800, 36492, 41702, 45809, 50243, 52974, 55439, 57918, 59242,
    60596, 61771, 62471, 63180, 63707, 64067, 64430, 64656, 64839, 65022, 65115, 65207, 65290,
    65336, 65382, 65418, 65441, 65464, 65479, 65491, 65502, 65509, 65514, 65520, 65523, 65526,
    65528, 65529, 65531, 65532, 65533, 65533, 65534, 65534, 65535, 65535, 65535, 65535, 65535,
    65535, 65535, 65535, 65535, 65535, 65535, 65535, 65535, 65535, 65535, 65535, 65535};
constexpr int kExp[32] = {65536, 51039, 39749, 30957, 24109, 18776, 14623, 11388, 8869, 6907, 5379,
                          4189,  3262,  2541,  1979,  1541,  1200,  934,   728,   566,  441,  343,
                          267,   208,   162,   126,   98,    76,    59,    46,    36,   28};
constexpr int kLog[32] = {0,      16242,  29247,  40095,  49399,  57545,  64789,  71312,
                          77244,  82683,  87705,  92370,  96725,  100808, 104651, 108282,
                          111722, 114990, 118103, 121075, 123918, 126643, 129259, 131775,
                          134197, 136533, 138789, 140970, 143080, 145125, 147108, 149032};

constexpr int kOne = 0x10000;

}  // namespace

Fixed16 sampledTanh(Fixed16 x) {
    const int raw = x.raw();
    // Before the sign is turned: the lowest number has no positive counterpart.
    if (raw <= -0x80000) return Fixed16::fromRaw(-kOne);
    if (raw >= 0x80000) return Fixed16::fromRaw(kOne);
    const int p = raw < 0 ? -raw : raw;
    const int j = p >> 13;
    const int y = j > 62 ? kOne : kTanh[j] + 8 * (((kTanh[j + 1] - kTanh[j]) * (p & 8191)) >> 16);
    return Fixed16::fromRaw(raw < 0 ? -y : y);
}

Fixed16 sampledExp(Fixed16 x) {
    const int raw = x.raw();
    if (raw >= 0) return Fixed16::fromRaw(kOne);
    if (raw <= -0x80000) return Fixed16::fromRaw(0);
    const int p = -raw;
    const int j = p >> 14;
    if (j > 30) return Fixed16::fromRaw(0);
    return Fixed16::fromRaw(kExp[j] + 4 * (((kExp[j + 1] - kExp[j]) * (p & 16383)) >> 16));
}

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
