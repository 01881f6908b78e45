#include "filter/Result.h"

#include <algorithm>

#include "filter/StringTokenizer.h"

namespace {

constexpr int kMaxDataItems = 16;

void parseFields(std::wstring_view text, wchar_t delimiter, bool keepAttribute,
                 ResultEntry& entry) {
    StringTokenizer fields(text, delimiter);
    std::wstring_view written = fields.nextToken();
    std::wstring_view attribute;
    if (keepAttribute) {
        const std::size_t backslash = written.rfind(L'\\');
        if (backslash != std::wstring_view::npos && backslash > 0) {
            attribute = written.substr(backslash);
            written = written.substr(0, backslash);
        }
    }
    entry.writtenForm = written;
    entry.attribute = attribute;

    for (int i = 1; fields.hasMoreTokens() && i < 5 + kMaxDataItems; ++i) {
        const std::wstring_view field = fields.nextToken();
        if (i >= 5) {
            entry.setData(i - 5, field);
        } else if (i == 4) {
            entry.spokenForm = field;
        } else if (!field.empty()) {
            // A number that says "not given" leaves what the first alternative gave.
            if (i == 1) {
                const float confidence = _wtof(field);
                if (confidence != -1.0F) entry.confidence = confidence;
            } else {
                const int time = _wtoi(field);
                if (time != -1) (i == 2 ? entry.startTime : entry.endTime) = time;
            }
        }
    }
}

}  // namespace

const wchar_t* ResultEntry::getData(int item) const {
    if (item < 0 || item >= static_cast<int>(data.size())) return nullptr;
    const auto& text = data[static_cast<std::size_t>(item)];
    return text ? text->getText() : L"";
}

void ResultEntry::setData(int item, std::wstring_view text) {
    const auto index = static_cast<std::size_t>(item);
    std::shared_ptr<const String> shared;
    if (!text.empty()) shared = std::make_shared<const String>(text);
    if (index >= data.size()) data.resize(index + 1);
    data[index] = std::move(shared);
}

Result::Result(std::wstring_view text, wchar_t tokenDelimiter, wchar_t alternativeDelimiter,
               wchar_t fieldDelimiter, bool keepAttribute) {
    StringTokenizer tokens(text, tokenDelimiter);
    tokens_.ensureCapacity(tokens.countTokens());
    while (tokens.hasMoreTokens()) {
        StringTokenizer pieces(tokens.nextToken(), alternativeDelimiter);
        List<ResultEntry> alternatives;
        alternatives.ensureCapacity(pieces.countTokens());
        while (pieces.hasMoreTokens()) {
            ResultEntry entry;
            if (!alternatives.isEmpty()) {
                const ResultEntry& first = alternatives[0];
                entry.confidence = first.confidence;
                entry.startTime = first.startTime;
                entry.endTime = first.endTime;
                entry.data = first.data;
            }
            parseFields(pieces.nextToken(), fieldDelimiter, keepAttribute, entry);
            alternatives.add(std::move(entry));
        }
        tokens_.add(std::move(alternatives));
    }
}

ResultEntry* Result::find(int token, int alternative) {
    if (!hasToken(token) || alternative < 0 || alternative >= tokens_[token].count())
        return nullptr;
    return &tokens_[token][alternative];
}

const wchar_t* Result::get(int token, int alternative, String ResultEntry::*field) {
    const ResultEntry* entry = find(token, alternative);
    return entry ? (entry->*field).getText() : nullptr;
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
    const int count = --refCount_;
    if (count == 0) delete this;
    return count;
}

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

int Result::combineTokens(int first, int last) {
    if (last <= first) return 1;
    if (!hasToken(first) || !hasToken(last)) return 0;

    ResultEntry combined;
    for (int i = first; i <= last; ++i) {
        const ResultEntry* entry = find(i, 0);
        if (!entry) continue;
        combined.writtenForm += entry->writtenForm;
        combined.spokenForm += entry->spokenForm;
        combined.confidence = std::max(combined.confidence, entry->confidence);
    }
    if (const ResultEntry* start = find(first, 0)) {
        combined.startTime = start->startTime;
        combined.data = start->data;
    }
    if (const ResultEntry* end = find(last, 0)) {
        combined.endTime = end->endTime;
        // The second item belongs to the end of the words, the others to their start.
        if (end->data.size() > 1 && combined.data.size() > 1) combined.data[1] = end->data[1];
    }

    List<ResultEntry> alternatives;
    alternatives.add(std::move(combined));
    tokens_.remove(first + 1, last - first);
    tokens_[first] = std::move(alternatives);
    return 1;
}

int Result::insertAlternative(int token, int alternative, const wchar_t* writtenForm,
                              float confidence, int startTime, int endTime,
                              const wchar_t* spokenForm, const wchar_t* attribute) {
    if (!hasToken(token) || alternative < 0 || alternative > tokens_[token].count()) return 0;

    // Complete before the table changes: the texts may be the table's own.
    ResultEntry entry;
    if (const ResultEntry* first = find(token, 0)) {
        entry.confidence = first->confidence;
        entry.startTime = first->startTime;
        entry.endTime = first->endTime;
        entry.data = first->data;
        if (!writtenForm) entry.writtenForm = first->writtenForm;
        if (!spokenForm) entry.spokenForm = first->spokenForm;
        if (!attribute) entry.attribute = first->attribute;
    }
    if (writtenForm) entry.writtenForm = writtenForm;
    if (confidence != -1.0F) entry.confidence = confidence;
    if (startTime != -1) entry.startTime = startTime;
    if (endTime != -1) entry.endTime = endTime;
    if (spokenForm) entry.spokenForm = spokenForm;
    if (attribute) entry.attribute = attribute;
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
    tokens_[token].clear();
    return 1;
}

const wchar_t* Result::getWrittenForm(int token, int alternative) {
    return get(token, alternative, &ResultEntry::writtenForm);
}

int Result::setWrittenForm(int token, int alternative, const wchar_t* text) {
    return set(token, alternative, &ResultEntry::writtenForm, String(text));
}

float Result::getConfidence(int token, int alternative) {
    const ResultEntry* entry = find(token, alternative);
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
    return get(token, alternative, &ResultEntry::spokenForm);
}

int Result::setSpokenForm(int token, int alternative, const wchar_t* text) {
    return set(token, alternative, &ResultEntry::spokenForm, String(text));
}

const wchar_t* Result::getData(int token, int alternative, int item) {
    const ResultEntry* entry = find(token, alternative);
    return entry ? entry->getData(item) : nullptr;
}

int Result::setData(int token, int alternative, int item, const wchar_t* text) {
    ResultEntry* entry = find(token, alternative);
    if (!entry || item < 0 || item >= kMaxDataItems) return 0;
    entry->setData(item, viewOf(text));
    return 1;
}

const wchar_t* Result::getAttribute(int token, int alternative) {
    return get(token, alternative, &ResultEntry::attribute);
}

int Result::setAttribute(int token, int alternative, const wchar_t* text) {
    return set(token, alternative, &ResultEntry::attribute, String(text));
}

int Result::getTokensCount() { return tokens_.count(); }

int Result::getAlternativesCount(int token) { return hasToken(token) ? tokens_[token].count() : 0; }
