#include "client/facade/OrvFileTools.h"

#include <dirent.h>
#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <memory>
#include <set>
#include <utility>

namespace ORV {

namespace {

/// When a day begins that lies so many days after that of `time`. Days differ in length where
/// clocks are changed.
std::int64_t midnight(std::int64_t time, int days) {
    const auto t = static_cast<std::time_t>(time);
    std::tm day;
    localtime_r(&t, &day);
    day.tm_sec = day.tm_min = day.tm_hour = 0;
    day.tm_mday += days;
    day.tm_isdst = -1;
    return std::mktime(&day);
}

}  // namespace

bool OrvFileTools::setPathName(const char* path) {
    if (!path || !*path) return false;
    path_ = path;
    return true;
}

bool OrvFileTools::setFileExtentions(const char* list) {
    if (!list || !*list) return false;
    extensions_.clear();
    const std::string text = list;
    for (std::size_t begin = 0; begin <= text.size();) {
        const std::size_t end = std::min(text.find('|', begin), text.size());
        std::string extension = text.substr(begin, end - begin);
        if (extension.empty() || extension[0] != '.') extension.insert(0, ".");
        extensions_.push_back(std::move(extension));
        begin = end + 1;
    }
    return true;
}

int OrvFileTools::deleteFiles(int days, int sizeMB) {
    if (path_.empty() || extensions_.empty()) return -1;
    if (days < 0 || sizeMB < 0) return -2;
    std::vector<FileInfo> files = listFiles();
    const std::int64_t now = std::time(nullptr);
    if (sizeMB > 0) {
        const auto isOlder = [](const FileInfo& a, const FileInfo& b) {
            return a.modificationTime < b.modificationTime;
        };
        std::sort(files.begin(), files.end(), isOlder);
        const std::int64_t limit = std::int64_t{sizeMB} * 1048576;
        std::int64_t total = 0;
        auto file = files.rbegin();
        for (; file != files.rend(); ++file) {
            if (days > 0 && file->modificationTime < midnight(now, 1 - days)) break;
            total += file->size;
            if (total > limit) break;
            file->keep = true;
        }
        if (file != files.rend()) {
            // The day of the first file that goes is deleted whole.
            const std::int64_t end = midnight(file->modificationTime, 1);
            for (FileInfo& other : files) other.keep = other.keep && other.modificationTime >= end;
        }
    } else if (days > 0) {
        const std::int64_t limit = midnight(now, -days);
        for (FileInfo& file : files) file.keep = file.modificationTime >= limit;
    }
    return static_cast<int>(std::count_if(files.begin(), files.end(), [](const FileInfo& file) {
        return !file.keep && std::remove(file.name.c_str()) == 0;
    }));
}

/// Follows links, but enters each directory once, since a link may lead back to where it stands.
std::vector<FileInfo> OrvFileTools::listFiles() const {
    std::vector<FileInfo> files;
    std::vector<std::string> directories{path_};
    std::set<std::pair<dev_t, ino_t>> entered;
    while (!directories.empty()) {
        const std::string directory = std::move(directories.back());
        directories.pop_back();
        struct stat status;
        if (stat(directory.c_str(), &status) != 0 ||
            !entered.emplace(status.st_dev, status.st_ino).second) {
            continue;
        }
        const std::unique_ptr<DIR, int (*)(DIR*)> listing(opendir(directory.c_str()), closedir);
        if (!listing) continue;
        while (const dirent* entry = readdir(listing.get())) {
            if (entry->d_name[0] == '.') continue;
            std::string name = directory + '/' + entry->d_name;
            if (stat(name.c_str(), &status) != 0) continue;
            if (S_ISDIR(status.st_mode)) {
                directories.push_back(std::move(name));
            } else if (S_ISREG(status.st_mode) && hasExtension(name)) {
                files.push_back({std::move(name), status.st_mtime, status.st_size});
            }
        }
    }
    return files;
}

bool OrvFileTools::hasExtension(const std::string& name) const {
    return std::any_of(extensions_.begin(), extensions_.end(), [&](const std::string& extension) {
        return name.size() >= extension.size() &&
               strcasecmp(name.c_str() + name.size() - extension.size(), extension.c_str()) == 0;
    });
}

}  // namespace ORV
