#pragma once

namespace QEL {

/// Starts the engine. Called by one thread before any other use.
class RedovaVe {
public:
    /// Registers the classes that files may hold, sets the directory of the character tables below
    /// "$(QEL_HOME)" and sends the log where the environment says.
    static void init();
    /// Only registers the classes.
    static void initMinimal();

    static int getBuildNumber();
};

}  // namespace QEL
