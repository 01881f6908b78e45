#pragma once

#include <optional>

#include "client/facade/FacadeState.h"
#include "client/facade/ServerExchange.h"
#include "client/facade/ServerLink.h"
#include "client/facade/UtterancePreparation.h"

namespace ORV {

/// Has a server recognise utterances, and tells the host what it heard. Of the thread that
/// recognises.
class ServerRecognition {
public:
    ServerRecognition(FacadeState& state, ServerLink& link, UtterancePreparation& preparation)
        : state_(state), link_(link), preparation_(preparation) {}

    /// Handles the current utterance of the queue.
    void process();

private:
    struct Job;

    QEL::String exchange(Job& job);
    enum class Results { Sure, All };
    std::optional<QEL::String> findResult(const Job& job, Results which) const;
    QEL::String waitForResult(Job& job, bool isCancelled);
    QEL::String makeText(const Job& job, const ServerConnection::Result& result) const;

    FacadeState& state_;
    ServerLink& link_;
    UtterancePreparation& preparation_;
    ServerExchange exchange_;
};

}  // namespace ORV
