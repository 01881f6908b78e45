#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace ORV {

struct FileInfo {
    std::string name;
    std::int64_t modificationTime = 0;  ///< Seconds since 1970.
    std::int64_t size = 0;
    bool keep = false;
};

/// Deletes old audio logs below a directory.
class OrvFileTools {
public:
    virtual ~OrvFileTools() = default;

    bool setPathName(const char* path);
    /// Endings of names, separated by '|', in any case, with or without their dot.
    bool setFileExtentions(const char* list);
    /// Deletes all files but the latest. Without a size (0), keeps those of today and the `days`
    /// days before. With one, keeps as many whole days as fit into so many MiB, of the latest
    /// `days` days, today included (0: of any). 0 for both keeps none. Returns how many were
    /// deleted, -1 without a path or extensions, -2 for negative numbers.
    int deleteFiles(int days, int sizeMB);

private:
    std::vector<FileInfo> listFiles() const;
    bool hasExtension(const std::string& name) const;

    std::string path_;
    std::vector<std::string> extensions_;
};

}  // namespace ORV
