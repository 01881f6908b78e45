#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

/// While it lives, the default capture device is one that always has silence.
class SilentDevice {
public:
    SilentDevice() {
        std::ofstream(config_) << "pcm.!default { type null }\n";
        setenv("ALSA_CONFIG_PATH", config_.c_str(), 1);
    }
    ~SilentDevice() {
        unsetenv("ALSA_CONFIG_PATH");
        std::filesystem::remove(config_);
    }
    SilentDevice(const SilentDevice&) = delete;
    SilentDevice& operator=(const SilentDevice&) = delete;

private:
    const std::string config_ =
        std::filesystem::temp_directory_path() / ("vevezuroz" + std::to_string(getpid()) + ".conf");
};
