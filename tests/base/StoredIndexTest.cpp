#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/IndexMapper.h"
#include "base/IndexSetSerializer.h"
#include "base/StreamBytes.h"

namespace QEL {
namespace {

using testing::ElementsAre;

constexpr int kNone = static_cast<int>(0x80000001);

template <class I, class K>
std::string bytesOf(const IndexSet<I, K>& set) {
    return written(
        [&](ObjectOutputStream* out) { detail::IndexSetSerializer<I, K>::write(out, set); });
}

template <class I, class K>
void readFrom(const std::string& bytes, IndexSet<I, K>& set) {
    detail::IndexSetSerializer<I, K>::read(streamOver(bytes).get(), set);
}

TEST(IndexSetSerializer, keepsTheseBytes) {
    IndexSet<int, int> numbers(4);
    for (int key : {5, 6, 7}) numbers.put(key);
    numbers.remove(6);
    const std::string stored = streamBytes(0, 0, char{4}, kNone,  //
                                           1, 2,                  // buckets
                                           1, 3,                  // free head, entries
                                           5, 5, kNone, kNone, 3, 7, 7, 0, 2);
    EXPECT_EQ(bytesOf(numbers), stored);

    IndexSet<int, int> copy;
    copy.put(99);
    readFrom(stored, copy);
    EXPECT_EQ(copy.getSize(), 2);
    EXPECT_EQ(copy.getBucketCount(), 1u);
    EXPECT_EQ(copy.getIndex(7), 2);
    EXPECT_EQ(copy.getIndex(99), copy.none);
    EXPECT_EQ(copy.put(8), 1);
    EXPECT_EQ(copy.put(9), 3);

    IndexSet<unsigned short, String> names(1);
    names.put("a");
    EXPECT_EQ(bytesOf(names),
              streamBytes(0, 0, char{2}, 0xFFFF, 1, 0, kNone, 1, 0x61, String("a"), kNone, 1));
}

TEST(IndexSetSerializer, refusesDamagedStreams) {
    const struct {
        const char* what;
        std::string bytes;
        const char* kind;
    } cases[] = {
        {"unknown version", streamBytes(1), "IOException"},
        {"entries without buckets", streamBytes(0, 0, char{2}, 0xFFFF, 0, kNone, 1), "IOException"},
        {"negative buckets", streamBytes(0, 0, char{2}, 0xFFFF, -1), "IOException"},
        {"more entries than numbers", streamBytes(0, 0, char{2}, 0xFFFF, 1, kNone, kNone, 65535),
         "IOException"},
        {"buckets beyond the data", streamBytes(0, 0, char{2}, 0xFFFF, 0x7FFFFFFF, 1, 1),
         "EOFException"},
        {"entries beyond the data", streamBytes(0, 0, char{2}, 0xFFFF, 1, kNone, kNone, 65534, 1),
         "EOFException"},
    };
    for (const auto& c : cases) {
        IndexSet<unsigned short, int> set;
        set.put(3);
        try {
            readFrom(c.bytes, set);
            ADD_FAILURE() << c.what;
        } catch (const Exception& e) {
            EXPECT_STREQ(e.getName(), c.kind) << c.what;
        }
        EXPECT_EQ(set.getIndex(3), 0) << c.what;
    }

    IndexSet<unsigned short, String> names;
    for (const char* key : {"a", "b", "c", "d"}) names.put(key);
    names.remove("b");
    forEachDamage(bytesOf(names), [](const std::string& damaged) {
        IndexSet<unsigned short, String> set;
        readFrom(damaged, set);
        EXPECT_EQ(set.getKeys().size(), set.getSize());
        set.put("e");
        EXPECT_TRUE(set.contains("e"));
    });
}

TEST(IndexMapper, numbersByFirstAppearance) {
    IndexMapper<unsigned short> mapper;
    mapper.put(Array<unsigned short>{7, 3, 7, 65535, 2});
    EXPECT_THAT(mapper.getInverse(), ElementsAre(7, 3, 2));
    EXPECT_EQ(mapper[2], 2);
    EXPECT_EQ(mapper[4], mapper.none);
    EXPECT_EQ(mapper[9], mapper.none);
    EXPECT_EQ(mapper(1), 3);
    EXPECT_EQ(mapper(3), mapper.none);
    EXPECT_EQ(written([&](ObjectOutputStream* out) {
                  mapper.writeInt(out, 3);
                  mapper.writeInt(out, mapper.none);
                  mapper.writeShort(out, 2);
              }),
              streamBytes(1, kNone, short{2}));
    const Ref<ObjectInputStream> in = streamOver(streamBytes(2, kNone, short{1}, short{-1}));
    EXPECT_EQ(mapper.readInt(in.get()), 2);
    EXPECT_EQ(mapper.readInt(in.get()), mapper.none);
    EXPECT_EQ(mapper.readShort(in.get()), 3);
    EXPECT_EQ(mapper.readShort(in.get()), mapper.none);
}

TEST(IndexMapper, takesAListAsItWasRead) {
    IndexMapper<int> mapper;
    mapper.put(4);
    mapper.assign({8, kNone, 8, 1});
    EXPECT_EQ(mapper(2), 8);
    EXPECT_EQ(mapper(3), 1);
    EXPECT_EQ(mapper[8], 0);
    EXPECT_EQ(mapper[4], mapper.none);
}

TEST(IndexMapper, refusesWhatItDoesNotKnow) {
    IndexMapper<int> mapper;
    mapper.put(4);
    const auto read = [&](int number) {
        return [&mapper, number] { mapper.readInt(streamOver(streamBytes(number)).get()); };
    };
    const struct {
        std::function<void()> step;
        const char* message;
    } cases[] = {
        {[&] { mapper.put(-5); }, "IndexMapper<T_>::operator[]()"},
        {[&] { mapper.put(0x7FFFFFFF); }, "IndexMapper<T_>::operator[]()"},
        {[&] { written([&](ObjectOutputStream* out) { mapper.writeInt(out, 3); }); },
         "IndexMapper<T_>::writeInt"},
        {read(1), "IndexMapper<T_>::readInt"},
        {read(-1), "IndexMapper<T_>::operator()()"},
    };
    for (const auto& c : cases) {
        try {
            c.step();
            ADD_FAILURE() << c.message;
        } catch (const IndexOutOfBoundsException& e) {
            EXPECT_STREQ(e.message(), c.message);
            EXPECT_STREQ(e.getFile(), "src/base/IndexMapper");
        }
    }
}

}  // namespace
}  // namespace QEL
