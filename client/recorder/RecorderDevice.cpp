#include "client/recorder/RecorderDevice.h"

#include <chrono>
#include <new>
#include <system_error>

#include "audio/SampleStreamTools.h"
#include "base/Exception.h"

namespace ORV {

namespace {

constexpr int kDeviceRate = 16000;
constexpr int kBlockMs = 200;
constexpr std::size_t kDeviceBlockSize = kDeviceRate * kBlockMs / 1000;
constexpr std::chrono::milliseconds kPollInterval{20};
constexpr std::chrono::seconds kLongestSilence{5};
constexpr std::chrono::seconds kLongestOpeningDelay{32};

}  // namespace

RecorderDevice::RecorderDevice(int samplesPerSec, int bitsPerSample, int channels, int deviceId)
    : samplesPerSec_(samplesPerSec),
      bitsPerSample_(bitsPerSample),
      channels_(channels),
      stop_(bitsPerSample != 8 && bitsPerSample != 16),
      deviceId_(deviceId) {}

RecorderDevice::~RecorderDevice() {
    {
        const std::lock_guard lock(mutex_);
        stop_ = true;
    }
    changed_.notify_all();
    if (thread_.joinable()) thread_.join();
}

IRecorderListener* RecorderDevice::setRecorderListener(IRecorderListener* listener) {
    const std::lock_guard lock(mutex_);
    return std::exchange(listener_, listener);
}

int RecorderDevice::resume(int) {
    std::unique_lock lock(mutex_);
    const auto isClosing = [&] { return state_ == Closing || suspendRequested_; };
    // The listener may begin anew from inside `suspended`.
    const bool isAgain = state_ == Closing && isOwnThread();
    if (isAgain) becomeIdle();
    if (stop_ || (isClosing() && isOwnThread())) return 0;
    if (!changed_.wait_for(lock, std::chrono::seconds(10), [&] { return !isClosing(); })) return 0;
    if (!deviceName_.empty()) {  // Devices are found by their ids only.
        failure_ = deviceName_ + ": devices are chosen by number";
        deviceId_ = -1;
        return 0;
    }
    if (state_ != Idle) return 0;
    if (!thread_.joinable()) {
        try {
            thread_ = std::thread([this] { run(); });
        } catch (const std::system_error& e) {
            failure_ = WaveInDevice::nameOf(deviceId_) + ": no thread for it [" + e.what() + "]";
            return 0;
        }
    }
    state_ = Opening;
    opened_ = false;
    if (isAgain) return open(lock);
    changed_.notify_all();
    changed_.wait(lock, [&] { return state_ != Opening; });
    return opened_;
}

void RecorderDevice::suspend() {
    std::unique_lock lock(mutex_);
    if (state_ == Idle) return;
    suspendRequested_ = true;
    changed_.notify_all();
    if (isOwnThread()) return;
    // By the time this thread wakes up, another one may have resumed.
    const unsigned int n = idleN_;
    changed_.wait(lock, [&] { return idleN_ != n; });
}

bool RecorderDevice::isActive() const {
    const std::lock_guard lock(mutex_);
    const bool isStarted = state_ == Capturing || (state_ == Opening && opened_);
    return isStarted && !suspendRequested_;
}

int RecorderDevice::getDeviceId() const {
    const std::lock_guard lock(mutex_);
    return deviceId_;
}

void RecorderDevice::setDeviceId(int id) {
    const std::lock_guard lock(mutex_);
    deviceId_ = id;
    deviceName_.clear();
}

void RecorderDevice::setDeviceName(const char* name) {
    if (!name) return;
    const std::lock_guard lock(mutex_);
    deviceName_.assign(name, strnlen(name, 31));
    deviceId_ = -1;
}

std::string RecorderDevice::getFailure() const {
    const std::lock_guard lock(mutex_);
    return failure_;
}

void RecorderDevice::becomeIdle() {
    state_ = Idle;
    suspendRequested_ = false;
    ++idleN_;
    changed_.notify_all();
}

/// Begins to capture, or becomes idle. With the lock, which it gives back meanwhile.
bool RecorderDevice::open(std::unique_lock<std::mutex>& lock) {
    const int id = deviceId_;
    IRecorderListener* const listener = listener_;
    lock.unlock();
    const char* const fault = prepareConversion();
    const bool isOpen = !fault && device_.open(id);
    lock.lock();
    opened_ = isOpen;
    lock.unlock();
    if (isOpen && listener) listener->resumed();
    lock.lock();
    failure_.clear();
    if (!isOpen) {
        char reason[128] = "";
        device_.getStatus(reason, sizeof reason);
        try {
            failure_ = WaveInDevice::nameOf(id) + ": ";
            failure_ += fault ? fault : reason + (" [" + WaveInDevice::listDevices() + "]");
        } catch (const std::bad_alloc&) {
            // No memory for the reason, so nobody learns it.
        }
        becomeIdle();
        return false;
    }
    state_ = Capturing;
    changed_.notify_all();
    return true;
}

void RecorderDevice::run() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [&] { return stop_ || state_ == Opening; });
        if (stop_) break;
        if (!open(lock)) continue;
        while (state_ == Capturing) {
            const int id = deviceId_;
            IRecorderListener* const listener = listener_;
            lock.unlock();
            capture(id, listener);
            device_.close();
            lock.lock();
            state_ = Closing;
            lock.unlock();
            if (listener) listener->suspended();
            lock.lock();
        }
        // If the listener has called `resume`, the state is what came of that, or what another
        // thread has begun since.
        if (state_ == Closing) becomeIdle();
    }
    becomeIdle();
}

/// Gets ready to turn the device's samples into the recorder's rate. Returns why that can't be
/// done, or null.
const char* RecorderDevice::prepareConversion() {
    if (samplesPerSec_ == kDeviceRate) return nullptr;
    try {
        recorded_ = new QEL::SampleStreamBuffer(kDeviceRate, 0);
        converted_ = QEL::SampleStreamTools::resample(recorded_.get(), samplesPerSec_);
        return nullptr;
    } catch (const QEL::IllegalArgumentException&) {
        return "can't record at this sampling rate [2000 to 128000]";
    } catch (...) {
        return "no memory to convert its sound";
    }
}

void RecorderDevice::watch(int id, int status, bool hasSound, IRecorderListener* listener) {
    const auto now = std::chrono::steady_clock::now();
    const bool isInterrupted = openingDelay_.count() > 0;
    if (hasSound) {
        soundTime_ = now;
        openingDelay_ = {};
        if (isInterrupted && listener) listener->continued();
        return;
    }
    if (!isInterrupted) {
        if (status >= 0 && now - soundTime_ < kLongestSilence) return;
        openingDelay_ = std::chrono::seconds(1);
        openingTime_ = now + openingDelay_;
        const std::string reason = status < 0 ? snd_strerror(status) : "it delivers no sound";
        if (listener) listener->interrupted((WaveInDevice::nameOf(id) + ": " + reason).c_str());
    } else if (now >= openingTime_) {  // Some devices never tell that they are gone.
        device_.open(id);
        openingDelay_ = std::min(2 * openingDelay_, kLongestOpeningDelay);
        openingTime_ = now + openingDelay_;
    }
    // An empty piece, since the listener may want to end.
    if (listener) listener->audioRecorded("", 0);
}

void RecorderDevice::capture(int id, IRecorderListener* listener) {
    const std::size_t blockSize = static_cast<std::size_t>(samplesPerSec_) * kBlockMs / 1000;
    std::vector<short> samples;
    std::vector<short> block;
    const auto handOver = [&] {
        if (listener && !block.empty()) {
            listener->audioRecorded(block.data(), static_cast<int>(2 * block.size()));
        }
        block.clear();
    };
    // This thread must go on when there is no memory for some of the sound.
    const auto loseSound = [&] {
        samples.clear();
        block.clear();
        if (listener) listener->lostSound();
    };
    soundTime_ = std::chrono::steady_clock::now();
    openingDelay_ = {};
    for (;;) {
        {
            std::unique_lock lock(mutex_);
            if (changed_.wait_for(lock, samples.empty() ? kPollInterval : kPollInterval * 0,
                                  [&] { return stop_ || suspendRequested_; })) {
                break;
            }
        }
        samples.clear();
        try {
            // Reads no more than the block lacks, unless the rate has yet to be converted.
            const int status =
                device_.read(samples, recorded_ ? kDeviceBlockSize : blockSize - block.size());
            if (status < 0) handOver();
            if (status == WaveInDevice::kLostSound && listener) listener->lostSound();
            watch(id, status, !samples.empty() || status == WaveInDevice::kLostSound, listener);
            convert(samples, block);
            if (block.size() >= blockSize) handOver();
        } catch (...) {
            loseSound();
        }
    }
    try {
        if (recorded_) {
            recorded_->deactivate();
            for (short tail[256]; const unsigned int n = converted_->read(tail, 256);) {
                block.insert(block.end(), tail, tail + n);
            }
        }
        handOver();
    } catch (...) {
        loseSound();
    }
    recorded_ = nullptr;
    converted_ = nullptr;
}

void RecorderDevice::convert(const std::vector<short>& samples, std::vector<short>& out) {
    if (!recorded_) {
        out.insert(out.end(), samples.begin(), samples.end());
        return;
    }
    if (!samples.empty()) {
        recorded_->writeResizing(samples.data(), static_cast<unsigned int>(samples.size()));
    }
    const unsigned int n = converted_->available();
    const std::size_t size = out.size();
    out.resize(size + n);
    out.resize(size + converted_->read(out.data() + size, n));
}

}  // namespace ORV

IRecorder* createRecorder(int samplesPerSec, int bitsPerSample, int channels, int deviceId) {
    return new ORV::RecorderDevice(samplesPerSec, bitsPerSample, channels, deviceId);
}
