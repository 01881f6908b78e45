#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/Exception.h"
#include "base/IReader.h"
#include "client/facade/ApiMutex.h"
#include "client/facade/HostEvents.h"
#include "client/facade/LoadedRecognizer.h"
#include "client/facade/MessageLog.h"
#include "client/facade/UserClassMap.h"
#include "client/facade/Utterance.h"
#include "client/recorder/IRecorder.h"
#include "client/recorder/IRecorderListener.h"
#include "client/runtime/Thread.h"
#include "client/segmenter/ISegmenter.h"
#include "client/speex/ISPEEXDecoder.h"
#include "parser/IParser.h"

/// What the host tunes. Each utterance works on a copy, taken when its recognition begins.
struct RecognitionSettings {
    float speedVsAccuracy = 0.5f;
    float confidenceLevel = 0.0f;
    float adaptationConfidenceLevel = 0.5f;
    int completeTimeout = 30000;
    float wildcardModelPenalty = 0.0f;
    int mode = 0x4F;
    int resultMode = 2097151;
    int resultUpdatedInterval = 1000;
    QEL::String unifiedFillerToken{""};
    int maxDecodingTime = 0;
    int maxResponseTime = 0;
    float maxDecodingRate = 0.0f;
    int targetResponseTime = 0;
    float targetDecodingRate = 0.0f;

    /// Takes one of the `ORV_MODE_` bits.
    bool has(int bit) const { return (mode & bit) != 0; }
};

/// The object behind a handle of the C interface: takes sound from the recorder or the host, cuts
/// it into utterances, has them recognised on a thread of its own and tells the host.
///
/// Locks are taken in this order: the callback's, the API mutex, those of recorder and segmenter,
/// `mutex_`. Nobody waits for another thread or calls the host while holding one, except the API
/// mutex, which is then given back.
class OrvDsrsRecognizer : private IRecorderListener,
                          private ISegmenterListener,
                          private ORV::Thread {
public:
    OrvDsrsRecognizer(bool multiThread, const char* characterTables, const char* messageLog);

    /// Writes what is being handled as an exception to the message log.
    void reportFailure() const noexcept { log_.reportFailure(); }

    /// Destroys the object, unless the caller is one that this would have to wait for.
    bool release();
    bool setResultEvent(OrvResultEvent callback, void* user, OrvResultEvent* previousCallback,
                        void** previousUser);
    const char* getEncoding() const { return "UTF-8"; }
    int getLastErrorCode() const { return lastErrorCode_; }
    bool isRecognizing() const { return recognizing_ == 1; }
    bool isRecording() const { return recording_ == On; }
    bool isFeeding() const { return feeding_; }
    bool isActive() const { return isRecording() || isFeeding(); }
    bool isConnecting() const { return false; }
    bool isConnected() const { return false; }
    bool recognizerOrSpeakerRecognizerIsAllocated() const { return loaded_; }

    // These only refuse.
    bool allocateErrorTracer(const char*) { return refuseUse("error tracer"); }
    bool deallocateErrorTracer() { return refuseUse("error tracer"); }
    int setRecallVsPrecision(float) { return refuseUse("error tracer"); }
    float getRecallVsPrecision() const { return refuseUse("error tracer") ? 1.0f : 0.0f; }
    int setDeviceInfo(int, int) { return refuseUse("recorder and mixer"); }
    int getDeviceInfo(int) const { return refuseUse("recorder and mixer") ? 0 : -1; }

    // The recognizer.
    bool allocate(const char* fileName);
    /// Takes over one that exists already, with its profiles in the directory.
    bool allocate(QEL::IRecognizer* recognizer, const char* directory);
    bool deallocate();
    bool resetRecognizer();
    const char* getRecognizerProperty(const char* name, const char* fileName);

    // Settings. Setters answer 1 when they took the value.
    int setSpeedVsAccuracy(float x) { return set(&RecognitionSettings::speedVsAccuracy, x); }
    float getSpeedVsAccuracy() const { return get(&RecognitionSettings::speedVsAccuracy); }
    int setConfidenceLevel(float x) { return set(&RecognitionSettings::confidenceLevel, x); }
    float getConfidenceLevel() const { return get(&RecognitionSettings::confidenceLevel); }
    int setAdaptationConfidenceLevel(float x) {
        return set(&RecognitionSettings::adaptationConfidenceLevel, x);
    }
    float getAdaptationConfidenceLevel() const {
        return get(&RecognitionSettings::adaptationConfidenceLevel);
    }
    int setCompleteTimeout(int ms) { return set(&RecognitionSettings::completeTimeout, ms); }
    int getCompleteTimeout() const { return get(&RecognitionSettings::completeTimeout); }
    int setWildcardModelPenalty(float x) {
        return set(&RecognitionSettings::wildcardModelPenalty, x);
    }
    float getWildcardModelPenalty() const {
        return get(&RecognitionSettings::wildcardModelPenalty);
    }
    int setMode(int bits);
    int getMode() const { return get(&RecognitionSettings::mode); }
    int setResultMode(int bits) { return set(&RecognitionSettings::resultMode, bits); }
    int getResultMode() const { return get(&RecognitionSettings::resultMode); }
    int setResultUpdatedInterval(int ms) {
        return set(&RecognitionSettings::resultUpdatedInterval, ms);
    }
    int getResultUpdatedInterval() const {
        return get(&RecognitionSettings::resultUpdatedInterval);
    }
    int setMaxDecodingTime(int ms) { return set(&RecognitionSettings::maxDecodingTime, ms); }
    int getMaxDecodingTime() const { return get(&RecognitionSettings::maxDecodingTime); }
    int setMaxResponseTime(int ms) { return set(&RecognitionSettings::maxResponseTime, ms); }
    int getMaxResponseTime() const { return get(&RecognitionSettings::maxResponseTime); }
    int setMaxDecodingRate(float x) { return set(&RecognitionSettings::maxDecodingRate, x); }
    float getMaxDecodingRate() const { return get(&RecognitionSettings::maxDecodingRate); }
    int setTargetResponseTime(int ms) { return set(&RecognitionSettings::targetResponseTime, ms); }
    int getTargetResponseTime() const { return get(&RecognitionSettings::targetResponseTime); }
    int setTargetDecodingRate(float x) { return set(&RecognitionSettings::targetDecodingRate, x); }
    float getTargetDecodingRate() const { return get(&RecognitionSettings::targetDecodingRate); }
    int setUnifiedFillerToken(const char* text);
    const char* getUnifiedFillerToken();
    int setAutoPauseEnabled(bool value);
    bool getAutoPauseEnabled() const { return autoPause_; }
    int setSamplesPerSec(int rate);
    int getSamplesPerSec() const { return samplesPerSec_; }
    int setDeviceId(int id);
    int getDeviceId(const char* name) const;
    int setDeviceName(const char* name);
    const char* getDeviceName(int id) const;
    int setSegmenterType(const char* type);
    const char* getSegmenterType() const;
    int setSegmenterProperties(const char* text);
    const char* getSegmenterProperties();
    /// Sets what suits the noise in the samples, or without any in the room. Returns its level from
    /// 0 to 20, -1 when it is unknown, -2 for segmenters without such settings.
    int updateSegmenterProperties(const void* data, int byteCount);
    int setProperties(const char* text);
    const char* getProperties();
    /// Names and values by turns; the value of a name without '=' is null.
    static QEL::Array<QEL::String> splitJoinedKeyAndValues(const QEL::String& text);
    static QEL::Array<QEL::String> split(const QEL::String& text, unsigned short separator);
    static void replace(QEL::String& text, unsigned short character, const char* replacement);
    static void replace(QEL::String& text, const char* pattern, const char* replacement);

    // Sound.
    int resume();
    int pause(bool cancel, bool blocking);
    /// The data types: 16-bit samples with the low (1) or the high byte first (2), mu-law (3),
    /// A-law (4), feature frames (5) and compressed ones (6), Speex with "#!SPX" head or in Ogg
    /// (7).
    int feedDataResume(bool useSegmenter, int dataType, int channels);
    int feedData(const char* data, int byteCount);
    int feedDataPause(bool cancel, bool blocking);
    int cancelRecognizing();
    int getBufferedDataByteCount() const;
    int getBufferedUtteranceCount() const;
    int getVolume() const;
    int getSNR(int kind) const;
    int getThreshold() const;
    /// Recognises one utterance on this thread.
    bool decode();

    // Grammars.
    int addRuleGrammar(const char* source);
    int removeRuleGrammar(const char* name);
    int setRuleGrammarEnabled(const char* grammar, const char* rule, bool enabled);
    int setRuleGrammars(const char* list);
    bool hasActiveRuleGrammars();
    int listRuleGrammars(char* buffer, int size);

private:
    enum RecordingState { Off, Starting, On, Ending };
    enum class Refusal { None, Recognition, Recorder, Network };

    using Loaded = ORV::LoadedRecognizer;
    using Utterance = ORV::Utterance;
    using UtteranceAudio = ORV::UtteranceAudio;

    /// A grammar operation that waits until no utterance is being recognised.
    struct Command {
        enum Kind { Reload, Remove, Enable, Disable } kind;
        QEL::String name;
        QEL::String rule{""};
    };

    class SpeedSteering;

    ~OrvDsrsRecognizer() override;

    template <class T>
    int set(T RecognitionSettings::*member, T value) {
        const std::lock_guard api(apiMutex_);
        const std::lock_guard lock(settingsMutex_);
        settings_.*member = value;
        return 1;
    }
    /// Answers also while others hold the API mutex.
    template <class T>
    T get(T RecognitionSettings::*member) const {
        const std::lock_guard lock(settingsMutex_);
        return settings_.*member;
    }

    template <class... T>
    void report(const T&... pieces) const {
        log_.report(pieces...);
    }
    static std::string currentMessage() { return ORV::MessageLog::currentMessage(); }
    static std::string toHost(const QEL::String& text) { return ORV::MessageLog::toHost(text); }
    static QEL::String toString(const char* text) { return ORV::MessageLog::fromHost(text); }

    // Threads.
    void run() override;
    bool hasWork() const;  // With `mutex_`.
    /// False when there is no thread to recognise what will be heard.
    bool startThread();
    /// Returns with the API mutex, which must be held once, and with nothing being recognised.
    void waitUntilIdle(bool cancel);
    Refusal refusal() const;
    bool refuse(const char* operation) const;
    bool refuseUse(const char* what) const;
    bool isBusy() const { return recording_ != Off || feeding_; }
    void setRecording(RecordingState state);

    // Recorder and segmenter.
    void chooseRate();
    std::shared_ptr<IRecorder> allocateRecorder();
    void replaceRecorder(std::shared_ptr<IRecorder> device);
    /// Waits for their threads, so call it without locks.
    void releaseUnusedRecorders();
    std::shared_ptr<ISegmenter> allocateSegmenter();
    /// Null also when it is to be replaced as soon as no audio runs.
    std::shared_ptr<ISegmenter> lastingSegmenter() const;
    std::shared_ptr<IRecorder> recorder() const;
    std::shared_ptr<ISegmenter> segmenter() const;
    bool lacksTarget() const;
    /// Does something for the recorder's thread, which no exception may leave.
    template <class F>
    void listen(F f) {
        const ORV::CallMark mark(this, ORV::CallMark::Recorder);
        try {
            f();
        } catch (...) {
            reportFailure();
        }
    }
    void resumed() override;
    void suspended() override;
    void audioRecorded(const void* data, int byteCount) override;
    void audioStarted(int timeMs) override;
    void audioProvided(const void* samples, int sampleBytes, const void* frames,
                       int frameBytes) override;
    void audioEnded(int timeMs) override;
    void audioTooLong() override { events_.note({ORV_UTTERANCE_TOO_LONG}); }
    void audioTooLoud() override { events_.note({ORV_UTTERANCE_TOO_LOUD}); }
    /// Null, or why the data can't be used.
    const char* feedSpeex(const char* data, int byteCount);
    void feedConverted(const char* data, int byteCount);
    void feedSamples(const short* samples, int count);

    // Recognition.
    void process();
    void decode_(const std::shared_ptr<Utterance>& utterance);
    void ignore_(const std::shared_ptr<Utterance>& utterance);
    int recognise(const Loaded& loaded, const RecognitionSettings& s, UtteranceAudio& audio);
    bool resultAccepted(const Loaded& loaded, const RecognitionSettings& s,
                        const UtteranceAudio& audio, QEL::IRecognizerContext* context);
    void resultRejected(const RecognitionSettings& s, const UtteranceAudio& audio,
                        const QEL::IRecognizerContext* context, char reason);
    void resultUpdated(const RecognitionSettings& s, const UtteranceAudio& audio,
                       const QEL::IRecognizerContext* context, unsigned int previousFinalizedN,
                       unsigned int finalizedN);
    void finishUtterance(const std::shared_ptr<Utterance>& utterance, bool accepted);
    void setLogger(const QEL::Ref<QEL::SampleStreamLogger>& logger);

    // Loading, with the API mutex.
    bool refuseSecond() const;
    bool take(Loaded& loaded, const QEL::String& directory);
    void adopt(Loaded& loaded);
    void applySettings(const Loaded& loaded);

    // Grammars, with the API mutex.
    int run(Command command);
    int execute(const Command& command);
    /// Listens with the dictation, or else with the stored machine from states such as "-#1#2" on.
    /// False when there is neither.
    bool useOtherDecoder(const QEL::String& source);
    int addRuleGrammar_(const QEL::String& source, bool reload);
    /// Remembers where a grammar came from.
    void noteGrammar(const QEL::String& source, const QEL::String& name);
    int removeRuleGrammar_(const QEL::String& name);
    int removeAllRuleGrammars_();
    int setRuleGrammarEnabled_(const QEL::String& grammar, const QEL::String& rule, bool enabled);
    int setAllRuleGrammarsEnabled_(bool enabled);
    void interpretCommands_();
    void applyPendingGrammars();
    QEL::Ref<QEL::IRuleGrammar> loadGrammar(const QEL::String& source);
    void addWords(QEL::IReader* text);

    // Never change.
    const bool multiThread_;
    const ORV::MessageLog log_;

    mutable ORV::ApiMutex apiMutex_;
    mutable ORV::Logger trace_;
    mutable ORV::HostEvents events_;

    mutable std::mutex settingsMutex_;
    RecognitionSettings settings_;  ///< Changed with both mutexes, read with any of them.

    // Guarded by the API mutex.
    Loaded engine_;
    int recognizerRate_ = 0;
    QEL::Array<QEL::Ref<UserClassMap>> userClassMaps_;
    QEL::String profilePath_{""};
    QEL::Ref<QEL::IObjectDescriptor> descriptor_;  ///< The one asked for last, and its file.
    QEL::String descriptorFile_{""};
    QEL::Ref<QEL::IParser> parser_;
    std::vector<Command> commands_;
    QEL::String pendingGrammars_{""};
    std::vector<QEL::String> grammarSources_;
    std::vector<QEL::String> grammarNames_;  ///< One for each source.
    std::string segmenterType_ = "G2";
    std::string segmenterProperties_;
    bool segmenterIsOutdated_ = false;
    std::string noiseLevelProperties_[21];
    std::string deviceName_;
    std::string propertiesAnswer_, segmenterAnswer_, fillerAnswer_, recognizerAnswer_;
    mutable std::string segmenterTypeAnswer_, deviceNameAnswer_;
    int deviceId_ = -1;
    std::atomic<int> samplesPerSec_{0};
    std::atomic<bool> autoPause_{false};
    std::atomic<int> audioOffsetTime_{0};
    std::atomic<bool> loaded_{false};
    std::atomic<bool> recognise_{true};  ///< The lowest bit of the mode.

    mutable std::mutex devicesMutex_;  ///< Guards these pointers.
    std::shared_ptr<IRecorder> recorder_;
    /// Their threads may still be telling the host of their end, or have been the last to use them.
    std::vector<IRecorder*> unusedRecorders_;
    std::shared_ptr<ISegmenter> segmenter_;

    // Guarded by `mutex_`, which also guards changes of the atomics.
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::shared_ptr<Utterance> filling_;
    std::shared_ptr<Utterance> current_;  ///< The one to recognise next, or just now.
    std::deque<std::shared_ptr<Utterance>> waiting_;
    QEL::Ref<QEL::SampleStreamLogger> sampleLogger_;
    std::atomic<int> recognizing_{0};  ///< 0: idle, 1: at work, 2: only the last result is open.
    std::atomic<RecordingState> recording_{Off};
    std::atomic<bool> feeding_{false};
    std::atomic<bool> listening_{false};  ///< Whether audio still counts.
    std::atomic<bool> cancel_{false};
    std::atomic<bool> halting_{false};  ///< Keeps callbacks from beginning anew.
    bool stop_ = false;
    bool threadStarted_ = false;
    bool decoding_ = false;  ///< `decode` is under way.

    // Of the thread that delivers audio.
    int audioRate_ = 16000;
    int dataType_ = 1;
    int channels_ = 1;
    bool useSegmenter_ = false;
    std::atomic<bool> pauseRequested_{false};
    std::string rest_;  ///< The beginning of a frame whose end was not fed yet.
    std::vector<short> fedSamples_;
    std::unique_ptr<ORV::ISPEEXDecoder> speexDecoder_;
    std::atomic<int> lastErrorCode_{0};
    std::atomic<int> recorderErrorCode_{0};

    // Of the thread that recognises.
    QEL::StringBuffer result_{256};
    std::string acceptedResults_;
};
