#pragma once

#include <memory>
#include <vector>

#include "audio/IAudioStream.h"
#include "base/os/linux/Mutex.h"
#include "base/os/linux/Signal.h"
#include "client/features/FeatureFrameCompressor.h"

namespace QEL {

/// Hands an utterance's feature frames from the thread that writes them to the one that reads them.
/// Holds plain frames, 12 big-endian floats each, or compressed records, a whole frame first and 8
/// bytes for each later one. Readers may ask for either.
class DsrStreamBuffer : public IDsrStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/DsrStreamBuffer", IDsrStream)

public:
    DsrStreamBuffer(unsigned int samplesPerSec, unsigned int frameRate, long long startTime,
                    bool compressed);

    /// Sets the size in bytes, rounded down to whole plain frames, but at least one. Bytes that no
    /// longer fit are lost.
    void setBufferSize(unsigned int bytes);
    /// The size in bytes, as `setBufferSize` has rounded it.
    unsigned int getBufferSize() const;
    /// The bytes that wait for a reader.
    unsigned int getByteCount() const;

    // Floats are stored as they lie in memory: callers hold them in big-endian order.

    /// Returns how many bytes found room. Throws once the buffer is closed, as do the other
    /// functions that write.
    unsigned int writeNonBlocking(const char* bytes, unsigned int count);
    unsigned int writeNonBlocking(const float* values, unsigned int count);
    /// Waits for room. Also throws once the buffer is inactive.
    void writeBlocking(const char* bytes, unsigned int count);
    void writeBlocking(const float* values, unsigned int count);
    void writeResizing(const char* bytes, unsigned int count);
    void writeResizing(const float* values, unsigned int count);

    unsigned int available() const override;
    bool isActive() const override;
    long long getStartTime() const override { return startTime_; }
    unsigned int getFrameRate() const override { return frameRate_; }
    unsigned int skipFrames(unsigned int n) override;
    /// Ends writing and reading at once.
    void close() override;
    using IDsrStream::read;
    bool read(float* frame) override;
    unsigned int getDimension() const override { return 12; }

    /// Reads the next compressed record, up to 48 bytes. Returns its size, 0 at the end.
    int read(char* record);
    /// Ends writing. Readers still get what is there.
    void deactivate();
    /// The time that has been read, in milliseconds.
    unsigned int getCurrentEndTime() const;
    /// The number of frames that have been read.
    unsigned int getCurrentEndTimeInSamples() const;

private:
    unsigned int append(const char* bytes, unsigned int count);
    unsigned int takeRecord(char* out);
    ORV::FeatureFrameCompressor& compressor();
    void checkOpen(const char* operation) const;

    mutable Mutex mutex_;  ///< Guards all that follows.
    Signal dataSignal_;
    Signal spaceSignal_;
    std::vector<char> bytes_;
    std::size_t start_ = 0;  ///< The index of the first byte that waits for a reader.
    std::size_t used_ = 0;
    unsigned int samplesPerSec_;
    unsigned int frameRate_;
    long long startTime_;
    bool active_ = true;
    bool closed_ = false;
    unsigned int framesRead_ = 0;
    bool compressed_;
    std::unique_ptr<ORV::FeatureFrameCompressor> compressor_;
};

}  // namespace QEL
