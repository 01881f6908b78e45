#pragma once

#include "base/File.h"
#include "base/IOutputStream.h"
#include "base/Ref.h"

namespace QEL {

/// Writes a file, packed when its name ends in ".gz". A full disk may show only in `close`, so
/// whoever needs the file calls that and does not leave it to the destructor.
class FileOutputStream : public IOutputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/FileOutputStream", IOutputStream)

public:
    enum FileCreationMode { APPEND = 0, TRUNCATE = 1 };

    /// Creates the missing directories above the file.
    FileOutputStream(const String& path, FileCreationMode mode);
    static Ref<FileOutputStream> construct(const String& path, FileCreationMode mode);

    using IOutputStream::write;
    // These three throw when bytes could not be stored, as does writing after `close`.
    void write(const char* bytes, unsigned int n) override;
    void flush() override;
    void close() override;

    int seekp(unsigned int position);
    long tellp() const { return file_.tell(); }

    String toString() const override;

private:
    [[noreturn]] void throwWriteError() const;

    File file_;
    String path_;
};

}  // namespace QEL
