#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/FixedPointNumber.h"

namespace QEL {

/// A stored number of bands or cepstra above this means that the file is damaged.
inline constexpr int kMaxMelBandN = 4096;

/// Whether mel bands can be made between these frequencies. The spectrum ends at `end`.
inline bool areMelLimits(double end, double lowest, double highest) {
    return end > 0 && lowest >= 0 && highest > lowest && highest < 1e6;
}

/// Triangles of unit area over a spectrum, evenly spaced on the mel scale from the lower limit on.
class MelBank {
public:
    struct Band {
        int first;                 ///< The first bin that the triangle touches.
        std::vector<int> weights;  ///< 32 times the area over each bin, at least 1.
    };

    /// A bin covers `binWidth` Hz; the triangles cover `span` Hz from the lowest frequency on.
    MelBank(int bandCount, int binCount, double binWidth, double lowest, double span);

    int getBandCount() const { return static_cast<int>(bands_.size()); }
    const Band& operator[](int i) const { return bands_[static_cast<std::size_t>(i)]; }

private:
    std::vector<Band> bands_;
};

/// Calls f(band, first bin, bin, area) for each bin that a triangle touches. The triangles cover
/// `span` Hz from the lowest frequency on.
template <class F>
void forEachMelArea(int bandCount, int binCount, double bw, double lowest, double span, F f) {
    const double perBin = 1.0 / bw;
    const double step = 2595.0 * std::log10(1.0 + span / 700.0) / (bandCount + 1);
    const auto frequency = [&](double mel) {
        return lowest + 700.0 * (std::pow(10.0, mel * (1.0 / 2595.0)) - 1.0);
    };
    double left = frequency(0.0);
    double center = frequency(step);
    for (int band = 0; band < bandCount; ++band) {
        const double right = frequency((band + 2) * step);
        const double height = 2.0 / (right - left);
        const double up = height / (center - left);
        const double down = height / (center - right);
        const int first = saturate<int>(std::floor(left * perBin));
        const int last = std::min(saturate<int>(std::ceil(right * perBin)), binCount);
        for (int j = first; j < last; ++j) {
            const double begin = j * bw;
            const double end = (j + 1) * bw;
            double area;
            if (j > center * perBin) {
                area = right * perBin > j + 1 ? ((j + 0.5) * bw - right) * down * bw
                                              : (right - begin) * (right - begin) * (-down / 2);
            } else if (center * perBin > j + 1) {
                area = left * perBin < j ? ((j + 0.5) * bw - left) * up * bw
                                         : (end - left) * (end - left) * up / 2;
            } else {
                area = (end - center) / 2 * (height + (end - right) * down) +
                       (center - begin) / 2 * (height + (begin - left) * up);
            }
            f(band, first, j, area);
        }
        left = center;
        center = right;
    }
}

}  // namespace QEL
