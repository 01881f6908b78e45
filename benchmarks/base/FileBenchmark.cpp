/*
 * Compares reading a file through FileInputStream with reading it through zlib directly. Both
 * functions get the same file from packedFile(), which writes it at the first call, and both count
 * the bytes after unpacking. Each pass opens the file anew and reads until a call returns no more
 * bytes.
 */
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <cstdint>
#include <filesystem>
#include <vector>

#include "base/FileInputStream.h"
#include "base/FileOutputStream.h"

namespace QEL {
namespace {

constexpr int kSize = 40 * 1024 * 1024;
constexpr int kPieceSize = 64 * 1024;

/// A file of the size of a component. Its numbers can be packed about as well as scores.
const char* packedFile() {
    // The static string makes the file once per process and keeps the returned pointer valid.
    static const std::string path = [] {
        std::string name =
            (std::filesystem::temp_directory_path() / "vevezurozBenchmark.gz").string();
        std::vector<std::uint8_t> bytes(kSize);
        std::uint32_t random = 1;
        for (std::size_t i = 0; i < bytes.size(); ++i) {
            random = random * 1664525 + 1013904223;
            // Half of the bytes are zero. The others join two bytes of the random number with &,
            // so a bit is set in only about one of four cases: 0xF0 & 0x3C gives 0x30.
            bytes[i] = i % 4 < 2 ? 0 : static_cast<std::uint8_t>(random >> 24 & random >> 16);
        }
        FileOutputStream out(name.c_str(), FileOutputStream::TRUNCATE);
        out.write(reinterpret_cast<const char*>(bytes.data()), kSize);
        // The file has to be complete before a reader opens it.
        out.close();
        return name;
    }();
    return path.c_str();
}

void readWithZlib(benchmark::State& state) {
    const char* path = packedFile();
    std::vector<char> piece(kPieceSize);
    for (auto _ : state) {
        const gzFile file = ::gzopen(path, "rb");
        while (::gzread(file, piece.data(), kPieceSize) > 0) benchmark::DoNotOptimize(piece[0]);
        ::gzclose(file);
    }
    // The count of passes has 64 bits, which the product needs: 100 passes already make 4194304000
    // bytes, too many for an int.
    state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(readWithZlib)->Unit(benchmark::kMillisecond);

/// Reads in pieces of the given size. Object streams use large pieces, text readers single bytes.
void readWithFileInputStream(benchmark::State& state) {
    const char* path = packedFile();
    const auto pieceSize = static_cast<int>(state.range(0));
    std::vector<char> piece(static_cast<std::size_t>(pieceSize));
    for (auto _ : state) {
        FileInputStream in(path);
        while (in.read(piece.data(), pieceSize) > 0) benchmark::DoNotOptimize(piece[0]);
    }
    state.SetBytesProcessed(state.iterations() * kSize);
}
// With pieces of one byte a pass makes more than 41 million calls, so the cost of a call
// dominates.
BENCHMARK(readWithFileInputStream)->Arg(kPieceSize)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace QEL
