#pragma once

#include "base/Array.h"
#include "base/IndexIterator.h"
#include "inducer/Dict.h"

namespace QEL {

class HypoIterator;

/// A word of a hypothesis.
struct HypoItem {
    int word = INDEXNULL;  ///< The dictionary entry.
    bool isFiller = false;
    int from = 0;
    int to = 0;           ///< The last frame.
    ModelScore score{0};  ///< The acoustic cost.
    ModelScore cost{0};   ///< The cost that the grammar or the language model adds.
    ModelScore confidence{1};
    unsigned long long toState = ~0ULL;
    bool isAutoPunct = false;

    String toString() const;
};

/// What is needed to compare hypotheses.
struct HypoSummary {
    long long score = 0;  ///< The acoustic cost.
    int to = 0;           ///< The last frame.
    int wordN = 0;        ///< The number of words, without fillers.

    void add(const HypoItem& item) {
        score += item.score.raw();
        to = item.to;
        wordN += !item.isFiller;
    }
};

/// What was recognised: words in the order of their frames.
class Hypo : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/Hypo", RefObject)

public:
    /// The most words that iterators can count. A longer result ends there.
    static constexpr int kMaxWordN = 0xFFFF;

    explicit Hypo(Dict* dict) : dict_(dict) {}
    static Ref<Hypo> readAndConstruct(ObjectInputStream* in, Dict* dict);
    static void registerClassForDeserialization() { registerReader<Hypo>(); }
    void write(ObjectOutputStream* out) const;
    void read(ObjectInputStream* in, int version);

    const Ref<Dict>& getDict() const { return dict_; }
    /// Inserts a word before those that begin and end with it. Returns its place.
    unsigned short put(int word, bool isFiller, int from, int to, ModelScore score, ModelScore cost,
                       unsigned long long toState, ModelScore confidence, bool isAutoPunct);
    Ref<HypoIterator> begin() const;
    ModelScore getScore() const;
    HypoSummary summarize() const;
    /// The cost with that of ending there. `WORSTSCORE` or more when nothing was recognised.
    ModelScore getCost() const;
    String toString() const override;
    String toString(unsigned short index) const;
    String getWord(unsigned short index) const;
    unsigned short getSize() const { return static_cast<unsigned short>(items.size()); }

    unsigned long long startState = ~0ULL;
    Array<HypoItem> items;
    bool endsInLastFrame = false;
    ModelScore finalCost = WORSTSCORE;

private:
    static constexpr int kVersion = 3;

    Ref<Dict> dict_;
};

class HypoIterator : public MapIterator<unsigned short, const Hypo> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/HypoIterator", RefObject)

public:
    using MapIterator::MapIterator;

    String getWord() const { return item("getWord"), getMap()->getWord(getIndex()); }
    int getWordIndex() const { return item("getWordIndex").word; }
    bool isFiller() const { return item("isFiller").isFiller; }
    int getFrom() const { return item("getFrom").from; }
    int getTo() const { return item("getTo").to; }
    ModelScore getScore() const { return item("getScore").score; }
    ModelScore getCost() const { return item("getCost").cost; }
    unsigned long long getState() const { return item("getState").toState; }
    ModelScore getConfidence() const { return item("getConfidence").confidence; }
    bool isAutoPunct() const { return item("isAutoPunct").isAutoPunct; }
    String toString() const override {
        return isNull() ? String("(null)") : getMap()->toString(getIndex());
    }

private:
    const HypoItem& item(const char* operation) const;
};

}  // namespace QEL
