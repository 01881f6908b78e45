/*
 * Feeds the filter with long series of random texts, to find combinations that nobody would write
 * down as a case. The first test also varies the settings and only asks that the translation
 * succeeds. The second keeps the settings simple and mixes in marker letters, which must come out
 * complete and in order. Both draw from the same word lists, chosen so that joining, filler and
 * pattern steps often meet. The generators have fixed seeds, so a failure comes back on the next
 * run.
 */
#include <random>

#include "filter/Translation.h"

namespace {

// N is deduced from the array, so the index stays in range when words are added to a list. The
// array must not be empty.
template <std::size_t N>
const wchar_t* pick(std::mt19937& random, const wchar_t* const (&texts)[N]) {
    return texts[random() % N];
}

constexpr const wchar_t* kJapanese[] = {
    L"",    L"一",     L"三", L"〇", L"零",     L"幺",      L"两",       L"十",
    L"百",  L"千",     L"万", L"億", L"兆",     L"二、三",  L"二、三十", L"五、六万円",
    L"．",  L".",      L"点", L"円", L"五百円", L"人",      L"_",        L"三_人",
    L"年",  L"月",     L"日", L"時", L"分",     L"平成",    L"分の",     L"%えー%",
    L"<->", L"％ん％", L"第", L"回", L"日前",   L"０",      L"３",       L"三千五百",
    L"、",  L"百万",   L"a",  L"7",  L"三四",   L"四、五、"};
constexpr const wchar_t* kEnglish[] = {
    L"",        L"one",     L"two",      L"zero",    L"point",       L"hundred",  L"thousand",
    L"million", L"billion", L"twenty",   L"forty",   L"twenty_one",  L"fourth",   L"a",
    L"%uh%",    L"<->",     L"%period%", L"%comma%", L"%next-line%", L"what",     L"i'd",
    L"@@a@b",   L"@@",      L"___",      L"_",       L"_mr",         L"nineteen", L"dogs"};
// Several entries set the same property to different values, and some lists hold incomplete items
// such as "3::", so settings can replace each other or be partly unusable.
constexpr const wchar_t* kSettings[] = {
    L"DateTranslationEnabled=1",
    L"TimeTranslationEnabled=1",
    L"NumberTranslationEnabled=0",
    L"DelimiterInsertionEnabled=1",
    L"Delimiter2InsertionEnabled=1",
    L"FillerDeletionEnabled=0",
    L"UrlEncodingEnabled=3",
    L"KeepAttribute=1",
    L"Language=zh",
    L"Language=en",
    L"DefaultCommaType=4",
    L"MaxDigitLength=3",
    L"NumeralPreferenceMode=2",
    L"NumeralPreferenceMode=4",
    L"SpecialKetaKanjiNumeralPreferenceMode=1",
    L"NumeralDecimalCharacter=点",
    L"NumeralDecimalCharacter=円",
    L"NumeralGroupingCharacter=''",
    L"DependentTokenList=円 人 、",
    L"IndependentTokenList=三 one",
    L"NumeralFillerTokenList=人 dogs",
    L"SpecialTranslationPatterns=第:4:回 1:1 31:円 0:5 3:: 二:7",
    L"KanjiNumeralPreferenceTokenList=:日前 : 第:",
    L"PatternList=a|a0:a0|a:b|a0b0|g:a|g6a6 a8|a:円|a0:x::",
    L"PatternList=a:b:c|a1b2c3 c7 a4b6|:|x",
    L"DateTranslationFormats=",
    L"HankakuZenkakuSymbolTokenList=a:b b:a x",
};

}  // namespace

TEST(RandomText, isTranslatedWhateverItHolds) {
    std::mt19937 random(4);
    for (int round = 0; round < 20000; ++round) {
        std::wstring settings = random() % 2 ? L"pre" : L"";
        for (int i = random() % 5; i > 0; --i)
            settings += std::wstring(L";") + pick(random, kSettings);
        const FilterHolder filter = makeFilter(settings);
        // Only "Language=en" contains "=en", as the other names are written with a capital in
        // "Enabled". If zh was drawn too, the words are still English, whichever setting came
        // last.
        const bool isEnglish = settings.find(L"=en") != std::wstring::npos;

        std::wstring text;
        for (int i = random() % 16; i > 0; --i) {
            text += isEnglish ? pick(random, kEnglish) : pick(random, kJapanese);
            if (random() % 8 == 0) text += L":0.5:1:2:spoken:17:18";
            // About one word in eight is followed by a space and so continues with another
            // alternative; the others end their token.
            text += random() % 8 == 0 ? L' ' : L'|';
        }
        // Even an empty output has size 1 for the terminator, so 0 can only mean a refused
        // translation.
        EXPECT_GT(translate(filter.get(), text.c_str(), nullptr, 0), 0)
            << utf8(settings) << "  " << utf8(text);
    }
}

TEST(RandomText, losesNoWord) {
    // Words that no step changes must all be there once, in their order.
    std::mt19937 random(5);
    for (int round = 0; round < 20000; ++round) {
        const bool isEnglish = round % 3 == 0;
        const FilterHolder filter = makeFilter(isEnglish        ? L"pre;Language=en"
                                               : round % 3 == 1 ? L"pre"
                                                                : L"pre;Language=zh");
        std::wstring text;
        std::wstring words;
        for (int i = 0; i < 12; ++i) {
            if (i > 0) text += L'|';
            if (random() % 3 == 0) {
                // The letter depends on the position, so the words run from Α to Μ without
                // repeats. They are Greek capitals, which occur in neither word list, and a
                // swapped or doubled word can be told from the output.
                const wchar_t word = static_cast<wchar_t>(L'Α' + i);
                text += word;
                words += word;
            } else {
                text += isEnglish ? pick(random, kEnglish) : pick(random, kJapanese);
            }
        }
        std::wstring output = run(filter.get(), text);
        // Strips delimiters, numerals and other words, so that only the twelve marker letters are
        // compared. Alternatives are visible with "pre", so a marker that was copied into a second
        // alternative would show up twice.
        std::erase_if(output, [](wchar_t c) { return c < L'Α' || c >= L'Α' + 12; });
        EXPECT_EQ(utf8(output), utf8(words)) << utf8(text);
    }
}
