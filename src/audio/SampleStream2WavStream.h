#pragma once

#include "audio/ArrayStreams.h"
#include "audio/IAudioStream.h"

namespace QEL {

/// Writes the whole stream as a WAV file with one channel. At the end it goes back to fill in the
/// sizes, and leaves the position there. T is `ArrayOutputStream` or `FileOutputStream`.
template <class T>
void writeWavIntoOutputStream(ISampleStream* stream, T* out);

namespace internal {

void write32BitLsbf(IOutputStream* out, int value);
void write16BitLsbf(IOutputStream* out, short value);
void writeLsb(IOutputStream* out, const short* samples, unsigned int n);

}  // namespace internal

/// Turns a stream into the bytes of a WAV file. Reads all of the stream at once.
class SampleStream2WavStream : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStream2WavStream", IInputStream)

public:
    explicit SampleStream2WavStream(ISampleStream* stream);
    static Ref<SampleStream2WavStream> construct(ISampleStream* stream);

    using IInputStream::read;
    int read(char* buffer, int n) override { return reader_->read(buffer, n); }
    int skip(int n) override { return reader_->skip(n); }
    int available() const override { return reader_->available(); }
    bool isActive() const override { return false; }
    void close() override {}

private:
    std::vector<char> file_;
    Ref<ArrayInputStream> reader_;
};

}  // namespace QEL
