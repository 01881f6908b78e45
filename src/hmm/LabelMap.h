#pragma once

#include "base/IndexIterator.h"
#include "base/IndexMap.h"
#include "hmm/HmmMap.h"
#include "hmm/Label.h"

namespace QEL {

class LabelIterator;

/// Labels by name, with the words, units and HMMs that their items mean.
class LabelMap : public IndexMapRef<RefObject, int, String, Ref<Label>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/LabelMap", RefObject)

public:
    LabelMap(Vocab* vocab, AbstractInstMap* units) : vocab_(vocab), units_(units) {}
    LabelMap(Vocab* vocab, HmmSet* hmms)
        : vocab_(vocab), units_(hmms->getTopoMap()->getInstMap()), hmms_(hmms) {}

    const Ref<Vocab>& getVocab() const { return vocab_; }
    const Ref<AbstractInstMap>& getInstMap() const { return units_; }
    const Ref<HmmSet>& getHmmSet() const { return hmms_; }
    /// Null when the HMMs are of a kind that can't be asked for contexts.
    Ref<HmmMap> getHmmMap() const { return dynamicCast<HmmMap>(hmms_); }
    bool hasHmmMap() const { return static_cast<bool>(hmms_); }
    bool hasModeler() const { return static_cast<bool>(hmms_); }
    Ref<ModelerFeature> getModeler() const;
    const IndexMapper<unsigned short>& getUnitMapper() const { return unitMapper_; }

    int forName(const String& name) const { return getIndex(name); }
    Ref<LabelIterator> find(const String& name) const;
    Ref<LabelIterator> begin() const;
    /// Replaces a label of the same name. The label takes the map's HMMs and units.
    int put(const String& name, Label* label);
    String toString() const override;

    /// Numbers the units that the labels use, for a file.
    void mapIndices() const;
    void numberUnit(unsigned short unit) const { unitMapper_.put(unit); }
    /// Replaces all units by those of the same names in another inventory.
    void mapInstIndexes(AbstractInstMap* units);
    // Files name words and units, so other inventories can read them. They have no HMMs.
    void save(ObjectOutputStream* out) const;
    void load(ObjectInputStream* in);

private:
    static constexpr signed char kVersion = 1;

    void requireNames() const;

    Ref<Vocab> vocab_;
    Ref<AbstractInstMap> units_;
    Ref<HmmSet> hmms_;
    // The numbers of units in the file that is being written or read.
    mutable IndexMapper<unsigned short> unitMapper_;
};

class LabelIterator : public MapIterator<int, const LabelMap> {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/LabelIterator", RefObject)

public:
    using MapIterator::MapIterator;
    static Ref<LabelIterator> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<LabelIterator>(); }
    /// Writes the whole map and the name of the current label.
    void write(ObjectOutputStream* out) const;

    Ref<Label> getLabel() const;
    String toString() const override;
};

}  // namespace QEL
