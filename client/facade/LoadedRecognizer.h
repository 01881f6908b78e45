#pragma once

#include "base/Array.h"
#include "client/facade/UserClassMap.h"
#include "recognition/IRecognizer.h"
#include "recognition/IResourceManager.h"

namespace ORV {

/// Where a recognizer lies: the name of a component ends at the first dot of its file.
struct ComponentPath {
    explicit ComponentPath(const QEL::String& path);

    QEL::String directory{"."};
    QEL::String name;
};

/// A recognizer with all that was made for it. Copies share its objects. The API mutex guards the
/// facade's own one.
struct LoadedRecognizer {
    QEL::Ref<QEL::IResourceManager> resources;  ///< Null for a recognizer that the host made.
    QEL::Ref<QEL::IRecognizer> recognizer;      ///< Null while none is loaded.
    QEL::Ref<QEL::IRecognizerContextDictation> dictation;
    QEL::Ref<QEL::IRecognizerContextGrammar> grammar;
    QEL::Ref<QEL::IRecognizerContext> fsm;
    QEL::String fileName{""};
    unsigned long long fsmInitialState = 0;
    QEL::Array<QEL::Ref<UserClassMap>> classMaps;
    /// In samples a second. Stays that of the last recognizer; before the first one it is that of
    /// the first sound, or 0.
    int rate = 0;

    // Which contexts take part in the next recognition.
    bool dictationActive = false;
    bool grammarActive = false;
    bool fsmActive = false;

    bool isActive() const { return dictationActive || grammarActive || fsmActive; }
    /// Throws when the recognizer has no context.
    void findContexts();
    /// Reads what the recognizer's file says of its word classes.
    void readClassMaps();
};

}  // namespace ORV
