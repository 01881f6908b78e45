// Lattices: which other words the decoder may have heard.

#include <algorithm>

#include "decoder/Decoder.h"
#include "lattice/LatticeIterator.h"

namespace QEL {

/// Builds a word lattice from the last frame to the first. Total costs are raw numbers, counted
/// from the start of the utterance.
class Decoder::LatticeMaker {
public:
    // A lower mode keeps more nodes apart. Mode 0 tells them apart by state and left context, 1 by
    // state alone, 3 by left context alone, and 2 by neither, so that decoder nodes which differ
    // only in these fall into one lattice node.
    LatticeMaker(const Decoder& decoder, int mode)
        : decoder_(decoder),
          hasState_(mode <= 1),
          hasLeftContext_(mode <= 0 || mode == 3),
          lattice_(new Lattice(decoder.dict_.get())) {}

    /// Adds the words of all paths that end in the frame and cost no more than the limit.
    void makeAll(int lastFrame, ModelScore weight, long long limit);
    // Follows the single path that leads to this end, so the lattice becomes a chain without
    // alternatives.
    void makeBest(const Backtrace& end);
    Ref<Lattice> get() const { return lattice_; }

private:
    // So high that a node from which no way to the end is known exceeds the limit, yet low enough
    // that ordinary costs can be added without overflow.
    static constexpr long long kNever = 1LL << 62;

    /// Data of a node of the lattice.
    struct Boundary {
        // Final once all later frames are done, since only words that begin at this node lower it.
        long long toEnd = kNever;  // The lowest cost from this node to the end.
        // The node of the decoder that was looked up last, and the lowest total cost up to it.
        unsigned int start = DecoderNode::kNone;
        // One lattice node can stand for several decoder nodes with different totals, so this
        // holds only for `start`.
        long long before = 0;
    };

    // Real classes are counted from 0, so their number itself is free to stand for a next sound
    // that isn't known, as behind the last word.
    int unknownClass() const {
        return decoder_.trellisTree_->multiplexer->rightProjector->getClassN();
    }
    // An arc has its tokens by slot, not by class: classes of next sounds that share a slot share
    // a token.
    const TrellisToken& tokenOf(const DecoderArc& arc, int rightClass) const {
        const HmmMultiplexerItem& item = decoder_.trellisTree_->multiplexer->at(arc.mpx);
        return arc.tokens[item.getClassSlots()[rightClass]];
    }
    unsigned short leftContextOf(const DecoderNode& node) const {
        return hasLeftContext_ ? node.leftContext : InstIndexNULL;
    }
    int putNode(const DecoderNode& node, int rightClass);
    long long totalBefore(Boundary& boundary, unsigned int start, int firstClass) const;
    void putEnds(const DecoderNode& node, ModelScore weight, long long limit);
    bool goesOnAlike(int node, int leftClass, int otherClass) const;
    bool isSame(int node, const DecoderNode& end) const;
    void putWordsBefore(int to, const DecoderNode& end, long long limit);
    void putWordsBefore(int to, long long limit);
    void putArc(int from, int entry, bool isFiller, ModelScore score, ModelScore cost, int to);
    void putWord(int from, int to, int entry, ModelScore score, const WordCost& cost,
                 const DecoderNode& end);

    const Decoder& decoder_;
    const bool hasState_;
    const bool hasLeftContext_;
    Ref<Lattice> lattice_;
    Array<Boundary> boundaries_;  // By node of the lattice.
};

// The right class is part of what identifies a node, so one decoder node can become several
// lattice nodes, one for each first sound of the words behind it. `boundaries_` may grow here, so
// references into it must not be held across a call.
int Decoder::LatticeMaker::putNode(const DecoderNode& node, int rightClass) {
    const int i = lattice_->putNode(node.frame, hasState_ ? node.state : FSMSTATENULL,
                                    static_cast<unsigned short>(rightClass), leftContextOf(node),
                                    decoder_.punctuationOf(node));
    if (i >= boundaries_.size()) boundaries_.resize(i + 1);
    return i;
}

// The start alone is enough as a key, because a boundary belongs to one lattice node and is asked
// with that node's own class. A start without a predecessor is the beginning of the utterance,
// where the total is 0.
long long Decoder::LatticeMaker::totalBefore(Boundary& boundary, unsigned int start,
                                             int firstClass) const {
    if (boundary.start != start) {
        const Backtrace word = decoder_.predecessor(start, firstClass);
        boundary.start = start;
        boundary.before = word.exists() ? decoder_.totalAt(word.frame, word.score) : 0;
    }
    return boundary.before;
}

void Decoder::LatticeMaker::putArc(int from, int entry, bool isFiller, ModelScore score,
                                   ModelScore cost, int to) {
    // A cost belongs to the score it was found with, so it is compared only if the arc that comes
    // back has this score.
    LatticeArc& arc =
        lattice_->arcAt(lattice_->putArc(from, entry, isFiller, score, cost, to, false));
    // When several arcs have the word, the cheapest one counts.
    if (arc.score == score) arc.cost = min(arc.cost, cost);
}

// Puts one arc with both costs added up, or two arcs if punctuation behind the word is to be
// shown: the word leads to a node in between, and the punctuation from there to `to`.
void Decoder::LatticeMaker::putWord(int from, int to, int entry, ModelScore score,
                                    const WordCost& cost, const DecoderNode& end) {
    const bool isFiller = decoder_.trellisTree_->isFiller(entry);
    const int punctuation = decoder_.punctuationOf(end);
    if (punctuation == INDEXNULL || !decoder_.emitAutoPunct) {
        putArc(from, entry, isFiller, score, cost.word + cost.punctuation, to);
        return;
    }
    // It lies in the same frame as `to` and takes over its right class, but has no punctuation,
    // which keeps the two nodes apart.
    const int between = lattice_->putNode(end.frame, cost.state, lattice_->nodeAt(to).inst,
                                          leftContextOf(end), INDEXNULL);
    // This node doesn't come from the method of this class that also grows the array, so the array
    // has to grow here, too.
    if (between >= boundaries_.size()) boundaries_.resize(between + 1);
    putArc(from, entry, isFiller, score, cost.word, between);
    lattice_->putArc(between, punctuation, false, ModelScore(0), cost.punctuation, to, true);
}

void Decoder::LatticeMaker::putEnds(const DecoderNode& node, ModelScore weight, long long limit) {
    // A state in which the utterance can't end has the worst cost, and its words are left out.
    const ModelScore finalCost = decoder_.weightedFinalCost(weight, node.state);
    if (finalCost >= WORSTSCORE) return;
    for (unsigned int a = node.firstArc; a != DecoderNode::kNone;
         a = decoder_.lattice_.arcs[a].next) {
        const DecoderArc& arc = decoder_.lattice_.arcs[a];
        const TrellisToken& token = tokenOf(arc, unknownClass());
        if (!token.isReachable()) continue;
        const long long total = decoder_.totalAt(node.frame, token.score) + arc.cost.raw();
        if (total + finalCost.raw() > limit) continue;
        const int end = putNode(node, unknownClass());
        // Nodes with different states may share this lattice node, and several arcs may reach it,
        // so the lowest final cost is kept.
        lattice_->nodeAt(end).cost = min(lattice_->nodeAt(end).cost, finalCost);
        boundaries_[end].toEnd = std::min<long long>(boundaries_[end].toEnd, finalCost.raw());
    }
}

/// Whether the next words have the same HMMs behind a sound of either class.
bool Decoder::LatticeMaker::goesOnAlike(int node, int leftClass, int otherClass) const {
    for (int a = lattice_->nodeAt(node).firstArc; a != LatticeIndexNULL;
         a = lattice_->arcAt(a).next) {
        const LatticeArc& arc = lattice_->arcAt(a);
        if (arc.isAutoPunct) {
            // Punctuation is not spoken, so the words behind it count.
            if (!goesOnAlike(arc.to, leftClass, otherClass)) return false;
            continue;
        }
        // Only the HMMs of the next word's first sound are compared. If classes 4 and 9 both have
        // slot 2 there, the word fits behind either; one word with different slots is enough to
        // refuse.
        const int first = decoder_.hmmDict_->getHmmArrayFirst(arc.word);
        const Array<unsigned short>& slots =
            decoder_.trellisTree_->multiplexer->at(first).getClassSlots();
        if (slots[leftClass] != slots[otherClass]) return false;
    }
    // A node without arcs also gets here: nothing follows it that could differ.
    return true;
}

/// Whether words that end in this node of the decoder may lead to this node of the lattice.
bool Decoder::LatticeMaker::isSame(int node, const DecoderNode& end) const {
    const LatticeNode& n = lattice_->nodeAt(node);
    if (n.autoPunctTokenIndex != decoder_.punctuationOf(end)) return false;
    if (hasState_ && n.state != end.state) return false;
    // Another left context does no harm if the next words use the same HMMs behind it, since their
    // scores then hold for both.
    return !hasLeftContext_ || n.final == end.leftContext ||
           goesOnAlike(node, n.final, end.leftContext);
}

void Decoder::LatticeMaker::putWordsBefore(int to, const DecoderNode& end, long long limit) {
    const int rightClass = lattice_->nodeAt(to).inst;
    // Copied rather than referenced, since putting nodes below may move the array.
    const long long toEnd = boundaries_[to].toEnd;
    for (unsigned int a = end.firstArc; a != DecoderNode::kNone;
         a = decoder_.lattice_.arcs[a].next) {
        const DecoderArc& arc = decoder_.lattice_.arcs[a];
        const TrellisToken& token = tokenOf(arc, rightClass);
        if (!token.isReachable()) continue;
        const long long spoken = decoder_.totalAt(end.frame, token.score);
        const long long total = spoken + arc.cost.raw() + toEnd;
        // The whole path counts, not just the word: with 950 up to here, 60 for the arc and 100 to
        // the end, the total is 1110, which a limit of 1100 refuses.
        if (total > limit) continue;
        const DecoderNode& start = decoder_.lattice_.nodes[token.index()];
        // The first sound of this word is the next sound for the word before it, so it becomes the
        // right class of the node where this word starts.
        const int firstClass = decoder_.firstClassOf(arc.entry);
        const int from = putNode(start, firstClass);
        const long long before = totalBefore(boundaries_[from], token.index(), firstClass);
        // The total minus the part before the node is the cost from the node to the end. With a
        // total of 980 and 400 before it, 580 remain.
        boundaries_[from].toEnd = std::min(boundaries_[from].toEnd, total - before);
        // The word's own score is the difference of two totals from the start of the utterance.
        // These are 64-bit numbers, so the result has to be brought into the range of a score.
        putWord(from, to, arc.entry, ScoreBase::limit(spoken - before),
                decoder_.costOf(start, arc, end), end);
    }
}

void Decoder::LatticeMaker::putWordsBefore(int to, long long limit) {
    const DecoderLattice& words = decoder_.lattice_;
    for (unsigned int n = words.firstNodeOfFrame[lattice_->nodeAt(to).frame];
         n != DecoderNode::kNone; n = words.nodes[n].next) {
        if (isSame(to, words.nodes[n])) putWordsBefore(to, words.nodes[n], limit);
    }
}

// First puts the possible ends, then goes back frame by frame. Words that end in a frame are put
// only after those that begin there, so the cost to the end is known by then.
void Decoder::LatticeMaker::makeAll(int lastFrame, ModelScore weight, long long limit) {
    const DecoderLattice& words = decoder_.lattice_;
    for (unsigned int n = words.firstNodeOfFrame[lastFrame]; n != DecoderNode::kNone;
         n = words.nodes[n].next) {
        putEnds(words.nodes[n], weight, limit);
    }
    for (int frame = lattice_->getFrameN() - 1; frame > 0; --frame) {
        // The list is made before the loop adds nodes between words and punctuation: these have all
        // their words already.
        const Ref<LatticeNodeIterator> nodes = lattice_->nodesAt(frame);
        // Nodes before punctuation come first, since what follows a node decides which words can
        // lead to it.
        for (const bool isPunctuated : {true, false}) {
            for (nodes->setIndex(0); !nodes->isNull(); nodes->next()) {
                if ((nodes->getNode().autoPunctTokenIndex != INDEXNULL) != isPunctuated) continue;
                putWordsBefore(nodes->getNodeIndex(), limit);
            }
        }
    }
}

void Decoder::LatticeMaker::makeBest(const Backtrace& end) {
    int to = putNode(decoder_.lattice_.nodes[end.node], unknownClass());
    lattice_->nodeAt(to).cost = end.finalCost;
    // The words come from the last to the first, since each one is joined to the start of the word
    // put before it.
    for (const Backtrace& word : decoder_.wordsUpTo(end)) {
        const DecoderArc& arc = decoder_.lattice_.arcs[word.arc];
        const DecoderNode& start = decoder_.startOf(word);
        const int firstClass = decoder_.firstClassOf(arc.entry);
        const int from = putNode(start, firstClass);
        const long long before = totalBefore(boundaries_[from], word.token.index(), firstClass);
        const DecoderNode& node = decoder_.lattice_.nodes[word.node];
        WordCost cost = decoder_.costOf(start, arc, node);
        // A word and its punctuation together never cost less than 0.
        if (node.autoPunctIndex != DecoderNode::kNoPunct && decoder_.emitAutoPunct) {
            // With 5 for the word and -8 for the punctuation, the latter becomes -5, and the sum
            // is 0.
            cost.punctuation = max(cost.punctuation, -cost.word);
        }
        putWord(from, to, arc.entry,
                ScoreBase::limit(decoder_.totalAt(word.frame, word.token.score) - before), cost,
                node);
        to = from;
    }
}

Ref<Lattice> Decoder::lattice(ModelScore weight, ModelScore beam, int mode, int frameN) const {
    LatticeMaker maker(*this, mode);
    const Backtrace end = findBestFinalArc(weight, frameN);
    if (end.exists()) {
        // The limit lies a beam above the total of the best end, so it moves with the length and
        // cost of the utterance. Without any end, the lattice stays empty.
        maker.makeAll(end.frame, weight, totalAt(end.frame, end.score) + beam.raw());
    }
    return maker.get();
}

Ref<Lattice> Decoder::top1Lattice(ModelScore weight) const {
    LatticeMaker maker(*this, 0);
    const Backtrace end = findBestFinalArc(weight, -1);
    if (end.exists()) maker.makeBest(end);
    return maker.get();
}

}  // namespace QEL
