#pragma once

#include <memory>

#include "base/Array.h"
#include "base/String.h"
#include "client/vevezuroz.h"
#include "recognition/IRecognizer.h"

/// The object behind a handle of the C interface: takes sound from the recorder or the host, cuts
/// it into utterances, has them recognised on a thread of its own and tells the host.
///
/// A host that feeds sound itself goes through it:
///
///     auto* recognizer = static_cast<OrvDsrsRecognizer*>(handle);
///     recognizer->feedDataResume(false, ORV_DATA_PCM_LSB, 1);
///     recognizer->feedData(bytes, byteCount);
///     recognizer->feedDataPause(false, true);  // Returns when the callback has had the result.
class OrvDsrsRecognizer {
public:
    OrvDsrsRecognizer(bool multiThread, const char* characterTables, const char* messageLog);

    /// Writes what is being handled as an exception to the message log.
    void reportFailure() const noexcept;

    /// Destroys the object, unless the caller is one that this would have to wait for.
    bool release();
    bool setResultEvent(OrvResultEvent callback, void* user, OrvResultEvent* previousCallback,
                        void** previousUser);
    const char* getEncoding() const { return "UTF-8"; }
    int getLastErrorCode() const;
    bool isRecognizing() const;
    bool isRecording() const;
    bool isFeeding() const;
    bool isActive() const { return isRecording() || isFeeding(); }
    bool isConnecting() const { return false; }
    bool isConnected() const { return false; }
    bool recognizerOrSpeakerRecognizerIsAllocated() const;

    // These only refuse.
    bool allocateErrorTracer(const char*);
    bool deallocateErrorTracer();
    int setRecallVsPrecision(float);
    float getRecallVsPrecision() const;
    int setDeviceInfo(int, int);
    int getDeviceInfo(int) const;

    // The recognizer.
    bool allocate(const char* fileName);
    /// Takes over one that exists already, with its profiles in the directory.
    bool allocate(QEL::IRecognizer* recognizer, const char* directory);
    bool deallocate();
    bool resetRecognizer();
    const char* getRecognizerProperty(const char* name, const char* fileName);

    // Settings. Setters answer 1 when they took the value.
    int setSpeedVsAccuracy(float x);
    float getSpeedVsAccuracy() const;
    int setConfidenceLevel(float x);
    float getConfidenceLevel() const;
    int setAdaptationConfidenceLevel(float x);
    float getAdaptationConfidenceLevel() const;
    int setCompleteTimeout(int ms);
    int getCompleteTimeout() const;
    int setWildcardModelPenalty(float x);
    float getWildcardModelPenalty() const;
    int setMode(int bits);
    int getMode() const;
    int setResultMode(int bits);
    int getResultMode() const;
    int setResultUpdatedInterval(int ms);
    int getResultUpdatedInterval() const;
    int setMaxDecodingTime(int ms);
    int getMaxDecodingTime() const;
    int setMaxResponseTime(int ms);
    int getMaxResponseTime() const;
    int setMaxDecodingRate(float x);
    float getMaxDecodingRate() const;
    int setTargetResponseTime(int ms);
    int getTargetResponseTime() const;
    int setTargetDecodingRate(float x);
    float getTargetDecodingRate() const;
    int setUnifiedFillerToken(const char* text);
    const char* getUnifiedFillerToken();
    int setAutoPauseEnabled(bool value);
    bool getAutoPauseEnabled() const;
    int setSamplesPerSec(int rate);
    int getSamplesPerSec() const;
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
    struct Members;

    ~OrvDsrsRecognizer();

    const std::unique_ptr<Members> m_;
};
