/*
 * Installs small components below a temporary directory through a ResourceManager, then reads and
 * lists them by key and type. The fixture gives each test a fresh directory and manager, and
 * `Note` serves as the component, with a way to make saving fail. Listings are kept until
 * `refresh`, so the order of installing, listing and refreshing matters in these tests. The tests
 * at the end store object descriptors and context configurations directly in streams and check
 * which versions are written and accepted.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "base/Log.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "base/TempDir.h"
#include "recognition/ObjectDescriptor.h"
#include "recognition/RecognizerContextConfig.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"

namespace QEL {
namespace {

/// A component that consists of a text. Without a text, it can't be read.
class Note : public IInstallable {
public:
    Note(const char* type, const char* text)
        : descriptor_(new ObjectDescriptor(type)), text_(text) {}
    Ref<IObjectDescriptor> getObjectDescriptor() const override { return descriptor_; }
    void saveObject(ObjectOutputStream* out) const override {
        // This lets a test make an install fail after the manager has begun to save the component.
        if (!text_) QEL_THROW(IllegalStateException, "no text");
        out->write(String(text_));
    }

private:
    Ref<ObjectDescriptor> descriptor_;
    // The text is not copied, so it must outlive the note; the tests pass string literals.
    const char* text_;
};

class ResourceManagerTest : public testing::Test {
protected:
    // Runs once before the first test of the fixture. The tests below that don't use the fixture
    // have to call it themselves.
    static void SetUpTestSuite() { TessaronInit(); }

    // The note is gone when this returns, so whatever `read` finds later comes from the stored
    // file.
    void install(const char* key, const char* text, const char* type = "note") {
        manager->install(key, Ref(new Note(type, text)).get());
    }
    std::string read(const char* key, const char* type = "note") {
        return manager->getObjectInputStream(key, type)->readString().utf8();
    }
    std::vector<std::string> list(const String& type = String()) {
        std::vector<std::string> keys;
        for (const String& key : manager->listAvailable(type)) keys.push_back(key.utf8());
        return keys;
    }

    // Must stay above `manager`, whose initializer uses the path: members are initialized in the
    // order of their declaration.
    const TempDir dir;
    Ref<ResourceManager> manager = ResourceManager::construct((dir.path() + "//").c_str());
};

using Keys = std::vector<std::string>;

TEST_F(ResourceManagerTest, keysNameFilesBelowTheDirectory) {
    // This first listing is empty and is kept by the manager, which is why the next one is still
    // empty after two installs.
    EXPECT_EQ(list(), Keys());
    install("b.my model", "1");
    install("a", "2", "other");
    EXPECT_EQ(read("b.my model"), "1");
    // A dot in a key leads into a subdirectory and a space is written as "#A", so "b.my model"
    // becomes "b/my#Amodel.tn". The length 4 is needed because the expected text contains a zero
    // byte, where a plain literal would end.
    EXPECT_EQ(dir.read("b/my#Amodel.tn").substr(0, 4), std::string("OO\0\x38", 4));
    // Files are only listed again when `refresh` is called.
    EXPECT_EQ(list(), Keys());
    // Links that lead to a directory above must not add anything.
    std::filesystem::create_directory_symlink("..", dir / "b/up");
    // This link leads to its own directory, so a walk that followed it would never come to an end
    // or would find the same file under ever longer keys.
    std::filesystem::create_directory_symlink(".", dir / "b/here");
    manager->refresh();
    EXPECT_EQ(list(), (Keys{"a", "b.my model"}));
    EXPECT_EQ(list("note"), (Keys{"b.my model"}));
    EXPECT_EQ(list("nothing"), Keys());
    EXPECT_EQ(messageOf([&] { read("a"); }), "Expected type:note got:other");
    EXPECT_EQ(messageOf([&] { manager->getKeyFromFileName("a.txt"); }),
              "File 'a.txt' not a valid component name.");
    EXPECT_EQ(manager->getObjectDescriptor("a")->getType(), "other");

    // If there is a packed file, it is preferred.
    dir.write("a.tn.gz", "");
    install("a", "packed");
    // These two bytes open every gzip file, so the install has filled the packed file that was
    // empty before.
    EXPECT_EQ(dir.read("a.tn.gz").substr(0, 2), "\x1f\x8b");
    EXPECT_EQ(read("a"), "packed");
    manager->refresh();
    // "a" was first installed with type "other". It counts as a note now, so listing prefers the
    // packed file just as reading does.
    EXPECT_EQ(list("note"), (Keys{"a", "b.my model"}));
}

TEST_F(ResourceManagerTest, aFailedInstallLeavesTheOldFile) {
    install("x", "old");
    EXPECT_EQ(messageOf([&] { install("x", nullptr); }), "no text");
    EXPECT_EQ(messageOf([&] { manager->install("x", nullptr); }), "There is nothing to install.");
    EXPECT_EQ(read("x"), "old");
    manager->refresh();
    // Only "x" is listed, so the failed installs leave no partial file behind that looks like a
    // component.
    EXPECT_EQ(list(), (Keys{"x"}));
}

TEST_F(ResourceManagerTest, oneOddFileHidesNoOther) {
    install("good", "1");
    install("[odd].good", "1");
    // The first 70 bytes are fewer than the whole file, so this one breaks off in the middle.
    dir.write("cut.tn", dir.read("good.tn").substr(0, 70));
    dir.write("empty.tn", "");
    // A lone 'N' is a stored null reference: the file can be read but has no descriptor. It is
    // therefore left out of the list without being logged as corrupted.
    dir.write("null.tn", "N");
    dir.write("text.txt", "");
    std::filesystem::create_directory(dir / "directory.tn");
    std::filesystem::create_directory(dir / "dot.");
    // The content is good, but dots separate directories in a key, so no key can lead into a
    // directory whose own name ends in a dot.
    dir.write("dot./unreachable.tn", dir.read("good.tn"));
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setInfo(log.get());
    // No `refresh` is needed here, since this is the first time this manager lists its files.
    EXPECT_EQ(list(), (Keys{"[odd].good", "good"}));
    // The log is shared by the whole process, so it is reset before the checks.
    Log::setInfo(nullptr);
    std::string lines;
    // The names are in alphabetical order because the log is compared as one text. Files that are
    // merely skipped, such as "text.txt", must not appear in it.
    for (const char* name : {"cut.tn", "directory.tn", "empty.tn"}) {
        lines += "Corrupted component file: " + dir / name;
    }
    EXPECT_EQ(log->toString(), lines.c_str());
    EXPECT_EQ(messageOf([&] { read("null"); }), "Expected type:note got:");
}

TEST_F(ResourceManagerTest, needsADirectoryItCanResolve) {
    EXPECT_EQ(messageOf([] { ResourceManager::construct(String()); }), "null resMgr basePath");
    // The slash at the end of the message was not in the argument: it is added before the variable
    // is resolved.
    EXPECT_EQ(messageOf([] { ResourceManager::construct("$(QEL_NOWHERE)/x"); }),
              "Cannot resolve base path : $(QEL_NOWHERE)/x/");
}

TEST(ObjectDescriptor, comesBackFromItsStoredForm) {
    TessaronInit();
    const Ref<ObjectDescriptor> descriptor(new ObjectDescriptor("t"));
    descriptor->set("a", 1);
    descriptor->set("a", "text");
    descriptor->set("x", 0.5f);
    descriptor->addDll("lib");
    // A name holds one value whatever its type, so the text has replaced the int 1.
    EXPECT_TRUE(descriptor->hasString("a") && !descriptor->hasInt("a"));
    EXPECT_EQ(descriptor->listIntProperties().size(), 0);
    const std::string bytes = written([&](ObjectOutputStream* out) { descriptor->write(out); });
    const auto back = ObjectDescriptor::readAndConstruct(streamOver(bytes).get());
    EXPECT_EQ(back->toString(), descriptor->toString());
    EXPECT_EQ(back->getLibraryNames(), Array<String>{String("lib")});
    // The first version ends behind the properties. They are empty when they are missing.
    const auto old =
        ObjectDescriptor::readAndConstruct(streamOver(streamBytes(1, String("t"), 'N')).get());
    EXPECT_FALSE(old->hasProperty("a"));
    // The stream holds nothing but the number 3, so the version has to be refused before any other
    // field is read.
    EXPECT_EQ(
        messageOf([] { ObjectDescriptor::readAndConstruct(streamOver(streamBytes(3)).get()); }),
        "cannot deserialized version 3 of object "
        "com/velmorantigrix/tessaron/recognition/ObjectDescriptor");
}

TEST(RecognizerContextConfig, takesTheLowestVersionThatHoldsItsValues) {
    TessaronInit();
    const Ref<RecognizerContextConfig> config(new RecognizerContextConfig);
    const auto stored = [&] {
        return written([&](ObjectOutputStream* out) { config->write(out); });
    };
    // Checks the last byte of the leading version number, then reads the bytes and stores the
    // result again, which must give the same bytes. The changes to `config` add up between the
    // calls, so the expected version can only rise.
    const auto expectVersion = [&](int version) {
        const std::string bytes = stored();
        EXPECT_EQ(bytes[3], version);
        const auto back = RecognizerContextConfig::readAndConstruct(streamOver(bytes).get());
        EXPECT_TRUE(written([&](ObjectOutputStream* out) { back->write(out); }) == bytes);
    };
    expectVersion(6);
    config->trellisTreeParameter = 4000;
    expectVersion(7);
    config->costCacheMaxTime = 5;
    expectVersion(8);
    config->revivalFrameN = 5;
    config->autoPunctTokens = {String(","), String(".")};
    config->setTopNRange({10, 30});
    expectVersion(9);
    // The range runs from 10 to 30, and 20 is its middle, which belongs to a setting of 0.5.
    EXPECT_EQ(config->topN, 20);
    config->setSpeedVsAccuracy(0.625f);
    // 10 + 0.625 * 20 = 22.5, which is rounded up to 23.
    EXPECT_EQ(config->topN, 23);
    EXPECT_EQ(messageOf([&] { config->setTopNRange({}); }), "yVal empty.");
    EXPECT_EQ(config->topN, 23);
    forEachDamage(stored(), [](const std::string& damaged) {
        RecognizerContextConfig::readAndConstruct(streamOver(damaged).get());
    });
}

TEST(RecognizerContextConfig, readsTheFirstVersion) {
    const std::string bytes = written([](ObjectOutputStream* out) {
        for (int x : {1, 250, 150}) out->write(x);
        // These are the penalty, the weight and the cost of fillers.
        for (float x : {40.0f, 2.0f, 0.25f}) out->write(x);
        // The C++ type of each argument decides how it is stored, so 100 and 150.0f are not
        // interchangeable in form, and changing a literal's type would change the bytes.
        out->write(100);
        out->write(150.0f);
        out->write(true);
        out->write(10.0f);
        // Each beam follows a flag of its own. The third one is the heap beam width that is
        // checked below.
        for (float beam : {1.0f, 2.0f, 3.0f}) {
            out->write(false);
            out->write(beam);
        }
        out->write(false);
        out->write(4);
        out->write(false);
        out->write(0.5f);
        out->write(false);
        out->write(6);
        for (float x : {0.5f, 7.0f, 8.0f}) out->write(x);
    });
    const Ref<ObjectInputStream> in = streamOver(bytes);
    const auto config = RecognizerContextConfig::readAndConstruct(in.get());
    // Reaching the end here proves that the reader took exactly the fields written above and left
    // none over.
    EXPECT_THROW(in->readByte(), EOFException);
    EXPECT_EQ(config->lmWeight, 2.0f);
    EXPECT_EQ(config->dictWeight, 1.0f);
    EXPECT_EQ(config->heapBeamWidth, 3.0f);
    EXPECT_EQ(config->topN, 6);
    EXPECT_EQ(config->passiveDecoderBeamWidth, 8.0f);
    // No such value was written above, so the reader has to supply it for a version that lacks the
    // field.
    EXPECT_EQ(config->globalTopN, 2147418112);
    EXPECT_TRUE(config->insertAutoPunctTokens);
}

}  // namespace
}  // namespace QEL
