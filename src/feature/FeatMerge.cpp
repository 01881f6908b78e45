/*
 * Lines up frames of the same number from several sources and puts the leading values of each side
 * by side. The constructors check the cuts and add them up to the output size; nextFrame relies on
 * this when it copies without further tests.
 */
#include "feature/FeatMerge.h"

#include <algorithm>

namespace QEL {

namespace {

Array<int> wholeDimensions(const Array<Ref<Feature>>& sources) {
    Array<int> dimensions;
    for (const Ref<Feature>& source : sources) {
        dimensions.pushBack(static_cast<int>(source->getDimN()));
    }
    return dimensions;
}

}  // namespace

FeatMerge::FeatMerge(const Array<Ref<Feature>>& sources)
    : FeatMerge(sources, wholeDimensions(sources)) {}

FeatMerge::FeatMerge(const Array<Ref<Feature>>& sources, const Array<int>& cuts)
    : sources_(sources), cuts_(cuts) {
    if (sources.size() != cuts.size()) {
        QEL_THROW(IllegalArgumentException,
                  "Array of source features and array of dimensions need to be of same size.");
    }
    // The limit is compared with what dimN_ leaves over, since adding first could overflow an int.
    // A cut of 0 is allowed; the source then gives no values, but its frames are still awaited.
    for (int i = 0; i < cuts.size(); ++i) {
        // Merged merges could grow beyond all limits.
        if (cuts[i] < 0 || static_cast<unsigned>(cuts[i]) > sources[i]->getDimN() ||
            cuts[i] > kMaxFeatureSize - static_cast<int>(dimN_)) {
            QEL_THROW(IllegalArgumentException,
                      "Illegal cut-parameter for feature " + std::to_string(i));
        }
        dimN_ += static_cast<unsigned>(cuts[i]);
    }
}

bool FeatMerge::nextFrame() {
    const int want = wantedFrameX();
    // Pulls from the sources before any output is begun, so the merged stream ends with the
    // shortest source and leaves no half-filled frame.
    for (const Ref<Feature>& source : sources_) {
        if (!pull(source.get(), want)) return false;
    }
    int* out = nextOutput(dimN_);
    for (int i = 0; i < sources_.size(); ++i) {
        // copy_n returns the place after its last value, where the next source goes on: cuts 2 and
        // 1 make (5, 6, 7) and (8, 9) into (5, 6, 8).
        out = std::copy_n(frameOf(sources_[i].get(), want).values(), cuts_[i], out);
    }
    return true;
}

// source count, sources, cut count, cuts, name
void FeatMerge::write(ObjectOutputStream* out) const {
    out->write(sources_.size());
    for (const Ref<Feature>& source : sources_) out->writeReference(source);
    QEL::write(out, cuts_);
    out->write(name_);
}

Ref<Feature> FeatMerge::readAndConstruct(ObjectInputStream* in) {
    const int sourceCount = in->readCount();
    Array<Ref<Feature>> sources;
    for (int i = 0; i < sourceCount; ++i) sources.pushBack(readSource(in));
    Array<int> cuts;
    read(in, cuts);
    // Cuts and sources are stored with separate counts; the constructor refuses them when these
    // differ.
    const Ref<FeatMerge> merge(new FeatMerge(sources, cuts));
    merge->name_ = in->readString();
    return merge;
}

}  // namespace QEL
