#pragma once

#include "client/runtime/Transition.h"

// What a facade is doing. Each state changes by the transitions of its table only; an event that
// the table doesn't name for a state leaves it as it is.

namespace ORV {

/// Where sound comes from, and whether it counts.
enum class AudioState {
    Off,
    Starting,  ///< The recorder is asked to begin.
    Recording,
    /// Its one utterance is complete. The recorder will end by itself, and its sound no longer
    /// counts.
    Heard,
    Ending,  ///< The recorder was asked to end. The sound that it still delivers counts.
    Feeding,
};

enum class AudioEvent {
    RecorderAsked,
    RecorderStarted,
    UtteranceHeard,  ///< The one utterance of a recording with auto pause is complete.
    PauseAsked,
    RecorderEnded,  ///< The recorder has ended, or never began.
    FeedingStarted,
    FeedingEnded,
};

/// What recognition is doing, on its own thread or, without one, in `decode`.
enum class RecognitionState {
    Idle,
    Due,        ///< An utterance waits for the thread, or for a server that is being asked.
    Working,    ///< At an utterance, whose end may still be to come.
    Reporting,  ///< Nothing waits; the host is hearing the last result.
};

enum class RecognitionEvent {
    UtteranceCame,
    UtteranceTaken,
    LastUtteranceDone,
    NothingToDo,
};

/// Whether a server recognises.
enum class LinkState {
    Off,
    Connecting,
    Connected,
};

enum class LinkEvent {
    ConnectAsked,
    ServerAccepted,
    ServerRefused,  ///< The server refused, or wasn't found.
    LinkLost,
    LinkClosed,  ///< The host has closed the link.
};

inline constexpr Transition<AudioState, AudioEvent> kAudioTransitions[] = {
    {AudioState::Off, AudioEvent::RecorderAsked, AudioState::Starting},
    {AudioState::Starting, AudioEvent::RecorderStarted, AudioState::Recording},
    {AudioState::Starting, AudioEvent::PauseAsked, AudioState::Ending},
    {AudioState::Starting, AudioEvent::RecorderEnded, AudioState::Off},
    {AudioState::Recording, AudioEvent::UtteranceHeard, AudioState::Heard},
    {AudioState::Recording, AudioEvent::PauseAsked, AudioState::Ending},
    {AudioState::Recording, AudioEvent::RecorderEnded, AudioState::Off},
    {AudioState::Heard, AudioEvent::RecorderEnded, AudioState::Off},
    {AudioState::Ending, AudioEvent::UtteranceHeard, AudioState::Heard},
    {AudioState::Ending, AudioEvent::RecorderEnded, AudioState::Off},
    {AudioState::Off, AudioEvent::FeedingStarted, AudioState::Feeding},
    {AudioState::Feeding, AudioEvent::FeedingEnded, AudioState::Off},
};

inline constexpr Transition<RecognitionState, RecognitionEvent> kRecognitionTransitions[] = {
    {RecognitionState::Idle, RecognitionEvent::UtteranceCame, RecognitionState::Due},
    {RecognitionState::Reporting, RecognitionEvent::UtteranceCame, RecognitionState::Due},
    {RecognitionState::Idle, RecognitionEvent::UtteranceTaken, RecognitionState::Working},
    {RecognitionState::Due, RecognitionEvent::UtteranceTaken, RecognitionState::Working},
    {RecognitionState::Reporting, RecognitionEvent::UtteranceTaken, RecognitionState::Working},
    {RecognitionState::Working, RecognitionEvent::LastUtteranceDone, RecognitionState::Reporting},
    {RecognitionState::Due, RecognitionEvent::NothingToDo, RecognitionState::Idle},
    {RecognitionState::Working, RecognitionEvent::NothingToDo, RecognitionState::Idle},
    {RecognitionState::Reporting, RecognitionEvent::NothingToDo, RecognitionState::Idle},
};

inline constexpr Transition<LinkState, LinkEvent> kLinkTransitions[] = {
    {LinkState::Off, LinkEvent::ConnectAsked, LinkState::Connecting},
    {LinkState::Connecting, LinkEvent::ServerAccepted, LinkState::Connected},
    {LinkState::Connecting, LinkEvent::ServerRefused, LinkState::Off},
    {LinkState::Connected, LinkEvent::LinkLost, LinkState::Off},
    {LinkState::Connected, LinkEvent::LinkClosed, LinkState::Off},
};

}  // namespace ORV
