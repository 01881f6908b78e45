#pragma once

#include "client/segmenter/ISegmenter.h"

namespace ORV {

/// A type of segmenter that a host can choose.
struct SegmenterType {
    const char* name;
    /// Makes a segmenter for 16-bit samples. Null for the engine's detectors, which need a
    /// `SegmenterQEL`.
    ISegmenter* (*create)(int samplesPerSec);

    /// Returns null for unknown names. Upper and lower case only matter for the names of the
    /// engine's detectors.
    static const SegmenterType* find(const char* name);
};

}  // namespace ORV
