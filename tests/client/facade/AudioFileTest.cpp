#include <gtest/gtest.h>
#include <ogg/ogg.h>
#include <sys/resource.h>

#include <cmath>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "base/TempDir.h"
#include "client/facade/AudioFile.h"
#include "client/speex/SPEEXDecoder.h"

namespace {

using namespace ORV;
using namespace std::string_literals;

std::string tone(int sampleCount) {
    std::string pcm;
    for (int i = 0; i < sampleCount; ++i) {
        const int x = static_cast<int>(8000 * std::sin(0.1 * i));
        pcm += {static_cast<char>(x & 0xFF), static_cast<char>(x >> 8 & 0xFF)};
    }
    return pcm;
}

class AudioFileTest : public testing::Test {
protected:
    std::string path(const char* name) const { return directory_ / name; }
    std::string write(const char* name, const std::string& pcm, char type = 'm') {
        AudioFile file("tests");
        EXPECT_TRUE(file.open(path(name).c_str(), 16000, 16, 1, type, 8, 1));
        EXPECT_EQ(file.write(pcm.data(), static_cast<int>(pcm.size())),
                  static_cast<int>(pcm.size()));
        EXPECT_TRUE(file.close());
        return directory_.read(name);
    }
    std::string readBack(const char* name, char type = 'm') {
        AudioFile file;
        if (!file.open(path(name).c_str(), type)) return "refused";
        std::string all;
        char buffer[1000];
        while (const int n = file.read(buffer, 1000)) all.append(buffer, static_cast<unsigned>(n));
        return all;
    }

    const QEL::TempDir directory_;
};

TEST_F(AudioFileTest, writesTheFormatOfTheName) {
    EXPECT_EQ(write("a.WAV", "\x01\x02\x03\x04"s),
              "RIFF\x28\0\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x80\x3E\0\0\0\x7D\0\0\x02\0\x10\0"
              "data\x04\0\0\0\x01\x02\x03\x04"s);
    EXPECT_EQ(write("empty.wav", "").size(), 44u);
    EXPECT_EQ(write("x.raw", "\x01\x02\x03\x04"s), "\x02\x01\x04\x03"s);
    EXPECT_EQ(write("x.adc", "\x01\x02\x03\x04"s, 'l'), "\x01\x02\x03\x04"s);
    const std::string pcm = tone(5000);
    for (const char* name : {"b.wav", "b.adc"}) {
        write(name, pcm);
        EXPECT_EQ(readBack(name), pcm) << name;
    }
}

TEST_F(AudioFileTest, createsNothingForAudioThatItCantHold) {
    AudioFile file;
    const std::string name = path("x.wav");
    EXPECT_FALSE(file.open(name.c_str(), 12000, 16, 1, 'm', 8, 1));
    EXPECT_FALSE(file.open(name.c_str(), 16000, 8, 1, 'm', 8, 1));
    EXPECT_FALSE(file.open(name.c_str(), 16000, 16, 3, 'm', 8, 1));
    EXPECT_FALSE(file.open("", 16000, 16, 1, 'm', 8, 1));
    EXPECT_FALSE(std::filesystem::exists(name));
    EXPECT_FALSE(file.open((name + "/x").c_str(), 16000, 16, 1, 'm', 8, 1));
    EXPECT_FALSE(file.isOpened());
    EXPECT_FALSE(file.close());
    ASSERT_TRUE(file.open(name.c_str(), 16000, 16, 1, 'm', 8, 1));
    char byte[2];
    EXPECT_EQ(file.read(byte, 2), 0);
}

TEST_F(AudioFileTest, tellsWhenTheDiskIsFull) {
    std::filesystem::create_symlink("/dev/full", path("a.wav"));
    std::filesystem::create_symlink("/dev/full", path("a.adc"));
    for (const char* name : {"a.wav", "a.adc"}) {
        AudioFile file;
        ASSERT_TRUE(file.open(path(name).c_str(), 16000, 16, 1, 'm', 8, 1));
        file.write("abcd", 4);
        EXPECT_FALSE(file.close()) << name;
    }
}

TEST_F(AudioFileTest, keepsWhatTheDiskHadRoomFor) {
    const auto former = std::signal(SIGXFSZ, SIG_IGN);
    rlimit own{};
    getrlimit(RLIMIT_FSIZE, &own);
    const rlimit small{20000, own.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const std::string pcm = tone(15000);
    AudioFile file;
    EXPECT_TRUE(file.open(path("a.wav").c_str(), 16000, 16, 1, 'm', 8, 1));
    file.write(pcm.data(), static_cast<int>(pcm.size()));
    EXPECT_FALSE(file.close());
    setrlimit(RLIMIT_FSIZE, &own);
    std::signal(SIGXFSZ, former);
    EXPECT_EQ(readBack("a.wav"), pcm.substr(0, 20000 - 44));
}

TEST_F(AudioFileTest, isClosedInProgramsThatTheHostStarts) {
    AudioFile file;
    const std::string name = path("open.wav");
    ASSERT_TRUE(file.open(name.c_str(), 16000, 16, 1, 'm', 8, 1));
    const std::string list = path("list");
    ASSERT_EQ(std::system(("ls -l /proc/self/fd >" + list).c_str()), 0);
    EXPECT_EQ(directory_.read("list").find(name), std::string::npos);
}

struct Packet {
    long size;
    long long position;
    bool isLast;
};

std::vector<Packet> packetsOf(const std::string& bytes) {
    ogg_sync_state sync;
    ogg_sync_init(&sync);
    char* const buffer = ogg_sync_buffer(&sync, static_cast<long>(bytes.size()));
    std::copy(bytes.begin(), bytes.end(), buffer);
    ogg_sync_wrote(&sync, static_cast<long>(bytes.size()));
    ogg_stream_state stream;
    ogg_stream_init(&stream, 7584);
    std::vector<Packet> packets;
    ogg_page page;
    while (ogg_sync_pageout(&sync, &page) == 1) {
        EXPECT_EQ(ogg_stream_pagein(&stream, &page), 0);
        ogg_packet packet;
        while (ogg_stream_packetout(&stream, &packet) == 1) {
            packets.push_back({packet.bytes, packet.granulepos, packet.e_o_s != 0});
        }
    }
    ogg_stream_clear(&stream);
    ogg_sync_clear(&sync);
    return packets;
}

TEST_F(AudioFileTest, writesSpeexOfTheExactLength) {
    for (const int count : {0, 1, 177, 178, 320, 1600, 1777, 50000}) {
        const std::string file = write("a.spx", tone(count));
        const std::vector<Packet> packets = packetsOf(file);
        ASSERT_GT(packets.size(), 2u);
        EXPECT_EQ(packets[1].size, static_cast<long>(8 + "Encoded by tests"s.size()));
        EXPECT_TRUE(packets.back().isLast) << count;
        EXPECT_EQ(packets.back().position, count);
        EXPECT_EQ(packets.size(), 2u + static_cast<unsigned>((count + 143 + 319) / 320)) << count;

        if (count < 1000) continue;
        SPEEXDecoder decoder;
        decoder.open(nullptr, 0);
        decoder.decode(file.data(), static_cast<int>(file.size()));
        // Players subtract the delay from the first page, so there may be more samples.
        EXPECT_GE(decoder.getDecodedDataSampleCount(), count);
        EXPECT_LE(decoder.getDecodedDataSampleCount(), count + 143);
    }
}

TEST_F(AudioFileTest, readsWhatOthersWrote) {
    const std::string pcmFormat = "\x01\0\x01\0\x40\x1F\0\0\x80\x3E\0\0\x02\0\x10\0"s;
    const std::string lawFormat = "\0\x01\0\x40\x1F\0\0\x40\x1F\0\0\x01\0\x08\0\0\0"s;
    const std::string fact = "fact\x04\0\0\0\x02\0\0\0"s;
    const std::string data = "data\x02\0\0\0\x00\xFF"s;
    const auto wav = [](const std::string& size, const std::string& rest) {
        return "RIFF\0\0\0\0WAVEfmt "s + size + rest;
    };
    const struct {
        const char* what;
        std::string file;
        std::string samples;
    } cases[] = {
        {"PCM", wav("\x10\0\0\0"s, pcmFormat + data), "\x00\xFF"s},
        {"mu-law", wav("\x12\0\0\0"s, "\x07" + lawFormat + fact + data), "\x84\x82\0\0"s},
        {"A-law", wav("\x12\0\0\0"s, "\x06" + lawFormat + data), "\x80\xEA\x50\x03"s},
        {"list before data", wav("\x10\0\0\0"s, pcmFormat + "LIST\0\0\0\0"s + data), "refused"},
        {"no channels", wav("\x10\0\0\0"s, "\x01\0\0\0"s + pcmFormat.substr(4) + data), "refused"},
        {"short format", wav("\x0D\0\0\0"s, pcmFormat + data), "refused"},
        {"endless format", wav("\xFF\xFF\xFF\xFF"s, pcmFormat + data), "refused"},
        {"cut", wav("\x10\0\0\0"s, "\x01\0"s), "refused"},
        {"float", wav("\x10\0\0\0"s, "\x03" + pcmFormat.substr(1) + data), "refused"},
    };
    for (const auto& c : cases) {
        directory_.write("a.wav", c.file);
        EXPECT_EQ(readBack("a.wav"), c.samples) << c.what;
    }
    directory_.write("a.mu", "\x00\xFF"s);
    EXPECT_EQ(readBack("a.mu"), "\x84\x82\0\0"s);
}

}  // namespace
