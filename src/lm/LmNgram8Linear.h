#pragma once

#include "lm/NgramTree.h"

namespace QEL {

class LmNgram16;

using LmNgram8LinearUnigrams = LmNgramBaseUnigrams;
using LmNgram8LinearNodes = NgramNodes<LinearScores>;
using LmNgram8LinearLeaves = NgramLeaves<LinearScores>;

/// An N-gram model that takes three to eight bytes an N-gram: its scores are codes on one scale.
class LmNgram8Linear : public NgramTree<LinearScores> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmNgram8Linear", LanguageModel)

public:
    /// Makes an empty model.
    explicit LmNgram8Linear(Vocab* vocab) : NgramTree(vocab) {}
    /// Always throws: this edition can't convert models.
    explicit LmNgram8Linear(LmNgram16* other);
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmNgram8Linear>(); }

    /// The value of the highest code.
    ModelScore getScale() const { return scores_.getScale(); }
    void setScale(ModelScore scale) { scores_.setScale(scale); }

    String toString() const override;
    void save(IWriter* out) override;
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override;
    void read(ObjectInputStream* in, Vocab* given);
    void write(ObjectOutputStream* out, bool partial) const override;

private:
    static constexpr int kVersion = 2;
    static constexpr int kMagic = 1234567;
};

}  // namespace QEL
