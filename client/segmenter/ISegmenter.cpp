#include "client/segmenter/ISegmenter.h"

#include <strings.h>

#include "client/segmenter/SegmenterG1.h"
#include "client/segmenter/SegmenterG2.h"
#include "client/segmenter/SegmenterG3.h"
#include "client/segmenter/SegmenterG4.h"
#include "client/vevezuroz.h"

ISegmenter* createSegmenter(int samplesPerSec, const char* type) {
    const auto is = [type](const char* name) { return type && strcasecmp(type, name) == 0; };
    if (is("G1")) return new ORV::SegmenterG1(samplesPerSec, ORV_DATA_PCM_LSB, nullptr);
    if (is("G3")) return new ORV::SegmenterG3(samplesPerSec, ORV_DATA_PCM_LSB, nullptr, nullptr);
    if (is("G4")) return new ORV::SegmenterG4(samplesPerSec, ORV_DATA_PCM_LSB, nullptr);
    return new ORV::SegmenterG2(samplesPerSec, ORV_DATA_PCM_LSB, nullptr);
}
