#pragma once

#include "base/RefObject.h"
#include "base/os/linux/Mutex.h"

namespace QEL {

/// How far a long computation is, in percent. One thread writes it while others read. A step of the
/// computation counts from 0 to 100 itself and moves the whole within the step's range.
class ProgressIndicator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/ProgressIndicator", RefObject)

public:
    // Percentages outside 0 to 100 are refused.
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
