#pragma once

#include <memory>

#include "filter/IResult.h"
#include "filter/List.h"
#include "filter/Room.h"
#include "filter/String.h"

namespace filter {

/// An alternative of a token. -1 stands for a missing value.
struct ResultEntry {
    /// The texts besides the written form. The attribute begins with a backslash. Data items are
    /// never shortened, since a 64-bit number without its end would be a different one.
    enum Text { kSpokenForm, kAttribute, kData };

    /// The texts from `kData` on are data items. Returns null behind the last one.
    const wchar_t* getText(int index) const;
    void setText(int index, std::wstring_view text);
    /// Whether all values except the written form are the same.
    bool hasSameFields(const ResultEntry& other) const {
        return confidence == other.confidence && startTime == other.startTime &&
               endTime == other.endTime && texts == other.texts;
    }

    String writtenForm;
    float confidence = -1.0F;
    int startTime = -1;  // In the unit that the caller uses.
    int endTime = -1;
    // All texts, each with a 0 at its end, or null when there are none. Alternatives that inherit
    // them share them.
    std::shared_ptr<const String> texts;
};

/// The filter's own result, which it reads from a text with delimiters. The class is hidden, so
/// that a host's class of the same name can't replace its functions.
class __attribute__((visibility("hidden"))) Result final : public IResult {
public:
    /// Cuts the text into tokens, these into alternatives, and these into fields: written form,
    /// confidence, start time, end time, spoken form, data items.
    Result(std::wstring_view text, wchar_t tokenDelimiter, wchar_t alternativeDelimiter,
           wchar_t fieldDelimiter, bool keepAttribute, Room& room);

    int countTokens() const { return tokens_.count(); }
    const List<ResultEntry>& getAlternatives(int token) const { return tokens_[token]; }

    int incrRefCount() override;
    int decrRefCount() override;
    int insertToken(int token) override;
    int deleteToken(int token) override;
    int clearTokens() override;
    int combineTokens(int first, int last) override;
    int insertAlternative(int token, int alternative, const wchar_t* writtenForm, float confidence,
                          int startTime, int endTime, const wchar_t* spokenForm,
                          const wchar_t* attribute) override;
    int deleteAlternative(int token, int alternative) override;
    int clearAlternatives(int token) override;
    const wchar_t* getWrittenForm(int token, int alternative) override;
    int setWrittenForm(int token, int alternative, const wchar_t* text) override;
    float getConfidence(int token, int alternative) override;
    int setConfidence(int token, int alternative, float confidence) override;
    int getStartTime(int token, int alternative) override;
    int setStartTime(int token, int alternative, int time) override;
    int getEndTime(int token, int alternative) override;
    int setEndTime(int token, int alternative, int time) override;
    const wchar_t* getSpokenForm(int token, int alternative) override;
    int setSpokenForm(int token, int alternative, const wchar_t* text) override;
    const wchar_t* getData(int token, int alternative, int item) override;
    int setData(int token, int alternative, int item, const wchar_t* text) override;
    const wchar_t* getAttribute(int token, int alternative) override;
    int setAttribute(int token, int alternative, const wchar_t* text) override;
    int getTokensCount() override;
    int getAlternativesCount(int token) override;

private:
    bool hasToken(int token) const { return token >= 0 && token < tokens_.count(); }
    ResultEntry* find(int token, int alternative);
    const wchar_t* getText(int token, int alternative, int index);
    int setText(int token, int alternative, int index, const wchar_t* text);
    template <class T>
    int set(int token, int alternative, T ResultEntry::*field, T value);

    int refCount_ = 0;
    List<List<ResultEntry>> tokens_;
};

}  // namespace filter
