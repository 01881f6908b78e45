#include "feature/MelBank.h"

#include <cstdint>

namespace QEL {

MelBank::MelBank(int bandCount, int binCount, float binWidth, float lowest, float highest)
    : bands_(static_cast<std::size_t>(bandCount), Band{0, {}}) {
    forEachMelArea(bandCount, binCount, static_cast<double>(binWidth), static_cast<double>(lowest),
                   static_cast<double>(highest - lowest),
                   [&](int band, int first, int, double area) {
                       Band& b = bands_[static_cast<std::size_t>(band)];
                       b.first = first;
                       const auto weight = static_cast<std::int16_t>(saturate<int>(area * 32));
                       b.weights.push_back(weight ? weight : 1);
                   });
}

}  // namespace QEL
