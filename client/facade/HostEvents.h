#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "client/facade/ApiMutex.h"
#include "client/facade/MessageLog.h"
#include "client/runtime/Logger.h"
#include "client/vevezuroz.h"

namespace ORV {

struct HostEvent {
    int state;
    std::optional<std::string> body{};
};

/// Says what a thread is doing for a facade. Lives as long as the call that it marks.
class CallMark {
public:
    enum Role { None, Recognition, Recorder, Network };

    CallMark(const void* owner, Role role, bool inCallback = false)
        : owner_(owner), role_(role), inCallback_(inCallback), previous_(top_) {
        top_ = this;
    }
    ~CallMark() { top_ = previous_; }
    CallMark(const CallMark&) = delete;
    CallMark& operator=(const CallMark&) = delete;

    /// What the calling thread does. Inside a callback on a thread without a mark: `Recognition`.
    static Role roleOf(const void* owner);
    static bool hasRole(const void* owner, Role role);
    static bool inCallback(const void* owner);

private:
    const void* owner_;
    Role role_;
    bool inCallback_;
    CallMark* previous_;
    static thread_local CallMark* top_;
};

/// Calls the host, one event at a time and in their order, and without any lock of the facade that
/// the host might need.
class HostEvents {
public:
    /// `leave` has another thread deliver what the network thread noted.
    HostEvents(const void* owner, ApiMutex& apiMutex, const MessageLog& log, Logger& trace,
               std::function<void()> leave)
        : owner_(owner), apiMutex_(apiMutex), log_(log), trace_(trace), leave_(std::move(leave)) {}

    /// What the calling thread is doing for the facade.
    CallMark::Role getRole() const { return CallMark::roleOf(owner_); }
    /// Not inside a callback on another thread, though `getRole` says so there.
    bool isOnRecognitionThread() const { return CallMark::hasRole(owner_, CallMark::Recognition); }
    /// The facade, as the marks of its threads name it.
    const void* getOwner() const { return owner_; }

    /// Returns whether this is the first callback.
    bool setCallback(OrvResultEvent callback, void* user, OrvResultEvent* previousCallback,
                     void** previousUser);

    /// Leaves the event for the next `deliver`. May be called under any lock.
    void note(HostEvent event);
    /// The same for what a server sends as often as it likes. Of the results so far only the latest
    /// one waits, and of notifications the latest megabyte. The log tells how many others there
    /// were.
    void noteNews(HostEvent event);
    /// Forgets such news, and all that is still to come.
    void endNews();
    /// To be called without locks, after `note`. A host that is busy on another thread gets the
    /// events there, and so does the recognition thread what the network has brought: a host that
    /// connects anew would end the thread that tells it of the loss. News that come meanwhile are
    /// left to that thread as well, or a quick server would never let the caller go.
    void deliver();
    /// Returns when the host has seen the event. Needs the caller to hold no lock but the API
    /// mutex.
    void raise(const HostEvent& event);

private:
    struct Noted {
        HostEvent event;
        bool isNews;
    };
    enum class Kind { Any, NoNews };

    std::optional<HostEvent> pop();
    bool hasNoted(Kind kind);
    /// Calls the host with what waits now. With the callback's mutex.
    void runNoted();
    void run(const HostEvent& event);

    const void* owner_;
    ApiMutex& apiMutex_;
    const MessageLog& log_;
    Logger& trace_;
    const std::function<void()> leave_;
    std::recursive_mutex callbackMutex_;
    OrvResultEvent callback_ = nullptr;
    void* user_ = nullptr;
    std::mutex notedMutex_;  ///< Guards what follows.
    std::deque<Noted> noted_;
    std::size_t noticeBytes_ = 0;  ///< Of the notifications among them.
    int droppedN_ = 0;             ///< Notifications that the log doesn't tell of yet.
    bool takesNews_ = true;
};

}  // namespace ORV
