#include "client/facade/AudioLogName.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <mutex>
#include <set>
#include <string_view>
#include <thread>

namespace ORV {

namespace {

constexpr int kSpareCharacters = 37;  ///< For underscores and the extension.

bool exists(const std::string& name) {
    struct stat status;
    return stat(name.c_str(), &status) == 0;
}

const char* extensionFor(int format, int samplesPerSec) {
    if (format == 1) return ".wav";
    if (format == 2) return ".spx";
    if (format != 0) return "";
    switch (samplesPerSec) {
        case 8000:
            return ".a08";
        case 11025:
            return ".a11";
        case 22050:
            return ".a22";
        case 32000:
            return ".a32";
        case 44100:
            return ".a44";
        case 48000:
            return ".a48";
        default:
            return ".adc";
    }
}

/// A pattern with its placeholders filled in.
struct FilledPattern {
    std::string text;
    bool hasPlaceholder = false;
    bool hasTime = false;

    FilledPattern(std::string_view pattern, std::time_t now, int recordingCount, int segmentCount) {
        std::tm t;
        localtime_r(&now, &t);
        const auto add = [this](const char* format, auto... values) {
            char buffer[64];
            std::snprintf(buffer, sizeof buffer, format, values...);
            text += buffer;
            hasPlaceholder = true;
        };
        while (!pattern.empty()) {
            const std::size_t begin = std::min(pattern.find('%'), pattern.size());
            text += pattern.substr(0, begin);
            const std::size_t end = pattern.find('%', begin + 1);
            if (end == pattern.npos) return;
            const std::string_view name = pattern.substr(begin + 1, end - begin - 1);
            if (name.empty()) {
                text += '%';
            } else if (name == "ymd") {
                add("%04d%02d%02d", t.tm_year + 1900, t.tm_mon + 1, t.tm_mday);
            } else if (name == "hms") {
                add("%02d%02d%02d", t.tm_hour, t.tm_min, t.tm_sec);
                hasTime = true;
            } else if (name == "rcnt") {
                add("%05d", recordingCount);
            } else if (name == "scnt") {
                add("%05d", segmentCount);
            }
            pattern.remove_prefix(end + 1);
        }
    }
};

struct NameRegistry {
    std::mutex mutex;
    std::multiset<std::string> names;
};

/// The names of the whole process that were given out and whose files may not exist yet.
NameRegistry& claimedNames() {
    static NameRegistry& registry = *new NameRegistry;  // Facades may outlive static objects.
    return registry;
}

}  // namespace

std::size_t AudioLogName::extensionOf(const std::string& name) {
    const std::size_t separator = name.find_last_of("/\\");
    const std::size_t dot = name.rfind('.');
    const bool isDirectory = separator != name.npos && dot < separator;
    return dot == name.npos || isDirectory ? name.size() : dot;
}

std::string AudioLogName::datNameOf(const std::string& name, const char* ending) {
    return name.substr(0, extensionOf(name)) + ending;
}

AudioLogName::AudioLogName(const AudioLogTarget& target, int samplesPerSec, const Counts& counts,
                           bool hasDat)
    : hasDat_(hasDat) {
    const std::string& path = target.path;
    const std::string directory = path.ends_with('/') || path.ends_with('\\') ? path : path + '/';
    const bool hasDatEnding = target.fileName.size() > 4 && target.fileName.ends_with(".dat");
    const std::string extension = hasDatEnding ? "" : extensionFor(target.format, samplesPerSec);
    const int maxUnderscores = kSpareCharacters - static_cast<int>(extension.size());

    NameRegistry& registry = claimedNames();
    for (;;) {
        const std::time_t now = std::time(nullptr);
        const FilledPattern filled(target.fileName, now, counts.recordings, counts.segments);
        name_ = directory + filled.text + extension;
        std::unique_lock lock(registry.mutex);
        isOverwritten_ = isTaken(name_);
        if (isOverwritten_ && filled.hasPlaceholder) {
            const std::size_t end = name_.size() - (hasDatEnding ? 4 : extension.size());
            for (int i = 0; i < maxUnderscores && isOverwritten_; ++i) {
                name_.insert(end, 1, '_');
                isOverwritten_ = isTaken(name_);
            }
            if (isOverwritten_ && filled.hasTime) {
                lock.unlock();
                while (std::time(nullptr) == now) {
                    std::this_thread::sleep_for(std::chrono::milliseconds(100));
                }
                continue;
            }
        }
        claimed_ = namesOf(name_);
        registry.names.insert(claimed_.begin(), claimed_.end());
        return;
    }
}

AudioLogName::~AudioLogName() {
    NameRegistry& registry = claimedNames();
    const std::lock_guard lock(registry.mutex);
    for (const std::string& name : claimed_) registry.names.erase(registry.names.find(name));
}

std::vector<std::string> AudioLogName::namesOf(const std::string& name) const {
    std::vector<std::string> names{name};
    // The results of an older recording may have outlived its sound.
    if (hasDat_) names.push_back(datNameOf(name));
    return names;
}

bool AudioLogName::isTaken(const std::string& name) const {
    const std::vector<std::string> names = namesOf(name);
    return std::any_of(names.begin(), names.end(), [](const std::string& n) {
        return claimedNames().names.count(n) > 0 || exists(n);
    });
}

}  // namespace ORV
