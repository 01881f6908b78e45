/*
 * Runs two machines side by side and makes the arcs of their intersection on demand. The index of
 * a state pair in `pairs_` is the number of the combined state. arcs() makes an iterator over the
 * arcs of both halves, and its take() enters each target pair in the owner's set, where later
 * calls of arcs() and cost() look it up. So a state number has a meaning only after an arc to it
 * has been met, the initial one excepted. The stream holds the machines, weights and fillers but
 * no pairs, so numbering starts anew after reading.
 */
#include "fsm/FsmIntersect.h"

#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "fsm/FsmWeights.h"

namespace QEL {

namespace {

// Streams without this mark are older, and begin with a weight.
constexpr double kMarker = -2012.0;

// The raw value counts steps of 1/256, so 384 gives 1.5. Dividing by a power of two loses nothing
// in a double of this size.
double toDouble(ModelScore cost) { return cost.raw() / 256.0; }

/// Filler words and their costs in stored form.
struct StoredFillers {
    StoredFillers(const FsmIntersect::FillerWords& fillers, const Vocab* vocab) {
        // Without fillers the loop body never runs, so a machine without a vocabulary can still be
        // written.
        fillers.forEachByBucket([&](int i) {
            if (!vocab) QEL_THROW(IllegalStateException, "FsmIntersect::write No input Vocab.");
            words.pushBack(vocab->getWord(fillers.keyAt(i)));
            costs.pushBack(fillers.valueAt(i));
        });
    }
    void write(ObjectOutputStream* out) const {
        out->write(words.size());
        for (int i = 0; i < words.size(); ++i) {
            out->write(words[i]);
            out->write(toDouble(costs[i]));
        }
    }

    // Parallel arrays: costs[i] belongs to words[i].
    Array<String> words;
    Array<ModelScore> costs;
};

void readFillerWords(ObjectInputStream* in, FsmIntersect::FillerWords& fillers, Vocab* vocab) {
    for (int n = in->readInt(); n > 0; --n) {
        const String word = in->readString();
        const ModelScore cost(in->readDouble());
        if (!vocab) QEL_THROW(IllegalStateException, "FsmIntersect::read No input Vocab.");
        fillers.put(vocab->put(word), cost);
    }
}

}  // namespace

FsmIntersect::FsmIntersect(Fsm* fsm1, Fsm* fsm2, ModelScore weight1, ModelScore weight2)
    : fsm1_(fsm1), fsm2_(fsm2), weight1_(weight1), weight2_(weight2) {
    // The first pair put into the empty set gets index 0, which is the number that initial()
    // returns.
    pairs_.put({fsm1->initial(), fsm2->initial()});
}

void FsmIntersect::registerClassForDeserialization() { registerReader<FsmIntersect>(); }

// marker, version, weights, machines, fillers: word and cost
void FsmIntersect::write(ObjectOutputStream* out) const {
    // Both lists are gathered before the first byte goes out, so a missing vocabulary throws while
    // the stream is still untouched.
    const StoredFillers stored1(fillers1, fsm1_->getInputVocab().get());
    const StoredFillers stored2(fillers2, fsm2_->getInputVocab().get());
    out->write(kMarker);
    out->write(kVersion);
    out->write(toDouble(weight1_));
    out->write(toDouble(weight2_));
    out->writeReference(fsm1_);
    out->writeReference(fsm2_);
    stored1.write(out);
    stored2.write(out);
}

Ref<RefObject> FsmIntersect::readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output) {
    double weight1 = in->readDouble();
    // The first number is either the mark or already the first weight. A stream that begins with
    // -2012, 1, 0.5 gives version 1 and weight1 0.5, while one that begins with 0.5 gives weight1
    // 0.5 at once. The exact comparison works because a double holds -2012 exactly.
    const bool isOld = weight1 != kMarker;
    if (!isOld) {
        const int version = in->readInt();
        if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
        weight1 = in->readDouble();
    }
    const double weight2 = in->readDouble();
    Ref<Fsm> fsm1, fsm2;
    readNonNull<Fsm, Vocab*, Vocab*>(in, fsm1, input, output);
    readNonNull<Fsm, Vocab*, Vocab*>(in, fsm2, input, output);
    const Ref<FsmIntersect> fsm(
        new FsmIntersect(fsm1.get(), fsm2.get(), ModelScore(weight1), ModelScore(weight2)));
    // In the older form nothing follows the machines. Reading fillers there would consume data
    // that belongs to the next object.
    if (!isOld) {
        readFillerWords(in, fsm->fillers1, input);
        readFillerWords(in, fsm->fillers2, input);
    }
    return fsm;
}

FsmStateIndexPair FsmIntersect::pairAt(unsigned long long state) const {
    // The check comes before the cast, which keeps only 32 bits: 4294967296 would otherwise pass
    // as state 0.
    if (state >= pairs_.getSize()) QEL_THROW(IllegalStateException, "Illegal state index");
    return pairs_.keyAt(static_cast<unsigned int>(state));
}

Ref<FsmArcIterator> FsmIntersect::arcs(unsigned long long state) const {
    const FsmStateIndexPair pair = pairAt(state);
    const Ref<FsmArcIterator> arc1 = fsm1_->arcs(pair.state1);
    const Ref<FsmArcIterator> arc2 = fsm2_->arcs(pair.state2);
    return new FsmIntersectArcIterator(this, pair, arc1.get(), arc2.get());
}

ModelScore FsmIntersect::cost(unsigned long long state) const {
    const FsmStateIndexPair pair = pairAt(state);
    return sumOfWeighted(weigh(weight1_, fsm1_->cost(pair.state1)),
                         weigh(weight2_, fsm2_->cost(pair.state2)));
}

// Copies the iterators: a cached machine has one for each state, and two pairs may have a state in
// common.
FsmIntersectArcIterator::FsmIntersectArcIterator(const FsmIntersect* owner, FsmStateIndexPair state,
                                                 const FsmArcIterator* arc1,
                                                 const FsmArcIterator* arc2)
    : owner_(owner), state_(state), arc1_(arc1->copy()), arc2_(arc2->copy()) {
    // Puts a new iterator on its first arc, or leaves it invalid when there is none.
    begin();
}

FsmIntersectArcIterator::FsmIntersectArcIterator(const FsmIntersectArcIterator& other)
    : FsmArcIterator(other),
      owner_(other.owner_),
      state_(other.state_),
      arc1_(other.arc1_->copy()),
      arc2_(other.arc2_->copy()),
      isSought_(other.isSought_) {}

int FsmIntersectArcIterator::size() const {
    // Counts on a copy, so this iterator stays where it is. The walk goes through take(), so it
    // also enters the target pairs in the owner's set.
    FsmIntersectArcIterator walk(*this);
    int n = 0;
    for (bool more = walk.begin(); more; more = walk.nextArc(false)) ++n;
    return n;
}

void FsmIntersectArcIterator::compile() {
    arc1_->compile();
    arc2_->compile();
}

FsmIntersectArcIterator::Side FsmIntersectArcIterator::side1(unsigned int label) const {
    // A filler goes first: the machine keeps its state and pays the filler's cost, and its own
    // arcs with this label are not used.
    if (stays1(label)) return {state_.state1, owner_->fillers1.get(label)};
    return {arc1_->next, arc1_->cost};
}

FsmIntersectArcIterator::Side FsmIntersectArcIterator::side2(unsigned int label) const {
    if (stays2(label)) return {state_.state2, owner_->fillers2.get(label)};
    return {arc2_->next, arc2_->cost};
}

/// Makes the present arc from the places where both machines stand. Each stands on an arc with this
/// label, or the label is its filler.
bool FsmIntersectArcIterator::take(unsigned int label) {
    const Side a = side1(label), b = side2(label);
    if (a.next == FSMSTATENULL || b.next == FSMSTATENULL) return leave();
    valid = true;
    inpLabel = label;
    cost = sumOfWeighted(weigh(owner_->weight1_, a.cost), weigh(owner_->weight2_, b.cost));
    // A pair that is already known keeps its number, so different ways to the same two states meet
    // in one state.
    next = owner_->pairs_.put({a.next, b.next});
    return true;
}

bool FsmIntersectArcIterator::leave() {
    // Resets the arc's fields and returns false, so callers can return its result directly.
    // nextArc() then stays false until begin() or seekLabel() finds an arc.
    valid = false;
    inpLabel = VOCABINDEXNULL;
    cost = WORSTSCORE;
    next = FSMSTATENULL;
    return false;
}

/// Goes on from the first machine's present arc to one that the second machine can follow.
bool FsmIntersectArcIterator::takeNextLabel() {
    // Must come before take(), since stays1() would otherwise still treat the label as a filler of
    // the first machine.
    isSought_ = false;
    while (arc1_->valid) {
        const unsigned int label = arc1_->inpLabel;
        if (stays2(label) || arc2_->seekLabel(label)) return take(label);
        arc1_->nextArc(false);
    }
    return leave();
}

bool FsmIntersectArcIterator::begin() {
    // The second machine needs no rewinding, because takeNextLabel() seeks each label in it anew.
    arc1_->begin();
    return takeNextLabel();
}

bool FsmIntersectArcIterator::seekLabel(unsigned int label) {
    // Set first because stays1() depends on it. When the label is a filler of both machines, the
    // result is a single arc from the pair to itself.
    isSought_ = true;
    if (!stays1(label) && !arc1_->seekLabel(label)) return leave();
    if (!stays2(label) && !arc2_->seekLabel(label)) return leave();
    return take(label);
}

bool FsmIntersectArcIterator::nextArc(bool sameLabel) {
    // Example without fillers: the first machine has the labels 3, 5, 5, 8 and the second 5, 5, 8.
    // Label 3 is skipped, the fives give 2 * 2 = 4 arcs and 8 gives one, so a full walk finds
    // five. With `sameLabel`, a walk from the first 5 ends after four.
    if (!valid) return false;
    const unsigned int label = inpLabel;
    // Each arc of the first machine is combined with all arcs of the second one that have the same
    // label.
    if (!stays2(label) && arc2_->nextArc(true)) return take(label);
    // For a filler, seekLabel() did not move the first machine's iterator, so its position says
    // nothing about this label and must not be used below.
    if (stays1(label)) return leave();
    if (arc1_->nextArc(false) && arc1_->inpLabel == label) {
        // Seeking again takes the second machine back to its first arc with this label, for the
        // next arc of the first machine.
        if (stays2(label) || arc2_->seekLabel(label)) return take(label);
    }
    return sameLabel ? leave() : takeNextLabel();
}

}  // namespace QEL
