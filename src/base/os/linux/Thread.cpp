#include "base/os/linux/Thread.h"

#include <time.h>

#include <string>
#include <system_error>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

namespace {

std::string report(const Exception& e) {
    const auto text = [](const char* s) { return std::string(s ? s : ""); };
    return "Thread::run caused exception of type " + text(e.getName()) + ":\n  " +
           text(e.message()) + "\n  file " + text(e.getFile()) + "\n  line " +
           std::to_string(e.getLine()) + "\n";
}

/// Writes to the error log. Throws nothing: at the top of a thread, an exception would end the
/// process.
void writeToErrorLog(const std::string& text) noexcept {
    try {
        getUpoLog(LogCategory::Error)->write(text.c_str());
    } catch (...) {
        // There is no other place left to report to.
    }
}

}  // namespace

Thread::~Thread() { waitUntilFinished(); }

void Thread::start() {
    if (running_) return;
    waitUntilFinished();
    try {
        thread_ = std::thread(threadEntryFct, this);
    } catch (const std::system_error&) {
        QEL_THROW(Exception, "Couldn't create thread.");
    }
    started_.wait();
}

void Thread::waitUntilFinished() {
    if (thread_.joinable()) thread_.join();
}

void Thread::threadEntryFct(Thread* thread) {
    thread->running_ = true;
    thread->started_.signal();
    try {
        thread->run();
    } catch (const Exception& e) {
        writeToErrorLog(report(e));
    } catch (...) {
        writeToErrorLog("Thread::run caused unknown exception\n");
    }
    thread->running_ = false;
}

int Thread::sleep(int milliseconds) {
    const long long ns = milliseconds * 1000000LL;
    timespec time{};
    time.tv_sec = static_cast<time_t>(ns / 1000000000);
    time.tv_nsec = static_cast<long>(ns % 1000000000);
    return ::nanosleep(&time, nullptr);
}

}  // namespace QEL
