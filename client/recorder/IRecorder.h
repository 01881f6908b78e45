#pragma once

#include <string>

#include "client/recorder/IRecorderListener.h"

/// Captures speech on a thread of its own.
class IRecorder {
public:
    /// Destroys the recorder.
    virtual void release() = 0;
    /// Returns the previous listener. Listeners are not owned.
    virtual IRecorderListener* setRecorderListener(IRecorderListener* listener) = 0;
    /// Begins to capture. Returns 1 when that runs, after the listener has heard of it.
    virtual int resume(int) = 0;
    /// Ends capturing and waits for that. On the capture thread it doesn't wait.
    virtual void suspend() = 0;
    virtual bool isActive() const = 0;
    virtual int getSamplesPerSec() const = 0;
    virtual int getBitsPerSample() const = 0;
    virtual int getChannels() const = 0;
    /// -1 for the default device.
    virtual int getDeviceId() const = 0;
    virtual void setDeviceId(int id) = 0;
    virtual const char* getDeviceName() const = 0;
    virtual void setDeviceName(const char* name) = 0;
    virtual ~IRecorder() = default;
    /// Which device could not be opened by the latest `resume`, and why. Empty when none failed.
    virtual std::string getFailure() const { return {}; }
};

IRecorder* createRecorder(int samplesPerSec, int bitsPerSample, int channels, int deviceId);
