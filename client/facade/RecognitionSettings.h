#pragma once

#include <mutex>

#include "base/String.h"

namespace ORV {

/// What the host tunes. Each utterance works on a copy, taken when its recognition begins.
struct RecognitionSettings {
    float speedVsAccuracy = 0.5f;
    float confidenceLevel = 0.0f;
    float adaptationConfidenceLevel = 0.5f;
    int completeTimeout = 30000;
    float wildcardModelPenalty = 0.0f;
    int mode = 0x4F;
    int resultMode = 2097151;
    int resultUpdatedInterval = 1000;
    QEL::String unifiedFillerToken{""};
    int maxDecodingTime = 0;
    int maxResponseTime = 0;
    float maxDecodingRate = 0.0f;
    int targetResponseTime = 0;
    float targetDecodingRate = 0.0f;

    /// Takes one of the `ORV_MODE_...` bits.
    bool has(int modeBit) const { return (mode & modeBit) != 0; }
};

/// The settings of a facade. Any thread may ask, also while others hold the API mutex.
class HostSettings {
public:
    template <class T>
    void set(T RecognitionSettings::*member, T value) {
        const std::lock_guard lock(mutex_);
        settings_.*member = value;
    }
    template <class T>
    T get(T RecognitionSettings::*member) const {
        const std::lock_guard lock(mutex_);
        return settings_.*member;
    }
    RecognitionSettings copy() const {
        const std::lock_guard lock(mutex_);
        return settings_;
    }

private:
    mutable std::mutex mutex_;
    RecognitionSettings settings_;
};

}  // namespace ORV
