#pragma once

#include "base/NarrowArray.h"
#include "base/String.h"

namespace QEL {

/// A set of texts, which have the numbers 0, 1, 2, ... in the order in which they came. All are in
/// one block of memory, so that a word takes only its letters and a few bytes more.
class TextSet {
public:
    static constexpr unsigned int none = 0xFFFFFFFF;

    unsigned int getSize() const { return static_cast<unsigned int>(starts_.size()); }
    /// The number of a text, which is added when it is new.
    unsigned int put(const String& text) { return put(text.isNull() ? nullptr : text.utf8()); }
    /// The same; null stands for the null String.
    unsigned int put(const char* text);
    unsigned int getIndex(const String& text) const;
    /// Makes a new String with the text.
    String at(unsigned int i) const;
    /// Makes room for n texts.
    void ensureCapacity(unsigned int n);
    void minimizeCapacity();

private:
    const char* textAt(unsigned int i) const;
    /// The place in `places_` where the number of this text is, or would have to be.
    int placeOf(const char* text) const;
    void setPlaceN(int n);

    Array<char> texts_;   // Each ends with a 0.
    NarrowArray starts_;  // Where each text begins, by its number.
    // A hash table. Each place has the number of a text plus 1, or 0. Its size is 0 or a power of
    // two.
    NarrowArray places_;
    unsigned int nullText_ = none;  // Is not in the table: the null String is not "".
};

}  // namespace QEL
