#pragma once

#include "base/Array.h"
#include "base/IndexIterator.h"
#include "base/IndexSet.h"
#include "base/Matrix.h"
#include "base/Vector.h"
#include "inducer/Dict.h"
#include "lattice/Hypo.h"
#include "lattice/XLattice.h"

namespace QEL {

class Classifier;
class CnfNet;
class CnfNetArcIterator;
class CnfNetNodeIterator;
class PrecFunc;
class WordClusterSet;
struct VocabAndDictIndex;

/// One of the words that may have been said at a place, or the chance that none was.
class CnfNetArc {
public:
    virtual ~CnfNetArc() = default;

    /// The alternative that stands for no word.
    static CnfNetArc makeEmpty(float post, int fromX, int toX);
    bool isRealWord() const { return !isEmpty && !isFiller; }

    int dictX = LatticeIndexNULL;
    bool isFiller = false;
    bool isEmpty = false;
    bool isAutoPunct = false;
    float post = 0;  ///< The probability, from 0 to 1.
    float conf = 0;
    float score = 0;  ///< The lowest acoustic score for a frame.
    float cost = 0;
    int fromX = 0;
    int toX = 0;  ///< The last frame.
};

/// A slot: the alternatives for one place, the most probable first.
class CnfNetNode {
public:
    virtual ~CnfNetNode() = default;

    Array<int> arcXs;
};

/// A row of slots, each with the words that compete for it and their probabilities.
///
///     const Ref<CnfNet> net(new CnfNet(graph, {}, false, false));
///     for (const Ref<CnfNetNodeIterator> slot = net->begin(); !slot->isNull(); slot->next()) {
///         for (int k = 0; k < slot->getArcN(); ++k) use(slot->getWord(k), slot->getArc(k).post);
///     }
class CnfNet : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/CnfNet", RefObject)

public:
    explicit CnfNet(Dict* dict) : dict(dict) {}
    /// Builds the network from a graph with posteriors. Fillers only take part when their words are
    /// in `keepFillers`. With `skipInterWordClustering`, each word gets a slot of its own.
    CnfNet(XLattice* graph, const Array<String>& keepFillers, bool skipInterWordClustering,
           bool clusterByDictX);
    /// Makes a network with one slot for each word of the text.
    CnfNet(const String& text, Dict* dict);
    static Ref<CnfNet> readAndConstruct(ObjectInputStream* in, Dict* dict);
    static void registerClassForDeserialization() { registerReader<CnfNet>(); }
    void write(ObjectOutputStream* out) const;
    String toString() const override;

    int getNodeN() const { return nodes.size(); }
    const CnfNetNode& getNode(int nodeX) const;
    const CnfNetArc& getArc(int arcX) const;
    Ref<CnfNetNodeIterator> begin() const;
    /// The word of an alternative, "-" for the empty one.
    String getWord(const CnfNetArc& arc) const;

    /// Adds the slots of a graph with posteriors. Faster, since it doesn't compare all words.
    void fastAlgo(XLattice* graph, const Array<String>& keepFillers, bool byDictX);
    void append(const CnfNet* other);

    /// Gives each word of a hypothesis the confidence of an alternative: the one with the same word
    /// that overlaps it most. Returns how many words got one.
    int setHypoConfidences(Hypo* hypo) const;
    /// The best alternative of each slot, as far as these are words.
    Ref<Hypo> bestHypo() const;
    /// The alternatives that come closest to a text.
    Ref<Hypo> bestMatch(const String& reference) const;
    /// How many other words compete with a word of the hypothesis, on average.
    double getConfusionDensity(Ref<Hypo> hypo) const;
    Array<int> getConfusionCounts(Ref<Hypo> hypo) const;
    /// Writes a row of 14 values for each slot that begins with a word.
    void computeConfidenceFeatures(Matrix<float>& features) const;
    /// Writes a number for each slot that begins with a word: 1 if that was really said, else 0.
    void computeConfidenceTargets(const String& reference, Vector<short>& targets) const;
    /// Replaces the confidence of each slot's first word by that from a classifier.
    Array<float> estimateConfidences(Classifier* classifier);

    static float phoneSimilarity(unsigned short p, unsigned short q, AbstractInstMap* units);
    static float phoneSimilarity(const String& p, const String& q, AbstractInstMap* units);
    /// How alike two words sound: 1 for the same units, down to 0 for words without common ones.
    static float wordSimilarity(const Array<unsigned short>& a, const Array<unsigned short>& b,
                                AbstractInstMap* units);
    static float wordSimilarity(const String& a, const String& b, AbstractInstMap* units);
    float getArcSimilarity(XLattice* graph, const XLatticeArc& a, const XLatticeArc& b) const;

    bool canCluster(const VocabAndDictIndex& a, const VocabAndDictIndex& b) const;
    void intraWordClustering(XLattice* graph, WordClusterSet& set,
                             const Array<String>& keepFillers);
    void interWordClustering(WordClusterSet& set, bool skip);
    /// Makes the probabilities of a slot sum to one, and puts the most probable word first.
    void complete(CnfNetNode& node);

    Array<CnfNetArc> arcs;  ///< All alternatives, also those that no slot lists any more.
    Array<CnfNetNode> nodes;
    Ref<Dict> dict;
    /// Whether different pronunciations of one word count as different words.
    bool clusterByDictX = false;

private:
    static constexpr int kVersion = 1;

    Array<unsigned short> unitsOf(int dictX) const;
    static IndexSet<int, unsigned int> vocabIndicesOf(const Dict& dict,
                                                      const Array<String>& keepFillers);
    /// The dictionary entries of a text's words. `INDEXNULL` for words that the dictionary lacks.
    static Array<int> entriesOf(const String& text, const Dict& dict);
    /// How many other words compete with each word. Noises are left out.
    Array<int> countConfusions(const Hypo& hypo) const;
    void computeFeatures(const CnfNetNode& node, float* row) const;
};

/// Whether an arc leads from `node` to one of `nodes`.
bool nodeHasArcsTo(XLattice* graph, int node, const IndexSet<int, int>& nodes);

/// Walks the slots.
class CnfNetNodeIterator : public MapIterator<int, const CnfNet, &CnfNet::getNodeN> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/CnfNetNodeIterator", RefObject)

public:
    using MapIterator::MapIterator;

    Ref<CnfNetArcIterator> begin() const;
    String getWord(int rank) const;
    int getArcN() const { return getNode().arcXs.size(); }
    const CnfNetNode& getNode() const;
    const CnfNetArc& getArc(int rank) const { return getMap()->getArc(getNode().arcXs[rank]); }
    String toString() const override;
};

/// Walks the alternatives of the slot where a node iterator stands.
class CnfNetArcIterator : public IndexIterator<int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/CnfNetArcIterator", RefObject)

public:
    explicit CnfNetArcIterator(const CnfNetNodeIterator* slot) : slot_(slot) { setIndex(0); }

    int getSize() const override { return slot_->getArcN(); }
    const CnfNetArc& getArc() const;
    /// The probability, in steps of 1/256.
    ModelScore getPosterior() const { return ModelScore(getArc().post); }
    String toString() const override;

private:
    Ref<const CnfNetNodeIterator> slot_;
};

}  // namespace QEL
