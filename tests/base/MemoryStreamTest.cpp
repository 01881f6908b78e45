#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "base/Exception.h"
#include "base/MemoryInputStream.h"
#include "base/MemoryOutputStream.h"
#include "base/PushbackInputStream.h"
#include "base/StreamTools.h"

namespace QEL {
namespace {

Ref<MemoryInputStream> streamOf(const std::string& bytes) {
    return new MemoryInputStream(
        Array<char>(ArrayRange<char>{bytes.data(), bytes.data() + bytes.size()}));
}

TEST(MemoryInputStream, readsUntilItIsClosed) {
    const Ref<MemoryInputStream> in = streamOf("abcdef");
    char buffer[8];
    EXPECT_EQ(in->read(buffer, 4), 4);
    EXPECT_EQ(std::string(buffer, 4), "abcd");
    in->close();
    EXPECT_THROW(in->read(buffer, 1), Exception);
    EXPECT_EQ(in->skip(5), 2);
}

TEST(MemoryOutputStream, keepsBytesInOrderWhileItGrowsAndWraps) {
    const Ref<MemoryOutputStream> out(new MemoryOutputStream(8));
    MemoryOutputStreamReader in(out.get());
    std::string written;
    std::string read;
    for (int step = 0; step < 200; ++step) {
        const std::string piece(static_cast<std::size_t>(step % 13),
                                static_cast<char>('a' + step % 26));
        out->write(piece.data(), static_cast<unsigned>(piece.size()));
        written += piece;
        char buffer[16];
        const int n = std::min(out->available(), step % 11);
        EXPECT_EQ(in.read(buffer, n), n);
        read.append(buffer, static_cast<std::size_t>(n));
    }
    char more[2000];
    EXPECT_THROW(out->read(more, 2000), IndexOutOfBoundsException);
    out->close();
    read.append(more, static_cast<std::size_t>(in.read(more, 2000)));
    EXPECT_EQ(read, written);
    EXPECT_THROW(out->write("x", 1), Exception);
}

TEST(MemoryOutputStream, wakesAWaitingReader) {
    const Ref<MemoryOutputStream> out(new MemoryOutputStream(4));
    std::thread writer([&] {
        for (int i = 0; i < 100; ++i) out->write("ab", 2);
        out->close();
    });
    char buffer[300];
    EXPECT_EQ(out->readBlocking(buffer, 150), 150);
    EXPECT_EQ(out->readBlocking(buffer, 300), 50);
    writer.join();
}

TEST(MemoryOutputStreamReader, skipsWhatIsStored) {
    const Ref<MemoryOutputStream> out(new MemoryOutputStream(4));
    MemoryOutputStreamReader in(out.get());
    out->write(std::string(2000, 'x').c_str(), 2000);
    EXPECT_EQ(in.skip(1500), 1500);
    out->close();
    EXPECT_EQ(in.skip(1500), 500);
}

TEST(PushbackInputStream, readsWhatWasPutBackFirst) {
    const Ref<PushbackInputStream> in =
        PushbackInputStream::construct(streamOf("0123456789").get(), 2);
    in->unread("xy", 2);
    EXPECT_THROW(in->unread("z", 1), IOException);
    char buffer[4];
    EXPECT_EQ(in->available(), 12);
    EXPECT_EQ(in->read(buffer, 3), 3);
    EXPECT_EQ(std::string(buffer, 3), "xy0");
    EXPECT_EQ(in->skip(20), 9);
}

TEST(StreamTools, readsAllData) {
    for (int size : {0, 1, 2047, 2048, 5000}) {
        const std::string bytes(static_cast<std::size_t>(size), 'q');
        EXPECT_EQ(StreamTools::readData(streamOf(bytes).get(), 0).size(), size);
    }
}

}  // namespace
}  // namespace QEL
