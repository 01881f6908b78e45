#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "base/Exception.h"
#include "base/MessageOf.h"
#include "base/TempDir.h"
#include "xml/URL.h"
#include "xml/URLConnection.h"
#include "xml/URLStreamHandler.h"

namespace QEL {
namespace {

std::string textOf(const Ref<URL>& url) { return url->toString().utf8(); }

TEST(URL, resolvesTextsAgainstABase) {
    const struct {
        const char* base;
        const char* spec;
        const char* text;
    } cases[] = {
        {nullptr, "file:/home/g/main.grxml", "file:/home/g/main.grxml"},
        {nullptr, "file:///home/g/main.grxml", "file:/home/g/main.grxml"},
        {nullptr, "FILE://Host/a \n", "file://Host/a"},
        {nullptr, "file:/x/./y/../z", "file:/x/z"},
        {nullptr, "file:/../a", "file:/a"},
        {nullptr, "file:/a/../../b", "file:/b"},
        {nullptr, "file:a/../b", "file:/b"},
        {nullptr, "file:../../a/b", "file:../../a/b"},
        {nullptr, "file:./../a", "file:../a"},
        {nullptr, "file:a/../../b", "file:../b"},
        {nullptr, "http:a/../../b", "http:/b"},
        {nullptr, "file:/a/././b/..", "file:/a/b/.."},
        {nullptr, "file:/a/b/c/../../d/./e", "file:/a/d/e"},
        {nullptr, "file:/a\\b", "file:/a\\b"},
        {nullptr, "file:", "file:/"},
        {nullptr, "file://h", "file://h/"},
        {nullptr, "file://h#f/x", "file://h#f/#f/x"},
        {nullptr, "file://h?q", "file://h?q/"},
        {nullptr, "file://h/a#", "file://h/a#"},
        {nullptr, "file://h:-5/a", "file://h:-5/a"},
        {nullptr, "file://:80", "file:/"},
        {nullptr, "http://h:8080/a?b=c#d", "http://h:8080/a?b=c#d"},
        {"file:/home/g/main.grxml", "sub/b.grxml", "file:/home/g/sub/b.grxml"},
        {"file:/home/g/main.grxml", "../c.grxml", "file:/home/c.grxml"},
        {"file:/home/g\\main.grxml", "b.grxml", "file:/home/g/b.grxml"},
        {"file:menu.grxml", "b.grxml", "file:b.grxml"},
        {"file:../../g/menu.grxml", "../b.grxml", "file:../../b.grxml"},
        {"file:/a/b/", "x", "file:/a/b/x"},
        {"file://h/a#f", "", "file://h/a"},
        {"file://h/a/b?x/y", "?y", "file://h/a/?y"},
        {"file://h:8/a/b?x", "", "file://h:8/a/b?x"},
        {"file://h:8/a/b", "/c#d", "file://h:8/c#d"},
        {"file://h:8/a/b", "//k/p", "file://k/p"},
        {"file://h/d/e.html", "file:x", "file://h/d/x"},
        {"http://h/d/e.html", "file:x", "file:x"},
    };
    for (const auto& c : cases) {
        const Ref<URL> base(c.base ? new URL(c.base) : nullptr);
        EXPECT_EQ(textOf(new URL(base.get(), c.spec, nullptr)), c.text)
            << c.spec << " against " << (c.base ? c.base : "nothing");
    }
}

TEST(URL, refusesTextsWithoutAProtocolItKnows) {
    const Ref<URL> base(new URL("file:/g/main.gram"));
    const struct {
        const char* spec;
        const char* message;
    } cases[] = {
        {"ftp://h/x", "Unknown protocol: ftp"},
        {"c:/x", "Unknown protocol: c"},
        {" file:/a", "Unknown protocol:  file"},
        {" #x", "Malformed URL:  #x"},
        {"file://h:/a", "Malformed URL: file://h:/a"},
        {"file://h:x/a", "Malformed URL: file://h:x/a"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(messageOf([&] { Ref<URL>(new URL(base.get(), c.spec, nullptr)); }), c.message);
    }
    EXPECT_EQ(messageOf([] { Ref<URL>(new URL("x.gram")); }), "Malformed URL: x.gram");
}

TEST(URL, keepsItsParts) {
    const Ref<URL> url(new URL("http://h:81/a/b?c?d#e"));
    EXPECT_EQ(url->getHost(), "h");
    EXPECT_EQ(url->getPort(), 81);
    EXPECT_EQ(url->getFile(), "/a/b?c?d");
    EXPECT_EQ(url->getPath(), "/a/b?c");
    EXPECT_EQ(url->getQuery(), "d");
    EXPECT_EQ(url->getFragment(), "e");
    EXPECT_TRUE(url->getAuthority().isNull());

    const Ref<URL> built(new URL("file", "h", 8080, "/a#b", nullptr));
    EXPECT_EQ(built->getAuthority(), "h:8080");
    EXPECT_EQ(built->getPath(), "/a#b");
    EXPECT_EQ(textOf(built), "file://h:8080/a#b");
    EXPECT_EQ(Ref<URL>(new URL("file", "h", "/a"))->getAuthority(), "h");

    EXPECT_TRUE(*built == *Ref<URL>(new URL("file://h:8080/a#b")));
    EXPECT_FALSE(*built == *url);
    *url = *built;
    EXPECT_TRUE(*built == *url);
    EXPECT_EQ(URL::getURLStreamHandler("http"), URL::getURLStreamHandler("http"));
    EXPECT_FALSE(URL::getURLStreamHandler("HTTP"));
}

TEST(FileURLConnection, opensAbsoluteFilesAndThoseBelowTheWorkingDirectory) {
    const TempDir dir;
    dir.write("a.txt", "absolute");
    const auto contentOf = [](const std::string& url) {
        char bytes[16];
        const int n = Ref<URL>(new URL(url.c_str()))->openStream()->read(bytes, sizeof bytes);
        return std::string(bytes, static_cast<std::size_t>(n));
    };
    EXPECT_EQ(contentOf("file:" + dir / "a.txt"), "absolute");
    EXPECT_EQ(contentOf("file://localhost" + dir / "a.txt"), "absolute");
    EXPECT_EQ(contentOf("file:" + dir / "%61%2etxt"), "absolute");
    dir.write("%61%", "as it is written");
    EXPECT_EQ(contentOf("file:" + dir / "%61%"), "as it is written");

    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::current_path(dir.path());
    EXPECT_EQ(contentOf("file:/a.txt"), "absolute");
    EXPECT_EQ(messageOf([&] { contentOf("file:/missing"); }),
              "cannot open file 'missing' in mode rb");
    std::filesystem::current_path(before);

    EXPECT_EQ(messageOf([&] { contentOf("file:/dev/zero"); }), "not a regular file: /dev/zero");
    EXPECT_EQ(messageOf([&] { contentOf("file://server/a"); }),
              "Unable to connect to: file://server/a");
}

TEST(FileURLConnection, hasNoHeader) {
    const TempDir dir;
    const Ref<URL> url(new URL(("file:" + dir.write("a.txt", "x")).c_str()));
    const Ref<URLConnection> connection = url->openConnection();
    EXPECT_FALSE(connection->isConnected());
    EXPECT_EQ(connection->getInputStream(), connection->getInputStream());
    EXPECT_TRUE(connection->isConnected());
    EXPECT_EQ(connection->getContentLength(), -1);
    EXPECT_TRUE(connection->getContentEncoding().isNull());
    EXPECT_EQ(messageOf([&] { connection->getDate(); }), "Not yet implemented");
}

}  // namespace
}  // namespace QEL
