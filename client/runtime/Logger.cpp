#include "client/runtime/Logger.h"

#include <pthread.h>
#include <sys/time.h>

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <ctime>
#include <string>

namespace ORV {

namespace {

constexpr int kMaxNames = 40;
constexpr std::size_t kMaxMessage = 2094;

/// The thread that has written the latest line of the process; 0 before the first line.
std::atomic<std::uintptr_t> lastThread{0};

std::tm localTime(std::time_t time) {
    std::tm t{};
    localtime_r(&time, &t);
    return t;
}

}  // namespace

void Logger::close() {
    if (file_) std::fclose(file_);
    file_ = nullptr;
}

void Logger::loggingStop() {
    const MutexLock lock(mutex_);
    close();
}

void Logger::loggingStart(const char* directory, const char* prefix) {
    const MutexLock lock(mutex_);
    close();
    std::string path = directory ? directory : "";
    if (path.empty()) return;
    if (path.back() != '/' && path.back() != '\\') path += '/';
    path += prefix ? prefix : "Log";

    const MutexLock namesLock(_loggingMutex());
    const std::tm t = localTime(std::time(nullptr));
    for (int k = 0; k < kMaxNames && !file_; ++k) {
        char time[64];
        std::snprintf(time, sizeof time, "_%04d%02d%02d_%02d%02d%02d.log", t.tm_year + 1900,
                      t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec + k);
        file_ = std::fopen((path + time).c_str(), "wbxe");
    }
}

bool Logger::isOn() {
    const MutexLock lock(mutex_);
    return file_ != nullptr;
}

void Logger::logging(const char* format, ...) {
    const MutexLock lock(mutex_);
    if (!file_) return;
    const auto thread = reinterpret_cast<std::uintptr_t>(reinterpret_cast<void*>(pthread_self()));
    const std::uintptr_t last = lastThread.exchange(thread);
    if (last != 0 && last != thread) std::fputs("\r\n", file_);

    char message[kMaxMessage + 1];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    timeval now{};
    gettimeofday(&now, nullptr);
    const std::tm t = localTime(now.tv_sec);
    std::fprintf(file_, "%04d/%02d/%02d %02d:%02d:%02d.%03d [0x%08X] %s\r\n", t.tm_year + 1900,
                 t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec,
                 static_cast<int>(now.tv_usec / 1000), static_cast<std::uint32_t>(thread), message);
    std::fflush(file_);
}

}  // namespace ORV
