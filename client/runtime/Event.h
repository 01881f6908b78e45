#pragma once

#include "base/os/linux/Signal.h"
#include "client/runtime/RefObject.h"

namespace ORV {

/// Releases one waiter and then clears itself. Several signals before a wait count as one.
class Event : public RefObject {
public:
    void signal() { signal_.signal(); }
    bool wait() {
        signal_.wait();
        return true;
    }
    /// Returns false when the time ran out.
    bool wait(unsigned milliseconds) { return signal_.wait(milliseconds); }
    void clear() { signal_.clear(); }

private:
    QEL::Signal signal_;
};

}  // namespace ORV
