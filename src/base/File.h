#pragma once

#include <cstdio>

#include "base/String.h"

struct gzFile_s;

namespace QEL {

/// A file of the system. Files with names like "*.gz" are compressed, all others plain.
class File {
public:
    File() = default;
    File(const String& name, const String& mode) { open(name, mode); }
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    virtual ~File() { close(); }

    /// The mode is that of `fopen`, and of `gzopen` for compressed files.
    void open(const String& name, const String& mode);

    // These return what the function of the system or of zlib returns. With a closed file, they
    // read and write nothing.
    int read(void* buffer, int n);
    int write(const void* bytes, int n);
    int seek(long offset, int whence);
    int flush();
    /// Returns 0 when all went well, and when no file was open.
    int close();

    long tell() const;
    bool eof() const;
    /// Whether reading failed, or a compressed file broke off.
    bool readFailed() const;

    virtual String toString() const;

private:
    std::FILE* plain_ = nullptr;  // At most one of the two is open.
    gzFile_s* compressed_ = nullptr;
    String name_;
    String mode_;
};

}  // namespace QEL
