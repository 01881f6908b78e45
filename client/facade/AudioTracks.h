#pragma once

#include <mutex>
#include <string>

#include "audio/SampleStreamLogger.h"
#include "client/facade/MessageLog.h"

namespace ORV {

/// Analyses an utterance frame by frame.
class AudioTracks {
public:
    enum Type { Power, Pitch, Spectrum, Formants };

    explicit AudioTracks(const MessageLog& log) : log_(log) {}

    /// Texts of values: the number of frames, the number of values in each, then all values, with
    /// blanks between them. Null when it failed or there is no utterance. Valid until the next
    /// call.
    const char* getExtendedResultData(int type, QEL::SampleStreamLogger* utterance);

private:
    const MessageLog& log_;
    std::mutex mutex_;  ///< Any thread may ask.
    std::string text_;
};

}  // namespace ORV
