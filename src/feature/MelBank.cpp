/*
 * Turns the areas that forEachMelArea reports, band after band with rising bins, into one list of
 * integer weights per band.
 */
#include "feature/MelBank.h"

#include <cstdint>

namespace QEL {

MelBank::MelBank(int bandCount, int binCount, double binWidth, double lowest, double span)
    : bands_(static_cast<std::size_t>(bandCount), Band{0, {}}) {
    forEachMelArea(bandCount, binCount, binWidth, lowest, span,
                   [&](int band, int first, int, double area) {
                       Band& b = bands_[static_cast<std::size_t>(band)];
                       // Stays the same for all bins of a band; a band without bins keeps 0.
                       b.first = first;
                       const auto weight = static_cast<std::int16_t>(saturate<int>(area * 32));
                       b.weights.push_back(weight ? weight : 1);
                   });
}

}  // namespace QEL
