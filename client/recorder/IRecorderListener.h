#pragma once

/// Hears from a recorder, on its capture thread.
class IRecorderListener {
public:
    virtual ~IRecorderListener() = default;

    virtual void resumed() {}
    virtual void suspended() {}
    /// 16-bit samples. Without data the negative count is the code of an error.
    virtual void audioRecorded(const void* /*data*/, int /*byteCount*/) {}
    /// The listener was too slow for all of the sound, or there was no memory for it.
    virtual void lostSound() {}
    /// No sound comes from the device, for the reason, until `continued` or `suspended`.
    virtual void interrupted(const char* /*reason*/) {}
    virtual void continued() {}
};
