#pragma once

#include <string>
#include <string_view>

#include "base/String.h"

namespace QEL {

/// Gives numbers to the units of kana. A unit is a single character, or one with a small one behind
/// it.
class KanaIndex {
public:
    static constexpr int none = -1;

    constexpr void put(std::u16string_view unit, int number) {
        numbers_[unit[0] - kFirst][columnOf(unit.size() > 1 ? unit[1] : u'\0')] =
            static_cast<unsigned char>(number + 1);
    }
    /// Without a second character, returns the number of the first one alone.
    constexpr int find(char16_t first, char16_t second = 0) const {
        const int column = columnOf(second);
        if (first < kFirst || first > kLast || column < 0) return none;
        return numbers_[first - kFirst][column] - 1;
    }

private:
    static constexpr char16_t kFirst = u'ぁ';
    static constexpr char16_t kLast = u'ー';
    static constexpr char16_t kSmall[] = u"\0ぁぃぅぇぉゃゅょァィゥェォャュョ";
    static constexpr int kColumnN = 17;

    static constexpr int columnOf(char16_t second) {
        if (second >= kFirst && second <= kLast) {
            for (int i = 1; i < kColumnN; ++i) {
                if (kSmall[i] == second) return i;
            }
        }
        return second == 0 ? 0 : -1;
    }

    unsigned char numbers_[kLast - kFirst + 1][kColumnN] = {};
};

std::u16string charactersOf(const String& text);
String stringOf(std::u16string_view characters);

}  // namespace QEL
