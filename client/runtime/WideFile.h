#pragma once

#include <cstdio>

/// `fopen` for wide texts, in the encoding of the system's locale. Null also when that lacks a
/// character, or when the name has more than 255 bytes or the mode more than 15: cut texts would
/// mean another file.
std::FILE* _wfopen(const wchar_t* name, const wchar_t* mode);
