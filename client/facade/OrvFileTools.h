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
    /// Keeps the latest files: those of today and the `days` days before, or with a size those of
    /// the latest `days` days (0: any) that together have no more than so many MiB, in whole days.
    /// 0 for both keeps none. Returns how many were deleted, -1 without a path or extensions, -2
    /// for negative numbers.
    int deleteFiles(int days, int sizeMB);

private:
    std::vector<FileInfo> listFiles() const;
    bool hasExtension(const std::string& name) const;

    std::string path_;
    std::vector<std::string> extensions_;
};

}  // namespace ORV
