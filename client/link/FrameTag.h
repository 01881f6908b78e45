#pragma once

namespace ORV {

/// The first byte of what goes to a recognition server. Frames of audio carry the tag of its
/// format, which tells the rate as well.
namespace FrameTag {

enum : int {
    Disconnect = -1,
    UtteranceStart = 1,
    Command = 2,
    Connect = 3,
    ConnectRelay = 9,
    OldUtteranceStart = 10,
    UtteranceEnd = 12,
    UtteranceCancel = 15,

    // 16-bit samples, big-endian.
    Msb8k = 22,
    Msb11k = 17,
    Msb16k = 11,
    Msb22k = 19,
    // Feature frames.
    Frames8k = 24,
    Frames11k = 16,
    Frames16k = 13,
    CompressedFrames8k = 6,
    CompressedFrames11k = 7,
    CompressedFrames16k = 5,
    PitchFrames8k = 26,
    PitchFrames11k = 27,
    PitchFrames16k = 25,
    // Headerless Speex packets.
    Speex8k = 33,
    Speex11k = 34,
    Speex16k = 32,
    Speex22k = 35,
    // G.711 at 8000 Hz.
    MuLaw = 14,
    ALaw = 41,
};

}  // namespace FrameTag

}  // namespace ORV
