/*
 * Writes language models and automata to bytes, reads them back from damaged copies and uses what
 * was read. In testModel, the sound bytes must first give a copy that writes the same bytes again;
 * then each damaged version goes through the same reader and useModel. The second test does this
 * for two N-gram automata, where it walks the arcs of the initial state instead.
 */
#include <gtest/gtest.h>

#include "Models.h"
#include "base/StreamBytes.h"
#include "lm/Fsm4gram.h"
#include "lm/LmBigramCache.h"
#include "lm/LmClassMap.h"
#include "lm/LmInterpol.h"
#include "lm/LmMultiwordMap.h"
#include "lm/LmScoreCache.h"

namespace QEL {
namespace {

/// Calls the functions that decoders use, with words of the model and others.
void useModel(LanguageModel* lm) {
    // Goes past the end of a small vocabulary: with 5 words n is 6, so `a` reaches 5 and `n - a`
    // reaches 6, which the model doesn't have.
    const unsigned int n = std::min(lm->vocab->getSize(), 12u) + 1;
    Array<ModelScore> line;
    for (unsigned int a = 0; a < n; ++a) {
        lm->negScoreLine({a, n - a}, line);
        ASSERT_EQ(line.size(), static_cast<int>(lm->vocab->getSize()));
        for (unsigned int b = 0; b < n; ++b) {
            const unsigned int words[] = {a, b, n - a};
            // The 2 is the number of words before the scored one, so this scores words[2] after a
            // and b.
            lm->score(words, 2);
        }
    }
}

template <class Model>
void testModel(const Model& lm) {
    SCOPED_TRACE(Model::classInfo()->name);
    const std::string bytes = written([&](ObjectOutputStream* out) { lm.write(out, false); });
    const auto read = [](const std::string& stored) {
        const Ref<LanguageModel> copy =
            Model::readAndConstruct(streamOver(stored).get(), nullptr, {});
        useModel(copy.get());
        return copy;
    };
    const Ref<LanguageModel> copy = read(bytes);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { copy->write(out, false); }), bytes);
    forEachDamage(bytes, read);
}

TEST(StoredModels, surviveDamage) {
    // The classes of the stored vocabulary and inner model have to be registered before anything
    // is read.
    VocabBase::registerClassForDeserialization();
    LmNgram8Linear::registerClassForDeserialization();
    const Ref<LmNgram8Linear> lm = build::makeLanguageModel(RandomNgrams(1).table(3, 5));
    // A copy, since the other models go on using `lm`, whose vocabulary must not get the extra
    // word.
    const Ref<Vocab> vocab = lm->vocab->copy();
    vocab->put("w3 w4");

    LmInterpol interpol(lm.get(), build::makeLanguageModel(RandomNgrams(2).table(2, 4)).get(), 0.5f,
                        false);
    // One word differs from the general weight of 0.5, so the stored form has to keep both.
    interpol.wordLambdas[3] = 0.25f;
    testModel(interpol);
    LmClassMap classes(vocab.get(), lm.get());
    classes.setMap("w3 w4", "w3", -1.0f);
    testModel(classes);
    LmMultiwordMap multiwords(vocab.get(), lm.get(), 2.0f, 1.0f);
    // The model has the words 0 to 4, so the added "w3 w4" is word 5.
    multiwords.setMap(5, {3, 4});
    testModel(multiwords);
    testModel(LmScoreCache(lm.get(), 10, 3));
    testModel(LmBigramCache(lm.get(), 10, 0.5f, 0.5f, 2));
}

TEST(StoredMachines, surviveDamage) {
    VocabBase::registerClassForDeserialization();
    LmNgram8Linear::registerClassForDeserialization();
    const Ref<LmNgram8Linear> lm = build::makeLanguageModel(RandomNgrams(1).table(2, 4));
    const auto test = [](const auto& fsm) {
        using Machine = std::decay_t<decltype(fsm)>;
        const std::string bytes = written([&](ObjectOutputStream* out) { fsm.write(out); });
        forEachDamage(bytes, [](const std::string& damaged) {
            const Ref<RefObject> object =
                Machine::readAndConstruct(streamOver(damaged).get(), nullptr, nullptr);
            const auto* copy = dynamicCast<Machine>(object);
            const Ref<FsmArcIterator> arcs = copy->arcs(copy->initial());
            for (bool more = arcs->begin(); more; more = arcs->nextArc(false)) {
                copy->cost(arcs->next);
            }
        });
    };
    test(FsmTrigram(lm.get()));
    test(Fsm4gram(lm.get()));
}

}  // namespace
}  // namespace QEL
