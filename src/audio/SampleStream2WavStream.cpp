/*
 * Writes a sample stream as a WAV file with 16-bit PCM in one channel. The length is unknown until
 * the stream has been read to its end, so both size fields first get 0 and writeSize() goes back
 * to fill them in. That is why the output must support seeking. SampleStream2WavStream does all
 * this in its constructor, into memory, and then serves reads from the finished bytes.
 */
#include "audio/SampleStream2WavStream.h"

#include <algorithm>
#include <cstdint>

#include "base/Exception.h"
#include "base/FileOutputStream.h"

namespace QEL {

namespace internal {

void write32BitLsbf(IOutputStream* out, int value) {
    const auto u = static_cast<std::uint32_t>(value);
    const char bytes[] = {static_cast<char>(u & 0xFF), static_cast<char>(u >> 8 & 0xFF),
                          static_cast<char>(u >> 16 & 0xFF), static_cast<char>(u >> 24)};
    out->write(bytes, 4);
}

void write16BitLsbf(IOutputStream* out, short value) {
    const char bytes[] = {static_cast<char>(value & 0xFF), static_cast<char>(value >> 8 & 0xFF)};
    out->write(bytes, 2);
}

void writeLsb(IOutputStream* out, const short* samples, unsigned int n) {
    out->write(reinterpret_cast<const char*>(samples), 2 * n);
}

}  // namespace internal

namespace {

template <class T>
void writeSize(T* out, unsigned int position, unsigned int size) {
    if (out->seekp(position) < 0) QEL_THROW(IOException, "cannot go back in a WAV file");
    internal::write32BitLsbf(out, static_cast<int>(size));
}

}  // namespace

template <class T>
void writeWavIntoOutputStream(ISampleStream* stream, T* out) {
    using internal::write16BitLsbf;
    using internal::write32BitLsbf;
    const auto rate = static_cast<int>(stream->getFrameRate());

    out->write("RIFF", 4);
    // Remembers the position instead of assuming 4, as the output may already hold data.
    const auto fileSizeAt = static_cast<unsigned>(out->tellp());
    write32BitLsbf(out, 0);
    out->write("WAVEfmt ", 8);
    // The length of the format fields that follow: 2 + 2 + 4 + 4 + 2 + 2 bytes.
    write32BitLsbf(out, 16);
    write16BitLsbf(out, 1);  // PCM
    write16BitLsbf(out, 1);  // One channel.
    write32BitLsbf(out, rate);
    // Bytes per second, two for each sample: 8000 Hz give 16000.
    write32BitLsbf(out, static_cast<int>(2u * static_cast<unsigned>(rate)));
    write16BitLsbf(out, 2);
    write16BitLsbf(out, 16);
    out->write("data", 4);
    const auto dataSizeAt = static_cast<unsigned>(out->tellp());
    write32BitLsbf(out, 0);

    constexpr unsigned int kBlock = 512;
    short samples[kBlock];
    unsigned int total = 0;
    // A short block ends the loop but still counts: 1000 samples come as 512 and 488.
    for (unsigned int n = kBlock; n == kBlock; total += n) {
        n = stream->read(samples, kBlock);
        internal::writeLsb(out, samples, n);
    }
    // Counts what follows the size field: 36 header bytes and the samples. 1000 samples give 2036.
    writeSize(out, fileSizeAt, (total + 18) * 2);
    writeSize(out, dataSizeAt, total * 2);
}

// The template is defined in this source file, so other files can link only to the instances made
// here.
template void writeWavIntoOutputStream(ISampleStream*, ArrayOutputStream*);
template void writeWavIntoOutputStream(ISampleStream*, FileOutputStream*);

SampleStream2WavStream::SampleStream2WavStream(ISampleStream* stream) {
    // The 22 stands for the 44 header bytes, halved like the samples. The cap limits the memory
    // reserved up front when the stream reports a huge count, and the array can still grow.
    file_.reserve((std::min(stream->available(), 1u << 20) + 22) * 2);
    const Ref<ArrayOutputStream> out = new ArrayOutputStream(file_);
    writeWavIntoOutputStream(stream, out.get());
    reader_ = new ArrayInputStream(file_);
}

Ref<SampleStream2WavStream> SampleStream2WavStream::construct(ISampleStream* stream) {
    return new SampleStream2WavStream(stream);
}

}  // namespace QEL
