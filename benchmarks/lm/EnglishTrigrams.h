/*
 * Loads a packed trigram model into memory and unpacks a chosen part of it as a plain table. The
 * constructor walks through the bytes once, with at_ as its position, so its reads must keep the
 * order of the file. Unigrams, score tables and words are decoded at once, while bigrams and
 * trigrams stay packed in bytes_ until select reads them through bitsAt. Each level points to its
 * children in the next one by a start index, and the next entry's start ends the range.
 */
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "training/LanguageModelBuilder.h"

namespace QEL {

/// Reads the trigrams of Debian's package `pocketsphinx-en-us`, so that we can make models of them.
class EnglishTrigrams {
public:
    static constexpr const char* kPath = "/usr/share/pocketsphinx/model/en-us/en-us.lm.bin";

    EnglishTrigrams() {
        std::ifstream file(kPath, std::ios::binary);
        bytes_.assign(std::istreambuf_iterator<char>(file), {});
        if (bytes_.empty()) return;
        at_ = sizeof "Trie Language Model";  // This skips one byte more, which is the order.
        // The counts begin at byte 20, after the 19 characters and one more byte. They must be
        // known before the blocks are read, since wordBits and startBits derive from them.
        for (std::uint32_t& count : counts_) count = read<std::uint32_t>();
        at_ += 4;
        // Scores are stored as codes of 16 bits, so 65536 entries cover any code.
        for (auto& table : tables_) {
            for (int i = 0; i < 65536; ++i) table.push_back(readLog());
        }
        // Reads one entry more than there are words, because select takes the end of the last
        // word's bigrams from unigrams_[last + 1].start.
        for (std::uint32_t i = 0; i <= counts_[0]; ++i) {
            const float score = readLog();
            const float backoff = readLog();
            unigrams_.push_back({score, backoff, read<std::uint32_t>()});
        }
        bigrams_ = readBlock(counts_[1], wordBits() + 32 + startBits());
        trigrams_ = readBlock(counts_[2], wordBits() + 16);
        at_ += 4;
        // The words are strings that end with a zero, hence the step of the size plus one.
        for (std::uint32_t i = 0; i < counts_[0]; ++i) {
            words.emplace_back(bytes_.data() + at_);
            at_ += words.back().size() + 1;
        }
    }

    float scoreOf(std::size_t word) const { return unigrams_[word].score; }

    /// The N-grams that only have words for which `isKept` is true.
    build::NgramTable select(const std::vector<bool>& isKept) const {
        build::NgramTable table;
        table.ngrams.resize(3);
        // Maps old word numbers to new ones without gaps. When words 0 and 2 of three are kept,
        // this becomes 0, VOCABINDEXNULL, 1.
        std::vector<unsigned int> numbers(words.size(), VOCABINDEXNULL);
        for (std::uint32_t i = 0; i < counts_[0]; ++i) {
            if (!isKept[i]) continue;
            numbers[i] = static_cast<unsigned int>(table.words.size());
            table.words.push_back(words[i]);
            table.ngrams[0].push_back({{numbers[i]}, unigrams_[i].score, unigrams_[i].backoff});
        }
        // In the text, an N-gram's children stand before it.
        for (std::uint32_t last = 0; last < counts_[0]; ++last) {
            for (std::uint32_t i = unigrams_[last].start; i < unigrams_[last + 1].start; ++i) {
                const Bigram bigram = bigramAt(i);
                const unsigned int middle = numbers[bigram.word];
                if (numbers[last] == VOCABINDEXNULL || middle == VOCABINDEXNULL) continue;
                table.ngrams[1].push_back({{middle, numbers[last]}, bigram.score, bigram.backoff});
                for (std::uint32_t j = bigram.start; j < bigramAt(i + 1).start; ++j) {
                    // With words of 17 bits, a trigram takes 33 bits and number 2 begins at bit
                    // 66.
                    const std::uint64_t bit = std::uint64_t{j} * (wordBits() + 16);
                    const unsigned int first = numbers[bitsAt(trigrams_, bit, wordBits())];
                    if (first == VOCABINDEXNULL) continue;
                    const float score = tables_[2][bitsAt(trigrams_, bit + wordBits(), 16)];
                    table.ngrams[2].push_back({{first, middle, numbers[last]}, score, 0.0f});
                }
            }
        }
        return table;
    }

    std::vector<std::string> words;  ///< Empty when the package is missing.

private:
    struct Unigram {
        float score;
        float backoff;
        std::uint32_t start;
    };
    struct Bigram {
        std::uint32_t word;
        float backoff;
        float score;
        std::uint32_t start;
    };

    template <class T>
    T read() {
        T x;
        std::memcpy(&x, bytes_.data() + at_, sizeof x);
        at_ += sizeof x;
        return x;
    }
    /// The file's logarithms have the base 1.0001.
    float readLog() { return static_cast<float>(read<float>() * std::log10(1.0001)); }

    // A number has as many bits as the highest one of its kind needs.
    unsigned wordBits() const { return static_cast<unsigned>(std::bit_width(counts_[0])); }
    // A start can equal the number of trigrams, as the end of the last range. For 4 trigrams, 3
    // bits hold 0 to 4.
    unsigned startBits() const { return static_cast<unsigned>(std::bit_width(counts_[2])); }

    // Skips a block and returns its first byte. It has one record more than count, which
    // bigramAt(i + 1) needs for the last bigram, and 8 spare bytes, so that bitsAt can load 8
    // bytes near the end. For 9 records of 33 bits that is 42 + 8 = 50 bytes.
    std::size_t readBlock(std::uint32_t count, unsigned bits) {
        const std::size_t start = at_;
        at_ += (std::uint64_t{count + 1} * bits + 7) / 8 + 8;
        return start;
    }
    // Loads 8 bytes from the one that has the first bit, then shifts away the bits before it. Bit
    // 66 is in byte 8, with a shift of 2. The shift is at most 7, so 57 bits remain for n.
    std::uint32_t bitsAt(std::size_t block, std::uint64_t bit, unsigned n) const {
        std::uint64_t x;
        std::memcpy(&x, bytes_.data() + block + bit / 8, sizeof x);
        return static_cast<std::uint32_t>(x >> bit % 8 & ((1ull << n) - 1));
    }
    Bigram bigramAt(std::uint32_t i) const {
        const std::uint64_t bit = std::uint64_t{i} * (wordBits() + 32 + startBits());
        // After the word come the code of the back-off, the code of the score and the start of the
        // trigrams.
        const std::uint64_t codes = bit + wordBits();
        return {bitsAt(bigrams_, bit, wordBits()), tables_[1][bitsAt(bigrams_, codes, 16)],
                tables_[0][bitsAt(bigrams_, codes + 16, 16)],
                bitsAt(bigrams_, codes + 32, startBits())};
    }

    std::vector<char> bytes_;
    std::size_t at_ = 0;
    std::uint32_t counts_[3] = {};
    // The scores and back-offs of bigrams, and the scores of trigrams.
    std::vector<float> tables_[3];
    std::vector<Unigram> unigrams_;
    // These two are offsets of blocks in bytes_, not pointers.
    std::size_t bigrams_ = 0;
    std::size_t trigrams_ = 0;
};

}  // namespace QEL
