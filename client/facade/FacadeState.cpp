#include "client/facade/FacadeState.h"

#include "client/facade/HostText.h"

namespace ORV {

bool FacadeState::refuse(const char* operation) const {
    if (hasLostThreads()) {
        log.report("ERROR: can't ", operation,
                   " [started in another process: call orvInitialize after fork and daemon]");
        return true;
    }
    const char* thread = nullptr;
    switch (events.getRole()) {
        case CallMark::None:
            return false;
        case CallMark::Recognition:
            thread = "recognition";
            break;
        case CallMark::Recorder:
            thread = "recorder";
            break;
        case CallMark::Network:
            thread = "network";
            break;
    }
    log.report("ERROR: can't ", operation, " [can't call this method on ", thread, " thread]");
    return true;
}

void FacadeState::finishUtterance(const Utterance& utterance,
                                  const std::optional<HostEvent>& result) {
    try {  // The host hears of the end before the result.
        utterance.consume();
    } catch (...) {
        log.report("WARNING: can't end decoding [", MessageLog::currentMessage(), "]");
    }
    queue.finishCurrent();
    isTellingResult_ = true;
    try {
        if (result) events.raise(*result);
    } catch (...) {
        log.reportFailure();
    }
    isTellingResult_ = false;
    queue.setLogger(nullptr);
    const std::lock_guard api(apiMutex);
    voices.forgetUtterance();
}

HostEvent FacadeState::resultEvent(const QEL::String& text) {
    return {text.startsWith("A") ? ORV_RESULT_ACCEPTED : ORV_RESULT_REJECTED,
            toHost(text.substring(2))};
}

}  // namespace ORV
