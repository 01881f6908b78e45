#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

/// What the search needs to know of an utterance and of the models that it was scored with. From
/// Debian's `pocketsphinx-en-us` and `pocketsphinx-testdata`.
struct SphinxTask {
    struct Word {
        std::string text;
        std::vector<int> phones;
        double cost;  ///< The negative logarithm of its probability.
    };

    /// Null when a package is missing.
    static const SphinxTask* get();
    ~SphinxTask();

    /// By frame and senone.
    using Scores = std::vector<std::vector<std::int16_t>>;
    struct Utterance {
        std::vector<std::string> text;  ///< What is said.
        Scores scores;
    };

    int phoneN() const { return static_cast<int>(phones.size()); }
    int senoneN() const { return static_cast<int>(utterances[0].scores[0].size()); }
    int frameN(std::size_t utterance) const {
        return static_cast<int>(utterances[utterance].scores.size());
    }
    /// The senones of a phone between two others.
    const std::uint16_t* senonesOf(int phone, int left, int right) const;

    std::vector<std::string> phones;
    int silence = 0;
    std::vector<Word> words;
    std::vector<std::string> grammarWords;  ///< Some of them, which may follow each other freely.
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

    std::string folder;  // Of the files for the measured search.
    void* mdef = nullptr;
    std::vector<int> sequenceOfPhone;  // Of phones between others.
    std::vector<std::uint16_t> senones;
};

/// Its first pass over the same words and scores.
class SphinxSearch {
public:
    SphinxSearch();
    ~SphinxSearch();
    SphinxSearch(const SphinxSearch&) = delete;

    /// Goes over to a grammar with the grammar words.
    void useGrammar();
    /// Goes over to trigrams.
    void useTrigrams();
    /// Returns the number of HMMs that were evaluated.
    long search(std::size_t utterance = 0);
    /// Builds the tree of words anew. That it reads their probabilities takes little of the time.
    void makeTree();
    std::string result();

private:
    void* decoder;
};
