#pragma once

/// Hears from a recorder, on its capture thread.
class IRecorderListener {
public:
    virtual ~IRecorderListener() = default;

    virtual void resumed() {}
    virtual void suspended() {}
    /// `data` has 16-bit samples. When it is null, the negative count is the code of an error.
    virtual void audioRecorded(const void* /*data*/, int /*byteCount*/) {}
    /// Some sound is lost: the listener was too slow for it, or there was no memory.
    virtual void lostSound() {}
    /// The device gives no sound, for this reason, until `continued` or `suspended` is called.
    virtual void interrupted(const char* /*reason*/) {}
    virtual void continued() {}
};
