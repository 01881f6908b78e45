#include "client/facade/HostEvents.h"

#include <algorithm>
#include <utility>

namespace ORV {

namespace {

constexpr int kMaxNewsN = 100;
constexpr std::size_t kMaxNewsBytes = 1 << 20;

std::size_t sizeOf(const HostEvent& event) { return event.body ? event.body->size() : 0; }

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
    noted_.push_back({std::move(event), true});
    // Of the others, the latest ones stay.
    int count = 0;
    std::size_t bytes = 0;
    for (auto n = noted_.end(); n != noted_.begin();) {
        if (!(--n)->isNews) continue;
        bytes += sizeOf(n->event);
        if (++count > 1 && (count > kMaxNewsN || bytes > kMaxNewsBytes)) n = noted_.erase(n);
    }
}

void HostEvents::endNews() {
    const std::lock_guard lock(notedMutex_);
    takesNews_ = false;
    std::erase_if(noted_, [](const Noted& n) { return n.isNews; });
}

void HostEvents::deliver() {
    if (CallMark::inCallback(owner_)) return;  // The delivery around this call goes on.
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
    }  // Then look again: somebody may have noted one in the meantime.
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
    {
        const std::lock_guard lock(notedMutex_);
        count = noted_.size();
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
        } catch (...) {  // It has heard the event. The utterance goes on.
            log_.report("ERROR: the callback has thrown [", MessageLog::currentMessage(), "]");
        }
    }
    trace_.logging("callBack_ [END]");
}

}  // namespace ORV
