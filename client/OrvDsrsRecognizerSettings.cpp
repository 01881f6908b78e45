#include <algorithm>
#include <charconv>

#include "client/OrvDsrsRecognizer.h"
#include "client/facade/PropertyText.h"
#include "client/facade/Version.h"
#include "client/recorder/NoiseLevelAnalyzer.h"

using namespace QEL;

namespace {

/// The longest start of a UTF-8 text that fits and ends at a whole character.
std::string cut(std::string text, std::size_t limit) {
    if (text.size() <= limit) return text;
    while (limit > 0 && (static_cast<unsigned char>(text[limit]) & 0xC0) == 0x80) --limit;
    text.resize(limit);
    return text;
}

std::string twoDecimals(float x) {
    char text[64];
    return {text,
            std::to_chars(text, text + sizeof text, double{x}, std::chars_format::fixed, 2).ptr};
}

/// What suits the segmenter G2 in noise of a level from 0 to 20; -1 where it is unknown.
std::string propertiesForNoise(int level) {
    const bool isQuiet = level <= 0;
    const auto limited = [&](int quiet, int factor, int base, int limit) {
        return std::to_string(isQuiet ? quiet : std::min(factor * level + base, limit));
    };
    const std::string variation = limited(10, 6, 10, 40);
    return "threshold=" + limited(500, 1000, 2000, 12000) +
           " attackThreshold=" + limited(4000, 1000, 3500, 13500) +
           " outThreshold=" + limited(3000, 500, 3000, 6000) + " mvThreshold=" + variation +
           " noiseLevelUpdateMVThreshold=" + variation + " noiseLevelBase=0 decayThreshold100=" +
           (level <= 2   ? "20"
            : level <= 4 ? "10"
                         : "0") +
           " preForcedTime=200 postForcedTime=100 minTime=200 speechStartMinTime=" +
           (level <= 2   ? "40"
            : level <= 4 ? "80"
                         : "120") +
           " speechEndMinTime=600 smoothingTime=" + (isQuiet ? "20" : "80");
}

}  // namespace

int OrvDsrsRecognizer::setMode(int bits) {
    {
        const std::lock_guard api(apiMutex_);
        set(&RecognitionSettings::mode, bits);
        const std::lock_guard lock(mutex_);
        recognise_ = (static_cast<unsigned>(bits) & 1u) != 0;
    }
    changed_.notify_all();  // Utterances may be waiting for a recognizer that they no longer need.
    return 1;
}

int OrvDsrsRecognizer::setUnifiedFillerToken(const char* text) {
    if (!text) return 0;
    return set(&RecognitionSettings::unifiedFillerToken, toString(text));
}

const char* OrvDsrsRecognizer::getUnifiedFillerToken() {
    const std::lock_guard api(apiMutex_);
    fillerAnswer_ = cut(toHost(settings_.unifiedFillerToken), 63);
    return fillerAnswer_.c_str();
}

int OrvDsrsRecognizer::setAutoPauseEnabled(bool value) {
    autoPause_ = value;
    return 1;
}

int OrvDsrsRecognizer::setSamplesPerSec(int rate) {
    if (rate != 0 && (rate < 1000 || rate > 192000)) return 0;
    const std::lock_guard api(apiMutex_);
    samplesPerSec_ = rate;
    return 1;
}

int OrvDsrsRecognizer::setDeviceId(int id) {
    const std::lock_guard api(apiMutex_);
    deviceId_ = id;
    const auto device = allocateRecorder();
    device->setDeviceId(id);
    deviceName_ = cut(device->getDeviceName(), 31);
    return 1;
}

int OrvDsrsRecognizer::getDeviceId(const char* name) const {
    const std::lock_guard api(apiMutex_);
    return name && *name ? -1 : deviceId_;
}

int OrvDsrsRecognizer::setDeviceName(const char* name) {
    if (!name) return 0;
    const std::lock_guard api(apiMutex_);
    deviceName_ = cut(name, 31);
    const auto device = allocateRecorder();
    device->setDeviceName(deviceName_.c_str());
    deviceId_ = device->getDeviceId();
    return 1;
}

const char* OrvDsrsRecognizer::getDeviceName(int id) const {
    if (id != -1) return nullptr;
    const std::lock_guard api(apiMutex_);
    deviceNameAnswer_ = deviceName_;
    return deviceNameAnswer_.c_str();
}

int OrvDsrsRecognizer::setSegmenterType(const char* type) {
    if (!type || !*type) return 0;
    const std::lock_guard api(apiMutex_);
    segmenterType_ = type;
    segmenterProperties_.clear();
    if (!segmenter()) return 1;
    segmenterIsOutdated_ = true;
    allocateSegmenter();  // While audio runs, its next start does it.
    return 1;
}

const char* OrvDsrsRecognizer::getSegmenterType() const {
    const std::lock_guard api(apiMutex_);
    segmenterTypeAnswer_ = segmenterType_;
    return segmenterTypeAnswer_.c_str();
}

int OrvDsrsRecognizer::setSegmenterProperties(const char* text) {
    if (!text || !*text) return 0;
    const std::string value = text;
    const std::size_t blank = value.find(' ');
    const std::lock_guard api(apiMutex_);
    if ((blank == 1 || blank == 2) &&
        std::all_of(value.begin(), value.begin() + static_cast<long>(blank),
                    [](char c) { return c >= '0' && c <= '9'; })) {
        int level = 0;
        std::from_chars(value.data(), value.data() + blank, level);
        if (level > 20) return 0;
        noiseLevelProperties_[level] = value.substr(blank + 1);
        return 1;
    }
    segmenterProperties_ = value;
    if (const auto s = lastingSegmenter()) s->setProperties(text);
    return 1;
}

int OrvDsrsRecognizer::updateSegmenterProperties(const void* data, int byteCount) {
    const std::lock_guard api(apiMutex_);
    if (segmenterType_ != "G2") return -2;
    NoiseLevelAnalyzer analyzer;
    if (data && byteCount > 0) {
        analyzer.audioRecorded(data, byteCount);
    } else if (!isBusy()) {
        // Counts as a recording, so that none begins meanwhile.
        const auto device = allocateRecorder();
        setRecording(Starting);
        device->setRecorderListener(&analyzer);
        {
            const ORV::ApiMutex::GivenBack givenBack(apiMutex_);
            if (device->resume(0)) {
                analyzer.wait();
                device->suspend();
            }
        }
        device->setRecorderListener(this);
        setRecording(Off);
    }
    const int level = analyzer.getLevel();
    allocateSegmenter();
    setSegmenterProperties(propertiesForNoise(level).c_str());
    const std::string extra = level >= 0 && level <= 20 ? noiseLevelProperties_[level] : "";
    const auto s = lastingSegmenter();
    if (s && !extra.empty()) s->setProperties(extra.c_str());
    return level;
}

const char* OrvDsrsRecognizer::getSegmenterProperties() {
    const std::lock_guard api(apiMutex_);
    if (const auto s = lastingSegmenter()) segmenterProperties_ = s->getProperties();
    segmenterAnswer_ = segmenterProperties_;
    return segmenterAnswer_.c_str();
}

Array<String> OrvDsrsRecognizer::splitJoinedKeyAndValues(const String& text) {
    return ORV::splitProperties(text);
}

Array<String> OrvDsrsRecognizer::split(const String& text, unsigned short separator) {
    return ORV::splitText(text, separator);
}

void OrvDsrsRecognizer::replace(String& text, unsigned short character, const char* replacement) {
    const char pattern[] = {static_cast<char>(character), 0};
    replace(text, pattern, replacement);
}

void OrvDsrsRecognizer::replace(String& text, const char* pattern, const char* replacement) {
    ORV::replaceText(text, pattern, replacement);
}

int OrvDsrsRecognizer::setProperties(const char* text) {
    if (!text || !*text) return 0;
    const std::lock_guard api(apiMutex_);
    const Array<String> items = splitJoinedKeyAndValues(toString(text));
    int result = 1;
    for (int i = 0; i + 1 < items.size(); i += 2) {
        const String& name = items[i];
        const String& value = items[i + 1];
        double number = 0;
        int integer = 0;
        bool isTaken = true;
        if (name == "confidenceLevel" && value.getDouble(number)) {
            setConfidenceLevel(static_cast<float>(number));
        } else if (name == "adaptationConfidenceLevel" && value.getDouble(number)) {
            setAdaptationConfidenceLevel(static_cast<float>(number));
        } else if (name == "speedVsAccuracy" && value.getDouble(number)) {
            setSpeedVsAccuracy(static_cast<float>(number));
        } else if (name == "completeTimeout" && value.getInteger(integer)) {
            setCompleteTimeout(integer);
        } else if (name == "autoPauseEnabled" && (value == "true" || value == "false")) {
            setAutoPauseEnabled(value == "true");
        } else if (name == "autoPauseEnabled" && value.getInteger(integer)) {
            setAutoPauseEnabled(integer != 0);
        } else if (name == "audioOffsetTime" && value.getInteger(integer)) {
            audioOffsetTime_ = integer;
        } else if (name == "debugPath") {
            if (value.length() > 0) {
                trace_.loggingStart(toHost(value).c_str(), "vevezuroz_");
                trace_.logging("vevezuroz version %s %s", ORV::kVersion, ORV::kInternalVersion);
            } else {
                trace_.loggingStop();
            }
        } else {
            isTaken = false;
        }
        if (isTaken) continue;
        report("ERROR: can't set property: ", name, "=", value);
        result = 0;
    }
    return result;
}

const char* OrvDsrsRecognizer::getProperties() {
    const std::lock_guard api(apiMutex_);
    propertiesAnswer_ =
        cut("speedVsAccuracy=" + twoDecimals(settings_.speedVsAccuracy) +
                " confidenceLevel=" + twoDecimals(settings_.confidenceLevel) +
                " adaptationConfidenceLevel=" + twoDecimals(settings_.adaptationConfidenceLevel) +
                " completeTimeout=" + std::to_string(settings_.completeTimeout) +
                " autoPauseEnabled=" + (autoPause_ ? "true" : "false"),
            254);
    return propertiesAnswer_.c_str();
}
