#pragma once

#include "lm/NgramLayers.h"

namespace QEL {

/// A back-off N-gram model as a tree: words, then the pairs that begin with each, and so on. An
/// N-gram that the model lacks is scored by its last words, with the back-off weight of the words
/// before.
template <class Scores>
class NgramTree : public LanguageModel {
public:
    using Unigrams = LmNgramBaseUnigrams;
    using Nodes = NgramNodes<Scores>;
    using Leaves = NgramLeaves<Scores>;

    float score(const unsigned int* words, int n) override;
    [[noreturn]] float scoreStat(const unsigned int* words, int n, int& order) override;
    void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) override;

    /// Looks for an N-gram of k words. Returns how many of its first words the tree has. `position`
    /// gets their entry in that layer.
    int findNgram(int k, const unsigned int* words, int& position) const;
    /// Sets the probability of an unknown word, as a share of that of "<UNK>".
    void setUnkProb(float p);
    /// Makes room for words that have joined the vocabulary.
    void updateVocabSize() { unigrams.resize(vocab->getSize()); }

    // The data that builders fill, from single words to the longest N-grams. nodes[j] holds N-grams
    // of j + 2 words.
    int orderN = 0;
    Unigrams unigrams;
    Array<Nodes> nodes;
    Leaves leaves;
    /// The number of "<UNK>". `VOCABINDEXNULL` when the model doesn't have it.
    unsigned int unkIndex;
    ModelScore logUnkClassProb = -kZeroCost;
    /// Words with this number or a higher one have joined the vocabulary later.
    unsigned int modelWordCount;

protected:
    explicit NgramTree(Vocab* vocab);
    static void refuseSubModels(const Array<Ref<LanguageModel>>& subModels);

    /// Reads the stored vocabulary. If `given` has words, uses that one, which must have the same
    /// numbers.
    void readVocab(ObjectInputStream* in, Vocab* given);
    struct LayerForm {
        int wordIdWidth = 2;
        /// Whether single words are stored with logarithms in place of costs.
        bool storesLogs = false;
    };
    void readLayers(ObjectInputStream* in, const LayerForm& form);
    void writeLayers(ObjectOutputStream* out) const;
    /// Gets the model ready for scoring. Throws unless the layers have everything to which they
    /// refer.
    void finishReading();
    /// Checks a stored logarithm. Throws for not-a-number. Infinity becomes the score for the
    /// probability 0.
    static float checkedLog(float value);

    Scores scores_;

private:
    using Sum = typename Scores::Sum;
    struct Range {
        int first;
        int last;
    };

    static void readNodes(ObjectInputStream* in, Nodes& layer, int wordIdWidth);
    static void writeNodes(ObjectOutputStream* out, const Nodes& layer);
    void checkEntries(const Leaves& layer) const;

    const Leaves& layerOf(int length) const {
        return length == orderN ? leaves : nodes[length - 2];
    }
    Range childrenOf(int length, int position) const;
    Sum scoreAt(int length, int position) const;
    Sum backoffAt(int length, int position) const;
    Sum scoreOf(const unsigned int* words, int k) const;
    void updateIfGrown() {
        if (static_cast<unsigned int>(unigrams.size()) != vocab->getSize()) updateVocabSize();
    }
    /// Copies the words that matter into `context_`. Returns how many there are.
    int takeContext(const unsigned int* end, int n);

    Array<unsigned int> context_;
    Array<int> found_;
};

extern template class NgramTree<LinearScores>;
extern template class NgramTree<TableScores<unsigned char>>;
extern template class NgramTree<TableScores<unsigned short>>;
extern template class NgramTree<TableScores<float>>;

}  // namespace QEL
