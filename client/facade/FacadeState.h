#pragma once

#include "client/facade/ApiMutex.h"
#include "client/facade/HostEvents.h"
#include "client/facade/LoadedRecognizer.h"
#include "client/facade/MessageLog.h"
#include "client/facade/RecognitionSettings.h"
#include "client/facade/UtteranceQueue.h"
#include "client/runtime/Logger.h"

namespace ORV {

/// What the classes behind a facade share, so that they needn't know it or each other.
struct FacadeState {
    FacadeState(const void* owner, bool multiThread, const char* messageLog)
        : multiThread(multiThread), log(messageLog), events(owner, apiMutex, trace) {}

    /// Reports and refuses an operation that would wait for the thread that calls it.
    bool refuse(const char* operation) const;

    const bool multiThread;
    const MessageLog log;
    ApiMutex apiMutex;
    Logger trace;
    HostEvents events;
    HostSettings settings;
    UtteranceQueue queue;
    LoadedRecognizer engine;  ///< Guarded by the API mutex.
};

}  // namespace ORV
