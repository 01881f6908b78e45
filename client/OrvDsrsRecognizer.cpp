#include "client/OrvDsrsRecognizer.h"

#include "base/CharSetProvider.h"
#include "base/Log.h"
#include "client/facade/Version.h"
#include "parser/RobustGraphParser.h"
#include "recognition/RedovaVe.h"

using namespace QEL;

namespace {

/// Throws when the process already uses another directory of character tables.
void startEngine(const char* characterTables) {
    static std::mutex startUp;
    const std::lock_guard lock(startUp);
    static const bool isEngineStarted = (RedovaVe::init(), true);
    (void)isEngineStarted;
    Log::setInfo(nullptr);
    Log::setErr(nullptr);
    if (characterTables && *characterTables) CharSetProvider::setDirectory(characterTables);
}

}  // namespace

OrvDsrsRecognizer::OrvDsrsRecognizer(bool multiThread, const char* characterTables,
                                     const char* messageLog)
    : ORV::Thread(nullptr),
      multiThread_(multiThread),
      // Opening the log empties its file, so what can be refused comes first.
      log_((startEngine(characterTables), messageLog)),
      events_(this, apiMutex_, trace_) {
    parser_ = ParserFactory::construct();
    report("INFO: tnwrapper version ", ORV::kVersion, " ", ORV::kInternalVersion);
}

OrvDsrsRecognizer::~OrvDsrsRecognizer() {
    const auto traced = [this](const char* step, auto action) {
        trace_.logging("OrvDsrsRecognizer::~OrvDsrsRecognizer()%s [START]", step);
        action();
        trace_.logging("OrvDsrsRecognizer::~OrvDsrsRecognizer()%s [END]", step);
    };
    traced("", [&] {
        halting_ = true;
        if (recording_ != Off) traced(" -> pause()", [&] { pause(true, true); });
        if (feeding_) traced(" -> feedDataPause()", [&] { feedDataPause(true, true); });
        if (recognizing_ != 0) {
            traced(" -> waiting for recognizer idle", [&] { waitUntilIdle(true); });
        }
        const bool hasThread = isRunning();
        {
            const std::lock_guard lock(mutex_);
            stop_ = true;
        }
        changed_.notify_all();
        if (hasThread) traced(" -> join()", [&] { ORV::Thread::join(); });
        events_.setCallback(nullptr, nullptr, nullptr, nullptr);
        replaceRecorder(nullptr);
        releaseUnusedRecorders();  // Their threads need all members.
    });
}

bool OrvDsrsRecognizer::release() {
    if (refuse("release tnwrapper")) return false;
    delete this;
    return true;
}

bool OrvDsrsRecognizer::setResultEvent(OrvResultEvent callback, void* user,
                                       OrvResultEvent* previousCallback, void** previousUser) {
    if (events_.setCallback(callback, user, previousCallback, previousUser)) startThread();
    return true;
}

bool OrvDsrsRecognizer::startThread() {
    if (!multiThread_) return true;
    ORV::Thread::start();
    const std::lock_guard lock(mutex_);
    threadStarted_ = isRunning();
    return threadStarted_;
}

bool OrvDsrsRecognizer::hasWork() const { return current_ && (!recognise_ || loaded_); }

void OrvDsrsRecognizer::run() {
    const ORV::CallMark mark(this, ORV::CallMark::Recognition);
    events_.raise({ORV_THREAD_STARTED});
    for (;;) {
        {
            std::unique_lock lock(mutex_);
            if (!hasWork()) {
                recognizing_ = 0;
                changed_.notify_all();
            }
            changed_.wait(lock, [&] { return stop_ || hasWork(); });
            if (stop_) break;
            recognizing_ = 1;
        }
        try {
            process();
        } catch (...) {
            reportFailure();
        }
    }
    events_.raise({ORV_THREAD_ENDED});
}

void OrvDsrsRecognizer::waitUntilIdle(bool cancel) {
    while (recognizing_ != 0) {
        const ORV::ApiMutex::GivenBack givenBack(apiMutex_);
        std::unique_lock lock(mutex_);
        if (cancel && recognizing_ != 0) cancel_ = true;
        changed_.wait(lock, [&] { return recognizing_ == 0; });
    }
}

OrvDsrsRecognizer::Refusal OrvDsrsRecognizer::refusal() const {
    switch (ORV::CallMark::roleOf(this)) {
        case ORV::CallMark::Recognition:
            return Refusal::Recognition;
        case ORV::CallMark::Recorder:
            return Refusal::Recorder;
        case ORV::CallMark::Network:
            return Refusal::Network;
        case ORV::CallMark::None:
            break;
    }
    return Refusal::None;
}

bool OrvDsrsRecognizer::refuse(const char* operation) const {
    static constexpr const char* kThreads[] = {"", "recognition", "recorder", "network"};
    const Refusal r = refusal();
    if (r == Refusal::None) return false;
    report("ERROR: can't ", operation, " [can't call this method on ",
           kThreads[static_cast<int>(r)], " thread]");
    return true;
}

bool OrvDsrsRecognizer::refuseUse(const char* what) const {
    report("ERROR: can't use ", what);
    return false;
}

void OrvDsrsRecognizer::setRecording(RecordingState state) {
    {
        const std::lock_guard lock(mutex_);
        recording_ = state;
    }
    changed_.notify_all();
}
