#include "client/facade/Devices.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "client/facade/HostText.h"
#include "client/facade/PropertyText.h"
#include "client/recorder/NoiseLevelAnalyzer.h"
#include "client/recorder/WaveInDevice.h"
#include "client/segmenter/SegmenterQEL.h"

namespace ORV {

namespace {

/// Segmenters count some times in frames of so many milliseconds.
constexpr double kMaxRounding = 20;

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

/// Those around a detector of the engine.
bool isEngineSegmenter(const std::string& type) {
    return type == "Gsm" || type == "Tel" || type == "Thresh";
}

/// Some segmenters take these properties, but don't tell them.
bool isUntold(const QEL::String& name) {
    return name == "outputLog" || name == "pltFile" || name == "resourceFileNameTel" ||
           name == "timeOutT";
}

}  // namespace

void Devices::chooseRate() {
    if (samplesPerSec_ == 0) samplesPerSec_ = state_.engine.rate > 0 ? state_.engine.rate : 16000;
}

std::shared_ptr<IRecorder> Devices::getRecorder() const {
    const std::lock_guard lock(mutex_);
    return recorder_;
}

std::shared_ptr<ISegmenter> Devices::getSegmenter() const {
    const std::lock_guard lock(mutex_);
    return segmenter_;
}

std::shared_ptr<ISegmenter> Devices::getLastingSegmenter() const {
    return segmenterIsOutdated_ ? nullptr : getSegmenter();
}

std::shared_ptr<IRecorder> Devices::allocateRecorder() {
    chooseRate();
    std::shared_ptr<IRecorder> device = getRecorder();
    if (device &&
        (device->getSamplesPerSec() == samplesPerSec_ || state_.queue.isRecorderAtWork())) {
        return device;
    }
    device.reset(createRecorder(samplesPerSec_, 16, 1, deviceId_), [this](IRecorder* r) {
        const std::lock_guard lock(mutex_);
        unusedRecorders_.push_back(r);
    });
    if (!deviceName_.empty()) device->setDeviceName(deviceName_.c_str());
    device->setRecorderListener(recorderListener_);
    std::shared_ptr<IRecorder> previous = device;  // Goes after the lock, which its end needs.
    const std::lock_guard lock(mutex_);
    recorder_.swap(previous);
    return device;
}

void Devices::reportFailure(const IRecorder& recorder) const {
    const std::string failure = recorder.getFailure();
    if (!failure.empty()) state_.log.report("ERROR: can't open device ", failure);
}

void Devices::dropRecorder() {
    std::shared_ptr<IRecorder> previous;
    const std::lock_guard lock(mutex_);
    recorder_.swap(previous);
}

void Devices::dropSegmenter() {
    std::shared_ptr<ISegmenter> previous;
    const std::lock_guard lock(mutex_);
    segmenter_.swap(previous);
}

void Devices::releaseUnusedRecorders() {
    if (state_.events.getRole() == CallMark::Recorder) return;  // It may be the one that runs this.
    std::vector<IRecorder*> unused;
    {
        const std::lock_guard lock(mutex_);
        unused.swap(unusedRecorders_);
    }
    for (IRecorder* r : unused) r->release();
}

std::shared_ptr<ISegmenter> Devices::allocateSegmenter() {
    chooseRate();
    std::shared_ptr<ISegmenter> s = getSegmenter();
    // One that a wrong property has ended for good makes room for another.
    const auto* const engine = dynamic_cast<const SegmenterQEL*>(s.get());
    const bool isRight = s && s->getSamplesPerSec() == samplesPerSec_ && !segmenterIsOutdated_ &&
                         (!engine || engine->hasDetector());
    if (isRight || (s && isBusy())) {
        if (propertiesAreDue_ && !s->isActive()) applyProperties(*s);
        return s;
    }
    const auto release = [](ISegmenter* x) { x->release(); };
    if (isEngineSegmenter(segmenterType_)) {
        s.reset(new SegmenterQEL(samplesPerSec_, 1, segmenterType_.c_str(),
                                 segmenterProperties_.c_str(), state_.log.getWriter()),
                release);
    } else {
        s.reset(createSegmenter(samplesPerSec_, segmenterType_.c_str()), release);
        s->setMaxTime(30000);
    }
    applyProperties(*s);
    s->setSegmenterListener(segmenterListener_);
    segmenterIsOutdated_ = false;
    if (const int lostN = state_.queue.clearWaiting()) {
        state_.log.report("WARNING: lost utterances that waited for recognition: ", lostN,
                          " [let all results come before segmenter or sampling rate change]");
    }
    std::shared_ptr<ISegmenter> previous = s;
    const std::lock_guard lock(mutex_);
    segmenter_.swap(previous);
    return s;
}

void Devices::applyProperties(ISegmenter& segmenter) {
    if (!segmenterProperties_.empty()) give(segmenter, segmenterProperties_);
    if (!utteranceLimit_.empty()) segmenter.setProperties(utteranceLimit_.c_str());
    propertiesAreDue_ = false;
}

void Devices::give(ISegmenter& segmenter, const std::string& properties) {
    segmenter.setProperties(properties.c_str());
    if (properties == checkedProperties_) return;
    checkedProperties_ = properties;
    const auto isNumber = [](const QEL::String& text) {
        const unsigned short first = text.length() > 0 ? text.charAt(0) : 0;
        return first == '-' || (first >= '0' && first <= '9');
    };
    const auto known = splitProperties(MessageLog::fromHost(segmenter.getProperties()));
    const auto given = splitProperties(MessageLog::fromHost(properties.c_str()));
    for (int i = 0; i + 1 < given.size(); i += 2) {
        bool isOverruled = false;
        for (int k = i + 2; k < given.size(); k += 2) isOverruled |= given[k] == given[i];
        if (isOverruled || isUntold(given[i])) continue;
        int k = 0;
        while (k + 1 < known.size() && known[k] != given[i]) k += 2;
        const bool isKnown = k + 1 < known.size();
        // Any word switches the filter on.
        if (isKnown && (known[k + 1] == given[i + 1] || given[i] == "melodyFilter")) continue;
        double wanted = 0;
        double taken = 0;
        std::string hint = "getSegmenterProperties tells what there is";
        if (isKnown && !isNumber(known[k + 1])) {
            hint = "no such file, or it can't be used";
        } else if (isKnown && isNumber(given[i + 1])) {
            given[i + 1].getDouble(wanted);
            known[k + 1].getDouble(taken);
            if (std::abs(wanted - taken) <= kMaxRounding) continue;
            hint = "it is " + MessageLog::toHost(known[k + 1]);
        }
        state_.log.report("WARNING: can't set segmenter property: ", given[i], "=", given[i + 1],
                          " [", hint, "]");
    }
}

int Devices::setSamplesPerSec(int rate) {
    if (rate != 0 && (rate < 2000 || rate > 192000)) {
        state_.log.report("ERROR: can't set sampling rate: ", rate, " [2000 to 192000, or 0]");
        return 0;
    }
    samplesPerSec_ = rate;
    return 1;
}

int Devices::setDeviceId(int id) {
    deviceId_ = id;
    const auto device = allocateRecorder();
    device->setDeviceId(id);
    deviceName_ = cutUtf8(device->getDeviceName(), 31);
    return 1;
}

int Devices::getDeviceId(const char* name) const { return name && *name ? -1 : deviceId_; }

int Devices::setDeviceName(const char* name) {
    if (!name) return 0;
    deviceName_ = cutUtf8(name, 31);
    const auto device = allocateRecorder();
    device->setDeviceName(deviceName_.c_str());
    deviceId_ = device->getDeviceId();
    if (!deviceName_.empty()) {
        state_.log.report("WARNING: can't record from ", deviceName_,
                          " [devices are chosen by id: ", WaveInDevice::listDevices(), "]");
    }
    return 1;
}

const char* Devices::getDeviceName(int id) const {
    if (id != -1) return nullptr;
    deviceNameAnswer_ = deviceName_;
    return deviceNameAnswer_.c_str();
}

int Devices::setSegmenterType(const char* type) {
    if (!type || !*type) return 0;
    segmenterType_ = type;
    segmenterProperties_.clear();
    checkedProperties_.clear();
    const auto is = [type](const char* name) { return strcasecmp(type, name) == 0; };
    if (!isEngineSegmenter(type) && !is("G1") && !is("G2") && !is("G3") && !is("G4")) {
        state_.log.report("WARNING: unknown segmenter type: ", type, " [taken for G2]");
    }
    if (!getSegmenter()) return 1;
    segmenterIsOutdated_ = true;
    allocateSegmenter();  // While audio runs, its next start does it.
    return 1;
}

int Devices::setSegmenterProperties(const char* text) {
    if (!text || !*text) return 0;
    const std::string value = text;
    const std::size_t blank = value.find(' ');
    if ((blank == 1 || blank == 2) &&
        std::all_of(value.begin(), value.begin() + static_cast<long>(blank),
                    [](char c) { return c >= '0' && c <= '9'; })) {
        int level = 0;
        std::from_chars(value.data(), value.data() + blank, level);
        if (level > 20) return 0;
        noiseLevelProperties_[level] = value.substr(blank + 1);
        return 1;
    }
    if (propertiesAreDue_) {
        // The last of equal ones counts. They would add up while a recording lasts.
        const std::string item = ' ' + value;
        const std::size_t earlier = (segmenterProperties_ + ' ').find(item + ' ');
        if (earlier != std::string::npos) segmenterProperties_.erase(earlier, item.size());
        segmenterProperties_ += item;
        return 1;
    }
    segmenterProperties_ = value;
    const auto s = getLastingSegmenter();
    propertiesAreDue_ = s && s->isActive();
    if (s && !propertiesAreDue_) give(*s, value);
    return 1;
}

void Devices::limitUtterances(int ms) {
    utteranceLimit_ = "maxTime=" + std::to_string(ms);
    const auto s = getLastingSegmenter();
    if (!s) return;
    if (s->isActive()) {
        propertiesAreDue_ = true;
    } else {
        s->setProperties(utteranceLimit_.c_str());
    }
}

const std::string& Devices::getSegmenterProperties() {
    const auto s = getLastingSegmenter();
    if (s && !propertiesAreDue_) segmenterProperties_ = s->getProperties();
    return segmenterProperties_;
}

int Devices::updateSegmenterProperties(const void* data, int byteCount) {
    if (segmenterType_ != "G2") return -2;
    NoiseLevelAnalyzer analyzer;
    if (data && byteCount > 0) {
        analyzer.audioRecorded(data, byteCount);
    } else if (!isBusy()) {
        // Counts as a recording, so that none begins meanwhile.
        const auto device = allocateRecorder();
        state_.queue.advance(AudioEvent::RecorderAsked);
        device->setRecorderListener(&analyzer);
        try {
            const ApiMutex::GivenBack givenBack(state_.apiMutex);
            if (device->resume(0)) {
                analyzer.wait();
                device->suspend();
            } else {
                reportFailure(*device);
            }
        } catch (...) {
            state_.log.reportFailure();
        }
        device->setRecorderListener(recorderListener_);
        state_.queue.advance(AudioEvent::RecorderEnded);
    }
    const int level = analyzer.getLevel();
    if (level == -1) {
        state_.log.report("WARNING: can't measure the noise [",
                          isBusy() ? "already recording or feeding" : "too little sound", "]");
    }
    allocateSegmenter();
    setSegmenterProperties(propertiesForNoise(level).c_str());
    const std::string extra = level >= 0 && level <= 20 ? noiseLevelProperties_[level] : "";
    const auto s = getLastingSegmenter();
    if (s && !extra.empty()) s->setProperties(extra.c_str());
    return level;
}

}  // namespace ORV
