/*
 * Writes files to the temporary directory and measures how fast they are read back, once as a long
 * array of floats and once as many small objects. objectFile() and cerealFile() take a function
 * that fills the stream, and return the path for the timed loop. Writing happens before that loop,
 * while opening the file, building the stream and filling a new container are measured in every
 * pass.
 */
#include <benchmark/benchmark.h>

#include <cereal/archives/portable_binary.hpp>
#include <cereal/types/memory.hpp>
#include <cereal/types/string.hpp>
#include <cereal/types/vector.hpp>
#include <filesystem>
#include <fstream>

#include "base/FileInputStream.h"
#include "base/FileOutputStream.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

// Reads files of the size of a large component, with the object stream and with cereal.

namespace QEL {
namespace {

// As floats of 4 bytes these make 41943040 bytes.
constexpr int kNumberCount = 10 * 1024 * 1024;
constexpr int kObjectCount = 100000;

class Item : public RefObject {
    QEL_OBJECT("benchmark/Item", RefObject)

public:
    Item() = default;
    Item(int id, float cost, const String& name) : id(id), cost(cost), name(name) {}
    // Must read the fields in the order in which write() puts them out, since nothing here marks
    // where a field begins.
    static Ref<Item> readAndConstruct(ObjectInputStream* in) {
        // The first two fields are read into variables because C++ leaves the order of evaluating
        // arguments open. Three reads inside the constructor call could take the fields in the
        // wrong order.
        const int id = in->readInt();
        const float cost = in->readFloat();
        return new Item(id, cost, in->readString());
    }
    void write(ObjectOutputStream* out) const {
        out->write(id);
        out->write(cost);
        out->write(name);
    }

    int id = 0;
    float cost = 0;
    String name;
};

// Has the same fields as Item. One serialize() serves both directions, so reading and writing
// can't get out of step. Without a constructor it remains an aggregate, which the braces in
// readObjectsWithCereal() rely on.
struct CerealItem {
    int id;
    float cost;
    std::string name;

    template <class Archive>
    void serialize(Archive& archive) {
        archive(id, cost, name);
    }
};

std::string nameOf(int i) { return "word" + std::to_string(i); }

std::string pathOf(const char* name) {
    return (std::filesystem::temp_directory_path() / name).string();
}

/// Writes the file with f(out) at the first call. Returns its path.
template <class F>
std::string objectFile(const char* name, F f) {
    const std::string path = pathOf(name);
    const Ref<FileOutputStream> file =
        FileOutputStream::construct(path.c_str(), FileOutputStream::TRUNCATE);
    // The object stream is a temporary that is released at the end of this statement, and so
    // before the file below it is closed.
    f(ObjectOutputStream::construct(file.get()).get());
    file->close();
    return path;
}

template <class F>
std::string cerealFile(const char* name, F f) {
    const std::string path = pathOf(name);
    std::ofstream file(path, std::ios::binary);
    // Stores numbers with the high byte first. The archive notes its byte order at the start, so
    // the reader needs no option, but it has to swap bytes on a little-endian machine.
    cereal::PortableBinaryOutputArchive out(
        file, cereal::PortableBinaryOutputArchive::Options::BigEndian());
    f(out);
    // On return the archive is destroyed first and the file after it, in reverse order of
    // declaration. The file is thus closed before the caller opens it.
    return path;
}

void readNumbers(benchmark::State& state, const char* name) {
    // Being static, the array is shared by both captures, and the lambda below can use it without
    // capturing it.
    static Array<float> numbers(kNumberCount, 0.25f);
    const std::string path = objectFile(name, [](ObjectOutputStream* out) { write(out, numbers); });
    for (auto _ : state) {
        const Ref<FileInputStream> file = FileInputStream::construct(path.c_str());
        Array<float> back;
        read(ObjectInputStream::construct(file.get()).get(), back);
        benchmark::DoNotOptimize(back.data());
    }
    // Counts the bytes of the floats in memory, not those of the file, so plain and packed results
    // can be compared.
    state.SetBytesProcessed(state.iterations() * 4LL * kNumberCount);
}
BENCHMARK_CAPTURE(readNumbers, plain, "vevezurozNumbers")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(readNumbers, packed, "vevezurozNumbers.gz")->Unit(benchmark::kMillisecond);

void readNumbersWithCereal(benchmark::State& state) {
    const std::string path = cerealFile(
        "vevezurozNumbers.cereal", [](auto& out) { out(std::vector<float>(kNumberCount, 0.25f)); });
    for (auto _ : state) {
        std::ifstream file(path, std::ios::binary);
        cereal::PortableBinaryInputArchive in(file);
        std::vector<float> back;
        in(back);
        benchmark::DoNotOptimize(back.data());
    }
    state.SetBytesProcessed(state.iterations() * 4LL * kNumberCount);
}
BENCHMARK(readNumbersWithCereal)->Unit(benchmark::kMillisecond);

void readObjects(benchmark::State& state) {
    // Registers the class before the loop, in which the stream has to build Items from the file.
    registerReader<Item>();
    const std::string path = objectFile("vevezurozObjects", [](ObjectOutputStream* out) {
        Array<Ref<Item>> items;
        for (int i = 0; i < kObjectCount; ++i) {
            items.pushBack(new Item(i, 0.5f, nameOf(i).c_str()));
        }
        write(out, items);
    });
    for (auto _ : state) {
        const Ref<FileInputStream> file = FileInputStream::construct(path.c_str());
        Array<Ref<Item>> back;
        read(ObjectInputStream::construct(file.get()).get(), back);
        benchmark::DoNotOptimize(back.data());
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(readObjects)->Unit(benchmark::kMillisecond);

void readObjectsWithCereal(benchmark::State& state) {
    const std::string path = cerealFile("vevezurozObjects.cereal", [](auto& out) {
        // Shared pointers match the references in readObjects(): cereal also gives each object its
        // own allocation and keeps track of the ones it has seen.
        std::vector<std::shared_ptr<CerealItem>> items;
        for (int i = 0; i < kObjectCount; ++i) {
            items.push_back(std::make_shared<CerealItem>(CerealItem{i, 0.5f, nameOf(i)}));
        }
        out(items);
    });
    for (auto _ : state) {
        std::ifstream file(path, std::ios::binary);
        cereal::PortableBinaryInputArchive in(file);
        std::vector<std::shared_ptr<CerealItem>> back;
        in(back);
        benchmark::DoNotOptimize(back.data());
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(readObjectsWithCereal)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace QEL
