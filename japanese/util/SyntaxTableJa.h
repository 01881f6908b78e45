#pragma once

#include <string>
#include <string_view>

#include "base/SyntaxTable.h"

namespace QEL {

/// Knows the characters of Japanese text, and rewrites kana from one script into another.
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
    /// Whether it is a letter of the Latin alphabet or another character that its texts have.
    bool isRomaji(unsigned short c) const;
    bool isRomaji(const String& text) const;

    /// The table of kana is a constant: there is nothing left to do.
    static void initKanaTable() {}
    /// Rewrites kana into hiragana ('h'), katakana ('k') or romaji ('r') with the separator behind
    /// each unit. All else stays. In hiragana the mark of a long vowel can be spelled out.
    static String convertKana(const String& text, unsigned short target, const String& separator,
                              bool expandLongVowels);
    static std::u16string convertKana(std::u16string_view text, unsigned short target,
                                      std::u16string_view separator, bool expandLongVowels);
};

}  // namespace QEL
