#include "client/link/ServerAudio.h"

#include <algorithm>

#include "client/link/FrameTag.h"

namespace ORV {

namespace {

struct Row {
    ServerAudio format;
    const char* name;
    int tag8k;
    int tag11k;
    int tag22k;
    int tag16k;  ///< The tag for 16,000 samples a second, and for all other rates.
};

constexpr Row kRows[] = {
    {ServerAudio::Speex, "SPEEX", FrameTag::Speex8k, FrameTag::Speex11k, FrameTag::Speex22k,
     FrameTag::Speex16k},
    {ServerAudio::Msb, "MSB", FrameTag::Msb8k, FrameTag::Msb11k, FrameTag::Msb22k,
     FrameTag::Msb16k},
    {ServerAudio::Frames, "FEATUREFRAME", FrameTag::Frames8k, FrameTag::Frames11k,
     FrameTag::Frames16k, FrameTag::Frames16k},
    {ServerAudio::CompressedFrames, "FEATUREXFRAME", FrameTag::CompressedFrames8k,
     FrameTag::CompressedFrames11k, FrameTag::CompressedFrames16k, FrameTag::CompressedFrames16k},
    {ServerAudio::PitchFrames, "FEATUREXPFRAME", FrameTag::PitchFrames8k, FrameTag::PitchFrames11k,
     FrameTag::PitchFrames16k, FrameTag::PitchFrames16k},
    {ServerAudio::MuLaw, "MULAW", FrameTag::MuLaw, 0, 0, 0},
    {ServerAudio::ALaw, "ALAW", FrameTag::ALaw, 0, 0, 0},
};

const Row& rowOf(ServerAudio format) {
    return *std::find_if(std::begin(kRows), std::end(kRows),
                         [&](const Row& row) { return row.format == format; });
}

}  // namespace

const char* nameOf(ServerAudio format) { return rowOf(format).name; }

std::optional<ServerAudio> findServerAudio(const std::string& name) {
    for (const Row& row : kRows) {
        if (name == row.name) return row.format;
    }
    return std::nullopt;
}

int frameTagOf(ServerAudio format, int samplesPerSec) {
    const Row& row = rowOf(format);
    switch (samplesPerSec) {
        case 8000:
            return row.tag8k;
        case 11025:
        case 12000:
            return row.tag11k;
        case 22050:
            return row.tag22k;
        default:
            return row.tag16k;
    }
}

}  // namespace ORV
