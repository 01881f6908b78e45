/*
 * Adds duration costs to three kinds of HMM topology. The base class keeps one penalty for
 * entering, a table for the frames spent inside and a table for leaving, and timed() bundles them
 * for the step functions. The penalties come from a duration model or from the stream. The derived
 * classes differ in their transition costs, which each handles in its own stream constructor and
 * writeCosts().
 */
#pragma once

#include "hmm/DurModel.h"
#include "hmm/Topo.h"

namespace QEL {

namespace detail {
struct TimedTokens;
}

/// A topology that charges for the frames that a path spends in the HMM.
class TopoDur : public Topo {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoDur", Topo)

public:
    /// Without penalties.
    TopoDur(const String& name, const Array<unsigned short>& insts);

    // Overwrites the penalties in place. TopoMap calls this when a topology is put into a map with
    // duration models, and again when the map gets other models.
    void setPenalties(const DurModel& model);
    void readDurPenalties(ObjectInputStream* in);
    void writeDurPenalties(ObjectOutputStream* out) const;

protected:
    explicit TopoDur(ObjectInputStream* in);
    // The result holds plain pointers, so it must not outlive the scores and tables they point to.
    detail::TimedTokens timed(const ScoreCache& cache) const;
    void appendPenalties(StringBuffer& text) const;

private:
    /// Sets the penalties from functions, which are called in the order of the stored form.
    template <class Base, class Incr, class Exit>
    void setPenalties_(Base base, Incr incr, Exit exit);

    // Charged once per stay, when a token with a count of 0 frames is scored. A stay of 3 frames
    // costs this, incrPenalty_[1], [2] and [3], and exitPenalty_[3], besides acoustics and
    // transitions.
    ModelScore basePenalty_{0};
    // A step reads entries 1 to 255. Frames after the 255th charge the last entry again.
    Array<ModelScore> incrPenalty_;  // The penalty for each number of frames, up to 255.
    // Indexed by the frames counted on leaving. Entry 0 is read too, for an exit token that no
    // path has reached.
    Array<ModelScore> exitPenalty_;
};

class TopoDurFwd : public TopoDur {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoDurFwd", TopoDur)

public:
    TopoDurFwd(const String& name, const Array<unsigned short>& insts, float loopCost,
               float fwdCost);
    explicit TopoDurFwd(ObjectInputStream* in);
    static TopoDurFwd* newInstance(const String& name, const Array<unsigned short>& insts,
                                   float loopCost, float fwdCost, TopoMap* map);
    static Ref<TopoDurFwd> readAndConstruct(ObjectInputStream* in) { return new TopoDurFwd(in); }
    static void registerClassForDeserialization() { registerReader<TopoDurFwd>(); }

    String toString() const override { return toText(nullptr); }
    String toString(TopoMap* map) const override { return toText(map); }
    // Here n counts tokens, not states: Viterbi passes one more than the states, and the last
    // token is the exit.
    ModelScore evaluate(const int* models, TrellisToken* tokens, int n,
                        const ScoreCache& cache) const override;

private:
    // The map is null when toString() is called without one.
    String toText(const TopoMap* map) const;
    void writeCosts(ObjectOutputStream* out) const override;

    ModelScore fwdCost_;
    ModelScore loopCost_;
};

// A skip can leave an unreached state between reached ones, so scoring must not stop at the first
// gap. TimedTokens sets kPassesGaps for this.
class TopoDurSkip : public TopoDur, public SkipCosts {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoDurSkip", TopoDur)

public:
    TopoDurSkip(const String& name, const Array<unsigned short>& insts, float loopCost,
                float fwdCost, float skipCost);
    explicit TopoDurSkip(ObjectInputStream* in);
    static TopoDurSkip* newInstance(const String& name, const Array<unsigned short>& insts,
                                    float loopCost, float fwdCost, float skipCost, TopoMap* map);
    static Ref<TopoDurSkip> readAndConstruct(ObjectInputStream* in) { return new TopoDurSkip(in); }
    static void registerClassForDeserialization() { registerReader<TopoDurSkip>(); }

    String toString() const override { return toText(nullptr); }
    String toString(TopoMap* map) const override { return toText(map); }
    ModelScore evaluate(const int* models, TrellisToken* tokens, int n,
                        const ScoreCache& cache) const override;

private:
    String toText(const TopoMap* map) const;
    void writeCosts(ObjectOutputStream* out) const override;
};

class TopoDurStrictlyFwd : public TopoDur {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoDurStrictlyFwd", TopoDur)

public:
    using TopoDur::TopoDur;
    // Mirrors writeCosts(): there are no transition costs, so only the penalties follow the base
    // part.
    explicit TopoDurStrictlyFwd(ObjectInputStream* in) : TopoDur(in) { readDurPenalties(in); }
    static TopoDurStrictlyFwd* newInstance(const String& name, const Array<unsigned short>& insts,
                                           TopoMap* map);
    static Ref<TopoDurStrictlyFwd> readAndConstruct(ObjectInputStream* in) {
        return new TopoDurStrictlyFwd(in);
    }
    static void registerClassForDeserialization() { registerReader<TopoDurStrictlyFwd>(); }

    String toString() const override { return toText(nullptr); }
    String toString(TopoMap* map) const override { return toText(map); }
    ModelScore evaluate(const int* models, TrellisToken* tokens, int n,
                        const ScoreCache& cache) const override;

private:
    String toText(const TopoMap* map) const;
    void writeCosts(ObjectOutputStream* out) const override { writeDurPenalties(out); }
};

}  // namespace QEL
