#pragma once

#include "base/Array.h"
#include "base/ObjectInputStream.h"

namespace QEL {

class MemoryReport;

/// For the entries of an N-gram layer whose word numbers don't fit into 16 bits: finds the word by
/// the entry's position. A small hash table, whose slots hold a word and the upper bits of its
/// position.
class WordIndexMap {
public:
    /// Words with this number or a higher one don't fit into a slot.
    static constexpr unsigned int kWordLimit = 0xFFFFFF;

    static constexpr unsigned int kNone = 0xFFFFFFFF;

    /// The word at a position, or `kNone`.
    unsigned int get(unsigned int position) const;
    void put(unsigned int position, unsigned int word);
    int getEntryN() const { return entryN_; }

    /// Gives the table another shape. Returns how many slots of the fullest bucket are in use.
    int resize(int newKeyShift, int newSlotN);
    /// Removes slots that no bucket uses.
    void minimize();

    void read(ObjectInputStream* in);
    void write(ObjectOutputStream* out) const;
    void reportMemoryLocal(const RefObject* owner, MemoryReport* report) const;

private:
    static constexpr unsigned int kFree = 0xFFFFFFFF;
    // The position's upper bits are in the lowest bits of a slot.
    static constexpr int kKeyBits = 8;
    static constexpr unsigned int kKeyMask = (1u << kKeyBits) - 1;
    static constexpr int kMaxKeyShift = 24;

    const unsigned int* bucketOf(unsigned int position) const {
        return table_.data() +
               std::ptrdiff_t{slotN_} * (position & static_cast<unsigned int>(bucketN_ - 1));
    }
    int usedSlots(const unsigned int* bucket) const;
    bool putIntoBucket(unsigned int position, unsigned int word);
    void grow();

    int bucketN_ = 256;
    int keyShift_ = 8;
    int slotN_ = 2;
    Array<unsigned int> table_ = Array<unsigned int>(512, kFree);
    int entryN_ = 0;
    int maxPosition_ = 0;
};

/// Stored in a layer in place of a word that is in the map.
inline constexpr unsigned short kWordInMap = 0xFFFF;

/// Reads the words of a layer. With `width` 2 they are 16-bit numbers, else wider ones. The map
/// takes words that don't fit into 16 bits.
void readWordXArray(ObjectInputStream* in, Array<unsigned short>& wordIds, WordIndexMap& map,
                    int width);
/// Reads the map that may follow. It replaces what `readWordXArray` has put into the map.
void readWordIndexMap(ObjectInputStream* in, Array<unsigned short>& wordIds, WordIndexMap& map,
                      int width);
void writeWordIndexMap(ObjectOutputStream* out, const WordIndexMap& map);

}  // namespace QEL
