#pragma once

#include "base/NarrowArray.h"
#include "base/String.h"

namespace QEL {

/// Different texts with the numbers 0, 1, 2, ... in the order in which they came. They stand in one
/// block, so that a word takes its letters and a few bytes more.
class TextSet {
public:
    static constexpr unsigned int none = 0xFFFFFFFF;

    unsigned int getSize() const { return static_cast<unsigned int>(starts_.size()); }
    /// The text's number; adds the text when it is absent.
    unsigned int put(const String& text) { return put(text.isNull() ? nullptr : text.utf8()); }
    /// The same; null stands for the null String.
    unsigned int put(const char* text);
    unsigned int getIndex(const String& text) const;
    /// A new String.
    String at(unsigned int i) const;
    /// Makes room for n texts.
    void ensureCapacity(unsigned int n);
    void minimizeCapacity();

private:
    const char* textAt(unsigned int i) const;
    /// Where the number of this text stands or would stand.
    int placeOf(const char* text) const;
    void setPlaceN(int n);

    Array<char> texts_;             // Each ends with a 0.
    NarrowArray starts_;            // By number.
    NarrowArray places_;            // A hash table of numbers + 1; its size is 0 or a power of two.
    unsigned int nullText_ = none;  // Is not in the table: the null String is not "".
};

}  // namespace QEL
