#pragma once

#if __cplusplus <= 201703L
#error "vevezuroz needs C++20: compile with -std=c++20"
#endif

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
///     recognizer->setSamplesPerSec(44100);  // Unless the sound has 16,000.
///     recognizer->feedDataResume(false, ORV_DATA_PCM_LSB, 1);
///     recognizer->feedData(bytes, byteCount);
///     recognizer->feedDataPause(false, true);  // Returns when the callback has had the result.
class OrvDsrsRecognizer {
public:
    OrvDsrsRecognizer(bool multiThread, const char* characterTables, const char* messageLog);

    /// Writes the exception that is being handled to the message log. Call it in a `catch`.
    void reportFailure() const noexcept;

    /// Destroys the object. Returns false, and does nothing, when it is called on one of the
    /// library's threads or in the callback, since it would have to wait for these, or while
    /// `connect` runs.
    bool release();
    bool setResultEvent(OrvResultEvent callback, void* user, OrvResultEvent* previousCallback,
                        void** previousUser);
    const char* getEncoding() const { return "UTF-8"; }
    int getLastErrorCode() const;
    bool isRecognizing() const;
    bool isRecording() const;
    bool isFeeding() const;
    bool isActive() const { return isRecording() || isFeeding(); }
    bool isConnecting() const;
    bool isConnected() const;
    bool recognizerOrSpeakerRecognizerIsAllocated() const;

    // These functions aren't supported: they log an error and fail.
    bool allocateErrorTracer(const char*);
    bool deallocateErrorTracer();
    int setRecallVsPrecision(float);
    float getRecallVsPrecision() const;
    int setDeviceInfo(int, int);
    int getDeviceInfo(int) const;

    // The recognizer.
    bool allocate(const char* fileName);
    /// Uses a recognizer that the host has made. `directory` is where speakers' profiles are
    /// stored.
    bool allocate(QEL::IRecognizer* recognizer, const char* directory);
    bool deallocate();
    bool resetRecognizer();
    /// Returns a property that the recognizer's maker has set, or null. `fileName` is the
    /// recognizer's file; null stands for the loaded recognizer.
    const char* getRecognizerProperty(const char* name, const char* fileName);

    // Settings. Setters return 1 when the value was accepted. Loading a recognizer sets the speed,
    // the adaptation level and the wildcard penalty that its maker chose, so change these
    // afterwards.
    int setSpeedVsAccuracy(float x);
    float getSpeedVsAccuracy() const;
    int setConfidenceLevel(float x);
    float getConfidenceLevel() const;
    /// Sets the confidence that a result needs to be learnt from, see `setLearning`.
    int setAdaptationConfidenceLevel(float x);
    float getAdaptationConfidenceLevel() const;
    /// Sets the length of the pause that ends a result within an utterance; the segmenter ends
    /// whole utterances, after its `postTime`. With 30000 or more, which is the default, an
    /// utterance has only one result: words behind a pause get lost, or the whole utterance is
    /// refused because of them. Free text is different: it goes on after any pause, with one result
    /// for each utterance.
    int setCompleteTimeout(int ms);
    int getCompleteTimeout() const;
    /// Sets the cost of `<GARBAGE>`, which stands for any speech; the recognizers that ship set 2.
    /// With a higher cost, phrases are preferred to it more often.
    int setWildcardModelPenalty(float x);
    float getWildcardModelPenalty() const;
    int setMode(int bits);
    int getMode() const;
    /// Has no effect, except that the getter returns the value. Use `setMode` to choose what
    /// results contain.
    int setResultMode(int bits);
    int getResultMode() const;
    int setResultUpdatedInterval(int ms);
    int getResultUpdatedInterval() const;
    /// These limit the time for recognising an utterance; 0 stands for no limit. `MaxDecodingTime`
    /// is the whole time. `MaxResponseTime` is the time beyond the utterance's length; with live
    /// sound, this is the time after its end. `MaxDecodingRate` is the whole time divided by the
    /// utterance's length. When a limit is reached, the words up to then are the result.
    int setMaxDecodingTime(int ms);
    int getMaxDecodingTime() const;
    int setMaxResponseTime(int ms);
    int getMaxResponseTime() const;
    int setMaxDecodingRate(float x);
    float getMaxDecodingRate() const;
    /// When recognition takes longer than this, it becomes faster and less thorough. 0 stands for
    /// never.
    int setTargetResponseTime(int ms);
    int getTargetResponseTime() const;
    int setTargetDecodingRate(float x);
    float getTargetDecodingRate() const;
    /// Sets the text that replaces words like "%wildcard%" in results. With " ", they are left out
    /// of accepted ones.
    int setUnifiedFillerToken(const char* text);
    const char* getUnifiedFillerToken();
    /// Sets whether recording stops after each utterance.
    int setAutoPauseEnabled(bool value);
    bool getAutoPauseEnabled() const;
    int setSamplesPerSec(int rate);
    int getSamplesPerSec() const;
    int setDeviceId(int id);
    int getDeviceId(const char* name) const;
    int setDeviceName(const char* name);
    const char* getDeviceName(int id) const;
    /// Chooses the segmenter, which finds the utterances in the sound: "G1" to "G4", "Gsm" or
    /// "Thresh"; the default is "G2". When the segmenter is replaced, utterances that still wait
    /// for recognition are lost. It is replaced for another type or sampling rate, and after
    /// `deallocateSegmenter`.
    int setSegmenterType(const char* type);
    const char* getSegmenterType() const;
    /// Sets some of the properties that `getSegmenterProperties` lists. For example,
    /// "postTime=1000" ends an utterance after a second of silence: the usual 600 ms cut the
    /// commands of slow speakers in two. G3 misses one of five short words unless it gets
    /// "pitchTracker_lookAheadTime=0 postForcedTime=100" before its first sound.
    /// `updateSegmenterProperties` sets `postTime` and the thresholds anew.
    int setSegmenterProperties(const char* text);
    const char* getSegmenterProperties();
    /// Measures the noise and adapts the segmenter to it. The noise is that of the samples, or that
    /// of the room if `data` is null. Returns the noise level from 0 to 20, -1 when it can't be
    /// measured (as in the room during a recording, or in the callback that hears of its end), or
    /// -2 for segmenters other than G2. If the level is 0, set the properties "volumeFactor100=800
    /// smoothingTime=80": then speech is also found when it is 9 dB quieter.
    int updateSegmenterProperties(const void* data, int byteCount);
    int setProperties(const char* text);
    const char* getProperties();
    /// Splits a text such as "name=value other=value". Returns each name followed by its value,
    /// which is null for a name without '='.
    static QEL::Array<QEL::String> splitJoinedKeyAndValues(const QEL::String& text);
    static QEL::Array<QEL::String> split(const QEL::String& text, unsigned short separator);
    static void replace(QEL::String& text, unsigned short character, const char* replacement);
    static void replace(QEL::String& text, const char* pattern, const char* replacement);

    // The recorder, the segmenter and the text filters are made when they are needed. With these
    // functions, a host can make them earlier, or free their memory. While they are in use, the
    // functions do nothing.
    void allocateRecorder();
    void deallocateRecorder();
    void allocateSegmenter();
    void deallocateSegmenter();
    /// Makes the filter anew that `filter()` uses, or without `host` the one that results go
    /// through.
    void allocateFilter(bool host);
    void deallocateFilter(bool host);

    // Sound.
    int resume();
    int pause(bool cancel, bool blocking);
    /// The data types: 16-bit samples with the low (1) or the high byte first (2), mu-law (3),
    /// A-law (4), feature frames (5) and compressed ones (6), Speex with "#!SPX" head or in Ogg
    /// (7), whose first piece needs 16 bytes.
    /// With the segmenter, pauses part the sound into utterances, else all of it is one: to hear
    /// several sentences then, call `setCompleteTimeout(800)` before. The segmenter may lose quiet
    /// speech, unless `updateSegmenterProperties` was called with some of the noise. Of two
    /// channels, the first is heard; sound with more has to be mixed before. Pauses have to be fed,
    /// too: when a stream just stops, its last utterance waits for more sound or `feedDataPause`.
    /// Refuses while an utterance is being recognized, so let `feedDataPause` block before.
    int feedDataResume(bool useSegmenter, int dataType, int channels);
    int feedData(const char* data, int byteCount);
    int feedDataPause(bool cancel, bool blocking);
    int cancelRecognizing();
    int getBufferedDataByteCount() const;
    int getBufferedUtteranceCount() const;
    int getVolume() const;
    int getSNR(int kind) const;
    int getThreshold() const;
    /// Recognises one utterance on the calling thread.
    bool decode();

    // The server, which recognises in place of a recognizer while there is one.
    /// Sets properties such as "serverName=host:port terminalId=service:user password=...". Returns
    /// false when a value isn't allowed.
    bool setServerProperties(const char* text);
    const char* getServerProperties();
    /// Connects to the server, and waits until it has accepted or refused. Returns whether it
    /// accepted.
    bool connect(const char* grammarFileNames);
    bool disconnect(bool wait);

    // Grammars. A source is a file or a text, a name what the grammar calls itself: "lamps", not
    // "lamps.jsgf". ABNF and XML grammars are called "file:lamps.abnf". The rule "*" means all
    // rules of a grammar, "*" for both names all grammars.
    int addRuleGrammar(const char* source);
    int removeRuleGrammar(const char* name);
    int setRuleGrammarEnabled(const char* grammar, const char* rule, bool enabled);
    int setRuleGrammars(const char* list);
    bool hasActiveRuleGrammars();
    /// Writes the names of all grammars, separated by '|'. Answers 0 when not all of them fit. A
    /// server's text is cut then, and the answer is 1.
    int listRuleGrammars(char* buffer, int size);

    // Logs of what is heard. Null for a directory or name that isn't set.
    bool setAudioLogPathName(const char* directory);
    const char* getAudioLogPathName() const;
    bool setAudioLogFileName(const char* pattern);
    const char* getAudioLogFileName() const;
    bool setAudioLogFormat(int format);
    int getAudioLogFormat() const;
    bool setRecordingAudioLogPathName(const char* directory);
    const char* getRecordingAudioLogPathName() const;
    bool setRecordingAudioLogFileName(const char* pattern);
    const char* getRecordingAudioLogFileName() const;
    bool setRecordingAudioLogFormat(int format);
    int getRecordingAudioLogFormat() const;
    const char* getSegmentedAudioLogFileName() const;
    const char* getRecordedAudioLogFileName() const;
    /// These delete old audio files below the log's directory, including those of other programs.
    /// If `sizeMB` is 0, the files of today and of the `days` days before are kept. Otherwise, as
    /// many whole days are kept as fit into `sizeMB` MiB, out of the latest `days` days including
    /// today, or of any if `days` is 0. If both are 0, all files are deleted. The ".dat" files
    /// stay, and so do logs of format 0 with 22,050 or more samples a second. Returns how many
    /// files were deleted, -1 without a directory, and -2 for negative numbers.
    int deleteAudioLogFiles(int days, int sizeMB);
    int deleteRecordingAudioLogFiles(int days, int sizeMB);

    // Speakers, their words and voices.
    const char* getProfilePathName() const;
    /// Sets the directory for speakers' profiles. Use it when the host may not write beside the
    /// recognizer's file.
    int setProfilePathName(const char* path);
    const char* getProfileId() const;
    /// Chooses the speaker: a name, "speaker:domain" with a domain that was saved as a profile
    /// before, or "" for nobody. Load a recognizer before, or it answers 0 and waits for the first
    /// utterance. Words and learning of the speaker before are lost unless `saveProfile` has kept
    /// them.
    int setProfileId(const char* id);
    /// Saves what is known of the speaker. What other programs have saved of the same speaker
    /// meanwhile is kept. Refuses while no speaker is set. With a server, saves there and here.
    int saveProfile();
    /// Forgets what was learnt of the speaker since the profile was saved. Without a speaker,
    /// forgets all that was learnt. With a server, forgets only what the server has learnt, and
    /// words that were set meanwhile: a voice that was learnt here stays.
    int resetProfile();
    /// Sets the speaker's own words, in place of the former ones, separated by '|'. Each consists
    /// of its written form, its spoken form, a word class or nothing, and its sounds, with one
    /// blank between these: `scriptorium scriptorium  "S K R IH P T AO R IY AH M"`. Grammars still
    /// recognise the former words until the recognizer is unloaded. If the recognizer takes
    /// dictation, grammars only recognise words that are set after `setKeepAttribute(true)`. Words
    /// that were set for a recognizer without dictation must be set again for one with it.
    int setProfileWords(const char* words);
    const char* getProfileWords() const;
    int setKeepAttribute(bool keep);
    bool getKeepAttribute() const;
    /// For dictation: sets the text before and behind the next utterance, as in
    /// "dear|mr||sincerely|yours".
    int setTextualContext(const char* text);
    const char* getTextualContext() const;
    /// Sets what is learnt from accepted utterances. 0: nothing. 1: how the speaker sounds, which
    /// helps with the next utterance. 3: also what `adaptProfile` needs. Set a confidence level,
    /// too: otherwise noise is accepted and learnt from. From 1 on, there are fewer errors in
    /// most noise, but a few more beside steady hiss, such as rain or a fan, and when somebody only
    /// says two or three short words again and again.
    int setLearning(int level);
    int getLearning() const;
    /// Adapts the profile in use to the speaker's voice. Returns 2 when the voice was learnt, and 1
    /// when there was too little speech. Returns 0 without a profile, with less than
    /// `setLearning(3)`, or while audio is recorded, fed or recognized. The voice is learnt from
    /// utterances that a grammar accepts; `examples/read-aloud.jsgf` has sentences to read. Only
    /// the recognizer that has learnt a voice can use it. When another recognizer learns it for the
    /// same profile, the first one's data are removed.
    int adaptProfile();
    /// The milliseconds of speech that `adaptProfile` would learn from, -1 without a recognizer.
    int getProfileAdaptationTime() const;
    int clearProfileAdaptationData();
    int mergeProfileAdaptationData(const char* speaker);

    // These functions recognise speakers by their voices. Call them from the callback with a
    // result: they use the utterance of that result. Ranges are "start:end:start:end" in
    // milliseconds, as in field 3 of the result. Null stands for the ranges of the last call; at
    // first, for all words with high confidence.
    /// If words are to be recognised, too, load the recognizer for them first.
    bool allocateSpeakerRecognizer(const char* fileName);
    bool deallocateSpeakerRecognizer();
    /// Learns the voice of this utterance for the profile in use. With mode 0, which is for the
    /// first utterance, begins anew; with mode 1, adds to what the profile has. Voices change: with
    /// ten sentences from all parts of a session, 98 of 100 later ones are recognised, with ten in
    /// a row only 92. Enroll in a quiet place. In hissing noise, no more than 10 of 100 strangers
    /// are accepted even then, but up to 17 of 100 sentences and 36 of 100 single words by the
    /// speaker are refused.
    int enroll(int mode, const char* timeRanges);
    /// Compares this utterance with the voice of the profile in use. The score is from 0 to 1;
    /// above 0.5, it is rather this speaker than somebody else. This is no lock: with
    /// "speakers.tn.gz", 3 of 100 sentences and 6 of 100 single words by strangers get such a
    /// score. If the voice was learnt in loud noise, it is a third of them, and with some
    /// microphones most. So it is with 8,000 samples a second, and, while no recognizer for words
    /// is loaded, with single words amid a second of noise. A product should find its own threshold
    /// with its own recordings. Enroll ten words or more, some of them later than others; otherwise
    /// many utterances of the speaker are refused. Voices that were learnt with another
    /// "speakers.tn.gz" are refused, and the message log tells that: enroll them anew.
    int verify(float* score, float* rawScore, const char* timeRanges);
    /// Does the same for several speakers, with their profiles as `saveProfile` has stored them.
    /// The one with the lowest raw score is speaking. If `names` is null and `profileN` the same as
    /// before, the utterance is added to the last test.
    int verifyProfiles(int profileN, const char** names, float* scores, float* rawScores,
                       const char* timeRanges);
    /// Tells to which classes of speakers the voice of the profile in use belongs. This is the
    /// voice that was learnt, not that of the latest utterance. `values` gets the share of male
    /// voices, and then a value for each class. If it is null, only their number is returned.
    int classify(int* valueN, float* values);
    /// `classify` for several speakers: a row for each value, with a column for each speaker.
    int classifyProfiles(int profileN, const char** names, int* valueN, float* values);

    // The filter that gives texts their final form, when the mode has ORV_MODE_FILTER. With the
    // property "Language=en" it writes English: "twenty|three" as "23", and sentences with
    // capitals.
    bool setFilterProperties(const char* text);
    const char* getFilterProperties() const;
    /// Converts any text in this way. Behind a word, other ways to write it may follow, each after
    /// a blank. Blanks inside of these are written as "%20": "23 Twenty%20three|.".
    const char* filter(const char* text);

    /// Returns measured values of the utterance for which the callback is being called. `type` is 0
    /// for powers, 1 for pitches, 2 for power spectra, 3 for formants.
    const char* getExtendedResultData(int type);

private:
    struct Members;

    ~OrvDsrsRecognizer();

    const std::unique_ptr<Members> m_;
};
