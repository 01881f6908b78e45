#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/FileInputStream.h"
#include "base/IReader.h"
#include "base/InputStreamReader.h"
#include "base/Log.h"
#include "base/MemoryInputStream.h"
#include "base/OutputStreamWriter.h"
#include "base/ResourceLocator.h"
#include "base/StreamTools.h"
#include "base/TempDir.h"

namespace QEL {
namespace {

class CollectingStream : public IOutputStream {
public:
    void write(const char* bytes, unsigned int n) override { pieces.emplace_back(bytes, n); }
    void flush() override { ++flushes; }
    void close() override {}

    std::string all() const {
        std::string text;
        for (const std::string& piece : pieces) text += piece;
        return text;
    }

    std::vector<std::string> pieces;
    int flushes = 0;
};

TEST(IReader, getsLinesWhateverTheirEnds) {
    const Ref<StringReader> in = StringReader::construct("a\r\nb\rc\n\nd");
    for (const char* line : {"a\n", "b\n", "c\n", "\n", "d"})
        EXPECT_STREQ(in->getLine().utf8(), line);
    EXPECT_TRUE(in->getLine().isNull());
}

TEST(PushbackReader, readsWhatWasPutBackFirst) {
    const Ref<PushbackReader> in =
        PushbackReader::construct(StringReader::construct("xyz").get(), 3);
    in->unread("ab");
    unsigned short buffer[4];
    in->unread(buffer, -3);
    EXPECT_EQ(in->read(buffer, 4), 4);
    EXPECT_EQ(std::u16string(buffer, buffer + 4), u"abxy");
    EXPECT_THROW(in->unread("abcd"), IOException);
    EXPECT_EQ(in->read(), 'z');
    EXPECT_EQ(in->read(), -1);
}

TEST(InputStreamReader, decodesOrRefuses) {
    const auto readAll = [](const std::string& bytes, const Ref<CharSet>& set) {
        const Ref<MemoryInputStream> in =
            MemoryInputStream::construct(bytes.data(), bytes.data() + bytes.size());
        const Ref<InputStreamReader> reader = InputStreamReader::construct(in.get(), set.get());
        std::u16string text;
        for (int c; (c = reader->read()) >= 0;) text += static_cast<char16_t>(c);
        return text;
    };
    const Ref<CharSet> utf8 = CharSetProvider::getUtf8CharSet();
    EXPECT_EQ(readAll("a\xF0\x9F\x98\x80", utf8), u"a\U0001F600");
    EXPECT_EQ(readAll(std::string("a\0\x3D\xD8", 4), CharSetProvider::getUtf16CharSet()).size(),
              2u);
    EXPECT_THROW(readAll("\x80", utf8), IOException);
    EXPECT_THROW(readAll("a\xC3", utf8), IOException);
}

TEST(OutputStreamWriter, writesInPiecesAndReplacesWhatItCannotWrite) {
    const Ref<CollectingStream> out(new CollectingStream);
    const Ref<OutputStreamWriter> w =
        OutputStreamWriter::construct(out.get(), CharSetProvider::getUtf8CharSet().get());
    w->write(std::string(1000, 'x').c_str());
    ASSERT_EQ(out->pieces.size(), 2u);
    EXPECT_EQ(out->pieces[0].size(), 501u);
    out->pieces.clear();
    w->write("caf\xE9|");
    w->write("\xED\xA0\xBD\xED\xB8\x80|\xC3\xA9");
    w->write(static_cast<wchar_t>(0xDC00));
    w->write("|\xE9 la");
    EXPECT_EQ(out->all(), "caf?|\xF0\x9F\x98\x80|\xC3\xA9?|? la");
}

TEST(IWriter, writesValuesAndExceptions) {
    const Ref<StringWriter> w = StringWriter::construct();
    *w << String() << 3 << 0.5f << Exception(12, "src/base/IndexSet", "Index set overflow.");
    EXPECT_STREQ(w->toString().utf8(), "(nul)30.500000src/base/IndexSet(12) Index set overflow.");
    const Ref<AutoFlushingWriter> flushing = AutoFlushingWriter::construct(w.get());
    EXPECT_TRUE(flushing->toString().startsWith("<AutoFlushingWriter>\n(nul)"));
}

class Chatty : public RefObject {
    QEL_OBJECT("test/log/Chatty", RefObject)
};

TEST(Log, silencesClassesByTheLongestPrefix) {
    const Ref<StringWriter> w = StringWriter::construct();
    Log::setInfo(w.get());
    Log::setErr(w.get());
    Log::setLogLevel("test/", 0);
    Log::setLogLevel("test/log/", 3);
    *getUpoLog(LogCategory::Info, Chatty::classInfo()) << "info";
    *getUpoLog(LogCategory::Error, Chatty::classInfo()) << "error";
    *getUpoLog(LogCategory::Info, RefObject::classInfo()) << " other";
    EXPECT_STREQ(w->toString().utf8(), "error other");
    Log::setInfo(nullptr);
    Log::setErr(nullptr);
    *Log::getInfo() << "lost";
    EXPECT_STREQ(w->toString().utf8(), "error other");
}

TEST(Log, canBeRedirectedWhileOthersWrite) {
    std::thread other([] {
        for (int i = 0; i < 2000; ++i) *getUpoLog(LogCategory::Info, Chatty::classInfo()) << "x";
    });
    for (int i = 0; i < 1000; ++i) {
        Log::setInfo(StringWriter::construct().get());
        Log::setLogLevel("test/log/", i % 4);
        Log::setInfo(nullptr);
    }
    other.join();
}

/// Redirects the log with these settings, and returns what appears on standard output.
std::string logTo(const String& target, const String& encoding) {
    ResourceLocator::setEnv("QEL_LOG", target);
    ResourceLocator::setEnv("QEL_ENCODING", encoding);
    testing::internal::CaptureStdout();
    Log::redirectAccordingToEnvironmentSettings();
    *Log::getInfo() << "info ";
    *Log::getErr() << "caf\xC3\xA9\n";
    Log::setInfo(nullptr);
    Log::setErr(nullptr);
    return testing::internal::GetCapturedStdout();
}

TEST(Log, goesWhereTheEnvironmentSays) {
    const TempDir dir;
    // The first call logs that there are no files with character sets. Do that before the test.
    CharSetProvider::charSetForName("UTF-16BE");
    EXPECT_EQ(logTo(String(), String()), "info caf\xC3\xA9\n");
    EXPECT_EQ(logTo("", "UTF-16BE").substr(0, 4), std::string("\0i\0n", 4));
    EXPECT_EQ(logTo("NONE", String()), "");
    EXPECT_EQ(logTo((dir / "new/engine.log").c_str(), String()), "caf\xC3\xA9\n");
    EXPECT_EQ(dir.read("new/engine.log"), "info caf\xC3\xA9\n");
    // When the disk is full, lines of the log are lost, but the engine goes on.
    EXPECT_EQ(logTo("/dev/full", String()), "caf\xC3\xA9\n");
}

TEST(Log, compressesWhatSeveralThreadsWrite) {
    const TempDir dir;
    const std::string path = dir / "engine.log.gz";
    Log::redirectAccordingToFileSystemPath(path.c_str());
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] {
            for (int k = 0; k < 500; ++k) *Log::getInfo() << "line\n";
        });
    }
    for (std::thread& thread : threads) thread.join();
    Log::redirectAccordingToFileSystemPath("NONE");
    const Array<char> text = StreamTools::readData(Ref(new FileInputStream(path.c_str())).get(), 0);
    EXPECT_EQ(text.size(), 4 * 500 * 5);
}

TEST(Log, goesToTheFileOfAPath) {
    const TempDir dir;
    Log::redirectAccordingToFileSystemPath((dir / "new\\engine.log").c_str());
    *Log::getInfo() << "info";
    EXPECT_EQ(dir.read("new/engine.log"), "info");
    // A directory can't be a log. This must be reported, and not just lead to standard output.
    EXPECT_THROW(Log::redirectAccordingToFileSystemPath("/"), IOException);
    Log::redirectAccordingToFileSystemPath("NONE");
    EXPECT_EQ(Log::getErr().get(), NullWriter::getSingleton().get());
}

}  // namespace
}  // namespace QEL
