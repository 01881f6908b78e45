#include "client/segmenter/SampleData.h"

#include <algorithm>

#include "audio/G711.h"

namespace ORV {

void decodeSamples(const unsigned char* bytes, int count, int dataType, short* out) {
    switch (dataType) {
        case ORV_DATA_PCM_MSB:
            for (int i = 0; i < count; ++i) {
                out[i] = static_cast<short>(bytes[2 * i] << 8 | bytes[2 * i + 1]);
            }
            break;
        case ORV_DATA_MU_LAW:
            std::transform(bytes, bytes + count, out, QEL::ulaw2linear);
            break;
        case ORV_DATA_A_LAW:
            std::transform(bytes, bytes + count, out, QEL::alaw2linear);
            break;
        default:
            for (int i = 0; i < count; ++i) {
                out[i] = static_cast<short>(bytes[2 * i] | bytes[2 * i + 1] << 8);
            }
    }
}

}  // namespace ORV
