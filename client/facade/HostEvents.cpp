#include "client/facade/HostEvents.h"

#include <algorithm>
#include <utility>

namespace ORV {

namespace {

constexpr std::size_t kMaxNoticeBytes = 1 << 20;

/// How many bytes of memory a notification takes, also an empty one. 0 for other events.
std::size_t noticeBytes(const HostEvent& event) {
    return event.state == ORV_NOTIFICATION ? sizeof event + event.body->size() : 0;
}

}  // namespace

thread_local CallMark* CallMark::top_ = nullptr;

CallMark::Role CallMark::roleOf(const void* owner) {
    bool inCallback = false;
    for (const CallMark* m = top_; m; m = m->previous_) {
        if (m->owner_ != owner) continue;
        if (m->role_ != None) return m->role_;
        inCallback |= m->inCallback_;
    }
    return inCallback ? Recognition : None;
}

bool CallMark::hasRole(const void* owner, Role role) {
    for (const CallMark* m = top_; m; m = m->previous_) {
        if (m->owner_ == owner && m->role_ == role) return true;
    }
    return false;
}

bool CallMark::inCallback(const void* owner) {
    for (const CallMark* m = top_; m; m = m->previous_) {
        if (m->owner_ == owner && m->inCallback_) return true;
    }
    return false;
}

bool HostEvents::setCallback(OrvResultEvent callback, void* user, OrvResultEvent* previousCallback,
                             void** previousUser) {
    bool isFirst;
    {
        const ApiMutex::GivenBack givenBack(apiMutex_);
        const std::lock_guard lock(callbackMutex_);
        isFirst = !callback_ && callback;
        if (previousCallback) *previousCallback = callback_;
        if (previousUser) *previousUser = user_;
        callback_ = callback;
        user_ = user;
    }
    deliver();
    return isFirst;
}

void HostEvents::note(HostEvent event) {
    const std::lock_guard lock(notedMutex_);
    noted_.push_back({std::move(event), false});
}

void HostEvents::noteNews(HostEvent event) {
    const std::lock_guard lock(notedMutex_);
    if (!takesNews_) return;
    if (event.state == ORV_RESULT_UPDATED) {
        std::erase_if(
            noted_, [](const Noted& n) { return n.isNews && n.event.state == ORV_RESULT_UPDATED; });
    }
    noticeBytes_ += noticeBytes(event);
    noted_.push_back({std::move(event), true});
    while (noticeBytes_ > kMaxNoticeBytes) {
        const auto oldest = std::find_if(noted_.begin(), noted_.end(),
                                         [](const Noted& n) { return noticeBytes(n.event) > 0; });
        if (oldest + 1 == noted_.end()) return;
        noticeBytes_ -= noticeBytes(oldest->event);
        noted_.erase(oldest);
        ++droppedN_;
    }
}

void HostEvents::endNews() {
    const std::lock_guard lock(notedMutex_);
    takesNews_ = false;
    noticeBytes_ = 0;
    std::erase_if(noted_, [](const Noted& n) { return n.isNews; });
}

void HostEvents::deliver() {
    // The call that has brought us into this callback goes on delivering.
    if (CallMark::inCallback(owner_)) return;
    const CallMark::Role role = getRole();
    if (role == CallMark::Network) return leave_();
    Kind kind = Kind::Any;
    while (hasNoted(kind) && callbackMutex_.try_lock()) {
        {
            const std::lock_guard lock(callbackMutex_, std::adopt_lock);
            runNoted();
        }
        kind = Kind::NoNews;
        if (role == CallMark::Recorder) break;  // A server may have been lost in the meantime.
    }  // Looks again, since another thread may have noted an event in the meantime.
    if (kind == Kind::NoNews && hasNoted(Kind::Any)) leave_();
}

void HostEvents::raise(const HostEvent& event) {
    {
        const ApiMutex::GivenBack givenBack(apiMutex_);
        const std::lock_guard lock(callbackMutex_);
        runNoted();
        run(event);
    }
    deliver();
}

std::optional<HostEvent> HostEvents::pop() {
    const std::lock_guard lock(notedMutex_);
    if (noted_.empty()) return std::nullopt;
    noticeBytes_ -= noticeBytes(noted_.front().event);
    HostEvent event = std::move(noted_.front().event);
    noted_.pop_front();
    return event;
}

bool HostEvents::hasNoted(Kind kind) {
    const std::lock_guard lock(notedMutex_);
    return std::any_of(noted_.begin(), noted_.end(),
                       [&](const Noted& n) { return kind == Kind::Any || !n.isNews; });
}

void HostEvents::runNoted() {
    std::size_t count = 0;
    int droppedN = 0;
    {
        const std::lock_guard lock(notedMutex_);
        count = noted_.size();
        droppedN = std::exchange(droppedN_, 0);
    }
    if (droppedN > 0) {
        log_.report("ERROR: dropped ", droppedN,
                    " notifications of the server [callback too slow]");
    }
    for (; count > 0; --count) {
        const auto event = pop();
        if (!event) return;
        run(*event);
    }
}

void HostEvents::run(const HostEvent& event) {
    if (!callback_) return;
    if (event.body) {
        trace_.logging("callBack_ [START] state[%d] body[%s]", event.state, event.body->c_str());
    } else {
        trace_.logging("callBack_ [START] state[%d]", event.state);
    }
    {
        const CallMark mark(owner_, CallMark::None, true);
        OrvResult result{event.state, event.body ? event.body->c_str() : nullptr};
        try {
            callback_(&result, user_);
        } catch (...) {  // The host has heard the event, so the utterance goes on.
            log_.report("ERROR: the callback has thrown [", MessageLog::currentMessage(), "]");
        }
    }
    trace_.logging("callBack_ [END]");
}

}  // namespace ORV
