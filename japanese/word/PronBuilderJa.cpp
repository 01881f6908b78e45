#include "japanese/word/PronBuilderJa.h"

#include <algorithm>
#include <vector>

#include "base/Log.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Tokenizer.h"
#include "japanese/util/Kana.h"
#include "japanese/util/SyntaxTableJa.h"

namespace QEL {

namespace {

constexpr std::string_view kLongVowel = "X";
constexpr std::string_view kStop = ".";

struct KanaPron {
    std::u16string_view kana;
    std::string_view phones;
};

// clang-format off
constexpr KanaPron kProns[] = {
    {u"ー", "X"}, {u"ぁ", "a"}, {u"あ", "a"}, {u"ぃ", "i"}, {u"い", "i"}, {u"ぅ", "u"}, {u"う", "u"},
    {u"うぁ", "u a"}, {u"うぃ", "u i"}, {u"うぇ", "u e"}, {u"うぉ", "u o"}, {u"ぇ", "e"}, {u"え", "e"},
    {u"ぉ", "o"}, {u"お", "o"}, {u"か", "k a"}, {u"が", "g a"}, {u"き", "k i"}, {u"きゃ", "k j a"},
    {u"きゅ", "k j u"}, {u"きょ", "k j o"}, {u"ぎ", "g i"}, {u"ぎゃ", "g j a"}, {u"ぎゅ", "g j u"},
    {u"ぎょ", "g j o"}, {u"く", "k u"}, {u"ぐ", "g u"}, {u"け", "k e"}, {u"げ", "g e"}, {u"こ", "k o"},
    {u"ご", "g o"}, {u"さ", "s a"}, {u"ざ", "z a"}, {u"し", "sh i"}, {u"しぇ", "sh e"},
    {u"しゃ", "sh a"}, {u"しゅ", "sh u"}, {u"しょ", "sh o"}, {u"じ", "jh i"}, {u"じぇ", "jh e"},
    {u"じゃ", "jh a"}, {u"じゅ", "jh u"}, {u"じょ", "jh o"}, {u"す", "s u"}, {u"ず", "z u"},
    {u"ずぃ", "z i"}, {u"せ", "s e"}, {u"ぜ", "z e"}, {u"そ", "s o"}, {u"ぞ", "z o"}, {u"た", "t a"},
    {u"だ", "d a"}, {u"ち", "ch i"}, {u"ちぇ", "ch e"}, {u"ちゃ", "ch a"}, {u"ちゅ", "ch u"},
    {u"ちょ", "ch o"}, {u"ぢ", "jh i"}, {u"ぢぇ", "jh e"}, {u"ぢゃ", "jh a"}, {u"ぢゅ", "jh u"},
    {u"ぢょ", "jh o"}, {u"っ", "&"}, {u"つ", "ts u"}, {u"つぁ", "ts a"}, {u"つぃ", "ts i"},
    {u"つぇ", "ts e"}, {u"づ", "z u"}, {u"て", "t e"}, {u"てぃ", "t i"}, {u"てゅ", "t j u"},
    {u"で", "d e"}, {u"でぃ", "d i"}, {u"でゅ", "d j u"}, {u"と", "t o"}, {u"とぅ", "t u"},
    {u"ど", "d o"}, {u"どぅ", "d u"}, {u"な", "n a"}, {u"に", "n i"}, {u"にゃ", "n j a"},
    {u"にゅ", "n j u"}, {u"にょ", "n j o"}, {u"ぬ", "n u"}, {u"ね", "n e"}, {u"の", "n o"},
    {u"は", "h a"}, {u"ば", "b a"}, {u"ぱ", "p a"}, {u"ひ", "h i"}, {u"ひゃ", "h j a"},
    {u"ひゅ", "h j u"}, {u"ひょ", "h j o"}, {u"び", "b i"}, {u"びゃ", "b j a"}, {u"びゅ", "b j u"},
    {u"びょ", "b j o"}, {u"ぴ", "p i"}, {u"ぴゃ", "p j a"}, {u"ぴゅ", "p j u"}, {u"ぴょ", "p j o"},
    {u"ふ", "f u"}, {u"ふぁ", "f a"}, {u"ふぃ", "f i"}, {u"ふぇ", "f e"}, {u"ふぉ", "f o"},
    {u"ふゅ", "f j u"}, {u"ぶ", "b u"}, {u"ぷ", "p u"}, {u"へ", "h e"}, {u"べ", "b e"}, {u"ぺ", "p e"},
    {u"ほ", "h o"}, {u"ぼ", "b o"}, {u"ぽ", "p o"}, {u"ま", "m a"}, {u"み", "m i"}, {u"みゃ", "m j a"},
    {u"みゅ", "m j u"}, {u"みょ", "m j o"}, {u"む", "m u"}, {u"め", "m e"}, {u"も", "m o"},
    {u"や", "j a"}, {u"ゆ", "j u"}, {u"よ", "j o"}, {u"ら", "l a"}, {u"り", "l i"}, {u"りゃ", "l j a"},
    {u"りゅ", "l j u"}, {u"りょ", "l j o"}, {u"る", "l u"}, {u"れ", "l e"}, {u"ろ", "l o"},
    {u"わ", "w a"}, {u"ゐ", "i"}, {u"ゑ", "e"}, {u"を", "o"}, {u"ん", "ng"}, {u"ヴ", "b u"},
    {u"ヴぁ", "b a"}, {u"ヴぃ", "b i"}, {u"ヴぇ", "b e"}, {u"ヴゃ", "b j a"}, {u"ヴゅ", "b j u"},
    {u"ヴょ", "b j o"}, {u"ヴぉ", "b o"}};
// clang-format on

constexpr KanaIndex kPronOf = [] {
    KanaIndex index;
    int number = 0;
    for (const KanaPron& pron : kProns) index.put(pron.kana, number++);
    return index;
}();

/// A phone as the kana spell it. A vowel becomes long when another one follows that sounds alike.
struct Phone {
    std::string_view name;
    bool isLong = false;

    bool isVowel() const {
        return !isLong && name.size() == 1 &&
               std::string_view("aiueo").find(name[0]) != std::string_view::npos;
    }
};

/// Calls f(token) for each part between blanks.
template <class F>
void forEachToken(std::string_view text, F f) {
    while (true) {
        const std::size_t start = text.find_first_not_of(" \t\r\n");
        if (start == std::string_view::npos) return;
        text.remove_prefix(start);
        const std::size_t end = std::min(text.find_first_of(" \t\r\n"), text.size());
        f(text.substr(0, end));
        text.remove_prefix(end);
    }
}

/// Whether both vowels together sound like a long one. `next` is the phone behind them, which may
/// be empty.
bool isLongVowel(const Phone& before, std::string_view vowel, std::string_view next) {
    if (next == kLongVowel) return false;
    if (before.name == vowel) return next != vowel && !(vowel == "o" && next == "u");
    return (before.name == "o" && vowel == "u") ||
           (before.name == "e" && vowel == "i" && next != "u");
}

/// Joins vowels that sound like a long one, and removes the stops that keep vowels apart.
std::vector<Phone> mergeVowels(const std::vector<std::string_view>& spelled,
                               std::u16string_view kana) {
    std::vector<Phone> phones;
    for (std::size_t i = 0; i < spelled.size(); ++i) {
        const Phone phone{spelled[i]};
        const bool followsVowel = !phones.empty() && phones.back().isVowel();
        const std::string_view next = i + 1 < spelled.size() ? spelled[i + 1] : "";
        if (phone.name == kLongVowel) {
            if (followsVowel) {
                phones.back().isLong = true;
            } else {
                *Log::getInfo() << "- without preceding vowel in " << stringOf(kana) << "\n";
            }
        } else if (followsVowel && phone.isVowel() &&
                   isLongVowel(phones.back(), phone.name, next)) {
            phones.back().isLong = true;
        } else {
            phones.push_back(phone);
        }
    }
    std::erase_if(phones, [](const Phone& phone) { return phone.name == kStop; });
    return phones;
}

String trimmedSilence(const String& silence) { return silence.trim() + " "; }

}  // namespace

// --- Stored form

// version, silence, word tags, phoneme map when there is one
void PronBuilderJa::write(ObjectOutputStream* out) const {
    out->write(phonemeMapText_.isNull() ? 1 : 2);
    out->write(silenceText_);
    out->write(wordTags_);
    if (!phonemeMapText_.isNull()) out->write(phonemeMapText_);
}

Ref<RefObject> PronBuilderJa::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    const String silence = in->readString();
    const bool wordTags = version < 1 || in->readBoolean();
    const Ref<PronBuilderJa> builder(new PronBuilderJa(wordTags));
    if (!silence.isNull()) builder->silenceText_ = trimmedSilence(silence);
    if (version >= 2) {
        const String map = in->readString();
        if (!map.isNull()) builder->setPhonemeMap(map);
    }
    return builder;
}

// --- Pronunciations

Array<String> PronBuilderJa::getPron(const IWord* word) {
    if (!word) return {};
    String form = word->getSpokenForm();
    if (form.isNull()) form = word->getWrittenForm();
    if (form.isNull()) return {};
    const String pron = phonemeMapText_.isNull() ? pronOfKana(form) : pronOfPhones(form);
    if (pron.isNull()) return {};
    return {pron};
}

String PronBuilderJa::pronOfKana(const String& form) const {
    const std::u16string kana =
        SyntaxTableJa::convertKana(std::u16string_view(charactersOf(form)), 'h', u"", false);
    std::vector<std::string_view> spelled;
    const auto add = [&](std::string_view phone) { spelled.push_back(phone); };
    for (std::size_t i = 0; i < kana.size(); ++i) {
        int unit = KanaIndex::none;
        if (i + 1 < kana.size() && kana[i + 1] != 0) unit = kPronOf.find(kana[i], kana[i + 1]);
        if (unit != KanaIndex::none) {
            ++i;
        } else {
            unit = kPronOf.find(kana[i]);
        }
        if (unit != KanaIndex::none) {
            forEachToken(kProns[unit].phones, add);
        } else if (kana[i] == u'.') {
            add(kStop);
        } else if (kana[i] == u'_') {
            forEachToken(silenceText_.utf8(), add);
        } else {
            return {};
        }
    }
    const std::vector<Phone> phones = mergeVowels(spelled, kana);
    if (phones.empty()) return {};
    std::string pron;
    for (const Phone& phone : phones) {
        if (!pron.empty()) pron += ' ';
        pron += phone.name;
        if (phone.isLong) pron += 'h';
        if (wordTags_ && phones.size() > 1 && &phone == &phones.front()) pron += ":wb";
    }
    if (wordTags_) pron += phones.size() == 1 ? ":ws" : ":we";
    return String(pron.data(), pron.size());
}

String PronBuilderJa::pronOfPhones(const String& form) const {
    String pron;
    for (const String& phone : Tokenizer::constructStringArray(form, ' ')) {
        const unsigned int known = phonemeMap_.getIndex(phone);
        const String mapped = known != phonemeMap_.none ? phonemeMap_.valueAt(known)
                              : phone == "_"            ? silenceText_.trim()
                                                        : phone;
        pron = pron.isNull() ? mapped : pron + " " + mapped;
    }
    if (pron.isNull() || !wordTags_) return pron;
    const int blank = pron.indexOf(' ');
    if (blank < 0) return pron + ":ws";
    return pron.substring(0, blank) + ":wi" + pron.substring(blank) + ":wf";
}

// --- Settings

void PronBuilderJa::setPhonemeMap(const String& text) {
    phonemeMap_.removeAllElements();
    std::string canonical;
    std::string key;
    std::string value;
    bool inValue = false;
    bool isSpacePending = false;
    const auto add = [&](char c) {
        std::string& target = inValue ? value : key;
        if (isSpacePending && !target.empty()) target += ' ';
        isSpacePending = false;
        target += c;
    };
    for (const char c : std::string_view(text.utf8())) {
        if (c == ' ' || c == '\t' || c == '\r' || c == '\n') {
            isSpacePending = true;
        } else if (!inValue && c == '[') {
            inValue = true;
            isSpacePending = false;
        } else if (inValue && c == ']') {
            if (!key.empty() && !value.empty()) {
                phonemeMap_.put(key.c_str(), value.c_str());
                if (!canonical.empty()) canonical += ' ';
                canonical += key + "[" + value + "]";
            }
            key.clear();
            value.clear();
            inValue = false;
            isSpacePending = false;
        } else {
            add(c);
        }
    }
    phonemeMapText_ = String(canonical.data(), canonical.size());
}

String PronBuilderJa::normHiragana(const String& text) const {
    constexpr std::u16string_view kEndInO = u"おこごそぞとどのほぼぽもよろをぉょ";
    if (text.isNull()) return text;
    const std::u16string kana =
        SyntaxTableJa::convertKana(std::u16string_view(charactersOf(text)), 'h', u"", true);
    std::u16string normal;
    char16_t previous = u' ';
    for (std::size_t i = 0; i < kana.size(); ++i) {
        char16_t c = kana[i];
        if (c == u'づ') c = u'ず';
        if (c == u'ぢ') c = u'じ';
        char16_t spelled = c;
        if (c == u'お' && kEndInO.find(previous) != std::u16string_view::npos) {
            const char16_t next = i + 1 < kana.size() ? kana[i + 1] : u'\0';
            if (next != u'お' && next != u'う' && next != u'ー') spelled = u'う';
        }
        normal += spelled;
        previous = c;
    }
    return stringOf(normal);
}

String stripNewlinesAndLinefeeds(String text) {
    std::string bytes = text.utf8();
    std::erase_if(bytes, [](char c) { return c == '\n' || c == '\r'; });
    return String(bytes.data(), bytes.size());
}

}  // namespace QEL
