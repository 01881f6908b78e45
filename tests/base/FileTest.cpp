#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "base/Exception.h"
#include "base/File.h"
#include "base/FileInputStream.h"
#include "base/FileOutputStream.h"
#include "base/TempDir.h"

namespace QEL {
namespace {

std::string readAll(IInputStream& in, int pieceSize) {
    std::string all;
    std::string piece(static_cast<std::size_t>(pieceSize), 0);
    while (const int n = in.read(piece.data(), pieceSize)) {
        all.append(piece, 0, static_cast<std::size_t>(n));
    }
    return all;
}

std::string patternOf(int size) {
    std::string text;
    for (int i = 0; i < size; ++i) text += static_cast<char>(i * 7 + i / 251);
    return text;
}

TEST(File, isCompressedWhenItsNameSaysSo) {
    const TempDir dir;
    const std::string content = patternOf(100000);
    for (const char* name : {"a/b/x.tn", "x.tn.gz", "X.GZ"}) {
        const String path = (dir / name).c_str();
        const Ref<FileOutputStream> out =
            FileOutputStream::construct(path, FileOutputStream::TRUNCATE);
        out->write(content.data(), static_cast<unsigned>(content.size()));
        out->close();
        EXPECT_THROW(out->write("x", 1), IOException);

        const bool packed = std::string(name).ends_with(".gz");
        EXPECT_EQ(dir.read(name) == content, !packed) << name;
        EXPECT_EQ(readAll(*FileInputStream::construct(path), 1), content) << name;
        EXPECT_EQ(readAll(*FileInputStream::construct(path), 50000), content) << name;

        const Ref<FileInputStream> in = FileInputStream::construct(path);
        char c = 0;
        EXPECT_EQ(in->read(&c, 1), 1);
        EXPECT_EQ(in->skip(70000), 70000) << name;
        EXPECT_EQ(in->read(&c, 1), 1);
        EXPECT_EQ(c, content[70001]) << name;
        EXPECT_EQ(in->skip(70000), 100000 - 70002) << name;
    }
}

TEST(File, refusesWhatItCannotOpen) {
    const struct {
        const char* name;
        const char* mode;
        const char* message;
    } cases[] = {
        {"missing.txt", "rb", "cannot open file 'missing.txt' in mode rb"},
        {"log.gz", "ab", "For gzip use access modes 'rb', 'wb', 'wb1' , ... ,'wb9'"},
    };
    for (const auto& c : cases) {
        try {
            File(c.name, c.mode);
            ADD_FAILURE() << c.name;
        } catch (const Exception& e) {
            EXPECT_STREQ(e.message(), c.message);
        }
    }
}

TEST(File, isClosedInProgramsThatTheHostStarts) {
    const TempDir dir;
    for (const char* name : {"/plain", "/packed.gz"}) {
        const String path((dir.path() + name).c_str());
        const File file(path, "wb");
        // The program lists the open files that it has inherited.
        FILE* list = ::popen("ls -l /proc/self/fd", "r");
        std::string text;
        for (int c = std::fgetc(list); c != EOF; c = std::fgetc(list)) text += char(c);
        ::pclose(list);
        EXPECT_EQ(text.find(name), std::string::npos) << text;
    }
}

TEST(FileInputStream, readsNoMoreOfAPipeThanWasAskedFor) {
    const TempDir dir;
    const String path((dir / "live").c_str());
    ASSERT_EQ(::mkfifo(path.utf8(), 0600), 0);
    // Kept open for writing, so that reading too much would wait instead of finding the end.
    const int writer = ::open(path.utf8(), O_RDWR);
    ASSERT_EQ(::write(writer, "speech", 6), 6);
    const Ref<FileInputStream> in = FileInputStream::construct(path);
    char bytes[4];
    EXPECT_EQ(in->read(bytes, 4), 4);
    EXPECT_EQ(std::string(bytes, 4), "spee");
    ::close(writer);
}

TEST(FileInputStream, countsWhatIsLeftOfAPlainFile) {
    const TempDir dir;
    FileInputStream in(dir.write("x", "0123456789").c_str());
    char bytes[16];
    EXPECT_EQ(in.available(), 10);
    EXPECT_EQ(in.read(bytes, 4), 4);
    EXPECT_EQ(in.available(), 6);
    EXPECT_EQ(in.read(bytes, 16), 6);
    EXPECT_EQ(in.available(), 0);
    EXPECT_THROW(in.read(bytes, -1), IllegalArgumentException);
    in.close();
    EXPECT_EQ(in.read(bytes, 1), 0);
}

TEST(FileInputStream, reportsDamagedFiles) {
    const TempDir dir;
    const std::string content = patternOf(60000);
    FileOutputStream out((dir / "x.gz").c_str(), FileOutputStream::TRUNCATE);
    out.write(content.data(), static_cast<unsigned>(content.size()));
    out.close();
    const std::string packed = dir.read("x.gz");

    std::string changed = packed;
    changed[packed.size() / 2] = static_cast<char>(~changed[packed.size() / 2]);
    for (const std::string& damaged : {packed.substr(0, packed.size() - 9), changed}) {
        const String path = dir.write("damaged.gz", damaged).c_str();
        for (const int pieceSize : {1, 100000}) {
            EXPECT_THROW(readAll(*FileInputStream::construct(path), pieceSize), IOException);
        }
    }
    EXPECT_THROW(readAll(*FileInputStream::construct(dir.path().c_str()), 10), IOException);
}

TEST(FileOutputStream, reportsAFullDisk) {
    const std::string content = patternOf(100000);
    FileOutputStream large("/dev/full", FileOutputStream::APPEND);
    EXPECT_THROW(large.write(content.data(), static_cast<unsigned>(content.size())), IOException);
    FileOutputStream flushed("/dev/full", FileOutputStream::APPEND);
    flushed.write("x", 1);
    EXPECT_THROW(flushed.flush(), IOException);
    FileOutputStream closed("/dev/full", FileOutputStream::APPEND);
    closed.write("x", 1);
    EXPECT_THROW(closed.close(), IOException);
}

TEST(FileOutputStream, appendsAndOverwritesInPlace) {
    const TempDir dir;
    const String path = (dir / "x").c_str();
    FileOutputStream first(path, FileOutputStream::TRUNCATE);
    first.write("abcdef", 6);
    EXPECT_EQ(first.tellp(), 6);
    first.seekp(1);
    first.write("X", 1);
    first.close();
    FileOutputStream second(path, FileOutputStream::APPEND);
    second.write("g", 1);
    second.close();
    EXPECT_EQ(dir.read("x"), "aXcdefg");
    EXPECT_EQ(second.toString(), "<FileOutputStream>\n<File name=\"" + String(path) +
                                     "\" amode=\"ab\"></FileOutputStream>");
}

}  // namespace
}  // namespace QEL
