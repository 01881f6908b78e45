#pragma once

#include "audio/IAudioStream.h"
#include "base/IInputStream.h"

namespace QEL {

class FileOutputStream;

/// Makes streams out of others. Times are milliseconds, rates samples per second.
class SampleStreamTools {
public:
    /// The encoding is one of "alaw", "ulaw", "lin", "lsb", "msb" and "atm".
    static Ref<ISampleStream> fromHeaderlessFormat(IInputStream* in, const String& encoding,
                                                   unsigned int frameRate, long long startTime);
    /// The same for one of several interleaved channels. The first has the number 0.
    static Ref<ISampleStream> fromHeaderlessFormat(IInputStream* in, const String& encoding,
                                                   unsigned int channels, unsigned int channel,
                                                   unsigned int frameRate, long long startTime);
    static Ref<IInputStream> toHeaderlessFormat(ISampleStream* stream);
    static Ref<IInputStream> toWavFormat(ISampleStream* stream);
    static void toWavFormat(ISampleStream* stream, FileOutputStream* out);

    static Ref<ISampleStream> resample(ISampleStream* stream, int frameRate);
    static Ref<ISampleStream> cut(ISampleStream* stream, long long startMs, long long endMs);
    /// Subtracts the mean of a window from each sample.
    static Ref<ISampleStream> offsetCorrection(ISampleStream* stream, int windowMs);
    /// Changes the tempo. Each factor counts from its time on.
    static Ref<ISampleStream> rescale(ISampleStream* stream, const Array<long long>& times,
                                      const Array<float>& speeds);
    /// Multiplies the pitch. Each factor counts from its time on. Reads the whole stream at once.
    static Ref<ISampleStream> warp(ISampleStream* stream, const Array<long long>& times,
                                   const Array<float>& factors);
    static Ref<ISampleStream> warp(ISampleStream* stream, float factor);
};

}  // namespace QEL
