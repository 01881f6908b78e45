#pragma once

#include "filter/List.h"
#include "filter/String.h"

class IResult;

namespace filter {

/// What the steps for numerals know a token as. For approximate numbers such as 二、三, the second
/// figure is added to the kind.
namespace NumeralKind {
inline constexpr int kWord = 0;
inline constexpr int kUnit = 1;  // A unit that was part of the numeral's token before.
// An approximate number that doesn't belong to the numeral before it.
inline constexpr int kApartApproximate = 2;
inline constexpr int kPoint = 3;  // A decimal point behind a numeral.
// Figures behind a decimal point, which are read one by one.
inline constexpr int kDigits = 4;
// A numeral whose token also contained the unit behind it.
inline constexpr int kWithUnit = 8;
// A numeral before a token of the kind `kApartApproximate`.
inline constexpr int kBeforeApproximate = 9;
inline constexpr int kNumeral = 10;
inline constexpr int kApproximate = 20;      // 二、三
inline constexpr int kApproximateKeta = 30;  // 二、三十
}  // namespace NumeralKind

/// An approximate number consists of a figure and a numeral, in either order, with 、 between them.
/// `removeOtherFigure` leaves only the numeral, so that it can be converted, and
/// `restoreOtherFigure` adds the figure again, in the given script.
void removeOtherFigure(String& numeral, int kind);
void restoreOtherFigure(String& numeral, int kind, std::wstring_view script);

/// What the steps for numerals know of the tokens. Entry i belongs to token i.
struct NumeralLists {
    void add(int kind, std::wstring_view unit);
    void insert(int token, int kind);
    void remove(int token);
    /// Joins the tokens `first` to `last` of the result, and their entries. The new token counts as
    /// a word.
    void combine(IResult* result, int first, int last);
    /// Returns the kind of a token, or -1 when it has no entry.
    int getKind(int token) const;

    List<int>& kinds;
    List<String>& units;  // For each numeral the word that belongs to it.
    List<int>* preferences = nullptr;
};

}  // namespace filter
