// How sound comes in and becomes utterances.

#include <algorithm>
#include <string_view>

#include "client/OrvDsrsRecognizer.h"
#include "client/segmenter/SampleData.h"
#include "client/segmenter/SegmenterG1.h"
#include "client/segmenter/SegmenterG2.h"
#include "client/segmenter/SegmenterG3.h"
#include "client/segmenter/SegmenterQEL.h"
#include "client/speex/SPEEXDecoder.h"
#include "client/speex/SPEEXDecoderHeaderless.h"

using namespace QEL;

namespace {

constexpr int kMaxPiece = 32768;
constexpr int kPlainFrameBytes = 48;

void addToSegmenter(ISegmenter& segmenter, const char* data, int byteCount) {
    for (int i = 0; i < byteCount; i += kMaxPiece) {
        segmenter.addData(data + i, std::min(kMaxPiece, byteCount - i));
    }
}

bool sameName(const std::string& a, const char* b) { return strcasecmp(a.c_str(), b) == 0; }

ISegmenter* createSegmenter(int samplesPerSec, const std::string& type) {
    if (sameName(type, "G1")) return new ORV::SegmenterG1(samplesPerSec, 1, nullptr);
    if (sameName(type, "G3")) return new ORV::SegmenterG3(samplesPerSec, 1, nullptr, nullptr);
    return new ORV::SegmenterG2(samplesPerSec, 1, nullptr);
}

}  // namespace

void OrvDsrsRecognizer::chooseRate() {
    if (samplesPerSec_ == 0) samplesPerSec_ = recognizerRate_ > 0 ? recognizerRate_ : 16000;
}

std::shared_ptr<IRecorder> OrvDsrsRecognizer::recorder() const {
    const std::lock_guard lock(devicesMutex_);
    return recorder_;
}

std::shared_ptr<ISegmenter> OrvDsrsRecognizer::segmenter() const {
    const std::lock_guard lock(devicesMutex_);
    return segmenter_;
}

std::shared_ptr<IRecorder> OrvDsrsRecognizer::allocateRecorder() {
    chooseRate();
    std::shared_ptr<IRecorder> device = recorder();
    if (device && (device->getSamplesPerSec() == samplesPerSec_ || recording_ != Off)) {
        return device;
    }
    device.reset(createRecorder(samplesPerSec_, 16, 1, deviceId_), [this](IRecorder* r) {
        const std::lock_guard lock(devicesMutex_);
        unusedRecorders_.push_back(r);
    });
    if (!deviceName_.empty()) device->setDeviceName(deviceName_.c_str());
    device->setRecorderListener(this);
    replaceRecorder(device);
    return device;
}

void OrvDsrsRecognizer::replaceRecorder(std::shared_ptr<IRecorder> device) {
    const std::lock_guard lock(devicesMutex_);
    recorder_.swap(device);
}

void OrvDsrsRecognizer::releaseUnusedRecorders() {
    if (refusal() == Refusal::Recorder) return;  // It may be the one that runs this.
    std::vector<IRecorder*> unused;
    {
        const std::lock_guard lock(devicesMutex_);
        unused.swap(unusedRecorders_);
    }
    for (IRecorder* r : unused) r->release();
}

std::shared_ptr<ISegmenter> OrvDsrsRecognizer::allocateSegmenter() {
    chooseRate();
    std::shared_ptr<ISegmenter> s = segmenter();
    const bool isRight = s && s->getSamplesPerSec() == samplesPerSec_ && !segmenterIsOutdated_;
    if (isRight || (s && isBusy())) return s;
    const auto release = [](ISegmenter* x) { x->release(); };
    if (segmenterType_ == "Gsm" || segmenterType_ == "Tel" || segmenterType_ == "Thresh") {
        s.reset(new SegmenterQEL(samplesPerSec_, 1, segmenterType_.c_str(),
                                 segmenterProperties_.c_str(), log_.getWriter()),
                release);
    } else {
        s.reset(createSegmenter(samplesPerSec_, segmenterType_), release);
        s->setMaxTime(30000);
        if (!segmenterProperties_.empty()) s->setProperties(segmenterProperties_.c_str());
    }
    s->setSegmenterListener(this);
    segmenterIsOutdated_ = false;
    {
        const std::lock_guard lock(mutex_);
        waiting_.clear();
    }
    std::shared_ptr<ISegmenter> previous = s;
    {
        const std::lock_guard lock(devicesMutex_);
        segmenter_.swap(previous);
    }
    return s;
}

std::shared_ptr<ISegmenter> OrvDsrsRecognizer::lastingSegmenter() const {
    return segmenterIsOutdated_ ? nullptr : segmenter();
}

bool OrvDsrsRecognizer::lacksTarget() const { return recognise_ && !loaded_; }

// Recording.

int OrvDsrsRecognizer::resume() {
    std::shared_ptr<IRecorder> device;
    {
        const std::lock_guard api(apiMutex_);
        const auto refuse = [&](const char* reason) {
            report("ERROR: can't resume recorder", reason);
            return 0;
        };
        if (lacksTarget()) return refuse(" [can't find recognizer or speaker recognizer]");
        if (!multiThread_) return refuse(" in single thread mode");
        if (feeding_) return refuse(" [already started feeding data]");
        if (recording_ == Ending) {
            // The recorder thread can't wait for its own end.
            if (refusal() == Refusal::Recorder) return refuse("");
            const ORV::ApiMutex::GivenBack givenBack(apiMutex_);
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [&] { return recording_ != Ending; });
        }
        if (recording_ != Off) return refuse(" [already resumed recorder]");
        if (feeding_) return refuse(" [already started feeding data]");
        if (isRecognizing() || halting_) return refuse(" [now recognizing]");
        if (!startThread()) return refuse("");
        device = allocateRecorder();
        allocateSegmenter();
        if (recognizerRate_ == 0) recognizerRate_ = samplesPerSec_;
        useSegmenter_ = true;
        dataType_ = ORV_DATA_PCM_LSB;
        channels_ = 1;
        audioRate_ = device->getSamplesPerSec();
        pauseRequested_ = false;
        recorderErrorCode_ = 0;
        setRecording(Starting);
    }
    const bool isRunning = device->resume(0) != 0;
    if (!isRunning) {
        setRecording(Off);
        report("ERROR: can't resume recorder");
    }
    events_.deliver();
    releaseUnusedRecorders();
    return isRunning;
}

int OrvDsrsRecognizer::pause(bool cancel, bool blocking) {
    std::shared_ptr<IRecorder> device;
    {
        const std::lock_guard api(apiMutex_);
        const auto refuse = [&](const char* reason) {
            report("ERROR: can't pause recorder", reason);
            return 0;
        };
        if (lacksTarget()) return refuse(" [can't find recognizer or speaker recognizer]");
        if (!multiThread_) return refuse(" in single thread mode");
        if (feeding_) return refuse(" [already started feeding data]");
        if (recording_ == Starting && refusal() != Refusal::Recorder) {
            const ORV::ApiMutex::GivenBack givenBack(apiMutex_);
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [&] { return recording_ != Starting; });
        }
        if (recording_ == Off) {
            refuse(" [already paused recorder]");
            if (!isRecognizing()) return 0;
        } else {
            const std::lock_guard lock(mutex_);
            if (recording_ == On) recording_ = Ending;
        }
        device = recorder();
    }
    if (device) device->suspend();
    if (cancel) cancel_ = true;
    events_.deliver();
    if (!blocking) return 1;
    if (refuse("pause with blocking=true")) return 0;
    // The recording has ended, though a callback may have begun the next one.
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return recognizing_ == 0; });
    return 1;
}

void OrvDsrsRecognizer::resumed() {
    listening_ = true;
    listen([&] {
        if (const auto s = segmenter()) s->resume();
    });
    {
        const std::lock_guard lock(mutex_);
        if (recording_ == Starting) recording_ = On;
    }
    changed_.notify_all();
    listen([&] {
        events_.note({ORV_RECORDER_RESUMED});
        events_.deliver();
    });
}

void OrvDsrsRecognizer::suspended() {
    listen([&] {
        if (const auto s = segmenter()) s->suspend();
    });
    setRecording(Off);
    listen([&] {
        events_.note({ORV_RECORDER_SUSPENDED, std::to_string(recorderErrorCode_.exchange(0))});
        events_.deliver();
    });
}

void OrvDsrsRecognizer::audioRecorded(const void* data, int byteCount) {
    listen([&] {
        const auto s = segmenter();
        if (!data) {
            if (byteCount >= 0 || byteCount == -5) return;
            lastErrorCode_ = byteCount;
            recorderErrorCode_ = byteCount;
            if (s) s->suspend();
        } else if (listening_ && s) {
            addToSegmenter(*s, static_cast<const char*>(data), byteCount);
        }
        events_.deliver();
        if (pauseRequested_.exchange(false) && recording_ == On) pause(false, false);
    });
}

// Utterances.

void OrvDsrsRecognizer::audioStarted(int timeMs) {
    if (!listening_ && !feeding_) return;
    const auto u = std::make_shared<Utterance>();
    u->rate = static_cast<unsigned>(audioRate_);
    u->startTime = timeMs + audioOffsetTime_;
    try {
        if (dataType_ == ORV_DATA_FRAMES || dataType_ == ORV_DATA_COMPRESSED_FRAMES) {
            const bool compressed = dataType_ == ORV_DATA_COMPRESSED_FRAMES;
            u->frames = new DsrStreamBufferEx(u->rate, 100, u->startTime, compressed,
                                              compressed ? 4000 : 24000, "", "");
        } else {
            u->samples = new SampleStreamBufferEx(u->rate, u->startTime, 5 * u->rate, "", "");
        }
    } catch (...) {
        report("ERROR: can't allocate sample stream buffer [", currentMessage(), "]");
        const std::lock_guard lock(mutex_);
        filling_ = nullptr;
        return;
    }
    // First, since the recognition thread may report the utterance as soon as it sees it.
    events_.note({ORV_UTTERANCE_STARTED, std::to_string(u->startTime)});
    {
        const std::lock_guard lock(mutex_);
        filling_ = u;
        if (current_) {
            waiting_.push_back(u);
        } else {
            current_ = u;
        }
        cancel_ = false;
        if (threadStarted_ && hasWork()) recognizing_ = 1;
    }
    changed_.notify_all();
}

void OrvDsrsRecognizer::audioProvided(const void* samples, int sampleBytes, const void* frames,
                                      int frameBytes) {
    if (!listening_ && !feeding_) return;
    std::shared_ptr<Utterance> u;
    {
        const std::lock_guard lock(mutex_);
        u = filling_;
    }
    if (!u) return;
    const bool isWanted = recognise_ && loaded_;
    try {
        if (u->samples && samples) {
            const auto count = static_cast<unsigned>(sampleBytes) / 2;
            if (isWanted) u->samples->write(static_cast<const short*>(samples), count);
            u->sampleCount += count;
        } else if (u->frames && frames) {
            const auto* bytes = static_cast<const char*>(frames);
            if (isWanted) u->frames->write(bytes, static_cast<unsigned>(frameBytes));
            u->frameBytes += frameBytes;
            const long long frameN = dataType_ == ORV_DATA_FRAMES
                                         ? u->frameBytes / kPlainFrameBytes
                                         : std::max(u->frameBytes - 40, 0LL) / 8;
            u->sampleCount = u->rate / 100 * static_cast<unsigned>(frameN);
        }
    } catch (...) {
        report("ERROR: can't write sample stream buffer [", currentMessage(), "]");
        u->deactivate();
        const std::lock_guard lock(mutex_);
        filling_ = nullptr;
    }
}

void OrvDsrsRecognizer::audioEnded(int timeMs) {
    if (!listening_ && !feeding_) return;
    std::shared_ptr<Utterance> u;
    {
        const std::lock_guard lock(mutex_);
        u.swap(filling_);
    }
    if (!u) {
        report("WARNING: detected utterance ending after utterance ending");
        return;
    }
    if (autoPause_ && !feeding_) {
        listening_ = false;
        pauseRequested_ = true;
    }
    // First, since the result may come as soon as the utterance is complete.
    events_.note({ORV_UTTERANCE_ENDED, std::to_string(audioOffsetTime_ + timeMs)});
    u->deactivate();
}

// Feeding.

int OrvDsrsRecognizer::feedDataResume(bool useSegmenter, int dataType, int channels) {
    {
        const std::lock_guard api(apiMutex_);
        const auto refuse = [&](const char* reason) {
            report("ERROR: can't start feeding audio data [", reason, "]");
            return 0;
        };
        if (lacksTarget()) return refuse("can't find recognizer or speaker recognizer");
        if (recording_ == Ending && refusal() != Refusal::Recorder) {
            // Its end would otherwise suspend the segmenter under the new audio.
            const ORV::ApiMutex::GivenBack givenBack(apiMutex_);
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [&] { return recording_ != Ending; });
        }
        if (recording_ != Off) return refuse("already resumed recorder");
        if (feeding_) return refuse("already started feeding data");
        if (isRecognizing() || halting_) {
            report("ERROR: can't feeding audio data [now recognizing]");
            return 0;
        }
        if (!startThread()) return refuse("can't create recognition thread");
        dataType_ = dataType >= ORV_DATA_PCM_LSB && dataType <= ORV_DATA_SPEEX ? dataType
                                                                               : ORV_DATA_PCM_LSB;
        channels_ = channels == 0 ? 1 : channels;
        rest_.clear();
        speexDecoder_ = nullptr;
        pauseRequested_ = false;
        if (useSegmenter &&
            (dataType_ == ORV_DATA_FRAMES || dataType_ == ORV_DATA_COMPRESSED_FRAMES)) {
            report(
                "WARNING: can't use segmenter [segmenter does not support feature frame format "
                "audio data]");
            useSegmenter = false;
        }
        useSegmenter_ = useSegmenter;
        chooseRate();
        const auto s = useSegmenter ? allocateSegmenter() : nullptr;
        if (recognizerRate_ == 0) recognizerRate_ = samplesPerSec_;
        audioRate_ = samplesPerSec_;
        feeding_ = true;
        if (s) {
            listening_ = true;
            s->resume();
        } else {
            audioStarted(0);
        }
    }
    events_.deliver();
    return 1;
}

int OrvDsrsRecognizer::feedData(const char* data, int byteCount) {
    if (!data || byteCount <= 0) return 0;
    {
        const std::lock_guard api(apiMutex_);
        const auto refuse = [&](const char* reason) {
            report("ERROR: can't feed audio data [", reason, "]");
            return 0;
        };
        if (lacksTarget()) return refuse("can't find recognizer or speaker recognizer");
        if (recording_ != Off) return refuse("already resumed recorder");
        if (!feeding_) return refuse("already stopped feeding data");
        if (dataType_ != ORV_DATA_SPEEX) {
            feedConverted(data, byteCount);
        } else if (const char* reason = feedSpeex(data, byteCount)) {
            return refuse(reason);
        }
    }
    events_.deliver();
    return 1;
}

const char* OrvDsrsRecognizer::feedSpeex(const char* data, int byteCount) {
    if (!speexDecoder_) {
        const std::string_view head(data, static_cast<std::size_t>(byteCount));
        constexpr int kHeadSize = ORV::SPEEXDecoderHeaderless::kHeadSize;
        std::unique_ptr<ORV::ISPEEXDecoder> decoder;
        if (head.starts_with("#!SPX")) {
            if (byteCount < kHeadSize) return "first data must be 16 bytes or more";
            decoder = std::make_unique<ORV::SPEEXDecoderHeaderless>();
            if (!decoder->open(data, kHeadSize)) return "orv speex decoder initialize error";
            data += kHeadSize;
            byteCount -= kHeadSize;
        } else if (head.starts_with("OggS")) {
            decoder = std::make_unique<ORV::SPEEXDecoder>();
            if (!decoder->open(nullptr, 0)) return "ogg speex decoder initialize error";
        } else {
            return "unknown speex format";
        }
        speexDecoder_ = std::move(decoder);
    }
    speexDecoder_->decode(data, byteCount);
    feedSamples(speexDecoder_->getDecodedData(), speexDecoder_->getDecodedDataSampleCount());
    return nullptr;
}

void OrvDsrsRecognizer::feedConverted(const char* data, int byteCount) {
    if (dataType_ == ORV_DATA_COMPRESSED_FRAMES) {
        audioProvided(nullptr, 0, data, byteCount);
        return;
    }
    // Whole frames of all channels; what is left of one waits for the next call.
    const int channelN = channels_ == 1 ? 1 : 2;
    const int unit =
        dataType_ == ORV_DATA_FRAMES ? kPlainFrameBytes : channelN * ORV::bytesPerSample(dataType_);
    std::string joined;
    if (!rest_.empty()) {
        joined = rest_ + std::string(data, static_cast<std::size_t>(byteCount));
        data = joined.data();
        byteCount = static_cast<int>(joined.size());
    }
    const int unitN = byteCount / unit;
    rest_.assign(data + unitN * unit, static_cast<std::size_t>(byteCount - unitN * unit));
    if (unitN == 0) return;
    if (dataType_ == ORV_DATA_FRAMES) {
        audioProvided(nullptr, 0, data, unitN * unit);
        return;
    }
    fedSamples_.resize(static_cast<std::size_t>(unitN * channelN));
    ORV::decodeSamples(reinterpret_cast<const unsigned char*>(data), unitN * channelN, dataType_,
                       fedSamples_.data());
    if (channelN == 2) {  // Only the first one counts.
        for (std::size_t i = 1; 2 * i < fedSamples_.size(); ++i)
            fedSamples_[i] = fedSamples_[2 * i];
    }
    feedSamples(fedSamples_.data(), unitN);
}

void OrvDsrsRecognizer::feedSamples(const short* samples, int count) {
    if (count == 0) return;
    if (!useSegmenter_) {
        audioProvided(samples, 2 * count, nullptr, 0);
    } else if (const auto s = segmenter()) {
        addToSegmenter(*s, reinterpret_cast<const char*>(samples), 2 * count);
    }
}

int OrvDsrsRecognizer::feedDataPause(bool cancel, bool blocking) {
    {
        const std::lock_guard api(apiMutex_);
        if (!feeding_) {
            report("ERROR: can't stop feeding audio data [already stopped feeding data]");
            return 0;
        }
        if (useSegmenter_) {
            if (const auto s = segmenter()) s->suspend();
        } else {
            std::shared_ptr<Utterance> u;
            {
                const std::lock_guard lock(mutex_);
                u = filling_;
            }
            const long long count = u ? u->sampleCount.load() : 0;
            audioEnded(static_cast<int>(count / std::max(audioRate_ / 100, 1) * 10));
        }
        feeding_ = false;
        listening_ = false;
        speexDecoder_ = nullptr;
        if (cancel) cancel_ = true;
    }
    events_.deliver();
    if (!multiThread_ || !blocking) return 1;
    if (refuse("stop feeding audio data with blocking=true")) return 0;
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return recognizing_ == 0; });
    return 1;
}

int OrvDsrsRecognizer::cancelRecognizing() {
    const std::lock_guard api(apiMutex_);
    const char* reason = recording_ != Off   ? "already resumed recorder"
                         : feeding_          ? "already started feeding data"
                         : recognizing_ == 0 ? "already ended decoding"
                                             : nullptr;
    if (reason) {
        report("ERROR: can't cancel decoding [", reason, "]");
        return 0;
    }
    cancel_ = true;
    return 1;
}

int OrvDsrsRecognizer::getBufferedDataByteCount() const {
    const std::lock_guard lock(mutex_);
    unsigned int count = sampleLogger_ ? sampleLogger_->available() : 0;
    for (const auto& u : waiting_) count += u->stream()->available();
    return static_cast<int>(count);
}

int OrvDsrsRecognizer::getBufferedUtteranceCount() const {
    const std::lock_guard lock(mutex_);
    return static_cast<int>(waiting_.size()) + (sampleLogger_ ? 1 : 0);
}

int OrvDsrsRecognizer::getVolume() const {
    const auto s = segmenter();
    return s ? s->getVolume() : 0;
}

int OrvDsrsRecognizer::getSNR(int kind) const {
    const auto s = segmenter();
    return s ? s->getSNR(kind) : 0;
}

int OrvDsrsRecognizer::getThreshold() const {
    const auto s = segmenter();
    return s ? s->getThreshold() : 0;
}
