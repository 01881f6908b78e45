#pragma once

#include "client/Mutex.h"

namespace ORV {

/// The client's trace log. Those who hold a pointer to one skip their lines when it is null.
class Logger {
public:
    Logger() = default;
    Logger(const Logger&) = delete;
    Logger& operator=(const Logger&) = delete;
    virtual ~Logger() = default;

    virtual void loggingStart(const char* directory, const char* prefix) {}
    virtual void loggingStop() {}
    virtual void logging(const char* format, ...) __attribute__((format(printf, 2, 3))) {}
};

/// Keeps loggers from choosing the same file name. Never destroyed, since threads may still log
/// when the process ends.
inline Mutex& _loggingMutex() {
    static Mutex& mutex = *new Mutex;
    return mutex;
}

}  // namespace ORV
