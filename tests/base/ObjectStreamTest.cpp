#include <gtest/gtest.h>

#include "base/Log.h"
#include "base/StreamBytes.h"

namespace QEL {
namespace {

class Node : public RefObject {
    QEL_OBJECT("t/Node", RefObject)

public:
    explicit Node(int value, Ref<Node> next = nullptr) : value(value), next(next) {}
    static Ref<Node> readAndConstruct(ObjectInputStream* in) {
        const int value = in->readInt();
        Ref<Node> next;
        read(in, next);
        return new Node(value, next);
    }
    void write(ObjectOutputStream* out) const {
        out->write(value);
        out->writeReference(next);
    }

    int value;
    Ref<Node> next;
};

class Scaled : public RefObject {
    QEL_OBJECT("t/Scaled", RefObject)

public:
    static Ref<Scaled> readAndConstruct(ObjectInputStream* in, int factor) {
        const Ref<Scaled> scaled(new Scaled);
        scaled->value = in->readInt() * factor;
        return scaled;
    }
    void write(ObjectOutputStream* out, int divisor) const { out->write(value / divisor); }

    int value = 0;
};

class Resource : public NamedResource {
    QEL_OBJECT("t/Resource", NamedResource)

public:
    static Ref<Resource> readAndConstruct(ObjectInputStream* in) {
        const Ref<Resource> resource(new Resource);
        resource->setResourceName(in->readString());
        return resource;
    }
    void write(ObjectOutputStream* out) const { out->write(getResourceName()); }
};

class ObjectStream : public testing::Test {
protected:
    ObjectStream() {
        registerReader<Node>();
        registerReader<Scaled>();
        registerReader<Resource>();
    }
};

TEST_F(ObjectStream, writesTheseBytes) {
    const std::string bytes = written([](ObjectOutputStream* out) {
        out->write(true);
        out->write(1);
        out->write("abc");
        out->write(String("abc"));
        out->write(String());
        out->write("");
        out->writeReference(Ref<Node>());
        out->write(short{-2});
        out->write(1.0f);
        out->write(-2.0);
        out->write(0x0102030405060708LL);
        out->write(ModelScore::fromRaw(384));
        write(out, Array<unsigned short>{1, 65535});
    });
    EXPECT_EQ(bytes, fromHex("54 00000001 4F0003616263 5200000000 4FFFFF 4F0000 4E FFFE 3F800000"
                             " C000000000000000 0102030405060708 3FC00000 00000002 0001FFFF"));
}

TEST_F(ObjectStream, writesEachObjectOnce) {
    const Ref<Node> tail(new Node(5));
    const Ref<Node> head(new Node(7, tail));
    const std::string bytes = written([&](ObjectOutputStream* out) {
        out->writeReference(head);
        out->writeReference(tail);
        EXPECT_TRUE(out->holds(tail.get()));
    });
    EXPECT_EQ(bytes,
              fromHex("4F 4F0006742F4E6F6465 00000007 4F 5200000000 00000005 4E 5200000001"));

    const Ref<ObjectInputStream> in = streamOver(bytes);
    Ref<Node> first;
    Ref<Node> second;
    read(in.get(), first);
    read(in.get(), second);
    EXPECT_EQ(first->value, 7);
    EXPECT_EQ(first->next, second);
    EXPECT_EQ(second->value, 5);
    EXPECT_THROW(in->readByte(), EOFException);
}

TEST_F(ObjectStream, takesWritersAndReadersOfTheCaller) {
    struct Fives : ReferenceWriter {
        void write(ObjectOutputStream* out) const override { out->write(55); }
    };
    const Ref<Scaled> scaled(new Scaled);
    scaled->value = 12;
    const std::string bytes = written([&](ObjectOutputStream* out) {
        out->writeReference(scaled, detail::ReferenceWriter1Params<Scaled, int>(scaled, 4));
        const Ref<Scaled> other(new Scaled);
        out->writeReference(other.get(), Fives());
        const Ref<Node> node(new Node(7));
        out->writeReference(node.get(), detail::ReferenceWriter0Params<Node>(node));
    });

    const Ref<ObjectInputStream> in = streamOver(bytes);
    using ScaledReader = Ref<RefObject> (*)(ObjectInputStream*, int);
    for (const int value : {30, 550}) {
        const Ref<RefObject> read =
            in->readReference(detail::ReferenceReader1Params<ScaledReader, int>(10));
        EXPECT_EQ(checkedCast<Scaled>(read.get())->value, value);
    }
    const Ref<RefObject> node = in->readReference(detail::ReferenceReader0Params());
    EXPECT_EQ(checkedCast<Node>(node.get())->value, 7);
}

TEST_F(ObjectStream, refusesReadersOfAnotherKind) {
    const Ref<Scaled> scaled(new Scaled);
    scaled->value = 12;
    const std::string bytes =
        written([&](ObjectOutputStream* out) { out->writeReference(scaled, 3); });
    Ref<Scaled> back;
    read<Scaled, int>(streamOver(bytes).get(), back, 10);
    EXPECT_EQ(back->value, 40);
    try {
        read(streamOver(bytes).get(), back);
        FAIL();
    } catch (const Exception& e) {
        EXPECT_STREQ(e.message(),
                     "type t/Scaled is not registered in type registry for deserialization");
    }
    Ref<Node> node;
    EXPECT_THROW((read<Node, int>(streamOver(bytes).get(), node, 1)), Exception);
}

TEST_F(ObjectStream, storesLongTexts) {
    for (std::size_t n : {0u, 255u, 257u, 65534u, 65535u, 3000000u}) {
        const String text(std::string(n, 'x').c_str());
        const std::string bytes = written([&](ObjectOutputStream* out) {
            out->write(text);
            writeLongString(out, text);
            writeLongString(out, String());
        });
        EXPECT_EQ(bytes[0], n < 65535 ? 'O' : 'L');
        const Ref<ObjectInputStream> in = streamOver(bytes);
        EXPECT_TRUE(in->readString() == text);
        EXPECT_TRUE(readLongString(in.get()) == text);
        EXPECT_TRUE(readLongString(in.get()).isNull());
    }
}

class Texts : public RefObject, public TextKeeper {
    QEL_OBJECT("t/Texts", RefObject)

public:
    unsigned int keepText(const char* text) override {
        texts.push_back(text);
        return static_cast<unsigned>(texts.size() - 1);
    }
    String getKeptText(unsigned int number) const override { return texts[number]; }

    std::vector<String> texts;
};

TEST_F(ObjectStream, leavesTextsToTheirKeepers) {
    const String texts[] = {"a", String(), "b", std::string(300, 'x').c_str(), "", "c", "d"};
    const std::string bytes = written([&](ObjectOutputStream* out) {
        for (int round = 0; round < 3; ++round) {
            for (const String& text : texts) out->write(text);
        }
    });
    const Ref<ObjectInputStream> in = streamOver(bytes);
    const Ref<Texts> keepers[] = {new Texts, new Texts};
    // Texts 1 and 4 are kept by the stream, the others by one of the two keepers.
    for (int i = 0; i < 7; ++i) {
        Texts* keeper = keepers[i / 3 % 2].get();
        if (i % 3 == 1) {
            EXPECT_TRUE(in->readString() == texts[i]);
        } else {
            const unsigned int number = in->readText(keeper, keeper);
            EXPECT_EQ(number, keeper->texts.size() - 1);
        }
    }
    for (const String& text : texts) EXPECT_TRUE(in->readString() == text);
    // A text that a keeper has already gets the same number again.
    EXPECT_EQ(keepers[0]->texts.size(), 3u);
    for (const String& text : texts) {
        const unsigned int number = in->readText(keepers[0].get(), keepers[0].get());
        EXPECT_TRUE(keepers[0]->texts[number] == text);
    }
    EXPECT_EQ(keepers[0]->texts.size(), 7u);
}

TEST_F(ObjectStream, sharesNamedResources) {
    const Ref<Resource> resource(new Resource);
    resource->setResourceName("model");
    const std::string bytes =
        written([&](ObjectOutputStream* out) { out->writeReference(resource); });
    const Ref<ResourceCache> cache(new ResourceCache);
    Ref<Resource> loaded[2];
    for (Ref<Resource>& target : loaded) {
        const Ref<ObjectInputStream> in = streamOver(bytes);
        in->setResourceCache(cache.get());
        read(in.get(), target);
    }
    EXPECT_EQ(loaded[0], loaded[1]);
    EXPECT_THROW(cache->registerSharedObject(resource.get()), Exception);
    cache->garbageCollection();
    EXPECT_EQ(cache->getSharedObject("model"), loaded[0].get());
    loaded[0] = loaded[1] = nullptr;
    cache->garbageCollection();
    EXPECT_EQ(cache->getSharedObject("model"), nullptr);
}

TEST_F(ObjectStream, refusesDamagedStreams) {
    const struct {
        const char* what;
        const char* hex;
        const char* message;
    } cases[] = {
        {"string tag", "58", "ObjectInputStream::readString: corrupt archive."},
        {"string index", "5200000000",
         "ObjectInputStream::readString() detected stream corruption."},
        {"negative length", "4CFFFFFFFF", "ObjectInputStream::readString: corrupt archive."},
        {"length beyond the data", "4C7FFFFFFF61",
         "ObjectInputStream corrupt (reached premature end of stream)"},
        {"cut text", "4F00036162", "ObjectInputStream corrupt (reached premature end of stream)"},
    };
    for (const auto& c : cases) {
        try {
            streamOver(fromHex(c.hex))->readString();
            ADD_FAILURE() << c.what;
        } catch (const IOException& e) {
            EXPECT_STREQ(e.message(), c.message) << c.what;
        }
    }
    // An object that refers to itself.
    Ref<Node> node;
    EXPECT_THROW(read(streamOver(fromHex("4F4F0006742F4E6F646500000007 5200000000")).get(), node),
                 IOException);
    Array<int> numbers;
    EXPECT_THROW(read(streamOver(fromHex("7FFFFFFF 00000001")).get(), numbers), EOFException);
    Array<String> texts;
    EXPECT_THROW(read(streamOver(fromHex("7FFFFFFF 4F0000")).get(), texts), EOFException);
}

TEST_F(ObjectStream, limitsNesting) {
    Ref<Node> chain;
    for (int i = 0; i < kMaxReferenceDepth; ++i) chain = new Node(i, chain);
    const std::string bytes = written([&](ObjectOutputStream* out) { out->writeReference(chain); });
    Ref<Node> back;
    read(streamOver(bytes).get(), back);
    EXPECT_EQ(back->value, kMaxReferenceDepth - 1);
    const Ref<Node> longer(new Node(0, chain));
    EXPECT_THROW(written([&](ObjectOutputStream* out) { out->writeReference(longer); }),
                 IOException);
    std::string endless;
    for (int i = 0; i < 100000; ++i)
        endless += fromHex(i ? "4F5200000000" : "4F4F0006742F4E6F6465") + "0000";
    EXPECT_THROW(read(streamOver(endless).get(), back), IOException);
}

TEST_F(ObjectStream, readsClassesWhoseReaderCameWithoutItsType) {
    const auto reader =
        +[](ObjectInputStream* in) -> Ref<RefObject> { return new Node(in->readInt(), nullptr); };
    detail::getTypeRegistryForDeserialization().put("t/Bare", reinterpret_cast<void (*)()>(reader));
    Ref<Node> node;
    read(streamOver(fromHex("4F4F0006742F42617265 00000007")).get(), node);
    EXPECT_EQ(node->value, 7);
}

TEST(String2VoidFunc, mapsOldNamesAndNotesThem) {
    detail::String2VoidFunc registry;
    const auto function = +[] {};
    registry.put("com/velmorantigrix/tessaron/util/PropertyInt", function);
    registry.put("com/velmorantigrix/tessaron/util/PropertyFloat", function);
    registry.put("com/velmorantigrix/tessaron/util/PropertyInt", function);
    EXPECT_THROW(registry.put(
                     "com/velmorantigrix/tessaron/util/PropertyInt", +[] { throw 1; }),
                 Exception);
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setErr(log.get());
    EXPECT_EQ(registry.get("com/velmorantigrix/tessaron/base/PropertyFloat"), function);
    EXPECT_STREQ(log->toString().utf8(), "");
    EXPECT_EQ(registry.get("com/velmorantigrix/tessaron/base/PropertyInt"), function);
    EXPECT_STREQ(log->toString().utf8(), "deserializing old format PropertyXyz (update file!)\n");
    Log::setErr(nullptr);
}

}  // namespace
}  // namespace QEL
