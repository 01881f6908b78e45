#pragma once

#include "feature/FeatFeatureVector.h"
#include "recognition/EngineAcousticNoAdapt.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/TessaronInit.h"
#include "training/RecognizerBuilder.h"

// A recognizer of a few hundred bytes, for tests of stored forms.
namespace QEL {

/// Makes HMMs for two sounds and silence. Each has one state with one Gaussian.
inline Ref<HmmMap> tinyHmms() {
    const Ref<ImmutableInstMap> units = build::makeInstMap(
        {{"phone", {"/sil/", "k", "a"}}, {"state", {"s0"}}},
        {{"/sil/", {0, 255}}, {"k", {1, 255}}, {"a", {2, 255}}, {"s0", {255, 0}}});
    const Ref<TopoMap> topos(new TopoMap(units.get()));
    TopoFwd::newInstance("t", {3}, ModelScore(1), ModelScore(1), topos.get());
    const Ref<MixGaussDiagMap32> models = build::makeModels({{"/sil/", {{{0, 0}, {1, 1}, 0}}},
                                                             {"k", {{{5, 0}, {1, 1}, 0}}},
                                                             {"a", {{{0, 5}, {1, 1}, 0}}}},
                                                            false);
    const auto treeOf = [&](Modeler* modeler, const std::vector<int>& models) {
        std::vector<std::uint16_t> leaves;
        for (int m : models) leaves.push_back(build::TreeBuilder::leaf(m));
        return build::TreeBuilder().make(units.get(), modeler, 0, 0, leaves, {});
    };
    return new HmmMap(treeOf(topos.get(), {0, 0, 0, 0}).get(),
                      treeOf(models.get(), {0, 0, 1, 2}).get());
}

inline Ref<RecognizerSync> tinyRecognizer() {
    TessaronInit();
    const Ref<EngineAcousticNoAdapt> engine(new EngineAcousticNoAdapt(tinyHmms().get()));
    engine->setFeature(Ref(new FeatFeatureVector(2, 100)).get());
    engine->setXTreeBeamRange({8, 6, 4});
    const Ref<Vocab> words(new VocabBase(true));
    const Ref<Dict> fillers(new DictBase(words.get(), engine->getInstMap().get()));
    fillers->append(words->put("/sil/"), {0}, ModelScore(0));
    const Ref<DbUserProfile> profile(new DbUserProfile("trained", false));
    const Ref<RecognizerSync> recognizer(
        new RecognizerSync(engine.get(), profile.get(), fillers.get()));
    recognizer->setCompleteTimeout(251);
    recognizer->setSpeedVsAccuracy(0.25f);
    recognizer->setSkipNRange({1, 5});
    recognizer->setWildcardModelPenalty(ModelScore(2.5f));
    recognizer->setDefaultConfiguration(Ref(new RecognizerContextConfig).get());
    recognizer->setDefaultRejectionModel(Ref(new RejectionModel).get());
    const Ref<IRecognizerContextGrammar> context =
        RecognizerContextGrammar::construct(recognizer.get());
    const Ref<WordInfo> word(new WordInfo("go"));
    word->setPronunciations({"k a"});
    context->getDictionary()->addWord(word.get());
    context->createAlignmentGrammar("g", "go go");
    return recognizer;
}

}  // namespace QEL
