#include "client/facade/FacadeState.h"

namespace ORV {

bool FacadeState::refuse(const char* operation) const {
    const char* thread = nullptr;
    switch (events.getRole()) {
        case CallMark::None:
            return false;
        case CallMark::Recognition:
            thread = "recognition";
            break;
        case CallMark::Recorder:
            thread = "recorder";
            break;
        case CallMark::Network:
            thread = "network";
            break;
    }
    log.report("ERROR: can't ", operation, " [can't call this method on ", thread, " thread]");
    return true;
}

}  // namespace ORV
