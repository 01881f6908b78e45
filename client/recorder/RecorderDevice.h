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
    void becomeIdle();  // The caller holds `mutex_`.
    const char* prepareConversion();
    void capture(int id, IRecorderListener* listener);
    /// Tells the listener when a device gives no sound any more. Tries to open a device again that
    /// was unplugged.
    void watch(int id, int status, bool hasSound, IRecorderListener* listener);
    /// Appends samples of the device, turned into the recorder's own rate.
    void convert(const std::vector<short>& samples, std::vector<short>& out);
    bool isOwnThread() const { return thread_.get_id() == std::this_thread::get_id(); }

    const int samplesPerSec_;
    const int bitsPerSample_;
    const int channels_;
    mutable std::mutex mutex_;  ///< Guards what follows. Not held during the listener's calls.
    std::condition_variable changed_;
    State state_ = Idle;
    unsigned int idleN_ = 0;  ///< How often the recorder has become idle.
    bool suspendRequested_ = false;
    bool stop_ = false;
    bool opened_ = false;  ///< Whether the latest attempt to open a device has succeeded.
    int deviceId_;
    std::string deviceName_;
    std::string failure_;
    IRecorderListener* listener_ = nullptr;
    std::thread thread_;

    // Used by the capture thread only.
    WaveInDevice device_;
    std::chrono::steady_clock::time_point soundTime_;  ///< When the latest sound came.
    /// When to try to open an interrupted device again.
    std::chrono::steady_clock::time_point openingTime_;
    /// From one attempt to the next. 0 unless the device is interrupted.
    std::chrono::seconds openingDelay_{0};
    QEL::Ref<QEL::SampleStreamBuffer> recorded_;
    QEL::Ref<QEL::ISampleStream> converted_;
};

}  // namespace ORV
