#pragma once

#include <string>
#include <string_view>

#include "base/SyntaxTable.h"

namespace QEL {

/// Knows the characters of Japanese texts, and converts kana from one script to another.
class SyntaxTableJa : public SyntaxTable {
    QEL_OBJECT("com/velmorantigrix/tessaron/japanese/util/SyntaxTableJa", SyntaxTable)

public:
    enum CharClass : unsigned char {
        Hiragana = 9,
        Katakana = 10,
        Numeral = 11,
        UpperRomaji = 12,
        LowerRomaji = 13,
    };

    SyntaxTableJa() { SyntaxTableJa::defaultSyntax(); }

    void defaultSyntax() override;
    /// Whether the character is a letter of the Latin alphabet, or another one that Latin texts
    /// use.
    bool isRomaji(unsigned short c) const;
    bool isRomaji(const String& text) const;

    /// Does nothing, since the table of kana is a constant.
    static void initKanaTable() {}
    /// Converts kana to hiragana ('h'), katakana ('k') or romaji ('r'). `separator` is put behind
    /// each unit of kana. Other characters stay. In hiragana, the mark for long vowels can be
    /// replaced by the vowel.
    static String convertKana(const String& text, unsigned short target, const String& separator,
                              bool expandLongVowels);
    static std::u16string convertKana(std::u16string_view text, unsigned short target,
                                      std::u16string_view separator, bool expandLongVowels);
};

}  // namespace QEL
