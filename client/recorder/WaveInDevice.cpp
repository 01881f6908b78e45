#include "client/recorder/WaveInDevice.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <string>

// ALSA's header declares `snd_lib_error_set_local` for C++, but the library has it for C.
extern "C" snd_local_error_handler_t setAlsaErrorHandler(snd_local_error_handler_t handler) __asm__(
    "snd_lib_error_set_local");

namespace ORV {

namespace {

constexpr unsigned int kRate = 48000;

/// While it lives, ALSA writes nothing of this thread to stderr, which is the host's.
class Silence {
public:
    Silence() : former_(setAlsaErrorHandler(drop)) {}
    ~Silence() { setAlsaErrorHandler(former_); }
    Silence(const Silence&) = delete;
    Silence& operator=(const Silence&) = delete;

private:
    static void drop(const char*, int, const char*, int, const char*, va_list) {}

    snd_local_error_handler_t former_;
};

}  // namespace

bool WaveInDevice::open(int deviceId) {
    const Silence silence;
    close();
    decimator_ = {};
    const std::string name = nameOf(deviceId);
    if (open(name.c_str())) return true;
    // ALSA can convert what the card records.
    const char* converter = name.starts_with("hw:") ? "plug" : "plug:";
    return status_ == -EINVAL && open((converter + name).c_str());
}

std::string WaveInDevice::nameOf(int deviceId) {
    return deviceId < 0 || deviceId > 99 ? "default" : "hw:" + std::to_string(deviceId);
}

std::string WaveInDevice::listDevices() {
    std::string list;
    for (int card = -1; snd_card_next(&card) == 0 && card >= 0;) {
        char* name = nullptr;
        if (snd_card_get_name(card, &name) != 0) continue;
        list += (list.empty() ? "" : ", ") + std::to_string(card) + ": " + name;
        std::free(name);
    }
    return !list.empty()
               ? "sound cards: " + list + "; `arecord -l` lists those that can record"
               : "no sound card: see `arecord -l`, and whether this user is in the group audio";
}

bool WaveInDevice::open(const char* name) {
    if (!succeeds(snd_pcm_open(&pcm_, name, SND_PCM_STREAM_CAPTURE, 0))) {
        pcm_ = nullptr;
        return false;
    }
    snd_pcm_hw_params_t* params = nullptr;
    unsigned int rate = kRate;
    bool isSet =
        succeeds(snd_pcm_hw_params_malloc(&params)) &&
        succeeds(snd_pcm_hw_params_any(pcm_, params)) &&
        succeeds(snd_pcm_hw_params_set_access(pcm_, params, SND_PCM_ACCESS_RW_INTERLEAVED)) &&
        succeeds(snd_pcm_hw_params_set_format(pcm_, params, SND_PCM_FORMAT_S16_LE)) &&
        succeeds(snd_pcm_hw_params_set_rate_near(pcm_, params, &rate, nullptr)) &&
        succeeds(snd_pcm_hw_params_set_channels(pcm_, params, 1));
    if (isSet) {
        // Devices in software would take a buffer of hours.
        snd_pcm_uframes_t most = 10 * kRate;
        snd_pcm_hw_params_set_buffer_size_max(pcm_, params, &most);
        isSet = succeeds(snd_pcm_hw_params(pcm_, params));
    }
    if (params) snd_pcm_hw_params_free(params);
    const int deviation = std::abs(static_cast<int>(rate) - static_cast<int>(kRate));
    if (isSet && deviation > static_cast<int>(kRate) / 100) status_ = -EINVAL;
    if (status_ >= 0 && succeeds(snd_pcm_prepare(pcm_)) && succeeds(snd_pcm_nonblock(pcm_, 1))) {
        return true;
    }
    close();
    return false;
}

int WaveInDevice::getStatus(char* text, int size) const {
    if (text && size > 0)
        std::snprintf(text, static_cast<std::size_t>(size), "%s", snd_strerror(status_));
    return status_;
}

void WaveInDevice::close() {
    if (pcm_) snd_pcm_close(pcm_);
    pcm_ = nullptr;
}

int WaveInDevice::read(std::vector<short>& out, std::size_t maxCount) {
    if (!pcm_) return -EBADF;
    const std::size_t frameCount = std::min(Decimator::kFactor * maxCount, block_.size());
    const snd_pcm_sframes_t n = snd_pcm_readi(pcm_, block_.data(), frameCount);
    if (n == -EPIPE || n == -ESTRPIPE) {
        const int status = snd_pcm_prepare(pcm_);
        return status < 0 ? status : kLostSound;
    }
    if (n == -EAGAIN) return 0;
    if (n < 0) return static_cast<int>(n);
    decimator_.add(block_.data(), static_cast<std::size_t>(n), out);
    return 0;
}

}  // namespace ORV
