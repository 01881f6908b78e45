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

    /// Loads the recognizer to which the file belongs. False also when there is a recognizer
    /// already.
    bool load(const char* fileName);
    /// Takes over a recognizer that the host has made, with its profiles in the directory.
    bool adopt(QEL::IRecognizer* recognizer, const char* directory);
    void unload();
    /// Loads a speaker recognizer. When a recognizer is wanted too, load that one before.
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
