#pragma once

#include "recognition/IRecognizer.h"
#include "recognition/IResourceManager.h"

namespace ORV {

/// A recognizer with all that was made for it. Copies share its objects. The API mutex guards the
/// facade's own one.
struct LoadedRecognizer {
    QEL::Ref<QEL::IResourceManager> resources;  ///< Null for a recognizer that the host made.
    QEL::Ref<QEL::IRecognizer> recognizer;      ///< Null while none is loaded.
    QEL::Ref<QEL::ISpeakerManager> speakers;
    QEL::Ref<QEL::IRecognizerContextDictation> dictation;
    QEL::Ref<QEL::IRecognizerContextGrammar> grammar;
    QEL::Ref<QEL::IRecognizerContext> fsm;
    QEL::String fileName{""};
    unsigned long long fsmInitialState = 0;

    // Which contexts take part in the next recognition.
    bool dictationActive = false;
    bool grammarActive = false;
    bool fsmActive = false;

    bool isActive() const { return dictationActive || grammarActive || fsmActive; }
    /// Throws when the recognizer has no context.
    void findContexts();
};

}  // namespace ORV
