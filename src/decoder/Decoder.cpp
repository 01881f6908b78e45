#include "decoder/Decoder.h"

#include <algorithm>
#include <climits>

#include "base/Exception.h"

namespace QEL {

Decoder::Decoder(TrellisTree* tree, Fsm* fsm, Fsm* lookaheadFsm)
    : fsm_(fsm),
      lookaheadFsm_(lookaheadFsm),
      hmmDict_(tree->hmmDict),
      dict_(tree->dict),
      trellisTree_(tree),
      search_(tree->search()),
      lattice_(search_.takeLattice()) {
    search_.reset();
    tree->prepareSearch();
    const unsigned long long initial = fsm->initial();
    if (initial == FSMSTATENULL) {
        QEL_THROW(IllegalArgumentException, "Decoder:: Fsm has no initial state defined.");
    }
    addInitialState(initial);
    initFastMatch();
}

void Decoder::addInitialState(unsigned long long state) {
    if (frameIndex_ != 0) {
        QEL_THROW(Exception,
                  "Seeding in frames != 0 might work already, but we never tried -> remove this "
                  "exception and debug!");
    }
    const unsigned int node = lattice_.putNode(0, state, 0, DecoderNode::kNoPunct);
    search_.initiate(0, state, node, fsm_.get(), lookaheadFsm_.get());
}

void Decoder::setAutoPunctTokens(const Array<String>& tokens) {
    if (tokens.size() > DecoderNode::kNoPunct) {
        QEL_THROW(IllegalArgumentException, "Decoder: too many auto-punct tokens");
    }
    autoPunctTokens_.removeAllElements();
    for (const String& token : tokens) {
        const int entry = dict_->findEntry(token);
        if (entry == INDEXNULL) {
            QEL_THROW(IllegalArgumentException,
                      "Auto-punct token '" + token + "' not found in underlying dictionary");
        }
        autoPunctTokens_.pushBack(entry);
    }
}

int Decoder::getWildcardDictIndex() const {
    const int entry = dict_->findEntry("%wildcard");
    return trellisTree_->hasWord(entry) ? entry : INDEXNULL;
}

// --- The frame

void Decoder::process(int frame, FeatureFrame* features, ScoreCache* scoreCache) {
    scoreCache->add(frame, features);
    registerModels(scoreCache);
    scoreCache->computeScores(frame);
    search(scoreCache);
}

void Decoder::processRegisteredModels(ScoreCache* cache) {
    if (cache->isFollowed() && search_.limits.passesFrames()) {
        search_.passFrame(*cache);
        ++frameIndex_;
        cleanUpRegularly();
        return;
    }
    search(cache);
    nextFrame();
}

void Decoder::search(const ScoreCache* cache) {
    search_.evaluate(cache, topN);
    prune();
    propagate();
    expand(topN);
}

void Decoder::compareWithNoise(ModelScore cost) {
    if (isAlive()) search_.limits.noiseLead = noiseWatch_.add(totalOfBest(), cost);
}

int Decoder::nextFrame() {
    ++frameIndex_;
    const int activeN = search_.nextFrame();
    if (activeN <= 0) search_.reset();
    const ModelScore excess = isAlive() ? ScoreBase::excessOf(search_.bestScore) : ModelScore(0);
    if (excess != ModelScore(0)) {
        // This frame's words are recorded with the old scores, so the lower ones begin with the
        // next frame.
        scoreBase_.lower(frameIndex_ + 1, excess);
        search_.lowerScores(excess);
    }
    cleanUpRegularly();
    return activeN;
}

void Decoder::cleanUpRegularly() {
    if (cleanUpN != 0 && (frameIndex_ + 1) % cleanUpN == 0) finalizeCleanUp();
}

void Decoder::finalizeCleanUp() {
    DecoderNodesContainer container(static_cast<unsigned>(lattice_.nodes.size()), false);
    search_.listActiveDecoderNodes(container);
    // Also keep the word ends that a result would have if the speech ended now.
    for (ModelScore weight : {ModelScore(0), ModelScore(1)}) {
        const int frame = findBestFinalArc(weight, -1).frame;
        if (frame < 0) continue;
        for (unsigned int n = lattice_.firstNodeOfFrame[frame]; n != DecoderNode::kNone;
             n = lattice_.nodes[n].next) {
            container.put(n);
        }
    }
    lattice_.cleanUp(container.marks);
}

// --- From word to word

WordArc Decoder::arcOf(unsigned long long state, int entry) const {
    const Ref<FsmArcIterator> arc = fsm_->arcs(state);
    if (!arc->seekLabel(dict_->getVocabIndex(entry))) return {WORSTSCORE, FSMSTATENULL};
    return {arc->cost, arc->next};
}

int Decoder::expand(int topN) {
    if (trellisTree_->fastMatch && fastMatchOfClass_.empty()) initFastMatch();
    transitionQueue_.clear();
    search_.expand(transitionQueue_, lattice_, fsm_.get());
    const int classN = trellisTree_->multiplexer->rightProjector->getClassN();
    // With most sets of sounds, each root belongs to one class of first sounds, so a word end
    // reaches it only once.
    int rootN = 0;
    for (const Array<int>& roots : trellisTree_->rootsOfClass) rootN += roots.size();
    haveRootsOneClass_ = rootN == trellisTree_->getRootN();
    if (!haveRootsOneClass_) rootEntryCost_.resize(trellisTree_->getRootN());
    followedStates_.resize(0);
    followed_.resize(0);
    const bool isLimited = topN != 0 && topN != 0xFFFFFF;
    // In free text, a word end is left out when another one into the same class of sounds costs
    // much less. In grammars it may still replace a worse path in the next word.
    const bool isFreeText = trellisTree_->leafBeamWidth < WORSTSCORE;
    if (trellisTree_->isLarge()) prefetchWordEnds();
    int takenN = 0;
    for (; !transitionQueue_.empty() && (!isLimited || takenN < topN); ++takenN) {
        const TrellisTransitionKey key = transitionQueue_.top();
        const DecoderNode node = lattice_.nodes[key.node];
        // This reference is valid until punctuation adds arcs.
        const DecoderArc& arc = lattice_.arcs[key.arc];
        const Array<unsigned short>& slots = trellisTree_->multiplexer->at(arc.mpx).getClassSlots();
        ArrayRange<unsigned short> known;
        if (trellisTree_->firstInstCache) {
            // This is a copy, since the words that begin below call `lookAhead` too.
            nextClasses_ = trellisTree_->firstInstCache->lookAhead(node.state).classes;
            known = nextClasses_;
        }
        const ArrayRange<unsigned short>* const classes =
            trellisTree_->firstInstCache ? &known : nullptr;
        Followed* const followed = followedFrom(node.state, classN, classes);
        const auto follow = [&](int c) {
            const ModelScore score = arc.tokens[slots[c]].score;
            if (score >= WORSTSCORE) return;
            const ModelScore cost = sumOf(score, arc.cost);
            if (followed) {
                Followed& best = followed[c];
                if (cost < best.cost) {
                    best = {cost, node.leftContext};
                } else if (node.leftContext == best.leftContext ||
                           (isFreeText && cost >= sumOf(best.cost, trellisTree_->heapBeamWidth))) {
                    return;
                }
            }
            followTransition(node.state, cost, c, node.leftContext, key.node);
        };
        rootEntryCost_.clear();
        if (classes) {
            for (unsigned short c : *classes) {
                if (c != classN) follow(c);
            }
        } else {
            for (int c = 0; c < classN; ++c) follow(c);
            if (!autoPunctTokens_.empty()) followWithPunctuation(key.node, key.arc);
        }
        transitionQueue_.pop();
    }
    return takenN;
}

void Decoder::prefetchWordEnds() const {
    const TrellisTree& tree = *trellisTree_;
    const auto forEach = [&](auto f) {
        for (int slot : transitionQueue_.heap()) {
            const TrellisTransitionKey& key = transitionQueue_.valueAt(slot);
            f(lattice_.nodes[key.node].state, tree.multiplexer->at(lattice_.arcs[key.arc].mpx));
        }
    };
    forEach([&](unsigned long long state, const HmmMultiplexerItem& item) {
        __builtin_prefetch(&item);
        tree.costCache->prefetch(state);
    });
    forEach([&](unsigned long long state, const HmmMultiplexerItem& item) {
        __builtin_prefetch(item.getClassSlots().data());
        tree.costCache->prefetchRoots(state);
    });
}

Decoder::Followed* Decoder::followedFrom(unsigned long long state, int classN,
                                         const ArrayRange<unsigned short>* classes) {
    constexpr int kLimit = 32;
    int i = 0;
    while (i < followedStates_.size() && followedStates_[i] != state) ++i;
    if (i == followedStates_.size()) {
        if (i >= kLimit) return nullptr;
        followedStates_.pushBack(state);
        // One place more, for the unknown neighbour.
        Followed* const added = followed_.extend_(classN + 1);
        constexpr Followed kNone{ModelScore::fromRaw(INT_MAX), 0};
        if (classes) {
            for (unsigned short c : *classes) added[c] = kNone;
        } else {
            std::fill_n(added, classN, kNone);
        }
    }
    return followed_.data() + i * (classN + 1);
}

void Decoder::followTransition(unsigned long long state, ModelScore cost, int firstClass,
                               int leftContext, unsigned int node) {
    TrellisTree& tree = *trellisTree_;
    if (cost >= search_.limits.wordThreshold) return;
    if (firstClass >= tree.rootsOfClass.size()) return;
    if (tree.fastMatch && fastMatchOfClass_[firstClass] != INDEXNULL) {
        const ModelScore ahead = search_.costOfBeginning(fastMatchOfClass_[firstClass]);
        if (sumOf(cost, ahead) >= search_.limits.rootEntryThreshold) return;
    }
    const bool areFew =
        haveRootsOneClass_ &&
        tree.costCache->forEachFewRoot(state, firstClass, [&](int root, ModelScore entryCost) {
            search_.enterRoot(root, state, cost, leftContext, node, entryCost);
        });
    if (!areFew) {
        for (int r : tree.rootsOfClass[firstClass]) {
            if (!haveRootsOneClass_ && !rootEntryCost_.improve(r, cost)) continue;
            search_.enterRoot(r, state, cost, leftContext, node);
        }
    }
    for (int s : tree.stubsOfClass[firstClass]) {
        search_.enterStub(s, state, cost, leftContext, node, *fsm_);
    }
}

void Decoder::followWithPunctuation(unsigned int n, unsigned int a) {
    const DecoderNode node = lattice_.nodes[n];
    const int entry = lattice_.arcs[a].entry;
    if (trellisTree_->isFiller(entry)) return;
    const int mpx = lattice_.arcs[a].mpx;
    const ModelScore cost = lattice_.arcs[a].cost;
    // This is a copy, since new arcs move the old ones.
    const Array<TrellisToken> tokens(lattice_.arcs[a].tokens);
    const Array<unsigned short>& slots = trellisTree_->multiplexer->at(mpx).getClassSlots();
    const int classN = trellisTree_->multiplexer->rightProjector->getClassN();
    for (int i = 0; i < autoPunctTokens_.size(); ++i) {
        const WordArc arc = arcOf(node.state, autoPunctTokens_[i]);
        if (arc.target == FSMSTATENULL || arc.cost >= WORSTSCORE) continue;
        if (autoPunctBeamWidth > ModelScore(0) && arc.cost >= autoPunctBeamWidth) continue;
        const unsigned int behind = lattice_.putNode(node.frame, arc.target, node.leftContext, i);
        const ModelScore total =
            sumOf(cost, weigh(trellisTree_->lmWeight, arc.cost), autoPunctCost);
        const unsigned int put = lattice_.offerArc(behind, entry, mpx, total, tokens.data(),
                                                   static_cast<unsigned>(tokens.size()), 1);
        if (put == DecoderNode::kNone) continue;
        // The costs were those of another state.
        rootEntryCost_.clear();
        for (int c = 0; c < classN; ++c) {
            const ModelScore score = tokens[slots[c]].score;
            if (score >= WORSTSCORE) continue;
            followTransition(arc.target, sumOf(score, total), c, node.leftContext, behind);
        }
    }
}

void Decoder::initFastMatch() {
    const TrellisTree& tree = *trellisTree_;
    if (!tree.fastMatch) return;
    const auto slotOf = [&](int hmm) {
        return tree.fastMatch->slotOf(tree.hmmMap->at(hmm).getModels()[0]);
    };
    const HmmMultiplexer& items = *tree.multiplexer;
    fastMatchOfClass_.resize_(items.rightProjector->getClassN(), INDEXNULL);
    for (int c = 0; c < tree.rootsOfClass.size(); ++c) {
        if (!tree.rootsOfClass[c].empty()) {
            const TrellisRoot& root = tree.roots_[tree.rootsOfClass[c][0]];
            fastMatchOfClass_[c] = slotOf(items.at(root.mpx).getValues()[0]);
        }
        if (!tree.stubsOfClass[c].empty()) {
            const TrellisStub& stub = tree.stubs_[tree.stubsOfClass[c][0]];
            const int inner = items.at(stub.mpx).getValues()[0];
            fastMatchOfClass_[c] = slotOf(items.at(inner).getValues()[0]);
        }
    }
}

}  // namespace QEL
