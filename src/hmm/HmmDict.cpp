/*
 * Keeps for each dictionary entry the sequence of HMMs that the search follows. The first and last
 * values of a sequence are numbers of multiplexer items, which give the HMM for a neighbouring
 * unit; those between are HMM numbers. All sequences share one array, in which a start and a count
 * find each entry, and a count of 0 means that it has none yet. Before new words are mapped, their
 * outer units are registered as neighbours and the existing sequences are brought up to date.
 * Loading checks each sequence before it is stored.
 */
#include "hmm/HmmDict.h"

#include <algorithm>

#include "base/BitSet.h"
#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

namespace {

using Kind = HmmMultiplexerItem::Kind;

// Compares what the items lead to, not their numbers, which can differ between two multiplexers.
// Items of the single kind hold further items, so these are followed down to the HMMs.
bool equalMultiplexers(const HmmMultiplexer& a, int i, const HmmMultiplexer& b, int j) {
    const HmmMultiplexerItem& x = a[i];
    const HmmMultiplexerItem& y = b[j];
    if (x.getKind() != y.getKind() || x.getEntryN() != y.getEntryN()) return false;
    for (int e = 0; e < x.getEntryN(); ++e) {
        const bool same = x.getKind() == Kind::KIND_SINGLE
                              ? equalMultiplexers(a, x.valueAt(e), b, y.valueAt(e))
                              : x.valueAt(e) == y.valueAt(e);
        if (!same) return false;
    }
    return true;
}

}  // namespace

HmmDict::HmmDict(HmmMap* map, Dict* dict, int cacheSize, bool)
    : hmmMap(map), dict(dict), multiplexer(new HmmMultiplexer(map, cacheSize)) {}

// The stored sequences hold item numbers of the old multiplexer, so they have to go together with
// it. With `neighbourN_` back at 0, the next update registers the words from the start again.
void HmmDict::clear() {
    multiplexer = new HmmMultiplexer(hmmMap.get(), multiplexer->getCacheSize());
    starts_.removeAllElements();
    counts_.removeAllElements();
    sequences_.removeAllElements();
    missingN_ = neighbourN_ = 0;
}

int HmmDict::putHmmArray(int entry, const Array<int>& sequence) {
    if (entry < 0 || entry >= dict->getSize()) throwException(IndexOutOfBoundsException(nullptr));
    if (sequence.size() > 0xFFFF) {
        QEL_THROW(IllegalArgumentException, "HmmDict: too many units");
    }
    includeAll();
    // The first sequence stored for an entry stays. An empty one changes nothing, and the entry
    // still counts as missing.
    if (counts_[entry] > 0 || sequence.empty()) return entry;
    starts_.set(entry, static_cast<std::uint32_t>(sequences_.size()));
    for (int value : sequence) sequences_.pushBack(static_cast<std::uint32_t>(value));
    // The count is set last. If memory runs out while the values are appended, the entry still has
    // a count of 0 and passes for missing.
    counts_.set(entry, static_cast<std::uint32_t>(sequence.size()));
    --missingN_;
    return entry;
}

// Catches up with a dictionary that has grown. With 10 entries there and 7 counted here, 3 are
// added as missing.
void HmmDict::includeAll() {
    const int n = dict->getSize();
    if (n <= counts_.size()) return;
    const int newN = n - counts_.size();
    starts_.resize(n);
    counts_.resize(n);
    missingN_ += newN;
}

// Overwrites the values in place, so the sequence must be exactly as long as the stored one. A
// longer one would run into another entry's values.
void HmmDict::setSequence(int entry, const Array<int>& sequence) {
    int i = static_cast<int>(starts_[entry]);
    for (int value : sequence) sequences_.set(i++, static_cast<std::uint32_t>(value));
}

void HmmDict::registerNeighbours(int entry) {
    // The first unit of a word can be the right neighbour of another.
    multiplexer->rightProjector->registerInst(dict->getFirstInst(entry));
    // In the same way, its last unit can be the left neighbour of a following word.
    multiplexer->leftProjector->registerInst(dict->getLastInst(entry));
}

void HmmDict::updateExistingHmmSequences() try {
    InstProjector& left = *multiplexer->leftProjector;
    InstProjector& right = *multiplexer->rightProjector;
    const int oldL = left.getClassN();
    const int oldR = right.getClassN();
    for (const int n = dict->getSize(); neighbourN_ < n; ++neighbourN_) {
        if (!hasSequence(neighbourN_)) registerNeighbours(neighbourN_);
    }
    // The class counts from before tell which neighbours are new. If neither side has gained a
    // class, the stored sequences already cover them all.
    if (left.getClassN() == oldL && right.getClassN() == oldR) return;

    multiplexer->beginMultiplexerUpdate();
    Array<int> stubs;
    Array<unsigned short> units;
    Array<int> sequence;
    for (int e = 0; e < counts_.size(); ++e) {
        if (counts_[e] == 0) continue;
        dict->getPron(e, units);
        getHmmArray(e, sequence);
        if (units.size() != sequence.size()) {
            // Stored for a word of other units, so it can't take these neighbours.
            counts_.set(e, 0);
            // Keeps the number in step with the counts of 0. Otherwise `putAll` could return early
            // and leave this word without a sequence.
            ++missingN_;
            continue;
        }
        if (units.size() > 1) {
            multiplexer->updateHmmSequence(units, sequence.begin(), sequence.end(), oldR, oldL);
        } else {
            // A word of one unit depends on both neighbours through the same value, so it is
            // updated in two parts: here for the right side, and in the second loop for the left.
            if (right.getClassN() != oldR) {
                multiplexer->updateStubPart1(units, sequence.begin(), oldR, oldL);
            }
            stubs.pushBack(e);
        }
        setSequence(e, sequence);
    }
    // Without a new left class the second part has nothing to add.
    if (left.getClassN() == oldL) stubs.resize(0);
    for (int e : stubs) {
        dict->getPron(e, units);
        getHmmArray(e, sequence);
        multiplexer->updateStubPart2(units, sequence.begin(), oldR, oldL);
        setSequence(e, sequence);
    }
    multiplexer->finishMultiplexerUpdate();
} catch (...) {
    // Memory ran out. Words that lack some of the new neighbours would be read past their ends.
    clear();
    throw;
}

void HmmDict::map(int entry, Array<unsigned short>& units) {
    units.resize(0);
    dict->getPron(entry, units);
    try {
        // Errors from `putHmmArray`, such as too many units, are handled below just like those
        // from the mapping.
        putHmmArray(entry, multiplexer->map(units));
    } catch (const OutOfMemoryError&) {
        // Lack of memory says nothing about the word, so it goes to the caller and the word keeps
        // its cost.
        throw;
    } catch (const Exception& e) {
        // A word that already has the worst cost is left without a sequence and without a message,
        // so one whose cost could be set is not reported again at each try.
        if (dict->getCost(entry) >= WORSTSCORE) return;
        // Without a cache no word at all can be mapped.
        if (multiplexer->getCacheSize() < 1) throw;
        // One word must not keep the others from being recognised.
        *Log::getInfo() << "HmmDict: no HMMs for \""
                        << dict->getVocab()->getWord(dict->getVocabIndex(entry))
                        << "\": " << e.message() << "\n";
        try {
            dict->setCost(entry, WORSTSCORE);
        } catch (const Exception&) {
            // Some dictionaries can't store costs.
        }
    }
}

bool HmmDict::put(int entry) {
    if (hasSequence(entry)) return true;
    if (entry < 0 || entry >= dict->getSize()) return false;
    // This must come before the mapping, so that the outer units of the new words are known as
    // neighbours by then.
    if (entry >= neighbourN_) updateExistingHmmSequences();
    Array<unsigned short> units;
    map(entry, units);
    // `map` can return without having stored anything, so success is read from the result.
    return hasSequence(entry);
}

void HmmDict::putAll() {
    const int n = dict->getSize();
    if (n <= counts_.size() && missingN_ == 0) return;
    updateExistingHmmSequences();
    Array<unsigned short> units;
    // Worked out only after the update, which can itself turn entries into missing ones. With 10
    // words, 8 of them counted and 1 of these missing, 3 are expected.
    multiplexer->expectWords(n - counts_.size() + missingN_);
    for (int e = 0; e < n; ++e) {
        if (!hasSequence(e)) map(e, units);
    }
    multiplexer->expectWords(0);
    // Also counts the last entries as seen if they have no sequence.
    includeAll();
}

void HmmDict::requireSequence(int entry) const {
    if (!hasSequence(entry)) {
        QEL_THROW(Exception, "HmmDict::getHmmArray - word is not in HmmDict");
    }
}

// Gives the number of a multiplexer item, not of an HMM.
int HmmDict::getHmmArrayFirst(int entry) const {
    requireSequence(entry);
    return valueAt(entry, 0);
}

// Replaces the content of `out` with the values as stored, so the outer ones are still item
// numbers.
void HmmDict::getHmmArray(int entry, Array<int>& out) const {
    requireSequence(entry);
    out.resize(static_cast<int>(counts_[entry]));
    int i = 0;
    for (int& value : out) value = valueAt(entry, i++);
}

// Appends HMM numbers to `out` and keeps what it holds. A stored item, HMM, item becomes three
// HMMs: the first chosen by the left neighbour, the last by the right one.
void HmmDict::getHmmArray(unsigned short left, int entry, unsigned short right,
                          Array<int>& out) const {
    if (!hasSequence(entry)) QEL_THROW(NoSuchElementException, "Word not registered");
    const int l = multiplexer->leftProjector->entryOf(left);
    const int r = multiplexer->rightProjector->entryOf(right);
    const int n = static_cast<int>(counts_[entry]);
    // For a word of one unit this is not yet an HMM but another item, from which the right
    // neighbour then chooses.
    const int first = multiplexer->at(valueAt(entry, 0)).valueAt(l);
    if (n == 1) {
        out.pushBack(multiplexer->at(first).valueAt(r));
        return;
    }
    out.ensureCapacity(static_cast<std::size_t>(out.size() + n));
    out.pushBack(first);
    for (int i = 1; i < n - 1; ++i) out.pushBack(valueAt(entry, i));
    out.pushBack(multiplexer->at(valueAt(entry, n - 1)).valueAt(r));
}

// --- Stored form

// version, cache size, HMMs, units, multiplexer, dictionary, then for each entry its number and its
// sequence
void HmmDict::saveShallow(ObjectOutputStream* out) const {
    if (out->holds(this)) QEL_THROW(IllegalStateException, "HmmDict: already in the stream");
    IndexMapper<unsigned short> units;
    IndexMapper<int> hmms;
    multiplexer->mapIndices(units, hmms);
    for (int e = 0; e < counts_.size(); ++e) {
        // Only the inner values are HMM numbers. The cast matters: an unsigned count of 0 less 1
        // would wrap round to a huge limit.
        for (int i = 1; i < static_cast<int>(counts_[e]) - 1; ++i) hmms.put(valueAt(e, i));
    }
    Array<int> all;
    for (int e = 0; e < dict->getSize(); ++e) all.pushBack(e);

    out->writeReferenceHeader(this);
    out->write(kVersion);
    out->write(multiplexer->getCacheSize());
    // The mapper has to be complete here, with the HMMs of the multiplexer and of the sequences,
    // since its inverse decides which HMMs are saved.
    hmmMap->saveSubset(out, hmms.getInverse());
    dict->getInstMap()->saveSubset(out, units.getInverse());
    multiplexer->write(out, units, hmms);
    dict->saveSubset(out, all);
    out->write(counts_.size());
    out->write(sequences_.size());
    for (int e = 0; e < counts_.size(); ++e) {
        const int n = static_cast<int>(counts_[e]);
        out->write(e);
        out->write(n);
        for (int i = 0; i < n; ++i) {
            // The outer values number items of the multiplexer written above and go out unchanged.
            // The inner ones are renumbered to match the saved subset of HMMs.
            if (i == 0 || i == n - 1) {
                out->write(valueAt(e, i));
            } else {
                hmms.writeInt(out, valueAt(e, i));
            }
        }
    }
}

/// Tells which stored sequences the search can follow.
struct HmmDict::Checker {
    // Builds three sets, each from the one before: usable HMMs, items that lead only to these, and
    // items that lead only to such items. The dictionary's HMMs and multiplexer must therefore be
    // loaded already.
    explicit Checker(const HmmDict& dict)
        : multiplexer_(*dict.multiplexer),
          leftN_(multiplexer_.leftProjector->getClassN() + 1),
          rightN_(multiplexer_.rightProjector->getClassN() + 1),
          hmms_(dict.hmmMap->set().getHighWater()),
          ends_(multiplexer_.getSize()),
          singles_(multiplexer_.getSize()) {
        for (int h = 0; h < hmms_.size(); ++h) {
            if (!dict.hmmMap->set().isLive(h)) continue;
            // The search doesn't expect states without a model.
            const Hmm& hmm = dict.hmmMap->at(h);
            const int* end = hmm.getModels() + hmm.getStateN();
            if (std::find(hmm.getModels(), end, INDEXNULL) == end) hmms_.set(h);
        }
        for (int i = 0; i < ends_.size(); ++i) {
            if (kindOf(i) != Kind::KIND_SINGLE && hasAll(i, hmms_)) ends_.set(i);
        }
        for (int i = 0; i < ends_.size(); ++i) {
            if (kindOf(i) != Kind::KIND_SINGLE || !hasAll(i, ends_)) continue;
            bool sound = true;
            // The inner item is chosen by the left neighbour and then asked for the right one, so
            // it needs the width of the right side.
            for (int item : multiplexer_.at(i).getValues()) sound = sound && isEnd(item, rightN_);
            if (sound) singles_.set(i);
        }
    }

    bool isSound(const Array<int>& sequence) const {
        const int n = sequence.size();
        if (n == 0) return true;
        if (n == 1) return has(singles_, sequence[0]) && entryN(sequence[0]) >= leftN_;
        // With two values the range between them is empty, and only the ends are checked.
        return isEnd(sequence[0], leftN_) && isEnd(sequence[n - 1], rightN_) &&
               std::all_of(sequence.begin() + 1, sequence.end() - 1,
                           [&](int hmm) { return has(hmms_, hmm); });
    }

private:
    // The numbers come from the stream, so they can be negative or too large for the set.
    static bool has(const BitSet& set, int i) { return i >= 0 && i < set.size() && set.test(i); }
    Kind kindOf(int item) const { return multiplexer_.at(item).getKind(); }
    int entryN(int item) const { return multiplexer_.at(item).getEntryN(); }
    bool isEnd(int item, int n) const { return has(ends_, item) && entryN(item) >= n; }
    bool hasAll(int item, const BitSet& set) const {
        const Array<int>& values = multiplexer_.at(item).getValues();
        return std::all_of(values.begin(), values.end(), [&](int v) { return has(set, v); });
    }

    // Has to stay the first member, as the initialisers of the others read from it.
    const HmmMultiplexer& multiplexer_;
    int leftN_;
    int rightN_;
    BitSet hmms_;
    BitSet ends_;     // Items that hold HMMs.
    BitSet singles_;  // Items that hold items.
};

// Reads the parts in the order in which `saveShallow` writes them, and turns stored numbers into
// those of this dictionary's own maps.
void HmmDict::loadShallow(ObjectInputStream* in) {
    in->skipReferenceHeader(classInfo());
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    // The stored cache size is passed over; the multiplexer keeps its own.
    in->readInt();
    IndexMapper<int> hmms;
    {
        Array<int> list;
        hmmMap->loadSubset(in, list);
        hmms.assign(list);
    }
    Array<unsigned short> unitList;
    dict->getInstMap()->loadSubset(in, unitList);
    IndexMapper<unsigned short> units;
    units.assign(unitList);
    multiplexer->read(in, units, hmms);
    Array<int> entryList;
    dict->loadSubset(in, entryList);
    const int entryN = in->readCount();
    // This size only serves to reserve room, so a damaged value is cut to at most 262144. Longer
    // content still fits, as the array grows when values are added.
    const int sequenceSize = std::clamp(in->readInt(), 0, 1 << 18);
    // Only empty arrays may be replaced, or sequences that are already there would be lost.
    if (counts_.size() == 0) {
        // Wide enough for the last values from the start. Else each array would be copied, and be
        // there twice for a while.
        const int highest = std::max(hmmMap->set().getHighWater(), multiplexer->getSize());
        starts_ = NarrowArray(0, static_cast<std::uint32_t>(sequenceSize));
        sequences_ = NarrowArray(0, static_cast<std::uint32_t>(highest));
    }
    sequences_.ensureCapacity(sequenceSize);
    const Checker checker(*this);
    Array<int> sequence;
    for (int i = 0; i < entryN; ++i) {
        const int number = in->readInt();
        if (number < 0) {
            QEL_THROW(IndexOutOfBoundsException, "IndexMapper<T_>::operator()()");
        }
        if (number >= entryList.size()) {
            QEL_THROW(IndexOutOfBoundsException, "IndexMapper<T_>::readInt");
        }
        const int entry = entryList[number];
        const int n = in->readInt();
        if (n < 0 || n > 0xFFFF) QEL_THROW(IOException, "HmmDict: damaged entry");
        sequence.resize(n);
        // A single value is read here alone. With two, the loop below does nothing and the last
        // line reads the second.
        if (n > 0) sequence[0] = in->readInt();
        for (int v = 1; v < n - 1; ++v) sequence[v] = hmms.readInt(in);
        if (n > 1) sequence[n - 1] = in->readInt();
        // Entries that are then dropped are read and checked as well, which keeps the stream at
        // the right place for the next one.
        if (!checker.isSound(sequence)) QEL_THROW(IOException, "HmmDict: damaged sequence");
        // Entries that this vocabulary doesn't take have no number.
        if (entry != INDEXNULL) putHmmArray(entry, sequence);
    }
    // Frees spare room, since few words are added to a stored dictionary.
    starts_.minimizeCapacity();
    counts_.minimizeCapacity();
    sequences_.minimizeCapacity();
}

bool HmmDict::operator==(const HmmDict& other) const {
    if (hmmMap != other.hmmMap || dict != other.dict || counts_.size() != other.counts_.size()) {
        return false;
    }
    for (int e = 0; e < counts_.size(); ++e) {
        const int n = static_cast<int>(counts_[e]);
        if (counts_[e] != other.counts_[e]) return false;
        for (int i = 0; i < n; ++i) {
            const int a = valueAt(e, i);
            const int b = other.valueAt(e, i);
            // Item numbers mean something only within their own multiplexer, while inner values
            // can be compared directly because both sides use the same HMM map.
            const bool same = i == 0 || i == n - 1
                                  ? equalMultiplexers(*multiplexer, a, *other.multiplexer, b)
                                  : a == b;
            if (!same) return false;
        }
    }
    return multiplexer->getSize() == other.multiplexer->getSize();
}

}  // namespace QEL
