#pragma once

#include <dlfcn.h>
#include <netdb.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <string_view>

namespace QEL {

/// A name server for the host "slow.test". It doesn't answer until a test calls `answer`; then the
/// host is this machine. Include this header in only one file of a test program.
struct SlowNameServer {
    static inline std::mutex mutex;
    static inline std::condition_variable changed;
    static inline bool isSilent = true;
    static inline std::atomic<int> lookUpN{0};

    SlowNameServer() {
        lookUpN = 0;
        setSilent(true);
    }
    ~SlowNameServer() { answer(); }
    static void answer() { setSilent(false); }

private:
    static void setSilent(bool value) {
        const std::lock_guard lock(mutex);
        isSilent = value;
        changed.notify_all();
    }
};

}  // namespace QEL

/// This function replaces the system's.
extern "C" int getaddrinfo(const char* node, const char* service, const addrinfo* hints,
                           addrinfo** result) {
    using Slow = QEL::SlowNameServer;
    static const auto real =
        reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (node && std::string_view(node) == "slow.test") {
        if ((hints->ai_flags & AI_NUMERICHOST) != 0) return EAI_NONAME;
        ++Slow::lookUpN;
        std::unique_lock lock(Slow::mutex);
        Slow::changed.wait(lock, [] { return !Slow::isSilent; });
        node = "127.0.0.1";
    }
    return real(node, service, hints, result);
}
