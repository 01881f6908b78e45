#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "audio/SampleStreamBuffer.h"
#include "client/recorder/IRecorder.h"
#include "client/recorder/WaveInDevice.h"

namespace ORV {

/// Records 16-bit samples of one channel and hands them over in blocks of 200 ms.
class RecorderDevice : public IRecorder {
public:
    RecorderDevice(int samplesPerSec, int bitsPerSample, int channels, int deviceId);
    ~RecorderDevice() override;

    void release() override { delete this; }
    IRecorderListener* setRecorderListener(IRecorderListener* listener) override;
    int resume(int) override;
    void suspend() override;
    bool isActive() const override;
    int getSamplesPerSec() const override { return samplesPerSec_; }
    int getBitsPerSample() const override { return bitsPerSample_; }
    int getChannels() const override { return channels_; }
    int getDeviceId() const override;
    void setDeviceId(int id) override;
    const char* getDeviceName() const override { return deviceName_.c_str(); }
    void setDeviceName(const char* name) override;
    std::string getFailure() const override;

private:
    enum State { Idle, Opening, Capturing, Closing };

    void run();
    bool open(std::unique_lock<std::mutex>& lock);
    void becomeIdle();  // With `mutex_`.
    const char* prepareConversion();
    void capture(int id, IRecorderListener* listener);
    /// Tells the listener when a device stops to deliver, and opens one anew that was unplugged.
    void watch(int id, int status, bool hasSound, IRecorderListener* listener);
    /// Appends the samples at the recorder's own rate.
    void convert(const std::vector<short>& samples, std::vector<short>& out);
    bool isOwnThread() const { return thread_.get_id() == std::this_thread::get_id(); }

    const int samplesPerSec_;
    const int bitsPerSample_;
    const int channels_;
    mutable std::mutex mutex_;  ///< Guards what follows. Not held during the listener's calls.
    std::condition_variable changed_;
    State state_ = Idle;
    unsigned int idleN_ = 0;  ///< How often it became idle.
    bool suspendRequested_ = false;
    bool stop_ = false;
    bool opened_ = false;  ///< How the latest attempt ended.
    int deviceId_;
    std::string deviceName_;
    std::string failure_;
    IRecorderListener* listener_ = nullptr;
    std::thread thread_;

    // Of the capture thread.
    WaveInDevice device_;
    std::chrono::steady_clock::time_point soundTime_;    ///< Of the latest sound.
    std::chrono::steady_clock::time_point openingTime_;  ///< When an interrupted one is tried next.
    std::chrono::seconds openingDelay_{0};               ///< Above 0 while it is interrupted.
    QEL::Ref<QEL::SampleStreamBuffer> recorded_;
    QEL::Ref<QEL::ISampleStream> converted_;
};

}  // namespace ORV
