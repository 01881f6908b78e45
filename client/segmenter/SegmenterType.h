#pragma once

#include "client/segmenter/ISegmenter.h"

namespace ORV {

/// One of the segmenters that a host may choose.
struct SegmenterType {
    const char* name;
    /// Makes one for 16-bit samples. Null for detectors of the engine, which want a `SegmenterQEL`.
    ISegmenter* (*create)(int samplesPerSec);

    /// Null for unknown names. Only the names of the engine's detectors need the right case.
    static const SegmenterType* find(const char* name);
};

}  // namespace ORV
