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

    /// The item of the first unit, the HMMs between, the item of the last unit; for a word of one
    /// unit a single item.
    Array<int> map(const Units& units);
    const HmmMultiplexerItem& operator[](int item) const { return set_.getKey(item); }
    /// The same without a check.
    const HmmMultiplexerItem& at(int item) const { return set_.keyAt(item); }
    int castIndex(int item) const { return set_.castIndex(item); }
    int getCacheSize() const { return cacheSize_; }
    void resetCache() { cache_.clear(); }
    /// Remembers the HMMs inside of words while many are mapped. 0 forgets them.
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
    /// The unit with its neighbours in the word.
    FlatContext contextAt(const Units& units, int position) const;
    std::u16string keyOf(const FlatContext& context, Kind kind) const;
    /// Throws when the context has none.
    int requireHmm(int hmm, const FlatContext& context) const;
    /// Makes an item. Classes without a value get that for an unknown neighbour.
    int putItem(Array<int>& perClass, int unknown, Kind kind);
    /// The item for every neighbour on the side, which is -1 or 1; `INDEXNULL` when there is no HMM
    /// for an unknown neighbour.
    int buildMultiplexerItem(FlatContext& context, int side, const Units& representatives,
                             Kind kind);
    int findOrBuildItem(FlatContext& context, int side, const Units& representatives, Kind kind);
    int updateMultiplexerItem(FlatContext& context, int side, const Units& representatives,
                              int item, int oldCount);
    bool isTouched(int item) const { return item >= touched_.size() || touched_[item]; }
    /// Changes the item itself for the first word that needs it otherwise, and makes a new one for
    /// further ones.
    int changeItem(int item, bool inPlace, const Array<int>& perClass, Kind kind);

    /// The HMM of a unit inside of a word, at the place that its context gives.
    struct InnerHmm {
        unsigned short units[9];
        int hmm = INDEXNULL;
    };
    int putInner(const FlatContext& context);

    int cacheSize_;
    int flatWidth_;
    int expectedWordN_ = 0;
    LruMap<std::u16string, int> cache_;  // By context and kind.
    Array<InnerHmm> innerHmms_;          // A power of two, or none.
    Array<bool> touched_;                // During an update.
    LruMap<std::u16string, int> updated_;
};

}  // namespace QEL
