#pragma once

#include "audio/AudioFormat.h"

namespace QEL {

/// Decodes and measures blocks of samples.
class AdcUtil {
public:
    /// Decodes n samples of one of several interleaved channels and multiplies them.
    static void convert(const char* data, int n, AudioFormat::Encoding encoding, int channels,
                        int channel, double gain, short* out);
    /// The root mean square around the mean; 1 for full scale.
    static float getPower(const short* samples, unsigned int n);
    static int countClippings(const short* samples, int n);
};

}  // namespace QEL
