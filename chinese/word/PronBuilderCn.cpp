#include "chinese/word/PronBuilderCn.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>

#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

namespace {

constexpr std::size_t kMaxSpelling = 4;
constexpr std::string_view kPause = "_";
constexpr int kMaxUnits = 2;  // A syllable has at most so many initials, and so many finals.

constexpr std::string_view kInitials[] = {"zh", "ch", "sh", "ng", kPause, "b", "p", "m", "f",
                                          "d",  "t",  "n",  "l",  "g",    "k", "h", "j", "q",
                                          "x",  "r",  "z",  "c",  "s",    "w", "y"};

/// The final of a syllable. If it ends in a nasal, that is a unit of its own.
struct Final {
    std::string_view letters;
    std::string_view vowel;
    std::string_view nasal;
};

constexpr Final kFinals[] = {
    {"iong", "iong", "ng"}, {"iang", "ia", "ng"}, {"uang", "ua", "ng"}, {"yong", "yong", ""},
    {"ong", "ong", "ng"},   {"ang", "a", "ng"},   {"eng", "e", "ng"},   {"ian", "ian", "n"},
    {"uan", "uan", "n"},    {"van", "van", "n"},  {"yan", "yan", ""},   {"iao", "iao", ""},
    {"uai", "uai", ""},     {"iou", "iou", ""},   {"uei", "uei", ""},   {"an", "an", "n"},
    {"en", "e", "n"},       {"ai", "ai", ""},     {"ao", "ao", ""},     {"ei", "ei", ""},
    {"ia", "ia", ""},       {"ie", "ie", ""},     {"iu", "iu", ""},     {"ou", "ou", ""},
    {"ua", "ua", ""},       {"ue", "ue", ""},     {"ui", "ui", ""},     {"uo", "uo", ""},
    {"ve", "ve", ""},       {"er", "er", ""},     {"i", "i", ""},       {"v", "v", ""},
    {"u", "u", ""},         {"e", "e", ""},       {"o", "o", ""},       {"a", "a", ""}};

/// Some finals are written differently at the beginning of a syllable, or in a shorter way.
struct Spelling {
    std::string_view letters;
    std::string_view meaning;
};

// Some are replaced by themselves, so that no rule for a part of them applies.
constexpr Spelling kSpellings[] = {
    {"yang", "iang"}, {"yong", "yong"}, {"yun", "vn"}, {"jun", "jvn"}, {"xun", "xvn"},
    {"qun", "qvn"},   {"yan", "yan"},   {"wu", "u"},   {"wo", "uo"},   {"we", "ue"},
    {"wa", "ua"},     {"yu", "v"},      {"ui", "uei"}, {"iu", "iou"},  {"un", "uen"},
    {"yi", "i"},      {"qu", "qv"},     {"xu", "xv"},  {"ju", "jv"},   {"y", "i"}};

/// Finds the longest entry with which the text begins, or returns null.
template <class Entry, std::size_t n>
const Entry* findLongest(const Entry (&entries)[n], std::string_view text) {
    for (std::size_t length = std::min(kMaxSpelling, text.size()); length > 0; --length) {
        for (const Entry& entry : entries) {
            if (entry.letters == text.substr(0, length)) return &entry;
        }
    }
    return nullptr;
}

std::string_view findInitial(std::string_view text) {
    for (std::string_view initial : kInitials) {
        if (text.starts_with(initial)) return initial;  // Longer initials come first in the list.
    }
    return {};
}

std::string normalize(std::string_view letters) {
    std::string normal;
    while (!letters.empty()) {
        const Spelling* spelling = findLongest(kSpellings, letters);
        normal += spelling ? spelling->meaning : letters.substr(0, 1);
        letters.remove_prefix(spelling ? spelling->letters.size() : 1);
    }
    return normal;
}

/// Appends the units of a syllable, each after a blank. Returns false when the letters are no
/// syllable.
bool addSyllable(std::string_view letters, char tone, std::string& pron) {
    const std::string normal = normalize(letters);
    std::string_view rest = normal;
    int initialN = 0;
    int finalN = 0;
    const auto markStart = [&] {
        if (initialN + finalN == 0) pron += ":sb";
    };
    while (!rest.empty()) {
        if (const Final* final = findLongest(kFinals, rest)) {
            pron += ' ';
            if (finalN > 0) {
                pron += final->letters;
            } else {
                pron += final->vowel;
                pron += {':', tone};
                markStart();
                if (!final->nasal.empty()) pron += ' ';
                pron += final->nasal;
            }
            ++finalN;
            rest.remove_prefix(final->letters.size());
            continue;
        }
        const std::string_view initial = findInitial(rest);
        if (initial.empty()) return false;
        rest.remove_prefix(initial.size());
        if (initial == kPause) {
            pron += " /sil/";
            continue;
        }
        pron += ' ';
        pron += initial;
        markStart();
        ++initialN;
    }
    return initialN <= kMaxUnits && finalN <= kMaxUnits;
}

/// The letter "i" stands for another sound behind the initials zh, ch, sh, z, c, s and r. Marks
/// that.
void markApicalVowels(std::string& pron) {
    static constexpr std::string_view kApicalInitials[] = {"zh", "ch", "sh", "z", "c", "s", "r"};
    constexpr std::string_view kVowel = ":sb i:";
    for (std::size_t at = pron.find(kVowel); at != std::string::npos;
         at = pron.find(kVowel, at + 1)) {
        const std::size_t blank = pron.rfind(' ', at);
        const std::size_t start = blank == std::string::npos ? 0 : blank + 1;
        const std::string_view initial(pron.data() + start, at - start);
        if (std::ranges::find(kApicalInitials, initial) != std::end(kApicalInitials)) {
            pron.insert(at + kVowel.size() - 2, "-");
        }
    }
}

}  // namespace

void PronBuilderCn::write(ObjectOutputStream* out) const { out->write(kVersion); }

Ref<RefObject> PronBuilderCn::readAndConstruct(ObjectInputStream* in) {
    in->readInt();  // Skips the version, since there has been only one.
    return new PronBuilderCn;
}

Array<String> PronBuilderCn::getPron(const IWord* word) {
    if (!word) return {};
    String pinyin = word->getSpokenForm();
    if (pinyin.isNull()) pinyin = word->getWrittenForm();
    if (pinyin.isNull()) return {};

    std::string pron;
    std::string letters;
    for (const char c : std::string_view(pinyin.utf8())) {
        if (c >= '1' && c <= '5') {
            if (!addSyllable(letters, c, pron)) return {};
            letters.clear();
        } else if (c != '.') {
            letters += c;
        }
    }
    markApicalVowels(pron);
    const std::size_t start = pron.find(":sb");
    if (start == std::string::npos) return {String("")};
    const std::size_t behindStart = start + 3;
    // A word with a single unit has a special tag.
    if (behindStart == pron.size()) {
        pron += ":ws";
    } else {
        pron.insert(behindStart, ":wi");
        pron += ":wf";
    }
    return {String(pron.c_str() + 1)};
}

}  // namespace QEL
