/*
 * Holds the table of segmenter types and finds the entry for a name, whose `create` then makes a
 * segmenter for the given sample rate.
 */
#include "client/segmenter/SegmenterType.h"

#include <strings.h>

#include <cstring>

#include "client/segmenter/SegmenterG1.h"
#include "client/segmenter/SegmenterG2.h"
#include "client/segmenter/SegmenterG3.h"
#include "client/segmenter/SegmenterG4.h"
#include "client/vevezuroz.h"

namespace ORV {

namespace {

template <class Segmenter>
ISegmenter* make(int samplesPerSec) {
    return new Segmenter(samplesPerSec, ORV_DATA_PCM_LSB, nullptr);
}

constexpr SegmenterType kTypes[] = {
    {"G1", make<SegmenterG1>},
    {"G2", make<SegmenterG2>},
    {"G3",
     [](int samplesPerSec) -> ISegmenter* {
         return new SegmenterG3(samplesPerSec, ORV_DATA_PCM_LSB, nullptr, nullptr);
     }},
    {"G4", make<SegmenterG4>},
    {"Gsm", nullptr},
    {"Tel", nullptr},
    {"Thresh", nullptr},
};

}  // namespace

const SegmenterType* SegmenterType::find(const char* name) {
    for (const SegmenterType& type : kTypes) {
        // Entries with `create` match in any case, so "g1" finds "G1", but "gsm" finds nothing.
        // The name must not be null.
        if ((type.create ? strcasecmp : std::strcmp)(name, type.name) == 0) return &type;
    }
    return nullptr;
}

}  // namespace ORV
