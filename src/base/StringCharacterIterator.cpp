/*
 * Walks over a range of characters in modified UTF-8 by keeping a character index and a byte
 * offset in step. `next` and `previous` move the offset by one character's bytes, while `setIndex`
 * finds it from the start of the text. The index may stand one place outside the range, where
 * `current` gives DONE.
 */
#include "base/StringCharacterIterator.h"

#include <string>

#include "base/Exception.h"
#include "base/UtfPackage.h"

namespace QEL {

// `bytes_` points into the member copy, which keeps the text alive. An empty text gives `end_` =
// -1, which `first` and `last` recognize as an empty range.
StringCharacterIterator::StringCharacterIterator(const String& text)
    : text_(text), bytes_(this->text_.utf8()), begin_(0), end_(text.length() - 1) {}

StringCharacterIterator::StringCharacterIterator(const String& text, int first, int last,
                                                 int position)
    : text_(text), bytes_(this->text_.utf8()), begin_(first), end_(last) {
    if (last < first) QEL_THROW(IllegalArgumentException, "Empty range.");
    // Throws unless both ends lie in the text.
    setIndex(first);
    setIndex(last);
    // Comes last, since each `setIndex` also moves the iterator.
    setIndex(position);
}

unsigned short StringCharacterIterator::first() { return end_ < begin_ ? DONE : setIndex(begin_); }

unsigned short StringCharacterIterator::last() { return end_ < begin_ ? DONE : setIndex(end_); }

unsigned short StringCharacterIterator::current() const {
    if (position_ < begin_ || position_ > end_) return DONE;
    return UtfPackage::utf2unicode(bytes_ + offset_);
}

unsigned short StringCharacterIterator::next() {
    if (position_ >= end_) {
        // Leaves `offset_` behind; `previous` sees the index beyond `end_` and sets both anew.
        position_ = end_ + 1;
        return DONE;
    }
    if (position_ < begin_) return setIndex(begin_);
    offset_ += UtfPackage::utfCharLength(bytes_ + offset_);
    ++position_;
    return UtfPackage::utf2unicode(bytes_ + offset_);
}

unsigned short StringCharacterIterator::previous() {
    if (position_ <= begin_) {
        position_ = begin_ - 1;
        return DONE;
    }
    if (position_ > end_) return setIndex(end_);
    offset_ -= UtfPackage::utfCharLengthLeft(bytes_ + offset_);
    --position_;
    return UtfPackage::utf2unicode(bytes_ + offset_);
}

unsigned short StringCharacterIterator::setIndex(int index) {
    if (index < begin_ || index > end_) {
        QEL_THROW(IllegalArgumentException,
                  "Character index out of bounds:" + std::to_string(index));
    }
    offset_ = UtfPackage::utfCharOffset(bytes_, index);
    position_ = index;
    return UtfPackage::utf2unicode(bytes_ + offset_);
}

}  // namespace QEL
