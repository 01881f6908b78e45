/*
 * Turns the stored energies of speech and noise into whole decibels, or passes on the clip count,
 * depending on `kind`.
 */
#include "client/segmenter/SignalLevels.h"

namespace ORV {

int SegmenterLevels::getSNR(int kind) const {
    constexpr double kFullScale = 90.308998699;  // 20 * log10(32768)
    switch (kind) {
        case 0:
            if (noiseEnergy == 0) return 0;
            // Speech with 100 times the energy of the noise gives 20.
            return QEL::saturate<int>(10 * std::log10(speechEnergy / noiseEnergy));
        case 1:
            return QEL::saturate<int>(kFullScale + 10 * std::log10(speechEnergy));
        case 2:
            return QEL::saturate<int>(kFullScale + 10 * std::log10(noiseEnergy));
        case 3:
            return QEL::saturate<int>(clipCount);
        default:
            return 0;
    }
}

}  // namespace ORV
