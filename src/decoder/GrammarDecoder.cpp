#include "decoder/GrammarDecoder.h"

#include <algorithm>

#include "base/Log.h"

namespace QEL {

namespace {

constexpr short kVersion = 2;
constexpr ModelScore kBeamStep(10);
constexpr unsigned long long kLookAheadStateN = 400;
/// Collections after which a tree goes that nobody entered.
constexpr int kMaxIdleFrames = 5;
/// An utterance with fewer word ends keeps them all, unless its heap is full.
constexpr int kFirstCleanUpLinkN = 1 << 16;

}  // namespace

GrammarDecoder::GrammarDecoder(Dict* dict, HmmSet* hmmSet, ModelScore fsmWeight,
                               ModelScore wordPenalty, ModelScore fillerPenalty)
    : hmmSet(hmmSet),
      dict_(dict),
      fsmWeight(fsmWeight),
      wordPenalty(wordPenalty),
      fillerPenalty(fillerPenalty),
      size1Mpx({}, HmmMultiplexerItem::KIND_LAST) {
    *Log::getInfo() << "GrammarDecoder using " << int{sizeof(TrellisToken)}
                    << "byte TrellisToken\n";
    if (fsmWeight <= ModelScore(0)) {
        QEL_THROW(IllegalArgumentException, "GrammarDecoder:: Fsm weight must be positive.");
    }
}

GrammarDecoder::~GrammarDecoder() {
    dropTrees();
    dropLinks();
}

void* GrammarDecoder::SearchHeap::malloc(std::size_t size) {
    void* block = base().malloc(size);
    for (Alternatives alternatives : {Alternatives::Keep, Alternatives::Free}) {
        if (!block && decoder.freeUnusedLinks(alternatives)) block = base().malloc(size);
    }
    if (!block) decoder.heapOverflow = true;
    return block;
}

// --- Settings

void GrammarDecoder::buildHmmDict(HmmMap* hmmMap) {
    if (hmmMap != hmmSet.get()) {
        if (hmmMap->getSize() > 0 || hmmSet->getSize() > 0) {
            QEL_THROW(Exception, "GrammarDecoder::buildHmmDict expected empty hmmMap & hmmSet");
        }
        if (hmmMap->getModeler() != hmmSet->getModeler() ||
            hmmMap->getTopoMap() != hmmSet->getTopoMap()) {
            QEL_THROW(Exception,
                      "GrammarDecoder::buildHmmDict expected compatible hmmMap & hmmSet");
        }
    }
    const Ref<HmmDict> hmmDict(new HmmDict(hmmMap, dict_.get(), 2500));
    const Ref<IWriter> log = Log::getInfo();
    *log << "hmmDict->putAll()..";
    log->flush();
    hmmDict->putAll();
    *log << "done\n";
    log->flush();
    if (hmmMap != hmmSet.get()) {
        for (int h = 0; h < hmmMap->getSize(); ++h) hmmSet->put((*hmmMap)[h]);
    }
    const Ref<HmmMultiplexerCopy> copy(
        new HmmMultiplexerCopy(hmmDict->multiplexer.get(), hmmSet.get()));
    const Ref<InactiveTrellisTree> tree(
        new InactiveTrellisTree(copy.get(), dict_->getInstMap().get()));
    tree->constructFromHmmDict(hmmDict.get());
    // Both point into the old items.
    dropTrees();
    dropLinks();
    inactiveTree = tree;
    buildSize1Mpx();
}

void GrammarDecoder::buildSize1Mpx() {
    const int classN = getCopy().rightProjector->getClassN();
    size1Mpx = HmmMultiplexerItem(Array<int>(static_cast<unsigned>(classN + 1), 0),
                                  HmmMultiplexerItem::KIND_LAST);
}

void GrammarDecoder::setDict(Dict* dict) {
    const Dict* const dict_ = this->dict_.get();
    QEL_ASSERT(Dict::hasSameVocabIndexMapping(dict, dict_));
    this->dict_ = dict;
}

void GrammarDecoder::putFillerVocabX(unsigned int word) {
    if (find(fillerVocabXs, word) >= 0) return;
    int d = dict_->getDictIndex(word);
    if (d == INDEXNULL) QEL_THROW(NoSuchElementException, dict_->getVocab()->getWord(word));
    fillerVocabXs.pushBack(word);
    for (; d != INDEXNULL; d = dict_->getVariant(d)) putFillerDictX(d);
}

void GrammarDecoder::setPrivateHeapSize(int bytes) {
    if (privateHeap || !links.empty() || !activeTrees.empty() || trees.getHighWater() > 0) {
        QEL_THROW(Exception,
                  "GrammarDecoder::setPrivateHeapSize may be called once, directly after object "
                  "construction only");
    }
    privateHeap.reset(new HeapManagerFixedArray(bytes));
}

int GrammarDecoder::getWildcardDictIndex() const {
    const int d = dict_->findEntry("%wildcard");
    return inactiveTree && inactiveTree->hasWord(d) ? d : INDEXNULL;
}

// --- Costs

ModelScore GrammarDecoder::weighted(ModelScore cost, ModelScore penalty) const {
    const ModelScore weighted = weigh(fsmWeight, cost);
    return weighted >= WORSTSCORE ? WORSTSCORE : sumOf(weighted, penalty);
}

const Array<WordArc>& GrammarDecoder::copyArcs(unsigned long long state, int dictX,
                                               Array<WordArc>& arcs) const {
    copyWordArcs(*searchedFsm, state, dict_->getVocabIndex(dictX), arcs);
    for (WordArc& arc : arcs) arc.cost = costOnArc(dictX, arc.cost);
    if (isFillerDictX(dictX)) arcs.pushBack({costAsFiller(dictX), state});
    // A weight may have made an arc too expensive.
    const auto isForbidden = [](const WordArc& arc) { return arc.cost >= WORSTSCORE; };
    arcs.removeElements(std::remove_if(arcs.begin(), arcs.end(), isForbidden), arcs.end());
    return arcs;
}

// --- Beginning and end

void GrammarDecoder::initiate(int frame) {
    Array<unsigned long long> states;
    if (fsm) states.pushBack(fsm->initial());
    initiate(frame, states);
}

/// The words that could be recognised if they were in the tree.
int GrammarDecoder::countMissingWords() const {
    int n = 0;
    for (int d = 0; d < dict_->getSize(); ++d) {
        n += !inactiveTree->hasWord(d) && dict_->getCost(d) < WORSTSCORE;
    }
    return n;
}

/// Words that were added or allowed since the tree was built need HMMs.
void GrammarDecoder::followDict() {
    if (countMissingWords() == missingWordN) return;
    auto* map = dynamicCast<HmmMap>(hmmSet);
    if (map && map->getModelInducer() && map->getTopoInducer()) buildHmmDict(map);
    // There may be some without HMMs. They are not tried again.
    missingWordN = countMissingWords();
}

void GrammarDecoder::initiate(int frame, const Array<unsigned long long>& states) {
    reset();
    if (!fsm || !inactiveTree) QEL_THROW(IllegalStateException, "GrammarDecoder: not configured");
    // They know another machine, or this one before it was changed.
    dropTrees();
    followDict();
    searchedFsm = fsm;
    fsmTrellis = new FsmTrellis(fsm.get(), getCopy().rightProjector.get(), dict_.get(),
                                fillerVocabXs, kLookAheadStateN);
    startFrame = frame;
    frameIndex = frame;
    preparedFrame = INDEXNULL;
    cleanUpFrames[0] = cleanUpFrames[1] = INDEXNULL;
    bestScore = ModelScore(0);
    beamOffset = ModelScore(0);
    heapOverflow = false;
    scoreBase.clear();
    const int unknown = getCopy().leftProjector->getClassN();
    for (unsigned long long state : states) {
        if (state == FSMSTATENULL) continue;
        GramDecBacktraceLink* start = putLink(INDEXNULL, frame - 1, &size1Mpx, state);
        if (start) start->tokens()[0].score = ModelScore(0);
        if (!start || !enterState(*start, unknown, beamWidth)) {
            QEL_THROW(Exception, "GrammarDecoder configured with insufficient privateHeapSize");
        }
    }
}

void GrammarDecoder::endOfUtterance() {
    for (const Ref<GramDecTrellisTree>& tree : activeTrees) tree->deactivate();
    activeTrees.resize(0);
}

void GrammarDecoder::reset() {
    if (topN <= 0) QEL_THROW(Exception, "cannot handle topN=0");
    endOfUtterance();
    dropLinks();
}

void GrammarDecoder::dropTrees() {
    endOfUtterance();
    bestTree = nullptr;
    trees.removeAllElements();
    fsmTrellis = nullptr;
}

void GrammarDecoder::dropLinks() {
    bestFillerLink = nullptr;
    for (CustomAllocPtr<GramDecBacktraceLink>& link : links) {
        detail::freeElement(link.release(), heap);
    }
    links.removeAllElements();
    linkFrames.removeAllElements();
    linkN = 0;
    cleanUpLinkN = kFirstCleanUpLinkN;
}

// --- The frame

ModelScore GrammarDecoder::threshold() const {
    return min(sumOf(bestScore, beamWidth, -beamOffset), WORSTSCORE);
}

/// Prunes. Without a cache no models are registered.
void GrammarDecoder::prepareFrame(ScoreCache* cache) const {
    bestFillerLink = nullptr;
    if (preparedFrame != frameIndex) {
        preparedFrame = frameIndex;
        if (heapOverflow && beamOffset.raw() < beamWidth.raw() / 2) {
            beamOffset += kBeamStep;
        } else if (!heapOverflow && beamOffset >= kBeamStep) {
            beamOffset -= kBeamStep;
        }
        heapOverflow = false;
    }
    const ModelScore t = threshold();
    detail::keepIf(activeTrees, [&](const Ref<GramDecTrellisTree>& tree) {
        tree->pruneAndRegisterModels(cache, t);
        return tree->isActive();
    });
}

void GrammarDecoder::registerModels(ScoreCache* cache) const { prepareFrame(cache); }

void GrammarDecoder::processRegisteredModels(ScoreCache* cache) {
    // Caches that score all models ahead ask nobody which ones are needed.
    if (preparedFrame != frameIndex) prepareFrame(nullptr);
    evaluate(*cache);
    propagate();
    expand();
    nextFrame();
    garbageCollectUnusedTrees();
}

void GrammarDecoder::evaluate(const ScoreCache& cache) {
    candidates.clear();
    candidates.topN = topN;
    candidates.wordBeamWidth = wordBeamWidth;
    bestScore = WORSTSCORE;
    bestTree = nullptr;
    for (const Ref<GramDecTrellisTree>& tree : activeTrees) {
        const ModelScore score = tree->normalizeAndEvaluate(cache, candidates);
        if (score >= bestScore) continue;
        bestScore = score;
        bestTree = tree;
    }
}

void GrammarDecoder::propagate() {
    const ModelScore t = threshold();
    for (const Ref<GramDecTrellisTree>& tree : activeTrees) tree->propagate(*this, t);
}

void GrammarDecoder::expand() {
    if (candidates.heap.empty()) return;
    const ModelScore t = threshold();
    const ModelScore limit = min(t, candidates.getExpandBeam());
    for (const GramDecExpandCandidate& candidate : candidates.heap.elements()) {
        if (candidate.score > limit) continue;
        const int dictX = candidate.leaf->dictX;
        const int leftClass = getCopy().leftProjector->entryOf(dict_->getLastInst(dictX));
        for (const WordArc& arc : copyArcs(candidate.tree->state, dictX, expandArcs)) {
            expandLeafForState(*candidate.leaf, arc, leftClass, t);
        }
    }
}

void GrammarDecoder::expandLeafForState(const GramDecLeaf& leaf, const WordArc& arc, int leftClass,
                                        ModelScore threshold) {
    GramDecBacktraceLink* link = putLink(leaf.dictX, frameIndex, leaf.item, arc.target);
    if (!link) return;
    leaf.extractOverflowTokens(link->tokens().data());
    // The leaf has charged what the word costs on its first arc.
    for (TrellisToken& token : link->tokens()) {
        if (token.isReachable()) token.score = sumOf(token.score, arc.cost, -leaf.cost);
    }
    enterState(*link, leftClass, threshold);
}

bool GrammarDecoder::enterState(const GramDecBacktraceLink& link, int leftClass,
                                ModelScore threshold) {
    const Ref<GramDecTrellisTree> tree = getTrellisTreeForState(link.state());
    if (!tree) return false;
    const bool wasActive = tree->isActive();
    tree->initiate(*this, *link.item, link.tokens().data(),
                   static_cast<std::uint32_t>(links.size() - 1), leftClass, threshold);
    if (!wasActive && tree->isActive()) activeTrees.pushBack(tree);
    return true;
}

void GrammarDecoder::nextFrame() {
    ++frameIndex;
    if (bestScore <= ScoreBase::kLimit || bestScore >= WORSTSCORE) return;
    for (const Ref<GramDecTrellisTree>& tree : activeTrees) {
        tree->forEachActive([&](GramDecLeafItem& item) {
            for (TrellisToken& token : item.tokens()) {
                if (token.isReachable()) token.score -= bestScore;
            }
        });
    }
    scoreBase.lower(frameIndex, bestScore);
    bestScore = ModelScore(0);
}

Ref<GramDecTrellisTree> GrammarDecoder::getTrellisTreeForState(unsigned long long state) {
    const int known = trees.getIndex(state);
    if (known != trees.none) return trees.valueAt(known);
    const Ref<GramDecTrellisTree> tree(new GramDecTrellisTree(state, heap));
    if (!tree->buildNodes(*this)) return nullptr;
    trees.put(state, tree);
    return tree;
}

void GrammarDecoder::garbageCollectUnusedTrees() {
    for (int i = 0; i < trees.getHighWater(); ++i) {
        if (!trees.isLive(i) || trees.valueAt(i)->isActive()) continue;
        if (trees.valueAt(i)->idleFrames++ <= kMaxIdleFrames) continue;
        const unsigned long long state = trees.keyAt(i);
        trees.valueAt(i) = nullptr;
        trees.remove(state);
    }
}

// --- Word ends

GramDecBacktraceLink* GrammarDecoder::putLink(int dictX, int frame, const HmmMultiplexerItem* item,
                                              unsigned long long state) {
    if (links.size() >= static_cast<int>(TrellisToken::kNoIndex)) {
        heapOverflow = true;
        return nullptr;
    }
    if (!privateHeap && linkN >= cleanUpLinkN) {
        freeUnusedLinks(Alternatives::Keep);
        cleanUpLinkN = std::max(kFirstCleanUpLinkN, 2 * linkN);
    }
    auto* link = detail::makeWithTail<GramDecBacktraceLink, TrellisToken>(
        heap, item->getValues().size(), dictX, frame, item, state);
    if (!link) return nullptr;
    if (linkFrames.empty() || linkFrames.back().frame != frame) {
        linkFrames.pushBack({frame, links.size(), links.size()});
    }
    links.pushBack(CustomAllocPtr<GramDecBacktraceLink>(link));
    linkFrames.back().end = links.size();
    ++linkN;
    return link;
}

const GrammarDecoder::LinkFrame* GrammarDecoder::findLinkFrame(int frame) const {
    const LinkFrame* at = std::ranges::lower_bound(linkFrames, frame, {}, &LinkFrame::frame);
    return at != linkFrames.end() && at->frame == frame ? at : nullptr;
}

/// Those in which words ended that paths have come through, or that a result may end with.
Array<bool> GrammarDecoder::findUsedFrames() {
    ++collection;
    Array<bool> used(static_cast<unsigned>(linkFrames.size()), false);
    Array<const GramDecBacktraceLink*> open;
    const auto visit = [&](int i) {
        GramDecBacktraceLink* link = links[i].get();
        if (!link || link->collection == collection) return;
        link->collection = collection;
        used[findLinkFrame(link->frame) - linkFrames.begin()] = true;
        open.pushBack(link);
    };
    const auto visitTokens = [&](std::span<const TrellisToken> tokens) {
        for (const TrellisToken& token : tokens) {
            if (token.isReachable() && token.index() != TrellisToken::kNoIndex) {
                visit(static_cast<int>(token.index()));
            }
        }
    };
    const auto visitFrame = [&](const LinkFrame& frame) {
        for (int i = frame.first; i < frame.end; ++i) visit(i);
    };
    for (const Ref<GramDecTrellisTree>& tree : activeTrees) {
        tree->forEachActive([&](const GramDecLeafItem& item) { visitTokens(item.tokens()); });
    }
    // The links that are just being followed.
    if (!linkFrames.empty()) visitFrame(linkFrames.back());
    for (ModelScore weight : {ModelScore(0), ModelScore(1)}) {
        const GramDecBacktraceLink* final = getBestFinalLink(weight);
        if (final) visitFrame(*findLinkFrame(final->frame));
    }
    while (!open.empty()) {
        const GramDecBacktraceLink* link = open.takeBack();
        visitTokens(link->tokens());
    }
    return used;
}

/// Frees the word ends of all other frames, and those in the used ones that no path has come
/// through unless they are kept as alternatives. Whether there were any.
bool GrammarDecoder::freeUnusedLinks(Alternatives alternatives) {
    int& lastFrame = cleanUpFrames[static_cast<int>(alternatives)];
    if (lastFrame == frameIndex) return false;
    lastFrame = frameIndex;
    const Array<bool> used = findUsedFrames();
    const int oldLinkN = linkN;
    int usedN = 0;
    for (int f = 0; f < used.size(); ++f) {
        const LinkFrame frame = linkFrames[f];
        if (used[f]) linkFrames[usedN++] = frame;
        if (used[f] && alternatives == Alternatives::Keep) continue;
        for (int i = frame.first; i < frame.end; ++i) {
            if (!links[i] || links[i]->collection == collection) continue;
            detail::freeElement(links[i].release(), heap);
            --linkN;
        }
    }
    linkFrames.resize(usedN);
    return linkN < oldLinkN;
}

// --- Stored form

// version, dictionary, HMMs, weight, penalties, beams, machine, tree, fillers, heap
void GrammarDecoder::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(dict_);
    out->writeReference(hmmSet);
    out->write(fsmWeight);
    out->write(wordPenalty);
    out->write(fillerPenalty);
    out->write(beamWidth);
    out->write(topN);
    out->write(wordBeamWidth);
    out->writeReference(fsm);
    out->writeReference(inactiveTree);
    QEL::write(out, fillerVocabXs);
    out->write(privateHeap ? privateHeap->getSize() : 0);
}

GrammarDecoder::GrammarDecoder(ObjectInputStream* in)
    : size1Mpx({}, HmmMultiplexerItem::KIND_LAST) {
    const int version = in->readShort();
    if (version != 1 && version != kVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    readNonNull(in, dict_);
    readNonNull(in, hmmSet);
    readItem(in, fsmWeight);
    readItem(in, wordPenalty);
    readItem(in, fillerPenalty);
    readItem(in, beamWidth);
    topN = in->readInt();
    readItem(in, wordBeamWidth);
    Vocab* vocab = dict_->getVocab().get();
    readNonNull<Fsm, Vocab*, Vocab*>(in, fsm, vocab, vocab);
    readNonNull(in, inactiveTree);
    // Its models are looked up among the scores of this set.
    if (getCopy().hmmSet != hmmSet) QEL_THROW(IOException, "GrammarDecoder: tree of other HMMs");
    Array<unsigned int> fillers;
    read(in, fillers);
    for (unsigned int word : fillers) putFillerVocabX(word);
    buildSize1Mpx();
    const int heapSize = version >= 2 ? in->readInt() : 0;
    if (heapSize < 0) QEL_THROW(IOException, "GrammarDecoder: negative heap size");
    if (heapSize > 0) setPrivateHeapSize(heapSize);
}

}  // namespace QEL
