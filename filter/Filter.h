#pragma once

// The result text filter for hosts in C and C++. Texts are UTF-32 and end in 0; lengths and buffer
// sizes count characters.
//
//     IResultFilter* filter = createFilter(NULL);
//     setProperty(filter, L"Language", L"en");
//     wchar_t text[256];
//     translate(filter, L"how|are|you", text, 256);  // "How are you?"
//     disposeFilter(filter);

#ifdef __cplusplus
class IResultFilter;
extern "C" {
#else
#include <stddef.h>
typedef struct IResultFilter IResultFilter;
#endif

/// Makes a filter; free it with `disposeFilter`. Returns null when there is no memory. With the
/// mode "pre", the text keeps its form, with delimiters, alternatives and fillers. With "post",
/// numbers aren't changed. With any other mode, or null, the result is plain text.
IResultFilter* createFilter(const wchar_t* mode);
int disposeFilter(IResultFilter* filter);

/// With a text: translates it, keeps the output, copies what fits to out unless that is null, and
/// returns the output's length + 1, or 0 when the translation failed.
/// Without a text: copies the kept output to out and returns its length + 1, or 0 when it doesn't
/// fit.
int translate(IResultFilter* filter, const wchar_t* text, wchar_t* out, int len);

/// Returns 1, or 0 when the name is unknown or the value isn't allowed. Null counts as an empty
/// value.
int setProperty(IResultFilter* filter, const wchar_t* name, const wchar_t* value);
/// Returns 1, or 0 when the buffer is missing or too small for the whole value.
int getProperty(IResultFilter* filter, const wchar_t* name, wchar_t* buf, int len);

int getNumOfProperty(void);
/// Writes the name of a property, counted from 1, into the buffer. Returns 1, or -1 without a
/// buffer, -2 when there is no such property, -3 when the buffer has room for fewer than 64
/// characters.
int getPropertyName(int index, wchar_t* buf, int len);

#ifdef __cplusplus
}
#endif
