#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

/// All that a search needs of an utterance and the models with which it was scored. The data come
/// from Debian's packages `pocketsphinx-en-us` and `pocketsphinx-testdata`.
struct SphinxTask {
    struct Word {
        std::string text;
        std::vector<int> phones;
        double cost;  ///< The negative logarithm of the word's probability.
    };

    /// Returns null when a package is missing.
    static const SphinxTask* get();
    ~SphinxTask();

    /// The scores of all senones for each frame.
    using Scores = std::vector<std::vector<std::int16_t>>;
    struct Utterance {
        std::vector<std::string> text;  ///< The words that are said.
        Scores scores;
    };

    int phoneN() const { return static_cast<int>(phones.size()); }
    int senoneN() const { return static_cast<int>(utterances[0].scores[0].size()); }
    int frameN(std::size_t utterance) const {
        return static_cast<int>(utterances[utterance].scores.size());
    }
    /// The senones of a phone between two other phones.
    const std::uint16_t* senonesOf(int phone, int left, int right) const;

    std::vector<std::string> phones;
    int silence = 0;
    std::vector<Word> words;
    /// Some of the words. In the grammar, they may follow each other in any order.
    std::vector<std::string> grammarWords;
    std::vector<Utterance> utterances;

private:
    friend class SphinxSearch;

    SphinxTask();
    void scoreSpeech();
    Scores readScores(const std::string& path) const;
    std::string scoresPath(std::size_t utterance) const {
        return folder + "scores" + std::to_string(utterance);
    }
    std::set<std::filesystem::path> files() const;
    void readModels();
    void writeWords();

    std::string folder;  // The folder with the files for the search of PocketSphinx.
    void* mdef = nullptr;
    // The sequence of senones for each phone with its neighbours.
    std::vector<int> sequenceOfPhone;
    std::vector<std::uint16_t> senones;
};

/// The first pass of PocketSphinx over the same words and scores.
class SphinxSearch {
public:
    SphinxSearch();
    ~SphinxSearch();
    SphinxSearch(const SphinxSearch&) = delete;

    /// Makes it search a grammar with the grammar words.
    void useGrammar();
    /// Makes it use trigrams.
    void useTrigrams();
    /// Returns how many HMMs were evaluated.
    long search(std::size_t utterance = 0);
    /// Makes the tree of words anew. This also reads the words' probabilities, which takes little
    /// of the time.
    void makeTree();
    std::string result();

private:
    void* decoder;
};
