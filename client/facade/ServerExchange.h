#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/facade/ServerLink.h"
#include "client/facade/Utterance.h"
#include "client/features/FeatureFrameProducer.h"
#include "client/speex/SPEEXEncoderHeaderless.h"

namespace ORV {

/// Sends utterances to a server in the format that the host chose, or the nearest one that suits
/// their audio. Used by the thread that recognises only.
///
///     exchange.start(session, audio);
///     while (exchange.sendNext()) {}
///     exchange.end(ServerExchange::End::Complete);
class ServerExchange : private SPEEXEncoderHeaderlessListener {
public:
    /// Both arguments must live until `end`.
    void start(const ServerSession& session, const UtteranceAudio& audio);
    /// Waits for the next piece of the utterance. False when there is none.
    bool sendNext();

    enum class End { Complete, Cancelled };
    void end(End how);

private:
    static constexpr int kSpeexComplexity = 1;

    void speexDataProvided(const char* data, int byteCount) override;
    void chooseFormat(const Utterance& utterance);
    void prepareProducer();
    void beginFrame();
    void finishFrame();
    bool readSamples();
    void addSamples();
    void readFrames();

    const ServerSession* session_ = nullptr;
    const UtteranceAudio* audio_ = nullptr;
    ServerAudio format_ = ServerAudio::Speex;
    int tag_ = 0;
    int rate_ = 0;
    std::string frame_;  ///< The frame being filled: tag, length and the payload so far.
    std::vector<short> samples_;

    std::unique_ptr<FeatureFrameProducer> producer_;
    int producerRate_ = 0;
    SPEEXEncoderHeaderless speexEncoder_;
};

}  // namespace ORV
