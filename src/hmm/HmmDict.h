#pragma once

#include "base/NarrowArray.h"
#include "hmm/HmmMultiplexer.h"
#include "inducer/Dict.h"

namespace QEL {

/// The HMMs of every entry of a dictionary. An entry for which there are none has no sequence, and
/// can't be recognised.
class HmmDict : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/HmmDict", RefObject)

public:
    HmmDict(HmmMap* map, Dict* dict, int cacheSize, bool = true);
    /// Nothing to do: no stream makes one. Its owner reads it with `loadShallow`.
    static void registerClassForDeserialization() {}

    /// Finds the sequences of all entries that have none.
    void putAll();
    /// Finds the sequence of one entry, unless it has one. Returns whether there is one.
    bool put(int entry);
    /// Keeps a sequence that the caller has found.
    int putHmmArray(int entry, const Array<int>& sequence);
    /// Gives the sequences what they need for the neighbours that new entries bring.
    void updateExistingHmmSequences();
    void clear();

    bool hasSequence(int entry) const {
        return entry >= 0 && entry < counts_.size() && counts_[entry] > 0;
    }
    /// Appends the HMMs of the word between two units.
    void getHmmArray(unsigned short left, int entry, unsigned short right, Array<int>& out) const;
    /// The entry's sequence as the multiplexer has made it, with items at its ends.
    void getHmmArray(int entry, Array<int>& out) const;
    int getHmmArrayFirst(int entry) const;

    void saveShallow(ObjectOutputStream* out) const;
    void loadShallow(ObjectInputStream* in);
    bool operator==(const HmmDict& other) const;

    const Ref<HmmMap> hmmMap;
    const Ref<Dict> dict;
    Ref<HmmMultiplexer> multiplexer;

private:
    static constexpr int kVersion = 6;

    struct Checker;

    int valueAt(int entry, int i) const {
        return static_cast<int>(sequences_[static_cast<int>(starts_[entry]) + i]);
    }
    void requireSequence(int entry) const;
    /// Makes room for all entries of the dictionary.
    void includeAll();
    void setSequence(int entry, const Array<int>& sequence);
    void registerNeighbours(int entry);
    void map(int entry, Array<unsigned short>& units);

    // By entry; the count is 0 for those without a sequence.
    NarrowArray starts_;
    NarrowArray counts_;

    NarrowArray sequences_;
    int missingN_ = 0;    // Entries without a sequence.
    int neighbourN_ = 0;  // Entries whose ends are known as neighbours.
};

}  // namespace QEL
