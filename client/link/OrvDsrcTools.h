#pragma once

#include <cstdint>

namespace ORV {

/// A running MD5 digest (RFC 1321).
struct md5_context {
    std::uint64_t count;  ///< Of the bytes so far.
    std::uint32_t state[4];
    unsigned char block[64];
};

void md5_reset(md5_context* context);
void md5_update(md5_context* context, const char* data, int length);
/// Writes 16 bytes.
void md5_finish(md5_context* context, char* digest);
/// Takes in one block of 64 bytes.
void md5_process(md5_context* context, const char* block);

/// What a session with the recognition server needs.
class OrvDsrcTools {
public:
    /// The text as hexadecimal digits that hide it at a glance, but protect nothing. The caller
    /// deletes the array.
    static char* encodeStringWithMemoryAlloc(const char* text);
    /// Empty when the digits are damaged. The caller deletes the array.
    static char* decodeStringWithMemoryAlloc(const char* hex);

    /// A random number that can't be foretold, as the digest login needs it.
    static short random();

    /// Writes 16 bytes and returns `digest`.
    static char* md5_data(const char* data, int length, char* digest);
    /// Writes bytes as lower-case hexadecimal digits, as many as `out` has room for.
    static char* md5_data2string(const char* bytes, int count, char* out, int outSize);
    /// Writes the text's MD5 digest: 32 digits and a NUL.
    static char* md5_string(const char* text, char* out);
};

}  // namespace ORV
