#pragma once

class IResult;

/// Turns a recognition result into a text for people to read. Texts are UTF-32 and end in 0;
/// lengths are numbers of characters. Only one thread at a time may use a filter.
///
/// Hosts call the operations by their order, so it must not change.
class IResultFilter {
public:
    virtual ~IResultFilter() = default;

    virtual int incrRefCount() = 0;
    virtual int decrRefCount() = 0;  ///< Deletes the filter when no reference is left.

    /// With a text: translates it, keeps the output, copies what fits to out unless that is null,
    /// and returns the output's length + 1, or 0 when the translation failed.
    /// Without a text: copies the kept output to out and returns its length + 1, or 0 when it
    /// doesn't fit.
    virtual int translate(const wchar_t* text, wchar_t* out, int len) = 0;
    /// Rewrites the result in place.
    virtual int translate(IResult* result) = 0;

    virtual int getPropertyCount() = 0;
    virtual const wchar_t* getPropertyName(int index) = 0;  ///< Counted from 1.
    /// Returns an empty text for an unknown name. The text is valid until the next call.
    virtual const wchar_t* getProperty(const wchar_t* name) = 0;
    /// Returns 1, or 0 when the name is unknown or the value isn't allowed. Then nothing changes.
    virtual int setProperty(const wchar_t* name, const wchar_t* value) = 0;
};
