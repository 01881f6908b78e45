#pragma once

#include "base/Array.h"
#include "client/facade/UserClassMap.h"
#include "recognition/IRecognizer.h"

namespace ORV {

/// The parts of the recognizer that a speaker's profile is applied to. Null for what isn't loaded.
struct ProfileTarget {
    QEL::IRecognizer* recognizer = nullptr;
    QEL::IRecognizerContextDictation* dictation = nullptr;
    QEL::IRecognizerContext* grammar = nullptr;
    QEL::IRecognizerContext* fsm = nullptr;
    bool hasSpeakerRecognizer = false;
    bool isDictating = false;  ///< Whether dictation is switched on.
    QEL::Array<QEL::Ref<UserClassMap>> classMaps;

    bool isLoaded() const { return recognizer || hasSpeakerRecognizer; }
};

}  // namespace ORV
