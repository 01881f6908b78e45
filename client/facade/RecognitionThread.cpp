#include "client/facade/RecognitionThread.h"

namespace ORV {

bool RecognitionThread::start() {
    if (!state_.multiThread) return true;
    if (state_.hasLostThreads()) return !state_.refuse("recognize");
    Thread::start();
    const bool isStarted = isRunning();
    state_.queue.setThreadStarted(isStarted);
    return isStarted;
}

void RecognitionThread::end() {
    state_.queue.endThread();
    Thread::join();
}

/// What is said while nobody knows yet whether there is a server waits for that. If there is none,
/// a loaded recognizer hears it: a host may go on asking for hours.
bool RecognitionThread::isForServer() const {
    if (state_.queue.lacksTarget()) return true;  // There was none, which the host is told.
    if (!state_.queue.isLinked()) return false;
    return !state_.queue.isLoaded() || state_.queue.hasServerAccepted();
}

void RecognitionThread::run() {
    const CallMark mark(state_.events.getOwner(), CallMark::Recognition);
    state_.events.raise({ORV_THREAD_STARTED});
    using Work = UtteranceQueue::Work;
    for (Work work; (work = state_.queue.waitForWork()) != Work::None;) {
        try {
            state_.events.deliver();
            if (work == Work::News) continue;
            // In the callback the host may have left the server. Then the utterance waits.
            if (work == Work::Utterance && !state_.queue.hasUtterance()) continue;
            if (work == Work::Leisure) {
                preparation_.prepareAhead();
            } else if (isForServer()) {
                server_.process();
            } else {
                recognition_.process();
            }
        } catch (...) {
            state_.log.reportFailure();
        }
    }
    state_.events.raise({ORV_THREAD_ENDED});
}

}  // namespace ORV
