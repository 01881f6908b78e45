/*
 * Maps the units of a word to HMMs and leaves its ends open: an end becomes an item with one value
 * per class of neighbours and a last value for an unknown neighbour. The projectors number the
 * classes, and those numbers are the positions in the items. When new classes appear, the items
 * are extended between beginMultiplexerUpdate and finishMultiplexerUpdate; the first word to reach
 * an item changes it in place, and later words with other HMMs get a new one. Sequences refer to
 * items by number, so the stored form keeps the order of items and classes.
 */
#include "hmm/HmmMultiplexer.h"

#include <algorithm>
#include <bit>

#include "base/Exception.h"

namespace QEL {

namespace {

using Units = HmmMultiplexer::Units;

// The union in order of first appearance: {3, 5} and {5, 7} give {3, 5, 7}.
Units mergeSets(const Units& a, const Units& b) {
    Units merged;
    for (unsigned short x : a) pushBackUnique(merged, x);
    for (unsigned short x : b) pushBackUnique(merged, x);
    return merged;
}

/// Puts units into one class when neither inducer tells them apart as the neighbour at this offset.
Ref<InstProjector> projectorFor(const HmmMap& map, short offset) {
    return InstProjector::construct(
        map.getModelInducer()->getInstMap().get(),
        mergeSets(map.getModelInducer()->getUsedAttribsForXWContextOffset(offset),
                  map.getTopoInducer()->getUsedAttribsForXWContextOffset(offset)));
}

void writeRepresentatives(ObjectOutputStream* out, const InstProjector& projector,
                          const IndexMapper<unsigned short>& units) {
    out->write(projector.getClassN());
    for (unsigned short unit : projector.getRepresentatives()) units.writeShort(out, unit);
}

// Registers the stored representatives in their stored order, which gives each class its old
// number again. When no inducer looks across the word's end on this side, a single class is
// enough, and any unit can stand for it.
void registerAll(InstProjector& projector, const Units& representatives, bool isAsked) {
    if (!isAsked) {
        projector.registerInst(0);
        return;
    }
    for (unsigned short unit : representatives) {
        projector.registerInst(unit == InstIndexNULL ? 0 : unit);
    }
    // Two representatives that now fall into one class would shift the numbers of the classes
    // after them, and the values in the items would no longer fit.
    if (projector.getClassN() != representatives.size()) {
        QEL_THROW(IOException, "HmmMultiplexer: the models tell other neighbours apart");
    }
}

}  // namespace

HmmMultiplexer::HmmMultiplexer(HmmMap* map, int cacheSize)
    : hmmMap(map),
      cacheSize_(cacheSize),
      flatWidth_(map->getFlatWidth()),
      cache_(std::max(cacheSize, 0)),
      updated_(std::max(cacheSize, 1)) {
    // A stored map may lack its inducers.
    if (!map->getModelInducer() || !map->getTopoInducer() ||
        !map->getModelInducer()->getInstMap()) {
        QEL_THROW(Exception, "HmmMultiplexer: no inducers or no units");
    }
    // One projector answers for both inducers, so a unit's number has to mean the same to both.
    QEL_ASSERT(map->getModelInducer()->getInstMap() == map->getTopoInducer()->getInstMap());
    rightProjector = projectorFor(*map, 1);
    leftProjector = projectorFor(*map, -1);
}

FlatContext HmmMultiplexer::contextAt(const Units& units, int position) const {
    FlatContext context(flatWidth_);
    // Offsets that would leave the word are skipped. With flatWidth_ 2, four units and position 0,
    // only offsets 0 to 2 are filled.
    const int first = std::max(-flatWidth_, -position);
    const int last = std::min(flatWidth_, units.size() - 1 - position);
    for (int o = first; o <= last; ++o) context.unitAt(o) = units[position + o];
    return context;
}

std::u16string HmmMultiplexer::keyOf(const FlatContext& context, Kind kind) const {
    // The kind is part of the key because equal contexts can need different items, one for
    // neighbours on the left and one for those on the right.
    std::u16string key(1, static_cast<char16_t>(kind));
    // The neighbour of a word of one unit may lie beyond what the models see.
    for (int o = -flatWidth_; o <= flatWidth_; ++o) {
        key += static_cast<char16_t>(context.unitAt(o));
    }
    return key;
}

int HmmMultiplexer::requireHmm(int hmm, const FlatContext& context) const {
    if (hmm == INDEXNULL) {
        AbstractInstMap* units = hmmMap->getModelInducer()->getInstMap().get();
        QEL_THROW(IndexOutOfBoundsException,
                  "No valid Hmm found for " + context.toContext()->toString(units));
    }
    return hmm;
}

// Tries each representative as the neighbour and collects the HMMs in class order, so that a class
// number is also the position of its value. The context's unit at this side is overwritten, and is
// InstIndexNULL on return.
int HmmMultiplexer::buildMultiplexerItem(FlatContext& context, int side,
                                         const Units& representatives, Kind kind) {
    Array<int> perClass;
    perClass.ensureCapacity(static_cast<std::size_t>(representatives.size()) + 1);
    for (unsigned short unit : representatives) {
        context.unitAt(side) = unit;
        perClass.pushBack(hmmMap->put(context));
    }
    context.unitAt(side) = InstIndexNULL;
    const int unknown = hmmMap->put(context);
    if (unknown == INDEXNULL) return INDEXNULL;
    return putItem(perClass, unknown, kind);
}

int HmmMultiplexer::putItem(Array<int>& perClass, int unknown, Kind kind) {
    // With values 10, none, 12 and unknown 9, the item becomes 10, 9, 12, 9. For a word of one
    // unit the values are numbers of items instead of HMMs.
    std::replace(perClass.begin(), perClass.end(), INDEXNULL, unknown);
    perClass.pushBack(unknown);
    return put(HmmMultiplexerItem(perClass, kind));
}

int HmmMultiplexer::findOrBuildItem(FlatContext& context, int side, const Units& representatives,
                                    Kind kind) {
    const std::u16string key = keyOf(context, kind);
    const int slot = cache_.find(key);
    if (slot != cache_.none) return cache_.valueAt(slot);
    const int item = buildMultiplexerItem(context, side, representatives, kind);
    // A failure isn't remembered, so the next word with this context asks again.
    if (item != INDEXNULL) cache_.put(key, item);
    return item;
}

void HmmMultiplexer::expectWords(int n) {
    innerHmms_.removeAllElements();
    expectedWordN_ = n;
}

// Each context has just one place in the table, and a context that hashes to a taken place
// overwrites it. That costs another call of put but never gives a wrong HMM, as all units are
// compared before an entry is used.
int HmmMultiplexer::putInner(const FlatContext& context) {
    if (innerHmms_.empty()) {
        // For a few words the table isn't worth its memory.
        if (expectedWordN_ < 256) return hmmMap->put(context);
        constexpr int kLargest = 1 << 15;
        // A power of two lets size - 1 serve as a mask: 300 expected words give 512 places, and
        // more than 32768 still give 32768.
        innerHmms_.resize(
            static_cast<int>(std::bit_ceil(unsigned(std::min(expectedWordN_, kLargest)))));
    }
    std::uint64_t hash = 0;
    for (int o = -flatWidth_; o <= flatWidth_; ++o) {
        hash = (hash ^ context.unitAt(o)) * 0x9E3779B97F4A7C15;
    }
    // The multiplication carries differences between units into the upper bits, so the place is
    // taken from there. The shift leaves 24 bits, which fit an int without a sign.
    InnerHmm& place = innerHmms_[static_cast<int>(hash >> 40) & (innerHmms_.size() - 1)];
    // A free place has INDEXNULL, and its units aren't set yet, so this test must come first. A
    // context without an HMM also leaves INDEXNULL and is asked again.
    if (place.hmm == INDEXNULL ||
        !std::equal(std::begin(place.units), std::end(place.units), std::begin(context.units_))) {
        place.hmm = hmmMap->put(context);
        std::copy(std::begin(context.units_), std::end(context.units_), place.units);
    }
    return place.hmm;
}

Array<int> HmmMultiplexer::map(const Units& units) {
    const int n = units.size();
    if (n == 0) QEL_THROW(IllegalArgumentException, "HmmMultiplexer: a word without units");
    if (n > 32766) QEL_THROW(IllegalArgumentException, "HmmMultiplexer: too many units");
    const Units& left = leftProjector->getRepresentatives();
    const Units& right = rightProjector->getRepresentatives();
    Array<int> sequence;
    sequence.ensureCapacity(static_cast<std::size_t>(n));
    FlatContext first = contextAt(units, 0);
    // The only unit has open neighbours on both sides, so two levels are needed: the single item
    // has a value per left class, and each value is an item over the right classes. With 2 left
    // and 3 right classes, it holds 3 items of 4 HMMs each.
    if (n == 1) {
        Array<int> perClass;
        for (unsigned short unit : left) {
            first.unitAt(-1) = unit;
            perClass.pushBack(findOrBuildItem(first, 1, right, Kind::KIND_LAST));
        }
        first.unitAt(-1) = InstIndexNULL;
        const int unknown = findOrBuildItem(first, 1, right, Kind::KIND_LAST);
        // Only the item for an unknown left neighbour must exist. It also stands in for left
        // classes that have none.
        sequence.pushBack(putItem(perClass, requireHmm(unknown, first), Kind::KIND_SINGLE));
        return sequence;
    }
    sequence.pushBack(requireHmm(findOrBuildItem(first, -1, left, Kind::KIND_FIRST), first));
    for (int j = 1; j < n - 1; ++j) {
        // Both direct neighbours are known here, so a plain HMM is enough.
        const FlatContext context = contextAt(units, j);
        sequence.pushBack(requireHmm(putInner(context), context));
    }
    FlatContext last = contextAt(units, n - 1);
    sequence.pushBack(requireHmm(findOrBuildItem(last, 1, right, Kind::KIND_LAST), last));
    return sequence;
}

// --- New classes of neighbours

void HmmMultiplexer::beginMultiplexerUpdate() {
    touched_.removeAllElements();
    touched_.resize_(getSize(), false);
    updated_.clear();
}

void HmmMultiplexer::finishMultiplexerUpdate() {
    touched_.removeAllElements();
    updated_.clear();
    // The cache may still lead a context to an item that was changed in place for another context,
    // so it has to be emptied before more words are mapped.
    resetCache();
}

int HmmMultiplexer::changeItem(int item, bool inPlace, const Array<int>& perClass, Kind kind) {
    const HmmMultiplexerItem changed(perClass, kind);
    if (!inPlace) return put(changed);
    set_.replaceAt_(item, changed);
    return item;
}

// Gives an item values for the classes from oldCount on, and returns the number that the word must
// use from now on. The first caller extends the item itself. A later one finds it extended, works
// out the new values for its own context, and gets another item only if they differ.
int HmmMultiplexer::updateMultiplexerItem(FlatContext& context, int side,
                                          const Units& representatives, int item, int oldCount) {
    const Kind kind = at(item).getKind();
    // Many words end alike, so the answer is remembered.
    std::u16string key = keyOf(context, kind);
    // The answer depends on the old item too, whose number is split into two characters of 16
    // bits. If the entry is pushed out, the work is repeated with the same result.
    key += static_cast<char16_t>(side);
    key += static_cast<char16_t>(item);
    key += static_cast<char16_t>(item >> 16);
    const int known = updated_.find(key);
    if (known != updated_.none) return updated_.valueAt(known);

    Array<int> perClass = at(item).getHmmSequence();
    const int n = representatives.size();
    // An item that was touched has n + 1 values, one that wasn't has oldCount + 1. The last one is
    // for the unknown neighbour in both cases.
    const bool wasTouched = isTouched(item);
    // A damaged file can have an item at both sides of words, which have other neighbours.
    const bool isForeign = perClass.size() != (wasTouched ? n : oldCount) + 1;
    const bool inPlace = !wasTouched && !isForeign;
    if (isForeign) perClass.resize_(oldCount + 1, perClass.back());
    if (isForeign || inPlace) {
        // Moves the value for the unknown neighbour to the new end. With oldCount 2 and n 4, {10,
        // 11, 9} becomes {10, 11, none, none, 9}. This needs n to be larger than oldCount, or the
        // moved value would be cleared right away.
        perClass.resize_(n + 1, INDEXNULL);
        perClass[n] = perClass[oldCount];
        perClass[oldCount] = INDEXNULL;
    }
    if (inPlace) touched_[item] = true;
    bool isChanged = false;
    for (int c = oldCount; c < n; ++c) {
        context.unitAt(side) = representatives[c];
        int hmm = hmmMap->put(context);
        if (hmm == INDEXNULL) hmm = perClass[n];
        isChanged |= hmm != perClass[c];
        perClass[c] = hmm;
    }
    context.unitAt(side) = InstIndexNULL;
    // An item that is changed in place has grown, so it is written back even if no value differs.
    const int result = inPlace || isChanged ? changeItem(item, inPlace, perClass, kind) : item;
    updated_.put(key, result);
    return result;
}

// For words of two or more units, whose ends are separate items. The numbers in the caller's
// sequence are overwritten; end points behind the last one. Note that the old count of the right
// side comes before that of the left.
void HmmMultiplexer::updateHmmSequence(const Units& units, int* first, int* end, int oldR,
                                       int oldL) {
    if (leftProjector->getClassN() > oldL) {
        FlatContext context = contextAt(units, 0);
        *first =
            updateMultiplexerItem(context, -1, leftProjector->getRepresentatives(), *first, oldL);
    }
    if (rightProjector->getClassN() > oldR) {
        FlatContext context = contextAt(units, units.size() - 1);
        end[-1] =
            updateMultiplexerItem(context, 1, rightProjector->getRepresentatives(), end[-1], oldR);
    }
}

/// Gives the items behind a word of one unit the new right neighbours.
void HmmMultiplexer::updateStubPart1(const Units& units, int* entry, int oldR, int oldL) {
    const Units& left = leftProjector->getRepresentatives();
    FlatContext context = contextAt(units, 0);
    Array<int> perClass = at(*entry).getHmmSequence();
    const bool wasTouched = isTouched(*entry);
    bool isChanged = false;
    for (int c = 0; c <= oldL; ++c) {
        context.unitAt(-1) = c < oldL ? left[c] : InstIndexNULL;
        const int item = updateMultiplexerItem(context, 1, rightProjector->getRepresentatives(),
                                               perClass[c], oldR);
        // An inner item may be shared with other words or left classes that changed it first, and
        // then this class can get another number.
        isChanged |= item != perClass[c];
        perClass[c] = item;
    }
    const int old = *entry;
    if (!wasTouched || isChanged) {
        *entry = changeItem(old, !wasTouched, perClass, Kind::KIND_SINGLE);
    }
    // Marked even if nothing differed, so that the next word doesn't overwrite the item. Items
    // made during the update lie beyond the table and count as touched anyway.
    if (old < touched_.size()) touched_[old] = true;
}

/// Gives a word of one unit items for the new left neighbours.
void HmmMultiplexer::updateStubPart2(const Units& units, int* entry, int, int oldL) {
    const Units& left = leftProjector->getRepresentatives();
    const int n = left.size();
    FlatContext context = contextAt(units, 0);
    Array<int> perClass = at(*entry).getHmmSequence();
    const bool isExtended = perClass.size() == n + 1;
    if (!isExtended) {
        perClass.resize_(n + 1, INDEXNULL);
        // With oldL 2 and n 3, {20, 21, 19} becomes {20, 21, none, 19}, and the loop fills slot 2.
        perClass[n] = perClass[oldL];
        perClass[oldL] = INDEXNULL;
    }
    bool isChanged = false;
    for (int c = oldL; c < n; ++c) {
        context.unitAt(-1) = left[c];
        int item =
            buildMultiplexerItem(context, 1, rightProjector->getRepresentatives(), Kind::KIND_LAST);
        // Built without the cache, which can still hold items from before the update with fewer
        // right classes.
        if (item == INDEXNULL) item = perClass[n];
        isChanged |= item != perClass[c];
        perClass[c] = item;
    }
    if (!isExtended || isChanged) {
        *entry = changeItem(*entry, !isExtended, perClass, Kind::KIND_SINGLE);
    }
}

// --- Stored form

void HmmMultiplexer::mapIndices(IndexMapper<unsigned short>& units, IndexMapper<int>& hmms) const {
    // Covers the same units and items that write stores, so that the mappers know them all by
    // then.
    units.put(rightProjector->getRepresentatives());
    units.put(leftProjector->getRepresentatives());
    for (int i = 0; i < getSize(); ++i) at(i).mapIndices(hmms);
}

// representatives of the right and of the left side, items
void HmmMultiplexer::write(ObjectOutputStream* out, const IndexMapper<unsigned short>& units,
                           const IndexMapper<int>& hmms) const {
    // The right side comes first, and read expects it so.
    writeRepresentatives(out, *rightProjector, units);
    writeRepresentatives(out, *leftProjector, units);
    out->write(getSize());
    for (int i = 0; i < getSize(); ++i) at(i).write(out, hmms);
}

void HmmMultiplexer::read(ObjectInputStream* in, const IndexMapper<unsigned short>& units,
                          const IndexMapper<int>& hmms) {
    Units right;
    Units left;
    for (Units* side : {&right, &left}) {
        for (int n = in->readCount(); n > 0; --n) side->pushBack(units.readShort(in));
    }
    registerAll(*rightProjector, right, hmmMap->getMaxRightXWContext() > 0);
    registerAll(*leftProjector, left, hmmMap->getMaxLeftXWContext() > 0);
    const int itemN = in->readCount();
    for (int i = 0; i < itemN; ++i) {
        // Single items refer to others by number, so each item must get back the number it was
        // stored with. An equal one would get the earlier number and shift all that follow.
        if (put(HmmMultiplexerItem::read(in, hmms)) != i) {
            QEL_THROW(IOException, "HmmMultiplexer: the same item twice");
        }
    }
    // Checked only after all items are read, because a single item can refer to one with a higher
    // number, such as an item that an update made for it.
    for (int i = 0; i < itemN; ++i) {
        if (at(i).getKind() != Kind::KIND_SINGLE) continue;
        for (int item : at(i).getValues()) {
            // The values of a single item must be items over right neighbours, so there are
            // exactly two levels.
            if (!set_.isLive(item) || at(item).getKind() == Kind::KIND_SINGLE) {
                QEL_THROW(IOException, "HmmMultiplexer: no such item");
            }
        }
    }
    set_.minimizeCapacity();
}

}  // namespace QEL
