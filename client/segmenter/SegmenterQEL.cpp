/*
 * Runs a voice detector on a thread of its own and passes its findings to the listener on the
 * caller's thread. `resume` creates an input stream and wakes `run`; `addData` decodes bytes into
 * that stream, and `process` copies each utterance found into a segment stream, queueing one event
 * for its beginning and one for its end. `checkEvents_` takes these events inside `addData` and
 * `suspend` and reports them with the samples. `mutex_` orders the caller's functions, while
 * `queueMutex_` guards what both threads share and is released before the listener is called.
 */
#include "client/segmenter/SegmenterQEL.h"

#include <algorithm>
#include <chrono>
#include <cstring>

#include "audio/VoiceActivityDetectorGsm.h"
#include "audio/VoiceActivityDetectorThresh.h"
#include "base/Exception.h"
#include "base/FixedPointNumber.h"
#include "base/StringBuffer.h"
#include "client/runtime/Settings.h"
#include "client/segmenter/SampleData.h"

namespace {

constexpr unsigned int kBufferSize = 65536;
constexpr unsigned int kPieceSize = 32768;
constexpr unsigned int kHandOverSize = 1024;
constexpr int kMaxUtteranceSeconds = 300;

std::string messageOf(const QEL::Exception& e) { return e.message() ? e.message() : ""; }

}  // namespace

SegmenterQEL::SegmenterQEL(int samplesPerSec, int dataType, const char* type,
                           const char* properties, ORV::LogWriter* log)
    : SegmenterBase(samplesPerSec, dataType), Thread(nullptr), log_(log), type_(type ? type : "") {
    // Forced, so that a detector is made from the defaults even if the text changes nothing.
    setProperties_(properties, true);
    Thread::start();  // Started last, since the thread uses the whole object.
    if (detector() && !isRunning()) giveUp("can't create thread]");
}

SegmenterQEL::~SegmenterQEL() {
    // Suspending first lets the listener get the remaining segments and leaves the thread idle, as
    // a stop request is only looked at between two inputs.
    if (active_) suspend();
    stopThread();
    if (!isOwnThread()) join();
}

void SegmenterQEL::log(const std::string& line) const {
    if (!log_) return;
    const QEL::MutexLock lock(log_->mutex);
    log_->write(line.c_str());
    log_->flush();
}

/// Logs the present exception. It never throws, since another thread waits for the one that calls
/// this.
void SegmenterQEL::reportFailure() const noexcept {
    try {
        try {
            // Throws the exception being handled once more to learn its type, so this must be
            // called from a catch block.
            throw;
        } catch (const QEL::Exception& e) {
            log("ERROR: segmenter failed [" + messageOf(e) + "]\n");
        } catch (const std::exception& e) {
            log(std::string("ERROR: segmenter failed [") + e.what() + "]\n");
        }
    } catch (...) {
        // There is no memory for the message.
    }
}

QEL::Ref<QEL::IVoiceActivityDetector> SegmenterQEL::detector() const {
    const std::lock_guard lock(queueMutex_);
    return detector_;
}

int SegmenterQEL::getVolume() const {
    const auto detector = this->detector();
    return detector ? QEL::saturate<int>(detector->getCurrentAudioLevel() * 32767) : 0;
}

// Settings

int SegmenterQEL::setProperties(const char* text) {
    const ORV::MutexLock lock(mutex_);
    return setProperties_(text, false);
}

int SegmenterQEL::setProperties_(const char* text, bool force) {
    // A detector in use is not replaced, so settings that come between `resume` and `suspend` are
    // ignored.
    if (active_) return 0;
    int count = 0;
    const auto set = [&count](auto& setting, const auto& value) {
        if (setting == value) return;
        setting = value;
        ++count;
    };
    std::string_view rest = text ? text : "";
    for (ORV::SettingItem item; ORV::SettingItem::nextQuoted(rest, item);) {
        Settings& s = settings_;
        const std::string_view name = item.name;
        int number;
        const bool isPositive = item.read(ORV::kPositive, number);
        if (name == "resourceFileNameTel") {
            set(s.resourceFileNameTel, std::string(item.value));
        } else if (name == "sensitivity" || name == "threshold") {
            const auto value = static_cast<float>(item.toDouble());
            // Zero must be written as "0" or "0.0"; "0.00", negative numbers and NaN are skipped
            // and the old value stays.
            if (!(value > 0) && item.value != "0" && item.value != "0.0") continue;
            set(name == "threshold" ? s.threshold : s.sensitivity, value);
        } else if (!isPositive) {
            continue;
        } else if (name == "windowN") {
            set(s.windowN, number);
        } else if (name == "attackT") {
            set(s.attackT, number);
        } else if (name == "delayT") {
            set(s.delayT, number);
        } else if (name == "timeOut" || name == "timeOutT") {
            set(s.timeOut, number);
        } else if (name == "chunkT" && number > 0) {
            set(s.chunkT, number);
        }
    }
    if (count == 0 && !force) return 0;
    {
        // After `giveUp` the thread has ended for good, so the new settings are kept but no
        // detector is made from them.
        const std::lock_guard lock(queueMutex_);
        if (stopRequested_) return count;
    }
    try {
        const auto created = createDetector();
        if (!created) {
            giveUp("unknown segmenter type]");
            return count;
        }
        const std::lock_guard lock(queueMutex_);
        detector_ = created;
    } catch (const QEL::Exception& e) {
        giveUp(messageOf(e) + " ...]");
    }
    return count;
}

/// Returns null for an unknown type.
QEL::Ref<QEL::IVoiceActivityDetector> SegmenterQEL::createDetector() const {
    const Settings& s = settings_;
    if (type_ == "Thresh") {
        return QEL::VoiceActivityDetectorThreshFactory::construct(
            s.sensitivity, s.threshold, s.attackT, s.delayT, s.timeOut, s.chunkT);
    }
    if (type_ == "Gsm") {
        return QEL::VoiceActivityDetectorGsmFactory::construct(s.attackT, s.delayT, s.timeOut,
                                                               false);
    }
    return nullptr;
}

// Runs while not active, so the thread is at most waiting, and the stop request makes it return.
// Callers supply the closing bracket: "unknown segmenter type]" is logged as "ERROR: can't create
// segmenter [unknown segmenter type]".
void SegmenterQEL::giveUp(const std::string& reason) {
    stopThread();
    if (!isOwnThread()) join(30000);
    {
        const std::lock_guard lock(queueMutex_);
        detector_ = nullptr;
    }
    log("ERROR: can't create segmenter [" + reason + "\n");
}

void SegmenterQEL::stopThread() {
    const std::lock_guard lock(queueMutex_);
    // Set under the lock that `run` waits with, so the wake-up can't be missed. It is never reset.
    stopRequested_ = true;
    changed_.notify_all();
}

const char* SegmenterQEL::getProperties() {
    // The result stays valid until the same thread asks again, even for another segmenter. Static
    // storage starts as zeros and the last byte is never written, so a text cut to 127 characters
    // is still terminated.
    thread_local char text[128];
    const ORV::MutexLock lock(mutex_);
    const Settings& s = settings_;
    QEL::StringBuffer whole;
    whole->append_(
        "windowN=%d sensitivity=%f threshold=%f attackT=%d delayT=%d timeOut=%d chunkT=%d",
        s.windowN, static_cast<double>(s.sensitivity), static_cast<double>(s.threshold), s.attackT,
        s.delayT, s.timeOut, s.chunkT);
    std::strncpy(text, whole->utf8(), sizeof text - 1);
    return text;
}

// The caller's thread

void SegmenterQEL::resume() {
    const ORV::MutexLock lock(mutex_);
    if (!detector()) return log("ERROR: can't use segmenter\n");
    if (active_) return log("WARNING: already segmenter is resumed\n");
    const Samples input =
        new QEL::SampleStreamBuffer(static_cast<unsigned>(std::max<int>(samplesPerSec_, 0)), 0);
    input->setBufferSize(kBufferSize);
    bytes_.clear();
    active_ = true;
    const std::lock_guard queueLock(queueMutex_);
    input_ = input;
    processing_ = true;
    changed_.notify_all();
}

void SegmenterQEL::suspend() {
    const ORV::MutexLock lock(mutex_);
    if (!detector()) return log("ERROR: can't use segmenter\n");
    if (!active_) return log("WARNING: already segmenter is suspended\n");
    const Samples input = input_;
    input->deactivate();
    for (bool isDone = false; !isDone;) {
        {
            std::unique_lock queueLock(queueMutex_);
            // Only the beginning and end of a segment signal `changed_`, not the samples written
            // in between. The limit of 100 ms makes the loop hand those over while a long segment
            // is still growing.
            changed_.wait_for(queueLock, std::chrono::milliseconds(100),
                              [this] { return !processing_ || !events_.empty(); });
            isDone = !processing_;
        }
        // Look once more when the detector is done, since it may have found something just before.
        checkEvents_();
        if (input_ != input) return;  // The listener has called `suspend`, and perhaps `resume`.
    }
    const std::lock_guard queueLock(queueMutex_);
    input_ = nullptr;
    current_ = nullptr;
    active_ = false;
}

void SegmenterQEL::addData(const char* data, int byteCount) {
    const ORV::MutexLock lock(mutex_);
    if (!active_) return log("ERROR: segmenter is not resumed\n");
    if (byteCount <= 0) return;
    const int type = dataType_;
    bytes_.insert(bytes_.end(), data, data + byteCount);
    // With 2-byte samples, 5 bytes give 2 samples and leave 1 byte in `bytes_` for the next call.
    const int count = static_cast<int>(bytes_.size()) / ORV::bytesPerSample(type);
    converted_.resize(static_cast<std::size_t>(count));
    ORV::decodeSamples(bytes_.data(), count, type, converted_.data());
    bytes_.erase(bytes_.begin(), bytes_.begin() + count * ORV::bytesPerSample(type));
    try {
        for (std::size_t i = 0; i < converted_.size(); i += kPieceSize) {
            const std::size_t n = std::min<std::size_t>(kPieceSize, converted_.size() - i);
            input_->writeBlocking(converted_.data() + i, static_cast<unsigned>(n));
        }
    } catch (const QEL::Exception&) {
        // The detector has failed and closed its input. This was logged already.
    }
    checkEvents_();
}

/// Tells the listener what the detector has found so far.
void SegmenterQEL::checkEvents_() {
    for (;;) {
        // Hands over what the current segment holds before an event can replace or end it.
        provide();
        Event event;
        {
            const std::lock_guard lock(queueMutex_);
            if (events_.empty()) return;
            event = events_.front();
            events_.pop_front();
        }
        if (event.segment) {
            current_ = event.segment;
            providedCount_ = partStart_ = 0;
            reporter_.start(static_cast<int>(current_->getStartTime()));
            continue;
        }
        // The segment has ended, so all of its samples are there.
        provide();
        if (!current_) continue;
        // The end is computed while `current_` is set, which is then cleared before the call, as
        // the listener may call `suspend` and `resume` in it.
        const int end = timeOfEnd();
        current_ = nullptr;
        reporter_.end(end, ORV::UtteranceReporter::Companion::None);
    }
}

void SegmenterQEL::provide() {
    short samples[kHandOverSize];
    while (current_ && current_->available() > 0) {
        const unsigned int n =
            current_->read(samples, std::min(current_->available(), kHandOverSize));
        providedCount_ += n;
        reporter_.provide(samples, static_cast<int>(2 * n));
        // At 8000 samples per second the limit is 2,400,000 samples; `1LL` keeps the product from
        // overflowing an int. The check follows each hand-over, so a part can be up to 1023
        // samples longer.
        if (providedCount_ - partStart_ >= kMaxUtteranceSeconds * 1LL * samplesPerSec_) split();
    }
}

/// Ends an utterance that is too long, and begins a new one with the rest. Detectors have no limit,
/// so the noise of a machine would fill the memory as a single utterance.
void SegmenterQEL::split() {
    const Samples segment = current_;
    const int now = timeOfEnd();
    partStart_ = providedCount_;
    reporter_.end(now, ORV::UtteranceReporter::Companion::TooLong);
    // If it is another one, the listener has called `suspend`.
    if (current_ == segment) reporter_.start(now);
}

/// The time up to which the listener has got the segment.
int SegmenterQEL::timeOfEnd() const {
    // Counts from the segment's beginning and not from `partStart_`, so later parts keep the time
    // of the stream: 12000 samples at 8000 per second are 1500 ms, which makes 3500 for a segment
    // that starts at 2000.
    const float ms = static_cast<float>(providedCount_) / static_cast<float>(samplesPerSec_) * 1000;
    return QEL::saturate<int>(static_cast<float>(current_->getStartTime()) + ms);
}

// The detector's thread

void SegmenterQEL::run() {
    for (;;) {
        QEL::Ref<QEL::IVoiceActivityDetector> detector;
        Samples input;
        {
            std::unique_lock lock(queueMutex_);
            changed_.wait(lock, [this] { return processing_ || stopRequested_; });
            if (stopRequested_) return;
            // Own references keep both objects alive while they are used without the lock.
            detector = detector_;
            input = input_;
        }
        try {
            process(*detector, *input);
        } catch (...) {
            // A failure ends only this input; the thread then waits for the next `resume`.
            reportFailure();
        }
        // Nobody will read from the input any more, so a writer must not wait for room.
        input->close();
        const std::lock_guard lock(queueMutex_);
        // Cleared after the last event is queued, since `suspend` takes it as the sign that no
        // more will follow.
        processing_ = false;
        changed_.notify_all();
    }
}

void SegmenterQEL::push(const Samples& segment) {
    const std::lock_guard lock(queueMutex_);
    events_.push_back({segment});
    changed_.notify_all();
}

void SegmenterQEL::process(QEL::IVoiceActivityDetector& detector, QEL::SampleStreamBuffer& input) {
    detector.setAudioSource(&input);
    while (const QEL::Ref<QEL::ISampleStream> found = detector.getNextSegment()) {
        const Samples segment =
            new QEL::SampleStreamBuffer(found->getFrameRate(), found->getStartTime());
        segment->setBufferSize(kBufferSize);
        // Queued before it has samples, so the listener can get an utterance while it is still
        // being found.
        push(segment);
        short samples[kHandOverSize];
        // End the segment whatever happens, since its beginning was reported.
        try {
            for (unsigned int n; (n = found->read(samples, kHandOverSize)) > 0;) {
                // Must not wait for room: the caller's thread, which empties the segment, may
                // itself be waiting in `addData` for room in the input, and then neither would go
                // on.
                segment->writeResizing(samples, n);
            }
        } catch (...) {
            push(nullptr);
            throw;
        }
        push(nullptr);
    }
}
