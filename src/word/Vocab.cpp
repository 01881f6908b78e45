/*
 * Gives words numbers and finds words by number, with the words in a text table, in a second layer
 * on top of another vocabulary, or as plain decimal numbers that need no table. The shared helpers
 * check numbers against the public field `size`, so code that adds words must keep it up to date.
 * The layered kind asks its base first and numbers its own words from the base's size on. Loading
 * reads a version byte first, then makes the object and fills it.
 */
#include "word/Vocab.h"

#include <charconv>
#include <cstring>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/UtfPackage.h"

namespace QEL {

namespace {

// The line is passed in because `__LINE__` in here would name this function and not the place of
// the error.
[[noreturn]] void throwOutOfBounds(int line, const char* message) {
    throwException(IndexOutOfBoundsException(line, detail::SourcePath(__FILE__).text, message));
}

}  // namespace

// Reserving room is only a hint, so a kind that stores no words can keep this version.
void Vocab::ensureCapacity(unsigned int) {}

Ref<VocabIterator> Vocab::begin() const {
    return new VocabIterator(this, size != 0 && defined(0) ? 0 : VOCABINDEXNULL);
}

// A number that is too high throws, and so does `VOCABINDEXNULL`. One below `size` that isn't
// defined gives an iterator that stands on no word.
Ref<VocabIterator> Vocab::getAt(unsigned int index) const {
    if (index >= size) throwOutOfBounds(__LINE__, "VocabMap::getAt()");
    return new VocabIterator(this, defined(index) ? index : VOCABINDEXNULL);
}

// Throws for an unknown word, since `getIndex` then gives `VOCABINDEXNULL`, which `getAt` refuses.
// Use `getIndex` where a word may be missing.
Ref<VocabIterator> Vocab::find(const String& word) const { return getAt(getIndex(word)); }

String Vocab::toString(unsigned int index) const {
    // Must come before the range check, which would report this number as out of bounds.
    if (index == VOCABINDEXNULL) return "VOCABINDEXNULL";
    if (index >= size) return "OUT_OF_BOUNDS";
    return defined(index) ? getWord(index) : String("UNDEFINED");
}

String Vocab::getDefaultBaseform(const String& word) {
    const char* text = word.utf8();
    const std::size_t n = std::strlen(text);
    if (n < 2 || text[n - 1] != ')') return word;
    // The search starts at the second letter, so "(noise)" stays whole. The cut is at the first
    // bracket found: "a(b)(2)" gives "a".
    const char* bracket = std::strchr(text + 1, '(');
    return bracket ? String(text, static_cast<std::size_t>(bracket - text)) : word;
}

String VocabIterator::toString() const {
    return index_ == VOCABINDEXNULL ? String("(null)") : vocab_->getWord(index_);
}

// Unlike `getAt`, this doesn't throw for a number that is too high.
bool VocabIterator::setIndex(unsigned int index) {
    const bool exists = index != VOCABINDEXNULL && index < vocab_->size && vocab_->defined(index);
    index_ = exists ? index : VOCABINDEXNULL;
    return exists;
}

VocabBase::VocabBase(bool extendable) : Vocab(extendable) {}

Ref<VocabBase> VocabBase::construct(bool extendable) { return new VocabBase(extendable); }

void VocabBase::registerClassForDeserialization() { registerReader<VocabBase>(); }

Ref<Vocab> VocabBase::copy() const { return new VocabBase(*this); }

unsigned int VocabBase::getSize() const { return words_.getSize(); }

unsigned int VocabBase::put(const String& word) {
    const unsigned int index = words_.put(word);
    size = words_.getSize();
    return index;
}

unsigned int VocabBase::readWord(ObjectInputStream* in) { return in->readText(this, this); }

// The counterpart of `put` for a bare text, where null stands for the null String. It has to
// update `size` as well.
unsigned int VocabBase::keepText(const char* text) {
    const unsigned int index = words_.put(text);
    size = words_.getSize();
    return index;
}

// Needs no translation of a miss, because `TextSet::none` and `VOCABINDEXNULL` have the same
// value. They must stay the same.
unsigned int VocabBase::getIndex(const String& word) const { return words_.getIndex(word); }

String VocabBase::getWord(unsigned int index) const {
    if (index >= words_.getSize()) {
        throwOutOfBounds(__LINE__, ("Index " + std::to_string(index)).c_str());
    }
    return words_.at(index);
}

bool VocabBase::defined(unsigned int index) const { return index < words_.getSize(); }

void VocabBase::ensureCapacity(unsigned int n) { words_.ensureCapacity(n); }

// version, extendable, count, words
void VocabBase::write(ObjectOutputStream* out) const {
    out->write(static_cast<signed char>(1));
    out->write(extendable);
    out->write(words_.getSize());
    // The numbers aren't stored. They come back because the words are written, and added again on
    // loading, in the order of their numbers.
    for (unsigned int i = 0; i < words_.getSize(); ++i) out->write(words_.at(i));
}

Ref<Vocab> VocabBase::readAndConstruct(ObjectInputStream* in) {
    const signed char version = in->readByte();
    const bool extendable = in->readBoolean();
    if (version == 0) {
        // Version 0 has one more byte here. It is skipped so that the count is read from the right
        // place.
        in->readByte();
        *Log::getInfo() << "NOTE: Vocab file format outdated! Continuing to read Vocab, but named "
                           "variants 'word(variant)' no longer supported.\n";
    }
    const Ref<VocabBase> vocab(new VocabBase(extendable));
    vocab->read(in, version);
    return vocab;
}

void VocabBase::read(ObjectInputStream* in, signed char version) {
    const int n = in->readCount();
    // Reserves less than the file claims, since its count may be damaged.
    ensureCapacity(words_.getSize() + static_cast<unsigned>(std::min(n, 1 << 16)));
    for (int i = 0; i < n; ++i) {
        if (version == 1) {
            readWord(in);
            continue;
        }
        const String word = in->readString();
        // In the older form, 'T' marks an entry that has nothing after it. Such a word is added
        // only if the vocabulary is extendable; otherwise it must be known already.
        if (in->readByte() == 'T') {
            if (extendable) {
                put(word);
            } else if (getIndex(word) == VOCABINDEXNULL) {
                QEL_THROW(NoSuchElementException, String("VocabIterator::load ") + word);
            }
            continue;
        }
        // The rest of a longer entry isn't used, but must be read in full, since the next entry
        // begins right after it.
        in->readByte();
        if (in->readBoolean()) in->readString();
        words_.put(word);
    }
    // The longer entries went straight into `words_`, without updating `size`.
    size = words_.getSize();
    words_.minimizeCapacity();
}

// The base must not be null, as its size is read here. With a base of size 100, the first local
// word has number 0 in `local_` and 100 outside.
VocabDelta::VocabDelta(bool extendable, Vocab* base)
    : Vocab(extendable), base_(base), baseSize_(base->size), local_(new VocabBase(extendable)) {
    size = baseSize_;
}

void VocabDelta::registerClassForDeserialization() { registerReader<VocabDelta>(); }

Ref<Vocab> VocabDelta::copy() const {
    const Ref<VocabDelta> delta(new VocabDelta(extendable, base_.get()));
    // Taken from this object, since the constructor uses the base's present size, which may be
    // larger than the one the local words were numbered from.
    delta->baseSize_ = baseSize_;
    delta->local_ = dynamicCast<VocabBase>(local_->copy());
    delta->size = size;
    return delta;
}

unsigned int VocabDelta::getSize() const { return base_->getSize() + local_->getSize(); }

unsigned int VocabDelta::put(const String& word) {
    // The base goes first, so a word it has keeps its number and isn't stored a second time.
    const unsigned int known = base_->getIndex(word);
    if (known != VOCABINDEXNULL) return known;
    const unsigned int index = local_->put(word) + baseSize_;
    size = local_->size + baseSize_;
    return index;
}

unsigned int VocabDelta::getIndex(const String& word) const {
    const unsigned int known = base_->getIndex(word);
    if (known != VOCABINDEXNULL) return known;
    const unsigned int index = local_->getIndex(word);
    // A miss must not be shifted: 0xFFFFFFFF + 100 would wrap to 99, the number of a word in the
    // base.
    return index == VOCABINDEXNULL ? index : index + baseSize_;
}

String VocabDelta::getWord(unsigned int index) const {
    if (index == VOCABINDEXNULL) throwOutOfBounds(__LINE__, nullptr);
    // Other numbers that are too high are refused by `local_`, whose message has the local number:
    // with a base size of 100, 105 is reported as 5.
    return index < baseSize_ ? base_->getWord(index) : local_->getWord(index - baseSize_);
}

bool VocabDelta::defined(unsigned int index) const {
    if (index == VOCABINDEXNULL) return false;
    return index < baseSize_ ? base_->defined(index) : local_->defined(index - baseSize_);
}

void VocabDelta::ensureCapacity(unsigned int n) {
    // n includes the words of the base: for 150 with a base size of 100, room for 50 is made.
    // Without the check, a smaller n would wrap to a huge number.
    if (n > baseSize_) local_->ensureCapacity(n - baseSize_);
}

// version, base, extendable, base size, local words
void VocabDelta::write(ObjectOutputStream* out) const {
    out->write(static_cast<signed char>(1));
    out->writeReference(base_);
    out->write(extendable);
    out->write(baseSize_);
    out->writeReference(local_);
}

Ref<Vocab> VocabDelta::readAndConstruct(ObjectInputStream* in) {
    const signed char version = in->readByte();
    Ref<Vocab> base;
    readNonNull(in, base);
    const bool extendable = in->readBoolean();
    const Ref<VocabDelta> delta(new VocabDelta(extendable, base.get()));
    delta->read(in, version);
    return delta;
}

void VocabDelta::read(ObjectInputStream* in, signed char) {
    // Replaces the size the constructor took from the base, since the local words were numbered
    // from the stored one. A base that is larger by now is accepted.
    baseSize_ = static_cast<unsigned>(in->readCount());
    // Throws, since others make tables that are as long as the highest number.
    if (baseSize_ > base_->size) QEL_THROW(IOException, "VocabDelta: its base has fewer words");
    readNonNull(in, local_);
    size = local_->size + baseSize_;
}

namespace {

/// Reads a number like `strtol`, but takes only blanks, a sign and digits up to the end of the
/// text.
bool parseIndex(const String& word, int& value) {
    // `strchr` also finds the 0 that ends its list, so the loop needs the test of `*p` to stop at
    // the end of the text.
    const char* p = word.utf8();
    while (std::strchr(" \t\n\v\f\r", *p) && *p) ++p;
    // `from_chars` takes a minus but no plus, so the plus is skipped here. In "+-7" it is left in
    // place, which makes the parsing fail.
    if (*p == '+' && p[1] != '-') ++p;
    value = 0;
    if (!*word.utf8()) return true;
    const char* end = p + std::strlen(p);
    const auto result = std::from_chars(p, end, value);
    // "12a" fails because the digits end too early, and a number too large for an int fails with
    // an error code. The highest int is refused too, so that the value plus 1 still fits in an
    // int.
    return result.ec == std::errc() && result.ptr == end && value < 0x7FFFFFFF;
}

}  // namespace

VocabZeroSize::VocabZeroSize(bool extendable) : Vocab(extendable) {}

void VocabZeroSize::registerClassForDeserialization() { registerReader<VocabZeroSize>(); }

Ref<Vocab> VocabZeroSize::copy() const { return new VocabZeroSize(*this); }

unsigned int VocabZeroSize::getSize() const { return size; }

unsigned int VocabZeroSize::put(const String& word) {
    int value;
    if (!parseIndex(word, value)) {
        QEL_THROW(Exception,
                  String("VocabZeroSize can only store words that are numbers, not ") + word);
    }
    // Raises the limit and stores nothing else. With size 3, the word "7" makes it 8, and 3 to 6
    // are then defined as well.
    if (value >= static_cast<int>(size)) size = static_cast<unsigned>(value) + 1;
    return static_cast<unsigned>(value);
}

unsigned int VocabZeroSize::getIndex(const String& word) const {
    int value;
    if (!parseIndex(word, value)) return VOCABINDEXNULL;
    // A negative value becomes a very high unsigned number, so this one comparison also turns it
    // away.
    return static_cast<unsigned>(value) < size ? static_cast<unsigned>(value) : VOCABINDEXNULL;
}

String VocabZeroSize::getWord(unsigned int index) const {
    if (index >= size) throwOutOfBounds(__LINE__, nullptr);
    // The word is made anew from its number, so "007" comes back as "7".
    return String::valueOf(index);
}

bool VocabZeroSize::defined(unsigned int index) const { return index < size; }

// version, extendable, size
void VocabZeroSize::write(ObjectOutputStream* out) const {
    out->write(static_cast<signed char>(0));
    out->write(extendable);
    out->write(size);
}

Ref<Vocab> VocabZeroSize::readAndConstruct(ObjectInputStream* in) {
    const auto version = static_cast<unsigned char>(in->readByte());
    if (version != 0) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<VocabZeroSize> vocab(new VocabZeroSize(in->readBoolean()));
    vocab->size = static_cast<unsigned>(in->readCount());
    return vocab;
}

}  // namespace QEL
