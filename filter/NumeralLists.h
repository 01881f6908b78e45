#pragma once

#include "filter/List.h"
#include "filter/String.h"

class IResult;

namespace filter {

/// What a token is to the numeral steps. Approximate numbers (二、三) also hold their second
/// figure.
namespace NumeralKind {
inline constexpr int kWord = 0;
inline constexpr int kUnit = 1;               // Split off the numeral before it.
inline constexpr int kApartApproximate = 2;   // Kept apart from the numeral before it.
inline constexpr int kPoint = 3;              // Follows a numeral.
inline constexpr int kDigits = 4;             // Read figure by figure, after a decimal point.
inline constexpr int kWithUnit = 8;           // Its token also held the unit that follows it.
inline constexpr int kBeforeApproximate = 9;  // A token of kind kApartApproximate follows.
inline constexpr int kNumeral = 10;
inline constexpr int kApproximate = 20;      // 二、三
inline constexpr int kApproximateKeta = 30;  // 二、三十
}  // namespace NumeralKind

/// Approximate numbers are a figure and a numeral with 、 between them, in either order. Takes the
/// figure off, as other scripts write the numeral alone, and puts it back in the script.
void removeOtherFigure(String& numeral, int kind);
void restoreOtherFigure(String& numeral, int kind, std::wstring_view script);

/// What the numeral steps know of the tokens: entry i describes token i.
struct NumeralLists {
    void add(int kind, std::wstring_view unit);
    void insert(int token, int kind);
    void remove(int token);
    /// Joins tokens first to last of the result, and their entries. The new token is a word.
    void combine(IResult* result, int first, int last);
    /// The kind of a token, or of none when there is no entry.
    int getKind(int token) const;

    List<int>& kinds;
    List<String>& units;  // The word that belongs to a numeral.
    List<int>* preferences = nullptr;
};

}  // namespace filter
