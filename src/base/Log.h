#pragma once

#include "base/IWriter.h"

namespace QEL {

enum class LogCategory { Info = 2, Error = 3 };

/// The writer for a category of messages. Writes nothing until the log is redirected. Whoever holds
/// a writer keeps it, even if the log goes elsewhere later.
Ref<IWriter> getUpoLog(LogCategory category);
/// The same for messages of a class. Writes nothing when the category is switched off for that
/// class.
Ref<IWriter> getUpoLog(LogCategory category, const Class* cls);

/// Where the engine's messages go. Safe from any thread.
class Log : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/Log", RefObject)

public:
    static Ref<IWriter> getInfo() { return getUpoLog(LogCategory::Info); }
    static Ref<IWriter> getErr() { return getUpoLog(LogCategory::Error); }
    /// Sets where info messages go. Null switches them off.
    static void setInfo(IWriter* w);
    static void setErr(IWriter* w);
    /// Sets which categories the classes write whose registry names begin with `prefix`: those from
    /// `level` on. When several prefixes fit, the longest counts.
    static void setLogLevel(const String& prefix, int level);

    /// Sends the log where `QEL_LOG` says: to a file, or nowhere for "NONE". Unset means standard
    /// output. `QEL_ENCODING` names the encoding.
    static void redirectAccordingToEnvironmentSettings();
    static void redirectAccordingToFileSystemPath(const String& path);
};

}  // namespace QEL
