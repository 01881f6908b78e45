/*
 * Creates a segmenter by type name, taking "G2" when the name isn't found or its entry has no
 * `create`.
 */
#include "client/segmenter/ISegmenter.h"

#include "client/segmenter/SegmenterType.h"

ISegmenter* createSegmenter(int samplesPerSec, const char* type) {
    using ORV::SegmenterType;
    const SegmenterType* const chosen = SegmenterType::find(type ? type : "");
    const bool isKnown = chosen && chosen->create;
    return (isKnown ? chosen : SegmenterType::find("G2"))->create(samplesPerSec);
}
