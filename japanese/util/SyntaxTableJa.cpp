#include "japanese/util/SyntaxTableJa.h"

#include <algorithm>

#include "japanese/util/Kana.h"

namespace QEL {

namespace {

struct KanaRow {
    std::u16string_view hiragana;
    std::u16string_view katakana;
    std::u16string_view romaji;
    std::u16string_view extension;  // How a long vowel is written behind this kana.
};

// clang-format off
constexpr KanaRow kRows[] = {
    {u"っ", u"ッ", u"?", u"ー"}, {u"ん", u"ン", u"N", u"ん"}, {u"ぁ", u"ァ", u"a", u"あ"},
    {u"あ", u"ア", u"a", u"あ"}, {u"ば", u"バ", u"ba", u"あ"}, {u"べ", u"ベ", u"be", u"い"},
    {u"び", u"ビ", u"bi", u"い"}, {u"ぼ", u"ボ", u"bo", u"う"}, {u"ぶ", u"ブ", u"bu", u"う"},
    {u"びゃ", u"ビャ", u"bya", u"あ"}, {u"びょ", u"ビョ", u"byo", u"う"}, {u"びゅ", u"ビュ", u"byu", u"う"},
    {u"ちゃ", u"チャ", u"cha", u"あ"}, {u"ちぇ", u"チェ", u"che", u"い"}, {u"ち", u"チ", u"chi", u"い"},
    {u"ちょ", u"チョ", u"cho", u"う"}, {u"ちゅ", u"チュ", u"chu", u"う"}, {u"だ", u"ダ", u"da", u"あ"},
    {u"で", u"デ", u"de", u"い"}, {u"でぃ", u"ディ", u"di", u"い"}, {u"ど", u"ド", u"do", u"う"},
    {u"づ", u"ヅ", u"du", u"う"}, {u"どぅ", u"ドゥ", u"dxu", u"う"}, {u"でゅ", u"デュ", u"dyu", u"う"},
    {u"ぢゃ", u"ヂャ", u"dza", u"あ"}, {u"ぢゅ", u"ヂュ", u"dzu", u"う"}, {u"ぇ", u"ェ", u"e", u"い"},
    {u"え", u"エ", u"e", u"い"}, {u"ゑ", u"ヱ", u"e", u"い"}, {u"ふぁ", u"ファ", u"fa", u"あ"},
    {u"ふぇ", u"フェ", u"fe", u"い"}, {u"ふぃ", u"フィ", u"fi", u"い"}, {u"ふぉ", u"フォ", u"fo", u"う"},
    {u"ふ", u"フ", u"fu", u"う"}, {u"ふゅ", u"フュ", u"fyu", u"う"}, {u"が", u"ガ", u"ga", u"あ"},
    {u"げ", u"ゲ", u"ge", u"い"}, {u"ぎ", u"ギ", u"gi", u"い"}, {u"ご", u"ゴ", u"go", u"う"},
    {u"ぐ", u"グ", u"gu", u"う"}, {u"ぎゃ", u"ギャ", u"gya", u"あ"}, {u"ぎょ", u"ギョ", u"gyo", u"う"},
    {u"ぎゅ", u"ギュ", u"gyu", u"う"}, {u"は", u"ハ", u"ha", u"あ"}, {u"へ", u"ヘ", u"he", u"い"},
    {u"ひ", u"ヒ", u"hi", u"い"}, {u"ほ", u"ホ", u"ho", u"う"}, {u"ふ", u"フ", u"fu", u"う"},
    {u"ひゃ", u"ヒャ", u"hya", u"あ"}, {u"ひょ", u"ヒョ", u"hyo", u"う"}, {u"ひゅ", u"ヒュ", u"hyu", u"う"},
    {u"ぃ", u"ィ", u"i", u"い"}, {u"い", u"イ", u"i", u"い"}, {u"ゐ", u"ヰ", u"i", u"い"},
    {u"じゃ", u"ジャ", u"ja", u"あ"}, {u"じぇ", u"ジェ", u"je", u"い"}, {u"じ", u"ジ", u"ji", u"い"},
    {u"ぢ", u"ヂ", u"ji", u"い"}, {u"じょ", u"ジョ", u"jo", u"う"}, {u"ぢょ", u"ヂョ", u"jo", u"う"},
    {u"じゅ", u"ジュ", u"ju", u"う"}, {u"か", u"カ", u"ka", u"あ"}, {u"け", u"ケ", u"ke", u"い"},
    {u"き", u"キ", u"ki", u"い"}, {u"こ", u"コ", u"ko", u"う"}, {u"く", u"ク", u"ku", u"う"},
    {u"きゃ", u"キャ", u"kya", u"あ"}, {u"きょ", u"キョ", u"kyo", u"う"}, {u"きゅ", u"キュ", u"kyu", u"う"},
    {u"ま", u"マ", u"ma", u"あ"}, {u"め", u"メ", u"me", u"い"}, {u"み", u"ミ", u"mi", u"い"},
    {u"も", u"モ", u"mo", u"う"}, {u"む", u"ム", u"mu", u"う"}, {u"みゃ", u"ミャ", u"mya", u"あ"},
    {u"みょ", u"ミョ", u"myo", u"う"}, {u"みゅ", u"ミュ", u"myu", u"う"}, {u"な", u"ナ", u"na", u"あ"},
    {u"ね", u"ネ", u"ne", u"い"}, {u"に", u"ニ", u"ni", u"い"}, {u"の", u"ノ", u"no", u"う"},
    {u"ぬ", u"ヌ", u"nu", u"う"}, {u"にゃ", u"ニャ", u"nya", u"あ"}, {u"にょ", u"ニョ", u"nyo", u"う"},
    {u"にゅ", u"ニュ", u"nyu", u"う"}, {u"ぉ", u"ォ", u"o", u"う"}, {u"お", u"オ", u"o", u"う"},
    {u"ぱ", u"パ", u"pa", u"あ"}, {u"ぺ", u"ペ", u"pe", u"い"}, {u"ぴ", u"ピ", u"pi", u"い"},
    {u"ぽ", u"ポ", u"po", u"う"}, {u"ぷ", u"プ", u"pu", u"う"}, {u"ぴゃ", u"ピャ", u"pya", u"あ"},
    {u"ぴょ", u"ピョ", u"pyo", u"う"}, {u"ぴゅ", u"ピュ", u"pyu", u"う"}, {u"ら", u"ラ", u"ra", u"あ"},
    {u"れ", u"レ", u"re", u"い"}, {u"り", u"リ", u"ri", u"い"}, {u"ろ", u"ロ", u"ro", u"う"},
    {u"る", u"ル", u"ru", u"う"}, {u"りゃ", u"リャ", u"rya", u"あ"}, {u"りょ", u"リョ", u"ryo", u"う"},
    {u"りゅ", u"リュ", u"ryu", u"う"}, {u"さ", u"サ", u"sa", u"あ"}, {u"せ", u"セ", u"se", u"い"},
    {u"しゃ", u"シャ", u"sha", u"あ"}, {u"しぇ", u"シェ", u"she", u"い"}, {u"し", u"シ", u"shi", u"い"},
    {u"しょ", u"ショ", u"sho", u"う"}, {u"しゅ", u"シュ", u"shu", u"う"}, {u"そ", u"ソ", u"so", u"う"},
    {u"す", u"ス", u"su", u"う"}, {u"た", u"タ", u"ta", u"あ"}, {u"て", u"テ", u"te", u"い"},
    {u"てぃ", u"ティ", u"ti", u"い"}, {u"と", u"ト", u"to", u"う"}, {u"つぁ", u"ツァ", u"tsa", u"あ"},
    {u"つぇ", u"ツェ", u"tse", u"い"}, {u"つぃ", u"ツィ", u"tsi", u"い"}, {u"つ", u"ツ", u"tsu", u"う"},
    {u"てゅ", u"テュ", u"tyu", u"う"}, {u"ぅ", u"ゥ", u"u", u"う"}, {u"う", u"ウ", u"u", u"う"},
    {u"うぁ", u"ウァ", u"ua", u"あ"}, {u"ヴぁ", u"ヴァ", u"va", u"あ"}, {u"うぇ", u"ウェ", u"ue", u"い"},
    {u"ヴぇ", u"ヴェ", u"ve", u"い"}, {u"うぃ", u"ウィ", u"ui", u"い"}, {u"ヴぃ", u"ヴィ", u"vi", u"い"},
    {u"うぉ", u"ウォ", u"uo", u"う"}, {u"ヴぉ", u"ヴォ", u"vo", u"う"}, {u"ヴ", u"ヴ", u"vu", u"う"},
    {u"ヴゃ", u"ヴャ", u"vya", u"あ"}, {u"ヴゅ", u"ヴュ", u"vyu", u"う"}, {u"ヴょ", u"ヴョ", u"vyo", u"う"},
    {u"わ", u"ワ", u"wa", u"あ"}, {u"を", u"ヲ", u"wo", u"ー"}, {u"や", u"ヤ", u"ya", u"あ"},
    {u"よ", u"ヨ", u"yo", u"う"}, {u"ゆ", u"ユ", u"yu", u"う"}, {u"ざ", u"ザ", u"za", u"あ"},
    {u"ぜ", u"ゼ", u"ze", u"い"}, {u"ずぃ", u"ズィ", u"zi", u"い"}, {u"ぞ", u"ゾ", u"zo", u"う"},
    {u"ず", u"ズ", u"zu", u"う"}, {u"ー", u"ー", u"~", u"ー"}};
// clang-format on

// Finds the row of a character in either script. If several rows have it, the last one counts.
constexpr KanaIndex kRowOf = [] {
    KanaIndex index;
    int number = 0;
    for (const KanaRow& row : kRows) {
        index.put(row.hiragana, number);
        index.put(row.katakana, number++);
    }
    return index;
}();

constexpr std::u16string_view kNumerals = u"一二三四五六七八九０";

}  // namespace

void SyntaxTableJa::defaultSyntax() {
    SyntaxTable::defaultSyntax();
    const auto setRange = [&](int first, int last, unsigned char charClass) {
        for (int c = first; c <= last; ++c) setClassOf(static_cast<unsigned short>(c), charClass);
    };
    setClassOf(0xFFFD, WhiteSpace);
    setClassOf(0x3000, WhiteSpace);
    setRange(0x3041, 0x3094, Hiragana);
    setRange(0x30A1, 0x30FE, Katakana);
    for (char16_t c : kNumerals) setClassOf(c, Numeral);
    setRange(0xFF21, 0xFF3A, UpperRomaji);
    setRange(0xFF41, 0xFF5A, LowerRomaji);
}

bool SyntaxTableJa::isRomaji(unsigned short c) const {
    return c <= 0xFF || getClassOf(c) == UpperRomaji || getClassOf(c) == LowerRomaji;
}

bool SyntaxTableJa::isRomaji(const String& text) const {
    const std::u16string characters = charactersOf(text);
    return std::ranges::all_of(characters, [&](char16_t c) { return isRomaji(c); });
}

std::u16string SyntaxTableJa::convertKana(std::u16string_view text, unsigned short target,
                                          std::u16string_view separator, bool expandLongVowels) {
    constexpr char16_t kLongVowel = u'ー';
    const auto column = target == 'k'   ? &KanaRow::katakana
                        : target == 'r' ? &KanaRow::romaji
                                        : &KanaRow::hiragana;
    const bool expands = expandLongVowels && target == 'h';
    std::u16string converted;
    converted.reserve(text.size());
    for (std::size_t i = 0; i < text.size();) {
        const char16_t first = text[i] == u'ゔ' ? u'ヴ' : text[i];
        int row = KanaIndex::none;
        std::size_t length = 2;
        if (i + 1 < text.size() && text[i + 1] != 0) row = kRowOf.find(first, text[i + 1]);
        if (row == KanaIndex::none) {
            row = kRowOf.find(first);
            length = 1;
        }
        i += length;
        if (row == KanaIndex::none) {
            converted += first;
            continue;
        }
        converted += kRows[row].*column;
        converted += separator;
        if (expands && i < text.size() && text[i] == kLongVowel) {
            converted += kRows[row].extension;
            converted += separator;
            ++i;
        }
    }
    return converted;
}

String SyntaxTableJa::convertKana(const String& text, unsigned short target,
                                  const String& separator, bool expandLongVowels) {
    return stringOf(
        convertKana(charactersOf(text), target, charactersOf(separator), expandLongVowels));
}

}  // namespace QEL
