#include "base/Log.h"

#include <mutex>

#include "base/Array.h"
#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/FileOutputStream.h"
#include "base/OutputStreamWriter.h"
#include "base/ResourceLocator.h"

namespace QEL {

namespace {

struct ClassNamePrefix2LogLevel {
    String prefix;
    int level;
};

/// Never destroyed, since threads may still write while the process ends.
struct LogTable {
    std::mutex mutex;
    Ref<IWriter> writers[5];
    Array<ClassNamePrefix2LogLevel> levels;

    LogTable() {
        for (Ref<IWriter>& writer : writers) writer = NullWriter::getSingleton();
    }

    static LogTable& get() {
        static LogTable& table = *new LogTable;
        return table;
    }
};

void setWriter(LogCategory category, IWriter* w) {
    Ref<IWriter> writer(w ? w : static_cast<IWriter*>(NullWriter::getSingleton().get()));
    LogTable& table = LogTable::get();
    const std::lock_guard lock(table.mutex);
    std::swap(table.writers[static_cast<int>(category)], writer);
}

/// The file of the log. When its disk is full, lines are lost, but the engine goes on.
class LogFileStream : public IOutputStream {
public:
    explicit LogFileStream(const String& path)
        : file_(FileOutputStream::construct(path, FileOutputStream::TRUNCATE)) {}

    using IOutputStream::write;
    void write(const char* bytes, unsigned int n) override {
        attempt([&] { file_->write(bytes, n); });
    }
    void flush() override {
        attempt([&] { file_->flush(); });
    }
    void close() override {
        attempt([&] { file_->close(); });
    }
    String toString() const override { return file_->toString(); }

private:
    template <class F>
    void attempt(F f) {
        const std::lock_guard lock(mutex_);
        try {
            f();
        } catch (const IOException&) {
            // There is no other place to report this to.
        }
    }

    std::mutex mutex_;  // Needed since several threads log, and compressing keeps a state.
    Ref<FileOutputStream> file_;
};

Ref<IWriter> standardOutput(const Ref<CharSet>& charSet) {
    return AutoFlushingWriter::construct(StdOutWriter::construct(charSet.get()).get());
}

/// Sends both categories to standard output for an empty target, nowhere for "NONE", else to a
/// file. Errors then also go to standard output.
void redirect(const String& target, const Ref<CharSet>& charSet) {
    if (target == "NONE") {
        Log::setInfo(nullptr);
        Log::setErr(nullptr);
        return;
    }
    const Ref<IWriter> console = standardOutput(charSet);
    if (target.utf8()[0] == 0) {
        Log::setInfo(console.get());
        Log::setErr(console.get());
        return;
    }
    const Ref<IOutputStream> stream(new LogFileStream(target));
    const Ref<IWriter> file = AutoFlushingWriter::construct(
        OutputStreamWriter::construct(stream.get(), charSet.get()).get());
    Log::setInfo(file.get());
    Log::setErr(DuplicatingWriter::construct(file.get(), console.get()).get());
}

}  // namespace

Ref<IWriter> getUpoLog(LogCategory category) {
    LogTable& table = LogTable::get();
    const std::lock_guard lock(table.mutex);
    return table.writers[static_cast<int>(category)];
}

Ref<IWriter> getUpoLog(LogCategory category, const Class* cls) {
    if (!cls) return getUpoLog(category);
    LogTable& table = LogTable::get();
    const std::lock_guard lock(table.mutex);
    const ClassNamePrefix2LogLevel* chosen = nullptr;
    if (!table.levels.empty()) {
        const String name(cls->name);
        for (const ClassNamePrefix2LogLevel& entry : table.levels) {
            if (!name.startsWith(entry.prefix)) continue;
            if (!chosen || entry.prefix.length() > chosen->prefix.length()) chosen = &entry;
        }
    }
    if (chosen && static_cast<int>(category) < chosen->level) return NullWriter::getSingleton();
    return table.writers[static_cast<int>(category)];
}

void Log::setInfo(IWriter* w) { setWriter(LogCategory::Info, w); }

void Log::setErr(IWriter* w) { setWriter(LogCategory::Error, w); }

void Log::setLogLevel(const String& prefix, int level) {
    LogTable& table = LogTable::get();
    const std::lock_guard lock(table.mutex);
    for (ClassNamePrefix2LogLevel& entry : table.levels) {
        if (entry.prefix == prefix) {
            entry.level = level;
            return;
        }
    }
    table.levels.pushBack({prefix, level});
}

void Log::redirectAccordingToEnvironmentSettings() {
    // Until the end of this function, errors go to standard output.
    Ref<CharSet> charSet = CharSetProvider::getUtf8CharSet();
    redirect(String(), charSet);
    const String encoding = ResourceLocator::resolvePath("$(QEL_ENCODING)", true);
    if (!encoding.isNull()) charSet = CharSetProvider::charSetForName(encoding);
    redirect(ResourceLocator::resolvePath("$(QEL_LOG)", true), charSet);
}

void Log::redirectAccordingToFileSystemPath(const String& path) {
    redirect(path, CharSetProvider::getUtf8CharSet());
}

void detail::logAssertion(const char* file, int line) {
    *Log::getErr() << "Assertion failed " << file << ":" << line << "\n";
}

void detail::assertionFailed(const char* expression) {
    const Ref<IWriter> err = Log::getErr();
    *err << "Assertion failed: (" << expression << ")==false\n";
    err->flush();
    throw Exception((std::string("assertion failed: ") + expression).c_str());
}

}  // namespace QEL
