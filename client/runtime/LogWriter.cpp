#include "client/runtime/LogWriter.h"

#include <fcntl.h>

#include <string_view>

#include "base/UtfPackage.h"

namespace ORV {

LogWriter::LogWriter(QEL::CharSet* charset, const char* name) : charset_(charset) {
    const std::string_view n = name ? name : "";
    if (n.empty()) return;
    if (n == "-" || n == "-stdout") {
        out_ = stdout;
    } else if (n == "--" || n == "-stderr") {
        out_ = stderr;
    } else {
        out_ = std::fopen(name, "we");
        // Two facades may share a file.
        if (out_) fcntl(fileno(out_), F_SETFL, O_APPEND);
    }
}

LogWriter::~LogWriter() { LogWriter::close(); }

QEL::Ref<LogWriter> LogWriter::construct(QEL::CharSet* charset, const char* name) {
    return new LogWriter(charset, name);
}

void LogWriter::write(const char* text) {
    if (out_) std::fputs(text ? text : "(null)", out_);
}

void LogWriter::write(wchar_t c) {
    if (!out_) return;
    char bytes[4];
    const int length = QEL::UtfPackage::unicode2utf(bytes, static_cast<unsigned short>(c));
    std::fwrite(bytes, 1, static_cast<std::size_t>(length), out_);
}

void LogWriter::flush() {
    if (out_) std::fflush(out_);
}

void LogWriter::close() {
    if (!out_ || out_ == stdout || out_ == stderr) return;
    std::fclose(out_);
    out_ = nullptr;
}

}  // namespace ORV
