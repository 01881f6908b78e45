#pragma once

#include <utility>

#include "client/segmenter/ISegmenter.h"

namespace ORV {

/// Tells the listener of utterances. An utterance ends only once, even if several parts of the
/// segmenter report its end.
class UtteranceReporter {
public:
    enum class Companion { None, TooLong, TooLoud };

    ISegmenterListener* listener = nullptr;
    /// With 0, `audioEnded` comes before `audioTooLong` or `audioTooLoud`, else after it.
    int endedEventOrder = 0;

    bool isOpen() const { return open_; }

    void start(int timeMs) {
        open_ = true;
        if (listener) listener->audioStarted(timeMs);
    }

    void provide(const void* samples, int sampleBytes, const void* frames = nullptr,
                 int frameBytes = 0) {
        if (listener) listener->audioProvided(samples, sampleBytes, frames, frameBytes);
    }

    void end(int timeMs, Companion companion) {
        // Closed before the calls, since the listener may call `suspend`, which ends an open
        // utterance.
        if (!std::exchange(open_, false)) return;
        if (endedEventOrder != 0) tell(companion);
        if (listener) listener->audioEnded(timeMs);
        if (endedEventOrder == 0) tell(companion);
    }

private:
    void tell(Companion companion) {
        if (!listener) return;
        if (companion == Companion::TooLong) listener->audioTooLong();
        if (companion == Companion::TooLoud) listener->audioTooLoud();
    }

    bool open_ = false;
};

}  // namespace ORV
