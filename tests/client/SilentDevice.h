#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

/// While it lives, the default capture device is one that always has silence, or plays a raw file.
class SilentDevice {
public:
    explicit SilentDevice(const std::string& file = "") {
        std::ofstream(config_) << (file.empty() ? "pcm.!default { type null }\n"
                                                : "pcm.!default { type file slave { pcm { type "
                                                  "null } } file /dev/null format raw infile \"" +
                                                      file + "\" }\n");
        setenv("ALSA_CONFIG_PATH", config_.c_str(), 1);
    }
    ~SilentDevice() {
        unsetenv("ALSA_CONFIG_PATH");
        std::filesystem::remove(config_);
    }
    SilentDevice(const SilentDevice&) = delete;
    SilentDevice& operator=(const SilentDevice&) = delete;

private:
    /// ALSA reads a file of the same name and time only once.
    static inline int count_ = 0;
    const std::string config_ =
        std::filesystem::temp_directory_path() /
        ("vevezuroz" + std::to_string(getpid()) + "-" + std::to_string(++count_) + ".conf");
};
