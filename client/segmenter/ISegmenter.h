#pragma once

/// Hears of the utterances that a segmenter finds: one `audioStarted`, pieces without gap or
/// overlap, one `audioEnded`, which another event may accompany.
///
/// The calls come from inside `addData` and `suspend`, on the thread that calls those and with the
/// segmenter's lock held. So take the data, note the event and return: wait for nobody and run no
/// code of the host. The getters of the segmenter may be called, and `suspend`.
class ISegmenterListener {
public:
    virtual ~ISegmenterListener() = default;

    // Times are milliseconds since `resume`.
    virtual void audioStarted(int /*timeMs*/) {}
    /// Both parts are valid during the call only. Feature frames are null where there are none.
    virtual void audioProvided(const void* /*samples*/, int /*sampleBytes*/, const void* /*frames*/,
                               int /*frameBytes*/) {}
    virtual void audioEnded(int /*timeMs*/) {}
    /// The utterance passed the maximum time; the rest of it is dropped.
    virtual void audioTooLong() {}
    virtual void audioTooLoud() {}
};

/// Cuts recorded or fed audio into utterances. Created inactive; settings outlive `suspend`.
///
/// Data types are `ORV_DATA_PCM_LSB` to `ORV_DATA_A_LAW`.
class ISegmenter {
public:
    /// Destroys the segmenter.
    virtual void release() { delete this; }
    /// The listener is not owned; null for none.
    virtual void setSegmenterListener(ISegmenterListener* listener) = 0;
    virtual void setSamplesPerSec(int samplesPerSec) = 0;
    virtual int getSamplesPerSec() const = 0;
    virtual void setDataType(int dataType) = 0;
    virtual int getDataType() const = 0;
    virtual void setOutDataType(int dataType) = 0;
    virtual int getOutDataType() const = 0;
    virtual void setPrePostMinTime(int preTimeMs, int preForcedTimeMs, int postTimeMs,
                                   int postForcedTimeMs, int minTimeMs) = 0;
    /// 0 for no limit.
    virtual void setMaxTime(int ms) = 0;
    virtual void setMaxOutputTime(int ms) = 0;
    virtual int getMaxOutputTime() = 0;
    virtual void setThreshold(int threshold) = 0;
    virtual void setAttackThreshold(int threshold) = 0;
    virtual void setOutThreshold(int threshold) = 0;
    /// On the variation of the volume.
    virtual void setMVThreshold(int threshold) = 0;
    /// Takes name=value items. Returns how many it took, 0 while active.
    virtual int setProperties(const char* text) = 0;
    /// Valid until the next call on this thread.
    virtual const char* getProperties() = 0;
    virtual void resume() = 0;
    /// Ends an open utterance first.
    virtual void suspend() = 0;
    virtual bool isActive() const = 0;
    /// Any number of bytes; what fills no whole unit waits for the next call.
    virtual void addData(const char* data, int byteCount) = 0;
    /// Of the latest audio.
    virtual int getVolume() const = 0;
    virtual void setVolumeMode(int mode) = 0;
    virtual int getVolumeMode() const = 0;
    /// In decibels: 0 = speech to noise, 1 = speech, 2 = noise; 3 = count of clipped samples.
    virtual int getSNR(int kind) const = 0;
    // The thresholds in effect.
    virtual int getThreshold() const = 0;
    virtual int getAttackThreshold() const = 0;
    virtual int getOutThreshold() const = 0;
    virtual int getMVThreshold() const = 0;

    virtual ~ISegmenter() = default;
};

/// Makes one of the client's segmenters for 16-bit samples: "G1", "G2", "G3" or "G4", in any case.
/// Other names get "G2".
ISegmenter* createSegmenter(int samplesPerSec, const char* type);
