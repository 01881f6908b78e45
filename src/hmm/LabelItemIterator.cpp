/*
 * Turns a label's sparse items, which only tell what changes, into the full state of the current
 * frame. Moving forward folds each item passed into the current word, unit, HMM and state; moving
 * back, or a changed label, starts again from the first item. The index, the frame and the next
 * item to fold in move together, so positions are set through setIndex and setFrame. On top of
 * this stand the lookup of models, their statistics and the contexts of units that inducers work
 * with.
 */
#include "hmm/LabelItemIterator.h"

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

namespace {

/// Positions in contexts have 16 bits.
constexpr int kMaxUnitN = 32766;

/// Units with the numbers of their words. Not a context, since an hour of speech has more units
/// than fit into one.
struct SegmentUnits {
    void add(unsigned short unit) {
        units.pushBack(unit);
        words.pushBack(word);
    }
    // Counts a word before adding the unit of the same item, so the unit belongs to the new word.
    // Units ahead of the first word get 0, those of the first word 1.
    void add(const Label& label) {
        for (int i = 0; i < label.getSize(); ++i) {
            if (label[i].word != VOCABINDEXNULL) ++word;
            if (label[i].inst != InstIndexNULL) add(label[i].inst);
        }
    }

    Array<unsigned short> units;
    Array<short> words;
    short word = 0;
};

}  // namespace

LabelItemIterator::LabelItemIterator(Label* label, HmmSet* hmms, AbstractInstMap* units, int index)
    : label_(label), hmms_(hmms), units_(units) {
    LabelItemIterator::setIndex(index);
}

const LabelItemIterator& LabelItemIterator::onItem() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null");
    return *this;
}

// Forgets all that was folded in and notes the label's change count. Without items the iterator
// stays null and has no frame.
void LabelItemIterator::reset() {
    state_ = -1;
    inst_ = InstIndexNULL;
    hmm_ = INDEXNULL;
    word_ = VOCABINDEXNULL;
    nextItem_ = 0;
    changeN_ = label_->getChangeN();
    frame_ = IndexIterator::setIndex(0) ? itemAt(0).frame : INDEXNULL;
}

// Relies on items in order of their frames. With items at frames 0, 3 and 5 and frame_ at 4, it
// folds in the first two and leaves nextItem_ at 2. Fields without a value keep what an earlier
// item said.
void LabelItemIterator::setLabelItemContexts() {
    for (; nextItem_ < getSize() && itemAt(nextItem_).frame <= frame_; ++nextItem_) {
        const LabelItem& item = itemAt(nextItem_);
        const int ids = item.itemIDs();
        if (ids & LabelItem::kState) state_ = item.state;
        if (ids & LabelItem::kHmm) hmm_ = item.hmm;
        if (ids & LabelItem::kInst) inst_ = item.inst;
        if (ids & LabelItem::kWord) word_ = item.word;
    }
}

bool LabelItemIterator::setIndex(int i) {
    // Going back means beginning anew, since items only tell what changes.
    if (isNull() || i < nextItem_ || changeN_ != label_->getChangeN()) reset();
    if (!IndexIterator::setIndex(i)) return false;
    frame_ = itemAt(i).frame;
    setLabelItemContexts();
    return true;
}

int LabelItemIterator::setFrame(int frame) {
    // Frames ahead of the first item are refused, because no item says what goes on in them.
    const int first = getSize() > 0 ? itemAt(0).frame : INDEXNULL;
    if (frame < first || frame >= label_->getFrameN()) {
        QEL_THROW(IndexOutOfBoundsException, "Frame index out of bounds");
    }
    if (isNull() || frame < frame_ || changeN_ != label_->getChangeN()) reset();
    frame_ = frame;
    // Still null after the reset only when the label has no items.
    if (isNull()) return frame;
    setLabelItemContexts();
    // The last item folded in is the current one. There is at least one, since the frame isn't
    // before the first item.
    IndexIterator::setIndex(nextItem_ - 1);
    return frame;
}

bool LabelItemIterator::nextFrame() {
    if (isNull()) return false;
    if (frame_ + 1 >= label_->getFrameN()) return IndexIterator::setIndex(none);
    setFrame(frame_ + 1);
    return true;
}

// Stops at an item that has at least one of the fields, so nextInst also stops where only the HMM
// changes. When no item is left, i equals the size and setIndex returns false.
bool LabelItemIterator::nextWith(int ids) {
    if (isNull()) return false;
    int i = getIndex() + 1;
    while (i < getSize() && !(itemAt(i).itemIDs() & ids)) ++i;
    return setIndex(i);
}

// Passes over states that share the model it started from: with models 7, 7, 9 it goes from the
// first straight to the third. Throws like getModel when there is no state or HMM.
bool LabelItemIterator::nextModel() {
    const int model = getModel();
    while (nextState()) {
        if (getModel() != model) return true;
    }
    return false;
}

int LabelItemIterator::lastWith(int ids) const {
    int i = getIndex();
    while (i >= 0 && !(itemAt(i).itemIDs() & ids)) --i;
    return i;
}

// Counts the whole state, not what is left of it. With states beginning at frames 3 and 8, frame 6
// gives 5; the last state lasts until the label's end.
int LabelItemIterator::getStateLength() const {
    onItem();
    const int from = lastWith(LabelItem::kState);
    if (from < 0) return INDEXNULL;
    int to = getIndex() + 1;
    while (to < getSize() && !(itemAt(to).itemIDs() & LabelItem::kState)) ++to;
    return (to < getSize() ? itemAt(to).frame : label_->getFrameN()) - itemAt(from).frame;
}

String LabelItemIterator::unitName() const {
    if (units_ && inst_ < units_->getSize()) return units_->toString(inst_);
    return String::valueOf(int{inst_});
}

int LabelItemIterator::getModel() const {
    onItem();
    if (state_ < 0) {
        QEL_THROW(IllegalStateException, "LabelItemIterator::getModel No state defined.");
    }
    if (hmm_ == INDEXNULL || !hmms_) {
        QEL_THROW(IllegalStateException, "LabelItemIterator::getModel No hmm defined.");
    }
    const Hmm& hmm = *(*hmms_)[hmm_];
    if (state_ < hmm.getStateN()) return hmm.getModels()[state_];
    const String text = String("LabelItemIterator::getModel State index > hmm size:") +
                        String::valueOf(int{state_}) + " >= " + String::valueOf(hmm.getStateN()) +
                        "Inst Name: " + unitName();
    *Log::getInfo() << text << "\n";
    QEL_THROW(IndexOutOfBoundsException, text);
}

int LabelItemIterator::findModel() const {
    if (isNull() || state_ < 0 || hmm_ == INDEXNULL || !hmms_) return INDEXNULL;
    const Hmm& hmm = *(*hmms_)[hmm_];
    return state_ < hmm.getStateN() ? hmm.getModels()[state_] : INDEXNULL;
}

const Ref<AbstractInstMap>& LabelItemIterator::getInstMap() const {
    if (!units_) {
        QEL_THROW(NullPointerException, "LabelItemIterator::getInstMap No AbstractInstMap defined");
    }
    return units_;
}

// Writing through the label's non-const operator[] raises its change count, so the next move folds
// the items in anew. Until then getInst returns the old unit.
bool LabelItemIterator::setInst(const unsigned short& unit) {
    onItem();
    (*label_)[getIndex()].inst = unit;
    return true;
}

float LabelItemIterator::modelAccu(FeatureFrame* frame) {
    const int model = getModel();
    if (model == INDEXNULL) return 0;
    // getModel has thrown already if there are no HMMs.
    const Ref<ModelerFeature>& modeler = hmms_->getModeler();
    if (!modeler) {
        QEL_THROW(NullPointerException, "LabelMap::getModeler No Modeler defined");
    }
    // The number behind the last model is the wildcard's.
    if (model >= modeler->getModelN()) return 0;
    modeler->modelAccu(frame, frame_, model, ModelScore(1));
    return 1;
}

// Asks the HMMs once and keeps the answer. An HMM set that isn't an HmmMap counts as looking one
// unit far.
short LabelItemIterator::width(short& known, short (HmmMap::*ask)() const) {
    if (known < 0) {
        const auto* map = dynamicCast<HmmMap>(hmms_);
        known = map ? (map->*ask)() : short{1};
    }
    return known;
}

// Takes the units of the centre's word, and crosses a word border only on a side where the centre
// is the word's outermost unit. For words "a b", "c d e", "f g" and widths of 1, centre c gives b
// c d e, d gives c d e, and e gives c d e f. The result is kept for the centre's item, so the
// states of one unit share it.
Ref<Context> LabelItemIterator::getContext() {
    onItem();
    const int centre = lastWith(LabelItem::kInst);
    if (centre < 0) QEL_THROW(IllegalStateException, "No center instance defined.");
    if (contextCentre_ == centre) return context_;

    // Const, because the other operator[] would count each look as a change and make iterators
    // start again.
    const Label& items = *label_;
    const auto hasUnit = [&](int i) { return items[i].inst != InstIndexNULL; };
    const auto beginsWord = [&](int i) { return items[i].word != VOCABINDEXNULL; };
    int first = centre;
    int i = centre;
    for (; i >= 0; --i) {
        if (hasUnit(i)) first = i;
        if (beginsWord(i)) break;
    }
    if (first == centre) {
        int n = getMaxLeft();
        // Goes on from where the word began. The width counts units, not items, and may reach over
        // several words.
        for (--i; i >= 0 && n > 0; --i) {
            if (!hasUnit(i)) continue;
            first = i;
            --n;
        }
    }
    int last = centre;
    // Starts behind the current item; those between the centre and it have no unit.
    for (i = getIndex() + 1; i < items.getSize() && !beginsWord(i); ++i) {
        if (hasUnit(i)) last = i;
    }
    if (last == centre) {
        for (int n = getMaxRight(); i < items.getSize() && n > 0; ++i) {
            if (!hasUnit(i)) continue;
            last = i;
            --n;
        }
    }

    Array<unsigned short> units;
    int before = 0;
    for (i = first; i <= last; ++i) {
        if (!hasUnit(i)) continue;
        if (i < centre) ++before;
        if (units.size() >= kMaxUnitN) QEL_THROW(IllegalArgumentException, "Label: too many units");
        units.pushBack(items[i].inst);
    }
    // The position of the first unit as seen from the centre: -1 for b c d e around c.
    context_ = new ContextArray(units, static_cast<short>(-before), InstIndexNULL);
    contextCentre_ = centre;
    return context_;
}

// A label's state is only a position within its unit's topology. The inducer picks the topology
// for the context, and its state array turns the position into the state given to the context:
// position 1 in 40, 41, 42 becomes 41.
Ref<Context> LabelItemIterator::getContext(Inducer* topoInducer) {
    const Ref<Context> context = getContext();
    const int at = lastWith(LabelItem::kState);
    if (at < 0) QEL_THROW(IllegalStateException, "State index missing.");
    const int state = itemAt(at).state;
    const TopoMap& topos = *checkedCast<TopoMap>(topoInducer->getModeler().get());
    const int t = topoInducer->getModel(context.get());
    if (t == INDEXNULL) {
        QEL_THROW(NullPointerException, "TopoInducer returns NULL for context");
    }
    const Array<unsigned short>& states = topos[t]->getStateArray();
    if (state >= states.size()) {
        *Log::getInfo() << state << " >= " << states.size() << "\n"
                        << "Topo Name: " << topos.nameOf(t) << "\n"
                        << "Inst Name: " << unitName() << "\n";
        QEL_THROW(NullPointerException, "Topology has not enough states");
    }
    return new ContextState(context.get(), states[state], getInstMap().get());
}

Ref<ContextSegment> LabelItemIterator::contextSegment(unsigned short state, short maxLeft,
                                                      short maxRight) const {
    onItem();
    // Reads the whole label, wherever the iterator stands.
    SegmentUnits all;
    all.add(*label_);
    return new ContextSegment(all.units, all.words, 0, state, maxLeft, maxRight);
}

Ref<ContextSegment> LabelItemIterator::contextSegment(unsigned short state, unsigned short first,
                                                      unsigned short last, short maxLeft,
                                                      short maxRight) const {
    onItem();
    SegmentUnits all;
    // Added before the label's words are counted, so this unit has word number 0.
    all.add(first);
    all.add(*label_);
    all.add(last);
    return new ContextSegment(all.units, all.words, 0, state, maxLeft, maxRight);
}

}  // namespace QEL
