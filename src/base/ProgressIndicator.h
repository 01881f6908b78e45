#pragma once

#include "base/RefObject.h"
#include "base/os/linux/Mutex.h"

namespace QEL {

/// Tells how far a long computation is, in percent. One thread sets it while others read it. Each
/// step of the computation counts from 0 to 100, which stand for a range of the whole.
class ProgressIndicator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/ProgressIndicator", RefObject)

public:
    // Sets the range for the next step. Throws for percentages below 0 or above 100.
    void setRange(int start, int end);
    void reset();
    void setPercentDone(int percent);
    int getPercentDone() const;
    void setLocalPercentDone(int percent);
    int getLocalPercentDone() const;

private:
    int rangeStart_ = 0;
    int rangeEnd_ = 100;
    int localPercent_ = 0;
    int percentDone_ = 0;
    mutable Mutex mutex_;
};

}  // namespace QEL
