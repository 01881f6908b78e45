#pragma once

#include "client/facade/Devices.h"
#include "client/facade/FacadeState.h"
#include "client/facade/RuleGrammars.h"

namespace ORV {

/// Loads the facade's recognizer and unloads it. Callers hold the API mutex.
class RecognizerLoader {
public:
    RecognizerLoader(FacadeState& state, RuleGrammars& grammars, Devices& devices)
        : state_(state), grammars_(grammars), devices_(devices) {}

    /// From a file of its component. False also when there is a recognizer already.
    bool load(const char* fileName);
    /// Takes over one that exists already, with its profiles in the directory.
    bool adopt(QEL::IRecognizer* recognizer, const char* directory);
    void unload();
    /// Alone or beside a recognizer, which has to be loaded first.
    bool loadSpeakerRecognizer(const char* fileName);
    void unloadSpeakerRecognizer();

private:
    bool refuseSecondRecognizer() const;
    bool take(LoadedRecognizer& loaded, const QEL::String& directory);
    void allocateDevices();
    /// Makes the settings that the recognizer brings along those of the host.
    void takeSettings() const;
    /// Lets go of the recognizer, and of the notes on what was applied to it.
    void forget();

    FacadeState& state_;
    RuleGrammars& grammars_;
    Devices& devices_;
};

}  // namespace ORV
