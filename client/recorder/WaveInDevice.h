#pragma once

#include <alsa/asoundlib.h>

#include <string>
#include <vector>

#include "client/recorder/Decimator.h"

namespace ORV {

/// An ALSA capture device at 48 kHz that delivers samples at 16 kHz.
class WaveInDevice {
public:
    WaveInDevice() = default;
    ~WaveInDevice() { close(); }
    WaveInDevice(const WaveInDevice&) = delete;
    WaveInDevice& operator=(const WaveInDevice&) = delete;

    /// An id outside 0 to 99 opens the default device.
    bool open(int deviceId);
    /// The name that ALSA has for the device of this id.
    static std::string nameOf(int deviceId);
    /// The ids and names of the sound cards, or what to do without any, for people.
    static std::string listDevices();
    void close();
    /// The latest answer of ALSA: below 0, an error. Writes its message if there is room.
    int getStatus(char* text, int size) const;
    static constexpr int kLostSound = 1;
    /// Appends what has been recorded, at most so many samples, without waiting. Returns 0, an
    /// error code below 0, or `kLostSound` when the calls were too far apart.
    int read(std::vector<short>& out, std::size_t maxCount);

private:
    /// Refuses a device whose rate is more than 1 % off: speech would have another speed.
    bool open(const char* name);
    bool succeeds(int status) { return (status_ = status) >= 0; }

    int status_ = -1;
    snd_pcm_t* pcm_ = nullptr;
    Decimator decimator_;
    std::vector<short> block_ = std::vector<short>(9600);
};

}  // namespace ORV
