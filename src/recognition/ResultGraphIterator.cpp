/*
 * Presents a lattice as a graph of states and arcs, with a position made up of a node and one of
 * its arcs. setNode sets both, and the seek methods go through it, as does nextArc when it moves
 * on to another node of the first frame. Since the nodes of frame 0 count as one state, naming
 * that state, entering it and counting its arcs are handled apart from the other frames. Reading a
 * node or an arc where there is none throws.
 */
#include "recognition/ResultGraphIterator.h"

#include "base/Exception.h"

namespace QEL {

ResultGraphIterator::ResultGraphIterator(Lattice* lattice, DictExt* dictExt,
                                         unsigned int startTimeMs, float framesPerSecond)
    : lattice_(lattice),
      dictExt_(dictExt),
      framesPerSecond_(framesPerSecond),
      startTime_(startTimeMs) {
    seekInitial();
}

Ref<IGraphIterator> ResultGraphIterator::copy() const {
    const Ref<ResultGraphIterator> other(
        new ResultGraphIterator(lattice_.get(), dictExt_.get(), startTime_, framesPerSecond_));
    // The constructor has put the copy at the initial state. The position is set field by field,
    // as setNode would go back to the node's first arc.
    other->node_ = node_;
    other->arc_ = arc_;
    return other;
}

// --- States

const LatticeNode& ResultGraphIterator::node() const {
    if (node_ == LatticeIndexNULL) throwException(IllegalStateException(nullptr));
    return lattice_->nodeAt(node_);
}

void ResultGraphIterator::setNode(int node) {
    node_ = node;
    arc_ = node == LatticeIndexNULL ? LatticeIndexNULL : lattice_->nodeAt(node).firstArc;
}

bool ResultGraphIterator::seekInitial() {
    setNode(lattice_->getFirstNode(0));
    return node_ != LatticeIndexNULL;
}

void ResultGraphIterator::seekState(unsigned long long state) {
    if (state >= static_cast<unsigned long long>(lattice_->getNodeN())) {
        QEL_THROW(IllegalArgumentException, "not a valid state index");
    }
    setNode(static_cast<int>(state));
}

unsigned long long ResultGraphIterator::getState() const {
    const bool isInitial = node_ != LatticeIndexNULL && node().frame == 0;
    // If frame 0 holds nodes 5 and 3 in this order, both give state 5, so the number stays the
    // same while nextArc goes from one to the other.
    return static_cast<unsigned long long>(isInitial ? lattice_->getFirstNode(0) : node_);
}

unsigned int ResultGraphIterator::getStateTime() const {
    // At 100 frames per second, frame 50 is 500 ms after startTime_. The 0.5 added below rounds to
    // the nearest millisecond.
    const float ms = static_cast<float>(node().frame) / framesPerSecond_ * 1000.0f;
    return startTime_ + saturate<unsigned int>(static_cast<double>(ms) + 0.5);
}

// --- Arcs

const LatticeArc& ResultGraphIterator::arc() const {
    if (!hasArc()) throwException(IllegalStateException(nullptr));
    return lattice_->arcAt(arc_);
}

bool ResultGraphIterator::seekFirstArc() {
    setNode(node().frame == 0 ? lattice_->getFirstNode(0) : node_);
    return hasArc();
}

bool ResultGraphIterator::nextArc() {
    if (!hasArc()) return false;
    arc_ = arc().next;
    // The arcs of the initial state lie in several lists, one per node. When one list ends, the
    // walk goes on with the next node's.
    if (!hasArc() && node().frame == 0 && node().next != LatticeIndexNULL) setNode(node().next);
    return hasArc();
}

unsigned int ResultGraphIterator::getArcN() const {
    const bool isInitial = node().frame == 0;
    unsigned int n = 0;
    // Counts without moving the iterator. For a node outside frame 0 the loop ends after that
    // node's own arcs.
    for (int i = isInitial ? lattice_->getFirstNode(0) : node_; i != LatticeIndexNULL;
         i = isInitial ? lattice_->nodeAt(i).next : LatticeIndexNULL) {
        for (int a = lattice_->nodeAt(i).firstArc; a != LatticeIndexNULL;
             a = lattice_->arcAt(a).next) {
            ++n;
        }
    }
    return n;
}

unsigned long long ResultGraphIterator::getArcTargetState() const {
    return static_cast<unsigned long long>(arc().to);
}

String ResultGraphIterator::getArcWord() const {
    const Dict& dict = *lattice_->dict;
    return dict.getVocab()->getWord(dict.getVocabIndex(arc().word));
}

String ResultGraphIterator::getArcSpokenForm() const {
    return dictExt_ ? dictExt_->getSpokenForm(arc().word) : getArcWord();
}

Ref<Vocab> ResultGraphIterator::getVocab() const {
    return lattice_->dict ? lattice_->dict->getVocab() : nullptr;
}

}  // namespace QEL
