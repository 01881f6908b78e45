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
    /// `leave` is called for events that this thread must not deliver, and has the recognition
    /// thread do it.
    HostEvents(const void* owner, ApiMutex& apiMutex, const MessageLog& log, Logger& trace,
               std::function<void()> leave)
        : owner_(owner), apiMutex_(apiMutex), log_(log), trace_(trace), leave_(std::move(leave)) {}

    /// What the calling thread is doing for the facade.
    CallMark::Role getRole() const { return CallMark::roleOf(owner_); }
    /// Whether this is the recognition thread itself. In a callback on another thread, `getRole`
    /// says `Recognition`, but this is false.
    bool isOnRecognitionThread() const { return CallMark::hasRole(owner_, CallMark::Recognition); }
    /// The facade, as the marks of its threads name it.
    const void* getOwner() const { return owner_; }

    /// Returns whether this is the first callback.
    bool setCallback(OrvResultEvent callback, void* user, OrvResultEvent* previousCallback,
                     void** previousUser);

    /// Leaves the event for the next `deliver`. May be called under any lock.
    void note(HostEvent event);
    /// Like `note`, for what a server sends as often as it likes. Of the results so far only the
    /// latest one waits, and of notifications the latest megabyte. The log tells how many
    /// notifications were dropped.
    void noteNews(HostEvent event);
    /// Forgets the events of `noteNews` that wait, and refuses further ones.
    void endNews();
    /// Calls the host with the events that wait. Call it without locks, after `note`. While the
    /// host is busy on another thread, that thread delivers them. What the network thread has noted
    /// is left to the recognition thread: a host that connects anew would end the thread that tells
    /// it of the loss. So are news that come meanwhile, or a quick server would never let the
    /// caller go.
    void deliver();
    /// Calls the host with this event, and returns when the host has seen it. The caller may hold
    /// the API mutex, but no other lock.
    void raise(const HostEvent& event);

private:
    struct Noted {
        HostEvent event;
        bool isNews;
    };
    enum class Kind { Any, NoNews };

    std::optional<HostEvent> pop();
    bool hasNoted(Kind kind);
    /// Calls the host with the events that wait now. The caller holds `callbackMutex_`.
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
    std::size_t noticeBytes_ = 0;  ///< The size of all notifications in `noted_`.
    int droppedN_ = 0;             ///< Dropped notifications that the log doesn't tell of yet.
    bool takesNews_ = true;
};

}  // namespace ORV
