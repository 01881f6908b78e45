#pragma once

namespace QEL {

/// Starts the engine. One thread must call this before anything else is used.
class RedovaVe {
public:
    /// Registers the classes that files may contain, sets the directory of the character tables
    /// (below "$(QEL_HOME)") and the target of the log, which the environment tells.
    static void init();
    /// Only registers the classes.
    static void initMinimal();

    static int getBuildNumber();
};

}  // namespace QEL
