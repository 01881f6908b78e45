/*
 * Times text conversion through the filter's handle and through ICU, with handles, formats and
 * rules built before the loops. Two functions take their mode, language and text from the
 * registrations at the end, and they report an error when a conversion fails, so that a failure
 * doesn't pass for a fast run. The two functions for digits take no arguments and only keep their
 * result alive for the optimizer.
 */
#include <benchmark/benchmark.h>
#include <unicode/rbnf.h>
#include <unicode/translit.h>

#include <memory>

#include "filter/Filter.h"
#include "filter/NumeralForms.h"

using namespace filter;

// Compares the filter for whole results with ICU, which only reads one number. Converts rows of
// digits with both.

namespace {

void translateResult(benchmark::State& state, const wchar_t* mode, const wchar_t* language,
                     const wchar_t* text) {
    IResultFilter* filter = createFilter(mode);
    setProperty(filter, L"Language", language);
    wchar_t out[4096];
    for (auto _ : state) {
        // The first call hands over the text and the second one fetches the result, so their order
        // matters. Either returns 0 on failure, and after a failed first call the second is not
        // made.
        if (translate(filter, text, nullptr, 0) == 0 || translate(filter, nullptr, out, 4096) == 0)
            state.SkipWithError("no translation");
        benchmark::DoNotOptimize(out);
    }
    disposeFilter(filter);
}

void readNumberWithIcu(benchmark::State& state, const char* language, const char16_t* text,
                       long long expected) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::RuleBasedNumberFormat format(icu::URBNF_SPELLOUT, icu::Locale(language), status);
    const icu::UnicodeString number(text);
    for (auto _ : state) {
        icu::Formattable value;
        format.parse(number, value, status);
        // ICU calls do nothing once status holds a failure, so this also reports a format that
        // could not be built before the loop.
        if (U_FAILURE(status) || value.getInt64(status) != expected)
            state.SkipWithError("wrong number");
    }
}

void widenDigits(benchmark::State& state) {
    const NumeralForms forms;
    const String digits = L"12345678901234567";
    for (auto _ : state) {
        String text;
        forms.makeZenkakuArabicNumeral(digits, text);
        benchmark::DoNotOptimize(text);
    }
}

void widenDigitsWithIcu(benchmark::State& state) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::Transliterator> widen(
        icu::Transliterator::createInstance("Halfwidth-Fullwidth", UTRANS_FORWARD, status));
    for (auto _ : state) {
        // transliterate changes the text in place. Without a new one in each pass, later passes
        // would find digits that are wide already.
        icu::UnicodeString text(u"12345678901234567");
        widen->transliterate(text);
        benchmark::DoNotOptimize(text);
    }
}

}  // namespace

BENCHMARK_CAPTURE(
    translateResult, japanese, L"pre", L"ja",
    L"今日|は|一億二千三百四十五万六千七百八十九|円|を|三|人|で|五百円|ずつ|二十五|回");
BENCHMARK_CAPTURE(
    translateResult, japaneseWithFields, L"pre", L"ja",
    L"今日:0.91:10:32:きょう:18446744073709551615:17 京:0.11:10:32:きょう|は:0.80:32:40:は:17:18|"
    L"一億:0.70:40:60:いちおく:18:19|二千万:0.75:60:90:にせんまん:19:20|円:0.90:90:99:えん:20:21|"
    L"を:0.80:99:104:を:21:22|三:0.66:104:120:さん:22:23 山:0.31:104:120:さん|"
    L"人:0.70:120:130:にん:23:24|で:0.90:130:133:で:24:25|五百円:0.90:133:160:ごひゃくえん:25:26|"
    L"ずつ:0.70:160:170:ずつ:26:27|払う:0.80:170:190:はらう:27:28");
BENCHMARK_CAPTURE(translateResult, english, L"pre", L"en",
                  L"we|sold|two|million|three|hundred|tickets|at|six|point|five|dollars");
BENCHMARK_CAPTURE(translateResult, englishText, L"post", L"en",
                  L"well|%comma%|we|sold|%uh%|most|tickets|%period%|how|did|you|do");
// 一億 is 100,000,000, 二千三百四十五万 is 23,450,000 and 六千七百八十九 is 6,789, which add up to the expected
// number.
BENCHMARK_CAPTURE(readNumberWithIcu, japanese, "ja", u"一億二千三百四十五万六千七百八十九",
                  123456789);
BENCHMARK_CAPTURE(readNumberWithIcu, english, "en", u"two million three hundred", 2000300);
BENCHMARK(widenDigits);
BENCHMARK(widenDigitsWithIcu);
