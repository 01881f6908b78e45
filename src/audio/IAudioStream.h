#pragma once

#include "base/Array.h"
#include "base/Ref.h"

namespace QEL {

/// Audio that its reader pulls: samples or feature frames, both called frames here.
class IAudioStream : public RefObject {
    QEL_OBJECT("com/trevix/audio/IAudioStream", RefObject)

public:
    /// How many frames can be read without waiting.
    virtual unsigned int available() const = 0;
    /// Whether more frames may still come. Those that are there can always be read.
    virtual bool isActive() const = 0;
    /// The time of the first frame in milliseconds.
    virtual long long getStartTime() const = 0;
    virtual unsigned int getFrameRate() const = 0;
    /// Reads up to n frames and drops them. Returns how many.
    virtual unsigned int skipFrames(unsigned int n) = 0;
    /// Stops the stream. Threads that wait in it return.
    virtual void close() {}
};

/// A stream of 16-bit samples with one channel.
class ISampleStream : public IAudioStream {
    QEL_OBJECT("com/trevix/audio/ISampleStream", IAudioStream)

public:
    /// Reads n samples. Returns fewer only when no more will come.
    virtual unsigned int read(short* buffer, unsigned int n) = 0;
    unsigned int skipFrames(unsigned int n) override;

    Array<short> read(unsigned int n);
};

/// Feature frames of floats.
class IDsrStream : public IAudioStream {
    QEL_OBJECT("com/trevix/audio/IDsrStream", IAudioStream)

public:
    /// Reads a frame. Returns false when no more will come.
    virtual bool read(float* frame) = 0;
    /// Reads a frame. Returns an empty array at the end.
    virtual Array<float> read();
    virtual unsigned int getDimension() const = 0;
};

/// Streams of several channels.
class ISampleStreamMulti : public IAudioStream {
    QEL_OBJECT("com/trevix/audio/ISampleStreamMulti", IAudioStream)
};

}  // namespace QEL
