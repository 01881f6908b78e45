#pragma once

#include "inducer/DictExt.h"
#include "lattice/Lattice.h"
#include "recognition/IGraph.h"

namespace QEL {

/// Walks through the lattice of a result. All nodes of the first frame together are the initial
/// state, which has the number of the first of them.
class ResultGraphIterator : public IResultGraphIterator {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ResultGraphIterator", IResultGraphIterator)

public:
    /// Without `dictExt`, spoken forms are the words themselves.
    ResultGraphIterator(Lattice* lattice, DictExt* dictExt, unsigned int startTimeMs,
                        float framesPerSecond);

    Ref<IGraphIterator> copy() const override;
    bool seekInitial() override;
    void seekState(unsigned long long state) override;
    unsigned long long getState() const override;
    ModelScore getStateExitCost() const override { return node().cost; }
    bool isStateFinal() const override { return node().cost < WORSTSCORE; }
    bool hasArc() const override { return arc_ != LatticeIndexNULL; }
    bool seekFirstArc() override;
    bool nextArc() override;
    unsigned int getArcN() const override;
    unsigned long long getArcTargetState() const override;
    String getArcWord() const override;
    ModelScore getArcCost() const override { return arc().score + arc().cost; }
    bool isArcEmpty() const override { return arc().isFiller; }
    Ref<Vocab> getVocab() const override;
    unsigned int getStateTime() const override;
    String getArcSpokenForm() const override;
    ModelScore getArcAcousticScore() const override { return arc().score; }
    ModelScore getArcFsmScore() const override { return arc().cost; }
    const Ref<Lattice>& getLattice() const { return lattice_; }

private:
    // The present node and arc. Throw when there is none.
    const LatticeNode& node() const;
    const LatticeArc& arc() const;
    void setNode(int node);

    Ref<Lattice> lattice_;
    Ref<DictExt> dictExt_;
    int node_ = LatticeIndexNULL;
    int arc_ = LatticeIndexNULL;
    float framesPerSecond_;
    unsigned int startTime_;
};

}  // namespace QEL
