#pragma once

#include <cstdint>

#include "base/Array.h"
#include "base/IndexMapper.h"
#include "base/Ref.h"
#include "hmm/HmmSet.h"
#include "word/Vocab.h"

namespace QEL {

class Feature;
class HmmMap;
class Inducer;
class LabelFilter;
class LabelItemIterator;
class LabelMap;

/// What changes at a frame. A field without a value goes on as before.
struct LabelItem {
    // The fields that have a value, as files name them.
    static constexpr int kState = 1;
    static constexpr int kHmm = 2;
    static constexpr int kInst = 4;
    static constexpr int kWord = 8;

    int itemIDs() const {
        return (state >= 0 ? kState : 0) | (hmm != INDEXNULL ? kHmm : 0) |
               (inst != InstIndexNULL ? kInst : 0) | (word != VOCABINDEXNULL ? kWord : 0);
    }

    int frame = 0;
    unsigned int word = VOCABINDEXNULL;
    unsigned short inst = InstIndexNULL;
    int hmm = INDEXNULL;
    std::int8_t state = -1;
};

/// Which word, unit, HMM and state an utterance is in, frame by frame: what a search or an aligner
/// found. Keeps only the frames at which something changes, one item each, in their order.
class Label : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/Label", RefObject)

public:
    Label(const String& name, int frameN) : Label(name, frameN, nullptr, nullptr) {}
    /// Units and HMMs may be null.
    Label(const String& name, int frameN, HmmSet* hmms, AbstractInstMap* units)
        : hmms_(hmms), units_(units), name_(name), frameN_(frameN) {}
    /// Takes HMMs and units from the map, but doesn't enter it.
    Label(const String& name, int frameN, const LabelMap* map);
    /// Finds the map's label of this name, or makes it. The map owns it.
    static Label* newInstance(const String& name, int frameN, LabelMap* map);

    /// The place of the frame's item, which is made when it is new. Valid until the next `addFrame`
    /// or `clear`.
    int addFrame(int frame);
    /// Removes the items of these frames, both included.
    void clear(int from, int to);
    int getSize() const { return items_.size(); }
    LabelItem& operator[](int position) {
        ++changeN_;
        return items_[position];
    }
    const LabelItem& operator[](int position) const { return items_[position]; }
    /// Goes up when items may have changed.
    unsigned int getChangeN() const { return changeN_; }
    /// An iterator at the first item.
    Ref<LabelItemIterator> begin() const;

    int getFrameN() const { return frameN_; }
    const String& getName() const { return name_; }
    const Ref<HmmSet>& getHmmSet() const { return hmms_; }
    void setHmmSet(HmmSet* hmms) { hmms_ = hmms; }
    /// Throws when the label has no units.
    const Ref<AbstractInstMap>& getInstMap() const;
    void setInstMap(AbstractInstMap* units) { units_ = units; }

    String toString() const override;
    /// The label as text, with the names of words and units from the map.
    String toString(const LabelMap* map) const;

    // Gives each unit the HMM that the map has for it among its neighbours. A state of
    // `InstIndexNULL` asks for whole HMMs.
    void mapHmms(HmmMap* map, unsigned short state);
    void mapHmms(unsigned short state);
    // The same, with a unit before the label and one behind it.
    void mapHmms(HmmMap* map, unsigned short state, unsigned short first, unsigned short last);
    void mapHmms(unsigned short state, unsigned short first, unsigned short last);

    /// Adds the frames to the statistics of the models. Returns their summed weight. The filter may
    /// be null.
    float modelAccu(Feature* feature, LabelFilter* filter);
    /// Scores the frames with the models of their states. Returns the sum of their costs and that
    /// of their weights.
    Array<float> modelScore(Feature* feature, LabelFilter* filter);
    /// Teaches the inducers: each state with its neighbours, weighted with the number of its
    /// frames.
    void put(Inducer* topoInducer, Inducer* inducer, LabelFilter* filter);

    // The stored form, which has no HMMs. The map knows words and has numbered the units.
    void saveFormatTn31(ObjectOutputStream* out, const LabelMap* map) const;
    static Ref<Label> loadFormatTn31(ObjectInputStream* in, Vocab* vocab,
                                     IndexMapper<unsigned short>& units,
                                     const Array<unsigned int>& words);
    /// Numbers the label's units in the map, for a file.
    void mapIndices(const LabelMap* map) const;
    /// Replaces the units by those of the same names in another inventory.
    void mapInstIndexes(AbstractInstMap* units);

private:
    static constexpr signed char kVersion = 2;

    int positionOf(int frame) const;
    template <class Centre>
    void mapUnits(HmmMap* map, const char* failure, Centre contextOf);
    ModelerFeature* requireModeler() const;
    template <class Word, class Unit>
    String toText(Word wordText, Unit unitText) const;

    Ref<HmmSet> hmms_;
    Ref<AbstractInstMap> units_;
    String name_;
    int frameN_;
    Array<LabelItem> items_;
    unsigned int changeN_ = 0;
};

namespace detail {

// The head of the records in label files. It looks like that of a stored object, but no later
// reference finds the record.
void writeLabelHeader(ObjectOutputStream* out, const Class* cls);
void readLabelHeader(ObjectInputStream* in, const Class* expected);

}  // namespace detail

}  // namespace QEL
