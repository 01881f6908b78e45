#pragma once

#include "lm/NgramLayers.h"

namespace QEL {

/// A back-off N-gram model as a tree: words, then the pairs that begin with each, and so on. What a
/// model lacks is scored by its last words, plus the back-off weight of the others.
template <class Scores>
class NgramTree : public LanguageModel {
public:
    using Unigrams = LmNgramBaseUnigrams;
    using Nodes = NgramNodes<Scores>;
    using Leaves = NgramLeaves<Scores>;

    float score(const unsigned int* words, int n) override;
    [[noreturn]] float scoreStat(const unsigned int* words, int n, int& order) override;
    void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) override;

    /// How many of the k words the tree holds from the first on, and where their entry stands in
    /// its layer.
    int findNgram(int k, const unsigned int* words, int& position) const;
    /// The probability that a word has which the model doesn't know, as a share of "<UNK>".
    void setUnkProb(float p);
    /// Follows a vocabulary that has grown.
    void updateVocabSize() { unigrams.resize(vocab->getSize()); }

    // What builders fill, from the words to the N-grams. Layer j of `nodes` holds those of j + 2
    // words.
    int orderN = 0;
    Unigrams unigrams;
    Array<Nodes> nodes;
    Leaves leaves;
    /// "<UNK>", or `VOCABINDEXNULL` when the model doesn't know it.
    unsigned int unkIndex;
    ModelScore logUnkClassProb = -kZeroCost;
    /// Words from here on joined later.
    unsigned int modelWordCount;

protected:
    explicit NgramTree(Vocab* vocab);
    static void refuseSubModels(const Array<Ref<LanguageModel>>& subModels);

    /// The vocabulary that is stored, or the given one when it has words, which must then have the
    /// same numbers.
    void readVocab(ObjectInputStream* in, Vocab* given);
    struct LayerForm {
        int wordIdWidth = 2;
        /// Whether the words come with their logarithms instead of costs.
        bool storesLogs = false;
    };
    void readLayers(ObjectInputStream* in, const LayerForm& form);
    void writeLayers(ObjectOutputStream* out) const;
    /// Throws unless all that the layers refer to is there. Afterwards the model can be scored.
    void finishReading();
    /// Refuses not-a-number. What is infinite has the probability zero.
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
    /// Keeps the words that count in `context_` and returns how many these are.
    int takeContext(const unsigned int* end, int n);

    Array<unsigned int> context_;
    Array<int> found_;
};

extern template class NgramTree<LinearScores>;
extern template class NgramTree<TableScores<unsigned char>>;
extern template class NgramTree<TableScores<unsigned short>>;
extern template class NgramTree<TableScores<float>>;

}  // namespace QEL
