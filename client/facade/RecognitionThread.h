#pragma once

#include <functional>
#include <utility>

#include "client/facade/FacadeState.h"
#include "client/facade/LocalRecognition.h"
#include "client/facade/ServerRecognition.h"
#include "client/runtime/Thread.h"

namespace ORV {

/// Recognises the utterances of the queue, one after the other, and tells the host what servers
/// have sent. A facade with a single thread never starts it.
class RecognitionThread : private Thread {
public:
    /// `prepareAhead` is called between utterances, to save the next one time.
    RecognitionThread(FacadeState& state, LocalRecognition& recognition, ServerRecognition& server,
                      std::function<void()> prepareAhead)
        : Thread(nullptr),
          state_(state),
          recognition_(recognition),
          server_(server),
          prepareAhead_(std::move(prepareAhead)) {}

    /// False when there is no thread to recognise what will be heard.
    bool start();
    bool isRunning() const { return Thread::isRunning(); }
    /// Returns when the thread has ended.
    void end();

private:
    void run() override;

    FacadeState& state_;
    LocalRecognition& recognition_;
    ServerRecognition& server_;
    const std::function<void()> prepareAhead_;
};

}  // namespace ORV
