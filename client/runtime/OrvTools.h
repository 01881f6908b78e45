#pragma once

namespace ORV {

/// Tools of the client and the host. Texts of length 0 go up to their NUL; conversions refuse what
/// does not fit together with its NUL. Arrays from the `...WithMemoryAlloc` forms belong to the
/// caller, who deletes them with `delete[]`.
class OrvTools {
public:
    /// Reverses the bytes of each whole group of this width.
    static void changeEndian(char* data, int byteCount, int width);

    static unsigned char linear2ulaw(short sample);
    static short ulaw2linear(unsigned char code);
    static unsigned char linear2alaw(short sample);
    static short alaw2linear(unsigned char code);

    /// Milliseconds of the wall clock, which wrap; for differences.
    static unsigned int getCurrentTime();

    // Destination sizes count wide characters or bytes.
    static bool Unicode2SJIS(const wchar_t* text, int length, char* out, int size);
    static char* Unicode2SJISWithMemoryAlloc(const wchar_t* text, int length);
    static bool SJIS2Unicode(const char* text, int length, wchar_t* out, int size);
    static wchar_t* SJIS2UnicodeWithMemoryAlloc(const char* text, int length);
    static bool Unicode2UTF8(const wchar_t* text, int length, char* out, int size);
    static char* Unicode2UTF8WithMemoryAlloc(const wchar_t* text, int length);
    static bool UTF82Unicode(const char* text, int length, wchar_t* out, int size);
    static wchar_t* UTF82UnicodeWithMemoryAlloc(const char* text, int length);
    static bool SJIS2UTF8(const char* text, int length, char* out, int size);
    static char* SJIS2UTF8WithMemoryAlloc(const char* text, int length);
    static bool UTF82SJIS(const char* text, int length, char* out, int size);
    static char* UTF82SJISWithMemoryAlloc(const char* text, int length);

    /// The hardware addresses of the network interfaces in use, joined by "+", eth0 first.
    /// `maximum` is how many at most; below 1 means all. Once it has found some, it always gives
    /// the same answer.
    static const char* getMACAddress(int maximum);
    static const char* getComputerName();

    static void* loadLibrary(const char* name);
    static void* getProcAddress(void* library, const char* symbol);
    static bool freeLibrary(void* library);

    /// The size of the Base64 text for so many bytes, with the final NUL.
    static int encodeBase64GetRequiredLength(int byteCount);
    /// `size` has the room in `out`, and receives what was written or, when the call is refused,
    /// the size that is needed.
    static bool encodeBase64(const unsigned char* data, int byteCount, char* out, int* size);
    /// The room for the bytes that a Base64 text can hold. 0 for a length that is no multiple of 4.
    static int decodeBase64GetRequiredLength(const char* text, int length);
    /// Stops at the first character that isn't Base64. `size` as above.
    static bool decodeBase64(const char* text, int length, unsigned char* out, int* size);
};

}  // namespace ORV
