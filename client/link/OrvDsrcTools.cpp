#include "client/link/OrvDsrcTools.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <random>

#include "client/runtime/ScrambleKey.h"

namespace ORV {

// MD5

namespace {

constexpr std::uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

std::uint32_t readLittleEndian(const unsigned char* p) {
    return p[0] | p[1] << 8 | p[2] << 16 | static_cast<std::uint32_t>(p[3]) << 24;
}

}  // namespace

void md5_reset(md5_context* context) {
    *context = {0, {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, {}};
}

void md5_process(md5_context* context, const char* block) {
    std::uint32_t x[16];
    for (int i = 0; i < 16; ++i) {
        x[i] = readLittleEndian(reinterpret_cast<const unsigned char*>(block) + 4 * i);
    }
    auto [a, b, c, d] = context->state;
    for (int i = 0; i < 64; ++i) {
        std::uint32_t f;
        int k;
        switch (i / 16) {
            case 0:
                f = (b & c) | (~b & d), k = i;
                break;
            case 1:
                f = (d & b) | (~d & c), k = 5 * i + 1;
                break;
            case 2:
                f = b ^ c ^ d, k = 3 * i + 5;
                break;
            default:
                f = c ^ (b | ~d), k = 7 * i;
                break;
        }
        const std::uint32_t sum = a + f + kSines[i] + x[k % 16];
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, kShifts[i / 16][i % 4]);
    }
    context->state[0] += a;
    context->state[1] += b;
    context->state[2] += c;
    context->state[3] += d;
}

void md5_update(md5_context* context, const char* data, int length) {
    if (length <= 0) return;
    auto rest = static_cast<std::size_t>(length);
    std::size_t used = context->count % 64;
    context->count += rest;
    while (used + rest >= 64) {
        const std::size_t n = 64 - used;
        if (used == 0) {
            md5_process(context, data);
        } else {
            std::memcpy(context->block + used, data, n);
            md5_process(context, reinterpret_cast<const char*>(context->block));
        }
        data += n;
        rest -= n;
        used = 0;
    }
    std::memcpy(context->block + used, data, rest);
}

void md5_finish(md5_context* context, char* digest) {
    const std::uint64_t bits = context->count * 8;
    constexpr char padding[64] = {'\x80'};
    md5_update(context, padding, 64 - static_cast<int>((context->count + 8) % 64));
    char length[8];
    for (int i = 0; i < 8; ++i) length[i] = static_cast<char>(bits >> 8 * i);
    md5_update(context, length, 8);
    for (int i = 0; i < 16; ++i) digest[i] = static_cast<char>(context->state[i / 4] >> i % 4 * 8);
}

char* OrvDsrcTools::md5_data(const char* data, int length, char* digest) {
    md5_context context;
    md5_reset(&context);
    md5_update(&context, data, length);
    md5_finish(&context, digest);
    return digest;
}

char* OrvDsrcTools::md5_data2string(const char* bytes, int count, char* out, int outSize) {
    if (outSize < 1) return out;
    const int length = count < 1 ? 0 : static_cast<int>(std::min(2LL * count, outSize - 1LL));
    for (int i = 0; i < length; ++i) {
        const auto byte = static_cast<unsigned char>(bytes[i / 2]);
        out[i] = "0123456789abcdef"[i % 2 ? byte & 15 : byte >> 4];
    }
    out[length] = 0;
    return out;
}

char* OrvDsrcTools::md5_string(const char* text, char* out) {
    char digest[16];
    md5_data(text, static_cast<int>(std::strlen(text)), digest);
    return md5_data2string(digest, 16, out, 33);
}

short OrvDsrcTools::random() {
    std::random_device device;
    return static_cast<short>(device());
}

// Scrambled texts: the seed, a byte for each byte of the text, a check byte.

namespace {

constexpr std::uint32_t kSeedModulus = 256;

char* writeHex(char* out, std::uint32_t byte) {
    *out++ = "0123456789ABCDEF"[byte >> 4 & 15];
    *out++ = "0123456789ABCDEF"[byte & 15];
    return out;
}

std::uint32_t digit(char c) {
    if (c >= '0' && c <= '9') return static_cast<std::uint32_t>(c - '0');
    if (c >= 'A' && c <= 'F') return static_cast<std::uint32_t>(c - 'A' + 10);
    return 0;
}

std::uint32_t readHex(const char* p) { return digit(p[0]) << 4 | digit(p[1]); }

}  // namespace

char* OrvDsrcTools::encodeStringWithMemoryAlloc(const char* text) {
    const std::size_t length = text ? std::strlen(text) : 0;
    if (length == 0) return new char[1]{};
    char* const result = new char[2 * length + 5];
    std::uint32_t key = static_cast<std::uint16_t>(random()) % kSeedModulus;
    char* out = writeHex(result, key);
    for (std::size_t i = 0; i < length; ++i) {
        const std::uint32_t byte = (static_cast<unsigned char>(text[i]) ^ key) & 0xFF;
        out = writeHex(out, byte);
        key = key * kScrambleFactor + byte + kScrambleStep;
    }
    *writeHex(out, key) = 0;
    return result;
}

char* OrvDsrcTools::decodeStringWithMemoryAlloc(const char* hex) {
    const std::size_t length = hex ? std::strlen(hex) : 0;
    if (length <= 4 || length % 2 != 0) return new char[1]{};
    char* const result = new char[(length - 4) / 2 + 1];
    std::uint32_t key = readHex(hex);
    char* out = result;
    for (std::size_t i = 2; i < length - 2; i += 2) {
        const std::uint32_t byte = readHex(hex + i);
        *out++ = static_cast<char>(byte ^ key);
        key = key * kScrambleFactor + byte + kScrambleStep;
    }
    *out = 0;
    if ((key & 0xFF) != readHex(hex + length - 2)) result[0] = 0;
    return result;
}

}  // namespace ORV
