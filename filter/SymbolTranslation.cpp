#include "filter/IResult.h"
#include "filter/ResultFilter.h"

namespace {

bool hasWrittenForm(IResult* result, int token, std::wstring_view text) {
    for (int a = 0; const wchar_t* form = result->getWrittenForm(token, a); ++a)
        if (form == text) return true;
    return false;
}

}  // namespace

wchar_t ResultFilter::findCounterpart(wchar_t symbol, bool isHankaku) const {
    // An item is the half-width character, a colon and the full-width one.
    const int place = isHankaku ? 0 : 2;
    const int otherPlace = isHankaku ? 2 : 0;
    const List<String>& pairs = properties_.hankakuZenkakuSymbolTokenList;
    for (int i = 0; i < pairs.count(); ++i)
        if (pairs[i].length() > place && pairs[i][place] == symbol)
            return pairs[i].length() > otherPlace ? pairs[i][otherPlace] : L'\0';
    return 0;
}

void ResultFilter::translate_HankakuZenkakuSymbolTokenTranslation(IResult* result,
                                                                  bool stopAtEmpty) {
    for (int t = 0; t < result->getTokensCount(); ++t) {
        String known;  // Counterparts that the token has.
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
