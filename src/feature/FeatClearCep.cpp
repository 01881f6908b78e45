#include "feature/FeatClearCep.h"

#include <algorithm>

#include "base/VectorVariants.h"

namespace QEL {

namespace {

/// How quickly levels follow energies, and how quickly the noise follows lower levels.
constexpr float kFollowing = 0.3f;
constexpr float kFalling = 0.5f;
/// By which factor the noise may rise in a frame. Faster in the first frames: there the noise
/// begins with a small share of the level, since somebody may be speaking already.
constexpr float kRising = 1.01f;
constexpr float kFirstRising = 1.1f;
constexpr int kFirstFrameN = 30;
constexpr float kFirstShare = 0.1f;
/// The share of the loudest level that is left after a frame. It never falls below the level of
/// quiet speech. Else, after a long silence, even the faintest noise would be subtracted.
constexpr float kLoudestKept = 0.998f;
constexpr float kQuietSpeech = 1e8f;
/// How much of the signal in the last frame is added. Without that, what is left of noise would
/// tinkle.
constexpr float kKept = 0.6f;
/// Noise counts as at least this share of a band's energy.
constexpr float kLeastNoise = 1e-3f;

/// Updates the levels and noises of all bands. Returns the highest level.
QEL_VECTOR_VARIANTS float follow(const float* __restrict energies, int n, float rising,
                                 float* __restrict levels, float* __restrict noises) {
    float highest = 0;
    for (int i = 0; i < n; ++i) {
        const float level = levels[i] + kFollowing * (energies[i] - levels[i]);
        const float noise = noises[i];
        noises[i] =
            level < noise ? noise + kFalling * (level - noise) : std::min(noise * rising, level);
        levels[i] = level;
        highest = std::max(highest, level);
    }
    return highest;
}

}  // namespace

FeatClearCep::FeatClearCep(Feature* source, const Bands& bands, const Settings& settings)
    : FeatFixedCep(source, bands, false),
      settings_(settings),
      energies_(bands.melN),
      levels_(bands.melN),
      noises_(bands.melN),
      shares_(bands.melN),
      signals_(bands.melN) {
    const auto isShare = [](float x) { return x >= 0 && x <= 1; };
    if (!(settings.noiseWeight >= 0 && settings.noiseWeight <= 1000) ||
        !isShare(settings.leastShare) || !isShare(settings.quiet)) {
        QEL_THROW(IllegalArgumentException, "FeatClearCep: impossible settings");
    }
}

bool FeatClearCep::resetFeature(IAudioStream* stream, bool flag) {
    frameN_ = 0;
    return FeatFixedCep::resetFeature(stream, flag);
}

void FeatClearCep::subtractNoise(std::vector<std::uint32_t>& energies, int exponent) {
    const auto scale = static_cast<float>(1u << 2 * exponent);
    const std::size_t n = energies.size();
    for (std::size_t i = 0; i < n; ++i) {
        energies_[i] = (static_cast<float>(energies[i]) + 1) * scale;
    }
    if (frameN_ == 0) {
        levels_ = energies_;
        std::transform(levels_.begin(), levels_.end(), noises_.begin(),
                       [](float level) { return kFirstShare * level; });
        std::fill(signals_.begin(), signals_.end(), 0.0f);
        loudest_ = 0;
    }
    const float highest =
        follow(energies_.data(), static_cast<int>(n),
               frameN_ < kFirstFrameN ? kFirstRising : kRising, levels_.data(), noises_.data());
    if (frameN_ < kFirstFrameN) ++frameN_;
    loudest_ = std::max({loudest_ * kLoudestKept, highest, kQuietSpeech});

    const float quiet = settings_.quiet * loudest_;
    for (std::size_t i = 0; i < n; ++i) {
        const float noise = std::max(settings_.noiseWeight * std::max(noises_[i] - quiet, 0.0f),
                                     kLeastNoise * energies_[i]);
        const float ratio = energies_[i] / noise;
        const float signal = kKept * signals_[i] + (1 - kKept) * std::max(ratio - 1, 0.0f);
        shares_[i] = signal / (1 + signal);
        signals_[i] = shares_[i] * shares_[i] * ratio;
    }
    // Averages neighbouring bands, which evens out chance.
    for (std::size_t i = 0; i < n; ++i) {
        const std::size_t from = i > 0 ? i - 1 : 0;
        const std::size_t to = std::min(i + 2, n);
        float share = 0;
        for (std::size_t k = from; k < to; ++k) share += shares_[k];
        share = std::max(share / static_cast<float>(to - from), settings_.leastShare);
        const auto energy = static_cast<float>(energies[i]);
        energies[i] =
            saturate<std::uint32_t>(std::max(energy * share, std::min(energy, quiet / scale)));
    }
}

// version, source, bands, settings, name
void FeatClearCep::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(source_);
    writeBands(out);
    out->write(settings_.noiseWeight);
    out->write(settings_.leastShare);
    out->write(settings_.quiet);
    out->write(name_);
}

Ref<Feature> FeatClearCep::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<Feature> source = readSource(in);
    const Bands bands = readBands(in);
    Settings settings{};
    settings.noiseWeight = in->readFloat();
    settings.leastShare = in->readFloat();
    settings.quiet = in->readFloat();
    const Ref<FeatClearCep> cep(new FeatClearCep(source.get(), bands, settings));
    cep->name_ = in->readString();
    return cep;
}

}  // namespace QEL
