/*
 * Converts both wide texts to bytes in fixed buffers and opens the file only when both fit whole.
 */
#include "client/runtime/WideFile.h"

#include <cstddef>
#include <cstdlib>

namespace {

template <std::size_t size>
bool toBytes(const wchar_t* text, char (&out)[size]) {
    // A result of `size` means there was no room for the final zero.
    return text && std::wcstombs(out, text, size) < size;  // The largest number is a failure.
}

}  // namespace

std::FILE* _wfopen(const wchar_t* name, const wchar_t* mode) {
    char nameBytes[256];
    char modeBytes[16];
    if (!toBytes(name, nameBytes) || !toBytes(mode, modeBytes)) return nullptr;
    return std::fopen(nameBytes, modeBytes);
}
