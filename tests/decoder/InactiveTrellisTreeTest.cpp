#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "decoder/InactiveTrellisTree.h"
#include "decoder/SearchTask.h"

namespace QEL {
namespace {

Ref<InactiveTrellisTree> makeTree(const SearchTask& task) {
    task.hmms->putAll();
    const Ref<HmmMultiplexerCopy> copy(
        new HmmMultiplexerCopy(task.hmms->multiplexer.get(), task.world.map.get()));
    const Ref<InactiveTrellisTree> tree(
        new InactiveTrellisTree(copy.get(), task.world.units.get()));
    tree->constructFromHmmDict(task.hmms.get());
    return tree;
}

TEST(InactiveTrellisTree, hasTheHmmsOfAllWords) {
    std::mt19937 random(31);
    for (int round = 0; round < 100; ++round) {
        const SearchTask task(random);
        const int wildcard = task.dict->append(task.vocab->put("%wildcard"), {5}, ModelScore(0));
        const Ref<InactiveTrellisTree> tree = makeTree(task);
        EXPECT_EQ(tree->wordNodeN, task.dict->getSize());
        Array<int> hmms;
        for (int d = 0; d < task.dict->getSize(); ++d) {
            ASSERT_EQ(tree->hasWord(d), task.dict->getCost(d) < WORSTSCORE);
            if (!tree->hasWord(d)) continue;
            for (unsigned short left : {0, 1, 2, 3, 4, 5, 6, 7, 0xFFFF}) {
                for (unsigned short right : {0, 1, 2, 3, 4, 5, 6, 7, 0xFFFF}) {
                    tree->getHmmArray(left, d, right, hmms);
                    if (d == wildcard) {
                        ASSERT_EQ(hmms.size(), 1);
                        const Hmm& hmm = task.world.map->at(hmms[0]);
                        for (int s = 0; s < hmm.getStateN(); ++s) {
                            ASSERT_EQ(hmm.getModels()[s], HmmWorld::kModelN);
                        }
                        continue;
                    }
                    Array<int> expected;
                    task.hmms->getHmmArray(left, d, right, expected);
                    ASSERT_EQ(hmms, expected) << round;
                }
            }
        }
    }
}

TEST(InactiveTrellisTree, refusesOtherWildcards) {
    std::mt19937 random(32);
    const struct {
        std::vector<Units> variants;
        const char* message;
    } cases[] = {
        {{}, "(nothing thrown)"},
        {{{1}}, "(nothing thrown)"},
        {{{1}, {2}}, "NetworkDecoder can only handle 1 pron for %wildcard"},
        {{{1, 2}}, "illegal multi-inst %wildcard pron"},
    };
    for (const auto& c : cases) {
        const SearchTask task(random);
        const unsigned int word = task.vocab->put("%wildcard");
        for (const Units& units : c.variants) task.dict->append(word, units, ModelScore(0));
        EXPECT_EQ(messageOf([&] { makeTree(task); }), c.message);
    }
}

}  // namespace
}  // namespace QEL
