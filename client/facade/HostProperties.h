#pragma once

#include <string>

#include "client/facade/AudioInput.h"
#include "client/facade/FacadeState.h"

namespace ORV {

/// The settings that hosts can give in one text, "name=value name=value". Callers hold the API
/// mutex.
class HostProperties {
public:
    HostProperties(FacadeState& state, AudioInput& audio) : state_(state), audio_(audio) {}

    /// Sets all properties of the text. Returns 1 when all were taken.
    int set(const char* text);
    /// All properties as a text of at most 254 bytes. Valid until the next call.
    const char* get();

private:
    std::string toText() const;
    bool set(const QEL::String& name, const QEL::String& value);
    /// Begins a trace in the directory; an empty name ends it.
    void setTracePath(const QEL::String& directory);

    FacadeState& state_;
    AudioInput& audio_;
    std::string answer_;
};

}  // namespace ORV
