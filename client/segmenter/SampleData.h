#pragma once

namespace ORV {

// Samples as bytes of one of the data types of `ISegmenter`. An unknown type is taken for 1.

constexpr int bytesPerSample(int dataType) { return dataType == 3 || dataType == 4 ? 1 : 2; }
void decodeSamples(const unsigned char* bytes, int count, int dataType, short* out);

}  // namespace ORV
