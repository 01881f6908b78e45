#include "lm/WordIndexMap.h"

#include "base/MemoryReport.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

int WordIndexMap::usedSlots(const unsigned int* bucket) const {
    int n = 0;
    while (n < slotN_ && bucket[n] != kFree) ++n;
    return n;
}

unsigned int WordIndexMap::get(unsigned int position) const {
    const unsigned int* bucket = bucketOf(position);
    const unsigned int key = position >> keyShift_;
    for (int i = 0; i < slotN_ && bucket[i] != kFree; ++i) {
        if ((bucket[i] & kKeyMask) == key) return bucket[i] >> kKeyBits;
    }
    return kNone;
}

void WordIndexMap::put(unsigned int position, unsigned int word) {
    if (word >= kWordLimit) {
        QEL_THROW(IOException, "WordIndexMap: word index " + String::valueOf(word) + " is too big");
    }
    if (position > static_cast<unsigned int>(maxPosition_)) {
        maxPosition_ = static_cast<int>(position);
        int keyShift = keyShift_;
        while (position >> keyShift > kKeyMask) ++keyShift;
        if (keyShift != keyShift_) resize(keyShift, slotN_);
    }
    ++entryN_;
    while (!putIntoBucket(position, word)) grow();
}

bool WordIndexMap::putIntoBucket(unsigned int position, unsigned int word) {
    auto* bucket = const_cast<unsigned int*>(bucketOf(position));
    const int used = usedSlots(bucket);
    if (used == slotN_) return false;
    bucket[used] = (word << kKeyBits) + (position >> keyShift_);
    return true;
}

void WordIndexMap::grow() {
    if (keyShift_ == kMaxKeyShift) {
        resize(keyShift_, slotN_ + 1);
    } else if (bucketN_ < entryN_) {
        resize(keyShift_ + 1, slotN_);
    } else if (slotN_ > 6) {
        const int fullest = resize(keyShift_ + 1, slotN_);
        if (fullest < 5) resize(keyShift_, fullest + 1);
    } else {
        resize(keyShift_, slotN_ + 1);
    }
}

int WordIndexMap::resize(int newKeyShift, int newSlotN) {
    if (newKeyShift < 0 || newKeyShift > kMaxKeyShift || newSlotN < 0 ||
        std::int64_t{newSlotN} << newKeyShift > INT_MAX) {
        QEL_THROW(IllegalArgumentException, "WordIndexMap: illegal shape");
    }
    WordIndexMap other;
    other.keyShift_ = newKeyShift;
    other.bucketN_ = 1 << newKeyShift;
    other.slotN_ = newSlotN;
    other.table_ = Array<unsigned int>(static_cast<unsigned int>(newSlotN) << newKeyShift, kFree);
    for (int b = 0; b < bucketN_; ++b) {
        const unsigned int* bucket = bucketOf(static_cast<unsigned int>(b));
        for (int i = 0, n = usedSlots(bucket); i < n; ++i) {
            const unsigned int position =
                ((bucket[i] & kKeyMask) << keyShift_) + static_cast<unsigned int>(b);
            if (position >> newKeyShift > kKeyMask ||
                !other.putIntoBucket(position, bucket[i] >> kKeyBits)) {
                QEL_THROW(IllegalArgumentException, "WordIndexMap: the shape is too small");
            }
        }
    }
    int fullest = 0;
    for (int b = 0; b < other.bucketN_; ++b) {
        fullest = std::max(fullest, other.usedSlots(other.bucketOf(static_cast<unsigned int>(b))));
    }
    other.entryN_ = entryN_;
    other.maxPosition_ = maxPosition_;
    *this = std::move(other);
    return fullest;
}

void WordIndexMap::minimize() {
    int fullest = 0;
    for (int b = 0; b < bucketN_; ++b) {
        fullest = std::max(fullest, usedSlots(bucketOf(static_cast<unsigned int>(b))));
    }
    if (fullest < slotN_) resize(keyShift_, fullest);
}

// bucket count, key shift, slots of a bucket, table, entry count, highest position
void WordIndexMap::read(ObjectInputStream* in) {
    const int bucketN = in->readInt();
    const int keyShift = in->readInt();
    const int slotN = in->readInt();
    if (keyShift < 0 || keyShift > kMaxKeyShift || bucketN != 1 << keyShift || slotN < 0) {
        QEL_THROW(IOException, "WordIndexMap: impossible table");
    }
    Array<unsigned int> table;
    QEL::read(in, table);
    if (table.size() != std::int64_t{bucketN} * slotN) {
        QEL_THROW(IOException, "WordIndexMap: unexpected table size");
    }
    const int entryN = in->readInt();
    const int maxPosition = in->readInt();
    if (entryN < 0 || maxPosition < 0) QEL_THROW(IOException, "WordIndexMap: negative number");

    bucketN_ = bucketN;
    keyShift_ = keyShift;
    slotN_ = slotN;
    table_ = std::move(table);
    entryN_ = entryN;
    maxPosition_ = maxPosition;
}

void WordIndexMap::write(ObjectOutputStream* out) const {
    out->write(bucketN_);
    out->write(keyShift_);
    out->write(slotN_);
    QEL::write(out, table_);
    out->write(entryN_);
    out->write(maxPosition_);
}

void WordIndexMap::reportMemoryLocal(const RefObject* owner, MemoryReport* report) const {
    report->increment(owner, table_.capacity() * static_cast<int>(sizeof(unsigned int)), 1);
}

void readWordXArray(ObjectInputStream* in, Array<unsigned short>& wordIds, WordIndexMap& map,
                    int width) {
    if (width == 2) {
        read(in, wordIds);
        return;
    }
    wordIds.removeAllElements();
    unsigned int position = 0;
    readElements<unsigned int>(in, wordIds, in->readCount(), [&](unsigned int word) {
        const unsigned int at = position++;
        if (word < kWordInMap) return static_cast<unsigned short>(word);
        map.put(at, word);
        return kWordInMap;
    });
}

void readWordIndexMap(ObjectInputStream* in, Array<unsigned short>&, WordIndexMap& map, int) {
    if (in->readBoolean()) map.read(in);
}

void writeWordIndexMap(ObjectOutputStream* out, const WordIndexMap& map) {
    out->write(map.getEntryN() != 0);
    if (map.getEntryN() != 0) map.write(out);
}

}  // namespace QEL
