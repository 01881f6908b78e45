/*
 * Reads the segmenter's settings from a text of names and values, and writes them back as such a
 * text. One table ties each name to a rule for the value, a function that applies it and one that
 * tells it, so both directions share the same entries. Names of single units take a separate path
 * through `setUnit` and `tellUnit`. `setProperties` works through the items in their order, then
 * derives the bands and buffers from the result, and does nothing while the segmenter is active.
 */
#include <charconv>

#include "client/runtime/Settings.h"
#include "client/segmenter/SegmenterG3.h"

namespace ORV {

// Nested in the segmenter, so that the functions in the table can reach its private members.
struct SegmenterG3::Properties {
    using G3 = SegmenterG3;

    // Times are divided by this when set and multiplied when told, so 125 ms is kept as 12 frames
    // and told as 120.
    static constexpr int kFrameMs = 10;
    /// Longer times are useless, and would take much memory.
    static constexpr int kMaxPoolFrames = 30000;
    // At least one frame. `noiseLevelUpdateIntervalTime` and `noisePoolSize` need this, since the
    // decisions take remainders by them.
    static constexpr SettingRule kTime = within(kFrameMs);
    static constexpr SettingRule kShortTime = kTime.shortened();
    static constexpr SettingRule kShort = kPositive.shortened();
    static constexpr SettingRule kInteger = kPositive.integer();

    using Apply = void (*)(G3& segmenter, int value);

    /// Returns a field of the settings, or an element of the field.
    template <auto Field, int... I>
    static auto& in(auto& settings) {
        // Without an index this gives the whole field, with one an element: `thresholdRatio, 2`
        // gives `thresholdRatio[2]`. It takes const settings too, so setting and telling share it.
        if constexpr (sizeof...(I) == 0) {
            return settings.*Field;
        } else {
            return (settings.*Field)[(I, ...)];
        }
    }
    // The default `apply` just stores the number. An entry needs its own function when a unit, a
    // buffer or another object depends on the value. These lambdas capture nothing, so they
    // convert to plain function pointers and the table can be constexpr.
    template <auto... Field>
    static constexpr Setting<G3> value(
        const char* name, SettingRule rule,
        Apply apply = [](G3& s, int v) { in<Field...>(s.settings_) = v; }) {
        return {name, rule, apply,
                [](const G3& s) { return std::to_string(in<Field...>(s.settings_)); }};
    }
    /// The setting has milliseconds, the field frames.
    template <auto... Field>
    static constexpr Setting<G3> time(
        const char* name, SettingRule rule,
        Apply apply = [](G3& s, int v) { in<Field...>(s.settings_) = v / kFrameMs; }) {
        return {name, rule, apply,
                [](const G3& s) { return std::to_string(in<Field...>(s.settings_) * kFrameMs); }};
    }
    // For values that live in the producer's pitch tracker instead of `settings_`.
    template <auto Field>
    static constexpr Setting<G3> tracker(
        const char* name, SettingRule rule,
        Apply apply = [](G3& s, int v) { s.producer_->getPitchTracker().*Field = v; }) {
        return {name, rule, apply,
                [](const G3& s) { return std::to_string(s.producer_->getPitchTracker().*Field); }};
    }

    template <int I>
    static void setRatio(G3& s, int v) {
        s.settings_.thresholdRatio[I] = v;
        s.updateThresholds();
    }
    static void setPreForcedTime(G3& s, int v) {
        // Limited by the `preTime` in force at this moment, so in a text `preTime` should come
        // first: after `preTime` 400, a value of 600 is kept as 40 frames.
        s.settings_.preForcedTime = std::min(v / kFrameMs, s.settings_.preTime);
    }
    static void setPostTime(G3& s, int v) {
        // Also overwrites the end time of every unit, so one meant for a single unit must come
        // later in the text. It lasts until an utterance ends, when `resetParam` restores
        // `postTime`.
        s.settings_.postTime = v / kFrameMs;
        for (FourStateSegmenterG3& unit : s.units_) unit.speechEndMinTime = s.settings_.postTime;
    }
    static void setNoisePoolSize(G3& s, int v) {
        const int size = std::min(v / kFrameMs, kMaxPoolFrames);
        // Compared after the limit and in frames, so 1000 and 1005 ms are the same size and the
        // pools stay as they are.
        if (size == s.settings_.noisePoolSize) return;
        s.settings_.noisePoolSize = size;
        s.prepareNoisePools();
    }
    static void setAutoCorrSmoothingTime(G3& s, int v) {
        if (v / kFrameMs == s.settings_.autoCorrSmoothingTime) return;
        s.settings_.autoCorrSmoothingTime = v / kFrameMs;
        s.prepareQualities();
    }
    static void setLookAhead(G3& s, int v) {
        // Changes the tracker's set-up, not just a number, hence the flag. `setProperties` doesn't
        // get here once the tracker is initialised.
        PitchTracker& tracker = s.producer_->getPitchTracker();
        tracker.lookAheadMs = v;
        tracker.needsInit = true;
    }

    static const Setting<G3> kTable[];

    // Must keep the order of `Unit`, which is the index. The underscore at the end keeps
    // `powerSegmenter_` from matching names that begin with `powerSegmenterL_`, so an item fits
    // one unit at most.
    static constexpr const char* kUnitNames[kUnitCount] = {
        "powerSegmenter_",  "powerSegmenterL_", "powerSegmenterM_",
        "powerSegmenterH_", "snSegmenter_",     "mvSegmenter_",
        "fbmvSegmenter_",   "acSegmenter_",     "qacSegmenter_"};

    // Gets the name without the unit's prefix: `mvSegmenter_threshold` arrives as `threshold`.
    // Returns whether the item was taken, which the caller adds to its count as 1 or 0.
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
            // A zero is accepted only if it is written as 0.0 or longer. A plain 0 is refused, as
            // is other text that reads as zero.
            const auto coefficient = static_cast<float>(item.toDouble());
            if (coefficient == 0 && !item.value.starts_with("0.0")) return false;
            (item.name[0] == 'e' ? unit.enforceCoeff : unit.deforceCoeff) = coefficient;
        } else {
            return false;
        }
        return true;
    }

    // Writes what `setUnit` can read back, with the time in milliseconds again.
    static void tellUnit(const FourStateSegmenterG3& unit, const char* name, std::string& text) {
        const auto add = [&](const char* key, const std::string& value) {
            text.append(" ").append(name).append(key).append("=").append(value);
        };
        const auto coefficient = [](float value) {
            // Enough for any finite float: up to 39 digits, a sign, the point and six decimals.
            // `std::to_chars` ignores the locale, so the point never becomes a comma, and zero
            // gives 0.000000, which `setUnit` accepts.
            char digits[64];
            const auto end = std::to_chars(digits, digits + sizeof digits,
                                           static_cast<double>(value), std::chars_format::fixed, 6);
            return std::string(digits, end.ptr);
        };
        add("threshold", std::to_string(unit.threshold));
        add("speechEndMinTime", std::to_string(unit.speechEndMinTime * kFrameMs));
        add("enforceCoeff", coefficient(unit.enforceCoeff));
        add("deforceCoeff", coefficient(unit.deforceCoeff));
        add("deforceLimit", std::to_string(unit.deforceLimit));
    }
};

// `postTime` and `speechEndMinTime` are two names for one field. The two decay scores tell the
// values now in force, which rise during long utterances, not the configured ones. Entries without
// an `apply` function must be handled in `setProperties` before the lookup, since it calls `apply`
// without a check.
constexpr Setting<SegmenterG3> SegmenterG3::Properties::kTable[] = {
    time<&Settings::preTime>("preTime", kPositive),
    time<&Settings::preForcedTime>("preForcedTime", kPositive, setPreForcedTime),
    time<&Settings::postTime>("postTime", kPositive, setPostTime),
    time<&Settings::postForcedTime>(
        "postForcedTime", kPositive,
        [](G3& s, int v) { s.settings_.postForcedTime = std::min(v / kFrameMs, 80); }),
    time<&Settings::minTime>("minTime", kTime),
    time<&Settings::maxTime>("maxTime", kPositive),
    time<&Settings::maxOutputTime>("maxOutputTime", kPositive),
    value<&Settings::threshold>("threshold", kPositive, [](G3& s, int v) { s.setThreshold(v); }),
    value<&Settings::thresholdRatio, 0>("thresholdRatio0100", kPositive, setRatio<0>),
    value<&Settings::thresholdRatio, 1>("thresholdRatio1100", kPositive, setRatio<1>),
    value<&Settings::thresholdRatio, 2>("thresholdRatio2100", kPositive, setRatio<2>),
    value<&Settings::thresholdRatio, 3>("thresholdRatio3100", kPositive, setRatio<3>),
    value<&Settings::mvThreshold>("mvThreshold", kPositive,
                                  [](G3& s, int v) { s.setMVThreshold(v); }),
    value<&Settings::acThreshold100>(
        "acThreshold100", kNonZero,
        [](G3& s, int v) { s.units_[kAc].threshold = s.settings_.acThreshold100 = v; }),
    value<&Settings::keepPitchThreshold100>("keepPitchThreshold100", kNonZero.shortened()),
    value<&Settings::keepSACThreshold100>("keepSACThreshold100", kNonZero.shortened()),
    value<&Settings::keepRelativeDevThreshold100>("keepRelativeDevThreshold100", kNonZero),
    value<&Settings::qacThreshold>("qacThreshold", kNonZero),
    value<&Settings::qacThreshold100>(
        "qacThreshold100", kPositive,
        [](G3& s, int v) { s.units_[kQac].threshold = s.settings_.qacThreshold100 = v; }),
    time<&Settings::qacSmoothingWidth>("qacSmoothingWidth", kPositive),
    time<&Settings::speechStartMinTime>("speechStartMinTime", kShortTime),
    time<&Settings::postTime>("speechEndMinTime", kShortTime, setPostTime),
    value<&Settings::decayThreshold100>("decayThreshold100", kShort),
    value<&Settings::decayDiffThreshold>("decayDiffThreshold", kShort),
    value<&Settings::acDecayThreshold100>("acDecayThreshold100", kShort),
    time<&Settings::sacIntervalTimeThreshold>("sacIntervalTimeThreshold", kShort),
    time<&Settings::smoothingTime, 0>("smoothingTime0", kShortTime),
    time<&Settings::smoothingTime, 1>("smoothingTime1", kShortTime),
    time<&Settings::smoothingTime, 2>("smoothingTime2", kShortTime),
    time<&Settings::smoothingTime, 3>("smoothingTime3", kShortTime),
    time<&Settings::smoothingTime4mv>("smoothingTime4mv", kShortTime),
    time<&Settings::smoothingTime4noiseVolume>("smoothingTime4noiseVolume", kShortTime),
    value<&Settings::startScoreThreshold>("startScoreThreshold", kNonZero),
    value<&Settings::startConfirmScoreThreshold>("startConfirmScoreThreshold", kNonZero),
    value<&Settings::lastingScoreThreshold>("lastingScoreThreshold", kNonZero),
    {"decayRestartScoreThreshold", kNonZero,
     [](G3& s, int v) { s.decayRestartScore_ = s.settings_.decayRestartScoreThreshold = v; },
     [](const G3& s) { return std::to_string(s.decayRestartScore_); }},
    {"decayOutScoreThreshold", kNonZero,
     [](G3& s, int v) { s.decayOutScore_ = s.settings_.decayOutScoreThreshold = v; },
     [](const G3& s) { return std::to_string(s.decayOutScore_); }},
    value<&Settings::outScoreThreshold>("outScoreThreshold", kNonZero),
    value<&Settings::acMaskThreshold>("acMaskThreshold", kNonZero),
    time<&Settings::noisePoolSize>("noisePoolSize", kTime, setNoisePoolSize),
    time<&Settings::noiseLevelUpdateIntervalTime>("noiseLevelUpdateIntervalTime", kTime),
    time<&Settings::autoCorrSmoothingTime>("autoCorrSmoothingTime", kShortTime,
                                           setAutoCorrSmoothingTime),
    value<&Settings::maxVolumeDecayRate10000>("maxVolumeDecayRate10000", kShort),
    value<&Settings::filterBankBound, 0>("filterBankBound0", kPositive),
    value<&Settings::filterBankBound, 1>("filterBankBound1", kPositive),
    value<&Settings::filterBankMask>("filterBankMask", within(INT_MIN).integer()),
    value<&Settings::cutAtScoreBottom>("cutAtScoreBottom", within(0, 2).integer()),
    value<&Settings::wait4Decision>("wait4Decision", kInteger),
    value<&Settings::suddenDeathPatch>("suddenDeathPatch", kInteger),
    value<&Settings::noEndWait>("noEndWait", kInteger),
    // `setProperties` handles this one itself, since its value is a text.
    {"dmfDictionaryList", {}, nullptr, [](const G3& s) { return s.dictionaryList_; }},
    tracker<&PitchTracker::offsetCorrection>("pitchTracker_offsetCorrection", kPositive),
    tracker<&PitchTracker::validCorrDiff>("pitchTracker_validCorrDiff", kNonZero),
    tracker<&PitchTracker::lookAheadMs>("pitchTracker_lookAheadTime", kPositive, setLookAhead),
    {"pitchTracker_autoCorrUpperLimit", kPositive,
     [](G3& s, int v) {
         s.producer_->getPitchTracker().autoCorrUpperLimit = static_cast<float>(v) / 100;
     },
     [](const G3& s) {
         // The text has percent, the tracker a fraction. The added half makes a product such as
         // 94.99999 come out as 95.
         return std::to_string(
             QEL::saturate<int>(s.producer_->getPitchTracker().autoCorrUpperLimit * 100 + 0.5f));
     }},
    tracker<&PitchTracker::roughPitchUpperLimit>("pitchTracker_roughPitchUpperLimit", kPositive),
    tracker<&PitchTracker::roughPitchLowerLimit>("pitchTracker_roughPitchLowerLimit", kPositive),
    {"pitchTracker_mode", kNonZero,
     [](G3& s, int v) {
         // Other numbers leave the mode as it is.
         if (v >= -1 && v <= 2) s.producer_->setPitchMode(v);
     },
     [](const G3& s) { return std::to_string(s.producer_->getPitchMode()); }},
    tracker<&PitchTracker::acSampleN>("pitchTracker_acSampleN", kPositive),
    tracker<&PitchTracker::negativeACSkipN>("pitchTracker_negativeACSkipN", kPositive),
    {"audioEndedEventOrder", kPositive, [](G3& s, int v) { s.reporter_.endedEventOrder = v; },
     [](const G3& s) { return std::to_string(s.reporter_.endedEventOrder); }},
    time<&Settings::decayTime>("decayTime", kInteger),
    time<&Settings::decayIntervalTime>("decayIntervalTime", kInteger),
    value<&Settings::decayFactor100>("decayFactor100", within(1, 100).integer().shortened()),
    {"outputLog", kNonZero.integer(), [](G3&, int) {}, nullptr},  // Accepted, but without effect.
};

// Returns how many items were accepted, without `audioEndedEventOrder`, which is applied but not
// counted. Unknown names and values that break their rule are skipped, and the rest of the text
// still counts.
int SegmenterG3::setProperties(const char* text) {
    if (!text || active_) return 0;
    const MutexLock lock(mutex_);
    // Tested again, since the segmenter may have become active while this thread waited for the
    // lock.
    if (active_) return 0;
    int count = 0;
    bool isThresholdSet = false;
    std::string_view rest = text;
    for (SettingItem item; SettingItem::next(rest, item);) {
        // A name that contains this word is treated as a unit's and doesn't reach the table, even
        // if no unit fits.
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
            // Copied, because the view into the text has no terminating zero of its own.
            count += setDMFDictionaryList(std::string(item.value).c_str());
            continue;
        }
        // The look-ahead can't change after the tracker has begun.
        const PitchTracker& tracker = producer_->getPitchTracker();
        if (item.name == "pitchTracker_lookAheadTime" && tracker.isInitialised()) continue;
        const Setting<SegmenterG3>* setting = findSetting(Properties::kTable, item.name);
        int value;
        if (!setting || !item.read(setting->rule, value)) continue;
        setting->apply(*this, value);
        // Covers `threshold` and the four `thresholdRatio` names. Thresholds of units don't get
        // here, because their branch has already continued.
        if (item.name.starts_with("threshold")) isThresholdSet = true;
        if (item.name != "audioEndedEventOrder") ++count;
    }
    // This replaces thresholds that the text has set for single units.
    if (isThresholdSet) updateThresholds();
    // Done once after the loop, because entries such as `filterBankBound0` and `preTime` only
    // store their number.
    updateBands();
    prepareBuffer_();
    return count;
}

const char* SegmenterG3::getProperties() {
    // One text per thread, so the pointer outlives the lock and other threads can't change what it
    // points to. It holds until the same thread calls this again.
    thread_local std::string text;
    const MutexLock lock(mutex_);
    text.reserve(7168);  // Reserved, so that the pointer mostly stays the same.
    tellSettings(Properties::kTable, *this, text);
    // The order of the output differs from that of `Unit`, so names are looked up by unit and not
    // by place in this list.
    for (const Unit u : {kPower, kPowerL, kPowerM, kPowerH, kSn, kMv, kAc, kFbmv, kQac}) {
        Properties::tellUnit(units_[u], Properties::kUnitNames[u], text);
    }
    return text.c_str();
}

}  // namespace ORV
