#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "hmm/HmmDict.h"
#include "hmm/HmmWorld.h"
#include "hmm/LabelItemIterator.h"
#include "hmm/ScoreCache.h"
#include "hmm/TopoDur.h"
#include "hmm/Viterbi.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

using Units = Array<unsigned short>;

/// A model of durations with some penalties.
struct Penalties : DurModel {
    explicit Penalties(std::mt19937& random) : DurModel("") {
        for (int& x : incr) x = static_cast<int>(random() % 200);
        for (int& x : exit) x = static_cast<int>(random() % 200);
    }
    void rescale(double) override {}
    ModelScore basePenalty() const override { return ModelScore::fromRaw(incr[0]); }
    ModelScore incrPenalty(unsigned char d) const override { return ModelScore::fromRaw(incr[d]); }
    ModelScore exitPenalty(unsigned char d) const override { return ModelScore::fromRaw(exit[d]); }
    void write(ObjectOutputStream*, DurModelMap*) const override {}
    int costOf(int frameN) const { return std::accumulate(incr, incr + frameN + 1, exit[frameN]); }

    int incr[256];
    int exit[256];
};

/// A random word with random costs for its models in each frame.
struct RandomWord {
    RandomWord(std::mt19937& random, bool isTimed) : penalties(random) {
        const auto draw = [&](int n) { return static_cast<int>(random() % unsigned(n)); };
        units = build::makeInstMap({{"state", {"s"}}}, {{"s", {0}}});
        topos = new TopoMap(units.get());
        frameN = 1 + draw(20);
        for (int i = 0; i < frameN * 6; ++i) costs.push_back(draw(2000));
        set = new HmmSet(topos.get(),
                         Ref<ModelerFeature>(new build::FunctionModeler(6, [this](int t, int m) {
                             return ModelScore::fromRaw(cost(t, m));
                         })).get());
        for (int k = 1 + draw(5); k > 0; --k) {
            Step step{1 + draw(4), draw(300), draw(300), draw(2) ? draw(300) : 1 << 30, {}};
            const Units insts(static_cast<unsigned>(step.stateN), 0);
            const String name = String::valueOf(hmms.size());
            const auto raw = [](int x) { return ModelScore::fromRaw(x); };
            Topo* topo;
            const auto real = [](int x) { return static_cast<float>(x) / 256; };
            if (isTimed) {
                TopoDur* timed;
                if (step.skip < 1 << 30) {
                    timed = TopoDurSkip::newInstance(name, insts, real(step.loop), real(step.fwd),
                                                     real(step.skip), topos.get());
                } else {
                    timed = TopoDurFwd::newInstance(name, insts, real(step.loop), real(step.fwd),
                                                    topos.get());
                }
                timed->setPenalties(penalties);
                topo = timed;
            } else if (step.skip < 1 << 30) {
                topo = TopoSkip::newInstance(name, insts, raw(step.loop), raw(step.fwd),
                                             raw(step.skip), topos.get());
            } else {
                topo =
                    TopoFwd::newInstance(name, insts, raw(step.loop), raw(step.fwd), topos.get());
            }
            for (int s = 0; s < step.stateN; ++s) step.models.pushBack(draw(6));
            numbers.pushBack(static_cast<unsigned short>(hmms.size()));
            hmms.pushBack(set->put(topo, step.models));
            steps.push_back(step);
        }
        cache = new ScoreCacheRegisteredModels(set.get(), 0);
        const Ref<FeatureFrame> frame(new FeatureFrame(1));
        for (int t = 0; t < frameN; ++t) cache->add(t, frame.get());
    }

    int cost(int t, int model) const { return costs[static_cast<std::size_t>(t * 6 + model)]; }

    /// Returns the lowest cost from frame t to the end, if frame t is spoken in state s of HMM k.
    int best(int t, int k, int s) {
        if (k == static_cast<int>(steps.size())) return t == frameN ? 0 : kNever;
        if (t == frameN) return kNever;
        const Step& step = steps[static_cast<std::size_t>(k)];
        int& known = memo[{t, k, s}];
        if (known != 0) return known;
        int result = best(t + 1, k, s) + step.loop;
        result = std::min(result, after(t, k, s + 1) + step.fwd);
        if (s + 2 <= step.stateN && step.skip < 1 << 30) {
            result = std::min(result, after(t, k, s + 2) + step.skip);
        }
        return known = std::min(result + cost(t, step.models[s]), kNever);
    }
    int after(int t, int k, int s) {
        return s < steps[static_cast<std::size_t>(k)].stateN ? best(t + 1, k, s)
                                                             : best(t + 1, k + 1, 0);
    }

    /// Returns the cost of the path in the label, by adding up all frames.
    int costOf(const Label& label) const {
        const Ref<LabelItemIterator> cursor = label.begin();
        int sum = 0;
        int entered = 0;
        for (int t = 0; t < frameN; ++t) {
            cursor->setFrame(t);
            const int k = cursor->getInst();
            const int s = cursor->getState();
            EXPECT_EQ(cursor->getHmm(), hmms[k]);
            const Step& step = steps[static_cast<std::size_t>(k)];
            sum += cost(t, step.models[s]);
            int next = step.stateN;
            if (t + 1 < frameN) {
                cursor->setFrame(t + 1);
                if (cursor->getInst() == k) next = cursor->getState();
                EXPECT_LE(cursor->getInst(), k + 1);
            }
            const int transitions[] = {step.loop, step.fwd, step.skip};
            EXPECT_TRUE(next >= s && next <= s + 2);
            sum += transitions[next - s];
            if (next < step.stateN) continue;
            if (dynamicCast<TopoDur>((*set)[hmms[k]]->getTopo())) {
                sum += penalties.costOf(t + 1 - entered);
            }
            entered = t + 1;
        }
        return sum;
    }

    static constexpr int kNever = 1 << 29;

    struct Step {
        int stateN, loop, fwd, skip;
        Array<int> models;
    };

    const Penalties penalties;
    int frameN;
    std::vector<int> costs;
    std::vector<Step> steps;
    std::map<std::array<int, 3>, int> memo;
    Array<int> hmms;
    Units numbers;
    Ref<ImmutableInstMap> units;
    Ref<TopoMap> topos;
    Ref<HmmSet> set;
    Ref<ScoreCache> cache;
};

TEST(Viterbi, findsTheBestStates) {
    std::mt19937 random(4);
    int found = 0;
    for (int round = 0; round < 1500; ++round) {
        const bool isTimed = round % 3 == 0;
        RandomWord word(random, isTimed);
        const int best = word.best(0, 0, 0);
        for (const ModelScore beam : {WORSTSCORE, ModelScore(100), ModelScore(2)}) {
            const Ref<Viterbi> viterbi(new Viterbi(word.numbers, word.hmms, word.set.get(), 0));
            viterbi->beam = beam;
            for (int t = 0; t < word.frameN; ++t) viterbi->process(t, word.cache.get());
            const Ref<Label> label(new Label("x", word.frameN, word.set.get(), nullptr));
            EXPECT_EQ(viterbi->backtrace(word.frameN, label.get()), WORSTSCORE);
            const ModelScore score = viterbi->backtrace(word.frameN - 1, label.get());
            if (score >= WORSTSCORE) {
                EXPECT_EQ(label->getSize(), 0);
                EXPECT_TRUE(beam < WORSTSCORE || best == RandomWord::kNever);
                continue;
            }
            ++found;
            ASSERT_EQ(word.costOf(*label), score.raw());
            ASSERT_GE(score.raw(), best);
            // With durations, a better path may have been dropped in favour of one that leaves the
            // state later.
            ASSERT_TRUE(beam < WORSTSCORE || isTimed || score.raw() == best);
        }
    }
    EXPECT_GT(found, 1500);
}

TEST(Viterbi, takesWordsBetweenTheirNeighbours) {
    std::mt19937 random(6);
    const HmmWorld world(random);
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<DictBase> dict(new DictBase(vocab.get(), world.units.get()));
    for (const Units& units : {Units{0, 1}, Units{2, 3, 4}, Units{5}}) {
        dict->append(vocab->put(String::valueOf(dict->getSize())), units, ModelScore(0));
    }
    const Ref<HmmDict> hmms(new HmmDict(world.map.get(), dict.get(), 10));
    hmms->putAll();
    const struct {
        int left, right;
        unsigned short leftUnit, rightUnit;
    } cases[] = {{0, 2, 1, 5}, {INDEXNULL, INDEXNULL, InstIndexNULL, InstIndexNULL}};
    for (const auto& c : cases) {
        const Ref<Viterbi> viterbi(new Viterbi(c.left, 1, c.right, hmms.get(), 0));
        Array<int> expected;
        hmms->getHmmArray(c.leftUnit, 1, c.rightUnit, expected);
        ASSERT_EQ(viterbi->size(), 3);
        for (int k = 0; k < 3; ++k) {
            EXPECT_EQ(viterbi->getTrellisArray()[k].hmmIndex, expected[k]);
            EXPECT_EQ(viterbi->getTrellisArray()[k].unit, 2 + k);
        }
    }
}

TEST(Viterbi, refusesListsThatDontMatch) {
    std::mt19937 random(5);
    const RandomWord word(random, false);
    EXPECT_THROW(Viterbi(Units{}, word.hmms, word.set.get(), 0), IllegalArgumentException);
    EXPECT_THROW(Viterbi(Array<int>{}, word.set.get(), 0), IllegalArgumentException);
}

}  // namespace
}  // namespace QEL
