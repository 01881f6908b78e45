#include <charconv>
#include <cstdint>

#include "client/runtime/Settings.h"
#include "client/segmenter/SegmenterG3.h"

namespace ORV {

struct SegmenterG3::Properties {
    using G3 = SegmenterG3;

    static constexpr int kFrameMs = 10;
    /// Longer times than this make no sense, but would cost memory.
    static constexpr int kMaxPoolFrames = 30000;
    static constexpr SettingRule kTime = within(kFrameMs);
    static constexpr SettingRule kShortTime = kTime.shortened();
    static constexpr SettingRule kShort = kPositive.shortened();
    static constexpr SettingRule kInteger = kPositive.integer();

    template <int Settings::*Field>
    static void set(G3& s, int v) {
        s.settings_.*Field = v;
    }
    template <int Settings::*Field>
    static void setTime(G3& s, int v) {
        s.settings_.*Field = v / kFrameMs;
    }
    template <int (Settings::*Field)[4], int I>
    static void setTimeOf(G3& s, int v) {
        (s.settings_.*Field)[I] = v / kFrameMs;
    }
    template <int I>
    static void setRatio(G3& s, int v) {
        s.settings_.thresholdRatio[I] = v;
        s.updateThresholds();
    }
    static void setPostTime(G3& s, int v) {
        s.settings_.postTime = v / kFrameMs;
        for (FourStateSegmenterG3& unit : s.units_) unit.speechEndMinTime = s.settings_.postTime;
    }
    template <int PitchTracker::*Field>
    static void setTracker(G3& s, int v) {
        s.producer_->getPitchTracker().*Field = v;
    }

    static constexpr Setting<G3> kTable[] = {
        {"preTime", kPositive, setTime<&Settings::preTime>},
        {"preForcedTime", kPositive,
         [](G3& s, int v) {
             s.settings_.preForcedTime = std::min(v / kFrameMs, s.settings_.preTime);
         }},
        {"postTime", kPositive, setPostTime},
        {"postForcedTime", kPositive,
         [](G3& s, int v) { s.settings_.postForcedTime = std::min(v / kFrameMs, 80); }},
        {"minTime", kTime, setTime<&Settings::minTime>},
        {"maxTime", kPositive, setTime<&Settings::maxTime>},
        {"maxOutputTime", kPositive, setTime<&Settings::maxOutputTime>},
        {"threshold", kPositive, [](G3& s, int v) { s.setThreshold(v); }},
        {"thresholdRatio0100", kPositive, setRatio<0>},
        {"thresholdRatio1100", kPositive, setRatio<1>},
        {"thresholdRatio2100", kPositive, setRatio<2>},
        {"thresholdRatio3100", kPositive, setRatio<3>},
        {"mvThreshold", kPositive, [](G3& s, int v) { s.setMVThreshold(v); }},
        {"acThreshold100", kNonZero,
         [](G3& s, int v) { s.units_[kAc].threshold = s.settings_.acThreshold100 = v; }},
        {"qacThreshold", kNonZero, set<&Settings::qacThreshold>},
        {"qacThreshold100", kPositive,
         [](G3& s, int v) { s.units_[kQac].threshold = s.settings_.qacThreshold100 = v; }},
        {"qacSmoothingWidth", kPositive, setTime<&Settings::qacSmoothingWidth>},
        {"speechStartMinTime", kShortTime, setTime<&Settings::speechStartMinTime>},
        {"speechEndMinTime", kShortTime, setPostTime},
        {"decayThreshold100", kShort, set<&Settings::decayThreshold100>},
        {"decayDiffThreshold", kShort, set<&Settings::decayDiffThreshold>},
        {"smoothingTime0", kShortTime, setTimeOf<&Settings::smoothingTime, 0>},
        {"smoothingTime1", kShortTime, setTimeOf<&Settings::smoothingTime, 1>},
        {"smoothingTime2", kShortTime, setTimeOf<&Settings::smoothingTime, 2>},
        {"smoothingTime3", kShortTime, setTimeOf<&Settings::smoothingTime, 3>},
        {"smoothingTime4mv", kShortTime, setTime<&Settings::smoothingTime4mv>},
        {"smoothingTime4noiseVolume", kShortTime, setTime<&Settings::smoothingTime4noiseVolume>},
        {"sacIntervalTimeThreshold", kShort, setTime<&Settings::sacIntervalTimeThreshold>},
        {"startScoreThreshold", kNonZero, set<&Settings::startScoreThreshold>},
        {"startConfirmScoreThreshold", kNonZero, set<&Settings::startConfirmScoreThreshold>},
        {"lastingScoreThreshold", kNonZero, set<&Settings::lastingScoreThreshold>},
        {"keepPitchThreshold100", kNonZero.shortened(), set<&Settings::keepPitchThreshold100>},
        {"keepSACThreshold100", kNonZero.shortened(), set<&Settings::keepSACThreshold100>},
        {"keepRelativeDevThreshold100", kNonZero, set<&Settings::keepRelativeDevThreshold100>},
        {"decayRestartScoreThreshold", kNonZero,
         [](G3& s, int v) { s.decayRestartScore_ = s.settings_.decayRestartScoreThreshold = v; }},
        {"acDecayThreshold100", kShort, set<&Settings::acDecayThreshold100>},
        {"decayOutScoreThreshold", kNonZero,
         [](G3& s, int v) { s.decayOutScore_ = s.settings_.decayOutScoreThreshold = v; }},
        {"outScoreThreshold", kNonZero, set<&Settings::outScoreThreshold>},
        {"acMaskThreshold", kNonZero, set<&Settings::acMaskThreshold>},
        {"noisePoolSize", kTime,
         [](G3& s, int v) {
             const int size = std::min(v / kFrameMs, kMaxPoolFrames);
             if (size == s.settings_.noisePoolSize) return;
             s.settings_.noisePoolSize = size;
             s.prepareNoisePools();
         }},
        {"noiseLevelUpdateIntervalTime", kTime, setTime<&Settings::noiseLevelUpdateIntervalTime>},
        {"autoCorrSmoothingTime", kShortTime,
         [](G3& s, int v) {
             if (v / kFrameMs == s.settings_.autoCorrSmoothingTime) return;
             s.settings_.autoCorrSmoothingTime = v / kFrameMs;
             s.prepareQualities();
         }},
        {"maxVolumeDecayRate10000", kShort, set<&Settings::maxVolumeDecayRate10000>},
        {"filterBankBound0", kPositive, [](G3& s, int v) { s.settings_.filterBankBound[0] = v; }},
        {"filterBankBound1", kPositive, [](G3& s, int v) { s.settings_.filterBankBound[1] = v; }},
        {"filterBankMask", within(INT_MIN).integer(), set<&Settings::filterBankMask>},
        {"cutAtScoreBottom", within(0, 2).integer(), set<&Settings::cutAtScoreBottom>},
        {"wait4Decision", kInteger, set<&Settings::wait4Decision>},
        {"suddenDeathPatch", kInteger, set<&Settings::suddenDeathPatch>},
        {"noEndWait", kInteger, set<&Settings::noEndWait>},
        {"outputLog", kNonZero.integer(), [](G3&, int) {}},  // Taken, but without effect.
        {"decayTime", kInteger, setTime<&Settings::decayTime>},
        {"decayIntervalTime", kInteger, setTime<&Settings::decayIntervalTime>},
        {"decayFactor100", within(1, 100).integer().shortened(), set<&Settings::decayFactor100>},
        {"audioEndedEventOrder", kPositive, [](G3& s, int v) { s.reporter_.endedEventOrder = v; }},
        {"pitchTracker_offsetCorrection", kPositive,
         [](G3& s, int v) { s.producer_->getPitchTracker().offsetCorrection = v != 0; }},
        {"pitchTracker_validCorrDiff", kNonZero, setTracker<&PitchTracker::validCorrDiff>},
        {"pitchTracker_autoCorrUpperLimit", kPositive,
         [](G3& s, int v) {
             s.producer_->getPitchTracker().autoCorrUpperLimit = static_cast<float>(v) / 100;
         }},
        {"pitchTracker_roughPitchUpperLimit", kPositive,
         setTracker<&PitchTracker::roughPitchUpperLimit>},
        {"pitchTracker_lookAheadTime", kPositive,
         [](G3& s, int v) {
             PitchTracker& tracker = s.producer_->getPitchTracker();
             tracker.lookAheadMs = v;
             tracker.needsInit = true;
         }},
        {"pitchTracker_roughPitchLowerLimit", kPositive,
         setTracker<&PitchTracker::roughPitchLowerLimit>},
        {"pitchTracker_mode", kNonZero,
         [](G3& s, int v) {
             if (v >= -1 && v <= 2) s.producer_->setPitchMode(v);
         }},
        {"pitchTracker_acSampleN", kPositive, setTracker<&PitchTracker::acSampleN>},
        {"pitchTracker_negativeACSkipN", kPositive, setTracker<&PitchTracker::negativeACSkipN>},
    };

    static constexpr const char* kUnitNames[kUnitCount] = {
        "powerSegmenter_",  "powerSegmenterL_", "powerSegmenterM_",
        "powerSegmenterH_", "snSegmenter_",     "mvSegmenter_",
        "fbmvSegmenter_",   "acSegmenter_",     "qacSegmenter_"};

    static bool setUnit(FourStateSegmenterG3& unit, const SettingItem& item) {
        int number;
        if (item.name == "threshold") {
            if (!item.read(kNonZero, number)) return false;
            unit.threshold = number;
        } else if (item.name == "speechEndMinTime") {
            if (!item.read(kPositive, number)) return false;
            unit.speechEndMinTime = std::min(number / kFrameMs, 32767);
        } else if (item.name == "deforceLimit") {
            if (!item.read(kNonZero.shortened(), number)) return false;
            unit.deforceLimit = number;
        } else if (item.name == "enforceCoeff" || item.name == "deforceCoeff") {
            const auto coefficient = static_cast<float>(item.toDouble());
            if (coefficient == 0 && !item.value.starts_with("0.0")) return false;
            (item.name[0] == 'e' ? unit.enforceCoeff : unit.deforceCoeff) = coefficient;
        } else {
            return false;
        }
        return true;
    }
};

int SegmenterG3::setProperties(const char* text) {
    if (!text || active_) return 0;
    const MutexLock lock(mutex_);
    if (active_) return 0;
    int count = 0;
    bool isThresholdSet = false;
    std::string_view rest = text;
    for (SettingItem item; SettingItem::next(rest, item);) {
        const std::size_t prefix = item.name.find("Segmenter");
        if (prefix != item.name.npos) {
            for (int u = 0; u < kUnitCount; ++u) {
                if (!item.name.starts_with(Properties::kUnitNames[u])) continue;
                const std::size_t length = std::string_view(Properties::kUnitNames[u]).size();
                count += Properties::setUnit(units_[u], {item.name.substr(length), item.value});
            }
            continue;
        }
        if (item.name == "dmfDictionaryList") {
            count += setDMFDictionaryList(std::string(item.value).c_str());
            continue;
        }
        // Once the tracker works its look-ahead stays.
        const PitchTracker& tracker = producer_->getPitchTracker();
        if (item.name == "pitchTracker_lookAheadTime" && tracker.isInitialised()) continue;
        const Setting<SegmenterG3>* setting = findSetting(Properties::kTable, item.name);
        int value;
        if (!setting || !item.read(setting->rule, value)) continue;
        setting->apply(*this, value);
        if (item.name.starts_with("threshold")) isThresholdSet = true;
        if (item.name != "audioEndedEventOrder") ++count;
    }
    // Overrides what the text said of single units.
    if (isThresholdSet) updateThresholds();
    updateBands();
    prepareBuffer_();
    return count;
}

const char* SegmenterG3::getProperties() {
    thread_local std::string text;
    const MutexLock lock(mutex_);
    text.clear();
    text.reserve(7168);  // So that the pointer mostly stays the same.
    const auto add = [](const std::string& name, const std::string& value) {
        if (!text.empty()) text += ' ';
        text += name + '=' + value;
    };
    const auto number = [&](const char* name, int value) { add(name, std::to_string(value)); };
    const auto time = [&](const char* name, int frames) {
        number(name, static_cast<int>(std::int64_t{frames} * Properties::kFrameMs));
    };
    const auto coefficient = [&](const std::string& name, float value) {
        char digits[64];
        const auto end = std::to_chars(digits, digits + sizeof digits, static_cast<double>(value),
                                       std::chars_format::fixed, 6);
        add(name, std::string(digits, end.ptr));
    };

    const Settings& s = settings_;
    time("preTime", s.preTime);
    time("preForcedTime", s.preForcedTime);
    time("postTime", s.postTime);
    time("postForcedTime", s.postForcedTime);
    time("minTime", s.minTime);
    time("maxTime", s.maxTime);
    time("maxOutputTime", s.maxOutputTime);
    number("threshold", s.threshold);
    number("thresholdRatio0100", s.thresholdRatio[0]);
    number("thresholdRatio1100", s.thresholdRatio[1]);
    number("thresholdRatio2100", s.thresholdRatio[2]);
    number("thresholdRatio3100", s.thresholdRatio[3]);
    number("mvThreshold", s.mvThreshold);
    number("acThreshold100", s.acThreshold100);
    number("keepPitchThreshold100", s.keepPitchThreshold100);
    number("keepSACThreshold100", s.keepSACThreshold100);
    number("keepRelativeDevThreshold100", s.keepRelativeDevThreshold100);
    number("qacThreshold", s.qacThreshold);
    number("qacThreshold100", s.qacThreshold100);
    time("qacSmoothingWidth", s.qacSmoothingWidth);
    time("speechStartMinTime", s.speechStartMinTime);
    time("speechEndMinTime", s.postTime);
    number("decayThreshold100", s.decayThreshold100);
    number("decayDiffThreshold", s.decayDiffThreshold);
    number("acDecayThreshold100", s.acDecayThreshold100);
    time("sacIntervalTimeThreshold", s.sacIntervalTimeThreshold);
    time("smoothingTime0", s.smoothingTime[0]);
    time("smoothingTime1", s.smoothingTime[1]);
    time("smoothingTime2", s.smoothingTime[2]);
    time("smoothingTime3", s.smoothingTime[3]);
    time("smoothingTime4mv", s.smoothingTime4mv);
    time("smoothingTime4noiseVolume", s.smoothingTime4noiseVolume);
    number("startScoreThreshold", s.startScoreThreshold);
    number("startConfirmScoreThreshold", s.startConfirmScoreThreshold);
    number("lastingScoreThreshold", s.lastingScoreThreshold);
    number("decayRestartScoreThreshold", decayRestartScore_);
    number("decayOutScoreThreshold", decayOutScore_);
    number("outScoreThreshold", s.outScoreThreshold);
    number("acMaskThreshold", s.acMaskThreshold);
    time("noisePoolSize", s.noisePoolSize);
    time("noiseLevelUpdateIntervalTime", s.noiseLevelUpdateIntervalTime);
    time("autoCorrSmoothingTime", s.autoCorrSmoothingTime);
    number("maxVolumeDecayRate10000", s.maxVolumeDecayRate10000);
    number("filterBankBound0", s.filterBankBound[0]);
    number("filterBankBound1", s.filterBankBound[1]);
    number("filterBankMask", s.filterBankMask);
    number("cutAtScoreBottom", s.cutAtScoreBottom);
    number("wait4Decision", s.wait4Decision);
    number("suddenDeathPatch", s.suddenDeathPatch);
    number("noEndWait", s.noEndWait);
    add("dmfDictionaryList", dictionaryList_);
    const PitchTracker& tracker = producer_->getPitchTracker();
    number("pitchTracker_offsetCorrection", tracker.offsetCorrection);
    number("pitchTracker_validCorrDiff", tracker.validCorrDiff);
    number("pitchTracker_lookAheadTime", tracker.lookAheadMs);
    number("pitchTracker_autoCorrUpperLimit",
           QEL::saturate<int>(tracker.autoCorrUpperLimit * 100 + 0.5f));
    number("pitchTracker_roughPitchUpperLimit", tracker.roughPitchUpperLimit);
    number("pitchTracker_roughPitchLowerLimit", tracker.roughPitchLowerLimit);
    number("pitchTracker_mode", producer_->getPitchMode());
    number("pitchTracker_acSampleN", tracker.acSampleN);
    number("pitchTracker_negativeACSkipN", tracker.negativeACSkipN);
    number("audioEndedEventOrder", reporter_.endedEventOrder);
    time("decayTime", s.decayTime);
    time("decayIntervalTime", s.decayIntervalTime);
    number("decayFactor100", s.decayFactor100);
    for (const Unit u : {kPower, kPowerL, kPowerM, kPowerH, kSn, kMv, kAc, kFbmv, kQac}) {
        const std::string name = Properties::kUnitNames[u];
        const FourStateSegmenterG3& unit = units_[u];
        number((name + "threshold").c_str(), unit.threshold);
        time((name + "speechEndMinTime").c_str(), unit.speechEndMinTime);
        coefficient(name + "enforceCoeff", unit.enforceCoeff);
        coefficient(name + "deforceCoeff", unit.deforceCoeff);
        number((name + "deforceLimit").c_str(), unit.deforceLimit);
    }
    return text.c_str();
}

}  // namespace ORV
