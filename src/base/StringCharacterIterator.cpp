#include "base/StringCharacterIterator.h"

#include <string>

#include "base/Exception.h"
#include "base/UtfPackage.h"

namespace QEL {

StringCharacterIterator::StringCharacterIterator(const String& text)
    : text(text), bytes(this->text.utf8()), begin(0), end(text.length() - 1) {}

StringCharacterIterator::StringCharacterIterator(const String& text, int first, int last,
                                                 int position)
    : text(text), bytes(this->text.utf8()), begin(first), end(last) {
    if (last < first) QEL_THROW(IllegalArgumentException, "Empty range.");
    // Both ends must lie in the text.
    setIndex(first);
    setIndex(last);
    setIndex(position);
}

unsigned short StringCharacterIterator::first() { return end < begin ? DONE : setIndex(begin); }

unsigned short StringCharacterIterator::last() { return end < begin ? DONE : setIndex(end); }

unsigned short StringCharacterIterator::current() const {
    if (position < begin || position > end) return DONE;
    return UtfPackage::utf2unicode(bytes + offset);
}

unsigned short StringCharacterIterator::next() {
    if (position >= end) {
        position = end + 1;
        return DONE;
    }
    if (position < begin) return setIndex(begin);
    offset += UtfPackage::utfCharLength(bytes + offset);
    ++position;
    return UtfPackage::utf2unicode(bytes + offset);
}

unsigned short StringCharacterIterator::previous() {
    if (position <= begin) {
        position = begin - 1;
        return DONE;
    }
    if (position > end) return setIndex(end);
    offset -= UtfPackage::utfCharLengthLeft(bytes + offset);
    --position;
    return UtfPackage::utf2unicode(bytes + offset);
}

unsigned short StringCharacterIterator::setIndex(int index) {
    if (index < begin || index > end) {
        QEL_THROW(IllegalArgumentException,
                  "Character index out of bounds:" + std::to_string(index));
    }
    offset = UtfPackage::utfCharOffset(bytes, index);
    position = index;
    return UtfPackage::utf2unicode(bytes + offset);
}

}  // namespace QEL
