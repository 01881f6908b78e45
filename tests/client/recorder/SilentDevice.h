#pragma once

#include <cstdlib>
#include <string>

#include "base/TempDir.h"

/// While it lives, the default capture device is one that always has silence, or plays a raw file.
class SilentDevice {
public:
    explicit SilentDevice(const std::string& file = "") {
        const std::string config =
            file.empty() ? "pcm.!default { type null }\n"
                         : "pcm.!default { type file slave { pcm { type null } } file /dev/null "
                           "format raw infile \"" +
                               file + "\" }\n";
        setenv("ALSA_CONFIG_PATH", directory_.write("asound.conf", config).c_str(), 1);
    }
    ~SilentDevice() { unsetenv("ALSA_CONFIG_PATH"); }
    SilentDevice(const SilentDevice&) = delete;
    SilentDevice& operator=(const SilentDevice&) = delete;

private:
    // ALSA reads a file of the same name and time only once, so each device has its own.
    const QEL::TempDir directory_;
};
