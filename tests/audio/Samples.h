#pragma once

#include <numeric>
#include <vector>

#include "audio/IAudioStream.h"

namespace QEL {

/// Returns n samples that count up from 0.
inline std::vector<short> count(int n) {
    std::vector<short> samples(static_cast<std::size_t>(n));
    std::iota(samples.begin(), samples.end(), static_cast<short>(0));
    return samples;
}

/// Reads a stream in blocks. A shorter block is the last one.
inline std::vector<short> readAll(ISampleStream& stream, unsigned blockSize) {
    std::vector<short> all;
    std::vector<short> block(blockSize);
    for (unsigned n = blockSize; n == blockSize;) {
        n = stream.read(block.data(), blockSize);
        all.insert(all.end(), block.begin(), block.begin() + n);
    }
    return all;
}

}  // namespace QEL
