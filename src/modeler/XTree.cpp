/*
 * Picks the Gaussians worth evaluating for a frame by a beam search down a binary tree, and
 * builds, stores and loads such trees. A tree comes either from cluster, whose node Gaussians
 * construct quantizes into centroids_, or from a stream; both ways end in leaf lists coded as
 * differences, which score unpacks through forEachInLeaf. That loop checks no bounds, so leaves
 * from a stream first pass checkLeaves or are decoded and encoded anew. The depth must be known
 * before setStartDepth, which checks against it.
 */
#include "modeler/XTree.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ProgressIndicator.h"
#include "modeler/XTreeClustering.h"

namespace QEL {

namespace {

constexpr int kXTreeVersion = 3;
constexpr int kMaxXTreeDepth = 30;

}  // namespace

String XTreeBase::toString() const {
    StringBuffer text("<XTreeTemplate");
    text->append_(" depth=\"%d\" dimN=\"%d\" gaussN=\"%d\"/>", depth_, dimN_, gaussN_);
    return text;
}

void XTreeBase::setBeamWidth(float width) {
    if (width <= 0.0f) QEL_THROW(IllegalArgumentException, "beamWidth should be > 0.0");
    // score reads the width once per frame and no other data is published along with it, so
    // relaxed order is enough. A frame under way keeps the old width.
    beamWidth_.store(width, std::memory_order_relaxed);
}

void XTreeBase::setStartDepth(int level) {
    if (level < 1 || level > depth_) {
        QEL_THROW(IllegalArgumentException, "Illegal value for start depth");
    }
    startDepth_ = level;
}

bool XTreeBase::wouldSelectionSaveTime(int evaluations) const {
    // A quarter of the evaluations must make up for one per leaf. At depth 8, with 256 leaves,
    // 1020 evaluations are too few (765 + 256 = 1021) and 1024 are enough (768 + 256 = 1024). 75LL
    // keeps the product from overflowing an int.
    return evaluations >= 75LL * evaluations / 100 + (1LL << depth_);
}

// Leaves

// A difference is one word, or from 32768 on two: the low 15 bits with the highest bit set, then
// the rest.
void XTreeBase::encode(Array<int>& list) {
    leafCodes_.removeAllElements();
    leafCodes_.ensureCapacity(static_cast<std::size_t>(list.size()));
    for (int leaf = 0; leaf < leafStarts_.size(); ++leaf) {
        int* const first = list.begin() + leafStarts_[leaf];
        int* const last = first + leafSizes_[leaf];
        std::sort(first, last);
        // Until here the start is a position in the list, from now on one in leafCodes_. The size
        // goes on counting Gaussians, not codes.
        leafStarts_[leaf] = leafCodes_.size();
        int previous = 0;
        for (const int* gauss = first; gauss < last; ++gauss) {
            const int diff = *gauss - previous;
            QEL_ASSERT_AS(diff > 0 || (diff == 0 && gauss == first),
                          "diff>0 || (k==startX && diff>=0)");
            // A difference of 70000 becomes 0x9170, which is 4464 with the top bit set, and then
            // 2: 4464 + 2 * 32768 = 70000. The cast drops the bits above the lowest 16.
            leafCodes_.pushBack(static_cast<unsigned short>(diff < 0x8000 ? diff : diff | 0x8000));
            if (diff >= 0x8000) leafCodes_.pushBack(static_cast<unsigned short>(diff >> 15));
            previous = *gauss;
        }
    }
}

// Versions 0 and 1: sizes count codes, and a code above 65500 moves the base of those behind it.
Array<int> XTreeBase::decodeOldLeaves() {
    constexpr int kMaxOffset = 65500;
    Array<int> list;
    bool isWarned = false;
    for (int leaf = 0; leaf < leafStarts_.size(); ++leaf) {
        const unsigned short* code = leafCodes_.data() + leafStarts_[leaf];
        const unsigned short* const end = code + leafSizes_[leaf];
        leafStarts_[leaf] = list.size();
        long long base = 0;
        for (; code < end; ++code) {
            if (*code > kMaxOffset) {
                // Codes 65502 and 10 give the base 131000 and then Gaussian 131010. The base
                // starts at 0 again in each leaf.
                base += static_cast<long long>(*code - kMaxOffset) * kMaxOffset;
            } else if (base + *code < gaussN_) {
                list.pushBack(static_cast<int>(base + *code));
            } else if (!isWarned) {
                isWarned = true;
                *Log::getErr() << "WARNING: XTree::loadObject detected partially corrupted data. "
                                  "Please upgrade to new XTree version.\n";
            }
        }
        leafSizes_[leaf] = list.size() - leafStarts_[leaf];
    }
    return list;
}

void XTreeBase::checkLeaves() const {
    for (int leaf = 0; leaf < leafStarts_.size(); ++leaf) {
        const unsigned short* code = leafCodes_.data() + leafStarts_[leaf];
        long long gauss = 0;
        for (int n = leafSizes_[leaf]; n > 0; --n) {
            const bool isLong = code < leafCodes_.end() && *code & 0x8000;
            if (leafCodes_.end() - code < (isLong ? 2 : 1)) {
                QEL_THROW(IOException, "XTree: a leaf reaches beyond the codes");
            }
            // Summed in 64 bits: one long difference can reach the largest int, so adding it to an
            // earlier Gaussian could overflow before the comparison.
            gauss += *code & 0x7FFF;
            if (isLong) gauss += static_cast<long long>(code[1]) << 15;
            code += isLong ? 2 : 1;
            if (gauss >= gaussN_) QEL_THROW(IOException, "XTree: no such Gaussian");
        }
    }
}

// Stored form

// version, Gaussians, depth, dimensions, nodes, leaves, start depth, beam
void XTreeBase::write(ObjectOutputStream* out) const {
    // The order must match the reading constructor: readSizes, nodeOffsets_, centroids_,
    // readLeaves. A change here needs a new version and a branch for it there.
    out->write(kXTreeVersion);
    out->write(gaussN_);
    out->write(depth_);
    out->write(dimN_);
    saveGaussDiagArray(out);
    out->write(leafCodes_.size());
    QEL::write(out, leafCodes_);
    QEL::write(out, leafStarts_);
    QEL::write(out, leafSizes_);
    out->write(startDepth_);
    out->write(getBeamWidth());
}

int XTreeBase::readSizes(ObjectInputStream* in) {
    int version = in->readInt();
    // A first number such as 5000 is the Gaussian count of a tree without a version. A stored 0 is
    // refused below.
    if (version > 10) {
        // The oldest form has no version: it begins with the number of Gaussians.
        gaussN_ = version;
        version = 0;
    } else if (version < 1 || version > kXTreeVersion) {
        QEL_THROW(Exception, "XTree::loadObject cannot read version " + std::to_string(version));
    } else {
        gaussN_ = in->readInt();
    }
    depth_ = in->readInt();
    dimN_ = in->readInt();
    if (depth_ <= 1) QEL_THROW(Exception, "XTree depth must be greater than 1");
    if (depth_ > kMaxXTreeDepth || gaussN_ < 0 || gaussN_ > GaussDiagArray8Linear::kMaxGaussN) {
        QEL_THROW(IOException, "XTree: impossible size");
    }
    modelGaussN_ = gaussN_;
    return version;
}

void XTreeBase::readLeaves(ObjectInputStream* in, int version) {
    in->readInt();
    read(in, leafCodes_);
    read(in, leafStarts_, 1 << depth_);
    read(in, leafSizes_, 1 << depth_);
    // Each Gaussian needs a code, so a small file can't describe endless work.
    long long codeN = 0;
    for (int leaf = 0; leaf < leafStarts_.size(); ++leaf) {
        codeN += leafSizes_[leaf];
        // Subtracting on the right avoids an overflow of start plus size. codeN is tested first,
        // so the difference can't be negative.
        if (leafStarts_[leaf] < 0 || leafSizes_[leaf] < 0 || codeN > leafCodes_.size() ||
            leafStarts_[leaf] > leafCodes_.size() - leafSizes_[leaf]) {
            QEL_THROW(IOException, "XTree: a leaf reaches beyond the codes");
        }
    }
    // Where the stored form lacks these, the defaults stay: level 1 and a beam of 50.
    if (version >= 1) setStartDepth(in->readInt());
    if (version >= 3) setBeamWidth(in->readFloat());
    if (version >= 2) return checkLeaves();
    Array<int> list = decodeOldLeaves();
    // In memory there is only the new coding, so an old tree is written back in the newest
    // version.
    encode(list);
}

template <class Centroids>
XTreeTemplate<Centroids>::XTreeTemplate(ObjectInputStream* in) {
    const int version = readSizes(in);
    read(in, nodeOffsets_, 2 << depth_);
    centroids_ = Centroids(in);
    // score uses one node number for both the centroids and their offsets, so the two must be
    // equally long. Slot 0 belongs to no node, as the root is 1.
    if (centroids_.getGaussN() != nodeOffsets_.size() || centroids_.getDimN() != dimN_) {
        QEL_THROW(IOException, "XTree: sizes disagree");
    }
    readLeaves(in, version);
}

template <class Centroids>
void XTreeTemplate<Centroids>::saveGaussDiagArray(ObjectOutputStream* out) const {
    QEL::write(out, nodeOffsets_);
    centroids_.write(out);
}

// Construction

template <class Centroids>
XTreeTemplate<Centroids>::XTreeTemplate(MixGaussMap* map, int depth, int dimN,
                                        ProgressIndicator* progress) {
    construct(MixGaussMap2GaussArrayAdapter(map), depth, dimN, progress);
}

template <class Centroids>
XTreeTemplate<Centroids>::XTreeTemplate(GaussPool* pool, int depth, int dimN) {
    construct(GaussPool2GaussArrayAdapter(pool), depth, dimN, nullptr);
}

template <class Centroids>
void XTreeTemplate<Centroids>::construct(const GaussArray& gaussians, int treeDepth, int featureN,
                                         ProgressIndicator* progress) {
    if (featureN < 0 || gaussians.getDimN() < featureN || featureN > Centroids::kMaxDimN) {
        QEL_THROW(IllegalArgumentException, "Mismatch in dimensionalities");
    }
    if (treeDepth <= 1) {
        QEL_THROW(IllegalArgumentException, "Tree depth must be greater than 1");
    }
    Clustering c;
    cluster(c, gaussians, treeDepth, featureN);
    if (progress) progress->setLocalPercentDone(50);
    *Log::getInfo() << "\nQuantizing Gaussians";
    centroids_ = Centroids(c.nodeMeans, c.nodeIvars, 0.0f, 0.0f);
    *Log::getInfo() << "\n";
    if (progress) progress->setLocalPercentDone(100);
    // The constants are converted into the distance units of centroids_, so this has to follow the
    // quantizing.
    nodeOffsets_ = centroids_.toDistances(c.nodeConstants);
}

// Selection

template <class Centroids>
Ref<GaussActivation> XTreeTemplate<Centroids>::score(const Vector<float>& frame) const {
    if (frame.size() < dimN_) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    unsigned char codes[Centroids::kMaxDimN];
    centroids_.prepareFeature(frame.data(), codes);
    const long long beam = centroids_.toDistance(saturate<int>(getBeamWidth() * 256.0f));

    const std::size_t leafN = std::size_t{1} << depth_;
    std::vector<int> parents(leafN);
    std::vector<int> nodes(leafN);
    std::vector<int> distances(leafN);
    // All nodes of the level above the start are parents: start depth 3 gives nodes 4 to 7, start
    // depth 1 the root alone.
    int parentN = 1 << (startDepth_ - 1);
    for (int i = 0; i < parentN; ++i) parents[i] = parentN + i;
    for (int level = startDepth_; level <= depth_; ++level) {
        int best = INT_MAX;
        int threshold = INT_MAX;
        int n = 0;
        for (int i = 0; i < 2 * parentN; ++i) {
            const int node = 2 * parents[i / 2] + i % 2;
            const int distance = centroids_.distance(codes, node, nodeOffsets_[node], threshold);
            if (distance > threshold) continue;
            nodes[n] = node;
            distances[n++] = distance;
            if (distance < best) {
                best = distance;
                threshold = static_cast<int>(std::min<long long>(best + beam, INT_MAX));
            }
        }
        parentN = 0;
        // The threshold sinks as better nodes turn up, so the early ones need a second look. With
        // a beam of 100 and distances 500, 350 and 460 the threshold goes from 600 to 450: 460 is
        // dropped at once, 500 only here.
        for (int i = 0; i < n; ++i) {
            if (distances[i] <= threshold) parents[parentN++] = nodes[i];
        }
    }
    const Ref<GaussActivation> activation(new GaussActivation);
    if (gaussN_ > 0) activation->resize(gaussN_);
    for (int i = 0; i < parentN; ++i) {
        // The deepest level begins at node leafN, so at depth 3 node 13 is leaf 5.
        forEachInLeaf(parents[i] - static_cast<int>(leafN),
                      [&](int gauss) { activation->activate(gauss); });
    }
    return activation;
}

template class XTreeTemplate<GaussDiagArray8Linear>;

Ref<GaussSelector> XTree8Linear::cloneForDifferentModeler(MixGaussMap* map,
                                                          ProgressIndicator* progress) const {
    // The nodes are clustered anew from the Gaussians of the other map, which throws when they are
    // fewer than the leaves. Only the settings are taken over.
    const Ref<XTree8Linear> tree(new XTree8Linear(map, depth_, dimN_, progress));
    tree->setBeamWidth(getBeamWidth());
    tree->setStartDepth(startDepth_);
    return tree;
}

}  // namespace QEL
