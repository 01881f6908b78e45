#include "base/Log.h"

#include <mutex>

#include "base/Array.h"
#include "base/Exception.h"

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
