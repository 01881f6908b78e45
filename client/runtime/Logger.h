#pragma once

#include <cstdio>

#include "client/runtime/Mutex.h"

namespace ORV {

/// A trace of what the client does: lines with their time and thread, in a new file for each start.
/// Writes nothing while it is off, as it is in the beginning.
class Logger {
public:
    Logger() = default;
    Logger(const Logger&) = delete;
    Logger& operator=(const Logger&) = delete;
    virtual ~Logger() { close(); }

    /// Names the file after the prefix and the time. Never writes into a file that exists.
    virtual void loggingStart(const char* directory, const char* prefix);
    virtual void loggingStop();
    /// Whether there is a file to write to.
    bool isOn();
    /// Each line is in the file when this returns. Long ones are cut.
    virtual void logging(const char* format, ...) __attribute__((format(printf, 2, 3)));

private:
    void close();

    Mutex mutex_;
    std::FILE* file_ = nullptr;
};

/// Serialises the choice of file names.
inline Mutex& _loggingMutex() {
    static Mutex& mutex = *new Mutex;
    return mutex;
}

}  // namespace ORV
