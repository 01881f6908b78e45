#pragma once

#include <utility>

#include "base/IndexIterator.h"
#include "hmm/HmmMap.h"
#include "hmm/Label.h"
#include "inducer/Context.h"

namespace QEL {

/// Walks a label by frames or by what changes, and knows what is going on in its current frame.
/// Changes of the label show when it goes to another item.
class LabelItemIterator : public IndexIterator<int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/LabelItemIterator", RefObject)

public:
    LabelItemIterator(Label* label, HmmSet* hmms, AbstractInstMap* units, int index);

    int getSize() const override { return label_->getSize(); }
    /// Goes to the first frame of an item.
    bool setIndex(int i) override;

    /// Goes to the first item without taking up what it says.
    void reset();
    /// Takes up what all items up to the current frame say.
    void setLabelItemContexts();
    int setFrame(int frame);
    // Each returns false at the end, where the cursor stays.
    bool nextFrame();
    bool nextState() { return nextWith(LabelItem::kState); }
    bool nextInst() { return nextWith(LabelItem::kInst | LabelItem::kHmm); }
    bool nextWord() { return nextWith(LabelItem::kWord); }
    bool nextModel();

    // About the current frame. These throw at the end.
    int getFrame() const { return onItem().frame_; }
    unsigned int getWord() const { return onItem().word_; }
    unsigned short getInst() const { return onItem().inst_; }
    int getHmm() const { return onItem().hmm_; }
    std::int8_t getState() const { return onItem().state_; }
    /// The model of the state, or `INDEXNULL`.
    int getModel() const;
    /// Like `getModel`, but also `INDEXNULL` where that throws.
    int findModel() const;
    /// How many frames the state lasts; `INDEXNULL` before the first state.
    int getStateLength() const;
    /// Throws when there are no units.
    const Ref<AbstractInstMap>& getInstMap() const;

    /// Changes the unit of the current item in the label.
    bool setInst(const unsigned short& unit);
    /// Adds the frame to the statistics of the current model. Returns its weight.
    float modelAccu(FeatureFrame* frame);

    /// The current unit among its neighbours in the word. At the ends of the word, also its
    /// neighbours in other words.
    Ref<Context> getContext();
    /// The same, with the current state for the inducer.
    Ref<Context> getContext(Inducer* topoInducer);
    /// All units of the label with their words, seen from the first.
    Ref<ContextSegment> contextSegment(unsigned short state, short maxLeft, short maxRight) const;
    Ref<ContextSegment> contextSegment(short maxLeft, short maxRight) const {
        return contextSegment(InstIndexNULL, maxLeft, maxRight);
    }
    /// The same with one more unit before the label and one behind it.
    Ref<ContextSegment> contextSegment(unsigned short state, unsigned short first,
                                       unsigned short last, short maxLeft, short maxRight) const;
    // How far the HMMs look into the next word.
    short getMaxLeft() { return width(maxLeft_, &HmmMap::getMaxLeftXWContext); }
    short getMaxRight() { return width(maxRight_, &HmmMap::getMaxRightXWContext); }

private:
    const LabelItemIterator& onItem() const;
    const LabelItem& itemAt(int i) const { return std::as_const(*label_)[i]; }
    bool nextWith(int ids);
    /// The nearest item at or before the current one that has one of these fields, or -1.
    int lastWith(int ids) const;
    String unitName() const;
    short width(short& known, short (HmmMap::*ask)() const);

    Ref<Label> label_;
    Ref<HmmSet> hmms_;
    Ref<AbstractInstMap> units_;
    int frame_ = INDEXNULL;
    int nextItem_ = 0;  // The first item that wasn't taken up yet.
    // The label's count of changes when the iterator last began with the first item.
    unsigned int changeN_ = 0;
    unsigned int word_ = VOCABINDEXNULL;
    unsigned short inst_ = InstIndexNULL;
    int hmm_ = INDEXNULL;
    std::int8_t state_ = -1;
    short maxLeft_ = -1;  // -1 until somebody asks.
    short maxRight_ = -1;
    int contextCentre_ = INDEXNULL;
    Ref<Context> context_;
};

}  // namespace QEL
