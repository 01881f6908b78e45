#pragma once

#include "base/Array.h"
#include "base/IndexMapper.h"
#include "base/IndexSet.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/String.h"

namespace QEL {

class HmmMultiplexer;

/// What stands at one end of a word: a value for each class of neighbours, and one for an unknown
/// neighbour.
class HmmMultiplexerItem {
public:
    enum Kind : signed char {
        /// For a word of one unit: each left neighbour has an item for the right one.
        KIND_SINGLE = 0,
        KIND_FIRST = 1,  ///< For a first unit: each left neighbour has an HMM.
        KIND_LAST = 2,   ///< For a last unit: each right neighbour has an HMM.
        KIND_UNSET = 3,
    };

    HmmMultiplexerItem() = default;
    HmmMultiplexerItem(const Array<int>& perClass, Kind kind);

    /// The value for an entry of the projector.
    int valueAt(int entry) const { return values_[classSlots_[entry]]; }
    int getEntryN() const { return classSlots_.size(); }
    Array<int> getHmmSequence() const;
    const Array<int>& getValues() const { return values_; }
    const Array<unsigned short>& getClassSlots() const { return classSlots_; }
    Kind getKind() const { return kind_; }
    /// The slot that only an unknown neighbour uses, or -1.
    short getUnknownSlot() const { return unknownSlot_; }

    int hashCode() const;
    bool operator==(const HmmMultiplexerItem& other) const {
        return kind_ == other.kind_ && values_ == other.values_ && classSlots_ == other.classSlots_;
    }
    String toString() const;
    String toString(const HmmMultiplexer& multiplexer) const;

    void mapIndices(IndexMapper<int>& hmms) const;
    void write(ObjectOutputStream* out) const;
    void read(ObjectInputStream* in);
    // Stored and read with HMM numbers of a subset.
    void write(ObjectOutputStream* out, const IndexMapper<int>& hmms) const;
    static HmmMultiplexerItem read(ObjectInputStream* in, const IndexMapper<int>& hmms);

private:
    Array<unsigned short> classSlots_;
    Array<int> values_;  // Ascending.
    Kind kind_ = KIND_UNSET;
    short unknownSlot_ = -1;
};

/// Most items share the hash codes that others know, so that a multiplexer with many would be slow.
template <>
struct Type<HmmMultiplexerItem> {
    static std::uint32_t hashCode(const HmmMultiplexerItem& key) {
        std::uint32_t hash = key.getKind();
        for (const unsigned short slot : key.getClassSlots()) {
            hash = (hash ^ static_cast<std::uint32_t>(key.getValues()[slot])) * 0x9E3779B1u;
        }
        return hash;
    }
    static bool equals(const HmmMultiplexerItem& a, const HmmMultiplexerItem& b) { return a == b; }
};

}  // namespace QEL
