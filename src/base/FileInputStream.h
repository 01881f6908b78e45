#pragma once

#include <memory>

#include "base/File.h"
#include "base/IInputStream.h"
#include "base/Ref.h"

namespace QEL {

/// The bytes of a file, unpacked when its name ends in ".gz". After `close` there are none left.
class FileInputStream : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/FileInputStream", IInputStream)

public:
    explicit FileInputStream(const String& path);
    static Ref<FileInputStream> construct(const String& path);

    using IInputStream::read;
    /// Throws when the file cannot be read or is damaged.
    int read(char* buffer, int n) override;
    /// The size of the file on disk minus the bytes that were read. For a ".gz" file, that doesn't
    /// tell how much is left.
    int available() const override;
    bool isActive() const override { return false; }
    void close() override;

private:
    int readFile(char* buffer, int n);

    mutable long long fileLength_ = -1;  // -1 until somebody asks.
    long long position_ = 0;
    File file_;
    String path_;
    bool readsAhead_;
    bool hasFailed_ = false;
    // Bytes that were read ahead for callers that take one at a time.
    std::unique_ptr<char[]> buffer_;
    int bufferBegin_ = 0;
    int bufferEnd_ = 0;
};

}  // namespace QEL
