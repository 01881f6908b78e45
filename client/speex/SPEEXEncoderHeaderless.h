#pragma once

#include <memory>
#include <vector>

namespace ORV {

class SpeexEncoder;

class SPEEXEncoderHeaderlessListener {
public:
    /// Takes the head of the stream, or a frame. The bytes are only valid during the call.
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
    /// Returns how many bytes were taken: all of them.
    int encode(const char* pcm, int byteCount);
    /// Sends what is left, with the silence that fills up the last frame.
    int close();

    int getSamplesPerSec() const { return samplesPerSec_; }
    int getBitsPerSample() const { return bitsPerSample_; }
    int getChannels() const { return channels_; }

    /// The size in bytes of the whole stream for so many bytes of audio. 0 when `open` would refuse
    /// the audio.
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
    /// Forgets what `handOut` has returned, to make room for what comes next.
    void clearHandedOut();
    /// The bytes that wait, `getSize` of them, or null when there are none. Forgotten before the
    /// next bytes come.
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
/// Returns how many bytes were taken, or -1 without a handle or data.
int ORV_SPEEXENCODERHEADERLESS_encode(void* handle, const char* data, int byteCount);
/// The bytes that were encoded since the last call. Valid until a call encodes more.
const char* ORV_SPEEXENCODERHEADERLESS_getEncodedData(void* handle);
int ORV_SPEEXENCODERHEADERLESS_getEncodedDataByteCount(void* handle);
int ORV_SPEEXENCODERHEADERLESS_close(void* handle);
void ORV_SPEEXENCODERHEADERLESS_release(void* handle);

/// Encodes all of the sound at once. `outByteCount` has the room in `out` and receives what was
/// written, or without `data` or `out` the room that is needed. Returns how many bytes were taken,
/// or -1.
int ORV_speexEncodeHeaderless(int samplesPerSec, int bitsPerSample, int channels, int quality,
                              int complexity, const char* data, int byteCount, char* out,
                              int* outByteCount);
}
