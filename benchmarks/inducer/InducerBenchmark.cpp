/*
 * Times how fast a decision tree finds the models of triphones, once in its immutable form and
 * once in the form that can be edited. makeUnits and makeTree build the same units and random tree
 * for both, from a fixed seed. The shared findModels then turns the words into unit numbers and
 * asks the tree for three states of each inner phone.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "hmm/EnglishWords.h"
#include "inducer/Attrib.h"
#include "inducer/ImmutableInducerTree.h"
#include "inducer/InstMap.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

constexpr int kStateN = 3;
constexpr int kDepth = 4;

/// Makes units for phones and states. Each has its own value.
Ref<InstMap> makeUnits(const std::vector<std::string>& phones) {
    const Ref<AttribMap> attribs(new AttribMap);
    const Ref<InstMap> units(new InstMap(attribs.get()));
    // Adds an attribute and a unit for each of its values. The attribute is read from a stream, so
    // the name, count, values and null value must be written in the order in which AttribClass
    // reads them.
    const auto add = [&](const char* attrib, const std::vector<std::string>& names) {
        attribs->put(attrib,
                     Ref<Attrib>(build::fromStream<AttribClass>([&](ObjectOutputStream* out) {
                                     out->write(attrib);
                                     out->write(static_cast<int>(names.size()));
                                     for (const std::string& name : names) out->write(name.c_str());
                                     out->write(int{AttribValueNULL});
                                 }).get()));
        for (const std::string& name : names) {
            const Ref<Inst> value = InstClass::newInstance(attrib, name.c_str(), units.get());
            // Ties the name to the unit's index, which lets findModels get the unit by forName.
            InstSymbol::newInstance(name.c_str(), units->getIndex(value.get()), units.get());
        }
    };
    add("phone", phones);
    add("state", {"0", "1", "2"});
    return units;
}

/// Makes a tree with 16 leaves for each state of each phone. It asks about both neighbours.
Ref<InducerTree> makeTree(AbstractInstMap* units, int phoneN) {
    std::mt19937 random(2);
    // The product is taken before the shift: 40 phones give 120 << 4 = 1,920 leaves.
    const int leafN = phoneN * kStateN << kDepth;
    const Ref<Modeler> modeler(
        new build::FunctionModeler(leafN, [](int, int) { return ModelScore(0); }));
    const Ref<InducerTree> tree(new InducerTree(units, modeler.get(), 1, 1));
    int leaf = 0;
    // Appends a question with one child for each value and returns its index. Children are given
    // by index, so they have to be in the tree already.
    const auto add = [&](const char* attrib, short offset, const std::vector<int>& children) {
        const Ref<InducerTreeItem> item = InducerTreePartition::newInstance(
            String::valueOf(tree->getSize()), attrib, offset, children[0], 0, tree.get());
        for (std::size_t v = 0; v < children.size(); ++v) {
            dynamicCast<InducerTreePartition>(item)->children_.put(static_cast<unsigned short>(v),
                                                                   children[v]);
        }
        return tree->getSize() - 1;
    };
    // Appends both subtrees before the question that leads to them. The new item is the last one,
    // so its index is the size less one.
    const auto grow = [&](auto& self, int depth) -> int {
        if (depth == 0) {
            InducerTreeLeaf::newInstance(String::valueOf(tree->getSize()), leaf++, tree.get());
            return tree->getSize() - 1;
        }
        const int no = self(self, depth - 1);
        const int yes = self(self, depth - 1);
        std::vector<int> children;
        // Each phone picks a branch at random, which stands in for a real question about a set of
        // phones.
        for (int p = 0; p < phoneN; ++p) children.push_back(random() % 2 ? yes : no);
        return add("phone", depth % 2 ? -1 : 1, children);
    };
    std::vector<int> phones;
    for (int p = 0; p < phoneN; ++p) {
        std::vector<int> states;
        for (int s = 0; s < kStateN; ++s) states.push_back(grow(grow, kDepth));
        phones.push_back(add("state", Context::kStateOffset, states));
    }
    // The root is appended last, since it needs the indices of the others. A path asks for the
    // phone, then the state, then four times for neighbours.
    tree->setRoot(add("phone", 0, phones));
    return tree;
}

/// Finds the models of the three states of every triphone inside the words.
void findModels(benchmark::State& state, const AbstractInstMap& units, const Inducer& inducer,
                const EnglishWords& english) {
    std::vector<unsigned short> phones;
    for (const std::string& phone : english.phones) phones.push_back(units.forName(phone.c_str()));
    const unsigned short states[] = {units.forName("0"), units.forName("1"), units.forName("2")};
    std::vector<std::vector<unsigned short>> words;
    std::int64_t triphoneN = 0;
    for (const auto& word : english.words) {
        words.emplace_back();
        for (int p : word) words.back().push_back(phones[static_cast<std::size_t>(p)]);
        // The size is made signed before 2 is taken off, so that a word of one phone gives -1 and
        // counts as 0.
        triphoneN += std::max<std::int64_t>(static_cast<std::int64_t>(word.size()) - 2, 0);
    }
    for (auto _ : state) {
        for (const auto& word : words) {
            for (std::size_t i = 1; i + 1 < word.size(); ++i) {
                FlatContext context(1);
                for (int o = -1; o <= 1; ++o) {
                    // For o = -1 the cast wraps around, and the sum wraps back: i = 3 gives place
                    // 2.
                    context.unitAt(o) = word[i + static_cast<std::size_t>(o)];
                }
                for (const unsigned short s : states) {
                    // The neighbours stay the same for the three states, so the context is filled
                    // once and just its state changes.
                    context.state_ = s;
                    benchmark::DoNotOptimize(inducer.getModelIndex(context));
                }
            }
        }
    }
    state.SetItemsProcessed(state.iterations() * triphoneN);
}

void findModels(benchmark::State& state) {
    const EnglishWords english;
    const Ref<InstMap> source = makeUnits(english.phones);
    // The tree is built on the same immutable map that findModels asks for unit numbers, so the
    // two agree.
    const Ref<ImmutableInstMap> units(new ImmutableInstMap(source.get()));
    const Ref<InducerTree> tree = makeTree(units.get(), static_cast<int>(english.phones.size()));
    findModels(state, *units, *ImmutableInducerTree::construct(tree.get()), english);
}
// The name has two overloads. The one that takes just the state fits what the macro expects.
BENCHMARK(findModels)->Unit(benchmark::kMillisecond);

void findModelsInEditableTree(benchmark::State& state) {
    const EnglishWords english;
    const Ref<InstMap> units = makeUnits(english.phones);
    const Ref<InducerTree> tree = makeTree(units.get(), static_cast<int>(english.phones.size()));
    findModels(state, *units, *tree, english);
}
BENCHMARK(findModelsInEditableTree)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace QEL
