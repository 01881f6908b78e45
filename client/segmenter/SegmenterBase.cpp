#include "client/segmenter/SegmenterBase.h"

namespace ORV {

void SegmenterBase::setSegmenterListener(ISegmenterListener* listener) {
    const MutexLock lock(mutex_);
    reporter_.listener = listener;
}

}  // namespace ORV
