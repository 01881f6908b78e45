/*
 * Keeps pronunciations as numbered entries in parallel tables and moves them to and from streams.
 * The base class does lookup by spelling, iteration and the exchange of subsets, and leaves
 * storage to the derived class. There, append() puts each new entry at the head of its word's
 * chain, which findVariant() and nextVariant() follow. Full serialization writes the tables as
 * they are and checks them on reading, while subsets and the shallow form store spellings and
 * mapped units and pass through append() again. entryN has to equal the number of entries, since
 * iterators take their bounds from it.
 */
#include "inducer/Dict.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

namespace {

constexpr signed char kDictVersion = 3;
constexpr signed char kDictBaseVersion = 2;
constexpr signed char kShallowVersion = 1;

void logEmptyPron() { *Log::getInfo() << "detected empty pron\n"; }

}  // namespace

Dict::Dict(Vocab* vocab, AbstractInstMap* instMap) : instMap(instMap), vocab(vocab) {
    if (!vocab) QEL_THROW(NullPointerException, "Dict::Dict Vocabulary is null.");
}

// version, vocabulary, inventory, number of entries
void Dict::write(ObjectOutputStream* out) const {
    out->write(kDictVersion);
    out->writeReference(vocab);
    out->writeReference(instMap);
    out->write(entryN);
}

Dict::Dict(ObjectInputStream* in) {
    const signed char version = in->readByte();
    if (version != kDictVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    readNonNull(in, vocab);
    read(in, instMap);
    entryN = in->readCount();
}

int Dict::findEntry(const String& word) const {
    const unsigned int index = vocab->getIndex(word);
    // The vocabulary's null index becomes the dictionary's own, from which getAt() makes an
    // iterator that is at its end.
    return index == VOCABINDEXNULL ? INDEXNULL : getDictIndex(index);
}

Ref<DictIterator> Dict::begin() const { return new DictIterator(this, 0); }

Ref<DictIterator> Dict::getAt(int d) const { return new DictIterator(this, d); }

Ref<DictIterator> Dict::find(unsigned int word) const { return getAt(getDictIndex(word)); }

Ref<DictIterator> Dict::find(const String& word) const { return getAt(findEntry(word)); }

Ref<DictIterator> Dict::find(unsigned int word, const Array<unsigned short>& units) {
    return getAt(getDictIndex(word, units));
}

bool Dict::hasSameVocabIndexMapping(const Dict* a, const Dict* b) {
    // The sizes must agree before the loop, so that each d is an entry of both dictionaries.
    if (a->vocab != b->vocab || a->getSize() != b->getSize()) return false;
    for (int d = 0; d < a->getSize(); ++d) {
        if (a->getVocabIndex(d) != b->getVocabIndex(d)) return false;
    }
    return true;
}

void Dict::saveAsText(IWriter*) const { QEL_THROW(Exception, "disabled in this build"); }

AbstractInstMap* Dict::requireInstMap() const {
    if (!instMap) QEL_THROW(IllegalStateException, "Dict: no inventory");
    return instMap.get();
}

unsigned int Dict::wordOf(const String& spelling) const {
    return vocab->extendable ? vocab->put(spelling) : vocab->getIndex(spelling);
}

unsigned int Dict::readWord(ObjectInputStream* in) const {
    // Only an extendable VocabBase reads the spelling from the stream itself. With another
    // vocabulary the pointer is null, and the spelling goes through wordOf().
    auto* words = vocab->extendable ? dynamicCast<VocabBase>(vocab) : nullptr;
    return words ? words->readWord(in) : wordOf(in->readString());
}

// spelling, units, cost
void Dict::writeRecord(ObjectOutputStream* out, int d,
                       const IndexMapper<unsigned short>& mapper) const {
    Array<unsigned short> units;
    getPron(d, units);
    out->write(vocab->getWord(getVocabIndex(d)));
    out->write(units.size());
    for (unsigned short unit : units) mapper.writeShort(out, unit);
    out->write(getCost(d));
}

void Dict::readUnits(ObjectInputStream* in, const IndexMapper<unsigned short>& mapper,
                     Array<unsigned short>& units) {
    const int n = in->readCount();
    // The count comes from the stream, so at most 64 units get room in advance and the rest is
    // added as it is read. With n = 100, the first loop fills 64 and the second appends 36.
    units.resize(std::min(n, 64));
    for (unsigned short& unit : units) unit = mapper.readShort(in);
    while (units.size() < n) units.pushBack(mapper.readShort(in));
}

// units, -1, count, total number of units, records
void Dict::saveSubset(ObjectOutputStream* out, const Array<int>& entries) const {
    IndexMapper<unsigned short> mapper;
    Array<unsigned short> units;
    long long total = 0;
    // A first pass over the entries collects their units, because the inventory subset precedes
    // the records in the stream and the mapper must know each unit before writeRecord() uses it.
    for (int d : entries) {
        getPron(d, units);
        mapper.put(units);
        total += units.size();
    }
    requireInstMap()->saveSubset(out, mapper.getInverse());
    // Marks the form that also tells the number of units. loadSubset() takes a negative number
    // here as the sign to read two more counts, and any other number as the count of entries
    // itself.
    out->write(-1);
    out->write(entries.size());
    // The sum is kept in 64 bits and cut to INT_MAX, which does no harm as the reader only
    // reserves memory by it.
    out->write(static_cast<int>(std::min<long long>(total, INT_MAX)));
    for (int d : entries) writeRecord(out, d, mapper);
}

void Dict::loadSubset(ObjectInputStream* in, Array<int>& mapping) {
    Array<unsigned short> list;
    requireInstMap()->loadSubset(in, list);
    IndexMapper<unsigned short> mapper;
    mapper.assign(list);
    int n = in->readInt();
    long long unitTotal = 6LL * n;  // Older forms don't tell the number of units.
    if (n < 0) {
        n = in->readCount();
        unitTotal = in->readCount();
    }
    // Only a guess, since damaged files may claim anything. A dictionary that has entries already
    // mostly has these, too.
    if (entryN == 0) {
        increaseCapacity(std::min(n, 1 << 16),
                         static_cast<unsigned>(std::min<long long>(unitTotal, 1 << 18)));
    }
    // Reserves room for at most 65536 results, whatever the count claims. More records still fit,
    // since pushBack() extends the array.
    mapping.ensureCapacity(static_cast<std::size_t>(std::clamp(n, 0, 1 << 16)));
    Array<unsigned short> units;
    for (; n > 0; --n) {
        const unsigned int word = readWord(in);
        readUnits(in, mapper, units);
        const ModelScore cost(in->readFloat());
        if (QEL::find(units, InstIndexNULL) >= 0) logEmptyPron();
        // Adds one element per record, even INDEXNULL for a word that append() refuses, so that
        // positions in mapping match the order in which saveSubset() got its entries. Empty units
        // need WORSTSCORE here, since append() throws when they come with a lower cost.
        mapping.pushBack(append(word, units, units.empty() ? WORSTSCORE : cost));
    }
    minimizeCapacity();
}

bool DictIterator::setIndex(int index) {
    // An index outside the entries puts the iterator at its end. This is how next() stops after
    // the last entry, and how nextVariant() stops when a chain has no older entry.
    index_ = index < 0 || index >= dict_->entryN ? INDEXNULL : index;
    return !isAtEnd();
}

String DictIterator::getWord() const {
    if (isAtEnd()) QEL_THROW(IllegalStateException, "DictIterator::getWord");
    return dict_->vocab->getWord(dict_->getVocabIndex(index_));
}

String DictIterator::getPron() const {
    if (isAtEnd()) return "(null)";
    QEL_THROW(NotImplementedException, "This feature not supported in this version");
}

String DictIterator::toString() const {
    return isAtEnd() ? String("(null)") : String("<DictWord name=\"") + getWord() + "\">\n";
}

DictBase::DictBase(Vocab* vocab, AbstractInstMap* instMap) : Dict(vocab, instMap) {
    if (!instMap) QEL_THROW(NullPointerException, "Dict::Dict Instance map is null.");
}

int DictBase::checked(int d) const {
    // As an unsigned number, a negative d is larger than any size, so one comparison covers both
    // ends of the range.
    if (static_cast<unsigned>(d) >= static_cast<unsigned>(words_.size())) {
        throwException(NoSuchElementException(nullptr));
    }
    return d;
}

ModelScore DictBase::getCost(int d) const {
    return ModelScore::fromRaw(static_cast<int>(costs_[checked(d)]));
}

void DictBase::setCost(int d, ModelScore cost) {
    // getCost() also checks d, so a bad number throws here, before hasSoundUnits() reads the
    // tables without a check of its own.
    if (cost == getCost(d)) return;
    // Without sounds, a word can't be used: it would be recognised from wrong ones.
    const ModelScore possible = hasSoundUnits(d) ? cost : max(cost, WORSTSCORE);
    costs_.set(d, static_cast<std::uint32_t>(possible.raw()));
}

// Expects a valid d. An entry is sound when it has at least one unit and none of them is
// InstIndexNULL.
bool DictBase::hasSoundUnits(int d) const {
    const int start = static_cast<int>(unitStarts_[d]);
    const int n = static_cast<int>(unitNs_[d]);
    for (int i = start; i < start + n; ++i) {
        if (unitAt(i) == InstIndexNULL) return false;
    }
    return n > 0;
}

int DictBase::getDictIndex(unsigned int word) const {
    // The table only reaches as far as the highest word that got an entry or a stored length, so a
    // word beyond its end has none.
    return word < static_cast<unsigned>(firsts_.size()) ? entryOf(firsts_[static_cast<int>(word)])
                                                        : INDEXNULL;
}

int DictBase::findVariant(unsigned int word, const Array<unsigned short>& units) const {
    for (int d = getDictIndex(word); d != INDEXNULL; d = entryOf(nextVariants_[d])) {
        // Comparing the lengths first keeps the comparison below within the units of entry d.
        if (static_cast<int>(unitNs_[d]) != units.size()) continue;
        int i = static_cast<int>(unitStarts_[d]);
        // The lambda holds i by reference, so the position advances along with the units even if
        // the algorithm copies the lambda.
        if (std::all_of(units.begin(), units.end(),
                        [&](unsigned short unit) { return unit == unitAt(i++); })) {
            return d;
        }
    }
    return INDEXNULL;
}

int DictBase::getDictIndex(unsigned int word, const Array<unsigned short>& units) {
    return findVariant(word, units);
}

void DictBase::getPron(int d, Array<unsigned short>& out) const {
    int i = static_cast<int>(unitStarts_[checked(d)]);
    out.resize(static_cast<int>(unitNs_[d]));
    for (unsigned short& unit : out) unit = unitAt(i++);
}

Array<unsigned short> DictBase::getPron(int d) const {
    Array<unsigned short> units;
    getPron(d, units);
    return units;
}

unsigned short DictBase::unitOf(int d, bool isLast) const {
    // Unlike getPron(), this gives InstIndexNULL instead of throwing when there is no such entry.
    if (static_cast<unsigned>(d) >= static_cast<unsigned>(words_.size())) return InstIndexNULL;
    const int n = static_cast<int>(unitNs_[d]);
    return n ? unitAt(static_cast<int>(unitStarts_[d]) + (isLast ? n - 1 : 0)) : InstIndexNULL;
}

unsigned short DictBase::getFirstInst(int d) const { return unitOf(d, false); }

unsigned short DictBase::getLastInst(int d) const { return unitOf(d, true); }

int DictBase::append(unsigned int word, const Array<unsigned short>& units, ModelScore cost) {
    if (word == VOCABINDEXNULL || !vocab->defined(word)) return INDEXNULL;
    // An empty pronunciation is accepted only with a cost that makes it unusable.
    if (units.empty() && cost < WORSTSCORE) {
        QEL_THROW(Exception, "DictBase::append: empty pron is illegal");
    }
    // write() stores the length in 16 bits, so 65535 units are the most that survive it.
    if (units.size() > 0xFFFF) {
        QEL_THROW(IllegalArgumentException, "DictBase::append: pronunciation too long");
    }
    const int d = getSize();
    // Written as a subtraction because the sum of both sizes could overflow an int. Like the other
    // limits, it is tested before any table changes.
    if (d == INT_MAX || units.size() > INT_MAX - units_.size()) {
        QEL_THROW(IndexOutOfBoundsException, "DictIndex exceeds max. Dict size.");
    }
    if (word >= kMaxWordN) {
        QEL_THROW(IndexOutOfBoundsException,
                  "DictBase::append: too many words before " + std::to_string(word));
    }
    // Each word has a given sequence of units only once. A repeated call updates the cost and
    // returns the old number, so entries don't always grow by one per call.
    const int known = findVariant(word, units);
    if (known != INDEXNULL) {
        setCost(known, cost);
        return known;
    }
    const int w = static_cast<int>(word);
    // New places have to read as 0, which means that the word has no entry yet.
    if (w >= firsts_.size()) firsts_.resize(w + 1);
    // When memory runs out in between, the entry doesn't count, and the next one takes its place in
    // all tables.
    const auto put = [&](NarrowArray& table, std::uint32_t value) {
        if (table.size() == d) {
            table.pushBack(value);
        } else {
            table.resize(d + 1);
            table.set(d, value);
        }
    };
    put(unitStarts_, static_cast<std::uint32_t>(units_.size()));
    put(unitNs_, static_cast<std::uint32_t>(units.size()));
    // Copies the stored form, which is one higher already. If word 7 has entry 2 as its newest and
    // gets entry 5, nextVariants_[5] becomes 3 and firsts_[7] becomes 6.
    put(nextVariants_, firsts_[w]);
    const bool isSound = !units.empty() && QEL::find(units, InstIndexNULL) < 0;
    put(costs_, static_cast<std::uint32_t>((isSound ? cost : max(cost, WORSTSCORE)).raw()));
    for (unsigned short unit : units) units_.pushBack(storedUnit(unit));
    // From here on the entry counts, since getSize() is the size of this table.
    words_.pushBack(word);
    firsts_.set(w, storedEntry(d));
    entryN = getSize();
    return d;
}

void DictBase::setInstMap(AbstractInstMap* map) {
    if (map == instMap) return;
    if (!map) QEL_THROW(NullPointerException, "DictBase::setInstMap: no inventory");
    // Finds all units before any change, since the new inventory may be full.
    Array<unsigned short> table(instMap->getSize(), InstIndexNULL);
    Array<bool> isKnown(instMap->getSize(), false);
    // The new numbers go into a copy, because unitAt() still has to read the old ones from units_
    // during the loop.
    NarrowArray units(units_);
    for (int i = 0; i < units.size(); ++i) {
        const unsigned short unit = unitAt(i);
        // Each unit in use is mapped once, and its result is taken from the table afterwards. A
        // number outside the old inventory turns into InstIndexNULL.
        if (unit < table.size() && !isKnown[unit]) {
            isKnown[unit] = true;
            table[unit] = AbstractInstMap::mapInstIndex(instMap.get(), unit, map);
        }
        units.set(i, storedUnit(unit < table.size() ? table[unit] : InstIndexNULL));
    }
    units_ = std::move(units);
    instMap = map;
    // Entries with a unit that came out as InstIndexNULL become unusable. Their former cost is
    // overwritten, so a later change of the inventory doesn't bring it back.
    disableEmptyProns();
}

void DictBase::disableEmptyProns() {
    // Goes by the units alone, so an entry that has WORSTSCORE already is set and logged again.
    for (int d = 0; d < getSize(); ++d) {
        if (hasSoundUnits(d)) continue;
        costs_.set(d, static_cast<std::uint32_t>(WORSTSCORE.raw()));
        logEmptyPron();
    }
}

void DictBase::increaseCapacity(int entries, unsigned int units) {
    for (NarrowArray* table :
         {&firsts_, &words_, &unitStarts_, &unitNs_, &costs_, &nextVariants_}) {
        // firsts_ goes by word and not by entry, but gets the same extra room, enough if each new
        // entry brings the next new word.
        table->ensureCapacity(table->size() + entries);
    }
    units_.ensureCapacity(units_.size() + static_cast<int>(units));
}

void DictBase::minimizeCapacity() {
    for (NarrowArray* table :
         {&firsts_, &words_, &unitStarts_, &unitNs_, &costs_, &nextVariants_, &units_}) {
        table->minimizeCapacity();
    }
}

// common part, version, first entries of the words, entries, units
void DictBase::write(ObjectOutputStream* out) const {
    Dict::write(out);
    out->write(kDictBaseVersion);
    out->write(firsts_.size());
    for (int w = 0; w < firsts_.size(); ++w) out->write(entryOf(firsts_[w]));
    out->write(getSize());
    for (int d = 0; d < getSize(); ++d) {
        out->write(words_[d]);
        out->write(static_cast<unsigned short>(unitNs_[d]));
        out->write(unitStarts_[d]);
        out->write(getCost(d));
        // Undoes the shift by one: a stored 5 is written as 4, and 0 as -1, which the reader turns
        // back into INDEXNULL.
        out->write(static_cast<int>(nextVariants_[d]) - 1);
    }
    out->write(units_.size());
    for (int i = 0; i < units_.size(); ++i) out->write(int{unitAt(i)});
}

DictBase::DictBase(ObjectInputStream* in) : Dict(in) {
    const signed char version = in->readByte();
    if (version != kDictBaseVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    if (!instMap) QEL_THROW(IOException, "DictBase: missing inventory");
    Array<int> firsts;
    // Held back in an array of its own, since these numbers can be checked only when words_ has
    // been read.
    readElements(in, firsts, in->readCount());
    const int n = in->readCount();
    // Only a guess, since damaged files may claim anything.
    increaseCapacity(std::min(n, 1 << 16), static_cast<unsigned>(std::min(n, 1 << 16)) * 7);
    for (int i = 0; i < n; ++i) {
        words_.pushBack(static_cast<std::uint32_t>(in->readInt()));
        // The cast restores lengths above 32767: 40000, read as the short -25536, becomes 40000
        // again.
        unitNs_.pushBack(static_cast<unsigned short>(in->readShort()));
        unitStarts_.pushBack(static_cast<std::uint32_t>(in->readInt()));
        costs_.pushBack(static_cast<std::uint32_t>(ModelScore(in->readFloat()).raw()));
        int next = in->readInt();
        if (next == -1) next = INDEXNULL;
        // Each entry must lead to an older one, so that the chain can't run in a circle.
        if (next != INDEXNULL && (next < 0 || next >= i || words_[next] != words_[i])) {
            QEL_THROW(IOException, "DictBase: damaged chain of variants");
        }
        nextVariants_.pushBack(storedEntry(next));
    }
    const unsigned short unitN = instMap->getSize();
    // Collects the result of the checks that follow, and the exception comes after the last of
    // them. The first one compares the count from the common part with the count of this part.
    bool sound = entryN == n;
    for (int i = in->readCount(); i > 0; --i) {
        const auto unit = static_cast<unsigned short>(in->readInt());
        sound = sound && (unit < unitN || unit == InstIndexNULL);
        units_.pushBack(storedUnit(unit));
    }
    for (int w = 0; w < firsts.size(); ++w) {
        const int d = firsts[w];
        sound =
            sound && (d == INDEXNULL || (d >= 0 && d < n && words_[d] == static_cast<unsigned>(w)));
        // After any damage only 0 is stored, so a wild number never gets into the table.
        firsts_.pushBack(sound ? storedEntry(d) : 0);
    }
    for (int d = 0; d < n; ++d) {
        // Added in 64 bits, because a start near the upper limit plus a length could wrap around
        // in 32 bits and seem to lie inside the table.
        sound = sound && vocab->defined(words_[d]) &&
                std::uint64_t{unitStarts_[d]} + unitNs_[d] <= static_cast<unsigned>(units_.size());
    }
    if (!sound) QEL_THROW(IOException, "DictBase: damaged entries");
    minimizeCapacity();
    // The units may contain InstIndexNULL, which passes the checks above, so such entries get
    // their cost corrected here.
    disableEmptyProns();
}

Ref<DictBase> DictBase::readAndConstruct(ObjectInputStream* in) { return new DictBase(in); }

// in-place header, version, units, number of entries, of words and of units, records
void DictBase::saveShallow(ObjectOutputStream* out) const {
    if (out->holds(this)) {
        QEL_THROW(IllegalStateException, "DictBase is in the stream already");
    }
    out->writeReferenceHeader(this);
    out->write(kShallowVersion);
    IndexMapper<unsigned short> mapper;
    // All entries are written, so the mapper can take the whole unit table instead of going
    // through the pronunciations one by one.
    for (int i = 0; i < units_.size(); ++i) mapper.put(unitAt(i));
    instMap->saveSubset(out, mapper.getInverse());
    out->write(getSize());
    out->write(firsts_.size());
    out->write(units_.size());
    // Goes from the oldest entry to the newest. append() then rebuilds each chain in the same
    // order when the records are read.
    for (int d = 0; d < getSize(); ++d) writeRecord(out, d, mapper);
}

void DictBase::loadShallow(ObjectInputStream* in) {
    in->skipReferenceHeader(classInfo());
    const signed char version = in->readByte();
    Array<unsigned short> list;
    instMap->loadSubset(in, list);
    IndexMapper<unsigned short> mapper;
    mapper.assign(list);
    int n = in->readCount();
    int wordN = 0;
    // Only this version stores the numbers of words and units. For any other, wordN stays 0 and no
    // room is reserved.
    if (version == kShallowVersion) {
        wordN = in->readCount();
        const int unitN = in->readCount();
        if (getSize() == 0) {
            // Wide enough for the last values from the start. Else each table would be copied, and
            // be there twice for a while.
            firsts_ = nextVariants_ = NarrowArray(0, static_cast<std::uint32_t>(n) + 1);
            // The second argument is the largest value to expect: here a word number, bounded by
            // the vocabulary or by the stored table, whichever is larger.
            words_ = NarrowArray(0, std::max(vocab->getSize(), static_cast<unsigned>(wordN)));
            unitStarts_ = NarrowArray(0, static_cast<std::uint32_t>(unitN));
        }
        // firsts_ is left out since its length depends on the number of words, not of entries.
        for (NarrowArray* table : {&words_, &unitStarts_, &unitNs_, &costs_, &nextVariants_}) {
            table->ensureCapacity(getSize() + std::min(n, 1 << 16));
        }
        firsts_.ensureCapacity(std::min(wordN, 1 << 16));
        units_.ensureCapacity(std::min(unitN, 1 << 18));
    }
    Array<unsigned short> units;
    bool hasDisabled = false;
    for (; n > 0; --n) {
        const unsigned int word = readWord(in);
        readUnits(in, mapper, units);
        const ModelScore cost(in->readFloat());
        const int d = append(word, units, cost);
        // append() may have refused the word, and getCost() would throw for INDEXNULL. The flag
        // saves the pass over all entries at the end when none is disabled.
        hasDisabled |= d != INDEXNULL && getCost(d) >= WORSTSCORE;
    }
    // The table by word keeps its stored length, up to a limit: a damaged file may claim any.
    firsts_.resize(std::max(firsts_.size(), std::min(wordN, 1 << 16)));
    minimizeCapacity();
    if (hasDisabled) disableEmptyProns();
}

}  // namespace QEL
