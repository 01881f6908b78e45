#include "decoder/Decoder.h"

#include "base/Exception.h"

namespace QEL {

Decoder::Decoder(TrellisTree* tree, Fsm* fsm, Fsm* lookaheadFsm)
    : fsm(fsm),
      lookaheadFsm(lookaheadFsm),
      hmmDict(tree->hmmDict),
      dict(tree->dict),
      trellisTree(tree),
      lattice_(300, 500, 500) {
    tree->reset();
    const unsigned long long initial = fsm->initial();
    if (initial == FSMSTATENULL) {
        QEL_THROW(IllegalArgumentException, "Decoder:: Fsm has no initial state defined.");
    }
    addInitialState(initial);
    initFastMatch();
}

void Decoder::addInitialState(unsigned long long state) {
    if (frameIndex != 0) {
        QEL_THROW(Exception,
                  "Seeding in frames != 0 might work already, but we never tried -> remove this "
                  "exception and debug!");
    }
    const unsigned int node = lattice_.putNode(0, state, 0, DecoderNode::kNoPunct);
    trellisTree->initiate(0, state, node, fsm.get(), lookaheadFsm.get());
}

void Decoder::setAutoPunctTokens(const Array<String>& tokens) {
    if (tokens.size() > DecoderNode::kNoPunct) {
        QEL_THROW(IllegalArgumentException, "Decoder: too many auto-punct tokens");
    }
    autoPunctTokens.removeAllElements();
    for (const String& token : tokens) {
        const int entry = dict->findEntry(token);
        if (entry == INDEXNULL) {
            QEL_THROW(IllegalArgumentException,
                      "Auto-punct token '" + token + "' not found in underlying dictionary");
        }
        autoPunctTokens.pushBack(entry);
    }
}

int Decoder::getWildcardDictIndex() const {
    const int entry = dict->findEntry("%wildcard");
    return trellisTree->hasWord(entry) ? entry : INDEXNULL;
}

// --- The frame

void Decoder::process(int frame, FeatureFrame* features, ScoreCache* scoreCache) {
    scoreCache->add(frame, features);
    registerModels(scoreCache);
    scoreCache->computeScores(frame);
    search(scoreCache);
}

void Decoder::processRegisteredModels(ScoreCache* cache) {
    search(cache);
    nextFrame();
}

void Decoder::search(const ScoreCache* cache) {
    evaluate(cache);
    prune();
    propagate();
    expand(topN);
}

int Decoder::nextFrame() {
    ++frameIndex;
    const int activeN = trellisTree->nextFrame();
    if (activeN <= 0) trellisTree->reset();
    if (isAlive() && trellisTree->bestScore > ScoreBase::kLimit) {
        // The words of this frame are recorded already.
        scoreBase.lower(frameIndex + 1, trellisTree->bestScore);
        trellisTree->lowerScores(trellisTree->bestScore);
    }
    if (cleanUpN != 0 && (frameIndex + 1) % cleanUpN == 0) finalizeCleanUp();
    return activeN;
}

void Decoder::finalizeCleanUp() {
    DecoderNodesContainer container(static_cast<unsigned>(lattice_.nodes.size()), false);
    trellisTree->listActiveDecoderNodes(container);
    // What the result would end with now, even when nothing follows any more.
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
    const Ref<FsmArcIterator> arc = fsm->arcs(state);
    if (!arc->seekLabel(dict->getVocabIndex(entry))) return {WORSTSCORE, FSMSTATENULL};
    return {arc->cost, arc->next};
}

void Decoder::clearEntryCosts() {
    rootEntryCost.clear();
    stubEntryCost.clear();
}

int Decoder::expand(int topN) {
    if (trellisTree->fastMatch && fastMatchOfClass.empty()) initFastMatch();
    transitionQueue.clear();
    trellisTree->expand(transitionQueue, lattice_, fsm.get());
    const int classN = trellisTree->multiplexer->rightProjector->getClassN();
    rootEntryCost.resize(trellisTree->roots_.size());
    stubEntryCost.resize(trellisTree->stubs_.size());
    const bool isLimited = topN != 0 && topN != 0xFFFFFF;
    int takenN = 0;
    for (; !transitionQueue.empty() && (!isLimited || takenN < topN); ++takenN) {
        const TrellisTransitionKey key = transitionQueue.top();
        const DecoderNode node = lattice_.nodes[key.node];
        // Valid until punctuation adds arcs.
        const DecoderArc& arc = lattice_.arcs[key.arc];
        const Array<unsigned short>& slots = trellisTree->multiplexer->at(arc.mpx).getClassSlots();
        const auto follow = [&](int c) {
            const ModelScore score = arc.tokens[slots[c]].score;
            if (score >= WORSTSCORE) return;
            followTransition(node.state, sumOf(score, arc.cost), c, node.leftContext, key.node);
        };
        clearEntryCosts();
        if (trellisTree->firstInstCache) {
            const Array<unsigned short>& classes =
                trellisTree->firstInstCache->lookAhead(node.state).classes;
            for (unsigned short c : classes) {
                if (c != classN) follow(c);
            }
        } else {
            for (int c = 0; c < classN; ++c) follow(c);
            if (!autoPunctTokens.empty()) followWithPunctuation(key.node, key.arc);
        }
        transitionQueue.pop();
    }
    return takenN;
}

void Decoder::followTransition(unsigned long long state, ModelScore cost, int firstClass,
                               int leftContext, unsigned int node) {
    TrellisTree& tree = *trellisTree;
    if (cost >= tree.wordThreshold) return;
    if (firstClass >= tree.rootsOfClass.size()) return;
    if (tree.fastMatch && fastMatchOfClass[firstClass] != INDEXNULL) {
        const ModelScore ahead = tree.fastMatch->costOf(fastMatchOfClass[firstClass]);
        if (sumOf(cost, weigh(tree.fastMatchWeight, ahead)) >= tree.threshold) return;
    }
    for (int r : tree.rootsOfClass[firstClass]) {
        if (rootEntryCost.improve(r, cost)) tree.enterRoot(r, state, cost, leftContext, node);
    }
    for (int s : tree.stubsOfClass[firstClass]) {
        if (stubEntryCost.improve(s, cost)) tree.enterStub(s, state, cost, leftContext, node, *fsm);
    }
}

void Decoder::followWithPunctuation(unsigned int n, unsigned int a) {
    const DecoderNode node = lattice_.nodes[n];
    const int entry = lattice_.arcs[a].entry;
    if (trellisTree->isFiller(entry)) return;
    const int mpx = lattice_.arcs[a].mpx;
    const ModelScore cost = lattice_.arcs[a].cost;
    // A copy: new arcs move the old ones.
    const Array<TrellisToken> tokens(lattice_.arcs[a].tokens);
    const Array<unsigned short>& slots = trellisTree->multiplexer->at(mpx).getClassSlots();
    const int classN = trellisTree->multiplexer->rightProjector->getClassN();
    for (int i = 0; i < autoPunctTokens.size(); ++i) {
        const WordArc arc = arcOf(node.state, autoPunctTokens[i]);
        if (arc.target == FSMSTATENULL || arc.cost >= WORSTSCORE) continue;
        if (autoPunctBeamWidth > ModelScore(0) && arc.cost >= autoPunctBeamWidth) continue;
        const unsigned int behind = lattice_.putNode(node.frame, arc.target, node.leftContext, i);
        const ModelScore total = sumOf(cost, weigh(trellisTree->lmWeight, arc.cost), autoPunctCost);
        lattice_.putArc(behind, entry, mpx, total, tokens.data(),
                        static_cast<unsigned>(tokens.size()), 1);
        // The state is another one.
        clearEntryCosts();
        for (int c = 0; c < classN; ++c) {
            const ModelScore score = tokens[slots[c]].score;
            if (score >= WORSTSCORE) continue;
            followTransition(arc.target, sumOf(score, total), c, node.leftContext, behind);
        }
    }
}

void Decoder::initFastMatch() {
    const TrellisTree& tree = *trellisTree;
    if (!tree.fastMatch) return;
    const auto slotOf = [&](int hmm) {
        return tree.fastMatch->slotOf(tree.hmmMap->at(hmm).getModels()[0]);
    };
    const HmmMultiplexer& items = *tree.multiplexer;
    fastMatchOfClass.resize_(items.rightProjector->getClassN(), INDEXNULL);
    for (int c = 0; c < tree.rootsOfClass.size(); ++c) {
        if (!tree.rootsOfClass[c].empty()) {
            const TrellisRoot& root = tree.roots_[tree.rootsOfClass[c][0]];
            fastMatchOfClass[c] = slotOf(items.at(root.mpx).getValues()[0]);
        }
        if (!tree.stubsOfClass[c].empty()) {
            const TrellisStub& stub = tree.stubs_[tree.stubsOfClass[c][0]];
            const int inner = items.at(stub.mpx).getValues()[0];
            fastMatchOfClass[c] = slotOf(items.at(inner).getValues()[0]);
        }
    }
}

}  // namespace QEL
