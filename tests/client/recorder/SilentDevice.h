#pragma once

#include <cstdlib>
#include <string>

#include "base/TempDir.h"

/// While this object exists, the default capture device returns silence, or the samples of a raw
/// file.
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
    // Each object has its own directory, since ALSA doesn't read a file again that has the same
    // name and time.
    const QEL::TempDir directory_;
};
