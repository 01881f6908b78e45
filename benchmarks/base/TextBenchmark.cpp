/*
 * Measures work on text: collecting words in a set, encoding UTF-8, and splitting into words or
 * tokens. Each of the program's classes for sets, encoding and splitting has a counterpart from
 * the standard library or iconv. The input comes from words() and text(), which are built once
 * from a fixed start value, the second by joining the first.
 */
#include <benchmark/benchmark.h>
#include <iconv.h>

#include <string>
#include <unordered_set>
#include <vector>

#include "base/CharSetProvider.h"
#include "base/IOutputStream.h"
#include "base/IndexSet.h"
#include "base/OutputStreamWriter.h"
#include "base/Tokenizer.h"

namespace QEL {
namespace {

/// As many words as in a large vocabulary. One in eight has a letter beyond ASCII.
const std::vector<std::string>& words() {
    static const std::vector<std::string> all = [] {
        std::vector<std::string> made;
        std::uint32_t random = 1;
        for (int i = 0; i < 100000; ++i) {
            std::string word;
            // Words have 3 to 11 letters before the ending. For i = 16 there are 3 + 7 = 10
            // letters, and as 16 is divisible by 8, the two bytes of the extra letter make it 12
            // bytes. Words may repeat, above all the short ones.
            for (int n = 3 + i % 9; n > 0; --n) {
                random = random * 1664525 + 1013904223;
                word += static_cast<char>('a' + (random >> 24) % 26);
            }
            made.push_back(i % 8 ? word : word + "\xC3\xA9");
        }
        return made;
    }();
    return all;
}

const std::string& text() {
    static const std::string all = [] {
        std::string joined;
        // Leaves a blank after the last word too, which splitWithFind() relies on.
        for (const std::string& word : words()) joined += word + " ";
        return joined;
    }();
    return all;
}

void collectWordsInUnorderedSet(benchmark::State& state) {
    for (auto _ : state) {
        std::unordered_set<std::string> set;
        // Passing c_str() makes the set build its own string from a pointer, as the IndexSet has
        // to do below.
        for (const std::string& word : words()) set.insert(word.c_str());
        benchmark::DoNotOptimize(set.size());
    }
}
BENCHMARK(collectWordsInUnorderedSet)->Unit(benchmark::kMillisecond);

void collectWordsInIndexSet(benchmark::State& state) {
    for (auto _ : state) {
        IndexSet<int, String> set;
        for (const std::string& word : words()) set.put(word.c_str());
        benchmark::DoNotOptimize(set.getSize());
    }
}
BENCHMARK(collectWordsInIndexSet)->Unit(benchmark::kMillisecond);

void encodeWithIconv(benchmark::State& state) {
    std::vector<char> out(2 * text().size());
    const iconv_t converter = ::iconv_open("UTF-8", "UTF-8");
    for (auto _ : state) {
        // All four variables are set anew in each pass, because iconv moves the pointers and
        // lowers the counts. The cast is needed only for its signature, as the input isn't
        // changed.
        char* from = const_cast<char*>(text().data());
        char* to = out.data();
        std::size_t left = text().size();
        std::size_t room = out.size();
        ::iconv(converter, &from, &left, &to, &room);
        benchmark::DoNotOptimize(out[0]);
    }
    ::iconv_close(converter);
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text().size()));
}
BENCHMARK(encodeWithIconv)->Unit(benchmark::kMicrosecond);

// Discards the encoded bytes, so that only the writer is measured. It looks at the first byte
// whatever the length, so the pointer must lead to at least one byte.
class Drain : public IOutputStream {
public:
    void write(const char* bytes, unsigned int) override { benchmark::DoNotOptimize(bytes[0]); }
    void flush() override {}
    void close() override {}
};

void encodeWithOutputStreamWriter(benchmark::State& state) {
    const Ref<OutputStreamWriter> writer = OutputStreamWriter::construct(
        Ref<IOutputStream>(new Drain).get(), CharSetProvider::getUtf8CharSet().get());
    for (auto _ : state) writer->write(text().c_str());
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text().size()));
}
BENCHMARK(encodeWithOutputStreamWriter)->Unit(benchmark::kMicrosecond);

void splitWithFind(benchmark::State& state) {
    for (auto _ : state) {
        std::vector<std::string> pieces;
        for (std::size_t begin = 0; begin < text().size();) {
            // A blank is always found, because the text ends with one. Otherwise end would be
            // npos, end + 1 would wrap to 0, and the loop would start over.
            const std::size_t end = text().find_first_of(" \t\r\n", begin);
            // Two separators in a row give end == begin, and no empty piece is stored.
            if (end > begin) pieces.push_back(text().substr(begin, end - begin));
            begin = end + 1;
        }
        benchmark::DoNotOptimize(pieces.size());
    }
}
BENCHMARK(splitWithFind)->Unit(benchmark::kMillisecond);

void splitText(benchmark::State& state) {
    const String whole(text().c_str());
    for (auto _ : state) benchmark::DoNotOptimize(Tokenizer::constructStringArray(whole).size());
}
BENCHMARK(splitText)->Unit(benchmark::kMillisecond);

void readTokens(benchmark::State& state) {
    const String whole(text().c_str());
    // Held here for the whole run, since the tokenizers get only the bare pointer.
    const Ref<SyntaxTable> syntax(new SyntaxTable);
    for (auto _ : state) {
        // A tokenizer uses up its input, so every pass needs a new one.
        StringTokenizer tokens(whole, syntax.get());
        while (tokens.nextToken() != Tokenizer::kEndOfInput) {
        }
    }
}
BENCHMARK(readTokens)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace QEL
