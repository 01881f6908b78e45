#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace ORV {

/// Turns samples at 48 kHz into samples at 16 kHz.
class Decimator {
public:
    static constexpr std::size_t kFactor = 3;

    /// Appends what came out to `out`.
    void add(const short* samples, std::size_t count, std::vector<short>& out) {
        input_.insert(input_.end(), samples, samples + count);
        std::size_t begin = next_;
        for (; begin + kTaps <= input_.size(); begin += kFactor)
            out.push_back(filter(&input_[begin]));
        const std::size_t used = std::min(begin, input_.size());
        input_.erase(input_.begin(), input_.begin() + static_cast<std::ptrdiff_t>(used));
        next_ = begin - used;
    }

private:
    static constexpr std::size_t kHalf = 10;
    static constexpr std::size_t kTaps = 2 * kHalf + 1;

    /// A symmetric low-pass for about a third of the band.
    static short filter(const short* x) {
        static constexpr std::int64_t kCoefficients[] = {
            689135663, 578178791, 308431222, 26763062, -132622362, -129159848,
            -26505207, 67819395,  83058307,  26079711, -41203569};
        std::int64_t sum = kCoefficients[0] * x[kHalf];
        for (std::size_t k = 1; k <= kHalf; ++k) {
            sum += kCoefficients[k] * (x[kHalf - k] + x[kHalf + k]);
        }
        return static_cast<short>(std::clamp<std::int64_t>((sum + (1 << 30)) >> 31, -32768, 32767));
    }

    /// The first result comes with the 12th sample; silence stands before the first.
    std::vector<short> input_ = std::vector<short>(kTaps - 12);
    std::size_t next_ = 0;
};

}  // namespace ORV
