#pragma once

#include <atomic>

#include "client/runtime/Mutex.h"
#include "client/segmenter/ISegmenter.h"
#include "client/segmenter/SignalLevels.h"
#include "client/segmenter/UtteranceReporter.h"

namespace ORV {

/// The base of the client's segmenters. Each one overrides the settings that it supports; others
/// have no effect.
class SegmenterBase : public ISegmenter {
public:
    void setSegmenterListener(ISegmenterListener* listener) override;
    int getSamplesPerSec() const override { return samplesPerSec_; }
    int getDataType() const override { return dataType_; }
    void setOutDataType(int) override {}
    int getOutDataType() const override { return 1; }
    void setMaxOutputTime(int) override {}
    int getMaxOutputTime() override { return -1; }
    void setAttackThreshold(int) override {}
    void setOutThreshold(int) override {}
    void setMVThreshold(int) override {}
    bool isActive() const override { return active_; }
    int getVolume() const override { return levels_.get().volume; }
    void setVolumeMode(int) override {}
    int getVolumeMode() const override { return 0; }
    int getSNR(int kind) const override { return levels_.get().getSNR(kind); }
    int getThreshold() const override { return levels_.get().threshold; }
    int getAttackThreshold() const override { return levels_.get().attackThreshold; }
    int getOutThreshold() const override { return levels_.get().outThreshold; }
    int getMVThreshold() const override { return levels_.get().mvThreshold; }

protected:
    SegmenterBase(int samplesPerSec, int dataType)
        : samplesPerSec_(samplesPerSec), dataType_(dataType) {}

    Mutex mutex_;  ///< Locked by all functions that callers use, and while the listener is called.
    std::atomic<int> samplesPerSec_;
    std::atomic<int> dataType_;
    std::atomic<bool> active_{false};
    UtteranceReporter reporter_;
    PublishedLevels levels_;
};

}  // namespace ORV
