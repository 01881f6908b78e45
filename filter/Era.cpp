#include "filter/Era.h"

#include <iterator>

namespace filter {

namespace {

struct Era {
    std::wstring_view name;
    std::wstring_view hankaku;
    std::wstring_view zenkaku;
    std::wstring_view kanji;
};

constexpr Era S_ERA[] = {
    {L"西暦", L"西暦", L"西暦", L"西"}, {L"平成", L"H", L"Ｈ", L"平"},
    {L"昭和", L"S", L"Ｓ", L"昭"},      {L"大正", L"T", L"Ｔ", L"大"},
    {L"明治", L"M", L"Ｍ", L"明"},
};

}  // namespace

int findEra(std::wstring_view name) {
    for (int i = 0; i < static_cast<int>(std::size(S_ERA)); ++i)
        if (name == S_ERA[i].name) return i;
    return -1;
}

std::wstring_view getEraName(int era, int figure) {
    const Era& names = S_ERA[era];
    switch (figure) {
        case 1:
            return names.hankaku;
        case 3:
            return names.zenkaku;
        case 6:
            return names.kanji;
        default:
            return names.name;
    }
}

}  // namespace filter
