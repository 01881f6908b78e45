#pragma once

/// A recognition result as the filter reads and rewrites it: a row of tokens, each with
/// alternatives, the preferred one first. Both are counted from 0. Texts are UTF-32 and end in 0;
/// one that is returned stays valid until the next change of the result.
///
/// The order of the operations is the binary interface.
class IResult {
public:
    virtual ~IResult() = default;

    virtual int incrRefCount() = 0;
    virtual int decrRefCount() = 0;  ///< Deletes the result when no reference is left.

    /// Changing operations return 1, or 0 when a place doesn't exist; nothing is changed then.
    virtual int insertToken(int token) = 0;  ///< The new token has no alternatives.
    virtual int deleteToken(int token) = 0;
    virtual int clearTokens() = 0;
    /// Makes one token with one alternative of the first alternatives of a range.
    virtual int combineTokens(int first, int last) = 0;

    /// In a token that has alternatives, what is not given (a null text, a confidence of -1.0, a
    /// time of -1) comes from its first one, and so do the data items.
    virtual int insertAlternative(int token, int alternative, const wchar_t* writtenForm,
                                  float confidence, int startTime, int endTime,
                                  const wchar_t* spokenForm, const wchar_t* attribute) = 0;
    virtual int deleteAlternative(int token, int alternative) = 0;
    virtual int clearAlternatives(int token) = 0;

    /// Of a place that doesn't exist, texts are null, a confidence is -2.0 and a time -2.
    virtual const wchar_t* getWrittenForm(int token, int alternative) = 0;
    virtual int setWrittenForm(int token, int alternative, const wchar_t* text) = 0;
    virtual float getConfidence(int token, int alternative) = 0;
    virtual int setConfidence(int token, int alternative, float confidence) = 0;
    virtual int getStartTime(int token, int alternative) = 0;
    virtual int setStartTime(int token, int alternative, int time) = 0;
    virtual int getEndTime(int token, int alternative) = 0;
    virtual int setEndTime(int token, int alternative, int time) = 0;
    virtual const wchar_t* getSpokenForm(int token, int alternative) = 0;
    virtual int setSpokenForm(int token, int alternative, const wchar_t* text) = 0;
    /// Null also for an item after the last one that was set. There are 16 at most.
    virtual const wchar_t* getData(int token, int alternative, int item) = 0;
    virtual int setData(int token, int alternative, int item, const wchar_t* text) = 0;
    virtual const wchar_t* getAttribute(int token, int alternative) = 0;
    virtual int setAttribute(int token, int alternative, const wchar_t* text) = 0;

    virtual int getTokensCount() = 0;
    virtual int getAlternativesCount(int token) = 0;
};
