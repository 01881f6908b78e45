#pragma once

#include "base/IWriter.h"

namespace QEL {

enum class LogCategory { Info = 2, Error = 3 };

/// The writer of a category. Nothing is written until the log is redirected. Whoever holds a writer
/// keeps writing to it, also after the log went elsewhere.
Ref<IWriter> getUpoLog(LogCategory category);
/// The same, or the null writer when the category is silenced for the class.
Ref<IWriter> getUpoLog(LogCategory category, const Class* cls);

/// Where the engine's messages go. Safe from any thread.
class Log : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/Log", RefObject)

public:
    static Ref<IWriter> getInfo() { return getUpoLog(LogCategory::Info); }
    static Ref<IWriter> getErr() { return getUpoLog(LogCategory::Error); }
    /// Null silences the category.
    static void setInfo(IWriter* w);
    static void setErr(IWriter* w);
    /// Classes whose registry name begins with the prefix write only categories from the level on;
    /// the longest prefix decides.
    static void setLogLevel(const String& prefix, int level);

    /// Follows `QEL_LOG` (a file, "NONE", or standard output when unset) and `QEL_ENCODING`.
    static void redirectAccordingToEnvironmentSettings();
    static void redirectAccordingToFileSystemPath(const String& path);
};

}  // namespace QEL
