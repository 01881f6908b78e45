#pragma once

#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// Steps through the characters of a text in either direction. Past an end it gives DONE, and the
/// next step back enters the text again.
class StringCharacterIterator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/StringCharacterIterator", RefObject)

public:
    /// Returned beyond the ends. A U+0000 inside the text looks the same.
    static constexpr unsigned short DONE = 0;

    explicit StringCharacterIterator(const String& text);
    /// Only the characters from `first` to `last`, starting at `position`.
    StringCharacterIterator(const String& text, int first, int last, int position);

    unsigned short first();
    unsigned short last();
    unsigned short current() const;
    unsigned short next();
    unsigned short previous();
    unsigned short setIndex(int index);

    int getPosition() const { return position_; }

private:
    String text_;
    int position_ = 0;
    const char* bytes_;
    int begin_;
    int end_;  // The index of the last character, not that behind it.
    int offset_ = 0;
};

}  // namespace QEL
