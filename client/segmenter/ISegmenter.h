#pragma once

/// Gets the utterances that a segmenter finds. For each one, `audioStarted` is called, then
/// `audioProvided` for all its audio without gap or overlap, then `audioEnded`, perhaps together
/// with `audioTooLong` or `audioTooLoud`.
///
/// The calls come from inside `addData` and `suspend`, on the thread that calls those, while the
/// segmenter's lock is held. So take the data, note the event and return: don't wait for anything,
/// and don't call the host. The segmenter's getters and `suspend` may be called.
class ISegmenterListener {
public:
    virtual ~ISegmenterListener() = default;

    // Times are milliseconds since `resume`.
    virtual void audioStarted(int /*timeMs*/) {}
    /// The data are only valid during the call. `frames` is null when there are no feature frames.
    virtual void audioProvided(const void* /*samples*/, int /*sampleBytes*/, const void* /*frames*/,
                               int /*frameBytes*/) {}
    virtual void audioEnded(int /*timeMs*/) {}
    /// The utterance is longer than the maximum time. The rest of it is dropped.
    virtual void audioTooLong() {}
    virtual void audioTooLoud() {}
};

/// Cuts audio into utterances. A new segmenter is inactive until `resume`. Settings stay the same
/// after `suspend`.
///
/// Data types are `ORV_DATA_PCM_LSB` to `ORV_DATA_A_LAW`.
class ISegmenter {
public:
    /// Destroys the segmenter.
    virtual void release() { delete this; }
    /// Sets the listener, which isn't owned; null for none.
    virtual void setSegmenterListener(ISegmenterListener* listener) = 0;
    virtual void setSamplesPerSec(int samplesPerSec) = 0;
    virtual int getSamplesPerSec() const = 0;
    virtual void setDataType(int dataType) = 0;
    virtual int getDataType() const = 0;
    virtual void setOutDataType(int dataType) = 0;
    virtual int getOutDataType() const = 0;
    virtual void setPrePostMinTime(int preTimeMs, int preForcedTimeMs, int postTimeMs,
                                   int postForcedTimeMs, int minTimeMs) = 0;
    /// Sets the maximum length of an utterance; 0 for no limit.
    virtual void setMaxTime(int ms) = 0;
    virtual void setMaxOutputTime(int ms) = 0;
    virtual int getMaxOutputTime() = 0;
    virtual void setThreshold(int threshold) = 0;
    virtual void setAttackThreshold(int threshold) = 0;
    virtual void setOutThreshold(int threshold) = 0;
    /// Sets the threshold for the variation of the volume.
    virtual void setMVThreshold(int threshold) = 0;
    /// Sets properties from name=value items. Returns how many were accepted; 0 while active.
    virtual int setProperties(const char* text) = 0;
    /// The text is valid until the next call on this thread.
    virtual const char* getProperties() = 0;
    virtual void resume() = 0;
    /// If an utterance is open, ends it first.
    virtual void suspend() = 0;
    virtual bool isActive() const = 0;
    /// Takes any number of bytes. An incomplete sample or frame at the end waits for the next call.
    virtual void addData(const char* data, int byteCount) = 0;
    /// The volume of the latest audio.
    virtual int getVolume() const = 0;
    virtual void setVolumeMode(int mode) = 0;
    virtual int getVolumeMode() const = 0;
    /// Tells a level in decibels: `kind` is 0 for speech to noise, 1 for speech, 2 for noise. 3
    /// tells the number of clipped samples.
    virtual int getSNR(int kind) const = 0;
    // The thresholds in use now, which may have adapted to the audio.
    virtual int getThreshold() const = 0;
    virtual int getAttackThreshold() const = 0;
    virtual int getOutThreshold() const = 0;
    virtual int getMVThreshold() const = 0;

    virtual ~ISegmenter() = default;
};

/// Makes a segmenter for 16-bit samples. `type` is "G1", "G2", "G3" or "G4", in upper or lower
/// case; for any other name it is "G2".
ISegmenter* createSegmenter(int samplesPerSec, const char* type);
