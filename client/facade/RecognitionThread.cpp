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

void RecognitionThread::run() {
    const CallMark mark(state_.events.getOwner(), CallMark::Recognition);
    state_.events.raise({ORV_THREAD_STARTED});
    using Work = UtteranceQueue::Work;
    for (Work work; (work = state_.queue.waitForWork()) != Work::None;) {
        try {
            state_.events.deliver();
            if (work == Work::News) continue;
            if (work == Work::Leisure) {
                preparation_.prepareAhead();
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
