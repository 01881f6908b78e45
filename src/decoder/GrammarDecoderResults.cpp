// The results of the grammar decoder.

#include <algorithm>

#include "decoder/GrammarDecoder.h"
#include "lattice/LatticeIterator.h"

namespace QEL {

// --- Links and costs

ModelScore getTransitionCost(const Fsm* fsm, unsigned long long from, unsigned long long to,
                             unsigned int label) {
    // Starting at `WORSTSCORE` makes that the result when no arc with this label joins the two
    // states, so callers can't tell a missing arc from one with the worst cost.
    ModelScore cost = WORSTSCORE;
    const Ref<FsmArcIterator> arc = fsm->arcs(from);
    for (bool more = arc->seekLabel(label); more; more = arc->nextArc(true)) {
        // When several arcs lead there, the search takes the cheapest one.
        if (arc->next == to) cost = min(cost, arc->cost);
    }
    return cost;
}

// Walks down the first children and takes the first leaf it meets, so a node with a leaf of its
// own answers at once. The node must have a leaf somewhere on that chain of first children; if the
// chain ends without one, the assertion fails.
int getArbitrarySuccessorDictX(const GramDecNode* node) {
    while (node && !node->firstLeaf) node = node->firstChild;
    QEL_ASSERT_AS(node, "node!=0");
    return node->firstLeaf->dictX;
}

// Compares addresses and doesn't look into `link`, so it can be asked about a link that was freed
// already. A null `link` matches an element whose link was freed. The search is linear in the
// number of links.
bool contains(const Array<CustomAllocPtr<GramDecBacktraceLink>>& links,
              const GramDecBacktraceLink* link) {
    return std::ranges::any_of(links, [&](const auto& l) { return l.get() == link; });
}

/// The link where the token's word began. Null for the beginning of the utterance, and when the
/// link was freed.
const GramDecBacktraceLink* GrammarDecoder::linkBefore(const TrellisToken& token) const {
    return token.index() == TrellisToken::kNoIndex ? nullptr
                                                   : links_[static_cast<int>(token.index())].get();
}

// Works the cost out again from the two states and the word, since a link stores no cost of its
// own.
ModelScore GrammarDecoder::wordCost(const GramDecBacktraceLink& from,
                                    const GramDecBacktraceLink& word) const {
    const ModelScore arcCost = getTransitionCost(searchedFsm_.get(), from.state(), word.state(),
                                                 dict_->getVocabIndex(word.dictX));
    const ModelScore cost = weighted(arcCost, wordPenalty_);
    // A filler may be spoken without leaving its state, and the machine needn't have an arc for
    // that. Such a loop costs at most the filler penalty: with an arc cost of 90 and a penalty of
    // 30 it costs 30, and with an arc cost of 20 it costs 20.
    const bool isLoop = from.state() == word.state() && isFillerDictX(word.dictX);
    return isLoop ? min(cost, fillerPenalty_) : cost;
}

ModelScore GrammarDecoder::acousticScore(const GramDecBacktraceLink& from,
                                         const TrellisToken& entry,
                                         const GramDecBacktraceLink& word, const TrellisToken& exit,
                                         ModelScore cost) const {
    // Token scores are relative to the base of their frame, so only totals from different frames
    // can be subtracted. With a total of 900 at the exit, 600 at the entry and a cost of 50, the
    // sounds cost 250. The sum is done in 64 bits and then limited to the range of a score.
    return ScoreBase::limit(totalOf(word, exit) - totalOf(from, entry) - cost.raw());
}

/// What it costs to end in the state: `WORSTSCORE` where the machine doesn't accept, unless the
/// weight is 0.
ModelScore GrammarDecoder::weightedFinalCost(ModelScore weight, unsigned long long state) const {
    // A weight of 0 returns before the machine is asked, so a path may then end in any state.
    return weight == ModelScore(0) ? weight : weigh(weight, searchedFsm_->cost(state));
}

TrellisToken GrammarDecoder::getOverflowToken(const GramDecBacktraceLink* link,
                                              unsigned short unit) const {
    // The token is found in two steps: the next sound gives a class, and the link's item maps this
    // class to a slot among its tokens. The slot numbers are valid only for the item of the same
    // link, as the number of tokens differs between items.
    const int rightClass = getCopy().rightProjector->entryOf(unit);
    return link->tokens()[link->item->getClassSlots()[rightClass]];
}

const GramDecBacktraceLink* GrammarDecoder::getBestFinalLink(ModelScore weight) const {
    const GramDecBacktraceLink* best = nullptr;
    ModelScore bestTotal = WORSTSCORE;
    // Goes back frame by frame until one has a usable end. A frame in which no link is reachable
    // or has a total below `WORSTSCORE` is passed over, so the result can be older than the last
    // frame with links.
    for (int f = linkFrames_.size() - 1; f >= 0 && !best; --f) {
        forEachLink(linkFrames_[f], [&](const GramDecBacktraceLink& link) {
            const TrellisToken exit = getOverflowToken(&link, InstIndexNULL);
            if (!exit.isReachable()) return;
            // The scores can be compared without the score base, since the links compared here all
            // belong to one frame.
            const ModelScore total = sumOf(exit.score, weightedFinalCost(weight, link.state()));
            // On a tie the link seen first stays, which is the newest one, as `forEachLink` goes
            // backwards.
            if (total >= bestTotal) return;
            best = &link;
            bestTotal = total;
        });
    }
    return best;
}

// --- The best words

/// Stops where the path meets a word of the last trace, since all words before are the same.
void GrammarDecoder::traceTo(const GramDecBacktraceLink* word, unsigned short next) const {
    Array<Trace::Word>& words = trace_.words;
    Array<Trace::Word> added;  // In reverse order: the last word first.
    // The first `keptN` old words are those that may still be part of the new path. The number
    // only shrinks while the loop goes back in time.
    int keptN = words.size();
    while (!word->isStart()) {
        const TrellisToken exit = getOverflowToken(word, next);
        // Some words may have been freed, and their memory used for later ones.
        while (keptN > 0 && words[keptN - 1].item.to > word->frame) --keptN;
        if (keptN > 0) {
            const Trace::Word& known = words[keptN - 1];
            // The address alone proves nothing, because a later link may lie in the memory of a
            // freed one. The frame and the exit token must agree too. The token also depends on
            // the next sound, so the same link followed by another sound may have another history.
            if (known.link == word && known.item.to == word->frame &&
                known.exit.word == exit.word && known.exit.score == exit.score) {
                break;
            }
        }
        // The links before the word are used without a test for null from here on, so a clean-up
        // has to keep the whole path of a word that can be traced.
        const GramDecBacktraceLink* before = linkBefore(exit);
        // This must come after `exit` was read with the old sound and before `entry` is read. Seen
        // from the link before, the sound that follows is the first one of this word.
        next = firstUnitOf(*word);
        const ModelScore cost = wordCost(*before, *word);
        const TrellisToken entry = getOverflowToken(before, next);
        added.pushBack({word,
                        exit,
                        {.word = word->dictX,
                         .isFiller = isFillerDictX(word->dictX),
                         .from = before->frame + 1,
                         .to = word->frame,
                         .score = acousticScore(*before, entry, *word, exit, cost),
                         .cost = cost,
                         .toState = word->state()},
                        cost.raw()});
        word = before;
    }
    // At the beginning, all words of the path are in `added`, so no old word may stay. After the
    // `break`, the matching word and those before it stay, and `startState` is still right for
    // them.
    if (word->isStart()) {
        keptN = 0;
        trace_.startState = word->state();
    }
    // Cutting comes first, so that `words.back()` below is the direct predecessor of the first
    // added word.
    words.resize(keptN);
    for (int i = added.size(); i > 0; --i) {
        Trace::Word& traced = added[i - 1];
        if (!words.empty()) {
            // Until here `cost` is that of the single word; now it becomes the sum up to it. Words
            // that cost 5, 7 and 4 get 5, 12 and 16. The summary is continued in the same way from
            // the word before.
            traced.cost += words.back().cost;
            traced.summary = words.back().summary;
        }
        traced.summary.add(traced.item);
        words.pushBack(traced);
    }
}

Ref<Hypo> GrammarDecoder::hypo(ModelScore weight, int) const {
    const Ref<Hypo> hypo(new Hypo(dict_.get()));
    const GramDecBacktraceLink* end = getBestFinalLink(weight);
    if (!end || end->isStart()) return hypo;
    // `weight` only takes part in choosing the end. The cost reported here uses the decoder's own
    // weight.
    hypo->finalCost = weigh(fsmWeight_, searchedFsm_->cost(end->state()));
    // `frameIndex_` is the frame after the last one searched: with 100 there, a word that ended in
    // frame 99 reaches the end.
    hypo->endsInLastFrame = end->frame + 1 == frameIndex_;
    traceTo(end, InstIndexNULL);
    hypo->startState = trace_.startState;
    // A longer path loses its last words, not its first ones. `summarizeHypo` cuts at the same
    // place, so both describe the same words.
    const int n = std::min(trace_.words.size(), Hypo::kMaxWordN);
    hypo->items.ensureCapacity(static_cast<std::size_t>(n));
    for (int i = 0; i < n; ++i) hypo->items.pushBack(trace_.words[i].item);
    return hypo;
}

HypoSummary GrammarDecoder::summarizeHypo(ModelScore weight) const {
    const GramDecBacktraceLink* end = getBestFinalLink(weight);
    if (!end || end->isStart()) return {};
    traceTo(end, InstIndexNULL);
    // The index is valid because the end isn't the beginning of the utterance, so the trace has at
    // least one word.
    return trace_.words[std::min(trace_.words.size(), Hypo::kMaxWordN) - 1].summary;
}

Ref<LabelMap> GrammarDecoder::getLabel(ScoreCache* cache, ModelScore weight, int) const {
    const Ref<LabelMap> map(new LabelMap(dict_->getVocab().get(), hmmSet_.get()));
    const GramDecBacktraceLink* word = getBestFinalLink(weight);
    if (!word || word->isStart()) {
        // Without a result there is still a label, but with no words. The maximum keeps its frame
        // from being negative.
        Label::newInstance("foo", std::max(frameIndex_, 0), map.get());
        return map;
    }
    Label* label = Label::newInstance("foo", word->frame + 1, map.get());
    traceTo(word, InstIndexNULL);
    // This refers to the kept trace itself, and the aligner reads it later. `traceTo` must not run
    // again before `align` has returned.
    const Array<Trace::Word>& traced = trace_.words;
    Array<WordAlignment::Word> words;
    for (const Trace::Word& w : traced) {
        words.pushBack({dict_->getVocabIndex(w.item.word), w.item.word, w.item.from, w.item.to});
    }
    const auto aligner = [&](int i) {
        const int entry = words[i].entry;
        // The HMMs at the edges of a word depend on the neighbouring sounds, so each word is
        // aligned in the context of the words around it. The first and the last word have no
        // neighbour on one side and get `InstIndexNULL` there.
        const unsigned short left = i > 0 ? lastUnitOf(*traced[i - 1].link) : InstIndexNULL;
        const unsigned short right =
            i + 1 < traced.size() ? knownUnit(firstUnitOf(*traced[i + 1].link)) : InstIndexNULL;
        Array<int> hmms;
        inactiveTree_->getHmmArray(left, entry, right, hmms);
        Array<unsigned short> units = dict_->getPron(entry);
        // This changes only the names of the sounds in the label. The HMMs were already chosen
        // from the dictionary entry.
        for (unsigned short& unit : units) unit = knownUnit(unit);
        return Ref<Viterbi>(new Viterbi(units, hmms, getCopy().hmmSet.get(), words[i].from));
    };
    alignment_.align(words, beamWidth_, cache, aligner, label);
    return map;
}

// --- The word lattice

/// Builds a lattice from the last frame to the first.
class GrammarDecoder::LatticeMaker {
public:
    LatticeMaker(const GrammarDecoder& decoder, int mode)
        : decoder_(decoder), mode_(mode), lattice_(new Lattice(decoder.dict_.get())) {}

    /// Adds the ends of all sentences whose last word ended in the frame.
    void putEnds(const LinkFrame& ends, ModelScore weight, ModelScore beam);
    void putWordsBefore(int to, const LinkFrame& ends);
    Ref<Lattice> get() const { return lattice_; }

private:
    int putNode(int frame, const GramDecBacktraceLink& link, unsigned short next);
    /// Whether the word ends at the node.
    bool leadsTo(const LatticeNode& node, const GramDecBacktraceLink& word) const {
        // A higher mode lets more words share a node. Mode 0 asks for the same last sound and the
        // same state, mode 1 only for the same state, and from mode 2 on it is enough that the
        // word ended in the node's frame.
        return (mode_ > 0 || decoder_.lastUnitOf(word) == node.final) &&
               (mode_ > 1 || word.state() == node.state);
    }

    const GrammarDecoder& decoder_;
    const int mode_;
    Ref<Lattice> lattice_;
    Array<long long> rest_;  // By node, the cost from there to the end.
    // A path whose total cost reaches this value is left out. `putEnds` must set it before words
    // are added.
    long long threshold_ = 0;
};

int GrammarDecoder::LatticeMaker::putNode(int frame, const GramDecBacktraceLink& link,
                                          unsigned short next) {
    const int node =
        lattice_->putNode(frame, link.state(), next, decoder_.lastUnitOf(link), LatticeIndexNULL);
    if (node >= rest_.size()) rest_.resize_(node + 1, WORSTSCORE.raw());
    return node;
}

void GrammarDecoder::LatticeMaker::putEnds(const LinkFrame& ends, ModelScore weight,
                                           ModelScore beam) {
    // This stays at `LLONG_MAX` when no link is accepted. The beam isn't added then, as the sum
    // would overflow.
    long long best = LLONG_MAX;
    decoder_.forEachLink(ends, [&](const GramDecBacktraceLink& link) {
        const ModelScore finalCost =
            decoder_.weightedFinalCost(weigh(weight, decoder_.fsmWeight_), link.state());
        // States in which the machine doesn't accept get no node, unless the weight made their
        // cost 0.
        if (finalCost >= WORSTSCORE) return;
        const int node = putNode(link.frame, link, InstIndexNULL);
        // The final cost is stored only in the node. Neither `best` nor `rest_` contains it, so
        // the beam compares paths without it.
        lattice_->nodeAt(node).cost = finalCost;
        rest_[node] = 0;
        best =
            std::min(best, decoder_.totalOf(link, decoder_.getOverflowToken(&link, InstIndexNULL)));
    });
    // When weights are damaged, no path may reach the end at all.
    threshold_ = best < LLONG_MAX ? best + beam.raw() : best;
}

void GrammarDecoder::LatticeMaker::putWordsBefore(int to, const LinkFrame& ends) {
    // This is a copy, because `putNode` below adds nodes to the lattice while the loop still reads
    // this one.
    const LatticeNode node = lattice_->nodeAt(to);
    for (int i = ends.first; i < ends.end; ++i) {
        if (!decoder_.links_[i] || !leadsTo(node, *decoder_.links_[i])) continue;
        const GramDecBacktraceLink& word = *decoder_.links_[i];
        // `node.inst` is the first sound of the word after the node, so this is the path that the
        // search would continue with that word.
        const TrellisToken exit = decoder_.getOverflowToken(&word, node.inst);
        const long long total = decoder_.totalOf(word, exit) + rest_[to];
        // The limit itself is outside: with a best path of 1000 and a beam of 200, a total of 1199
        // stays and 1200 is left out.
        if (!exit.isReachable() || total >= threshold_) continue;
        const GramDecBacktraceLink* before = decoder_.linkBefore(exit);
        if (!before) continue;  // The search has freed the word before.
        const unsigned short unit = decoder_.firstUnitOf(word);
        const TrellisToken entry = decoder_.getOverflowToken(before, unit);
        const ModelScore cost = decoder_.wordCost(*before, word);
        // The beginning of the utterance lies one frame before the first word, so its node is
        // moved by one: a link at frame -1 would give a node at frame 0. Other nodes lie in the
        // last frame of the word before them.
        const int from = putNode(before->isStart() ? before->frame + 1 : before->frame, *before,
                                 decoder_.knownUnit(unit));
        lattice_->putArc(from, word.dictX, decoder_.isFillerDictX(word.dictX),
                         decoder_.acousticScore(*before, entry, word, exit, cost), cost, to, false);
        rest_[from] = total - decoder_.totalOf(*before, entry);
    }
    // Remove a node that no word leads to: the sentence was too expensive, or the words before were
    // freed.
    if (lattice_->nodeAt(to).fanIn == 0) lattice_->removeNode(to);
}

Ref<Lattice> GrammarDecoder::lattice(ModelScore weight, ModelScore beam, int mode, int) const {
    const GramDecBacktraceLink* final = getBestFinalLink(weight);
    if (!final || final->isStart()) return nullptr;
    LatticeMaker maker(*this, mode);
    // The frame can't be missing, since `getBestFinalLink` took the link from `linkFrames_`.
    maker.putEnds(*findLinkFrame(final->frame), weight, beam);
    // The lattice is empty when no sentence may end here.
    if (maker.get()->getFrameN() == 0) return maker.get();
    // The order matters: adding the words that end at a node creates the nodes where they begin,
    // and these lie in earlier frames that the loop still has to visit.
    for (int f = final->frame; f > startFrame_; --f) {
        const LinkFrame* ends = findLinkFrame(f);
        if (!ends) continue;
        const Ref<LatticeNodeIterator> node = maker.get()->nodesAt(f);
        for (; !node->isNull(); node->next()) maker.putWordsBefore(node->getNodeIndex(), *ends);
    }
    return maker.get();
}

// --- Fillers at the end

ModelScore GrammarDecoder::bestBacktraceScore(ModelScore weight, BacktraceType type,
                                              ModelScore& finalCost) const {
    if (type != FILLER_ONLY) {
        QEL_THROW(NotImplementedException,
                  "GrammarDecoder::bestBacktraceScore only implemented for FILLER_ONLY");
    }
    // Forgetting the old link first means that a call without a result leaves null, which
    // `bestBacktraceFrameN` relies on.
    bestFillerLink_ = nullptr;
    // Only the last searched frame counts here. Unlike `getBestFinalLink`, this doesn't go back to
    // earlier frames.
    const LinkFrame* ends = findLinkFrame(frameIndex_ - 1);
    if (!ends || bestScore_ >= WORSTSCORE) return WORSTSCORE;
    ModelScore best = WORSTSCORE;
    forEachLink(*ends, [&](const GramDecBacktraceLink& link) {
        if (link.isStart() || !isFillerDictX(link.dictX)) return;
        const TrellisToken exit = getOverflowToken(&link, InstIndexNULL);
        if (!exit.isReachable()) return;
        const ModelScore cost = weightedFinalCost(weight, link.state());
        const ModelScore total = sumOf(exit.score, cost);
        if (total >= best) return;
        best = total;
        bestFillerLink_ = &link;
        // `finalCost` is written only when a filler is found; otherwise the caller's value stays
        // as it was.
        finalCost = cost;
    });
    if (!bestFillerLink_) return WORSTSCORE;
    // Both scores get their base before they are compared. A filler with 40 on a base of 1000 and
    // a best score of 30 on a base of 990 differ by 1040 - 1020 = 20.
    return scoreBehindBest(best.raw() + scoreBase_.at(frameIndex_ - 1) - bestScore_.raw() -
                           scoreBase_.total());
}

int GrammarDecoder::bestBacktraceFrameN(ModelScore weight, BacktraceType type) const {
    if (type != FILLER_ONLY) {
        QEL_THROW(NotImplementedException,
                  "GrammarDecoder::bestBacktraceFrameN only implemented for FILLER_ONLY");
    }
    // The link found by `bestBacktraceScore` is used again while it belongs to the last frame, and
    // `weight` has no influence then.
    if (!bestFillerLink_ || bestFillerLink_->frame != frameIndex_ - 1) {
        ModelScore finalCost(0);
        bestBacktraceScore(weight, FILLER_ONLY, finalCost);
    }
    if (!bestFillerLink_) return 0;
    unsigned short next = InstIndexNULL;
    const GramDecBacktraceLink* word = bestFillerLink_;
    // Goes back over the unbroken run of fillers at the end and stops at the first other word or
    // at the beginning.
    while (!word->isStart() && isFillerDictX(word->dictX)) {
        const GramDecBacktraceLink* before = linkBefore(getOverflowToken(word, next));
        next = firstUnitOf(*word);
        word = before;
    }
    // `word` is now the link before the run. If it ended in frame 79 and `frameIndex_` is 100, the
    // fillers last 100 - 1 - 79 = 20 frames.
    return frameIndex_ - 1 - word->frame;
}

// --- Scores

ModelScore GrammarDecoder::getBestScore() const {
    // The worst score is returned as it is, without the base, so that callers can still recognise
    // it.
    if (bestScore_ >= WORSTSCORE) return WORSTSCORE;
    return ScoreBase::limit(scoreBase_.total() + bestScore_.raw());
}

ModelScore GrammarDecoder::getAcousticPortionOfBestScore() const {
    if (!bestTree_ || bestScore_ >= WORSTSCORE) return getBestScore();
    const GramDecNode* node = bestTree_->bestNode;
    const GramDecLeaf* leaf = bestTree_->bestLeaf;
    // When the best tree has no best node, its best leaf must be set, as it is used without a
    // test.
    const TrellisToken best =
        node ? node->getBestTokenWithoutFsmScore() : leaf->getBestTokenWithoutFsmScore();
    const GramDecBacktraceLink* word = linkBefore(best);
    // Without a link before the current word there is no path to take costs from, so the whole
    // score is returned.
    if (!word) return getBestScore();
    // The current word hasn't ended, so the trace goes to the word before it, and the first sound
    // of the current word selects the token there. For a node, some word below it supplies this
    // sound.
    traceTo(word, dict_->getFirstInst(node ? getArbitrarySuccessorDictX(node) : leaf->dictX));
    // The last traced word already holds the sum for the whole path. The trace is empty when the
    // current word is the first one, and then there is nothing to subtract.
    const long long cost = trace_.words.empty() ? 0 : trace_.words.back().cost;
    return ScoreBase::limit(scoreBase_.total() + best.score.raw() - cost);
}

// --- Questions

bool GrammarDecoder::didExpandWordsInLastFrame() const {
    // The frames are stored in order of time, so looking at the last element is enough.
    return !linkFrames_.empty() && linkFrames_.back().frame == frameIndex_ - 1;
}

int GrammarDecoder::getActiveNodeN() const {
    int n = 0;
    for (const Ref<GramDecTrellisTree>& tree : activeTrees_) n += tree->getActiveN();
    return n;
}

void GrammarDecoder::print(IWriter* writer) const {
    *writer << "frame" << frameIndex_ << " " << activeTrees_.size() << "/" << trees_.getSize()
            << "active trees\n";
    for (const Ref<GramDecTrellisTree>& tree : activeTrees_) tree->print(writer, hmmSet_.get());
}

}  // namespace QEL
