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
    units.resize(0);
    for (int n = in->readCount(); n > 0; --n) units.pushBack(mapper.readShort(in));
}

// units, -1, count, total number of units, records
void Dict::saveSubset(ObjectOutputStream* out, const Array<int>& entries) const {
    IndexMapper<unsigned short> mapper;
    Array<unsigned short> units;
    long long total = 0;
    for (int d : entries) {
        getPron(d, units);
        mapper.put(units);
        total += units.size();
    }
    requireInstMap()->saveSubset(out, mapper.getInverse());
    out->write(-1);
    out->write(entries.size());
    out->write(static_cast<int>(std::min<long long>(total, INT_MAX)));
    for (int d : entries) writeRecord(out, d, mapper);
}

void Dict::loadSubset(ObjectInputStream* in, Array<int>& mapping) {
    Array<unsigned short> list;
    requireInstMap()->loadSubset(in, list);
    IndexMapper<unsigned short> mapper;
    mapper.assign(list);
    int n = in->readInt();
    long long unitTotal = 6LL * n;  // Older forms don't tell.
    if (n < 0) {
        n = in->readCount();
        unitTotal = in->readCount();
    }
    // Only a hint: the records have to come.
    increaseCapacity(std::min(n, 1 << 16),
                     static_cast<unsigned>(std::min<long long>(unitTotal, 1 << 18)));
    Array<unsigned short> units;
    for (; n > 0; --n) {
        const String spelling = in->readString();
        readUnits(in, mapper, units);
        const ModelScore cost(in->readFloat());
        if (QEL::find(units, InstIndexNULL) >= 0) logEmptyPron();
        mapping.pushBack(append(wordOf(spelling), units, units.empty() ? WORSTSCORE : cost));
    }
    minimizeCapacity();
}

bool DictIterator::setIndex(int index) {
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

const DictBase::DictItem& DictBase::itemAt(int d) const {
    if (static_cast<unsigned>(d) >= static_cast<unsigned>(items_.size())) {
        throwException(NoSuchElementException(nullptr));
    }
    return items_[d];
}

void DictBase::setCost(int d, ModelScore cost) {
    const DictItem& item = itemAt(d);
    // Words that have no sounds here would be recognised by wrong ones.
    items_[d].cost = hasSoundUnits(item) ? cost : max(cost, WORSTSCORE);
}

bool DictBase::hasSoundUnits(const DictItem& item) const {
    const unsigned short* units = units_.begin() + item.unitStart;
    return item.unitN > 0 &&
           std::find(units, units + item.unitN, InstIndexNULL) == units + item.unitN;
}

int DictBase::getDictIndex(unsigned int word) const {
    return word < static_cast<unsigned>(firstIndex_.size()) ? firstIndex_[word] : INDEXNULL;
}

int DictBase::findVariant(unsigned int word, const Array<unsigned short>& units) const {
    for (int d = getDictIndex(word); d != INDEXNULL; d = items_[d].nextVariant) {
        const unsigned short* known = units_.begin() + items_[d].unitStart;
        if (std::equal(units.begin(), units.end(), known, known + items_[d].unitN)) return d;
    }
    return INDEXNULL;
}

int DictBase::getDictIndex(unsigned int word, const Array<unsigned short>& units) {
    return findVariant(word, units);
}

void DictBase::getPron(int d, Array<unsigned short>& out) const {
    const DictItem& item = itemAt(d);
    out.resize(item.unitN);
    std::copy_n(units_.begin() + item.unitStart, item.unitN, out.begin());
}

Array<unsigned short> DictBase::getPron(int d) const {
    Array<unsigned short> units;
    getPron(d, units);
    return units;
}

unsigned short DictBase::getFirstInst(int d) const {
    if (static_cast<unsigned>(d) >= static_cast<unsigned>(items_.size())) return InstIndexNULL;
    return items_[d].unitN ? units_[items_[d].unitStart] : InstIndexNULL;
}

unsigned short DictBase::getLastInst(int d) const {
    if (static_cast<unsigned>(d) >= static_cast<unsigned>(items_.size())) return InstIndexNULL;
    const DictItem& item = items_[d];
    return item.unitN ? units_[item.unitStart + item.unitN - 1] : InstIndexNULL;
}

int DictBase::append(unsigned int word, const Array<unsigned short>& units, ModelScore cost) {
    if (word == VOCABINDEXNULL || !vocab->defined(word)) return INDEXNULL;
    if (units.empty() && cost < WORSTSCORE) {
        QEL_THROW(Exception, "DictBase::append: empty pron is illegal");
    }
    if (units.size() > 0xFFFF) {
        QEL_THROW(IllegalArgumentException, "DictBase::append: pronunciation too long");
    }
    if (items_.size() == INT_MAX || units.size() > INT_MAX - units_.size()) {
        QEL_THROW(IndexOutOfBoundsException, "DictIndex exceeds max. Dict size.");
    }
    if (word >= kMaxWordN) {
        QEL_THROW(IndexOutOfBoundsException,
                  "DictBase::append: too many words before " + std::to_string(word));
    }
    const int known = findVariant(word, units);
    if (known != INDEXNULL) {
        setCost(known, cost);
        return known;
    }
    if (word >= static_cast<unsigned>(firstIndex_.size())) {
        firstIndex_.resize_(static_cast<int>(word) + 1, INDEXNULL);
    }
    const int start = units_.size();
    for (unsigned short unit : units) units_.pushBack(unit);
    const int d = items_.pushBack(
        {word, static_cast<unsigned short>(units.size()), start, WORSTSCORE, firstIndex_[word]});
    setCost(d, cost);
    firstIndex_[word] = d;
    entryN = items_.size();
    return d;
}

void DictBase::setInstMap(AbstractInstMap* map) {
    if (map == instMap) return;
    // All units first: the new inventory may be full.
    Array<unsigned short> table(instMap->getSize(), InstIndexNULL);
    Array<bool> isKnown(instMap->getSize(), false);
    Array<unsigned short> units(units_);
    for (unsigned short& unit : units) {
        if (unit >= table.size()) {
            unit = InstIndexNULL;
            continue;
        }
        if (!isKnown[unit]) {
            isKnown[unit] = true;
            table[unit] = AbstractInstMap::mapInstIndex(instMap.get(), unit, map);
        }
        unit = table[unit];
    }
    units_.swap(units);
    instMap = map;
    disableEmptyProns();
}

void DictBase::disableEmptyProns() {
    for (DictItem& item : items_) {
        if (hasSoundUnits(item)) continue;
        item.cost = WORSTSCORE;
        logEmptyPron();
    }
}

void DictBase::increaseCapacity(int entries, unsigned int units) {
    firstIndex_.ensureCapacity(static_cast<std::size_t>(firstIndex_.size()) +
                               static_cast<std::size_t>(entries));
    items_.ensureCapacity(static_cast<std::size_t>(items_.size()) +
                          static_cast<std::size_t>(entries));
    units_.ensureCapacity(static_cast<std::size_t>(units_.size()) + units);
}

void DictBase::minimizeCapacity() {
    firstIndex_.minimizeCapacity();
    items_.minimizeCapacity();
    units_.minimizeCapacity();
}

// common part, version, first entries of the words, entries, units
void DictBase::write(ObjectOutputStream* out) const {
    Dict::write(out);
    out->write(kDictBaseVersion);
    QEL::write(out, firstIndex_);
    out->write(items_.size());
    for (const DictItem& item : items_) {
        out->write(item.vocabIndex);
        out->write(item.unitN);
        out->write(item.unitStart);
        out->write(item.cost);
        out->write(item.nextVariant == INDEXNULL ? -1 : item.nextVariant);
    }
    out->write(units_.size());
    for (unsigned short unit : units_) out->write(int{unit});
}

DictBase::DictBase(ObjectInputStream* in) : Dict(in) {
    const signed char version = in->readByte();
    if (version != kDictBaseVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    if (!instMap) QEL_THROW(IOException, "DictBase: missing inventory");
    readElements(in, firstIndex_, in->readCount());
    const int n = in->readCount();
    for (int i = 0; i < n; ++i) {
        DictItem item;
        readItem(in, item.vocabIndex);
        readItem(in, item.unitN);
        readItem(in, item.unitStart);
        readItem(in, item.cost);
        item.nextVariant = in->readInt();
        if (item.nextVariant == -1) item.nextVariant = INDEXNULL;
        // Chains that go back only can't run in a circle.
        if (item.nextVariant != INDEXNULL &&
            (item.nextVariant < 0 || item.nextVariant >= i ||
             items_[item.nextVariant].vocabIndex != item.vocabIndex)) {
            QEL_THROW(IOException, "DictBase: damaged chain of variants");
        }
        items_.pushBack(item);
    }
    readElements<int>(in, units_, in->readCount(),
                      [](int unit) { return static_cast<unsigned short>(unit); });
    bool sound = entryN == n;
    for (int w = 0; w < firstIndex_.size(); ++w) {
        const int d = firstIndex_[w];
        sound = sound && (d == INDEXNULL ||
                          (d >= 0 && d < n && items_[d].vocabIndex == static_cast<unsigned>(w)));
    }
    for (const DictItem& item : items_) {
        sound = sound && vocab->defined(item.vocabIndex) && item.unitStart >= 0 &&
                static_cast<long long>(item.unitStart) + item.unitN <= units_.size();
    }
    const unsigned short unitN = instMap->getSize();
    for (unsigned short unit : units_) sound = sound && (unit < unitN || unit == InstIndexNULL);
    if (!sound) QEL_THROW(IOException, "DictBase: damaged entries");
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
    mapper.put(units_);
    instMap->saveSubset(out, mapper.getInverse());
    out->write(items_.size());
    out->write(firstIndex_.size());
    out->write(units_.size());
    for (int d = 0; d < items_.size(); ++d) writeRecord(out, d, mapper);
}

void DictBase::loadShallow(ObjectInputStream* in) {
    in->skipReferenceHeader(classInfo());
    const signed char version = in->readByte();
    Array<unsigned short> list;
    instMap->loadSubset(in, list);
    IndexMapper<unsigned short> mapper;
    mapper.assign(list);
    int n = in->readCount();
    if (version == kShallowVersion) {
        const int wordN = in->readCount();
        const int unitN = in->readCount();
        firstIndex_.ensureCapacity(static_cast<std::size_t>(std::min(wordN, 1 << 16)));
        units_.ensureCapacity(static_cast<std::size_t>(std::min(unitN, 1 << 18)));
    }
    Array<unsigned short> units;
    for (; n > 0; --n) {
        const String spelling = in->readString();
        readUnits(in, mapper, units);
        const ModelScore cost(in->readFloat());
        append(wordOf(spelling), units, cost);
    }
    minimizeCapacity();
    disableEmptyProns();
}

}  // namespace QEL
