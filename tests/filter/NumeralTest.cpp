/*
 * Runs the whole filter on tokens with numerals, dates, patterns and symbols. Neighbouring numeral
 * tokens are joined to one number, which then gets alternatives in half-width digits, full-width
 * digits and kanji. Settings and the words around the number decide which form moves to the front.
 * Date, time and pattern rules can replace a whole run of tokens by new ones. Rows with "pre;"
 * show the alternatives separated by spaces, while hiding the second delimiter leaves just the
 * first of each token.
 */
#include "filter/Translation.h"

// Tokens are joined only if they can form one number: 三千|五百|二十 is 3520, but 三百|四百 stays two
// numbers because the hundreds are already taken. A filler between two parts is dropped, one in
// front of the number is kept. A unit written in the same token is split off only if
// DependentTokenList names it, and words in IndependentTokenList are never joined.
TEST(Numerals, findsNumbersInTokens) {
    // The recognised form comes first here, so that the tokens can be seen.
    expectTranslations({
        {L"pre;NumeralPreferenceMode=1", L"三千|五百|二十",
         L"3520 3,520 ３５２０ ３，５２０ 三五二〇 三，五二〇 三千五百二十"},
        {L"pre;", L"三百|四百", L"300 ３００ 三〇〇 三百|400 ４００ 四〇〇 四百"},
        {L"pre;", L"三百四百", L"三百四百"},
        {L"pre;", L"三千五百円", L"三千五百円"},
        {L"pre;DependentTokenList=円", L"三千五百円",
         L"三千五百円 3500円 3,500円 ３５００円 ３，５００円 三五〇〇円 三，五〇〇円"},
        {L"pre;", L"三百_円", L"300円 ３００円 三〇〇円 三百円"},
        {L"pre;", L"三百|%えー%|五|人", L"305 ３０５ 三〇五 三百五|人"},
        {L"pre;", L"%えー%|五", L"%えー%|5 ５ 五"},
        {L"pre;", L"百|二、三十|人", L"百 100 １００ 一〇〇|二、三十|人"},
        {L"pre;", L"万|十万",
         L"万|10万 100000 100,000 １０万 １０００００ １００，０００ "
         L"一〇万 一〇〇〇〇〇 一〇〇，〇〇〇 十万"},
        {L"pre;", L"一百", L"一百"},
        {L"pre;Language=zh", L"一百", L"100 一百"},
        {L"pre;", L"一万〇五", L"一万〇五"},
        {L"pre;Language=zh", L"一万零五", L"1万5 10005 10,005 一万零五"},
        {L"pre;IndependentTokenList=五百", L"三千|五百|三千",
         L"3000 3,000 ３０００ ３，０００ 三〇〇〇 三，〇〇〇 三千|五百|"
         L"3000 3,000 ３０００ ３，０００ 三〇〇〇 三，〇〇〇 三千"},
    });
}

TEST(Numerals, losesNoWordBesideNumbers) {
    // Just the first alternatives are shown, so a word that vanishes or moves during joining
    // changes the output at once.
    expectTranslations({
        // Empty tokens behind a number and at the end
        {L";", L"三||円|五百", L"3円500"},
        {L"pre;Delimiter2InsertionEnabled=0", L"三||円|五百", L"3||円|500"},
        {L"pre;Delimiter2InsertionEnabled=0", L"三||", L"3||"},
        // A word that isn't joined with the figures beside it
        {L"pre;Delimiter2InsertionEnabled=0", L"三|．|一|四五円|五百", L"3|.|1|四五円|500"},
        // A unit that is also a part of the number
        {L"pre;Delimiter2InsertionEnabled=0", L"二、三、", L"二、三、"},
        {L"pre;Delimiter2InsertionEnabled=0", L"二、三|．|五", L"二、三|.|5"},
        // A preference only counts for its own number, even if a unit was joined with a number
        // before.
        {L"pre;Delimiter2InsertionEnabled=0;SpecialTranslationPatterns=第:4:回",
         L"五百円|第|三|回|三", L"五百円|第|三|回|3"},
    });
}

// The basic order is half-width, full-width, kanji digits and recognised form, and the mode moves
// one of them to the front: 1 half-width, 3 full-width, 4 kanji digits, 5 the recognised form.
// Mode 2 picks full-width for a single figure only, so 五 starts with ５ but 十五 with 15. It looks at
// each group, which makes 三億五千万 start with ３億5000万.
TEST(Numerals, ordersForms) {
    // Behind a decimal point, single figures are read as a row of digits, so 一|四 gives 14, but a
    // token that already holds 一四 is left as it is. In the joined token of the last row the spoken
    // forms a, b and c become abc, while the first data item, 1, comes from 三千 and the second, 4,
    // from 二十.
    expectTranslations({
        {L"pre;", L"三百", L"300 ３００ 三〇〇 三百"},
        {L"pre;", L"一億二千三百四十五万六千七百八十九",
         L"1億2345万6789 1億2,345万6,789 123456789 123,456,789 "
         L"１億２３４５万６７８９ １億２，３４５万６，７８９ １２３４５６７８９ "
         L"１２３，４５６，７８９ "
         L"一億二三四五万六七八九 一億二，三四五万六，七八九 一二三四五六七八九 "
         L"一二三，四五六，七八九 "
         L"一億二千三百四十五万六千七百八十九"},
        {L"pre;NumeralPreferenceMode=5", L"三百", L"三百 300 ３００ 三〇〇"},
        {L"pre;NumeralPreferenceMode=4", L"三百", L"三〇〇 300 ３００ 三百"},
        {L"pre;NumeralPreferenceMode=3", L"三", L"３ 3 三"},
        {L"pre;", L"五百円", L"五百円 500円 ５００円 五〇〇円"},
        {L"pre;NumeralPreferenceMode=2", L"五", L"５ 5 五"},
        {L"pre;NumeralPreferenceMode=2", L"十五", L"15 １５ 一五 十五"},
        {L"pre;NumeralPreferenceMode=2", L"三億五千万",
         L"３億5000万 ３億5,000万 350000000 350,000,000 "
         L"３億５０００万 ３億５，０００万 ３５０００００００ ３５０，０００，０００ "
         L"三億五〇〇〇万 三億五，〇〇〇万 三五〇〇〇〇〇〇〇 三五〇，〇〇〇，〇〇〇 三億五千万"},
        {L"pre;Language=zh", L"一万五", L"1万5000 1万5,000 15000 15,000 一万五"},
        {L"pre;MaxDigitLength=3", L"千二百三十四",
         L"1234 1,234 1234 1,234 １２３４ １，２３４ １２３４ １，２３４ "
         L"一二三四 一，二三四 一二三四 一，二三四 千二百三十四"},
        {L"pre;", L"二、三人", L"二、三人 2、3人 ２、３人"},
        {L"pre;", L"二、三", L"二、三 2、3 ２、３"},
        {L"pre;", L"二、三十", L"二、三十 2、30 ２、３０ 二、三〇"},
        {L"pre;", L"三|．|一|四", L"3 ３ 三|. ．|14 １４ 一四"},
        {L"pre;Language=zh", L"三|．|五|零|两", L"3 三|. ．|502 ５０２ 五零两"},
        {L"pre;NumeralDecimalCharacter=点;NumeralPreferenceMode=3", L"三|．|一|四",
         L"３ 3 三|点 ． .|１４ 14 一四"},
        {L"pre;NumeralDecimalCharacter=．", L"三|.|%えー%|一", L"3 ３ 三|． .|1 １ 一"},
        {L"pre;", L"x 三_人", L"x 三人"},
        {L"pre;", L"三|．|一四", L"3 ３ 三|． .|一四"},
        // The joined token has the highest confidence, the first and the last time, and the data of
        // the outer tokens.
        {L"pre;Delimiter2InsertionEnabled=0",
         L"三千:0.5:10:20:a:1:2|五百::::b:2:3|二十:0.7:40:50:c:3:4|五百円:0.6:50:90:d:4:5",
         L"3520:0.70:10:50:abc:1:4|五百円:0.60:50:90:d:4:5"},
    });
}

TEST(Numerals, choosesCommasByTheWordBehind) {
    // With type 1 the word behind decides: 2015年 is a year without a comma, 2,015円 an amount with
    // one. With type 4 a number of one group gets a comma, such as 1,234万, but 1万2345 does not.
    // The special mode counts in 百万 before 円, so 千二百万 turns into 12百万円, and before 人 it stays
    // 1200万.
    const Translation cases[] = {
        {L";DefaultCommaType=1", L"二千十五|年", L"2015年"},
        {L";DefaultCommaType=1", L"二千十五|円", L"2,015円"},
        {L";DefaultCommaType=0", L"千二百三十四|個", L"1,234個"},
        {L";DefaultCommaType=4", L"千二百三十四万", L"1,234万"},
        {L";DefaultCommaType=4", L"一万二千三百四十五", L"1万2345"},
        {L";DefaultCommaType=4", L"千二百三十四", L"1,234"},
        {L";SpecialKetaKanjiNumeralPreferenceMode=1", L"千二百万|円", L"12百万円"},
        {L";SpecialKetaKanjiNumeralPreferenceMode=1;DependentTokenList=円", L"千二百万円",
         L"千二百万円"},
        {L";SpecialKetaKanjiNumeralPreferenceMode=1", L"千二百万|人", L"1200万人"},
    };
    expectTranslations(cases);
    // Here the full order of forms matters. The special mode puts 12百万円 before 1200万円; without it,
    // 300万円 comes before 3百万円. The recognised form leads as the unit belongs to the same token.
    expectTranslations({
        {L"pre;SpecialKetaKanjiNumeralPreferenceMode=1;DependentTokenList=円", L"千二百万円",
         L"千二百万円 12百万円 1200万円 1,200万円 12000000円 12,000,000円 "
         L"１２百万円 １２００万円 １，２００万円 １２００００００円 １２，０００，０００円 "
         L"一二百万円 一二〇〇万円 一，二〇〇万円 一二〇〇〇〇〇〇円 一二，〇〇〇，〇〇〇円"},
        {L"pre;DependentTokenList=円", L"二、三百万円",
         L"二、三百万円 2、300万円 2、3百万円 2、3000000円 2、3,000,000円 "
         L"２、３００万円 ２、３百万円 ２、３００００００円 ２、３，０００，０００円 "
         L"二、三〇〇万円 二、三〇〇〇〇〇〇円 二、三，〇〇〇，〇〇〇円"},
    });
}

// A pattern holds the words around a number and, in the number's place, the preferred form.
// "第:1:回" thus overrides mode 4 for the 三 in between. 13 puts forms with a comma first, 19 those
// without.
TEST(Numerals, followPreferencePatterns) {
    // The first pattern that fits wins, so "第:1 第:4" prefers 3. Matches don't overlap: "4:4"
    // covers the first two numbers of 三|四|三, and the last keeps the usual order. If two lists name
    // the same word, PreferenceTokenListOrder decides between them, with 三〇〇 first for 0 and 三百
    // first for 1.
    expectTranslations({
        {L"pre;NumeralPreferenceMode=4;SpecialTranslationPatterns=第:1:回", L"第|三|回",
         L"第|3 ３ 三|回"},
        {L"pre;SpecialTranslationPatterns=13:円", L"三千|円",
         L"3,000 3000 ３，０００ ３０００ 三，〇〇〇 三〇〇〇 三千|円"},
        {L"pre;SpecialTranslationPatterns=13:円", L"三千円",
         L"三千円 3,000円 3000円 ３，０００円 ３０００円 三，〇〇〇円 三〇〇〇円"},
        {L"pre;SpecialTranslationPatterns=19:円", L"三千|円",
         L"3000 3,000 ３０００ ３，０００ 三〇〇〇 三，〇〇〇 三千|円"},
        {L"pre;KanjiNumeralPreferenceTokenList=:日前 日前 :", L"三|日前", L"三 3 ３|日前"},
        {L"pre;KanjiNumeralPreferenceTokenList=第:;ArabicNumeralPreferenceTokenList=第:", L"第|三",
         L"第|3 ３ 三"},
        {L"pre;SpecialTranslationPatterns=第:1 第:4", L"第|三", L"第|3 ３ 三"},
        {L"pre;SpecialTranslationPatterns=4:4", L"三|四|三", L"三 3 ３|四 4 ４|3 ３ 三"},
        {L"pre;SpecialTranslationPatterns=回:第:4 回", L"回|回|第|三", L"回|回|第|三 3 ３"},
        {L"pre;Delimiter2InsertionEnabled=0;SpecialTranslationPatterns=1:二、三十", L"百|二、三十",
         L"百|二、三十"},
        {L"pre;PreferenceTokenListOrder=0;KanjiNumeralPreferenceTokenList=第:;"
         L"KanjiNumeralWithFullKetaKanjiPreferenceTokenList=第:",
         L"第|三百", L"第|三〇〇 300 ３００ 三百"},
        {L"pre;PreferenceTokenListOrder=1;KanjiNumeralPreferenceTokenList=第:;"
         L"KanjiNumeralWithFullKetaKanjiPreferenceTokenList=第:",
         L"第|三百", L"第|三百 300 ３００ 三〇〇"},
    });
}

// Number and unit must be separate tokens, so 三月|五日 is not taken for a date. Parts that weren't
// spoken are left out of each format: without a year, 03/05 remains. Equal forms are not merged,
// which is why 三月五日 appears twice. A time needs minutes as a number, so 三|時|半 stays apart.
TEST(DatesAndTimes, areWrittenInEveryFormat) {
    const wchar_t* const date = L"pre;DateTranslationEnabled=1;UrlEncodingEnabled=0";
    // Encoding stays on here, so the half-width colon, which also separates fields, appears as
    // %3A. The full-width colon needs no encoding.
    const wchar_t* const time = L"pre;TimeTranslationEnabled=1";
    expectTranslations({
        {date, L"平成|二十七|年|三|月|五|日",
         L"平成27年3月5日 平成２７年３月５日 平成二七年三月五日 平成二十七年三月五日 H27/03/05 "
         L"Ｈ２７／０３／０５"},
        {date, L"二十七|年|三|月|五|日",
         L"27年3月5日 ２７年３月５日 二七年三月五日 二十七年三月五日 27/03/05 ２７／０３／０５"},
        {date, L"三|月|五|日", L"3月5日 ３月５日 三月五日 三月五日 03/05 ０３／０５"},
        {L"pre;DateTranslationEnabled=1;DateTranslationFormats=m2月d2日y0yxy", L"十二|月|五|日",
         L"12月５日y0yxy"},
        {L"pre;DateTranslationEnabled=1;Delimiter2InsertionEnabled=0", L"三月|五日", L"三月|五日"},
        {time, L"三|時|五|分", L"3時5分 ３時５分 三時五分 三時五分 03%3A05 ０３：０５"},
        {time, L"十|時|三十|分",
         L"10時30分 １０時３０分 一〇時三〇分 十時三十分 10%3A30 １０：３０"},
        {L"pre;TimeTranslationEnabled=1;Delimiter2InsertionEnabled=0",
         L"三|時|五|分|四|時|十|分|三|時|半", L"3時5分|4時10分|3|時|半"},
        {L"pre;TimeTranslationEnabled=1;TimeTranslationFormats=g1h1", L"三|時|五|分", L"g13"},
    });
}

TEST(Patterns, rewriteTokens) {
    const std::wstring pre = L"pre;DateTranslationFormats=;PatternList=";
    // A pattern is followed by its formats. A letter stands for a number and the digit behind it
    // for the form: with "a:分の:b", 三|分の|二 sets a to 三 and b to 二, so "b1/a1" gives 2/3 and "b2／a2"
    // gives ２／３. Forms 6 to 8 pad to two figures, such as 03. An unknown form like a9 is copied as
    // text.
    const struct {
        const wchar_t* patterns;
        const wchar_t* text;
        const wchar_t* expected;
    } cases[] = {
        {L"a:分の:b|a5分のb5 b1/a1 b2／a2", L"三|分の|二", L"三分の二 2/3 ２／３"},
        {L"a:分の:b|a5分のb5 b1/a1 b2／a2", L"十|分の|一", L"十分の一 1/10 １／10"},
        {L"a:分の:b|b1/a1", L"三|分の|円", L"3 ３ 三|分の|円"},
        {L"a:分の:a|x", L"三|分の|三", L"3 ３ 三|分の|3 ３ 三"},
        {L"g:a:年|g1a1", L"平成|二十|年", L"H20"},
        {L"g:a:年|gg", L"平成|二十|年", L"g"},
        {L"g:a:年|a9", L"平成|二十|年", L"a9"},
        {L"a:対:b|a0:対:b0", L"三|対|二", L"3 ３ 三|対|2 ２ 二"},
        {L"a:対|:x", L"三|対", L"%3Ax"},
        {L"a:対|a::対", L"三|対", L"a%3A%3A対"},
        {L"a:対|x:y z", L"三|対", L"x%3Ay z"},
        {L"a:対|x:y::z:", L"三|対", L"x|y||z|"},
        {L"a:対|a1", L"二、三|対", L"2、3"},
        {L"a:対|a1", L"二、三十|対", L"2、30"},
        {L"a:対|a6-a7-a8-a4", L"三|対", L"03-０３-〇三-三"},
        // An empty pattern fits nothing.
        {L":|x", L"三|対", L"3 ３ 三|対"},
        // When other text is added to a numeral, it no longer counts as one.
        {L"a:こ|a0個", L"三|こ", L"三個"},
        {L"a:こ|a0", L"三|こ", L"3 ３ 三"},
        // Units and decimals aren't converted to kanji.
        {L"a:分の:b|b1/a1", L"三人|分の|二", L"三 3 ３|2/人"},
        {L"a:秒|a1秒", L"三|．|〇|五|一|二|三|四|五|六|秒", L"3 ３ 三|． .|05123456秒"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(utf8(run(makeFilter(pre + c.patterns).get(), c.text)), utf8(c.expected))
            << utf8(c.patterns) << "  " << utf8(c.text);
}

TEST(Symbols, getTheirOtherWidth) {
    // The added alternative takes over the confidence and data of the one it was made from.
    // Nothing is added if the other width is already there, or if the text is longer than the
    // symbol, like "..". In HankakuZenkakuSymbolTokenList the half-width character comes first in
    // a pair, so "a:b" turns a into "b a".
    expectTranslations({
        {L"pre;", L".", L"． ."},
        {L"pre;", L"．", L"． ."},
        {L"pre;HankakuSymbolPreferenceEnabled=1", L".", L". ．"},
        {L"pre;HankakuSymbolPreferenceEnabled=1", L"．", L". ．"},
        {L"pre;", L". ．", L". ．"},
        {L"pre;", L". , ．", L". ， , ．"},
        {L"pre;", L"..|\\|￥|||/", L"..|￥ \\|￥ \\|||／ /"},
        {L"pre;", L"x:0.9::::dd .:0.3", L"x:0.90::::dd ．:0.30::::dd .:0.30::::dd"},
        {L"pre;HankakuZenkakuSymbolTokenList=a:b c:dd x:", L"a|d|x", L"b a|d c|x"},
        {L"pre;Language=zh", L".", L"． ."},
        {L"pre;Language=xx", L".", L"."},
    });
}
