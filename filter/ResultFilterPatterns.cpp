#include <algorithm>
#include <iterator>

#include "filter/Era.h"
#include "filter/IResult.h"
#include "filter/NumeralLists.h"
#include "filter/ResultFilter.h"

namespace filter {

namespace {

constexpr int kLetters = 26;
constexpr int kNoKind = -1;
// How much memory a new token or alternative needs besides its text, in characters.
constexpr std::size_t kEntryCost = 32;

bool isLetter(wchar_t c) { return c >= L'a' && c <= L'z'; }

/// Whether the item is a single letter. It stands for a numeral; g stands for an era.
bool isVariable(const String& item) { return item.length() == 1 && isLetter(item[0]); }

}  // namespace

/// The tokens for which the letters of a pattern stand.
struct ResultFilter::PatternMatch {
    /// Returns whether the tokens from `first` on fit the pattern.
    bool find(IResult* result, const List<int>& kinds, int first, const List<String>& pattern);

    int tokens[kLetters];  // The token for each letter, or -1.
    int era;               // The index of the era, or -1.
    // Only filled when the whole pattern fits.
    String texts[kLetters];
    int kinds[kLetters];
};

bool ResultFilter::PatternMatch::find(IResult* result, const List<int>& tokenKinds, int first,
                                      const List<String>& pattern) {
    std::fill(std::begin(tokens), std::end(tokens), -1);
    era = -1;
    for (int i = 0; i < pattern.count(); ++i) {
        const wchar_t* form = result->getWrittenForm(first + i, 0);
        if (!form) return false;
        if (!isVariable(pattern[i])) {
            if (pattern[i] != form) return false;
        } else if (pattern[i][0] == L'g') {
            if (era >= 0 || (era = findEra(form)) < 0) return false;
        } else {
            int& token = tokens[pattern[i][0] - L'a'];
            if (token >= 0 || tokenKinds[first + i] == NumeralKind::kWord) return false;
            token = first + i;
        }
    }
    for (int i = 0; i < kLetters; ++i) {
        if (tokens[i] < 0) continue;
        texts[i] = result->getWrittenForm(tokens[i], 0);
        kinds[i] = tokenKinds[tokens[i]];
    }
    return true;
}

/// A text that was made from a format, and the kind of its token. It is a numeral only if it
/// consists of nothing else.
struct ResultFilter::PatternForm {
    void addKind(int element) { kind = kind == kNoKind ? element : NumeralKind::kWord; }

    String text;
    int kind = kNoKind;
};

List<ResultFilter::PatternForm> ResultFilter::makePatternForms(std::wstring_view format,
                                                               const PatternMatch& match,
                                                               bool isCut) {
    List<PatternForm> forms;
    PatternForm form;
    for (std::size_t i = 0; i < format.size(); ++i) {
        const wchar_t c = format[i];
        const wchar_t next = i + 1 < format.size() ? format[i + 1] : L'\0';
        const bool isElement = isLetter(c) && ((next >= L'0' && next <= L'8') || next == c) &&
                               (c == L'g' ? match.era >= 0 : match.tokens[c - L'a'] >= 0);
        const int figure = next - L'0';
        if (!isElement) {
            if (isCut && c == L':') {
                forms.add(std::exchange(form, {}));
                continue;
            }
            form.text += c;
            form.addKind(NumeralKind::kWord);
            continue;
        }
        ++i;
        if (next == c) {
            form.text += c;
            form.addKind(NumeralKind::kWord);
        } else if (c == L'g') {
            if (figure == 0 || figure == 1 || figure == 3 || figure == 5 || figure == 6)
                form.text += getEraName(match.era, figure);
            form.addKind(NumeralKind::kWord);
        } else {
            const int kind = match.kinds[c - L'a'];
            appendNumeral(match.texts[c - L'a'], kind, figure, form.text);
            form.addKind(figure == 0 ? kind : NumeralKind::kWord);
        }
    }
    room_.spend(format.size());
    forms.add(std::move(form));
    return forms;
}

void ResultFilter::setForm(IResult* result, int token, int alternative, const String& form) {
    room_.spend(kEntryCost);
    if (alternative == 0) {
        result->setWrittenForm(token, 0, form.getText());
    } else {
        result->insertAlternative(token, alternative, form.getText(), -1.0F, -1, -1, nullptr,
                                  nullptr);
    }
}

void ResultFilter::translate_PatternTranslation(IResult* result, List<int>& kinds,
                                                List<String>& units, const List<String>& pattern,
                                                const List<String>& formats) {
    if (pattern.isEmpty() || formats.isEmpty()) return;
    // If there is a single format, a colon in it cuts the text into several tokens.
    const int colon = formats[0].indexOf(L':');
    const bool isCut = formats.count() == 1 && colon > 0 && colon + 1 < formats[0].length() &&
                       formats[0][colon + 1] != L':';

    NumeralLists lists{kinds, units};
    PatternMatch match;
    for (int i = 0; i + pattern.count() <= kinds.count(); ++i) {
        if (!match.find(result, kinds, i, pattern)) continue;

        const int token = i;
        lists.combine(result, token, token + pattern.count() - 1);
        const List<PatternForm> forms = makePatternForms(formats[0], match, isCut);
        setForm(result, token, 0, forms[0].text);
        kinds[token] = std::max(forms[0].kind, NumeralKind::kWord);
        for (int f = 1; f < forms.count(); ++f) {
            room_.spend(kEntryCost);
            result->insertToken(++i);
            result->insertAlternative(i, 0, forms[f].text.getText(), -1.0F, -1, -1, L"", L"");
            lists.insert(i, std::max(forms[f].kind, NumeralKind::kWord));
        }
        for (int f = 1; f < formats.count(); ++f)
            setForm(result, token, f, makePatternForms(formats[f], match, false)[0].text);
    }
}

}  // namespace filter
