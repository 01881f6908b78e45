#include "filter/IResult.h"
#include "filter/ResultFilter.h"

namespace filter {

namespace {

// Stands between sentences, and becomes three blanks in the end.
constexpr std::wstring_view kGap = L"___";
constexpr std::wstring_view kLineBreak = L"__";
constexpr std::wstring_view kFullStop = L".___";

struct Replacement {
    std::wstring_view from;
    const wchar_t* to;
};

constexpr Replacement kAbbreviations[] = {
    {L"_a_m", L"a.m."}, {L"_p_m", L"p.m."}, {L"_mr", L"Mr."},   {L"_mrs", L"Mrs."},
    {L"_ms", L"Ms."},   {L"_dr", L"Dr."},   {L"_etc", L"etc."},
};

constexpr Replacement kPunctuation[] = {
    {L"%and%", L"&"},
    {L"%by%", L"*"},
    {L"%colon%", L"："},
    {L"%comma%", L","},
    {L"%dash%", L"-"},
    {L"%equal-sign%", L"="},
    {L"%exclamation-point%", L"!___"},
    {L"%greater%", L">"},
    {L"%left-parenthesis%", L"("},
    {L"%left-quote%", L"`"},
    {L"%new-paragraph%", L"___"},
    {L"%next-line%", kLineBreak.data()},
    {L"%percent%", L"%"},
    {L"%period%", kFullStop.data()},
    {L"%plus%", L"+"},
    {L"%plusminus%", L"+-"},
    {L"%question-mark%", L"?___"},
    {L"%right-parenthesis%", L")"},
    {L"%right-quote%", L"'"},
    {L"%semicolon%", L";"},
    {L"%slash%", L"/"},
    {L"%smaller%", L"<"},
    {L"%to%", L"to"},
};

constexpr std::wstring_view interrogativeWords[] = {
    L"What",   L"When",     L"Where", L"Which", L"Who",      L"Whose",    L"Why",
    L"How",    L"Can",      L"Could", L"Can't", L"Couldn't", L"May",      L"Might",
    L"Mayn't", L"Mightn't", L"Will",  L"Would", L"Won't",    L"Wouldn't", L"Am",
    L"Are",    L"Is",       L"Was",   L"Were",  L"Amn't",    L"Aren't",   L"Isn't",
    L"Wasn't", L"Weren't",  L"Do",    L"Does",  L"Did",      L"Don't",    L"Doesn't",
    L"Didn't", L"Have",     L"Has",   L"Had",   L"Haven't",  L"Hasn't",   L"Hadn't",
};

template <std::size_t N>
const wchar_t* findReplacement(const Replacement (&table)[N], std::wstring_view text) {
    for (const Replacement& replacement : table)
        if (text == replacement.from) return replacement.to;
    return nullptr;
}

/// Returns the written English form of one token.
String translateWord(std::wstring_view text) {
    // The word has a tag before it: @@tag@word.
    if (text.starts_with(L"@@")) {
        const std::size_t end = text.find(L'@', 3);
        if (end != std::wstring_view::npos) text.remove_prefix(end + 1);
    }
    if (text.starts_with(L'_')) {
        if (const wchar_t* word = findReplacement(kAbbreviations, text)) return word;
        if (text.starts_with(L"__")) text.remove_prefix(2);
    } else if (text.starts_with(L'%')) {
        if (const wchar_t* symbol = findReplacement(kPunctuation, text)) return symbol;
    } else if (text == L"i" || text.starts_with(L"i'")) {
        String capital = L"I";
        capital += text.substr(1);
        return capital;
    }
    return text;
}

bool isQuestionWord(std::wstring_view text) {
    for (const std::wstring_view word : interrogativeWords)
        if (text.starts_with(word) &&
            (text.size() == word.size() || text[word.size()] == L'\'' || text[word.size()] == L'_'))
            return true;
    return false;
}

/// Capitalises the first words of a sentence. Returns whether they ask a question. Only the first
/// alternative decides this, since the others were probably not said, as "is" beside "it".
bool startSentence(IResult* result, int token) {
    for (int a = 0; const wchar_t* form = result->getWrittenForm(token, a); ++a) {
        if (*form >= L'a' && *form <= L'z') {
            String capital;
            capital += static_cast<wchar_t>(*form - L'a' + L'A');
            capital += form + 1;
            result->setWrittenForm(token, a, capital.getText());
        }
    }
    return isQuestionWord(viewOf(result->getWrittenForm(token, 0)));
}

void insertWord(IResult* result, int token, const wchar_t* text) {
    result->insertToken(token);
    result->insertAlternative(token, 0, text, -1.0F, -1, -1, L"", L"");
}

/// Removes the word. If the token has further alternatives, it stays for these.
void removeWord(IResult* result, int token) {
    if (result->getAlternativesCount(token) == 1) {
        result->deleteToken(token);
    } else {
        result->setWrittenForm(token, 0, L"");
    }
}

bool isEmpty(IResult* result, int token) {
    const wchar_t* form = result->getWrittenForm(token, 0);
    return form && !*form;
}

/// Joins neighbouring empty tokens into a single break. Tokens with further alternatives stay.
void joinBreaks(IResult* result, int token) {
    while (isEmpty(result, token) && isEmpty(result, token + 1)) {
        if (result->getAlternativesCount(token + 1) == 1) {
            result->deleteToken(token + 1);
        } else if (result->getAlternativesCount(token) == 1) {
            result->deleteToken(token);
        } else {
            return;
        }
    }
}

/// Whether the token exists and can be replaced by a mark or a gap.
bool isBlank(const wchar_t* form) { return form && (!*form || form == kGap); }

/// Puts a gap before a token, or in its place if the token is blank.
void insertGap(IResult* result, int token, bool hasDelimiters) {
    if (!isBlank(result->getWrittenForm(token, 0))) {
        insertWord(result, token, kGap.data());
    } else if (!hasDelimiters) {
        // In plain text an empty token can't be seen, so it must become a gap. With delimiters, it
        // shows the break itself.
        result->setWrittenForm(token, 0, kGap.data());
    }
}

/// Puts a mark behind a sentence, unless its last word has one. Between this word and `token`,
/// there may be tokens that are left out, and line breaks. Returns the new end of the sentence.
int endSentence(IResult* result, int lastWord, int token, bool isQuestion) {
    const std::wstring_view text = viewOf(result->getWrittenForm(lastWord, 0));
    const wchar_t end = text.empty() ? L'\0' : text.back();
    const bool isMisread = end == L'.' && isQuestion && text.size() > 1;
    if (!isMisread && end && std::wstring_view(L".,:：;?!").find(end) != std::wstring_view::npos)
        return lastWord;

    const wchar_t* mark = isQuestion ? L"?" : L".";
    for (int i = lastWord + 1; i <= token; ++i) {
        if (!isText(result->getWrittenForm(i, 0), kLineBreak)) continue;
        insertWord(result, i, mark);
        return token + 1;
    }
    if (isBlank(result->getWrittenForm(token + 1, 0))) {
        result->setWrittenForm(token + 1, 0, mark);
    } else {
        insertWord(result, token + 1, mark);
    }
    return token + 1;
}

}  // namespace

void ResultFilter::translate_EnglishTranslation_1(IResult* result) {
    for (int t = 0; t < result->getTokensCount(); ++t) {
        for (int a = 0; const wchar_t* form = result->getWrittenForm(t, a); ++a) {
            if (!*form || std::wstring_view(L"@_%i").find(*form) == std::wstring_view::npos)
                continue;
            const String word = translateWord(form);
            if (word != form) result->setWrittenForm(t, a, word.getText());
        }
    }
}

void ResultFilter::translate_EnglishTranslation_2(IResult* result) {
    // Line breaks don't belong to sentences.
    const auto isNoWord = [&](int token) {
        const std::wstring_view form = viewOf(result->getWrittenForm(token, 0));
        return form == kLineBreak || isDropped(form);
    };
    // Returns the last token up to this one that is a word, a mark or a gap, or -1.
    const auto lastSeen = [&](int token) {
        while (token >= 0 && isNoWord(token)) --token;
        return token;
    };
    // Returns the first text from this token on that will be seen, or null.
    const auto nextSeen = [&](int token) {
        const wchar_t* form = result->getWrittenForm(token, 0);
        while (form && (!*form || isNoWord(token))) form = result->getWrittenForm(++token, 0);
        return form;
    };
    int capitals = 1;  // How many tokens from this one on begin with a capital letter.
    bool isQuestion = false;
    for (int t = 0; t < result->getTokensCount(); ++t) {
        // A sentence begins with the first word that will be seen.
        if (isNoWord(t)) continue;
        joinBreaks(result, t);
        if (capitals > 0 && startSentence(result, t)) isQuestion = true;

        String text = result->getWrittenForm(t, 0);
        if (text.endsWith(L".")) {
            int next = t + 1;
            while (isDropped(viewOf(result->getWrittenForm(next, 0)))) ++next;
            // "a.m., full stop" must give a single dot.
            if (isText(result->getWrittenForm(next, 0), kFullStop)) {
                removeWord(result, next);
                text += kGap;
                isQuestion = false;
            }
        }
        if (text.isEmpty() || text.endsWith(kGap)) {
            int end = t - 1;
            if (text.length() > static_cast<int>(kGap.size())) {
                text.remove(text.length() - static_cast<int>(kGap.size()), text.length());
                result->setWrittenForm(t, 0, text.getText());
                end = t;
            }
            // There is no sentence to end if no visible word came since the last break, as when
            // "new paragraph" was said twice.
            const int seen = lastSeen(end);
            if (seen >= 0 && !isBlank(result->getWrittenForm(seen, 0))) {
                end = endSentence(result, seen, end, isQuestion);
                // A gap is only needed if words follow, and if there isn't one already.
                const wchar_t* next = nextSeen(end + 1);
                if (next && next != kGap)
                    insertGap(result, end + 1, properties_.delimiterInsertionEnabled);
            }
            isQuestion = false;
            capitals = 2;
        }
        if (capitals > 0) --capitals;
    }

    const int last = result->getTokensCount() - 1;
    const int seen = lastSeen(last);
    const wchar_t* form = seen >= 0 ? result->getWrittenForm(seen, 0) : nullptr;
    if (form && !isBlank(form)) endSentence(result, seen, last, isQuestion);
}

}  // namespace filter
