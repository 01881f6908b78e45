#pragma once

#include <string>
#include <vector>

namespace ORV {

/// Where a host wants its logs of sound.
struct AudioLogTarget {
    std::string path;
    /// With "%ymd%", "%hms%", "%rcnt%" and "%scnt%" for date, time and the counts of recordings and
    /// utterances, and "%%" for '%'.
    std::string fileName;
    int format = 0;

    bool isComplete() const { return !path.empty() && !fileName.empty(); }
};

/// A name for a new log. Its file is made at once, empty, or another host that uses the same
/// directory could get the same name. If it is still empty in the end, it goes again.
class AudioLogName {
public:
    struct Counts {
        int recordings = 0;
        int segments = 0;
    };

    /// Waits for the next second when all names of this one are taken. With `hasDat`, the text file
    /// of that name has to be new as well.
    AudioLogName(const AudioLogTarget& target, int samplesPerSec, const Counts& counts,
                 bool hasDat);
    ~AudioLogName() { release(); }
    AudioLogName(const AudioLogName&) = delete;
    AudioLogName& operator=(const AudioLogName&) = delete;

    const std::string& get() const { return name_; }
    /// Whether the log takes the place of an older file, since the host gave a fixed name.
    bool isOverwritten() const { return isOverwritten_; }
    /// Keeps the claimed files, even empty ones.
    void keep() { claimed_.clear(); }

    /// Where the extension of a name begins; the end of a name without one.
    static std::size_t extensionOf(const std::string& name);
    /// The name of the text file beside a log.
    static std::string datNameOf(const std::string& name, const char* ending = ".dat");

private:
    bool claim();
    void release();

    const bool hasDat_;
    std::string name_;
    bool isOverwritten_ = false;
    std::vector<std::string> claimed_;
};

}  // namespace ORV
