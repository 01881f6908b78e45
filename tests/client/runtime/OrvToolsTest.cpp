#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <string>

#include "client/link/OrvDsrcTools.h"
#include "client/runtime/OrvTools.h"

namespace ORV {
namespace {

TEST(OrvTools, reversesWholeGroupsOnly) {
    const struct {
        int width;
        std::string result;
    } cases[] = {{2, "21435"}, {4, "43215"}, {3, "32145"}, {0, "12345"}, {-2, "12345"}};
    for (const auto& c : cases) {
        std::string data = "12345";
        OrvTools::changeEndian(data.data(), 5, c.width);
        EXPECT_EQ(data, c.result) << c.width;
    }
}

TEST(OrvTools, codesG711) {
    EXPECT_EQ(OrvTools::linear2ulaw(0), 255);
    EXPECT_EQ(OrvTools::linear2ulaw(-1), 127);
    EXPECT_EQ(OrvTools::linear2ulaw(32767), 128);
    EXPECT_EQ(OrvTools::linear2ulaw(-32768), 0);
    EXPECT_EQ(OrvTools::ulaw2linear(0), -32124);
    EXPECT_EQ(OrvTools::ulaw2linear(0x80), 32124);
    EXPECT_EQ(OrvTools::linear2alaw(0), 213);
    EXPECT_EQ(OrvTools::linear2alaw(-1), 85);
    EXPECT_EQ(OrvTools::linear2alaw(32767), 170);
    EXPECT_EQ(OrvTools::linear2alaw(-32768), 42);
    EXPECT_EQ(OrvTools::alaw2linear(0x55), -8);
    EXPECT_EQ(OrvTools::alaw2linear(0xD5), 8);
    for (int code = 0; code < 256; ++code) {
        const auto c = static_cast<unsigned char>(code);
        if (code != 127) {  // The code for -0 is decoded as 0, which has another code.
            EXPECT_EQ(OrvTools::linear2ulaw(OrvTools::ulaw2linear(c)), c);
        }
        EXPECT_EQ(OrvTools::linear2alaw(OrvTools::alaw2linear(c)), c);
    }
    for (int x = -32000; x < 32000; x += 37) {
        const double allowed = std::max(std::abs(x) / 27.0, 16.0);
        const auto s = static_cast<short>(x);
        EXPECT_NEAR(OrvTools::ulaw2linear(OrvTools::linear2ulaw(s)), x, allowed);
        EXPECT_NEAR(OrvTools::alaw2linear(OrvTools::linear2alaw(s)), x, allowed);
    }
}

template <class C>
std::basic_string<C> take(C* text) {
    const std::unique_ptr<C[]> owner(text);
    return text ? std::basic_string<C>(text) : std::basic_string<C>();
}

TEST(OrvTools, convertsTexts) {
    // A letter, and characters in hiragana, half-width katakana and kanji.
    const std::wstring wide = L"a\x3042\xFF71\x6F22";
    const std::string utf8 = "a\xE3\x81\x82\xEF\xBD\xB1\xE6\xBC\xA2";
    const std::string sjis = "a\x82\xA0\xB1\x8A\xBF";
    EXPECT_EQ(take(OrvTools::Unicode2UTF8WithMemoryAlloc(wide.c_str(), 0)), utf8);
    EXPECT_EQ(take(OrvTools::Unicode2SJISWithMemoryAlloc(wide.c_str(), 0)), sjis);
    EXPECT_EQ(take(OrvTools::UTF82UnicodeWithMemoryAlloc(utf8.c_str(), 0)), wide);
    EXPECT_EQ(take(OrvTools::SJIS2UnicodeWithMemoryAlloc(sjis.c_str(), 0)), wide);
    EXPECT_EQ(take(OrvTools::UTF82SJISWithMemoryAlloc(utf8.c_str(), 0)), sjis);
    EXPECT_EQ(take(OrvTools::SJIS2UTF8WithMemoryAlloc(sjis.c_str(), 0)), utf8);
    EXPECT_EQ(take(OrvTools::Unicode2UTF8WithMemoryAlloc(L"\x1F600", 0)), "\xF0\x9F\x98\x80");
    EXPECT_EQ(take(OrvTools::UTF82UnicodeWithMemoryAlloc(utf8.c_str(), 4)), L"a\x3042");

    EXPECT_EQ(OrvTools::UTF82UnicodeWithMemoryAlloc("a\xFF", 0), nullptr);
    EXPECT_EQ(OrvTools::UTF82UnicodeWithMemoryAlloc(utf8.c_str(), 3), nullptr) << "cut character";
    EXPECT_EQ(OrvTools::UTF82SJISWithMemoryAlloc(nullptr, 0), nullptr);
}

TEST(OrvTools, keepsRoomForTheFinalNul) {
    char out[5] = {'#', '#', '#', '#', '#'};
    EXPECT_FALSE(OrvTools::SJIS2UTF8("abcd", 0, out, 4));
    EXPECT_STREQ(out, "abc");
    EXPECT_EQ(out[4], '#');
    EXPECT_TRUE(OrvTools::SJIS2UTF8("abcd", 0, out, 5));
    EXPECT_STREQ(out, "abcd");
    EXPECT_FALSE(OrvTools::SJIS2UTF8("abcd", -1, out, 5));
    EXPECT_FALSE(OrvTools::SJIS2UTF8("abcd", 0, out, 0));
}

TEST(OrvTools, codesBase64) {
    const std::pair<std::string, std::string> cases[] = {
        {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob\xFF\xFE", "Zm9vYv/+"}};
    for (const auto& [plain, coded] : cases) {
        const auto* data = reinterpret_cast<const unsigned char*>(plain.data());
        const int n = static_cast<int>(plain.size());
        char text[16];
        int size = static_cast<int>(coded.size());
        EXPECT_FALSE(OrvTools::encodeBase64(data, n, text, &size));
        EXPECT_EQ(size, coded.size() + 1);
        EXPECT_TRUE(OrvTools::encodeBase64(data, n, text, &size));
        EXPECT_EQ(size, coded.size() + 1);
        EXPECT_EQ(text, coded);

        unsigned char out[16];
        size = n - 1;
        const int length = static_cast<int>(coded.size());
        EXPECT_FALSE(OrvTools::decodeBase64(text, length, out, &size));
        EXPECT_EQ(size, n);
        EXPECT_EQ(OrvTools::decodeBase64GetRequiredLength(text, length), n);
        EXPECT_TRUE(OrvTools::decodeBase64(text, length, out, &size));
        EXPECT_EQ(std::string(out, out + size), plain);
    }
}

TEST(OrvTools, decodesBase64OfAnyLengthWithinItsRoom) {
    const struct {
        const char* text;
        int required;
        const char* plain;
    } cases[] = {
        {"Zm9vYg", 4, "foob"}, {"Zm9vYmE", 5, "fooba"}, {"Zm9vY", 3, "foo"}, {"Zm9 Ym", 4, "fo"}};
    for (const auto& c : cases) {
        const int length = static_cast<int>(std::strlen(c.text));
        unsigned char out[8];
        int size = c.required - 1;
        EXPECT_FALSE(OrvTools::decodeBase64(c.text, length, out, &size)) << c.text;
        EXPECT_EQ(size, c.required);
        EXPECT_TRUE(OrvTools::decodeBase64(c.text, length, out, &size));
        EXPECT_EQ(std::string(out, out + size), c.plain);
        EXPECT_EQ(OrvTools::decodeBase64GetRequiredLength(c.text, length), 0);
    }
}

TEST(OrvTools, namesTheHost) {
    const std::string addresses = OrvTools::getMACAddress(0);
    EXPECT_EQ(addresses.size() % 18, addresses.empty() ? 0 : 17);
    EXPECT_EQ(OrvTools::getMACAddress(1), addresses);
    EXPECT_LE(std::strlen(OrvTools::getComputerName()), 30u);

    void* library = OrvTools::loadLibrary("libz.so.1");
    ASSERT_NE(library, nullptr);
    EXPECT_NE(OrvTools::getProcAddress(library, "crc32"), nullptr);
    EXPECT_EQ(OrvTools::getProcAddress(library, "no such symbol"), nullptr);
    EXPECT_TRUE(OrvTools::freeLibrary(library));
    EXPECT_FALSE(OrvTools::freeLibrary(nullptr));
}

TEST(OrvDsrcTools, digestsTexts) {
    const std::pair<std::string, const char*> cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789",
         "d174ab98d277d9f5a5611c2c9f419d9f"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a"},
    };
    for (const auto& [text, digest] : cases) {
        char out[33];
        EXPECT_STREQ(OrvDsrcTools::md5_string(text.c_str(), out), digest);
        // The result is the same when the data come in pieces.
        md5_context context;
        md5_reset(&context);
        for (std::size_t i = 0; i < text.size(); i += 7) {
            md5_update(&context, text.data() + i,
                       static_cast<int>(std::min<std::size_t>(7, text.size() - i)));
        }
        char bytes[16];
        md5_finish(&context, bytes);
        EXPECT_STREQ(OrvDsrcTools::md5_data2string(bytes, 16, out, 33), digest);
        EXPECT_EQ(OrvDsrcTools::md5_data2string(bytes, 16, out, 10), std::string(digest, 9));
        EXPECT_STREQ(OrvDsrcTools::md5_data2string(bytes, 0, out, 10), "");
    }
}

TEST(OrvDsrcTools, scramblesTexts) {
    const std::string text = "A\xFFz";
    const std::string hex = take(OrvDsrcTools::encodeStringWithMemoryAlloc(text.c_str()));
    EXPECT_EQ(hex.size(), 10u);
    EXPECT_EQ(take(OrvDsrcTools::decodeStringWithMemoryAlloc(hex.c_str())), text);
    // 'A' ^ 1 = 40; the key's low byte goes 01, A6 = 6D + 40 + 39 and so on.
    EXPECT_EQ(take(OrvDsrcTools::decodeStringWithMemoryAlloc("0140E6")), "A");

    std::string damaged = hex;
    damaged.back() = damaged.back() == '0' ? '1' : '0';
    const std::string refused[] = {damaged, "", "0140", "0140E", "0140E60"};
    for (const std::string& h : refused) {
        EXPECT_EQ(take(OrvDsrcTools::decodeStringWithMemoryAlloc(h.c_str())), "") << h;
    }
}

}  // namespace
}  // namespace ORV
