#include "client/facade/AudioTracks.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <numbers>
#include <vector>

#include "client/facade/FormantTracker.h"
#include "client/runtime/DecimalText.h"
#include "feature/FeatAdc.h"
#include "feature/FeatFft.h"
#include "feature/FeatPitch.h"
#include "feature/FeatPower.h"
#include "feature/RealFft.h"

using namespace QEL;

namespace ORV {

namespace {

constexpr unsigned int kPitchDelayMs = 500;
constexpr float kVoicingThreshold = 0.2f;
constexpr int kFormantIterations = 100;

struct Framing {
    unsigned int samplesPerSec;
    unsigned int window;
    unsigned int shift;
    unsigned int analysisSize;
};

constexpr Framing kFramings[] = {
    {16000, 320, 160, 512}, {11025, 220, 110, 256}, {8000, 160, 80, 256}};

double toReal(int value) { return value / 65536.0; }

/// The powers of a frame of samples, also those that are too large for a feature.
class SpectrumPowers {
public:
    explicit SpectrumPowers(const Framing& framing) : points_(framing.analysisSize) {
        for (unsigned int i = 0; i < framing.window; ++i) {
            const double phase = 2 * std::numbers::pi * i / (framing.window - 1);
            hamming_.push_back(0.54 - 0.46 * std::cos(phase));
        }
    }

    void compute(const FeatureFrame& samples) {
        std::fill(points_.begin(), points_.end(), 0.0);
        for (std::size_t i = 0; i < hamming_.size(); ++i) {
            points_[i] = hamming_[i] * toReal(samples.values()[i]);
        }
        FAST(points_.data(), static_cast<int>(points_.size()));
    }
    double operator[](std::size_t bin) const {
        const std::size_t last = points_.size() / 2;
        if (bin == 0 || bin == last) return points_[bin / last] * points_[bin / last];
        return points_[2 * bin] * points_[2 * bin] + points_[2 * bin + 1] * points_[2 * bin + 1];
    }

private:
    std::vector<double> hamming_;
    std::vector<double> points_;
};

void append(std::string& text, double value) { (text += ' ') += decimalText(value, 1); }

void appendFeatures(std::string& text, int type, const Framing& framing, ISampleStream* audio,
                    int frameCount) {
    const Ref<FeatAdc> adc(new FeatAdc(framing.samplesPerSec, framing.shift, framing.window));
    adc->setPreEmphasis(0);
    Ref<Feature> feature;
    if (type == AudioTracks::Power) {
        feature = new FeatPower(adc.get());
    } else if (type == AudioTracks::Pitch) {
        const Ref<FeatPitch> pitch(new FeatPitch(adc.get(), kPitchDelayMs));
        pitch->setCorrelationThreshold(kVoicingThreshold);
        feature = pitch.get();
    } else {
        feature = new FeatFft(adc.get(), framing.analysisSize);
    }
    feature->reset(audio, true);
    const unsigned int valueCount = feature->getDimN();
    (text += ' ') += std::to_string(valueCount);
    SpectrumPowers powers(framing);
    for (int i = 0; i < frameCount; ++i) {
        if (!feature->nextFrame()) {
            for (long long n = 1LL * (frameCount - i) * valueCount; n > 0; --n) text += " 0.0";
            return;
        }
        const int* const values = feature->getCachedFrame(i)->values();
        if (type == AudioTracks::Power) {
            append(text, toReal(values[0]));
        } else if (type == AudioTracks::Pitch) {
            append(text, values[0] > 0 ? framing.samplesPerSec / toReal(values[0]) : 0.0);
        } else {
            const auto isCut = [](int value) { return value == INT_MAX; };
            if (std::any_of(values, values + valueCount, isCut)) {
                powers.compute(*adc->getCachedFrame(i));
            }
            for (unsigned int bin = 0; bin < valueCount; ++bin) {
                const double power = isCut(values[bin]) ? powers[bin] : toReal(values[bin]);
                append(text, 10 * std::log10(power));
            }
        }
    }
}

void appendFormants(std::string& text, const Framing& framing, ISampleStream* audio) {
    (text += ' ') += std::to_string(FormantTracker::kFormantN);
    FormantTracker tracker(static_cast<int>(framing.samplesPerSec),
                           static_cast<int>(framing.analysisSize), kFormantIterations);
    std::vector<short> samples(framing.window);
    const unsigned int kept = framing.window - framing.shift;
    if (audio->read(samples.data(), framing.window) < framing.window) return;
    do {
        for (const int formant : tracker.find(samples.data(), static_cast<int>(framing.window))) {
            (text += ' ') += std::to_string(formant);
        }
        std::copy(samples.begin() + framing.shift, samples.end(), samples.begin());
    } while (audio->read(samples.data() + kept, framing.shift) == framing.shift);
}

}  // namespace

const char* AudioTracks::getExtendedResultData(int type, SampleStreamLogger* utterance) {
    if (!utterance) {
        log_.report("ERROR: can't get extended result data [can't find sample stream logger]");
        return nullptr;
    }
    const unsigned int rate = utterance->getFrameRate();
    const auto framing = std::find_if(std::begin(kFramings), std::end(kFramings),
                                      [&](const Framing& f) { return f.samplesPerSec == rate; });
    if (framing == std::end(kFramings)) {
        log_.report("ERROR: can't get extended result data (found unsupported sampling rate: ",
                    std::to_string(rate), ")");
        return nullptr;
    }
    if (type < Power || type > Formants) {
        log_.report("ERROR: can't get extended result data (found unsupported type: ", type, ")");
        return nullptr;
    }
    try {
        const auto audio =
            utterance->extractSamples(0, static_cast<int>(utterance->getCurrentEndTimeInSamples()));
        // In this order and precision: other sums differ by a frame at some lengths.
        const float seconds = static_cast<float>(audio->available()) / static_cast<float>(rate);
        const int frameCount = static_cast<int>(100.0f * seconds) - 1;
        std::string text = std::to_string(frameCount);
        if (type == Formants) {
            appendFormants(text, *framing, audio.get());
        } else {
            appendFeatures(text, type, *framing, audio.get(), frameCount);
        }
        const std::lock_guard lock(mutex_);
        text_ = std::move(text);
        return text_.c_str();
    } catch (...) {
        static constexpr const char* kTracks[] = {"powers", "pitches", "power spectra", "formants"};
        log_.report("ERROR: can't calculate ", kTracks[type], " [", MessageLog::currentMessage(),
                    "]");
        return nullptr;
    }
}

}  // namespace ORV
