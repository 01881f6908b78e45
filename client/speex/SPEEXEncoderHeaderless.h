#pragma once

#include <memory>
#include <vector>

namespace ORV {

class SpeexEncoder;

class SPEEXEncoderHeaderlessListener {
public:
    /// The head of the stream, or a frame. The bytes are gone afterwards.
    virtual void speexDataProvided(const char* data, int byteCount) = 0;

protected:
    ~SPEEXEncoderHeaderlessListener() = default;
};

/// Makes Speex without a container: a head of 16 bytes, then frames of the size that it tells.
/// `SPEEXDecoderHeaderless` reads it.
class SPEEXEncoderHeaderless {
public:
    static constexpr int kHeadSize = 16;

    SPEEXEncoderHeaderless();
    virtual ~SPEEXEncoderHeaderless();
    SPEEXEncoderHeaderless(const SPEEXEncoderHeaderless&) = delete;
    SPEEXEncoderHeaderless& operator=(const SPEEXEncoderHeaderless&) = delete;

    SPEEXEncoderHeaderlessListener* setListener(SPEEXEncoderHeaderlessListener* listener) {
        return listener_ = listener;
    }
    /// Sends the head. Returns 0, and sends nothing, when it is open or can't take such audio. The
    /// quality goes from 0 to 10.
    int open(int samplesPerSec, int bitsPerSample, int channels, int quality, int complexity);
    /// Returns the bytes taken, which are all.
    int encode(const char* pcm, int byteCount);
    /// Sends what is left, with the silence that fills up the last frame.
    int close();

    int getSamplesPerSec() const { return samplesPerSec_; }
    int getBitsPerSample() const { return bitsPerSample_; }
    int getChannels() const { return channels_; }

    /// How long the whole stream will be for audio of this length. 0 when `open` would refuse it.
    static int getStreamSize(int samplesPerSec, int bitsPerSample, int channels, int quality,
                             int byteCount);

private:
    SPEEXEncoderHeaderlessListener* listener_ = nullptr;
    std::unique_ptr<SpeexEncoder> encoder_;
    int samplesPerSec_ = 0;
    int bitsPerSample_ = 0;
    int channels_ = 0;
};

/// Collects the stream in a buffer that grows.
class SPEEXEncoderHeaderlessC : public SPEEXEncoderHeaderless,
                                public SPEEXEncoderHeaderlessListener {
public:
    SPEEXEncoderHeaderlessC() { setListener(this); }
    void speexDataProvided(const char* data, int byteCount) override;

    void clear() { encoded_.clear(); }
    /// What `handOut` has returned makes room for what comes next.
    void clearHandedOut();
    /// Null when there is nothing.
    const char* handOut();
    int getSize() const { return static_cast<int>(encoded_.size()); }

private:
    std::vector<char> encoded_;
    bool isHandedOut_ = false;
};

/// Writes the stream into a buffer of the caller. A piece that doesn't fit is left out.
class SPEEXEncoderHeaderlessC_old : public SPEEXEncoderHeaderless,
                                    public SPEEXEncoderHeaderlessListener {
public:
    SPEEXEncoderHeaderlessC_old(char* out, int room) : out_(out), room_(room) { setListener(this); }
    void speexDataProvided(const char* data, int byteCount) override;
    int getWrittenCount() const { return writtenCount_; }

private:
    char* out_;
    int room_;
    int writtenCount_ = 0;
};

}  // namespace ORV

extern "C" {

void* ORV_SPEEXENCODERHEADERLESS_create();
int ORV_SPEEXENCODERHEADERLESS_open(void* handle, int samplesPerSec, int bitsPerSample,
                                    int channels, int quality, int complexity);
/// The bytes taken, or -1 without a handle or data.
int ORV_SPEEXENCODERHEADERLESS_encode(void* handle, const char* data, int byteCount);
/// What came since the last call, valid until the next call that adds to it.
const char* ORV_SPEEXENCODERHEADERLESS_getEncodedData(void* handle);
int ORV_SPEEXENCODERHEADERLESS_getEncodedDataByteCount(void* handle);
int ORV_SPEEXENCODERHEADERLESS_close(void* handle);
void ORV_SPEEXENCODERHEADERLESS_release(void* handle);

/// Encodes all at once. `outByteCount` holds the room in `out` and receives what was written, or
/// without data or `out` the room that is needed. Returns the bytes taken, or -1.
int ORV_speexEncodeHeaderless(int samplesPerSec, int bitsPerSample, int channels, int quality,
                              int complexity, const char* data, int byteCount, char* out,
                              int* outByteCount);
}
