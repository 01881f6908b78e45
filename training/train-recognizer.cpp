// Makes a recognizer from recordings: train-recognizer DATA LISTS OUT [phones|contexts [TENTH]]
// A tenth, 0 to 9, is left out, so that the recognizer can be judged by it.

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <set>

#include "modeler/MixGaussDiagMap8Linear.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"
#include "training/MakeRecognizer.h"
#include "training/Trainer.h"
#include "util/Db.h"

using namespace QEL;

namespace {

constexpr int kPhone = 0;
constexpr int kState = 1;

Ref<ImmutableInstMap> makeUnits(const training::Lexicon& lexicon) {
    std::vector<build::Attribute> attributes{{"phone", lexicon.phones},
                                             {"state", {"s0", "s1", "s2"}}};
    std::vector<build::Unit> units;
    for (int p = 0; p < lexicon.phoneN(); ++p) {
        units.push_back({lexicon.phones[std::size_t(p)], {p, build::Unit::kNone}});
    }
    for (int s = 0; s < 3; ++s) {
        units.push_back({attributes[1].values[std::size_t(s)], {build::Unit::kNone, s}});
    }
    return build::makeInstMap(attributes, units);
}

Ref<ModelerFeature> makeModels(const training::Trainer& trainer) {
    std::vector<build::GaussMixture> mixtures;
    for (std::size_t m = 0; m < trainer.models.size(); ++m) {
        const training::Mixture& from = trainer.models[m];
        build::GaussMixture& to = mixtures.emplace_back();
        to.name = trainer.nameOf(static_cast<int>(m));
        for (int g = 0; g < from.size(); ++g) {
            build::Gauss& gauss = to.gauss.emplace_back();
            gauss.weight = from.constant(g);
            for (int d = 0; d < training::kDimN; ++d) {
                gauss.mean.push_back(from.mean(g, d));
                gauss.precision.push_back(0.5f / from.variance(g, d));
            }
        }
    }
    // The codes' ranges leave out the few values at their far ends.
    return new MixGaussDiagMap8Linear(*build::makeModels(mixtures, false), 0.0005f, 0.001f);
}

/// The questions of a phone's state, from the leaves up. Returns the code of the first one.
std::uint16_t addTree(build::TreeBuilder& builder, const std::vector<training::TreeNode>& tree,
                      int node, int silence) {
    const training::TreeNode& n = tree[std::size_t(node)];
    if (n.side == 0) return build::TreeBuilder::leaf(n.model);
    const std::uint16_t no = addTree(builder, tree, n.no, silence);
    const std::uint16_t yes = addTree(builder, tree, n.yes, silence);
    // Where nothing is known about a neighbour it is taken for silence.
    const std::uint64_t mask = n.phones << 1 | (n.phones >> silence & 1);
    return builder.ask(n.side, kPhone, mask, no, yes);
}

Ref<HmmMap> makeHmmMap(const training::Trainer& trainer) {
    const training::Lexicon& lexicon = trainer.lexicon;
    const Ref<ImmutableInstMap> units = makeUnits(lexicon);
    const Ref<ModelerFeature> models = makeModels(trainer);
    const Ref<TopoMap> topos(new TopoMap(units.get()));
    TopoFwd::newInstance("t3", units->getIndices("s0 s1 s2"), ModelScore(0.69f), ModelScore(0.69f),
                         topos.get());

    const auto phoneN = static_cast<std::size_t>(lexicon.phoneN());
    const Ref<ImmutableInducerTree> topoTree = build::TreeBuilder().make(
        units.get(), topos.get(), 0, kPhone,
        std::vector<std::uint16_t>(phoneN + 1, build::TreeBuilder::leaf(0)), {});

    build::TreeBuilder builder;
    const std::uint16_t silence =
        build::TreeBuilder::leaf(static_cast<int>(trainer.models.size()) - 1);
    std::vector<std::uint16_t> children(phoneN + 1, silence);
    bool hasContexts = false;
    for (int p = 0; p < lexicon.silence(); ++p) {
        std::uint16_t states[3];
        for (int s = 0; s < 3; ++s) {
            const std::vector<training::TreeNode>& tree = trainer.treeOf(p, s);
            hasContexts = hasContexts || tree.size() > 1;
            states[s] = addTree(builder, tree, 0, lexicon.silence());
        }
        // Is it another state than the first, and then the third?
        const std::uint16_t later =
            builder.ask(build::TreeBuilder::kState, kState, 0x08, states[1], states[2]);
        children[std::size_t(p) + 1] =
            builder.ask(build::TreeBuilder::kState, kState, 0x0C, states[0], later);
    }
    const int width = hasContexts ? 1 : 0;
    const Ref<ImmutableInducerTree> modelTree =
        builder.make(units.get(), models.get(), 0, kPhone, children, {width, width, width, width});
    return new HmmMap(topoTree.get(), modelTree.get());
}

void addWords(IDictionary& dictionary, const training::Lexicon& lexicon) {
    for (const auto& [text, prons] : lexicon.words) {
        Array<String> texts;
        for (const std::vector<int>& pron : prons) {
            std::string phones;
            for (int p : pron)
                phones += (phones.empty() ? "" : " ") + lexicon.phones[std::size_t(p)];
            texts.pushBack(phones.c_str());
        }
        const Ref<WordInfo> word(new WordInfo(text.c_str()));
        word->setPronunciations(texts);
        dictionary.addWord(word.get());
    }
}

void install(const training::Trainer& trainer, const std::string& directory) {
    build::Acoustics acoustics;
    acoustics.hmmMap = makeHmmMap(trainer);
    acoustics.mean = trainer.mean;
    for (float deviation : trainer.deviation) acoustics.inverseDeviation.push_back(1 / deviation);
    acoustics.frontEnd =
        build::makeNormalised(training::makeFrontEnd(), acoustics.mean, acoustics.inverseDeviation);

    const Ref<RecognizerSync> recognizer = build::makeRecognizer(acoustics);
    const Ref<RecognizerContextConfig> config(new RecognizerContextConfig);
    config->costCacheSize = config->fsmCacheSize = 50;
    // Wide enough that noise loses no words, and no wider: then silence would pass for a word.
    config->beamWidth = 150;
    config->wordBeamWidth = 120;
    config->heapBeamWidth = 30;
    recognizer->setDefaultConfiguration(config.get());
    const Ref<IRecognizerContextGrammar> context =
        RecognizerContextGrammar::construct(recognizer.get());
    addWords(*context->getDictionary(), trainer.lexicon);

    std::filesystem::create_directories(directory);
    // A file that exists keeps its form, and this one is to be packed.
    std::fclose(std::fopen((directory + "/en.tn.gz").c_str(), "w"));
    ResourceManager::construct(directory.c_str())->install("en", recognizer.get());
    const Ref<DbUserProfile> root(new DbUserProfile("__root", true));
    root->setFeatureProperties(build::featureStatistics(acoustics).get());
    Ref(new Db((directory + "/profiles").c_str()))->put(root.get());
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 4) {
        std::fprintf(stderr, "usage: %s DATA LISTS OUT [phones|contexts [TENTH]]\n", argv[0]);
        return 2;
    }
    const std::string data = argv[1];
    const std::string lists = argv[2];
    const bool contexts = argc > 4 && std::string(argv[4]) == "contexts";
    TessaronInit();
    const training::Lexicon lexicon(data + "/lexicon");
    std::vector<std::string> names;
    for (const char* name : {"numbers", "commands", "sentences", "words"}) {
        names.push_back(lists + "/" + name + ".txt");
    }
    std::vector<training::Utterance> utterances = training::readUtterances(names, data + "/wav");
    if (contexts) {
        for (training::Utterance& u : training::readUtterances(names, data + "/wav", "noisy/")) {
            utterances.push_back(std::move(u));
        }
        for (training::Utterance& u :
             training::readUtterances({data + "/voices.txt"}, data + "/wav")) {
            utterances.push_back(std::move(u));
        }
    }
    if (argc > 5) training::leaveOut(utterances, training::tenthOf(names, std::atoi(argv[5])));
    std::printf("%zu utterances\n", utterances.size());
    training::Trainer trainer(utterances, lexicon);
    trainer.trainPhones();
    if (contexts) trainer.trainContexts(3000, 1000, 32);
    install(trainer, argv[3]);
    return 0;
} catch (const Exception& e) {
    std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    return 1;
} catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
}
