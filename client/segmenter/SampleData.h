#pragma once

#include "client/vevezuroz.h"
namespace ORV {

// Functions for samples in one of the data types of `ISegmenter`. An unknown type counts as type 1.

constexpr int bytesPerSample(int dataType) {
    return dataType == ORV_DATA_MU_LAW || dataType == ORV_DATA_A_LAW ? 1 : 2;
}
void decodeSamples(const unsigned char* bytes, int count, int dataType, short* out);

}  // namespace ORV
