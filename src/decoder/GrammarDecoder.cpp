/*
 * Searches frame by frame for the word sequences that score best among those a finite state
 * machine allows; lower scores are better. `initiate` begins an utterance with one link per start
 * state. In each frame, paths are pruned and their models registered, then scored and moved on,
 * and good word ends become links, which enter the tree of the arc's target state. Tokens name the
 * link of the word before by its index in `links_`, so the words can be followed back. Trees and
 * links share one heap; when it is full, unused links are freed, and if that isn't enough, the
 * beam is narrowed.
 */
#include "decoder/GrammarDecoder.h"

#include <algorithm>

#include "base/Log.h"

namespace QEL {

namespace {

constexpr ModelScore kBeamStep(10);
constexpr unsigned long long kLookAheadStateN = 400;
/// A tree that no path has entered for this many frames is removed.
constexpr int kMaxIdleFrames = 5;
/// Clean-ups begin when an utterance has this many word ends, or when its heap is full.
constexpr int kFirstCleanUpLinkN = 1 << 16;

}  // namespace

GrammarDecoder::GrammarDecoder(Dict* dict, HmmSet* hmmSet, ModelScore fsmWeight,
                               ModelScore wordPenalty, ModelScore fillerPenalty)
    : hmmSet_(hmmSet),
      dict_(dict),
      fsmWeight_(fsmWeight),
      wordPenalty_(wordPenalty),
      fillerPenalty_(fillerPenalty),
      size1Mpx_({}, HmmMultiplexerItem::KIND_LAST) {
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
    // Tries twice more after a failure: first without the links of unused frames, then without the
    // alternatives too. If neither helps, the caller gets null, and `prepareFrame` narrows the
    // beam.
    for (Alternatives alternatives : {Alternatives::Keep, Alternatives::Free}) {
        if (!block && decoder_.freeUnusedLinks(alternatives)) block = base().malloc(size);
    }
    if (!block) decoder_.heapOverflow_ = true;
    return block;
}

// --- Settings

void GrammarDecoder::buildHmmDict(HmmMap* hmmMap) {
    if (hmmMap != hmmSet_.get()) {
        // The HMMs of a separate map are copied below in their order. Both sets have to be empty
        // at first, so that an HMM gets the same number in both.
        if (hmmMap->getSize() > 0 || hmmSet_->getSize() > 0) {
            QEL_THROW(Exception, "GrammarDecoder::buildHmmDict expected empty hmmMap & hmmSet");
        }
        if (hmmMap->getModeler() != hmmSet_->getModeler() ||
            hmmMap->getTopoMap() != hmmSet_->getTopoMap()) {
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
    if (hmmMap != hmmSet_.get()) {
        for (int h = 0; h < hmmMap->getSize(); ++h) hmmSet_->put((*hmmMap)[h]);
    }
    const Ref<HmmMultiplexerCopy> copy(
        new HmmMultiplexerCopy(hmmDict->multiplexer.get(), hmmSet_.get()));
    const Ref<InactiveTrellisTree> tree(
        new InactiveTrellisTree(copy.get(), dict_->getInstMap().get()));
    tree->constructFromHmmDict(hmmDict.get());
    // The trees and links point into the old items.
    dropTrees();
    dropLinks();
    inactiveTree_ = tree;
    buildSize1Mpx();
}

void GrammarDecoder::buildSize1Mpx() {
    const int classN = getCopy().rightProjector->getClassN();
    // Gives each class the same value, so that one token serves whatever sound comes next;
    // `initiate` sets just token 0 of such a link. The extra entry makes the index `classN` valid
    // too.
    size1Mpx_ = HmmMultiplexerItem(Array<int>(static_cast<unsigned>(classN + 1), 0),
                                   HmmMultiplexerItem::KIND_LAST);
}

void GrammarDecoder::setDict(Dict* dict) {
    const Dict* const dict_ = this->dict_.get();
    // The tree, the links and the fillers hold numbers of dictionary entries, which have to mean
    // the same words in the new dictionary.
    QEL_ASSERT(Dict::hasSameVocabIndexMapping(dict, dict_));
    this->dict_ = dict;
}

void GrammarDecoder::putFillerVocabX(unsigned int word) {
    if (find(fillerVocabXs_, word) >= 0) return;
    int d = dict_->getDictIndex(word);
    if (d == INDEXNULL) QEL_THROW(NoSuchElementException, dict_->getVocab()->getWord(word));
    fillerVocabXs_.pushBack(word);
    for (; d != INDEXNULL; d = dict_->getVariant(d)) putFillerDictX(d);
}

void GrammarDecoder::setPrivateHeapSize(int bytes) {
    // A block has to go back to the heap it came from, so the heap can't be exchanged once trees
    // or links may exist.
    if (privateHeap_ || !links_.empty() || !activeTrees_.empty() || trees_.getHighWater() > 0) {
        QEL_THROW(Exception,
                  "GrammarDecoder::setPrivateHeapSize may be called once, directly after object "
                  "construction only");
    }
    privateHeap_.reset(new HeapManagerFixedArray(bytes));
}

int GrammarDecoder::getWildcardDictIndex() const {
    const int d = dict_->findEntry("%wildcard");
    return inactiveTree_ && inactiveTree_->hasWord(d) ? d : INDEXNULL;
}

// --- Costs

ModelScore GrammarDecoder::weighted(ModelScore cost, ModelScore penalty) const {
    const ModelScore weighted = weigh(fsmWeight_, cost);
    // Tested before the penalty is added: a negative penalty would otherwise bring a forbidden arc
    // below `WORSTSCORE`, and it would count as allowed.
    return weighted >= WORSTSCORE ? WORSTSCORE : sumOf(weighted, penalty);
}

const Array<WordArc>& GrammarDecoder::copyArcs(unsigned long long state, int dictX,
                                               Array<WordArc>& arcs) const {
    copyWordArcs(*searchedFsm_, state, dict_->getVocabIndex(dictX), arcs);
    for (WordArc& arc : arcs) arc.cost = costOnArc(dictX, arc.cost);
    // A filler leaves the machine in its state. Its arc is added before the removal below, so it
    // goes as well when it costs too much.
    if (isFillerDictX(dictX)) arcs.pushBack({costAsFiller(dictX), state});
    // Removes arcs that are forbidden, perhaps only because a weight has made them too expensive.
    const auto isForbidden = [](const WordArc& arc) { return arc.cost >= WORSTSCORE; };
    arcs.removeElements(std::remove_if(arcs.begin(), arcs.end(), isForbidden), arcs.end());
    return arcs;
}

// --- Beginning and end

void GrammarDecoder::initiate(int frame) {
    Array<unsigned long long> states;
    if (fsm_) states.pushBack(fsm_->initial());
    initiate(frame, states);
}

/// Counts the words that the dictionary allows but the tree lacks.
int GrammarDecoder::countMissingWords() const {
    int n = 0;
    for (int d = 0; d < dict_->getSize(); ++d) {
        n += !inactiveTree_->hasWord(d) && dict_->getCost(d) < WORSTSCORE;
    }
    return n;
}

/// Takes over words that were added to the dictionary or allowed since the tree was built.
void GrammarDecoder::followDict() {
    if (countMissingWords() == missingWordN_) return;
    // New HMMs can be made only if the set is a map that has inducers for models and topologies.
    // The decoder's own set is passed, so it needn't be empty.
    auto* map = dynamicCast<HmmMap>(hmmSet_);
    if (map && map->getModelInducer() && map->getTopoInducer()) buildHmmDict(map);
    // Some words may still have no HMMs. They are counted, so that they aren't tried again.
    missingWordN_ = countMissingWords();
}

void GrammarDecoder::initiate(int frame, const Array<unsigned long long>& states) {
    reset();
    if (!fsm_ || !inactiveTree_) QEL_THROW(IllegalStateException, "GrammarDecoder: not configured");
    // The trees were built for another machine, or for this one before it changed.
    dropTrees();
    // Comes before the `FsmTrellis` is made, since it may replace the tree and with it the
    // projector used there.
    followDict();
    // The search reads `searchedFsm_`, so another machine in `fsm_` has no effect before the next
    // `initiate`.
    searchedFsm_ = fsm_;
    fsmTrellis_ = new FsmTrellis(fsm_.get(), getCopy().rightProjector.get(), dict_.get(),
                                 fillerVocabXs_, kLookAheadStateN);
    startFrame_ = frame;
    frameIndex_ = frame;
    preparedFrame_ = INDEXNULL;
    cleanUpFrames_[0] = cleanUpFrames_[1] = INDEXNULL;
    bestScore_ = ModelScore(0);
    beamOffset_ = ModelScore(0);
    heapOverflow_ = false;
    scoreBase_.clear();
    const int unknown = getCopy().leftProjector->getClassN();
    for (unsigned long long state : states) {
        if (state == FSMSTATENULL) continue;
        // A start link counts as a word end in the frame before the first, with score 0. The best
        // score is 0 too, so `beamWidth_` is the threshold.
        GramDecBacktraceLink* start = putLink(INDEXNULL, frame - 1, &size1Mpx_, state);
        if (start) start->tokens()[0].score = ModelScore(0);
        if (!start || !enterState(*start, unknown, beamWidth_)) {
            QEL_THROW(Exception, "GrammarDecoder configured with insufficient privateHeapSize");
        }
    }
}

void GrammarDecoder::endOfUtterance() {
    // Takes away the paths but keeps trees and links, so the word ends can still be read.
    for (const Ref<GramDecTrellisTree>& tree : activeTrees_) tree->deactivate();
    activeTrees_.resize(0);
}

void GrammarDecoder::reset() {
    if (topN <= 0) QEL_THROW(Exception, "cannot handle topN=0");
    endOfUtterance();
    dropLinks();
}

void GrammarDecoder::dropTrees() {
    // Drops the references in `activeTrees_` first; a tree left there or in `bestTree_` would
    // outlive the map and keep its blocks.
    endOfUtterance();
    bestTree_ = nullptr;
    trees_.removeAllElements();
    fsmTrellis_ = nullptr;
}

void GrammarDecoder::dropLinks() {
    bestFillerLink_ = nullptr;
    trace_.words.resize(0);
    alignment_.clear();
    for (CustomAllocPtr<GramDecBacktraceLink>& link : links_) {
        detail::freeElement(link.release(), heap_);
    }
    links_.removeAllElements();
    linkFrames_.removeAllElements();
    linkN_ = 0;
    cleanUpLinkN_ = kFirstCleanUpLinkN;
}

// --- The frame

ModelScore GrammarDecoder::threshold() const {
    // With a best score of 100, a beam of 50 and an offset of 20, the threshold is 130. The cap
    // matters when no path is left and the best score is `WORSTSCORE`.
    return min(sumOf(bestScore_, beamWidth_, -beamOffset_), WORSTSCORE);
}

/// Removes bad paths and asks the cache, if there is one, for the models of the others.
void GrammarDecoder::prepareFrame(ScoreCache* cache) const {
    bestFillerLink_ = nullptr;
    // The offset changes once per frame, however often models are registered. After a full heap it
    // grows by a step until it reaches half the beam: with a beam of 100 it goes 10, 20 and so on
    // up to 50. After a frame without overflow it shrinks by a step.
    if (preparedFrame_ != frameIndex_) {
        preparedFrame_ = frameIndex_;
        if (heapOverflow_ && beamOffset_.raw() < beamWidth_.raw() / 2) {
            beamOffset_ += kBeamStep;
        } else if (!heapOverflow_ && beamOffset_ >= kBeamStep) {
            beamOffset_ -= kBeamStep;
        }
        heapOverflow_ = false;
    }
    const ModelScore t = threshold();
    detail::keepIf(activeTrees_, [&](const Ref<GramDecTrellisTree>& tree) {
        tree->pruneAndRegisterModels(cache, t);
        return tree->isActive();
    });
}

void GrammarDecoder::registerModels(ScoreCache* cache) const { prepareFrame(cache); }

void GrammarDecoder::processRegisteredModels(ScoreCache* cache) {
    // Where the cache scores all models ahead, `registerModels` isn't called, so the frame isn't
    // prepared yet.
    if (preparedFrame_ != frameIndex_) prepareFrame(nullptr);
    // The order matters. Word ends need the scores of this frame. `nextFrame` follows `expand`,
    // because new links carry the current frame number and the paths just begun have to be lowered
    // with the rest. Trees are removed last, when those entered in this frame are active.
    evaluate(*cache);
    propagate();
    expand();
    nextFrame();
    garbageCollectUnusedTrees();
}

void GrammarDecoder::evaluate(const ScoreCache& cache) {
    candidates_.clear();
    candidates_.topN = topN;
    candidates_.wordBeamWidth = wordBeamWidth;
    bestScore_ = WORSTSCORE;
    bestTree_ = nullptr;
    for (const Ref<GramDecTrellisTree>& tree : activeTrees_) {
        const ModelScore score = tree->normalizeAndEvaluate(cache, candidates_);
        if (score >= bestScore_) continue;
        bestScore_ = score;
        bestTree_ = tree;
    }
}

void GrammarDecoder::propagate() {
    const ModelScore t = threshold();
    for (const Ref<GramDecTrellisTree>& tree : activeTrees_) tree->propagate(*this, t);
}

void GrammarDecoder::expand() {
    // `getExpandBeam` reads the top of the heap, so there must be one.
    if (candidates_.heap.empty()) return;
    const ModelScore t = threshold();
    const ModelScore limit = min(t, candidates_.getExpandBeam());
    for (const GramDecExpandCandidate& candidate : candidates_.heap.elements()) {
        // A candidate may have been kept before a better one came. With a word beam of 30, 150 can
        // be in the heap when 100 is offered; the limit is then at most 130, and 150 is skipped.
        if (candidate.score > limit) continue;
        const int dictX = candidate.leaf->dictX;
        const int leftClass = getCopy().leftProjector->entryOf(dict_->getLastInst(dictX));
        for (const WordArc& arc : copyArcs(candidate.tree->state, dictX, expandArcs_)) {
            expandLeafForState(*candidate.leaf, arc, leftClass, t);
        }
    }
}

void GrammarDecoder::expandLeafForState(const GramDecLeaf& leaf, const WordArc& arc, int leftClass,
                                        ModelScore threshold) {
    GramDecBacktraceLink* link = putLink(leaf.dictX, frameIndex_, leaf.item, arc.target);
    if (!link) return;
    leaf.extractOverflowTokens(link->tokens().data());
    // The leaf has added the cost of the word's first arc. Replace it by that of this arc.
    for (TrellisToken& token : link->tokens()) {
        // With a leaf cost of 20 and an arc cost of 30, 120 becomes 130. Unreached tokens are left
        // alone, since a lower score could make them look reached.
        if (token.isReachable()) token.score = sumOf(token.score, arc.cost, -leaf.cost);
    }
    enterState(*link, leftClass, threshold);
}

bool GrammarDecoder::enterState(const GramDecBacktraceLink& link, int leftClass,
                                ModelScore threshold) {
    const Ref<GramDecTrellisTree> tree = getTrellisTreeForState(link.state());
    if (!tree) return false;
    const bool wasActive = tree->isActive();
    // Passes the index of the last link, so `link` has to be the newest one. Making nodes may
    // start a clean-up, but that spares the links of the newest frame and moves none, so link and
    // index stay valid.
    tree->initiate(*this, *link.item, link.tokens().data(),
                   static_cast<std::uint32_t>(links_.size() - 1), leftClass, threshold);
    if (!wasActive && tree->isActive()) activeTrees_.pushBack(tree);
    return true;
}

void GrammarDecoder::nextFrame() {
    ++frameIndex_;
    if (bestScore_ >= WORSTSCORE) return;
    // All paths are lowered by the same amount, so their order stays: with an excess of 900, 1000
    // and 1040 become 100 and 140. Tokens in links aren't changed; `scoreBase_` notes the amount
    // and the frame instead.
    const ModelScore excess = ScoreBase::excessOf(bestScore_);
    if (excess == ModelScore(0)) return;
    for (const Ref<GramDecTrellisTree>& tree : activeTrees_) {
        tree->forEachActive([&](GramDecLeafItem& item) {
            for (TrellisToken& token : item.tokens()) {
                if (token.isReachable()) token.score -= excess;
            }
        });
    }
    scoreBase_.lower(frameIndex_, excess);
    bestScore_ -= excess;
}

Ref<GramDecTrellisTree> GrammarDecoder::getTrellisTreeForState(unsigned long long state) {
    const int known = trees_.getIndex(state);
    if (known != trees_.none) return trees_.valueAt(known);
    const Ref<GramDecTrellisTree> tree(new GramDecTrellisTree(state, heap_));
    // A tree built only in part isn't put into the map. It goes with its last reference, and the
    // next request tries again.
    if (!tree->buildNodes(*this)) return nullptr;
    trees_.put(state, tree);
    return tree;
}

void GrammarDecoder::garbageCollectUnusedTrees() {
    for (int i = 0; i < trees_.getHighWater(); ++i) {
        if (!trees_.isLive(i) || trees_.valueAt(i)->isActive()) continue;
        // Counts frames in which the tree is inactive; `GramDecTrellisTree::initiate` sets the
        // count back to 0.
        if (trees_.valueAt(i)->idleFrames++ <= kMaxIdleFrames) continue;
        const unsigned long long state = trees_.keyAt(i);
        trees_.valueAt(i) = nullptr;
        trees_.remove(state);
    }
}

// --- Word ends

GramDecBacktraceLink* GrammarDecoder::putLink(int dictX, int frame, const HmmMultiplexerItem* item,
                                              unsigned long long state) {
    // An index has to differ from `kNoIndex`. Freed links keep their places, so the size of
    // `links_` counts here and not `linkN_`.
    if (links_.size() >= static_cast<int>(TrellisToken::kNoIndex)) {
        heapOverflow_ = true;
        return nullptr;
    }
    // Without a private heap, the number of links starts the clean-ups. The first comes at 65536;
    // if 40000 are left, the next comes at 80000, but if 20000 are left, at 65536 again.
    if (!privateHeap_ && linkN_ >= cleanUpLinkN_) {
        freeUnusedLinks(Alternatives::Keep);
        cleanUpLinkN_ = std::max(kFirstCleanUpLinkN, 2 * linkN_);
    }
    auto* link = detail::makeWithTail<GramDecBacktraceLink, TrellisToken>(
        heap_, item->getValues().size(), dictX, frame, item, state);
    if (!link) return nullptr;
    // Read only after the allocation, which may have shortened `linkFrames_`. An entry is made
    // with its first link, so it is never empty, and frames have to come in ascending order for
    // the binary search in `findLinkFrame`.
    if (linkFrames_.empty() || linkFrames_.back().frame != frame) {
        linkFrames_.pushBack({frame, links_.size(), links_.size()});
    }
    links_.pushBack(CustomAllocPtr<GramDecBacktraceLink>(link));
    linkFrames_.back().end = links_.size();
    ++linkN_;
    return link;
}

const GrammarDecoder::LinkFrame* GrammarDecoder::findLinkFrame(int frame) const {
    const LinkFrame* at = std::ranges::lower_bound(linkFrames_, frame, {}, &LinkFrame::frame);
    return at != linkFrames_.end() && at->frame == frame ? at : nullptr;
}

/// Tells for each frame whether words ended there that are on a living path or may end the result.
Array<bool> GrammarDecoder::findUsedFrames() {
    ++collection_;
    Array<bool> used(static_cast<unsigned>(linkFrames_.size()), false);
    Array<const GramDecBacktraceLink*> open;
    const auto visit = [&](int i) {
        GramDecBacktraceLink* link = links_[i].get();
        // The place is null when the link was freed. A link kept as an alternative can still refer
        // to such a place.
        if (!link || link->collection == collection_) return;
        link->collection = collection_;
        // The entry exists, since it is dropped only when all links of its frame are freed.
        used[findLinkFrame(link->frame) - linkFrames_.begin()] = true;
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
    for (const Ref<GramDecTrellisTree>& tree : activeTrees_) {
        tree->forEachActive([&](const GramDecLeafItem& item) { visitTokens(item.tokens()); });
    }
    // New words are beginning behind the links of the last frame, so it counts as used.
    if (!linkFrames_.empty()) visitFrame(linkFrames_.back());
    for (ModelScore weight : {ModelScore(0), ModelScore(1)}) {
        const GramDecBacktraceLink* final = getBestFinalLink(weight);
        if (final) visitFrame(*findLinkFrame(final->frame));
    }
    // Follows the links back to the beginning. The list takes the place of a recursion as deep as
    // the utterance has words.
    while (!open.empty()) {
        const GramDecBacktraceLink* link = open.takeBack();
        visitTokens(link->tokens());
    }
    return used;
}

/// Frees the word ends of all unused frames. In used frames it frees those that no path has come
/// through, unless they are kept as alternatives. Returns whether there were any.
bool GrammarDecoder::freeUnusedLinks(Alternatives alternatives) {
    int& lastFrame = cleanUpFrames_[static_cast<int>(alternatives)];
    // Each kind runs once per frame. With a full heap, each failed allocation would otherwise go
    // through all links again.
    if (lastFrame == frameIndex_) return false;
    lastFrame = frameIndex_;
    const Array<bool> used = findUsedFrames();
    const int oldLinkN = linkN_;
    int usedN = 0;
    for (int f = 0; f < used.size(); ++f) {
        const LinkFrame frame = linkFrames_[f];
        // Moves the used entries to the front. `usedN` is at most f, so no entry is overwritten
        // before it is read.
        if (used[f]) linkFrames_[usedN++] = frame;
        if (used[f] && alternatives == Alternatives::Keep) continue;
        for (int i = frame.first; i < frame.end; ++i) {
            if (!links_[i] || links_[i]->collection == collection_) continue;
            // Leaves an empty place in `links_`, so that the indexes in tokens stay right.
            detail::freeElement(links_[i].release(), heap_);
            --linkN_;
        }
    }
    linkFrames_.resize(usedN);
    return linkN_ < oldLinkN;
}

// --- Stored form

// version, dictionary, HMMs, weight, penalties, beams, machine, tree, fillers, heap
void GrammarDecoder::write(ObjectOutputStream* out) const {
    // Paths, links and the trees of the states aren't stored, so `initiate` has to come first
    // after reading.
    out->write(kVersion);
    out->writeReference(dict_);
    out->writeReference(hmmSet_);
    out->write(fsmWeight_);
    out->write(wordPenalty_);
    out->write(fillerPenalty_);
    out->write(beamWidth_);
    out->write(topN);
    out->write(wordBeamWidth);
    out->writeReference(fsm_);
    out->writeReference(inactiveTree_);
    QEL::write(out, fillerVocabXs_);
    out->write(privateHeap_ ? privateHeap_->getSize() : 0);
}

GrammarDecoder::GrammarDecoder(ObjectInputStream* in)
    : size1Mpx_({}, HmmMultiplexerItem::KIND_LAST) {
    const int version = in->readShort();
    if (version != 1 && version != kVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    readNonNull(in, dict_);
    readNonNull(in, hmmSet_);
    readItem(in, fsmWeight_);
    readItem(in, wordPenalty_);
    readItem(in, fillerPenalty_);
    readItem(in, beamWidth_);
    topN = in->readInt();
    readItem(in, wordBeamWidth);
    Vocab* vocab = dict_->getVocab().get();
    // The machine is null before the first `setFsm`.
    read<Fsm, Vocab*, Vocab*>(in, fsm_, vocab, vocab);
    readNonNull(in, inactiveTree_);
    // The tree's models are looked up in the scores of this HMM set, so it must be the same.
    if (getCopy().hmmSet != hmmSet_) QEL_THROW(IOException, "GrammarDecoder: tree of other HMMs");
    Array<unsigned int> fillers;
    read(in, fillers);
    // Needs the dictionary, which has been read by now, to find the entries of each word anew.
    for (unsigned int word : fillers) putFillerVocabX(word);
    buildSize1Mpx();
    // Version 1 ends before the heap size; 0 means that there is no private heap.
    const int heapSize = version >= 2 ? in->readInt() : 0;
    if (heapSize < 0) QEL_THROW(IOException, "GrammarDecoder: negative heap size");
    if (heapSize > 0) setPrivateHeapSize(heapSize);
}

}  // namespace QEL
