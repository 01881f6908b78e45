#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>

namespace ORV {

/// An audio log of 16-bit samples. The name decides on the format: ".wav", ".spx" for Speex in Ogg,
/// or else samples alone. The caller gives and gets samples with the low byte first.
class AudioFile {
public:
    /// The name is written into Speex files. At most 62 bytes of it count.
    explicit AudioFile(const char* producerName = "AudioFile");
    virtual ~AudioFile();
    AudioFile(const AudioFile&) = delete;
    AudioFile& operator=(const AudioFile&) = delete;

    void setProducerName(const char* name);
    const char* getProducerName() const { return producerName_.c_str(); }

    /// Creates the file. `type` is for files of samples alone: 'm' for the high byte first, 'l' for
    /// the low one. Quality and complexity are for Speex.
    bool open(const char* fileName, int samplesPerSec, int bitsPerSample, int channels, char type,
              int quality, int complexity);
    /// Opens an existing file to read, but no Speex. `type` as above, or 'u' or 'a' for G.711, as
    /// in files named ".mu" and ".alaw".
    bool open(const char* fileName, char type);
    /// `write` and `read` return how many bytes were taken or given.
    int write(const char* data, int byteCount);
    int read(char* buffer, int byteCount);
    /// False when no file was open or something couldn't be written.
    bool close();

    bool isOpened() const { return file_ != nullptr; }
    /// Null without a name.
    const char* getFileName() const { return fileName_.empty() ? nullptr : fileName_.c_str(); }
    int getSamplesPerSec() const { return samplesPerSec_; }
    int getBitsPerSample() const { return bitsPerSample_; }
    int getChannels() const { return channels_; }

private:
    class SpeexStream;

    bool writeWavHeader(std::int64_t sizeOfRest);
    bool readWavHeader();
    void abandon();

    std::string producerName_;
    std::string fileName_;
    bool isWriting_ = false;
    bool isWav_ = false;
    char type_ = 0;
    std::FILE* file_ = nullptr;
    std::unique_ptr<SpeexStream> speex_;
    std::int64_t dataByteCount_ = 0;
    int samplesPerSec_ = 0;
    int bitsPerSample_ = 0;
    int channels_ = 0;
};

}  // namespace ORV
