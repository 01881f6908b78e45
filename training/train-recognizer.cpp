// Makes a recognizer for everybody out of a public acoustic model and of recordings of some dozens
// of people, and lets it know one speaker from her recordings as well:
//
//     train-recognizer DATA LISTS OUT [TENTH [SEED [NETWORKS [GAUSSIANS]]]]
//
// A tenth of the recordings, 0 to 9, is left out, so that the recognizer can be judged by it. A
// seed other than 0 draws other random numbers. The folder NETWORKS gets a second recognizer, which
// has small networks in place of Gaussians: a smaller file, and twice the work; with "" there is
// none. Each model has 8 Gaussians, unless told: with 16, dictation mishears a tenth fewer words.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <numbers>

#include "feature/FeatTract.h"
#include "modeler/MixGaussDiagMap8Linear.h"
#include "recognition/ConfidenceGraphGeneratorCnfNet.h"
#include "recognition/DictionaryBase.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/TessaronInit.h"
#include "tools/RejectionModelCombo.h"
#include "tools/RejectionModelMainAcoustic.h"
#include "tools/RejectionModelMainAcousticAnti.h"
#include "tools/RejectionModelNoise.h"
#include "tools/RejectionModelPhoneLoop.h"
#include "training/Hearing.h"
#include "training/MakeRecognizer.h"
#include "training/NetTree.h"
#include "training/NoiseModel.h"
#include "training/PhonesAhead.h"
#include "training/Sounds.h"
#include "training/Topology.h"
#include "training/Tract.h"
#include "training/Trainer.h"
#include "util/Db.h"

using namespace QEL;

namespace {

using training::ContextTrees;
using training::TreeNode;

constexpr int kModelN = 2000;

enum UnitAttribute { kPhone, kState, kPlace };

// Models that words have to beat. No phone has them: only the rejection model asks for them.
/// How phones sound, whichever.
const char* const kRival = "/rival/";
/// How everything else sounds.
const char* const kNoise = "/noise/";
/// What always competes with words.
const char* const kReferences = "/sil/ /rival/";

/// The name of the coarse model for a phone's state, if this is the first model of the state. Words
/// also have to beat any row of these.
std::string coarseNameOf(const ContextTrees::Model& model) {
    const std::string& name = model.name;
    const std::size_t colon = name.find(":s");
    return name.ends_with(":0") ? "/any/" + name.substr(0, colon) + name[colon + 2] : "";
}

Ref<ImmutableInstMap> makeUnits(const training::Lexicon& lexicon) {
    const std::vector<build::Attribute> attributes{
        {"phone", lexicon.phones}, {"state", {"s0", "s1", "s2"}}, {"place", {"wb", "we", "ws"}}};
    std::vector<build::Unit> units;
    for (std::size_t a = 0; a < attributes.size(); ++a) {
        for (std::size_t v = 0; v < attributes[a].values.size(); ++v) {
            build::Unit& unit = units.emplace_back();
            unit.name = attributes[a].values[v];
            unit.values.assign(attributes.size(), build::Unit::kNone);
            unit.values[a] = static_cast<int>(v);
        }
    }
    return build::makeInstMap(attributes, units);
}

/// With a bonus it costs so much less.
build::GaussMixture makeMixture(const std::string& name, const training::Mixture& from,
                                float bonus) {
    build::GaussMixture mixture;
    mixture.name = name;
    for (int g = 0; g < from.size(); ++g) {
        build::Gauss& gauss = mixture.gauss.emplace_back();
        gauss.weight = from.constant(g) - bonus;
        for (int d = 0; d < training::kDimN; ++d) {
            gauss.mean.push_back(from.mean(g, d));
            gauss.precision.push_back(0.5f / from.variance(g, d));
        }
    }
    return mixture;
}

/// Makes one Gaussian of several.
class Moments {
public:
    void add(const training::Mixture& from, double count) {
        for (int g = 0; g < from.size(); ++g) {
            const double n = count * from.weight(g);
            n_ += n;
            for (int d = 0; d < training::kDimN; ++d) {
                const double mean = from.mean(g, d);
                sums_[std::size_t(d)] += n * mean;
                squares_[std::size_t(d)] += n * (from.variance(g, d) + mean * mean);
            }
        }
    }
    build::GaussMixture make(const std::string& name) const {
        build::Gauss gauss;
        double logs = training::kDimN * std::log(2 * std::numbers::pi);
        for (std::size_t d = 0; d < training::kDimN; ++d) {
            const double mean = sums_[d] / n_;
            const double variance = squares_[d] / n_ - mean * mean;
            logs += std::log(variance);
            gauss.mean.push_back(static_cast<float>(mean));
            gauss.precision.push_back(static_cast<float>(0.5 / variance));
        }
        gauss.weight = static_cast<float>(logs / 2);
        return {name, {gauss}};
    }

private:
    double n_ = 0;
    std::array<double, training::kDimN> sums_{};
    std::array<double, training::kDimN> squares_{};
};

/// What words have to beat are models of how phones sound. With those that also tell words apart,
/// other phrases pass more easily.
Ref<ModelerFeature> makeModels(const ContextTrees& trees, const training::Trainer& trainer,
                               build::GaussMixture noise) {
    const std::vector<training::Mixture>& models = trainer.models;
    std::vector<build::GaussMixture> mixtures;
    build::GaussMixture rival{kRival, {}};
    for (std::size_t m = 0; m < models.size(); ++m) {
        const bool isSilence = m + 1 == models.size();
        mixtures.push_back(
            makeMixture(trees.models[m].name, models[m], isSilence ? training::kSilenceBonus : 0));
        // Words also have to beat other phones: one frequent state of each is enough. A single
        // mixture takes less time than many.
        if (!trees.models[m].name.ends_with(":s1:0")) continue;
        const std::vector<build::Gauss> gauss = makeMixture("", trainer.phoneModels[m], 0).gauss;
        rival.gauss.insert(rival.gauss.end(), gauss.begin(), gauss.end());
    }
    mixtures.push_back(std::move(rival));
    mixtures.push_back(std::move(noise));
    for (std::size_t m = 0; m < models.size(); ++m) {
        const std::string name = coarseNameOf(trees.models[m]);
        if (name.empty()) continue;
        Moments state;
        state.add(trainer.phoneModels[m], 1);
        mixtures.push_back(state.make(name));
    }
    // The codes' ranges leave out the few values at their far ends.
    return new MixGaussDiagMap8Linear(*build::makeModels(mixtures, false), 0.0005f, 0.001f);
}

std::string phoneOf(const ContextTrees::Model& model) {
    return model.name.substr(0, model.name.find(':'));
}

/// Looks ahead, so that the search leaves out phones that don't fit what follows.
Ref<FastMatch> makeFastMatch(const ContextTrees& trees,
                             const std::vector<build::GaussMixture>& phones,
                             ModelerFeature* detailed) {
    const Ref<ModelerFeature> small(
        new MixGaussDiagMap8Linear(*build::makeModels(phones, false), 0, 0));
    const Ref<FastMatch> fastMatch(new FastMatch(detailed, small.get()));
    for (const ContextTrees::Model& model : trees.models) {
        fastMatch->map(model.name.c_str(), phoneOf(model).c_str());
    }
    return fastMatch;
}

/// The questions of a phone's state, from the leaves up. Returns the code of the first one.
std::uint16_t addTree(build::TreeBuilder& builder, const std::vector<TreeNode>& tree, int node,
                      int silence) {
    const TreeNode& n = tree[std::size_t(node)];
    if (n.question == TreeNode::kNone) return build::TreeBuilder::leaf(n.model);
    const std::uint16_t no = addTree(builder, tree, n.no, silence);
    const std::uint16_t yes = addTree(builder, tree, n.yes, silence);
    // Phones inside a word have no place.
    if (n.question == TreeNode::kPlace) return builder.ask(0, kPlace, n.values, no, yes);
    // Where nothing is known about a neighbour it is taken for silence.
    const std::uint64_t mask = n.values << 1 | (n.values >> silence & 1);
    return builder.ask(n.question, kPhone, mask, no, yes);
}

Ref<HmmMap> makeHmmMap(const training::Lexicon& lexicon, const ContextTrees& trees,
                       const Ref<ModelerFeature>& models) {
    const Ref<ImmutableInstMap> units = makeUnits(lexicon);
    const Ref<TopoMap> topos(new TopoMap(units.get()));
    const auto addTopology = [&](const char* name, const char* states,
                                 const training::Topology& topology) {
        TopoFwd::newInstance(name, units->getIndices(states), ModelScore(topology.stay),
                             ModelScore(topology.go), topos.get());
    };
    addTopology("t3", "s0 s1 s2", training::kShortTopology);
    addTopology("t6", "s0 s0 s1 s1 s2 s2", training::kLongTopology);

    const auto phoneN = static_cast<std::size_t>(lexicon.phoneN());
    std::vector<std::uint16_t> topoLeaves(phoneN + 1, build::TreeBuilder::leaf(0));
    build::TreeBuilder builder;
    const std::uint16_t silence =
        build::TreeBuilder::leaf(static_cast<int>(trees.models.size()) - 1);
    std::vector<std::uint16_t> children(phoneN + 1, silence);
    for (int p = 0; p < lexicon.silence(); ++p) {
        const std::size_t child = std::size_t(p) + 1;
        const bool isLong = training::isLong(lexicon.phones[std::size_t(p)]);
        if (isLong) topoLeaves[child] = build::TreeBuilder::leaf(1);
        std::uint16_t states[3];
        for (int s = 0; s < 3; ++s) {
            states[s] = addTree(builder, trees.treeOf(p, s), 0, lexicon.silence());
        }
        // Is it another state than the first, and then the third?
        const std::uint16_t later =
            builder.ask(build::TreeBuilder::kState, kState, 0x08, states[1], states[2]);
        children[child] = builder.ask(build::TreeBuilder::kState, kState, 0x0C, states[0], later);
    }
    const Ref<ImmutableInducerTree> topoTree =
        build::TreeBuilder().make(units.get(), topos.get(), 0, kPhone, topoLeaves, {});
    const Ref<ImmutableInducerTree> modelTree =
        builder.make(units.get(), models.get(), 0, kPhone, children, {1, 1, 1, 1});
    return new HmmMap(topoTree.get(), modelTree.get());
}

/// How much more the frames of words may cost than the best models do, on average.
struct Tolerance {
    float ofWords;    ///< Here it is undecided whether they were said.
    float ofGarbage;  ///< From here on garbage fits better. With less, commands pass for it.
};

/// Refuses other speech than the grammar allows: models of unlike phones, or the rival, fit much
/// better than those of the words.
Ref<RejectionModel> makeRejectionModel(Modeler* modeler, float level) {
    // With each phone in a group of its own, it takes more time and refuses no better.
    const std::string groups =
        "AA AE AH AO AW AY EH ER EY IH IY OW OY UH UW , B D G K P T , M N NG , "
        "CH DH F HH JH S SH TH V Z ZH , L R W Y , /sil/ , " +
        std::string(kRival);
    // Fillers with frames as loud as this may be words that the grammar lacks.
    constexpr float kLoud = 1;
    constexpr int kNoWindow = 0;
    constexpr float kBestOfUnlike = 0;
    return new RejectionModelMainAcousticAnti(modeler, kReferences, groups.c_str(), kLoud,
                                              kNoWindow, training::kShortPhone, {0.0f, 0.5f, 1.0f},
                                              {level + 4, level, 1.0f}, kBestOfUnlike);
}

/// The same, but words also have to beat any row of phones, and noise. The first two err for
/// different words.
Ref<RejectionModel> makeRejectionModel(const ContextTrees& trees, Modeler* modeler, float level) {
    std::string phones;
    for (const ContextTrees::Model& model : trees.models) phones += " " + coarseNameOf(model);
    constexpr RejectionModelPhoneLoop::Costs kCosts{ModelScore(7), ModelScore(8)};
    // Most words that were said fit better than the best row. Here it is undecided.
    constexpr float kLevel = -2;
    constexpr float kRange = 5;
    // With more, other speech in noise passes for commands.
    constexpr RejectionModelPhoneLoop::Tolerance kTolerance{1, 2};
    // Without them, single words pass for whole commands twice as often.
    constexpr RejectionModelPhoneLoop::Doubts kDoubts{0.2f, 4};
    // Where the words themselves fit badly, the other judge may save them. Phrases with words
    // beside them get nothing from the row, and that is enough to refuse them.
    constexpr float kLeast = 0.03f;
    constexpr float kRowWeight = 0.51f;
    const Ref<RejectionModel> row(new RejectionModelPhoneLoop(
        modeler, phones.c_str(), "/sil/", kNoise, kCosts, {kLeast, 0.5f, 1.0f},
        {kLevel + kRange, kLevel, kLevel - kRange}, kTolerance, kDoubts));
    const Ref<RejectionModel> speech(
        new RejectionModelCombo(row.get(), makeRejectionModel(modeler, level).get(), kRowWeight));
    // Words fit better than noise by so much when it is undecided.
    constexpr float kNoiseLevel = -0.7f;
    constexpr float kNoiseRange = 1.25f;
    return new RejectionModelNoise(
        speech.get(), modeler, kNoise, training::kShortPhone, {0.0f, 0.5f, 1.0f},
        {kNoiseLevel + kNoiseRange, kNoiseLevel, kNoiseLevel - kNoiseRange});
}

/// The same for networks, which have no rival: words fit much worse than the best nodes do.
Ref<RejectionModel> makeNetRejectionModel(const ContextTrees& trees, Modeler* modeler,
                                          float level) {
    std::string references = trees.models.back().name;
    // The nodes that stand for the states of phones.
    for (const ContextTrees::Model& model : trees.models) {
        if (!model.name.ends_with(":0")) continue;
        const std::string state = model.name.substr(0, model.name.size() - 2);
        const bool hasNode = modeler->indexOf(state.c_str()) != INDEXNULL;
        references += " " + (hasNode ? state : model.name);
    }
    constexpr float kAllFillersAreRight = 1;
    return new RejectionModelMainAcoustic(modeler, references.c_str(), kAllFillersAreRight,
                                          {0.0f, 0.5f, 1.0f}, {level + 4, level, 1.0f});
}

/// The change of frames behind the front end that raises resonances by a factor.
FeatTract::Shift makeShift(const ContextTrees& trees, double factor) {
    constexpr auto kStreamN = training::kCepstrumN;
    const training::Tract::Matrix cepstra = training::Tract::matrixFor(factor);
    FeatTract::Shift shift{Matrix<float>(training::kDimN, training::kDimN), 0};
    for (int to = 0; to < training::kDimN; ++to) {
        for (int from = 0; from < training::kDimN; ++from) {
            const std::size_t row = training::placeInWhole(std::size_t(to));
            const std::size_t column = training::placeInWhole(std::size_t(from));
            // Cepstra and differences change alike, each among themselves.
            shift.matrix[to][from] = row / kStreamN != column / kStreamN
                                         ? 0
                                         : cepstra[row % kStreamN][column % kStreamN] *
                                               trees.deviation[std::size_t(from)] /
                                               trees.deviation[std::size_t(to)];
        }
    }
    Matrix<float> rotation(shift.matrix);
    Matrix<float> otherRotation;
    Vector<float> scales;
    rotation.svd(scales, otherRotation);
    for (float scale : scales) shift.logDeterminant += std::log(scale);
    return shift;
}

Ref<Feature> makeTract(const ContextTrees& trees, Feature* frontEnd) {
    constexpr double kStep = 0.06;
    // The recordings that models learn from have more high voices than others.
    constexpr float kFirstSteps = 0.5f;
    constexpr float kFirstWeight = 100;
    const Ref<Feature> tract(new FeatTract(frontEnd, makeShift(trees, std::exp(-kStep)),
                                           makeShift(trees, std::exp(kStep)), kFirstSteps,
                                           kFirstWeight));
    tract->setName("tract");
    return tract;
}

void install(const training::Lexicon& lexicon, const training::Lexicon& moreWords,
             const training::PublicModel& source, const ContextTrees& trees,
             const Ref<ModelerFeature>& models, const Ref<FastMatch>& fastMatch,
             Tolerance tolerance, const std::string& directory) {
    build::Acoustics acoustics;
    acoustics.hmmMap = makeHmmMap(lexicon, trees, models);
    acoustics.cepstralMean.assign(source.mean.begin(), source.mean.end());
    for (float deviation : trees.deviation) acoustics.inverseDeviation.push_back(1 / deviation);
    acoustics.mean.assign(training::kDimN, 0);
    const Ref<Feature> cepstra =
        build::makeFollowing(training::makeCepstra(), acoustics.cepstralMean);
    const Ref<Feature> frontEnd = build::makeNormalised(training::addDifferences(cepstra.get()),
                                                        acoustics.mean, acoustics.inverseDeviation);
    acoustics.frontEnd = makeTract(trees, frontEnd.get());

    acoustics.fastMatch = fastMatch;
    const Ref<RecognizerSync> recognizer = build::makeRecognizer(acoustics);
    const Ref<RecognizerContextConfig> config(new RecognizerContextConfig);
    config->costCacheSize = config->fsmCacheSize = 50;
    // Ranges go from fast to thorough. In their middle narrower beams would lose words in fast
    // sentences, and of voices like nobody's in the recordings. Wider ones take more time and find
    // hardly more.
    config->setBeamWidthRange({150, 190, 230});
    config->wordBeamWidth = 120;
    config->heapBeamWidth = 100;
    // With some hundred phrases, many words end in the same frame, and many phrases go on with the
    // same word. With half as many of both, strangers' phrases have a tenth more errors. With twice
    // as many, noise takes a seventh longer.
    config->topN = 50;
    config->heapTopN = 20;
    // Only grammars with thousands of words have as many paths. With 1000, some lose right phrases.
    // With 50,000 phrases, the most loses half as many as 1500, and takes six times as long.
    config->setGlobalTopNRange({800, 1500, 12000});
    // With more, long phrases pass for short ones; with 10, digits are heard that nobody said.
    config->lmPenalty = 25;
    // With 5, speakers in noise or across a room lose words.
    config->setFastMatchWeightRange({5, 4, 3});
    // Seldom cleaned, word ends take 2 MB in ten seconds of noise.
    config->cleanUpN = 25;
    recognizer->setDefaultConfiguration(config.get());
    Modeler* const modeler = recognizer->getEngineAcoustic()->getModelerFeature().get();
    const bool hasRival = modeler->indexOf(kRival) != INDEXNULL;
    recognizer->setDefaultRejectionModel(
        (hasRival ? makeRejectionModel(trees, modeler, tolerance.ofWords)
                  : makeNetRejectionModel(trees, modeler, tolerance.ofWords))
            .get());
    recognizer->setDefaultConfidenceGraphGenerator(Ref(new ConfidenceGraphGeneratorCnfNet()).get());
    const Ref<IRecognizerContextGrammar> context =
        RecognizerContextGrammar::construct(recognizer.get());
    training::addWords(*context->getDictionary(), lexicon);
    training::addWords(*context->getDictionary(), moreWords, training::Known::Extend);
    // What grammars call garbage. Its models are all there are, whatever its pronunciation.
    checkedCast<DictionaryBase>(context->getDictionary().get())
        ->addSinglePron(Ref(new WordInfo("%wildcard")).get(), "AH", 0);
    recognizer->setWildcardModelPenalty(ModelScore(tolerance.ofGarbage));

    build::installSmall(recognizer.get(), directory, "en");
    const Ref<DbUserProfile> root(new DbUserProfile("__root", true));
    root->setFeatureProperties(build::featureStatistics(acoustics).get());
    Ref(new Db((directory + "/profiles").c_str()))->put(root.get());
}

/// A model that never fits.
build::GaussMixture makeNobody() {
    const std::vector<float> zeros(training::kDimN);
    return {kNoise, {{zeros, zeros, 10000}}};
}

training::ValueRange rangeOf(ModelerFeature* models) {
    const auto& gaussians = *checkedCast<MixGaussDiagMap8Linear>(models);
    training::ValueRange range{0, 0, 0};
    for (int g = 0; g < gaussians.getGaussN(); ++g) {
        for (int d = 0; d < training::kDimN; ++d) {
            range.lowest = std::min(range.lowest, gaussians.getMeanScalar(g, d));
            range.highest = std::max(range.highest, gaussians.getMeanScalar(g, d));
            range.greatestPrecision =
                std::max(range.greatestPrecision, gaussians.getInvCovScalar(g, d));
        }
    }
    return range;
}

/// One Gaussian for each phone, to look ahead with, and another one for large grammars.
std::vector<build::GaussMixture> makePhones(const ContextTrees& trees,
                                            const training::Lexicon& lexicon,
                                            const training::Trainer& trainer, unsigned seed) {
    std::map<std::string, Moments> phones;
    for (std::size_t m = 0; m < trees.models.size(); ++m) {
        phones[phoneOf(trees.models[m])].add(trainer.models[m], trees.models[m].counts.back());
    }
    std::vector<build::GaussMixture> mixtures;
    for (const auto& [name, phone] : phones) mixtures.push_back(phone.make(name));
    // Both have room in the range that the codes of the first need.
    MixGaussDiagMap8Linear coded(*build::makeModels(mixtures, false), 0.0005f, 0.001f);
    const training::ValueRange range = rangeOf(&coded);
    for (build::GaussMixture& mixture : mixtures) {
        for (float& mean : mixture.gauss[0].mean) {
            mean = std::clamp(mean, range.lowest, range.highest);
        }
        for (float& precision : mixture.gauss[0].precision) {
            precision = std::min(precision, range.greatestPrecision);
        }
    }
    const std::vector<build::Gauss> further =
        training::fitPhonesAhead(trainer.recordings, lexicon, range, seed);
    for (std::size_t p = 0; p < further.size(); ++p) {
        mixtures.push_back({FastMatch::kFurther + lexicon.phones[p], {further[p]}});
    }
    return mixtures;
}

/// The people of a folder, without sentences with words that the recognizer lacks.
std::vector<training::Voice> listPeople(const std::string& directory,
                                        const training::Lexicon& lexicon) {
    std::vector<training::Voice> people = training::listVoices(directory + "/list.txt", directory);
    const auto isUnknown = [&](const std::string& word) { return !lexicon.words.contains(word); };
    for (training::Voice& person : people) {
        std::erase_if(person.utterances, [&](const training::Utterance& u) {
            return std::any_of(u.words.begin(), u.words.end(), isUnknown);
        });
    }
    return people;
}

/// What the recognizer of a folder makes of the known speaker, of other voices and of sounds.
std::vector<training::Hearing> hearAll(const std::string& recognizers,
                                       const training::Lexicon& lexicon, const std::string& data,
                                       const std::string& lists, int tenth) {
    constexpr int kMadeUpN = 1500;
    std::vector<training::Voice> voices;
    const std::vector<std::string> names{lists + "/numbers.txt", lists + "/commands.txt",
                                         lists + "/words.txt"};
    const std::set<std::string> omitted = training::tenthOf(names, tenth);
    for (const char* version : {"/wav", "/wav/noisy"}) {
        training::Voice& voice = voices.emplace_back(data + version);
        voice.utterances = training::listUtterances(names, voice.wavs);
        std::erase_if(voice.utterances, [&](const auto& u) { return omitted.contains(u.id); });
    }
    const std::string others = data + "/others";
    for (training::Voice& voice : training::listVoices(others + "/voices.txt", others)) {
        voices.push_back(std::move(voice));
    }
    std::vector<std::vector<short>> sounds;
    for (const training::Utterance& u :
         training::listUtterances({others + "/sounds.txt"}, others)) {
        sounds.push_back(training::readWav(others + "/" + u.id + ".wav"));
    }
    for (int seed = 0; seed < kMadeUpN; ++seed) sounds.push_back(training::drawSound(seed));
    return training::hear(recognizers, lexicon, lists + "/../numbers.jsgf", voices, sounds);
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 4) {
        std::fprintf(stderr, "usage: %s DATA LISTS OUT [TENTH [SEED [NETWORKS [GAUSSIANS]]]]\n",
                     argv[0]);
        return 2;
    }
    const std::string data = argv[1];
    const std::string lists = argv[2];
    const int tenth = argc > 4 ? std::atoi(argv[4]) : -1;
    const unsigned seed = argc > 5 ? static_cast<unsigned>(std::atoi(argv[5])) : 0;
    const std::string networks = argc > 6 ? argv[6] : "";
    const int gaussN = argc > 7 ? std::clamp(std::atoi(argv[7]), 1, 32) : 8;
    TessaronInit();
    const training::Lexicon lexicon(data + "/lexicon");
    const training::Lexicon moreWords(data + "/more-words");
    const std::vector<training::Voice> people = listPeople(data + "/people", lexicon);
    const training::PublicModel source(data + "/public-model", lexicon.phones);
    const ContextTrees trees(source, lexicon, kModelN);
    std::printf("%zu models\n", trees.models.size());
    training::Trainer trainer(source, trees, lexicon, seed);
    // Good enough to find the phones in recordings.
    trainer.fit(600, 4);

    std::vector<std::string> names;
    for (const char* name : {"numbers", "commands", "sentences", "words"}) {
        names.push_back(lists + "/" + name + ".txt");
    }
    std::vector<training::Utterance> clean = training::readUtterances(names, data + "/wav");
    std::vector<training::Utterance> noisy = training::readUtterances(names, data + "/wav/noisy");
    const std::set<std::string> omitted = training::tenthOf(names, tenth);
    for (auto* utterances : {&clean, &noisy}) {
        std::erase_if(*utterances, [&](const auto& u) { return omitted.contains(u.id); });
    }
    std::printf("%zu recordings of the known speaker\n", clean.size());
    trainer.learnSpeaker(std::move(clean), std::move(noisy));
    trainer.fit(12000, gaussN);
    trainer.learnPeople(people);
    const std::vector<build::GaussMixture> phones = makePhones(trees, lexicon, trainer, seed);
    constexpr Tolerance kTolerance{4.5f, 6};
    const auto installWith = [&](const build::GaussMixture& noise, const std::string& directory) {
        const Ref<ModelerFeature> models = makeModels(trees, trainer, noise);
        install(lexicon, moreWords, source, trees, models,
                makeFastMatch(trees, phones, models.get()), kTolerance, directory);
        return models;
    };
    // A first recognizer shows what is taken for words.
    const std::string first = std::string(argv[3]) + "/first";
    const training::ValueRange range = rangeOf(installWith(makeNobody(), first).get());
    installWith(training::fitNoiseModel(kNoise, hearAll(first, lexicon, data, lists, tenth), range),
                argv[3]);
    std::filesystem::remove_all(first);
    if (!networks.empty()) {
        install(lexicon, moreWords, source, trees,
                training::makeNetTree(trees, trainer.models, seed), nullptr, {3, 4.5f}, networks);
    }
    return 0;
} catch (const Exception& e) {
    std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    return 1;
} catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
}
