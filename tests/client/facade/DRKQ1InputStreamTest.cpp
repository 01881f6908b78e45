#include <gtest/gtest.h>

#include <cstdint>
#include <string>

#include "base/MemoryInputStream.h"
#include "client/facade/DRKQ1InputStream.h"

namespace {

// Files are plain or scrambled, and are read in pieces of every size.
TEST(DRKQ1InputStreamTest, ReadsScrambledGrammars) {
    const std::string text = "#JSGF V1.0; grammar g;";
    std::string scrambled = std::string("DRKQ1\x04\x03\x02\x01", 9);
    std::uint32_t key = 0x01020304;
    for (const char c : text) {
        key = key * 1103515245 + 12345;
        scrambled += static_cast<char>(static_cast<unsigned char>(c) ^ key >> 24);
    }
    for (const std::string& file :
         {text, scrambled, std::string("abcd"), std::string("DRKQ2abcdef")}) {
        const std::string expected = file == scrambled ? text : file;
        for (int size = 1; size < 12; ++size) {
            for (int skipped = 0; skipped < 4; ++skipped) {
                const auto in = ORV::DRKQ1InputStream::construct(
                    QEL::MemoryInputStream::construct(file.data(), file.data() + file.size())
                        .get());
                EXPECT_EQ(in->skip(skipped), skipped);
                std::string read;
                char piece[16];
                for (int n; (n = in->read(piece, size)) > 0;) {
                    read.append(piece, static_cast<std::size_t>(n));
                }
                EXPECT_EQ(read, expected.substr(static_cast<std::size_t>(skipped)));
            }
        }
    }
}

}  // namespace
