/*
 * Times the evaluation of HMMs frame by frame and the search for the HMMs of a dictionary's words.
 * The first benchmark writes costs from SearchSteps into a row that the score cache reads, then
 * evaluates 500 HMMs on it. The other two join a dictionary with random decision trees and time
 * putAll, once on a new HmmDict and once after words were added to a dictionary that putAll has
 * already gone through. Seeds are fixed, so that runs do the same work.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "hmm/EnglishWords.h"
#include "hmm/HmmDict.h"
#include "hmm/ScoreCache.h"
#include "hmm/SearchSteps.h"
#include "hmm/Topo.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

ModelScore noCost(int, int) { return ModelScore(0); }

/// A score cache whose scores can be set.
struct FixedScores : ScoreCacheRegisteredModels {
    using ScoreCacheRegisteredModels::ScoreCacheRegisteredModels;
    // Keeps the pointer and not the values. The row must stay in place while the cache is used,
    // and later writes to it show up as new scores.
    void setScores(ModelScore* row) { scores_ = row; }
};

/// Evaluates a frame of an HMM with three states.
void evaluate(benchmark::State& state) {
    const SearchSteps steps;
    const Ref<ImmutableInstMap> units = build::makeInstMap({{"s", {"x"}}}, {{"x", {0}}});
    const Ref<TopoMap> topos(new TopoMap(units.get()));
    const Ref<ModelerFeature> modeler(new build::FunctionModeler(SearchSteps::kModelN, noCost));
    const Ref<HmmSet> set(new HmmSet(topos.get(), modeler.get()));
    const Ref<FixedScores> cache(new FixedScores(set.get(), 1));
    const Topo* topo =
        TopoFwd::newInstance("t", Array<unsigned short>{0, 0, 0}, ModelScore::fromRaw(1),
                             ModelScore::fromRaw(2), topos.get());
    struct Active {
        const Topo* topo;
        const int* models;
        TrellisToken tokens[4];
    };
    std::vector<Active> hmms(SearchSteps::kHmmN);
    for (int h = 0; h < SearchSteps::kHmmN; ++h) {
        // HMM h takes three neighbouring models from the shared list: HMM 2 starts at place 6, as
        // modelOf(2, 0) does. The pointer leads into steps, which has to outlive hmms.
        hmms[static_cast<std::size_t>(h)] = {topo, steps.models.data() + 3 * h, {}};
    }
    Array<ModelScore> row(SearchSteps::kModelN);
    cache->setScores(row.data());
    for (auto _ : state) {
        for (Active& hmm : hmms) {
            // Frames build on the tokens of earlier frames, so an iteration has to start from
            // cleared tokens with a score of 0 in the first.
            std::fill(std::begin(hmm.tokens), std::end(hmm.tokens), TrellisToken());
            hmm.tokens[0].score = ModelScore(0);
        }
        for (int t = 0; t < SearchSteps::kFrameN; ++t) {
            // HMMs may share a model, so the whole row is filled before the first of them is
            // evaluated.
            for (int m = 0; m < SearchSteps::kModelN; ++m) {
                row[m] = ModelScore::fromRaw(steps.costOf(t, m));
            }
            for (Active& hmm : hmms) {
                benchmark::DoNotOptimize(hmm.topo->evaluate(hmm.models, hmm.tokens, 4, *cache));
            }
        }
    }
    state.SetItemsProcessed(state.iterations() * SearchSteps::kHmmN * SearchSteps::kFrameN);
}
BENCHMARK(evaluate);

/// Triphone models with three states for the phones of a language. Each state of each phone has a
/// tree with 16 leaves that asks about both neighbours.
struct Triphones {
    explicit Triphones(const std::vector<std::string>& phones) {
        const int phoneN = static_cast<int>(phones.size());
        std::vector<build::Attribute> attributes{{"phone", phones}, {"state", {"0", "1", "2"}}};
        std::vector<build::Unit> inventory;
        for (int p = 0; p < phoneN; ++p) {
            inventory.push_back({phones[static_cast<std::size_t>(p)], {p, 255}});
        }
        // States follow the phones in the inventory, and the topology below relies on that: with
        // 40 phones, state 0 is unit 40.
        for (int s = 0; s < 3; ++s) inventory.push_back({std::to_string(s), {255, s}});
        units = build::makeInstMap(attributes, inventory);
        topos = new TopoMap(units.get());
        Array<unsigned short> states;
        for (int s = 0; s < 3; ++s) states.pushBack(static_cast<unsigned short>(phoneN + s));
        TopoFwd::newInstance("t", states, ModelScore(1), ModelScore(1), topos.get());
        // Three states with 16 leaves make 48 models for a phone, just as many as the leaves that
        // grow numbers.
        modeler = new build::FunctionModeler(48 * phoneN, noCost);

        std::mt19937_64 random(2);
        build::TreeBuilder models;
        std::vector<std::uint16_t> roots{build::TreeBuilder::leaf(0)};
        int leaf = 0;
        // Takes itself as an argument, since a lambda can't call itself by name. A depth of 4
        // gives 16 leaves, numbered in sequence because leaf counts on across calls. The offset is
        // 1 at depths 4 and 2, and -1 at depths 3 and 1.
        const auto grow = [&](auto& self, int depth) -> std::uint16_t {
            if (depth == 0) return build::TreeBuilder::leaf(leaf++);
            const std::uint16_t no = self(self, depth - 1);
            const std::uint16_t yes = self(self, depth - 1);
            return models.ask(depth % 2 ? -1 : 1, 0, random(), no, yes);
        };
        for (int p = 0; p < phoneN; ++p) {
            const std::uint16_t s0 = grow(grow, 4);
            const std::uint16_t s1 = grow(grow, 4);
            const std::uint16_t s2 = grow(grow, 4);
            // The yes branch is the last argument. Mask 0x8 (bit 3) thus leads to state 2 and mask
            // 0x2 (bit 1) to state 0, so state s has bit s + 1.
            const std::uint16_t s12 = models.ask(build::TreeBuilder::kState, 1, 0x8, s1, s2);
            roots.push_back(models.ask(build::TreeBuilder::kState, 1, 0x2, s12, s0));
        }
        modelTree = models.make(units.get(), modeler.get(), 0, 0, roots, {1, 1, 1, 1});
        // The tree is a single leaf, so the units share the one topology made above.
        topoTree = build::TreeBuilder().make(units.get(), topos.get(), 0, 0,
                                             {build::TreeBuilder::leaf(0)}, {});
    }

    Ref<ImmutableInstMap> units;
    Ref<TopoMap> topos;
    Ref<ModelerFeature> modeler;
    Ref<Inducer> modelTree;
    Ref<Inducer> topoTree;
};

struct EnglishDict {
    EnglishDict()
        : models(english.phones),
          dict(new DictBase(Ref<Vocab>(new VocabBase(true)).get(), models.units.get())) {}

    void add(std::size_t from, std::size_t to) {
        for (std::size_t i = from; i < to; ++i) {
            Array<unsigned short> units;
            for (int p : english.words[i]) units.pushBack(static_cast<unsigned short>(p));
            // The place in the list serves as the name, so words that are spelled alike stay
            // apart.
            const unsigned int word = dict->getVocab()->put(String(std::to_string(i).c_str()));
            dict->append(word, units, ModelScore(0));
        }
    }
    Ref<HmmDict> newHmms() const {
        // Makes a new map as well, so that nothing found in an earlier round is reused.
        const Ref<HmmMap> map(new HmmMap(models.topoTree.get(), models.modelTree.get()));
        return new HmmDict(map.get(), dict.get(), 20000);
    }

    EnglishWords english;
    Triphones models;
    Ref<DictBase> dict;
};

/// Finds the HMMs of all words.
void findHmms(benchmark::State& state) {
    EnglishDict english;
    english.add(0, english.english.words.size());
    for (auto _ : state) {
        const Ref<HmmDict> hmms = english.newHmms();
        hmms->putAll();
        benchmark::DoNotOptimize(hmms.get());
    }
}
BENCHMARK(findHmms)->Unit(benchmark::kMillisecond);

/// Does the same when the last words have neighbours that no other word has.
void addNeighbour(benchmark::State& state) {
    EnglishDict english;
    const std::size_t n = english.english.words.size();
    const auto beginsWithZh = [&](const std::vector<int>& word) {
        return !word.empty() && english.english.phones[static_cast<std::size_t>(word[0])] == "ZH";
    };
    auto& words = english.english.words;
    // The index of the first word with ZH at its start. If there is none, it equals n and the
    // second add does nothing.
    const auto rare = static_cast<std::size_t>(
        std::stable_partition(words.begin(), words.end(),
                              [&](const auto& word) { return !beginsWithZh(word); }) -
        words.begin());
    for (auto _ : state) {
        state.PauseTiming();
        // The last round appended the rare words, so the dictionary is made anew. This must come
        // before newHmms, which takes the current one.
        english.dict =
            new DictBase(Ref<Vocab>(new VocabBase(true)).get(), english.models.units.get());
        english.add(0, rare);
        const Ref<HmmDict> hmms = english.newHmms();
        hmms->putAll();
        english.add(rare, n);
        state.ResumeTiming();
        hmms->putAll();
    }
}
BENCHMARK(addNeighbour)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace QEL
