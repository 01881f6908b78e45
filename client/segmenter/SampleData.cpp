#include "client/segmenter/SampleData.h"

#include <algorithm>

#include "audio/G711.h"

namespace ORV {

void decodeSamples(const unsigned char* bytes, int count, int dataType, short* out) {
    switch (dataType) {
        case 2:
            for (int i = 0; i < count; ++i) {
                out[i] = static_cast<short>(bytes[2 * i] << 8 | bytes[2 * i + 1]);
            }
            break;
        case 3:
            std::transform(bytes, bytes + count, out, QEL::ulaw2linear);
            break;
        case 4:
            std::transform(bytes, bytes + count, out, QEL::alaw2linear);
            break;
        default:
            for (int i = 0; i < count; ++i) {
                out[i] = static_cast<short>(bytes[2 * i] | bytes[2 * i + 1] << 8);
            }
    }
}

}  // namespace ORV
