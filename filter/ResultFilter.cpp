/*
 * Rewrites tokens into the wanted written form. Given a text, translate parses it into a Result,
 * runs translateInternal on it and lets write build output_; given a caller's IResult, it changes
 * that object and writes no text. The language steps come first, then spaces go in as underscore
 * tokens, which URL encoding or space translation turns into their final form. The steps share
 * properties_ and room_, which is set anew for each translation, and an exception in a step makes
 * translate return 0.
 */
#include "filter/ResultFilter.h"

#include <algorithm>

#include "filter/EnglishSpacing.h"
#include "filter/IResult.h"
#include "filter/Result.h"
#include "filter/SpaceRule.h"
#include "filter/StringTokenizer.h"

namespace filter {

namespace {

constexpr std::wstring_view kDeletedWord = L"<->";

// Assumed for a result of the caller, whose length isn't known.
constexpr std::size_t kCharactersPerToken = 16;

// The bits of the property UrlEncodingEnabled
constexpr int kEncodeWrittenForms = 1;
constexpr int kEncodeDelimiters = 2;

// The same sign has to stand at both ends with something between: %um% passes, but %% and a lone %
// don't.
bool isPercentWord(std::wstring_view text, wchar_t percent) {
    return text.size() > 2 && text.front() == percent && text.back() == percent;
}

}  // namespace

ResultFilter::ResultFilter() {
    output_.ensureCapacity(1024);
    value_.ensureCapacity(64);
}

int ResultFilter::incrRefCount() { return ++refCount_; }

int ResultFilter::decrRefCount() {
    const int count = --refCount_;
    if (count == 0) delete this;
    return count;
}

int ResultFilter::getPropertyCount() { return FilterProperties::getCount(); }

const wchar_t* ResultFilter::getPropertyName(int index) { return FilterProperties::getName(index); }

// The returned pointer belongs to value_, so the next call can make it invalid.
const wchar_t* ResultFilter::getProperty(const wchar_t* name) {
    try {
        value_ = properties_.get(viewOf(name));
        return value_.getText();
    } catch (const std::exception&) {
        return L"";
    }
}

int ResultFilter::setProperty(const wchar_t* name, const wchar_t* value) {
    if (!name || !value) return 0;
    try {
        return properties_.set(name, value) ? 1 : 0;
    } catch (const std::exception&) {
        return 0;
    }
}

// Returns the length with the terminator, so an empty output gives 1, and 0 means failure. The
// full size comes back even if out is null or too small. A call with a null text then fetches the
// stored output; five characters need a len of at least 6.
int ResultFilter::translate(const wchar_t* text, wchar_t* out, int len) {
    if (!text) {
        if (!out || output_.length() >= len) return 0;
        copyText(output_, out, len);
        return output_.length() + 1;
    }

    output_.clear();
    try {
        const std::wstring_view view = text;
        room_ = Room(view.size());
        Result result(view, properties_.delimiter, properties_.delimiter2, properties_.delimiter3,
                      properties_.keepAttribute, room_);
        translateInternal(&result);
        write(result);
    } catch (const std::exception&) {
        output_.clear();
        return 0;
    }
    if (out && len >= 1) copyText(output_, out, len);
    return output_.length() + 1;
}

// Steps that finished before a failure stay done in the caller's object. The English steps don't
// run here, and any value of UrlEncodingEnabled but 0 encodes the written forms.
int ResultFilter::translate(IResult* result) {
    if (!result) return 0;
    try {
        room_ = Room(kCharactersPerToken * static_cast<std::size_t>(result->getTokensCount()));
        if (isJapanese()) translateJapanese(result, true);
        if (properties_.spaceInsertionEnabled) translate_SpaceInsertion(result);
        if (properties_.urlEncodingEnabled != 0) translate_UrlEncoding(result, true);
        if (properties_.spaceTranslationEnabled && !properties_.delimiterInsertionEnabled)
            translate_SpaceTranslation(result, true);
    } catch (const std::exception&) {
        return 0;
    }
    return 1;
}

void ResultFilter::translateInternal(Result* result) {
    if (isJapanese()) {
        translateJapanese(result, false);
    } else if (properties_.language == L"en") {
        translate_EnglishTranslation_1(result);
        if (properties_.numberTranslationEnabled) {
            List<int> codes;
            List<String> values;
            translate_EnglishNumeralCombination(result, codes, values);
            translate_EnglishNumeralTranslation(result, codes, values);
        }
        translate_EnglishTranslation_2(result);
    }
    if (properties_.spaceInsertionEnabled) translate_SpaceInsertion(result);
    // Encoding must precede space translation, because it looks for underscores, not spaces. With
    // both on, a_b becomes a%20b and nothing is left to translate.
    if (properties_.urlEncodingEnabled & kEncodeWrittenForms) translate_UrlEncoding(result, false);
    // With delimiters, this would be undone anyway: appendEscaped turns a space back into an
    // underscore or into a code.
    if (properties_.spaceTranslationEnabled && !properties_.delimiterInsertionEnabled)
        translate_SpaceTranslation(result, false);
}

void ResultFilter::translateJapanese(IResult* result, bool stopAtEmpty) {
    readSymbolPairs();
    if (properties_.dateTranslationEnabled || properties_.timeTranslationEnabled ||
        properties_.numberTranslationEnabled) {
        List<int> kinds;
        List<String> units;
        // Fills kinds and units, which the later steps take over from each other, so it comes
        // first. Dates and times get their turn before the patterns, and plain numbers come last.
        translate_NumeralKanjiCombination(result, kinds, units);
        if (properties_.dateTranslationEnabled) translate_DateTranslation(result, kinds, units);
        if (properties_.timeTranslationEnabled) translate_TimeTranslation(result, kinds, units);
        const PatternList& list = properties_.patternList;
        for (int i = 0; i < list.patterns.count(); ++i)
            translate_PatternTranslation(result, kinds, units, list.patterns[i], list.formats[i]);
        List<int> preferences;
        translate_NumeralPatternTranslation(result, kinds, units, preferences);
        if (properties_.numberTranslationEnabled)
            translate_NumeralKanjiTranslation(result, kinds, units, preferences);
    }
    translate_HankakuZenkakuSymbolTokenTranslation(result, stopAtEmpty);
}

bool ResultFilter::isJapanese() const {
    return properties_.language == L"ja" || properties_.language == L"zh";
}

// Each width of the percent sign has its own property. In spite of its name, forceFullWidth
// overrides both.
bool ResultFilter::isFiller(std::wstring_view text, bool forceFullWidth) const {
    return ((forceFullWidth || properties_.fillerDeletionEnabled) && isPercentWord(text, L'%')) ||
           ((forceFullWidth || properties_.zenkakuFillerDeletionEnabled) &&
            isPercentWord(text, L'％'));
}

bool ResultFilter::isDropped(std::wstring_view text) const {
    return text == kDeletedWord || isFiller(text, false);
}

// Fillers count as dropped here even when the properties let the output keep them.
bool ResultFilter::isDroppedInNumber(std::wstring_view text) const {
    return text == kDeletedWord || isFiller(text, true) ||
           contains(properties_.numeralFillerTokenList, text);
}

bool ResultFilter::checkSpaceInsertion(std::wstring_view left, std::wstring_view right,
                                       EnglishSpacing& english) const {
    using Blank = EnglishSpacing::Blank;
    const bool isEnglish = properties_.language == L"en";
    const Blank blank = isEnglish ? english.check(left, right) : Blank::ByRules;

    // 0 stands for the end of a text. It belongs to no class of characters.
    const wchar_t last = left.empty() ? 0 : left.back();
    const wchar_t first = right.empty() ? 0 : right.front();
    const auto isSpace = [](wchar_t c) { return c == L' ' || c == L'_'; };
    const auto isDigit = [](wchar_t c) { return c >= L'0' && c <= L'9'; };

    // The order sets the priority: existing blanks, pairs of single digits and the two exception
    // lists win over the English verdict, and that wins over the rules. 1 and 2 stay together,
    // while 12 and 3 go on to the later checks.
    if (isSpace(last) || isSpace(first)) return false;
    if (left.size() == 1 && right.size() == 1 && isDigit(last) && isDigit(first)) return false;
    if (isDigit(first) && contains(properties_.noSpaceInsertionBeforeDigitList, left)) return false;
    if (isDigit(last) && contains(properties_.noSpaceInsertionAfterDigitList, right)) return false;
    if (blank != Blank::ByRules) return blank == Blank::Yes;
    for (int i = 0; i < properties_.spaceInsertionRules.count(); ++i) {
        const String& rule = properties_.spaceInsertionRules[i];
        if (matchesSpaceRule(rule, last, first)) return true;
        if (isEnglish && matchesSpaceRule(rule, EnglishSpacing::asRuleCharacter(last),
                                          EnglishSpacing::asRuleCharacter(first)))
            return true;
    }
    return false;
}

// Compares each shown token with the last shown one, so that a dropped filler doesn't hide the
// border between two words. The loop ends at the first token without a written form.
void ResultFilter::translate_SpaceInsertion(IResult* result) {
    const auto isShown = [&](int token) {
        return properties_.delimiterInsertionEnabled ||
               !isDropped(viewOf(result->getWrittenForm(token, 0)));
    };
    EnglishSpacing english;
    int left = isShown(0) ? 0 : -1;  // The last token that is shown.
    for (int i = 1; result->getWrittenForm(i, 0); ++i) {
        if (!isShown(i)) continue;
        if (left >= 0 && checkSpaceInsertion(viewOf(result->getWrittenForm(left, 0)),
                                             viewOf(result->getWrittenForm(i, 0)), english)) {
            // For a, %um% and b with fillers dropped, i is 2 and the space goes in there. b moves
            // to 3 and i follows it, so the new token isn't compared.
            result->insertToken(i);
            result->insertAlternative(i, 0, L"_", -1.0F, -1, -1, L"", L"");
            ++i;
        }
        left = i;
    }
}

void ResultFilter::translate_UrlEncoding(IResult* result, bool stopAtEmpty) {
    for (int t = 0; t < result->getTokensCount(); ++t) {
        // Alternative 0 is looked at even if the count is 0. With stopAtEmpty, an empty one ends
        // the whole step, while an empty later alternative ends only its token.
        for (int a = 0; a == 0 || a < result->getAlternativesCount(t); ++a) {
            String text = result->getWrittenForm(t, a);
            if (text.isEmpty() && stopAtEmpty) {
                if (a == 0) return;
                break;
            }
            // Don't encode fillers: `write` wouldn't recognise them then, and would show them.
            if (!stopAtEmpty && isDropped(text)) continue;
            if (text.indexOf(L'%') < 0 && text.indexOf(L'_') < 0) continue;
            // The percent sign must go first, or the one in a new %20 would be encoded again to
            // %2520. 5%_off becomes 5%25%20off.
            text.replace(L"%", L"%25");
            text.replace(L"_", L"%20");
            result->setWrittenForm(t, a, text.getText());
        }
    }
}

// Only the first alternative is changed, which is the one that write shows when it adds no
// delimiters.
void ResultFilter::translate_SpaceTranslation(IResult* result, bool stopAtEmpty) {
    for (int t = 0; t < result->getTokensCount(); ++t) {
        String text = result->getWrittenForm(t, 0);
        if (text.isEmpty() && stopAtEmpty) return;
        if (text.indexOf(L'_') < 0) continue;
        text.replace(L"_", L" ");
        result->setWrittenForm(t, 0, text.getText());
    }
}

void ResultFilter::write(const Result& result) {
    if (!properties_.delimiterInsertionEnabled) {
        for (int t = 0; t < result.countTokens(); ++t) {
            const List<ResultEntry>& alternatives = result.getAlternatives(t);
            if (!alternatives.isEmpty() && !isDropped(alternatives[0].writtenForm))
                output_ += alternatives[0].writtenForm;
        }
        return;
    }

    const bool keepFillers =
        !properties_.fillerDeletionEnabled && !properties_.zenkakuFillerDeletionEnabled;
    bool isFirstToken = true;
    for (int t = 0; t < result.countTokens(); ++t) {
        const List<ResultEntry>& alternatives = result.getAlternatives(t);
        if (!properties_.delimiter2InsertionEnabled && !alternatives.isEmpty() &&
            alternatives[0].writtenForm == kDeletedWord)
            continue;
        // This comes after the skip above, so that a token which is left out doesn't leave a
        // delimiter behind.
        if (!std::exchange(isFirstToken, false)) output_ += properties_.delimiter;

        bool hasDeletedWord = false;
        const ResultEntry* previous = nullptr;
        int fields = 0;  // Where the fields of the previous alternative begin.
        for (int a = 0; a < alternatives.count(); ++a) {
            std::wstring_view writtenForm = alternatives[a].writtenForm;
            if (!keepFillers && isDropped(writtenForm)) {
                // A token gets one deleted word at most. Skipping a further one leaves previous
                // and fields as they are, so they still describe the last alternative written.
                if (std::exchange(hasDeletedWord, true)) continue;
                writtenForm = kDeletedWord;
            }
            // The fields of the previous alternative end here. If the output is 三:0.5, fields is 1
            // and this is 5, so :0.5 can be copied behind the next form.
            const int fieldsEnd = output_.length();
            if (a > 0) output_ += properties_.delimiter2;
            appendEscaped(writtenForm);
            const int begin = output_.length();
            // Copy the fields if they are the same, since the alternatives of a number mostly have
            // different written forms only.
            if (previous && previous->hasSameFields(alternatives[a])) {
                output_ += output_.substring(fields, fieldsEnd);
            } else {
                writeFields(alternatives[a]);
            }
            previous = &alternatives[a];
            fields = begin;
            // Copied fields can make the output much longer than the input, so all that this
            // alternative has added is charged.
            room_.spend(static_cast<std::size_t>(output_.length() - fieldsEnd));
            if (!properties_.delimiter2InsertionEnabled) break;
        }
    }
}

// The last 0 is cut off before splitting, since a 0 separates the texts here instead of ending
// them. Without a block, a single 0 stands for an empty spoken form and an empty attribute.
void ResultFilter::writeFields(const ResultEntry& entry) {
    // These are the spoken form, the attribute and the data items.
    StringTokenizer texts(entry.texts ? entry.texts->substring(0, entry.texts->length() - 1)
                                      : std::wstring_view(L"\0", 1),
                          L'\0');
    const std::wstring_view spokenForm = texts.nextToken();
    const std::wstring_view attribute = texts.nextToken();
    // The attribute directly follows the written form. It is added before end is set, so it is
    // never cut off again.
    if (properties_.keepAttribute) output_ += attribute;

    // Leave out delimiters behind the last field that isn't empty.
    int end = output_.length();
    // Each field brings its delimiter, but end moves only for a field with text. With just a start
    // time of 5 and a colon as delimiter, ::5:: is built and cut to ::5, where the empty
    // confidence keeps its place.
    const auto addField = [&](std::wstring_view text) {
        output_ += properties_.delimiter3;
        output_ += text;
        if (!text.empty()) end = output_.length();
    };
    NumberBuffer digits;
    const auto addTime = [&](int time) {
        addField(time == -1 ? std::wstring_view() : int2string(time, digits));
    };
    // Any negative confidence is written as an empty field, but for times only -1 is.
    addField(entry.confidence >= 0 ? float2string(entry.confidence, digits) : std::wstring_view());
    addTime(entry.startTime);
    addTime(entry.endTime);
    addField(spokenForm);
    while (texts.hasMoreTokens()) addField(texts.nextToken());
    output_.remove(end, output_.length() - end);
}

// Replaces three fixed characters, whatever delimiters the properties set. a b:c becomes a_b：c, or
// a%20b%3Ac if the bit for delimiters is set. Percent signs are left to translate_UrlEncoding,
// which runs earlier, so the codes made here aren't encoded twice.
void ResultFilter::appendEscaped(std::wstring_view text) {
    const bool encode = properties_.urlEncodingEnabled & kEncodeDelimiters;
    const auto isSpecial = [](wchar_t c) { return c == L' ' || c == L'|' || c == L':'; };
    if (std::ranges::none_of(text, isSpecial)) {
        output_ += text;
        return;
    }
    for (const wchar_t c : text) {
        if (c == L' ') {
            output_ += encode ? L"%20" : L"_";
        } else if (c == L'|') {
            output_ += encode ? L"%7C" : L"｜";
        } else if (c == L':') {
            output_ += encode ? L"%3A" : L"：";
        } else {
            output_ += c;
        }
    }
}

}  // namespace filter
