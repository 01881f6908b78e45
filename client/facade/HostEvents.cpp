#include "client/facade/HostEvents.h"

#include <utility>

namespace ORV {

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
    noted_.push_back(std::move(event));
}

void HostEvents::deliver() {
    if (CallMark::inCallback(owner_)) return;  // The delivery around this call goes on.
    if (getRole() == CallMark::Network) return leave_();
    while (hasNoted() && callbackMutex_.try_lock()) {
        const std::lock_guard lock(callbackMutex_, std::adopt_lock);
        while (const auto event = pop()) run(*event);
    }  // Then look again: somebody may have noted one in the meantime.
}

void HostEvents::raise(const HostEvent& event) {
    {
        const ApiMutex::GivenBack givenBack(apiMutex_);
        const std::lock_guard lock(callbackMutex_);
        while (const auto earlier = pop()) run(*earlier);
        run(event);
    }
    deliver();
}

std::optional<HostEvent> HostEvents::pop() {
    const std::lock_guard lock(notedMutex_);
    if (noted_.empty()) return std::nullopt;
    HostEvent event = std::move(noted_.front());
    noted_.pop_front();
    return event;
}

bool HostEvents::hasNoted() {
    const std::lock_guard lock(notedMutex_);
    return !noted_.empty();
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
        } catch (...) {  // It has heard the event. The utterance goes on.
            log_.report("ERROR: the callback has thrown [", MessageLog::currentMessage(), "]");
        }
    }
    trace_.logging("callBack_ [END]");
}

}  // namespace ORV
