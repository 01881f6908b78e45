#include "client/segmenter/SegmenterG4.h"

#include <strings.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>
#include <string_view>
#include <utility>

#include "client/runtime/DecimalText.h"
#include "client/runtime/Logger.h"
#include "client/runtime/Settings.h"
#include "client/segmenter/SampleData.h"

namespace ORV {

namespace {

constexpr int kBlock = VoiceDetector::kBlockFrames;
constexpr int kAllowedGap = 1;
constexpr int kMaxTimeSetting = 10000;
constexpr std::size_t kPowerCount = 16;  ///< More than a block and the delay of the features.

struct Front {
    int rate, shift, window, fftSize, maxFrequency, lowerLimit, upperLimit;
};
constexpr Front kFronts[] = {
    {16000, 160, 320, 512, 8000, 125, 7500},   {8000, 80, 160, 256, 4000, 125, 3750},
    {11025, 110, 220, 256, 5500, 125, 5200},   {12000, 120, 240, 256, 6000, 300, 5500},
    {22050, 220, 440, 512, 11025, 125, 7500},  {32000, 320, 640, 1024, 16000, 125, 7500},
    {44100, 441, 882, 1024, 22050, 125, 7500}, {48000, 480, 960, 1024, 24000, 125, 7500},
};

const Front& frontFor(int rate) {
    for (const Front& front : kFronts) {
        if (front.rate == rate) return front;
    }
    return kFronts[0];
}

bool isOn(std::string_view value) { return !value.empty() && value[0] != '0'; }

}  // namespace

SegmenterG4::SegmenterG4(int samplesPerSec, int dataType, Logger* logger)
    : SegmenterBase(samplesPerSec, dataType),
      logger_(logger),
      internalSamplesPerSec_(samplesPerSec) {
    prepareProducer();
    prepareDetector();
    loadMixtureModel("");
    publishLevels();
}

void SegmenterG4::log(const char* line, const char* detail) const {
    if (logger_) logger_->logging("SegmenterG4::%s%s", line, detail);
}

// Settings

void SegmenterG4::prepareProducer() {
    const Front& f = frontFor(samplesPerSec_);
    const int upperLimit = internalSamplesPerSec_ == 8000    ? 3750
                           : internalSamplesPerSec_ == 11025 ? 5200
                                                             : f.upperLimit;
    producer_ = std::make_unique<FeatureFrameProducerG4>(
        samplesPerSec_, f.shift, f.window, f.fftSize, 30, f.maxFrequency, f.lowerLimit, upperLimit,
        12, 32, usesModels() ? 3 : 0);
    producer_->setFeatureFrameProducerListener(this);
    shift_ = f.shift;
    frameMs_ = std::max(1000 * shift_ / std::max<int>(samplesPerSec_, 1), 1);
    deltas_.resize(static_cast<std::size_t>(producer_->getDeltaN()));
    spectrum_.resize(static_cast<std::size_t>(producer_->getFFTOutN()) + 1);
    samples_.resize(static_cast<std::size_t>(shift_));
    prepareBuffers();
}

void SegmenterG4::prepareDetector() {
    detector_ = std::make_unique<VoiceDetector>(samplesPerSec_, producer_->getFFTOutN());
    detector_->setThreshold(threshold_);
    detector_->setAdaptationSensitivity(sensitivity_);
}

void SegmenterG4::prepareBuffers() {
    unitBytes_ = shift_ * bytesPerSample(dataType_);
    const int pre = std::max(framesIn(preTime_), 1);
    // The beginning of an utterance may have as many quiet frames as loud ones.
    const int length =
        std::max(2 * pre + kBlock + framesIn(preForcedTime_), std::max(framesIn(postTime_), 1)) +
        2 * kBlock + 1;
    ring_.resize(unitBytes_, length);
    cutter_.resize(unitBytes_);
    powers_.assign(kPowerCount, 0);
    hangover_ = std::max(framesIn(postTime_), 1);
}

void SegmenterG4::setSamplesPerSec(int samplesPerSec) {
    const MutexLock lock(mutex_);
    if (samplesPerSec == samplesPerSec_) return;
    samplesPerSec_ = internalSamplesPerSec_ = samplesPerSec;
    prepareProducer();
    prepareDetector();
    modelPath_.clear();
    loadMixtureModel("");
}

void SegmenterG4::setDataType(int dataType) {
    const MutexLock lock(mutex_);
    if (dataType == dataType_) return;
    dataType_ = dataType;
    prepareBuffers();
}

void SegmenterG4::setPrePostMinTime(int preTimeMs, int preForcedTimeMs, int postTimeMs,
                                    int postForcedTimeMs, int) {
    const MutexLock lock(mutex_);
    const auto limited = [](int ms) { return std::clamp(ms, 0, kMaxTimeSetting); };
    preTime_ = limited(preTimeMs);
    preForcedTime_ = limited(preForcedTimeMs);
    postTime_ = limited(postTimeMs);
    postForcedTime_ = std::min(limited(postForcedTimeMs), postTime_);
    prepareBuffers();
}

void SegmenterG4::setMaxTime(int ms) {
    const MutexLock lock(mutex_);
    maxTime_ = std::max(ms, 0);
}

void SegmenterG4::setThreshold(int threshold) {
    const MutexLock lock(mutex_);
    threshold_ = threshold;
    detector_->setThreshold(threshold);
    publishLevels();
}

void SegmenterG4::setVolumeMode(int mode) {
    const MutexLock lock(mutex_);
    if (mode < 0 || mode > 2) return;
    volumeMode_ = mode;
    publishLevels();
}

/// Applies properties and notes what else must change.
struct SegmenterG4::Properties {
    SegmenterG4& s;
    bool changesTimes = false;

    bool setTime(int& time, int value, int min) {
        if (value < min || value > kMaxTimeSetting) return false;
        changesTimes |= time != value;
        time = value;
        return true;
    }

    bool set(const SettingItem& item) {
        const std::string_view name = item.name;
        int number = 0;
        const bool isNumber = item.read(kNonZero.integer(), number);
        const auto take = [&](int& setting, int min, int max = INT_MAX) {
            if (!isNumber || number < min || number > max) return false;
            setting = number;
            return true;
        };
        if (name == "mode") return take(s.mode_, ModelsOnly, Both);
        if (name == "preTime") return setTime(s.preTime_, number, s.frameMs_);
        if (name == "preForcedTime") return isNumber && setTime(s.preForcedTime_, number, 0);
        if (name == "postTime") return setTime(s.postTime_, number, s.frameMs_ + 1);
        if (name == "postForcedTime") return isNumber && setTime(s.postForcedTime_, number, 0);
        if (name == "maxTime") return take(s.maxTime_, 0);
        if (name == "threshold") return take(s.threshold_, INT_MIN);
        if (name == "powerThreshold") return take(s.powerThreshold_, 1);
        if (name == "decayTime") return take(s.decayTime_, 0);
        if (name == "adaptationSensitivity") return take(s.sensitivity_, 0, 99);
        if (name == "audioEndedEventOrder") return take(s.reporter_.endedEventOrder, 0);
        if (name == "volumeMode") return take(s.volumeMode_, 0, 2);
        if (name == "outputLog") {
            s.writesLog_ = isOn(item.value);
        } else if (name == "melodyFilter") {
            s.hasMelodyFilter_ = isOn(item.value);
        } else if (name == "melodyPenalty") {
            s.melodyPenalty_ = static_cast<float>(item.toDouble());
        } else if (name == "pltFile") {
            s.openPlot(std::string(item.value));
        } else if (name == "modelPath") {
            return setModelPath(std::string(item.value));
        } else if (name == "internalSamplesPerSec" && isNumber) {
            setInternalRate(number);
        } else {
            return false;
        }
        return true;
    }

    bool setModelPath(const std::string& path) {
        // Nothing to do if this model is loaded. After a failure `model_` is null, so that the file
        // is read again.
        if (s.model_ && strcasecmp(path.c_str(), s.modelPath_.c_str()) == 0) return false;
        if (!s.loadMixtureModel(path.c_str())) return false;
        s.modelPath_ = path;
        return true;
    }

    void setInternalRate(int rate) {
        if (rate == s.internalSamplesPerSec_) return;
        s.internalSamplesPerSec_ = rate;
        s.prepareProducer();
        if (s.modelPath_.empty()) s.loadMixtureModel("");
    }
};

int SegmenterG4::setProperties(const char* text) {
    if (!text || active_) return 0;
    const MutexLock lock(mutex_);
    if (active_) return 0;
    Properties properties{*this};
    int count = 0;
    std::string_view rest = text;
    for (SettingItem item; SettingItem::nextQuoted(rest, item);) {
        if (properties.set(item)) ++count;
    }
    postForcedTime_ = std::min(postForcedTime_, postTime_);
    if (properties.changesTimes) prepareBuffers();
    detector_->setThreshold(threshold_);
    detector_->setAdaptationSensitivity(sensitivity_);
    publishLevels();
    return count;
}

const char* SegmenterG4::getProperties() {
    thread_local std::string text;
    const MutexLock lock(mutex_);
    text.clear();
    const auto add = [](const char* name, const std::string& value) {
        if (!text.empty()) text += ' ';
        text.append(name).append("=").append(value);
    };
    const auto number = [&](const char* name, int value) { add(name, std::to_string(value)); };
    number("mode", mode_);
    number("preTime", preTime_);
    number("preForcedTime", preForcedTime_);
    number("postTime", postTime_);
    number("postForcedTime", postForcedTime_);
    number("maxTime", maxTime_);
    number("threshold", threshold_);
    number("powerThreshold", powerThreshold_);
    number("decayTime", decayTime_);
    number("adaptationSensitivity", sensitivity_);
    add("modelPath", '"' + modelPath_ + '"');
    number("melodyFilter", hasMelodyFilter_);
    add("melodyPenalty", decimalText(melodyPenalty_));
    number("audioEndedEventOrder", reporter_.endedEventOrder);
    number("volumeMode", volumeMode_);
    number("internalSamplesPerSec", internalSamplesPerSec_);
    return text.c_str();
}

void SegmenterG4::openPlot(const std::string& path) {
    plot_.reset(std::fopen(path.c_str(), "we"));
    if (!plot_) return;
    std::fprintf(plot_.get(),
                 "# samplesPerFrame=%d\nth max=80000 min=-10000\tvol max=80000 min=-10000\t"
                 "sp max=1000 min=400\tsil max=1000 min=400\tmel max=1000 min=400\n",
                 kBlock * shift_);
}

bool SegmenterG4::loadMixtureModel(const char* path) {
    const MutexLock lock(mutex_);
    model_ = nullptr;
    auto model = std::make_unique<MixtureModel>();
    if (path && *path) {
        if (!model->load(path)) {
            log("loadMixtureModel() -> Can't found mixture model file ", path);
            return false;
        }
    } else if (internalSamplesPerSec_ == 8000) {
        model->loadDefault8k();
    } else if (internalSamplesPerSec_ == 11025) {
        model->loadDefault11k();
    } else {
        model->loadDefault16k();
    }
    silenceModel_ = model->getIndex("/sil/");
    speechModel_ = model->getIndex("/speech/");
    melodyModel_ = model->getIndex("/melody/(@m)");
    const bool fits = model->getDimension() == static_cast<int>(deltas_.size());
    if (silenceModel_ < 0 || speechModel_ < 0 || !fits) {
        log("loadMixtureModel() -> GMM model /sil/ and /speech/");
        return false;
    }
    if (hasMelodyFilter_ && melodyModel_ < 0) {
        log("loadMixtureModel() -> Can't found GMM model /melody/");
    }
    model_ = std::move(model);
    return true;
}

// Recording

void SegmenterG4::resume() {
    const MutexLock lock(mutex_);
    if (active_) return;
    if (usesModels() && !model_) {
        return log("loadMixtureModel() -> Can't resume segmenter [GMM model not found]");
    }
    if (model_ && model_->getSamplesPerSec() != internalSamplesPerSec_) {
        return log("resume() -> SamplesPerSec of GMM model doesn't match");
    }
    ring_.clear();
    cutter_.clear();
    std::fill(powers_.begin(), powers_.end(), 0.0f);
    unitCount_ = frameCount_ = provided_ = 0;
    startFrame_ = lastEnd_ = -1;
    inSpeech_ = false;
    enterSilence();
    speechCost_ = silenceCost_ = melodyCost_ = 0;
    volume_ = 0;
    meanPower_ = 0;
    blockPower_ = 0;
    noisePower_ = speechPower_ = {};
    clip_ = {};
    clip_.setThreshold(0);
    producer_->resetFrames();
    producer_->setFeatureMode(usesModels() ? 3 : 0);
    detector_->resetVoice();
    active_ = true;
    publishLevels();
}

void SegmenterG4::suspend() {
    const MutexLock lock(mutex_);
    // Set this before the listener is told of the end, since it may call `suspend` again.
    if (!active_.exchange(false)) return;
    if (std::exchange(inSpeech_, false)) end(frameCount_ - silence_, false);
    enterSilence();
    volume_ = 0;
    meanPower_ = 0;
    publishLevels();
}

void SegmenterG4::addData(const char* data, int byteCount) {
    const MutexLock lock(mutex_);
    if (!active_) return;
    cutter_.add(reinterpret_cast<const unsigned char*>(data), byteCount,
                [this](const unsigned char* unit) { return analyse(unit); });
}

/// Takes a frame of samples. The producer calls `featureCreated` for it, perhaps some frames later.
bool SegmenterG4::analyse(const unsigned char* unit) {
    ring_.store(unitCount_, unit);
    decodeSamples(unit, shift_, dataType_, samples_.data());
    std::int64_t squares = 0;
    for (const short sample : samples_) {
        const int magnitude = magnitudeOf(sample);
        squares += magnitude * magnitude;
        clip_.add(magnitude);
    }
    powers_[static_cast<std::size_t>(unitCount_) % kPowerCount] =
        static_cast<float>(static_cast<double>(squares) / (1 << 30));
    ++unitCount_;
    producer_->nextFramesG4(samples_.data(), shift_);
    return active_;
}

void SegmenterG4::featureCreated() {
    if (!active_) return;
    ++frameCount_;
    if (usesModels()) addModelCosts();
    const int voice = usesDetector() ? findVoice() : 0;
    if (frameCount_ % kBlock == 0) {
        decide(voice);
        if (!active_) return;  // The listener may have called `suspend`.
    }
    const float power = powers_[static_cast<std::size_t>(frameCount_ - 1) % kPowerCount];
    blockPower_ += double{power} / shift_;
}

void SegmenterG4::addModelCosts() {
    producer_->getCurrentDelta(deltas_.data());
    silenceCost_ += model_->calcScoreTopOne(silenceModel_, deltas_.data());
    speechCost_ += model_->calcScoreTopOne(speechModel_, deltas_.data());
    if (hasMelodyFilter_ && melodyModel_ >= 0) {
        melodyCost_ += model_->calcScoreTopOne(melodyModel_, deltas_.data()) + melodyPenalty_;
    }
}

int SegmenterG4::findVoice() {
    producer_->getCurrentFFT(spectrum_.data());
    const double scale = spectrum_.back() * 6.020599913279624 - 4.411998265592487;
    for (int& bin : spectrum_) {
        const double level = bin > 0 ? scale + 10 * std::log10(static_cast<double>(bin)) : 0;
        bin = std::clamp(QEL::saturate<int>(level), 0, 127);
    }
    return detector_->checkVoice(spectrum_.data());
}

void SegmenterG4::decide(int voice) {
    const float other =
        hasMelodyFilter_ && melodyCost_ <= silenceCost_ ? melodyCost_ : silenceCost_;
    const float difference = other - speechCost_;
    const auto voiceLevel = static_cast<float>(voice);
    volume_ = mode_ == ModelsOnly ? QEL::saturate<int>(difference * 1000 + 5000)
              : mode_ == Both ? QEL::saturate<int>((voiceLevel + difference * 6400 + 5000) * 0.5f)
                              : voice;
    if (powerThreshold_ > 0 || volumeMode_ > 0) {
        float sum = 0;
        for (int i = frameCount_ - kBlock; i < frameCount_; ++i) {
            sum += powers_[static_cast<std::size_t>(i) % kPowerCount];
        }
        const double mean = double{sum} / (unitBytes_ / 2 * kBlock);
        meanPower_ = static_cast<float>(4096 * std::log(1 + 8192 * mean));
    }
    if (plot_) {
        std::fprintf(plot_.get(), "%d\t%d\t%s\t%s\t%s\n", threshold_, volume_,
                     decimalText(speechCost_).c_str(), decimalText(silenceCost_).c_str(),
                     decimalText(melodyCost_).c_str());
    }
    speechCost_ = silenceCost_ = melodyCost_ = 0;
    publishLevels();
    updateSpeechState_();
    if (!active_) return;
    if (!inSpeech_ && onset_ == 0) {
        noisePower_.add(blockPower_, 1000 / frameMs_);
    } else if (!inSpeech_ || silence_ == 0) {
        speechPower_.add(blockPower_, INT_MAX);
    }
    blockPower_ = 0;
    publishLevels();
}

void SegmenterG4::publishLevels() {
    SegmenterLevels levels;
    const int volume = std::clamp(volume_, 0, 32767);
    const int power = std::clamp(QEL::saturate<int>(meanPower_), 0, 32767);
    levels.volume = volumeMode_ == 0 ? volume : volumeMode_ == 1 ? power : power << 16 | volume;
    levels.threshold = threshold_;
    levels.speechEnergy = speechPower_.mean;
    levels.noiseEnergy = noisePower_.mean;
    levels_.set(levels);
}

// Utterances

void SegmenterG4::enterSilence() {
    onset_ = silence_ = gap_ = forgiven_ = 0;
    hangover_ = std::max(framesIn(postTime_), 1);
}

void SegmenterG4::updateSpeechState_() {
    const bool isSpeech = volume_ > threshold_ && meanPower_ > static_cast<float>(powerThreshold_);
    if (inSpeech_) {
        inSpeech(isSpeech);
    } else {
        inSilence(isSpeech);
    }
    if (!writesLog_) return;
    std::printf("%d: %d / sp %d %d / si %d %d / state %d \n", timeOf(frameCount_), volume_,
                std::max(framesIn(preTime_), 1), onset_, std::max(framesIn(postTime_), 1), silence_,
                inSpeech_);
}

void SegmenterG4::inSilence(bool isSpeech) {
    const int preFrames = std::max(framesIn(preTime_), 1);
    if (!isSpeech) {
        if (onset_ == 0 || gap_ >= kAllowedGap) {
            onset_ = gap_ = forgiven_ = 0;
        } else {
            gap_ += kBlock;
            forgiven_ += kBlock;
        }
        return;
    }
    gap_ = 0;
    onset_ += kBlock;
    if (onset_ < preFrames) return;
    const int reach = preFrames + forgiven_;
    enterSilence();  // Resets all counts.
    inSpeech_ = true;
    start(frameCount_ - reach);
}

/// How many frames of silence end an utterance of this length. In long utterances fewer are enough.
int SegmenterG4::hangoverAt(int speechFrames) const {
    const int postFrames = std::max(framesIn(postTime_), 1);
    const int decay = framesIn(decayTime_);
    if (decay <= 0 || speechFrames < decay) return hangover_;
    const int over = speechFrames - decay;
    const int half = postFrames / 2;
    if (over == 0) return std::max(half, 1);
    const int maxFrames = framesIn(maxTime_);
    if (maxFrames <= 0) {
        const std::int64_t steps = std::int64_t{frameMs_} * over / 5000;
        return static_cast<int>(std::max<std::int64_t>(half - steps * half, 1));
    }
    const double part = static_cast<double>(over) / (maxFrames - decay);
    return std::max(half - QEL::saturate<int>(half * part), 1);
}

void SegmenterG4::inSpeech(bool isSpeech) {
    hangover_ = hangoverAt(frameCount_ - startFrame_);
    if (!isSpeech) {
        silence_ += kBlock;
        if (silence_ >= hangover_) {
            inSpeech_ = false;
            end(frameCount_ - hangover_, false);
            enterSilence();
            return;
        }
        // Hold back further silence, since it may be the end.
        if (silence_ <= framesIn(postForcedTime_)) provide(frameCount_);
    } else {
        silence_ = 0;
        provide(frameCount_);
    }
    const int maxFrames = framesIn(maxTime_);
    if (!inSpeech_ || maxFrames <= 0 || frameCount_ - startFrame_ < maxFrames) return;
    inSpeech_ = false;
    end(frameCount_, true);
    enterSilence();
}

void SegmenterG4::start(int frame) {
    startFrame_ = std::max(frame - framesIn(preForcedTime_), 0);
    provided_ = std::max(startFrame_, lastEnd_);  // Utterances never overlap.
    speechPower_ = {};
    clip_.clearCount();
    reporter_.start(timeOf(provided_));
    provide(frameCount_);
}

void SegmenterG4::provide(int to) {
    while (reporter_.isOpen()) {
        const UnitRing::Piece piece = ring_.takePiece(provided_, to);
        if (piece.unitCount == 0) break;
        reporter_.provide(piece.data, piece.byteCount);
    }
}

void SegmenterG4::end(int frame, bool isTooLong) {
    using Companion = UtteranceReporter::Companion;
    const int last = isTooLong ? frame : frame + framesIn(postForcedTime_);
    lastEnd_ = std::min(last, unitCount_);
    provide(lastEnd_);
    provided_ = lastEnd_;
    reporter_.end(timeOf(lastEnd_), isTooLong                         ? Companion::TooLong
                                    : clip_.isTooLoud(samplesPerSec_) ? Companion::TooLoud
                                                                      : Companion::None);
}

/// The time of a frame in milliseconds. It starts again from 0 after weeks of audio.
int SegmenterG4::timeOf(int frame) const {
    return static_cast<int>(std::int64_t{frame} * shift_ * 1000 / std::max<int>(samplesPerSec_, 1));
}

}  // namespace ORV
