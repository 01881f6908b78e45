#pragma once

#include <optional>
#include <string>

namespace ORV {

/// The formats in which a recognition server takes utterances.
enum class ServerAudio {
    Speex,  ///< Without a container.
    Msb,    ///< 16-bit samples, big-endian.
    Frames,
    CompressedFrames,
    PitchFrames,  ///< Compressed, with pitch.
    MuLaw,
    ALaw,
};

/// "MSB", "SPEEX" and so on.
const char* nameOf(ServerAudio format);
std::optional<ServerAudio> findServerAudio(const std::string& name);
/// The first byte of frames with such audio. 0 for G.711 at another rate than 8000.
int frameTagOf(ServerAudio format, int samplesPerSec);

}  // namespace ORV
