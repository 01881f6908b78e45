// Makes a recognizer that takes free dictation from one that hears grammars:
//
//     make-dictation RECOGNIZERS ARPA LEXICON
//
// It reads "en" there and writes "en-dictation" beside it. The ARPA text says which words follow
// each other, the lexicon how they sound.

#include <cstdio>

#include "base/MemoryOutputStream.h"
#include "recognition/DbUserProfile.h"
#include "recognition/EngineAcoustic.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"
#include "training/MakeDictation.h"
#include "util/Db.h"

using namespace QEL;

namespace {

/// One that has the other's models and learns voices, without contexts.
Ref<RecognizerSync> makeLearning(const RecognizerSync& source, const DbUserProfile& root) {
    constexpr int kTreeDepth = 3;
    constexpr float kMinFrameN = 1000;
    const Ref<AbstractEngineAcoustic>& acoustic = source.getEngineAcoustic();
    const Ref<EngineAcoustic> engine(new EngineAcoustic(acoustic->getHmmSet().get()));
    engine->setFeature(acoustic->getFeature().get());
    const Ref<GaussAdaptTree> tree(
        new GaussAdaptTree(checkedCast<MixGaussMap>(engine->getModelerFeature().get())));
    tree->addAll();
    tree->build(kTreeDepth, 4, 1);
    engine->setGaussAdaptTree(tree.get());
    engine->setMinCount(kMinFrameN);
    const Ref<DbUserProfile> profile(new DbUserProfile(String(), false));
    profile->setFeatureProperties(root.getFeatureProperties().get());
    const Ref<RecognizerSync> recognizer(
        new RecognizerSync(engine.get(), profile.get(), source.getFillerDict().get()));
    recognizer->setDefaultConfiguration(source.getDefaultConfiguration().get());
    recognizer->setDefaultRejectionModel(source.getDefaultRejectionModel().get());
    recognizer->setDefaultConfidenceGraphGenerator(
        source.getDefaultConfidenceGraphGenerator().get());
    recognizer->setWildcardModelPenalty(source.getWildcardModelPenalty());
    return recognizer;
}

/// Grammars keep a dictionary of their own: active contexts lock each other's words.
void copyContexts(const RecognizerSync& source, RecognizerSync* recognizer) {
    for (const Ref<IRecognizerContext>& context : source.getContexts()) {
        const Ref<MemoryOutputStream> bytes(new MemoryOutputStream(1 << 20));
        context->saveObject(ObjectOutputStream::construct(bytes.get()).get());
        bytes->close();
        const Ref<MemoryOutputStreamReader> reader(new MemoryOutputStreamReader(bytes.get()));
        RecognizerContextFactory::loadObject(ObjectInputStream::construct(reader.get()).get(),
                                             recognizer);
    }
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZERS ARPA LEXICON\n", argv[0]);
        return 2;
    }
    TessaronInit();
    const std::string directory = argv[1];
    const Ref<ResourceManager> resources = ResourceManager::construct(argv[1]);
    const Ref<RecognizerSync> source = RecognizerSync::construct("en", resources.get());
    const Ref<DbRecord> root = Db((directory + "/profiles").c_str()).get("__root");
    const Ref<RecognizerSync> recognizer =
        makeLearning(*source, *checkedCast<DbUserProfile>(root.get()));
    copyContexts(*source, recognizer.get());
    build::makeDictation(recognizer.get(), build::readArpa(std::string(argv[2])),
                         build::readSpelledWords(argv[3]));
    // A file that exists keeps its form, and this one is to be packed.
    std::fclose(std::fopen((directory + "/en-dictation.tn.gz").c_str(), "w"));
    resources->install("en-dictation", recognizer.get());
    return 0;
} catch (const Exception& e) {
    std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    return 1;
} catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
}
