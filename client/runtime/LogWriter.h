#pragma once

#include <cstdio>

#include "base/CharSet.h"
#include "base/IWriter.h"
#include "base/os/linux/Mutex.h"

namespace ORV {

/// The message log that the host names.
class LogWriter : public QEL::IWriter {
public:
    /// Null or "": no output; "-" or "-stdout", "--" or "-stderr": the standard streams; else a
    /// file, which is created anew. Without output all calls do nothing.
    LogWriter(QEL::CharSet* charset, const char* name);
    ~LogWriter() override;
    static QEL::Ref<LogWriter> construct(QEL::CharSet* charset, const char* name);

    /// Writes the bytes as they are; "(null)" for null.
    void write(const char* text) override;
    void write(wchar_t c) override;
    void flush() override;
    /// Leaves the standard streams open.
    void close() override;
    /// False without a name, and for a file that can't be written.
    bool isOpen() const { return out_ != nullptr; }

    /// Users hold it around each message, so that messages of several threads don't mix. The
    /// writer itself never takes it.
    QEL::Mutex mutex;

private:
    QEL::Ref<QEL::CharSet> charset_;
    std::FILE* out_ = nullptr;
};

}  // namespace ORV
