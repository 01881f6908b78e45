#include "filter/IResult.h"
#include "filter/ResultFilter.h"

namespace filter {

namespace {

bool hasWrittenForm(IResult* result, int token, std::wstring_view text) {
    for (int a = 0; const wchar_t* form = result->getWrittenForm(token, a); ++a)
        if (form == text) return true;
    return false;
}

}  // namespace

void ResultFilter::readSymbolPairs() {
    // An item consists of the half-width character, a colon and the full-width character.
    const List<String>& pairs = properties_.hankakuZenkakuSymbolTokenList;
    hankakuSymbols_.clear();
    zenkakuSymbols_.clear();
    for (int i = 0; i < pairs.count(); ++i) {
        hankakuSymbols_ += pairs[i][0];
        zenkakuSymbols_ += pairs[i].length() > 2 ? pairs[i][2] : L'\0';
    }
}

wchar_t ResultFilter::findCounterpart(wchar_t symbol, bool isHankaku) const {
    const int pair = (isHankaku ? hankakuSymbols_ : zenkakuSymbols_).indexOf(symbol);
    if (pair < 0) return 0;
    return isHankaku ? zenkakuSymbols_[pair] : hankakuSymbols_[pair];
}

void ResultFilter::translate_HankakuZenkakuSymbolTokenTranslation(IResult* result,
                                                                  bool stopAtEmpty) {
    for (int t = 0; t < result->getTokensCount(); ++t) {
        String known;  // The other forms that the token has already.
        for (int a = 0; const wchar_t* form = result->getWrittenForm(t, a); ++a) {
            if (!*form) {
                if (!stopAtEmpty) continue;
                if (a == 0) return;
                break;
            }
            if (form[1]) continue;

            wchar_t counterpart = findCounterpart(*form, true);
            const bool isHankaku = counterpart != 0;
            if (!isHankaku) counterpart = findCounterpart(*form, false);
            if (!counterpart || known.indexOf(counterpart) >= 0) continue;
            known += counterpart;
            const wchar_t text[] = {counterpart, 0};
            if (hasWrittenForm(result, t, text)) continue;

            const bool isFirst = isHankaku != properties_.hankakuSymbolPreferenceEnabled;
            const String spokenForm = result->getSpokenForm(t, a);
            result->insertAlternative(t, isFirst ? a : a + 1, text, result->getConfidence(t, a),
                                      result->getStartTime(t, a), result->getEndTime(t, a),
                                      spokenForm.getText(), nullptr);
            ++a;
        }
        if (stopAtEmpty && !result->getWrittenForm(t, 0)) return;
    }
}

}  // namespace filter
