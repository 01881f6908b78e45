#pragma once

#include "audio/IAudioStream.h"
#include "base/IInputStream.h"

namespace QEL {

/// A sample stream as bytes: two for each sample, the least significant first.
class SampleStream2InputStream : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStream2InputStream", IInputStream)

public:
    explicit SampleStream2InputStream(ISampleStream* stream) : stream_(stream) {}

    using IInputStream::read;
    int read(char* buffer, int n) override;
    /// Only skips even numbers of bytes.
    int skip(int n) override;
    int available() const override;
    bool isActive() const override { return stream_->isActive(); }
    void close() override {}

private:
    bool readHalf(char* first);

    Ref<ISampleStream> stream_;
    char second_ = 0;  ///< The second byte of a sample whose first one was read.
    bool isSecondLeft_ = false;
};

}  // namespace QEL
