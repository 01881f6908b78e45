#include "client/facade/ServerExchange.h"

#include <algorithm>
#include <cstring>

#include "client/link/FrameTag.h"
#include "client/runtime/OrvTools.h"

namespace ORV {

namespace {

/// The size of a frame's head, which has its tag and length.
constexpr std::size_t kHeadBytes = 5;
/// The size of the first compressed feature frame, which is the longest.
constexpr int kMaxRecordBytes = 48;
constexpr int kPlainFramesPerPiece = 25;
constexpr std::size_t kCompressedBytesPerPiece = 200;

}  // namespace

/// Chooses the format in which audio is sent. Samples can be converted to any format except plain
/// feature frames, feature frames only to each other.
void ServerExchange::chooseFormat(const Utterance& utterance) {
    format_ = session_->audio;
    rate_ = static_cast<int>(utterance.rate);
    if (utterance.samples) {
        if (format_ == ServerAudio::Frames) format_ = ServerAudio::CompressedFrames;
        const bool isSpeexUnable =
            format_ == ServerAudio::Speex &&
            SPEEXEncoderHeaderless::getStreamSize(rate_, 16, 1, session_->speexQuality, 0) == 0;
        if (frameTagOf(format_, rate_) == 0 || isSpeexUnable) format_ = ServerAudio::Msb;
    } else if (format_ != ServerAudio::Frames && format_ != ServerAudio::CompressedFrames) {
        format_ = utterance.getKind() == Utterance::Kind::Frames ? ServerAudio::Frames
                                                                 : ServerAudio::CompressedFrames;
    }
    tag_ = frameTagOf(format_, rate_);
}

void ServerExchange::start(const ServerSession& session, const UtteranceAudio& audio) {
    session_ = &session;
    audio_ = &audio;
    chooseFormat(audio.getUtterance());
    std::string start =
        static_cast<char>(tag_) + littleEndian(static_cast<std::uint32_t>(audio.startTime()));
    if (session.login.isComplete()) start += session.login.makeDigest(session.nonce);
    session.connection->send(makeFrame(FrameTag::UtteranceStart, start));

    beginFrame();
    if (!audio.samples) return;
    samples_.resize(static_cast<std::size_t>(std::max(rate_ / 4, 1)));
    if (format_ == ServerAudio::CompressedFrames || format_ == ServerAudio::PitchFrames) {
        prepareProducer();
    } else if (format_ == ServerAudio::Speex) {
        speexEncoder_.close();  // An utterance may have failed before its end.
        beginFrame();
        speexEncoder_.setListener(this);
        speexEncoder_.open(rate_, 16, 1, session.speexQuality, kSpeexComplexity);
    }
}

void ServerExchange::prepareProducer() {
    if (!producer_ || producerRate_ != rate_) {
        producer_ = std::make_unique<FeatureFrameProducer>(rate_, true, false);
        producerRate_ = rate_;
    }
    const FrontEndSettings& f = session_->frontEnd;
    producer_->setDither(f.noiseLevel);
    producer_->setShiftN(f.shift);
    producer_->setMelParameters(f.maxFrequency, f.lowerLimit, f.upperLimit);
    producer_->resetFrames(format_ == ServerAudio::PitchFrames, 2);
}

// Frames

void ServerExchange::beginFrame() { frame_.assign(1, static_cast<char>(tag_)).append(4, '\0'); }

/// Sends the frame that was collected.
void ServerExchange::finishFrame() {
    const std::string length = littleEndian(static_cast<std::uint32_t>(frame_.size() - kHeadBytes));
    frame_.replace(1, 4, length);
    if (session_->connection->isOpen()) session_->connection->send(frame_);
    beginFrame();
}

bool ServerExchange::sendNext() {
    if (audio_->samples) {
        if (!readSamples()) return false;
        addSamples();
        if (format_ == ServerAudio::Speex && frame_.size() == kHeadBytes) return true;
    } else {
        readFrames();
        if (frame_.size() == kHeadBytes) return false;
    }
    finishFrame();
    return true;
}

bool ServerExchange::readSamples() {
    samples_.resize(static_cast<std::size_t>(std::max(rate_ / 4, 1)));
    const unsigned int count =
        audio_->samples->read(samples_.data(), static_cast<unsigned>(samples_.size()));
    samples_.resize(count);
    return count > 0;
}

void ServerExchange::addSamples() {
    const int count = static_cast<int>(samples_.size());
    const auto addBytes = [&](auto code) {
        frame_.resize(kHeadBytes + samples_.size());
        std::transform(samples_.begin(), samples_.end(), frame_.begin() + kHeadBytes,
                       [&](short sample) { return static_cast<char>(code(sample)); });
    };
    switch (format_) {
        case ServerAudio::Msb: {
            frame_.resize(kHeadBytes + 2 * samples_.size());
            char* out = frame_.data() + kHeadBytes;
            for (const short sample : samples_) {
                const auto bits = static_cast<unsigned short>(sample);
                *out++ = static_cast<char>(bits >> 8);
                *out++ = static_cast<char>(bits & 0xFF);
            }
            break;
        }
        case ServerAudio::MuLaw:
            addBytes(OrvTools::linear2ulaw);
            break;
        case ServerAudio::ALaw:
            addBytes(OrvTools::linear2alaw);
            break;
        case ServerAudio::CompressedFrames:
        case ServerAudio::PitchFrames: {
            // The first record is 40 bytes longer than the others, which have 8 or with pitch 9.
            const int recordN = count / std::max(producer_->getShift(), 1) + 1;
            frame_.resize(kHeadBytes + static_cast<std::size_t>(kMaxRecordBytes + 9 * recordN));
            const int size =
                producer_->nextFrames(samples_.data(), count, frame_.data() + kHeadBytes);
            frame_.resize(kHeadBytes + static_cast<std::size_t>(size));
            break;
        }
        case ServerAudio::Speex:
            speexEncoder_.encode(reinterpret_cast<const char*>(samples_.data()), 2 * count);
            break;
        case ServerAudio::Frames:
            break;
    }
}

void ServerExchange::speexDataProvided(const char* data, int byteCount) {
    frame_.append(data, static_cast<std::size_t>(byteCount));
}

void ServerExchange::readFrames() {
    DsrStreamBufferEx& frames = *audio_->getUtterance().frames;
    if (format_ == ServerAudio::Frames) {
        float values[12];
        for (int i = 0; i < kPlainFramesPerPiece && frames.read(values); ++i) {
            for (const float value : values) {
                std::uint32_t bits;
                std::memcpy(&bits, &value, 4);
                for (int shift = 24; shift >= 0; shift -= 8) {
                    frame_ += static_cast<char>(bits >> shift & 0xFF);
                }
            }
        }
        return;
    }
    char record[kMaxRecordBytes];
    while (frame_.size() < kHeadBytes + kCompressedBytesPerPiece) {
        const int size = frames.read(record);
        if (size <= 0) return;
        frame_.append(record, static_cast<std::size_t>(size));
    }
}

void ServerExchange::end(End how) {
    if (format_ == ServerAudio::Speex && audio_->samples) {
        speexEncoder_.close();
        if (frame_.size() > kHeadBytes) finishFrame();
    }
    if (how == End::Cancelled) audio_->consume();
    if (!session_->connection->isOpen()) return;
    const int tag = how == End::Cancelled ? FrameTag::UtteranceCancel : FrameTag::UtteranceEnd;
    session_->connection->send(std::string(1, static_cast<char>(tag)));
}

}  // namespace ORV
