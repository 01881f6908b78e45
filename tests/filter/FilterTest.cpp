/*
 * Drives the filter through its free functions and checks return values, buffer limits, properties
 * and translated text. Text cases are rows of settings, input and expected output. The settings
 * string begins with a preset such as "pre", or with nothing, and goes on with name=value pairs
 * split by semicolons. Under "pre" the delimiters stay in the output, so tokens and their
 * alternatives can be compared; with an empty preset the tokens are joined to running text. The
 * filter keeps its last result, which later calls can fetch, so the order of calls matters in
 * tests that reuse one filter.
 */
#include "filter/IResultFilter.h"
#include "filter/Translation.h"

namespace {

// Expects the value and its terminator to fit into 512 characters, because getProperty returns 0
// for a value it has to cut. An unknown name passes as well: it reads as an empty text with return
// value 1.
std::wstring get(IResultFilter* filter, const wchar_t* name) {
    wchar_t value[512];
    EXPECT_EQ(getProperty(filter, name, value, 512), 1);
    return value;
}

}  // namespace

TEST(Filter, copiesWhatFits) {
    const FilterHolder holder = makeFilter(L"pre;");
    IResultFilter* const filter = holder.get();
    wchar_t out[16] = L"";
    // Without a buffer the call only measures. The result counts the terminator, so the seven
    // characters of "abc|def" give 8.
    EXPECT_EQ(translate(filter, L"abc|def", nullptr, 0), 8);
    // A null text fetches the result of the call before. One character too few gives 0 and leaves
    // the buffer alone, and the result stays available for the next attempt with 8.
    EXPECT_EQ(translate(filter, nullptr, out, 7), 0);
    EXPECT_STREQ(out, L"");
    EXPECT_EQ(translate(filter, nullptr, out, 8), 8);
    EXPECT_STREQ(out, L"abc|def");
    // A call with a text behaves differently from a fetch: it cuts the output to the buffer, here
    // two characters and the terminator, but still returns the full size of 5. Callers notice the
    // cut by comparing the two sizes.
    EXPECT_EQ(translate(filter, L"xy|z", out, 3), 5);
    EXPECT_STREQ(out, L"xy");
    EXPECT_EQ(translate(filter, L"", out, 1), 1);
    EXPECT_STREQ(out, L"");
    EXPECT_EQ(translate(filter, nullptr, out, 1), 1);
    // A fetch with no room gives 0 even though an empty result is waiting, while a new text with a
    // negative size is still translated and measured.
    EXPECT_EQ(translate(filter, nullptr, nullptr, 0), 0);
    EXPECT_EQ(translate(filter, nullptr, out, -1), 0);
    EXPECT_EQ(translate(filter, L"ab", out, -1), 3);
    EXPECT_EQ(filter->translate(nullptr), 0);
}

TEST(Filter, refusesWhatIsMissing) {
    // The "#" shows whether a refused call has written to the buffer.
    wchar_t text[64] = L"#";
    EXPECT_EQ(disposeFilter(nullptr), 0);
    EXPECT_EQ(translate(nullptr, L"a", text, 64), 0);
    EXPECT_EQ(setProperty(nullptr, L"Language", L"en"), 0);
    EXPECT_EQ(getProperty(nullptr, L"Language", text, 64), 0);

    const FilterHolder filter = makeFilter(L"");
    EXPECT_EQ(setProperty(filter.get(), nullptr, L"en"), 0);
    // Names are case-sensitive, so "language" is unknown and can't be set.
    EXPECT_EQ(setProperty(filter.get(), L"language", L"en"), 0);
    EXPECT_EQ(getProperty(filter.get(), L"Language", nullptr, 64), 0);
    EXPECT_EQ(getProperty(filter.get(), L"Language", text, 0), 0);
    EXPECT_EQ(getProperty(filter.get(), L"Language", text, -5), 0);
    EXPECT_STREQ(text, L"#");
    // Size 2 holds "j" and the terminator. The cut text is written, but the return value is 0;
    // "ja" needs size 3.
    EXPECT_EQ(getProperty(filter.get(), L"Language", text, 2), 0);
    EXPECT_STREQ(text, L"j");
    EXPECT_EQ(getProperty(filter.get(), L"Language", text, 3), 1);
    EXPECT_STREQ(text, L"ja");
    EXPECT_EQ(get(filter.get(), L"None"), L"");
    // A null value is accepted and stored as an empty text, unlike a null name.
    EXPECT_EQ(setProperty(filter.get(), L"Language", nullptr), 1);
    EXPECT_EQ(get(filter.get(), L"Language"), L"");

    EXPECT_EQ(getNumOfProperty(), 40);
    // Property names are numbered from 1 to 40. The codes tell the mistakes apart: -1 for no
    // buffer, -2 for a number outside the range, -3 for a buffer of fewer than 64 characters.
    EXPECT_EQ(getPropertyName(1, nullptr, 64), -1);
    EXPECT_EQ(getPropertyName(1, text, 63), -3);
    EXPECT_EQ(getPropertyName(0, text, 64), -2);
    EXPECT_EQ(getPropertyName(41, text, 64), -2);
    EXPECT_EQ(getPropertyName(40, text, 64), 1);
    EXPECT_STREQ(text, L"KeepAttribute");
}

TEST(Filter, livesAsLongAsItsHolders) {
    // The new filter starts with one reference. disposeFilter gives up one reference and returns
    // how many are left, so the filter must still work after it. The last decrRefCount returns 0,
    // and the pointer must not be used from then on.
    IResultFilter* filter = createFilter(nullptr);
    EXPECT_EQ(filter->incrRefCount(), 2);
    EXPECT_EQ(disposeFilter(filter), 1);
    EXPECT_EQ(filter->setProperty(L"Language", L"en"), 1);
    EXPECT_EQ(filter->decrRefCount(), 0);
}

TEST(Properties, startWithTheirDefaults) {
    // The value column belongs to the preset "other". In this table "pre" differs from it by
    // showing both delimiters and by leaving fillers and spaces alone, and "post" only by not
    // translating numbers.
    const struct {
        const wchar_t* name;
        const wchar_t* value;
        const wchar_t* pre;
        const wchar_t* post;
    } cases[] = {
        {L"Delimiter", L"|", L"|", L"|"},
        {L"Delimiter2", L" ", L" ", L" "},
        {L"Delimiter3", L":", L":", L":"},
        {L"MaxDigitLength", L"4", L"4", L"4"},
        {L"DelimiterInsertionEnabled", L"0", L"1", L"0"},
        {L"Delimiter2InsertionEnabled", L"0", L"1", L"0"},
        {L"NumberTranslationEnabled", L"1", L"1", L"0"},
        {L"FillerDeletionEnabled", L"1", L"0", L"1"},
        {L"SpaceInsertionEnabled", L"1", L"0", L"1"},
        {L"UrlEncodingEnabled", L"2", L"2", L"2"},
        {L"SpaceInsertionRules", LR"(\a:\a \d:\d \a:\z \z:\a \d:\a \a:\d)",
         LR"(\a:\a \d:\d \a:\z \z:\a \d:\a \a:\d)", LR"(\a:\a \d:\d \a:\z \z:\a \d:\a \a:\d)"},
        {L"PatternList", L"a:分の:b|a5分のb5 b1/a1 b2／a2", L"a:分の:b|a5分のb5 b1/a1 b2／a2",
         L"a:分の:b|a5分のb5 b1/a1 b2／a2"},
    };
    for (const auto& c : cases) {
        // The temporary filter lives until the end of the whole statement, so the raw pointer
        // stays valid while get runs.
        EXPECT_EQ(get(makeFilter(L"other").get(), c.name), c.value) << utf8(c.name);
        EXPECT_EQ(get(makeFilter(L"pre").get(), c.name), c.pre) << utf8(c.name);
        EXPECT_EQ(get(makeFilter(L"post").get(), c.name), c.post) << utf8(c.name);
    }
}

TEST(Properties, keepWhatTheyAccept) {
    const wchar_t* const kRefused = nullptr;
    // Numbers are read from the front of the text: " +3abc" gives 3, a text without a number gives
    // 0, and values beyond the range of int are set to its limit. The range of the property is
    // checked too, which is why 5 is refused for DefaultCommaType.
    const struct {
        const wchar_t* name;
        const wchar_t* value;
        // Lists are tidied before they are stored. Repeated and empty entries go, and a pattern
        // without formats is dropped with its partner: in "p::q:p|f1 f1 f2|a| |b|c" the pair of
        // "a" and a blank disappears, which leaves "p:q:p|f1 f2|b|c".
        const wchar_t* stored;
    } cases[] = {
        {L"Delimiter", L"ab", kRefused},
        {L"Delimiter", L"", kRefused},
        {L"Delimiter", L"\u3000", L"\u3000"},
        {L"MaxDigitLength", L"2", kRefused},
        {L"MaxDigitLength", L" +3abc", L"3"},
        {L"MaxDigitLength", L"99999999999", L"2147483647"},
        {L"DefaultCommaType", L"-1", kRefused},
        {L"DefaultCommaType", L"5", kRefused},
        {L"DefaultCommaType", L"x", L"0"},
        {L"NumeralPreferenceMode", L"0", kRefused},
        {L"NumeralPreferenceMode", L"6", kRefused},
        {L"OneFigureNumeralPreferenceMode", L"2", kRefused},
        {L"KeepAttribute", L"-1", L"1"},
        {L"KeepAttribute", L"99", L"1"},
        {L"KeepAttribute", L"yes", L"0"},
        {L"UrlEncodingEnabled", L"-1", L"-1"},
        {L"UrlEncodingEnabled", L"-99999999999", L"-2147483648"},
        {L"IndependentTokenList", L"a  b a c ", L"a b c"},
        {L"PatternList", L"p:q|f1 f2|r", L"p:q|f1 f2"},
        {L"PatternList", L"p::q:p|f1 f1 f2|a| |b|c", L"p:q:p|f1 f2|b|c"},
        {L"PatternList", L":|x", L"|x"},
        {L"PatternList", L"", L""},
    };
    for (const auto& c : cases) {
        const FilterHolder filter = makeFilter(L"");
        // Read before the change, since a refused value must leave the old one in place.
        const std::wstring before = get(filter.get(), c.name);
        EXPECT_EQ(setProperty(filter.get(), c.name, c.value), c.stored != kRefused)
            << utf8(c.name) << " " << utf8(c.value);
        EXPECT_EQ(utf8(get(filter.get(), c.name)), utf8(c.stored ? c.stored : before))
            << utf8(c.name) << " " << utf8(c.value);
    }
}

// The fields are written form, confidence, start, end, spoken form and up to 16 data items. A
// later alternative takes missing times, confidence and data from the first one, but not the
// spoken form: "y:::::e" behind d1 and d2 becomes "y:0.50:10:20::e:d2".
TEST(Text, keepsItsFields) {
    // A negative confidence counts as not given, so "a:-5" comes out as "a". If encoding is off,
    // delimiters inside a text are swapped for similar characters, for example ":" for "：",
    // because the output could not be split correctly otherwise.
    expectTranslations({
        {L"pre;", L"a||b", L"a||b"},
        {L"pre;", L"|", L"|"},
        {L"pre;", L" a  b", L" a  b"},
        {L"pre;", L"x:0.5:10:20:sp:d1:d2 y:0.25", L"x:0.50:10:20:sp:d1:d2 y:0.25:10:20::d1:d2"},
        {L"pre;", L"x:0.5:10:20:sp:d1:d2 y:::::e", L"x:0.50:10:20:sp:d1:d2 y:0.50:10:20::e:d2"},
        {L"pre;", L"e:f|w:abc:x:y|::5", L"e:0.00|w:0.00:0:0|::5"},
        {L"pre;", L"a:::::1:2:3:4:5:6:7:8:9:10:11:12:13:14:15:16:17",
         L"a:::::1:2:3:4:5:6:7:8:9:10:11:12:13:14:15:16"},
        {L"pre;", L"a:::::abcdefghijklmnopqrstuvwxyz", L"a:::::abcdefghijklmnopqrstuvwxyz"},
        {L"pre;", L"a:::::18446744073709551615::x:", L"a:::::18446744073709551615::x"},
        // Fields that should be numbers but aren't, or are out of range
        {L"pre;", L"a:info:99999999999:-99999999999", L"a:0.00:2147483647:-2147483648"},
        {L"pre;", L"a:0x1F|a:nan|a:-inf|a:+2.5e1x|a:+-1", L"a:0.00|a:0.00|a:0.00|a:25.00|a:0.00"},
        {L"pre;", L"a:1234567890123456789|a:1e-999|a:-5", L"a:1234567939550609408.00|a:0.00|a"},
        {L"pre;", L"a:1e999", L"a:340282346638528859811704183484516925440.00"},
        {L"pre;KeepAttribute=1", L"word\\noun x\\|\\y", L"word\\noun x\\|\\y"},
        {L"pre;KeepAttribute=0", L"word\\noun", L"word\\noun"},
        {L"pre;Delimiter=#;Delimiter2=~;Delimiter3=^;UrlEncodingEnabled=0", L"a b|c:d^1~x#y",
         L"a_b｜c：d^1.00~x^1.00#y"},
        {L"pre;Language=en;Delimiter3=.", L"yes", L"Yes|."},
        {L"pre;UrlEncodingEnabled=2;Delimiter=#;Delimiter2=~", L"a b|c", L"a%20b%7Cc"},
    });
}

TEST(Text, losesFillersOnRequest) {
    // A filler stands between two half-width or two full-width percent signs, and each width has
    // its own switch. "%%" has nothing inside and is kept as text. An alternative that is a filler
    // turns into "<->".
    expectTranslations({
        {L"pre;Delimiter2InsertionEnabled=0", L"a|<->|b", L"a|b"},
        {L"pre;Delimiter2InsertionEnabled=0", L"<->|a", L"a"},
        {L"pre;", L"a|<->|b", L"a|<->|b"},
        {L"pre;FillerDeletionEnabled=1", L"%f% %g% x", L"<-> x"},
        {L"pre;FillerDeletionEnabled=1;Delimiter2InsertionEnabled=0", L"%f% %g% x", L"<->"},
        {L";SpaceInsertionEnabled=0", L"a|%f%|b|%%|％f％", L"ab%%％f％"},
        {L";ZenkakuFillerDeletionEnabled=1;FillerDeletionEnabled=0", L"a|%f%|b|％f％", L"a%f%b"},
        // An encoded filler is still recognised, and a single space is left in its place.
        {L";UrlEncodingEnabled=1", L"a_b%c|%f%", L"a%20b%25c"},
        {L";", L"hello|%uh%|world|%uh%|<->", L"hello world"},
        {L";", L"%uh%|hello", L"hello"},
    });
}

TEST(Text, getsSpaces) {
    // A rule names the character before and the character after a gap. With "[a-c]:\d", "b|1|d|1"
    // gives "b 1d1", as only b lies in the range. Single digits are joined without a space, so
    // "1|2" gives 12 but "12|3" gives "12 3". Under "pre" the space becomes a token of its own,
    // written "_".
    const Translation cases[] = {
        {L";", L"a|b|c", L"a b c"},
        {L"pre;", L"a|b|c", L"a|b|c"},
        {L"pre;SpaceInsertionEnabled=1", L"a|b", L"a|_|b"},
        {L";Delimiter2InsertionEnabled=1", L"a_b|c", L"a b c"},
        {L";SpaceTranslationEnabled=0", L"a|b", L"a_b"},
        {L";UrlEncodingEnabled=1", L"a|b", L"a%20b"},
        {L";", L"12|3", L"12 3"},
        {L";", L"1|2|。|a", L"12。 a"},
        {L";", L"hello,|world", L"hello,world"},
        {L";SpaceInsertionRules=[a-c]:\\d", L"b|1|d|1", L"b 1d1"},
        {L";Language=;SpaceInsertionRules=[-a]:\\d", L"-|12", L"- 12"},
        {L";Language=;SpaceInsertionRules=[a-]:\\d", L"-|12|a|12", L"-12a 12"},
        {L";Language=;SpaceInsertionRules=[ab\\-]:[x\\]]", L"-|x|a|]|b|c", L"- xa ]bc"},
        {L";SpaceInsertionRules=\\a\\a :\\a \\a: [a-z:\\a \\:\\", L"a|b", L"a b"},
        {L";SpaceInsertionRules=\\a\\a :\\a \\a: [a-z:\\a", L"a|b", L"ab"},
        {L";NoSpaceInsertionAfterDigitList=kg", L"5|kg|5|m", L"5kg 5 m"},
        {L";NoSpaceInsertionBeforeDigitList=No", L"No|5|x|5", L"No5 x 5"},
        {L";Language=en;SpaceInsertionRules=", L"well,|x", L"Well, x."},
        {L";Language=", L"三|a", L"三 a"},
    };
    expectTranslations(cases);
}

TEST(Text, isRefusedWhenItOutgrowsAllMeasure) {
    // Each alternative inherits the long data of the first one, and each pattern doubles the number
    // of tokens.
    std::wstring text = L"a:::::" + std::wstring(50000, L'x');
    // Writing 25,000 alternatives with 50,000 characters each would take more than 1.25 billion
    // characters.
    for (int i = 0; i < 25000; ++i) text += L" y";
    const FilterHolder filter = makeFilter(L"pre;");
    wchar_t out[8];
    EXPECT_EQ(translate(filter.get(), L"kept", nullptr, 0), 5);
    EXPECT_EQ(translate(filter.get(), text.c_str(), nullptr, 0), 0);
    // The size of 1 shows that the failed translation has also replaced the earlier result "kept"
    // with an empty one.
    EXPECT_EQ(translate(filter.get(), nullptr, out, 8), 1);
    EXPECT_STREQ(out, L"");

    std::wstring patterns;
    // Each pattern turns one numeral into two that the next pattern matches again, so 60 of them
    // would ask for 2^60 tokens. The property accepts the list; only the translation gives up.
    for (int i = 0; i < 60; ++i) patterns += L"a|a0:a0|";
    EXPECT_EQ(setProperty(filter.get(), L"PatternList", patterns.c_str()), 1);
    EXPECT_EQ(translate(filter.get(), L"三", nullptr, 0), 0);
}

TEST(Text, mayBeLong) {
    // These delimiters enclose 200,001 empty tokens, and none may be dropped or merged.
    const std::wstring empty(200000, L'|');
    EXPECT_EQ(run(makeFilter(L"pre;").get(), empty), empty);

    // Each token is a complete number with its unit, so neighbours must not be joined. As
    // alternatives are hidden, the recognised form, which comes first, is what remains.
    std::wstring numbers = L"五円";
    std::wstring expected = L"五円";
    for (int i = 0; i < 30000; ++i) {
        numbers += L"|五円";
        expected += L"|五円";
    }
    EXPECT_EQ(run(makeFilter(L"pre;Delimiter2InsertionEnabled=0").get(), numbers), expected);
}
