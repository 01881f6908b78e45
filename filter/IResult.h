#pragma once

/// A recognition result that the filter reads and changes. It is a row of tokens. Each token has
/// alternatives, the best one first. Tokens and alternatives are counted from 0. Texts are UTF-32
/// and end in 0. A text that is returned is valid until the result changes.
///
/// Hosts call the operations by their order, so it must not change.
class IResult {
public:
    virtual ~IResult() = default;

    virtual int incrRefCount() = 0;
    virtual int decrRefCount() = 0;  ///< Deletes the result when no reference is left.

    /// Changing operations return 1, or 0 when a place doesn't exist; nothing is changed then.
    virtual int insertToken(int token) = 0;  ///< The new token has no alternatives.
    virtual int deleteToken(int token) = 0;
    virtual int clearTokens() = 0;
    /// Joins the tokens `first` to `last` into one token with one alternative, which is made of
    /// their first alternatives.
    virtual int combineTokens(int first, int last) = 0;

    /// Inserts an alternative. If the token has alternatives already, the new one gets all missing
    /// values (a null text, a confidence of -1.0, a time of -1) and the data items from the first
    /// of them.
    virtual int insertAlternative(int token, int alternative, const wchar_t* writtenForm,
                                  float confidence, int startTime, int endTime,
                                  const wchar_t* spokenForm, const wchar_t* attribute) = 0;
    virtual int deleteAlternative(int token, int alternative) = 0;
    virtual int clearAlternatives(int token) = 0;

    /// For a token or alternative that doesn't exist, these return null as text, -2.0 as confidence
    /// and -2 as time.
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
    /// Returns null for items behind the last one that was set. There are 16 items at most.
    virtual const wchar_t* getData(int token, int alternative, int item) = 0;
    virtual int setData(int token, int alternative, int item, const wchar_t* text) = 0;
    virtual const wchar_t* getAttribute(int token, int alternative) = 0;
    virtual int setAttribute(int token, int alternative, const wchar_t* text) = 0;

    virtual int getTokensCount() = 0;
    virtual int getAlternativesCount(int token) = 0;
};
