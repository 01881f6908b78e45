#pragma once

#include "base/IndexMapper.h"
#include "base/IndexSet.h"
#include "base/LruMap.h"
#include "hmm/HmmMap.h"
#include "hmm/HmmMultiplexerItem.h"
#include "hmm/InstProjector.h"

namespace QEL {

/// Turns the units of a word into HMMs while its neighbours are not known yet: the ends become
/// items that hold an HMM for each class of neighbours. Equal items are one, so words share them.
class HmmMultiplexer : public IndexSetRef<RefObject, int, HmmMultiplexerItem> {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/HmmMultiplexer", RefObject)

public:
    using Kind = HmmMultiplexerItem::Kind;
    using Units = Array<unsigned short>;

    HmmMultiplexer(HmmMap* map, int cacheSize);

    /// The HMMs of a word: an item for its first unit, HMMs for those between, and an item for its
    /// last unit. A word of one unit has a single item.
    Array<int> map(const Units& units);
    const HmmMultiplexerItem& operator[](int item) const { return set_.getKey(item); }
    /// An item, without a check of the number.
    const HmmMultiplexerItem& at(int item) const { return set_.keyAt(item); }
    int castIndex(int item) const { return set_.castIndex(item); }
    int getCacheSize() const { return cacheSize_; }
    void resetCache() { cache_.clear(); }
    /// Remembers the HMMs inside of words while so many words are mapped. 0 forgets them.
    void expectWords(int n);

    void mapIndices(IndexMapper<unsigned short>& units, IndexMapper<int>& hmms) const;
    void write(ObjectOutputStream* out, const IndexMapper<unsigned short>& units,
               const IndexMapper<int>& hmms) const;
    void read(ObjectInputStream* in, const IndexMapper<unsigned short>& units,
              const IndexMapper<int>& hmms);

    // When new words bring new classes of neighbours, the items of all others get entries for
    // them. The old numbers of classes are those that the items were built for.
    void beginMultiplexerUpdate();
    void finishMultiplexerUpdate();
    void updateHmmSequence(const Units& units, int* first, int* end, int oldR, int oldL);
    void updateStubPart1(const Units& units, int* entry, int oldR, int oldL);
    void updateStubPart2(const Units& units, int* entry, int oldR, int oldL);

    const Ref<HmmMap> hmmMap;
    Ref<InstProjector> leftProjector;
    Ref<InstProjector> rightProjector;

private:
    /// A unit's context within its word.
    FlatContext contextAt(const Units& units, int position) const;
    std::u16string keyOf(const FlatContext& context, Kind kind) const;
    /// Returns `hmm`. Throws when it is `INDEXNULL`: the context has no HMM.
    int requireHmm(int hmm, const FlatContext& context) const;
    /// Makes an item. Classes without a value get `unknown`, the value for an unknown neighbour.
    int putItem(Array<int>& perClass, int unknown, Kind kind);
    /// Makes the item for all neighbours on one side: -1 is the left, 1 the right. `INDEXNULL` when
    /// there is no HMM for an unknown neighbour.
    int buildMultiplexerItem(FlatContext& context, int side, const Units& representatives,
                             Kind kind);
    int findOrBuildItem(FlatContext& context, int side, const Units& representatives, Kind kind);
    int updateMultiplexerItem(FlatContext& context, int side, const Units& representatives,
                              int item, int oldCount);
    bool isTouched(int item) const { return item >= touched_.size() || touched_[item]; }
    /// Gives an item other values. The first word that asks changes the item itself, further ones
    /// get a new item.
    int changeItem(int item, bool inPlace, const Array<int>& perClass, Kind kind);

    /// Remembers the HMM of a unit inside of a word. Its place in the table comes from a hash of
    /// the context.
    struct InnerHmm {
        unsigned short units[9];
        int hmm = INDEXNULL;
    };
    int putInner(const FlatContext& context);

    int cacheSize_;
    int flatWidth_;
    int expectedWordN_ = 0;
    LruMap<std::u16string, int> cache_;  // By context and kind.
    Array<InnerHmm> innerHmms_;          // Empty, or a power of two in size.
    // Whether each item was changed by the update that goes on.
    Array<bool> touched_;
    LruMap<std::u16string, int> updated_;
};

}  // namespace QEL
