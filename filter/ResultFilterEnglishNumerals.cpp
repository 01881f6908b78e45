#include <algorithm>
#include <iterator>

#include "filter/IResult.h"
#include "filter/ResultFilter.h"

namespace filter {

namespace {

constexpr int kNone = 9;  // Higher than any kind, digit class and scale.

// What a token is. For numbers, the list of values has the digits to show.
enum Code { kWord = 0, kPoint = 3, kDecimals = 4, kNumber = 10 };

struct NumberWord {
    std::wstring_view name;
    // 1 for numbers below twenty, 2 for tens, 3 for "hundred", 0 for scale words such as
    // "thousand".
    int kind;
    int digitClass;  // The number of figures; 0 for scale words.
    int scale;
    long long value;
};

constexpr NumberWord kNumberWords[] = {
    {L"zero", 1, 1, 0, 0},
    {L"one", 1, 1, 0, 1},
    {L"two", 1, 1, 0, 2},
    {L"three", 1, 1, 0, 3},
    {L"four", 1, 1, 0, 4},
    {L"five", 1, 1, 0, 5},
    {L"six", 1, 1, 0, 6},
    {L"seven", 1, 1, 0, 7},
    {L"eight", 1, 1, 0, 8},
    {L"nine", 1, 1, 0, 9},
    {L"ten", 1, 2, 0, 10},
    {L"eleven", 1, 2, 0, 11},
    {L"twelve", 1, 2, 0, 12},
    {L"thirteen", 1, 2, 0, 13},
    {L"fourteen", 1, 2, 0, 14},
    {L"fifteen", 1, 2, 0, 15},
    {L"sixteen", 1, 2, 0, 16},
    {L"seventeen", 1, 2, 0, 17},
    {L"eighteen", 1, 2, 0, 18},
    {L"nineteen", 1, 2, 0, 19},
    {L"twenty", 2, 2, 0, 20},
    {L"thirty", 2, 2, 0, 30},
    {L"forty", 2, 2, 0, 40},
    {L"fourty", 2, 2, 0, 40},  // Some vocabularies spell it this way.
    {L"fifty", 2, 2, 0, 50},
    {L"sixty", 2, 2, 0, 60},
    {L"seventy", 2, 2, 0, 70},
    {L"eighty", 2, 2, 0, 80},
    {L"ninety", 2, 2, 0, 90},
    {L"hundred", 3, 3, 0, 100},
    {L"thousand", 0, 0, 1, 1000},
    {L"million", 0, 0, 2, 1000000},
    {L"billion", 0, 0, 3, 1000000000},
};

/// Finds the longest number word at the beginning of the text, or returns null. Removes it from the
/// text, with the "_" or "-" behind it.
const NumberWord* analysisEnglishNumeralString(std::wstring_view& text) {
    const NumberWord* longest = nullptr;
    for (const NumberWord& word : kNumberWords)
        if (text.starts_with(word.name) && (!longest || word.name.size() > longest->name.size()))
            longest = &word;
    if (!longest) return nullptr;
    text.remove_prefix(longest->name.size());
    if (text.starts_with(L'_') || text.starts_with(L'-')) text.remove_prefix(1);
    return longest;
}

bool isDigitWord(const wchar_t* text) {
    return std::any_of(kNumberWords, kNumberWords + 10,
                       [&](const NumberWord& word) { return isText(text, word.name); });
}

/// A number whose words are being read. It is small, so that it can be copied before each token,
/// and restored if the token doesn't belong to the number.
struct EnglishNumber {
    enum class State { Idle, InNumber, AfterScale };
    enum class Digits { Off, Armed, On };  // `Armed` means that a decimal point was read.

    /// Adds a word to the number. Returns false when the number ends before this word.
    bool take(const NumberWord& word);
    /// Whether the last word was "hundred" or a scale word, so that "and" may follow.
    bool isMultiplied() const { return state == State::AfterScale || kind == 3; }

    State state = State::Idle;
    Digits digits = Digits::Off;
    int kind = kNone;  // The kind of the last word.
    int digitClass = kNone;
    int scale = kNone;    // The scale of the last scale word.
    long long total = 0;  // The value up to the last scale word.
    long long group = 0;  // The value behind the last scale word.
    int decimals = 0;     // How many digits follow a decimal point.

private:
    void add(const NumberWord& word);
};

void EnglishNumber::add(const NumberWord& word) {
    if (word.kind == 3) {
        group = std::max(group, 1LL) * word.value;
    } else {
        group += word.value;
    }
    kind = word.kind;
    digitClass = word.digitClass;
    state = State::InNumber;
}

bool EnglishNumber::take(const NumberWord& word) {
    const bool isScale = word.kind == 0;
    if (state == State::Idle) {
        if (isScale) return false;
        digits = digits == Digits::Armed && word.digitClass == 1 ? Digits::On : Digits::Off;
        if (digits == Digits::On) ++decimals;
        add(word);
        return true;
    }
    if (digits == Digits::On) {
        if (word.digitClass != 1) return false;
        ++decimals;
        return true;
    }
    if (isScale) {
        if (state == State::AfterScale || word.scale >= scale) return false;
        total += std::max(group, 1LL) * word.value;
        group = 0;
        scale = word.scale;
        kind = digitClass = kNone;
        state = State::AfterScale;
        return true;
    }
    // A group may have one "hundred", with one or two figures before it.
    const bool fits = state == State::AfterScale ? true
                      : word.kind == 3 ? (digitClass == 1 || digitClass == 2) && group < 100
                                       : word.digitClass < kind;
    if (word.value == 0 || !fits) return false;
    add(word);
    return true;
}

/// The tokens of a number that is being read.
class NumberTokens {
public:
    /// Behind a decimal point, the tokens may be decimal figures.
    explicit NumberTokens(bool isBehindPoint = false) {
        if (isBehindPoint) number_.digits = EnglishNumber::Digits::Armed;
    }

    /// Adds a token to the number. Returns false when the number ends before this token.
    bool take(std::wstring_view text, int token);

    bool isEmpty() const { return first_ < 0; }
    int first() const { return first_; }
    int last() const { return last_; }
    bool isDecimals() const { return number_.digits == EnglishNumber::Digits::On; }
    const String& decimals() const { return decimals_; }
    long long value() const { return number_.total + number_.group; }

private:
    struct Part {
        EnglishNumber number;
        int last = -1;
    };

    EnglishNumber number_;
    String decimals_;
    int first_ = -1;
    int last_ = -1;
    // The number as it was at its last "hundred", and at its last scale word. If a second "hundred"
    // or scale word shows that a new number has begun in between, the first one ends there: "one
    // thousand, two thousand".
    Part toHundred_;
    Part toScale_;
};

bool NumberTokens::take(std::wstring_view text, int token) {
    if (text.empty() || (text == L"and" && number_.isMultiplied())) return !isEmpty();

    const EnglishNumber before = number_;
    while (!text.empty()) {
        const NumberWord* word = analysisEnglishNumeralString(text);
        if (!word || !number_.take(*word)) {
            // Forget the words of this token that were read already.
            number_ = before;
            if (word && (word->kind == 3 || word->kind == 0)) {
                const Part& part = word->kind == 3 ? toHundred_ : toScale_;
                if (part.last >= 0) {
                    number_ = part.number;
                    last_ = part.last;
                }
            }
            decimals_.remove(number_.decimals, decimals_.length());
            return false;
        }
        if (isDecimals()) decimals_ += static_cast<wchar_t>(L'0' + word->value);
    }
    if (isEmpty()) first_ = token;
    last_ = token;
    if (number_.isMultiplied()) (number_.kind == 3 ? toHundred_ : toScale_) = {number_, last_};
    return true;
}

/// Whether the next word turns the number into an ordinal, as in "twenty first". This is only
/// possible when the number ends in a ten.
bool isOrdinal(std::wstring_view digits, const wchar_t* next) {
    constexpr std::wstring_view ordinals[] = {L"first", L"second",  L"third",  L"fourth", L"fifth",
                                              L"sixth", L"seventh", L"eighth", L"ninth"};
    const std::size_t n = digits.size();
    return next && n >= 2 && digits[n - 1] == L'0' && digits[n - 2] >= L'2' &&
           std::ranges::find(ordinals, next) != std::end(ordinals);
}

void combineEnglishNumeralTokens(IResult* result, int first, int last) {
    for (int i = first; i < last; ++i) {
        String text = result->getWrittenForm(i, 0);
        text += L' ';
        result->setWrittenForm(i, 0, text.getText());
    }
    result->combineTokens(first, last);
}

}  // namespace

void ResultFilter::translate_EnglishNumeralCombination(IResult* result, List<int>& codes,
                                                       List<String>& values) {
    NumberTokens number;
    // Each round either takes the next token of a number, or adds the entries for one number or one
    // other token. After adding, t is the number of entries.
    for (int t = 0;;) {
        const wchar_t* form = result->getWrittenForm(t, 0);
        if (!form && number.isEmpty()) break;
        if (form) {
            if (!number.isEmpty() && isDroppedInNumber(form) && result->deleteToken(t)) continue;
            if (!contains(properties_.independentTokenList, form) && number.take(form, t)) {
                ++t;
                continue;
            }
        }

        if (number.isEmpty()) {
            number = NumberTokens();
            codes.add(kWord);
            values.add({});
            ++t;
            continue;
        }

        int first = number.first();
        int last = number.last();
        // Behind the point, too, there may be tokens that are left out.
        int figure = last + 2;
        while (isDroppedInNumber(viewOf(result->getWrittenForm(figure, 0)))) ++figure;
        const bool hasPoint = !number.isDecimals() &&
                              isText(result->getWrittenForm(last + 1, 0), L"point") &&
                              isDigitWord(result->getWrittenForm(figure, 0));
        for (; hasPoint && figure > last + 2; --figure) result->deleteToken(last + 2);
        // "A hundred" is a number, but the "a" of "a twenty minute break" isn't part of one.
        int article = first - 1;
        while (isDroppedInNumber(viewOf(result->getWrittenForm(article, 0)))) --article;
        if (isText(result->getWrittenForm(article, 0), L"a") &&
            viewOf(result->getWrittenForm(first, 0)).starts_with(L"hundred")) {
            while (first > article) {
                codes.remove(--first);
                values.remove(first);
                if (first > article && result->deleteToken(first)) --last;
            }
        }
        combineEnglishNumeralTokens(result, first, last);

        NumberBuffer digits;
        codes.add(number.isDecimals() ? kDecimals : kNumber);
        values.add(number.isDecimals() ? std::wstring_view(number.decimals())
                                       : int2string(number.value(), digits));
        if (hasPoint) {
            codes.add(kPoint);
            values.add({});
        }
        t = codes.count();
        number = NumberTokens(hasPoint);
    }
}

void ResultFilter::translate_EnglishNumeralTranslation(IResult* result, const List<int>& codes,
                                                       const List<String>& values) {
    const auto getCode = [&](int i) { return i >= 0 && i < codes.count() ? codes[i] : kWord; };
    for (int i = 0; i < codes.count(); ++i) {
        if (codes[i] == kWord) continue;
        // A single figure is better written as a word, unless it is part of a row of numbers. An
        // ordinal also stays a word, since "May 20 first" would be another day.
        const bool isWordBetter =
            codes[i] == kNumber &&
            ((values[i].length() == 1 && getCode(i + 1) != kNumber && getCode(i + 1) != kPoint &&
              getCode(i - 1) != kNumber) ||
             isOrdinal(values[i].getText(), result->getWrittenForm(i + 1, 0)));
        result->insertAlternative(i, isWordBetter ? 1 : 0,
                                  codes[i] == kPoint ? L"." : values[i].getText(), -1.0F, -1, -1,
                                  nullptr, nullptr);
    }
}

}  // namespace filter
