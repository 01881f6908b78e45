/*
 * Keeps one kind and one unit for each token, and joins these entries along with the tokens of the
 * result. For approximate numbers, it also takes the extra figure off and puts it back, guided by
 * the kind.
 */
#include "filter/NumeralLists.h"

#include "filter/IResult.h"
#include "filter/NumeralScript.h"

namespace filter {

void removeOtherFigure(String& numeral, int kind) {
    // Asked first, as 30 and more would also pass the test for 20. 二、三十 loses its first two
    // characters, 二、三 its last two.
    if (kind >= NumeralKind::kApproximateKeta) {
        numeral.remove(0, 2);
    } else if (kind >= NumeralKind::kApproximate) {
        numeral.remove(numeral.length() - 2, 2);
    }
}

void restoreOtherFigure(String& numeral, int kind, std::wstring_view script) {
    if (kind >= NumeralKind::kApproximateKeta) {
        numeral.insert(L"、", 0);
        // Kind 33 gives 33 - 30 - 1 = 2, so 三十 becomes 二、三十.
        numeral.insert(getDigit(script, kind - NumeralKind::kApproximateKeta - 1), 0);
    } else if (kind >= NumeralKind::kApproximate) {
        numeral += L"、";
        numeral += getDigit(script, kind - NumeralKind::kApproximate);
    }
}

void NumeralLists::add(int kind, std::wstring_view unit) {
    kinds.add(kind);
    units.add(unit);
}

void NumeralLists::insert(int token, int kind) {
    kinds.add(token, kind);
    units.add(token, {});
}

void NumeralLists::remove(int token) {
    kinds.remove(token);
    units.remove(token);
    if (preferences) preferences->remove(token);
}

void NumeralLists::combine(IResult* result, int first, int last) {
    result->combineTokens(first, last);
    // Goes backwards, so that the places still to be removed don't shift.
    for (int i = last; i > first; --i) remove(i);
    kinds[first] = NumeralKind::kWord;
}

int NumeralLists::getKind(int token) const {
    return token >= 0 && token < kinds.count() ? kinds[token] : -1;
}

}  // namespace filter
