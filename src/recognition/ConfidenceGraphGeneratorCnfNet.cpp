/*
 * Turns the lattice of a recognition result into a confusion network and hands it out as an
 * iterator. `createGraph` runs the whole chain: lattice, weighted graph, posteriors, pruning,
 * network. It needs the configuration to be set first, while the dictionary extension and the
 * mappers may be missing. Translated mappers are kept from one call to the next. Storing covers
 * only the constructor's arguments, so the configuration and the dictionary extension have to be
 * set again after reading.
 */
#include "recognition/ConfidenceGraphGeneratorCnfNet.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "base/StringBuffer.h"
#include "base/os/linux/Timer.h"
#include "lattice/CnfNet.h"
#include "recognition/ConfidenceGraphIterator.h"
#include "recognition/EngineResultContainer.h"

namespace QEL {

namespace {

/// How many states of the grammar are followed for each node of a lattice.
constexpr int kStateLimit = 30;
/// The mode of lattices that will be scored anew. Their nodes don't differ by the grammar's state,
/// since several states are followed for each node then.
constexpr int kRescoringMode = 2;

// Stops at the second node, so a long lattice isn't walked to its end. Nodes in frames 0 and 5 end
// the search in frame 5.
bool hasTwoNodes(const Lattice& lattice) {
    int n = 0;
    for (int frame = 0; frame < lattice.getFrameN() && n < 2; ++frame) {
        for (int i = lattice.getFirstNode(frame); i != LatticeIndexNULL && n < 2;
             i = lattice.nodeAt(i).next) {
            ++n;
        }
    }
    return n == 2;
}

// `fsm` is dereferenced only for rescoring, so it must not be null when `rescoreLattice` is set.
Ref<XLattice> makeGraph(Lattice* lattice, Fsm* fsm, const RecognizerContextConfig& config) {
    if (config.rescoreLattice) {
        const Ref<XLattice> graph(new XLattice(
            lattice, fsm, config.dictWeight, config.lmWeight, config.lmPenalty, config.fillerCost,
            config.autoPunctPenalty, config.latticeBeamWidth, kStateLimit, true, fsm->initial()));
        // There are no arcs when no sentence was complete. Then the lattice is used without the
        // grammar.
        if (graph->getArcN() > 0) return graph;
    }
    return new XLattice(lattice, config.dictWeight, config.lmWeight, config.lmPenalty,
                        config.fillerCost, config.autoPunctPenalty, true);
}

}  // namespace

ConfidenceGraphGeneratorCnfNet::ConfidenceGraphGeneratorCnfNet()
    : confidenceMap(new InterpolatedArray({0.0f, 1.0f}, {0.0f, 1.0f})) {}

ConfidenceGraphGeneratorCnfNet::ConfidenceGraphGeneratorCnfNet(
    const InterpolatedArray* confidenceMap, TokenMapper* latticeMapper, TokenMapper* synonymMapper,
    const Array<String>& keepFillers, bool skipInterWordClustering, bool secondFlag)
    : confidenceMap(confidenceMap),
      latticeMapper(latticeMapper),
      synonymMapper(synonymMapper),
      keepFillers(keepFillers),
      skipInterWordClustering(skipInterWordClustering),
      secondFlag(secondFlag) {}

// The copy shares the table, the mappers, the configuration and the dictionary extension with this
// object. Its cached translations start empty and are made at first use.
Ref<IConfidenceGraphGenerator> ConfidenceGraphGeneratorCnfNet::copy() const {
    const Ref<ConfidenceGraphGeneratorCnfNet> other(new ConfidenceGraphGeneratorCnfNet(
        confidenceMap.get(), latticeMapper.get(), synonymMapper.get(), keepFillers,
        skipInterWordClustering, secondFlag));
    other->config_ = config_;
    other->dictExt = dictExt;
    return other;
}

// Returns a borrowed pointer: the object is owned either by `mapper` or by `result`, and a later
// call may replace the latter. A null mapper gives null, and one that already has this vocabulary
// is returned as it is.
TokenMapper* ConfidenceGraphGeneratorCnfNet::Translation::of(const Ref<TokenMapper>& mapper,
                                                             const Ref<Vocab>& vocab) {
    if (!mapper || mapper->getVocab() == vocab) return mapper.get();
    // `source` is tested first because `result` is still null before the first translation; a null
    // `source` differs from `mapper`, so `result` isn't touched. The size is compared because the
    // same vocabulary object can gain words: a translation made at 1000 words is replaced at 1001.
    if (source != mapper || result->getVocab() != vocab || wordN != vocab->getSize()) {
        result = mapper->translatedTo(vocab.get());
        source = mapper;
        wordN = vocab->getSize();
    }
    return result.get();
}

Ref<IConfidenceGraphIterator> ConfidenceGraphGeneratorCnfNet::createGraph(
    EngineResultContainer* result) {
    QEL_ASSERT_AS(config_ != nullptr, "config_!=0");
    const Timer timer(true);
    const Ref<Lattice> lattice =
        result->getLattice(ModelScore(1), ModelScore(config_->latticeBeamWidth),
                           config_->rescoreLattice ? kRescoringMode : 0);
    if (!lattice || !hasTwoNodes(*lattice)) return nullptr;
    const Ref<XLattice> graph = makeGraph(lattice.get(), result->getFsm().get(), *config_);
    // The order matters: pruning goes by the posteriors, and the network is built from the arcs
    // that are left.
    graph->computePosteriors(config_->posteriorScale);
    graph->prune(kMinPosterior);
    const Ref<CnfNet> net(new CnfNet(graph.get(), keepFillers, skipInterWordClustering, false));
    *Log::getInfo() << "Confusion net generation " << static_cast<int>(timer.getMilliSecs())
                    << "\n";
    const Ref<Vocab>& vocab = net->dict->getVocab();
    // The iterator holds its own references to the mappers, so it stays usable when a later call
    // replaces the cached translations.
    return new ConfidenceGraphIterator(
        net.get(), dictExt.get(), result->framesPerSecond, confidenceMap.get(),
        latticeTranslation_.of(latticeMapper, vocab), synonymTranslation_.of(synonymMapper, vocab),
        static_cast<unsigned int>(result->startTime));
}

// version, table, mappers, noises that take part, two flags
void ConfidenceGraphGeneratorCnfNet::write(ObjectOutputStream* out) const {
    // The order of these fields must match `readAndConstruct`. A new field needs a higher
    // `kVersion` and a version test there.
    out->write(kVersion);
    out->writeReference(confidenceMap);
    out->writeReference(latticeMapper);
    out->writeReference(synonymMapper);
    QEL::write(out, keepFillers);
    out->write(skipInterWordClustering);
    out->write(secondFlag);
}

Ref<ConfidenceGraphGeneratorCnfNet> ConfidenceGraphGeneratorCnfNet::readAndConstruct(
    ObjectInputStream* in, AbstractInstMap*) {
    const int version = in->readInt();
    if (version < 2 || version > kVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    Ref<InterpolatedArray> confidenceMap;
    Ref<TokenMapper> latticeMapper;
    Ref<TokenMapper> synonymMapper;
    Array<String> keepFillers;
    // The table is required because the iterator applies it without a null test; the mappers may
    // be null.
    readNonNull(in, confidenceMap);
    read(in, latticeMapper);
    read(in, synonymMapper);
    if (version >= 3) read(in, keepFillers);
    // The version is tested before the read, so nothing is taken from an older stream that lacks
    // the flag; otherwise the data after it would be read wrongly. Version 2 gives no fillers and
    // two false flags, version 3 lacks only `secondFlag`.
    const bool skipInterWordClustering = version >= 3 && in->readBoolean();
    const bool secondFlag = version >= 4 && in->readBoolean();
    return new ConfidenceGraphGeneratorCnfNet(confidenceMap.get(), latticeMapper.get(),
                                              synonymMapper.get(), keepFillers,
                                              skipInterWordClustering, secondFlag);
}

}  // namespace QEL
