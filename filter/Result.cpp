/*
 * Builds a table of tokens from delimited text and lets callers read and change it by index. The
 * constructor cuts the text and hands each alternative to parseFields. Spoken form, attribute and
 * data items lie one after another in a single block, which entries can share and which is
 * therefore replaced, never edited. The functions for single alternatives look them up with find
 * and report an index outside the table by their return value.
 */
#include "filter/Result.h"

#include <algorithm>

#include "filter/StringTokenizer.h"

namespace filter {

namespace {

constexpr int kMaxDataItems = 16;

// A negative item has to be refused, too: item -1 plus kData would be index 1, which is the
// attribute.
bool isDataItem(int item) { return item >= 0 && item < kMaxDataItems; }

/// Reads an alternative. Missing fields are taken from the token's first alternative, if there is
/// one.
ResultEntry parseFields(std::wstring_view text, wchar_t delimiter, bool keepAttribute,
                        const ResultEntry* first, Room& room) {
    StringTokenizer fields(text, delimiter);
    const auto nextField = [&] {
        return fields.hasMoreTokens() ? fields.nextToken() : std::wstring_view();
    };
    ResultEntry entry;
    if (first) entry = {{}, first->confidence, first->startTime, first->endTime, first->texts};

    std::wstring_view written = nextField();
    std::wstring_view attribute;
    if (keepAttribute) {
        // The last backslash starts the attribute: word\N gives the written form word and the
        // attribute \N. A word whose only backslash comes first stays whole.
        const std::size_t backslash = written.rfind(L'\\');
        if (backslash != std::wstring_view::npos && backslash > 0) {
            attribute = written.substr(backslash);
            written = written.substr(0, backslash);
        }
    }
    entry.writtenForm = written;
    if (const std::wstring_view field = nextField(); !field.empty()) {
        const float confidence = _wtof(field);
        if (confidence != -1.0F) entry.confidence = confidence;
    }
    for (int* target : {&entry.startTime, &entry.endTime}) {
        const std::wstring_view field = nextField();
        const int time = field.empty() ? -1 : _wtoi(field);
        if (time != -1) *target = time;
    }

    String texts;
    texts.ensureCapacity(static_cast<int>(text.size()) + 2);
    const auto addText = [&](std::wstring_view item) {
        texts += item;
        texts += L'\0';
    };
    // The order of these calls fixes the indexes that getText counts by: spoken form 0, attribute
    // 1, data items from 2.
    addText(nextField());
    addText(attribute);
    int item = ResultEntry::kData;
    for (; fields.hasMoreTokens() && item < ResultEntry::kData + kMaxDataItems; ++item)
        addText(fields.nextToken());
    // Goes on where this alternative's own items ended. If the first alternative has three items
    // and this one has one, items 1 and 2 are inherited.
    for (; const wchar_t* inherited = first ? first->getText(item) : nullptr; ++item) {
        // Inherited text isn't in this alternative's input, and many alternatives can repeat it,
        // so it is charged to the room.
        room.spend(viewOf(inherited).size());
        addText(inherited);
    }
    // A length of 2 means two empty texts, which need no block. Equal texts keep the shared
    // pointer, since hasSameFields compares pointers and would take a fresh copy for a different
    // value.
    if (!entry.texts ? texts.length() > ResultEntry::kData : texts != *entry.texts)
        entry.texts = std::make_shared<const String>(std::move(texts));
    return entry;
}

}  // namespace

// Steps over one terminated text per index. If the block holds a, an empty text and x, index 2
// gives x, and index 3 reaches the end and gives null. The pointer lies inside the block.
const wchar_t* ResultEntry::getText(int index) const {
    if (!texts) return index < kData ? L"" : nullptr;
    const wchar_t* text = texts->getText();
    const wchar_t* const end = text + texts->length();
    for (; index > 0 && text != end; --index) text += viewOf(text).size() + 1;
    return text == end ? nullptr : text;
}

// Writes a new block with all texts up to the index, so setting index 4 of an entry without texts
// also creates 0 to 3. The old block is released last, since the given text may lie in it.
void ResultEntry::setText(int index, std::wstring_view text) {
    if (isText(getText(index), text)) return;
    String changed;
    for (int i = 0; i < kData || i <= index || getText(i); ++i) {
        changed += i == index ? text : viewOf(getText(i));
        changed += L'\0';
    }
    texts = std::make_shared<const String>(std::move(changed));
}

// Later alternatives get a pointer to the first one for their missing fields. parseFields has
// finished with it before the list changes.
Result::Result(std::wstring_view text, wchar_t tokenDelimiter, wchar_t alternativeDelimiter,
               wchar_t fieldDelimiter, bool keepAttribute, Room& room) {
    StringTokenizer tokens(text, tokenDelimiter);
    tokens_.ensureCapacity(tokens.countTokens());
    while (tokens.hasMoreTokens()) {
        StringTokenizer pieces(tokens.nextToken(), alternativeDelimiter);
        List<ResultEntry> alternatives;
        alternatives.ensureCapacity(pieces.countTokens());
        while (pieces.hasMoreTokens())
            alternatives.add(parseFields(pieces.nextToken(), fieldDelimiter, keepAttribute,
                                         alternatives.isEmpty() ? nullptr : &alternatives[0],
                                         room));
        tokens_.add(std::move(alternatives));
    }
}

ResultEntry* Result::find(int token, int alternative) {
    if (!hasToken(token) || alternative < 0 || alternative >= tokens_[token].count())
        return nullptr;
    return &tokens_[token][alternative];
}

const wchar_t* Result::getText(int token, int alternative, int index) {
    const ResultEntry* entry = find(token, alternative);
    return entry ? entry->getText(index) : nullptr;
}

int Result::setText(int token, int alternative, int index, const wchar_t* text) {
    ResultEntry* entry = find(token, alternative);
    if (!entry) return 0;
    entry->setText(index, viewOf(text));
    return 1;
}

template <class T>
int Result::set(int token, int alternative, T ResultEntry::*field, T value) {
    ResultEntry* entry = find(token, alternative);
    if (!entry) return 0;
    entry->*field = std::move(value);
    return 1;
}

int Result::incrRefCount() { return ++refCount_; }

int Result::decrRefCount() {
    // Copied first, because the member is gone after the delete. A Result that isn't on the heap
    // must not get here with a count of 1.
    const int count = --refCount_;
    if (count == 0) delete this;
    return count;
}

// An index equal to the count appends. The new token has no alternatives, so getWrittenForm
// returns null until one is inserted.
int Result::insertToken(int token) {
    if (token != tokens_.count() && !hasToken(token)) return 0;
    tokens_.add(token, {});
    return 1;
}

int Result::deleteToken(int token) {
    if (!hasToken(token)) return 0;
    tokens_.remove(token);
    return 1;
}

int Result::clearTokens() {
    tokens_.clear();
    return 1;
}

// Joins the first alternatives of the range into one token and drops the others. The confidence is
// the highest one, the start time and data items come from the first token, and the end time from
// the last. If last isn't behind first, nothing changes and the call succeeds.
int Result::combineTokens(int first, int last) {
    if (last <= first) return 1;
    if (!hasToken(first) || !hasToken(last)) return 0;

    ResultEntry combined;
    String spokenForm;
    for (int i = first; i <= last; ++i) {
        const ResultEntry* entry = find(i, 0);
        if (!entry) continue;
        combined.writtenForm += entry->writtenForm;
        spokenForm += entry->getText(ResultEntry::kSpokenForm);
        combined.confidence = std::max(combined.confidence, entry->confidence);
    }
    if (const ResultEntry* start = find(first, 0)) {
        combined.startTime = start->startTime;
        // This has to come before setText, or it would overwrite the joined spoken form.
        combined.texts = start->texts;
    }
    combined.setText(ResultEntry::kSpokenForm, spokenForm);
    combined.setText(ResultEntry::kAttribute, {});
    if (const ResultEntry* end = find(last, 0)) {
        combined.endTime = end->endTime;
        // The second item belongs to the end of the joined words, all others to their beginning.
        constexpr int kSecondItem = ResultEntry::kData + 1;
        const wchar_t* item = end->getText(kSecondItem);
        if (item && combined.getText(kSecondItem)) combined.setText(kSecondItem, item);
    }

    List<ResultEntry> alternatives;
    alternatives.add(std::move(combined));
    // Nothing may read start, end or item from here on, since they point into the old tokens. For
    // tokens 2 to 5, three are removed from 3 on.
    tokens_.remove(first + 1, last - first);
    tokens_[first] = std::move(alternatives);
    return 1;
}

// Arguments that are null or -1 are taken from the present first alternative, even when the new
// one goes in front of it. An empty text isn't missing: it clears the spoken form or the
// attribute.
int Result::insertAlternative(int token, int alternative, const wchar_t* writtenForm,
                              float confidence, int startTime, int endTime,
                              const wchar_t* spokenForm, const wchar_t* attribute) {
    if (!hasToken(token) || alternative < 0 || alternative > tokens_[token].count()) return 0;

    // The entry is completed before the table changes, since the given texts may lie in the table.
    ResultEntry entry;
    if (const ResultEntry* first = find(token, 0)) {
        entry = {{}, first->confidence, first->startTime, first->endTime, first->texts};
        if (!writtenForm) entry.writtenForm = first->writtenForm;
    }
    if (writtenForm) entry.writtenForm = writtenForm;
    if (confidence != -1.0F) entry.confidence = confidence;
    if (startTime != -1) entry.startTime = startTime;
    if (endTime != -1) entry.endTime = endTime;
    if (spokenForm) entry.setText(ResultEntry::kSpokenForm, spokenForm);
    if (attribute) entry.setText(ResultEntry::kAttribute, attribute);
    tokens_[token].add(alternative, std::move(entry));
    return 1;
}

int Result::deleteAlternative(int token, int alternative) {
    if (!find(token, alternative)) return 0;
    tokens_[token].remove(alternative);
    return 1;
}

int Result::clearAlternatives(int token) {
    if (!hasToken(token)) return 0;
    // The token itself stays, so the indexes of the tokens behind it don't change.
    tokens_[token].clear();
    return 1;
}

const wchar_t* Result::getWrittenForm(int token, int alternative) {
    const ResultEntry* entry = find(token, alternative);
    return entry ? entry->writtenForm.getText() : nullptr;
}

int Result::setWrittenForm(int token, int alternative, const wchar_t* text) {
    return set(token, alternative, &ResultEntry::writtenForm, String(text));
}

float Result::getConfidence(int token, int alternative) {
    const ResultEntry* entry = find(token, alternative);
    // -2 means that there is no such alternative, while -1 is a stored value that is missing.
    return entry ? entry->confidence : -2.0F;
}

int Result::setConfidence(int token, int alternative, float confidence) {
    return set(token, alternative, &ResultEntry::confidence, confidence);
}

int Result::getStartTime(int token, int alternative) {
    const ResultEntry* entry = find(token, alternative);
    return entry ? entry->startTime : -2;
}

int Result::setStartTime(int token, int alternative, int time) {
    return set(token, alternative, &ResultEntry::startTime, time);
}

int Result::getEndTime(int token, int alternative) {
    const ResultEntry* entry = find(token, alternative);
    return entry ? entry->endTime : -2;
}

int Result::setEndTime(int token, int alternative, int time) {
    return set(token, alternative, &ResultEntry::endTime, time);
}

const wchar_t* Result::getSpokenForm(int token, int alternative) {
    return getText(token, alternative, ResultEntry::kSpokenForm);
}

int Result::setSpokenForm(int token, int alternative, const wchar_t* text) {
    return setText(token, alternative, ResultEntry::kSpokenForm, text);
}

const wchar_t* Result::getData(int token, int alternative, int item) {
    return isDataItem(item) ? getText(token, alternative, ResultEntry::kData + item) : nullptr;
}

int Result::setData(int token, int alternative, int item, const wchar_t* text) {
    return isDataItem(item) ? setText(token, alternative, ResultEntry::kData + item, text) : 0;
}

const wchar_t* Result::getAttribute(int token, int alternative) {
    return getText(token, alternative, ResultEntry::kAttribute);
}

int Result::setAttribute(int token, int alternative, const wchar_t* text) {
    return setText(token, alternative, ResultEntry::kAttribute, text);
}

int Result::getTokensCount() { return tokens_.count(); }

// 0 can mean an unknown token as well as one without alternatives.
int Result::getAlternativesCount(int token) { return hasToken(token) ? tokens_[token].count() : 0; }

}  // namespace filter
