#include "feature/FeatFixedCep.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "base/PairsOf16Bits.h"
#include "base/VectorVariants.h"

namespace QEL {

namespace {

constexpr float kOverSubtraction = 2.0f;

/// Computes a 32nd of the power of each point.
QEL_VECTOR_VARIANTS void takePowers(const ComplexFreqPoint* points, int n, std::uint32_t* powers) {
#pragma GCC unroll 8
    for (int i = 0; i < n; ++i) {
#ifdef __ARM_FEATURE_SIMD32
        std::uint32_t point;
        std::memcpy(&point, points + i, sizeof point);
        powers[i] = static_cast<std::uint32_t>(sumOfProducts(point, point)) / 32;
#else
        const int re = points[i].re;
        const int im = points[i].im;
        powers[i] =
            (static_cast<std::uint32_t>(re * re) + static_cast<std::uint32_t>(im * im)) / 32;
#endif
    }
}

std::uint32_t weightedSum(const std::uint32_t* x, const int* weights, std::size_t n) {
    std::uint32_t sum = 0;
#pragma GCC unroll 4
    for (std::size_t i = 0; i < n; ++i) sum += x[i] * static_cast<std::uint32_t>(weights[i]);
    return sum;
}

QEL_VECTOR_VARIANTS void sumBands(const MelBank& bank, const std::uint32_t* powers,
                                  std::uint32_t* energies) {
    for (int i = 0, n = bank.getBandCount(); i < n; ++i) {
        const MelBank::Band& band = bank[i];
        energies[i] = weightedSum(powers + band.first, band.weights.data(), band.weights.size());
    }
}

}  // namespace

FeatFixedCep::FeatFixedCep(Feature* source, unsigned int fftN, unsigned int melN, double fmax,
                           double fLow, double fHigh, unsigned int cepN, bool spectralSubtraction)
    : FeatFixedFft(source, fftN),
      melN_(melN),
      cepN_(cepN),
      fmax_(static_cast<float>(fmax)),
      fLow_(static_cast<float>(fLow)),
      fHigh_(static_cast<float>(fHigh)),
      spectralSubtraction_(spectralSubtraction),
      melBank_(static_cast<int>(melN), static_cast<int>(binN_),
               this->fmax_ / static_cast<float>(binN_), this->fLow_, this->fHigh_ - this->fLow_),
      dctTable_(static_cast<int>(cepN), static_cast<int>(melN)),
      energies_(melN),
      logMel_(melN),
      power_(binN_) {
    for (unsigned int k = 0; k < cepN; ++k) {
        for (unsigned int j = 0; j < melN; ++j) {
            dctTable_[k][j] =
                static_cast<short>(512 * std::cos((j + 0.5) * (std::numbers::pi / melN) * k));
        }
    }
    if (spectralSubtraction) {
        for (unsigned int i = 0; i < melN; ++i) {
            noiseTrackers_.emplace_back(new MinimaTracker(0.2f, 200, 1));
        }
    }
}

void FeatFixedCep::subtractNoise(std::vector<std::uint32_t>& energies, int) {
    if (!spectralSubtraction_) return;
    for (std::size_t i = 0; i < energies.size(); ++i) {
        const auto x = static_cast<float>(energies[i]);
        MinimaTracker& tracker = *noiseTrackers_[i];
        tracker.addSample(x);
        const auto noise = static_cast<float>(saturate<int>(tracker.getNoiseEstimate() * 65536.0f));
        energies[i] =
            std::max(saturate<std::uint32_t>(x - kOverSubtraction * (1.0f / 65536.0f) * noise),
                     saturate<std::uint32_t>(0.3f * x));
    }
}

bool FeatFixedCep::nextFrame() {
    const FeatureFrame* frame = nextSourceFrame();
    if (!frame) return false;
    const int exponent = transform(*frame);
    spectrum_[fftN_ / 2] = spectrum_[fftN_ / 2 - 1];

    std::uint32_t* powers = power_.data();
    takePowers(spectrum_.data(), static_cast<int>(binN_), powers);
    const int scale = FixedFft::logInt12(1u << 2 * exponent);
    const int melN = static_cast<int>(melN_);
    int* const logMel = logMel_.data();
    sumBands(melBank_, powers, energies_.data());
    subtractNoise(energies_, exponent);
    for (int i = 0; i < melN; ++i) {
        logMel[i] = scale + FixedFft::logInt12(energies_[static_cast<std::size_t>(i)] + 1);
    }

    int* out = nextOutput(cepN_);
    for (unsigned int k = 0; k < cepN_; ++k) {
        const short* row = dctTable_[k];
        long long sum = 0;
#pragma GCC unroll 5
        for (int j = 0; j < melN; ++j) sum += static_cast<long long>(logMel[j]) * row[j];
        out[k] = static_cast<int>(std::clamp<long long>(sum >> 5, INT_MIN, INT_MAX));
    }
    return true;
}

// Transform length, bands, fmax, lower and upper edge, cepstra
void FeatFixedCep::writeBands(ObjectOutputStream* out) const {
    out->write(fftN_);
    out->write(melN_);
    out->write(fmax_);
    out->write(fLow_);
    out->write(fHigh_);
    out->write(cepN_);
}

FeatFixedCep::Bands FeatFixedCep::readBands(ObjectInputStream* in) {
    Bands bands{};
    bands.fftN = static_cast<unsigned>(in->readSize(kMaxFeatureSize));
    bands.melN = static_cast<unsigned>(in->readSize(kMaxMelBandN));
    bands.fmax = in->readFloat();
    bands.fLow = in->readFloat();
    bands.fHigh = in->readFloat();
    bands.cepN = static_cast<unsigned>(in->readSize(kMaxMelBandN));
    // Checked first, since the size of the tables follows from these numbers, and the time to make
    // them as well.
    if (!areMelLimits(static_cast<double>(bands.fmax), static_cast<double>(bands.fLow),
                      static_cast<double>(bands.fHigh)) ||
        !FixedFft::isSupported(static_cast<int>(bands.fftN))) {
        QEL_THROW(IOException, "FeatFixedCep: impossible bands");
    }
    return bands;
}

// version, source, bands, subtraction, name
void FeatFixedCep::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(source_);
    writeBands(out);
    out->write(spectralSubtraction_);
    out->write(name_);
}

Ref<Feature> FeatFixedCep::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<Feature> source = readSource(in);
    const Bands bands = readBands(in);
    const Ref<FeatFixedCep> cep(new FeatFixedCep(source.get(), bands, in->readBoolean()));
    cep->name_ = in->readString();
    return cep;
}

}  // namespace QEL
