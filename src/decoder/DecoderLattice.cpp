#include "decoder/DecoderLattice.h"

#include <algorithm>
#include <utility>

#include "base/Exception.h"

namespace QEL {

namespace {

constexpr unsigned int kMaxFanIn = 0xFFFFFF;
/// The memory for an arc's tokens is a multiple of this many tokens, so that other arcs can use it
/// later.
constexpr int kRoomStep = 8;
constexpr int kBlockSize = 2048;
constexpr int kFewPlaces = 64;

/// How many times `kRoomStep` tokens an arc with `tokenN` needs.
int sizeOfRoom(int tokenN) { return (tokenN + kRoomStep - 1) / kRoomStep; }

/// The node where a path began, or none. A dead path may still name a node that was removed.
unsigned int startOf(const TrellisToken& token) {
    return token.isReachable() ? token.index() : DecoderNode::kNone;
}

/// Calls f(node, n) for each node where n tokens of an arc begin.
template <class F>
void forEachStart(const DecoderArc& arc, F f) {
    if (arc.start == DecoderNode::kNone) return;
    if (arc.startN > 0) return f(arc.start, arc.startN);
    for (const TrellisToken& token : arc.tokens) {
        if (startOf(token) != DecoderNode::kNone) f(startOf(token), 1u);
    }
}

}  // namespace

DecoderLattice::DecoderLattice(int frameCapacity, unsigned int nodeCapacity,
                               unsigned int arcCapacity) {
    firstNodeOfFrame.ensureCapacity(static_cast<std::size_t>(frameCapacity));
    nodes.ensureCapacity(nodeCapacity);
    arcs.ensureCapacity(arcCapacity);
}

void DecoderLattice::clear() {
    nodes.resize(0);
    firstNodeOfFrame.resize(0);
    arcs.resize(0);
    latestFrame_ = INDEXNULL;
    loose_.resize(0);
    firstFreeNode_ = firstFreeArc_ = kNone;
    for (Array<TrellisToken>& block : blocks_) block.resize(0);
    usedBlockN_ = 0;
    for (Array<TrellisToken*>& rooms : freeRooms_) rooms.resize(0);
}

unsigned int DecoderLattice::putNode(int frame, unsigned long long state,
                                     unsigned short leftContext, int autoPunctIndex) {
    if (autoPunctIndex < 0 || autoPunctIndex > 255) {
        QEL_THROW(IllegalArgumentException,
                  "Illegal autopunct token index (req: 0 <= index < 256)");
    }
    if (frame >= firstNodeOfFrame.size()) firstNodeOfFrame.resize_(frame + 1, kNone);
    const unsigned int first = firstNodeOfFrame[frame];
    if (first == kNone) {
        latestFrame_ = frame;
        arrangePlaces(kFewPlaces);
    } else if (frame == latestFrame_ && 2 * usedPlaceN_ >= places_.size()) {
        arrangePlaces(2 * places_.size());
    }
    const auto isWanted = [&](const DecoderNode& node) {
        return node.state == state && node.leftContext == leftContext &&
               node.autoPunctIndex == autoPunctIndex && node.frame == frame;
    };
    unsigned int* place = nullptr;
    if (frame == latestFrame_) {
        place = firstPlace(state, leftContext);
        for (; *place != kNone; place = nextPlace(place)) {
            if (isWanted(nodes[*place])) return *place;
        }
    } else {
        for (unsigned int n = first; n != kNone; n = nodes[n].next) {
            if (isWanted(nodes[n])) return n;
        }
    }
    unsigned int n = firstFreeNode_;
    if (n != kNone) {
        firstFreeNode_ = nodes[n].next;
    } else {
        n = static_cast<unsigned int>(nodes.size());
        if (n >= kNone) QEL_THROW(Exception, "DecoderLattice: too many nodes");
        nodes.pushBack(DecoderNode());
    }
    nodes[n] = {.frame = frame,
                .state = state,
                .leftContext = leftContext,
                .autoPunctIndex = static_cast<unsigned char>(autoPunctIndex),
                .next = first};
    if (first != kNone) nodes[first].previous = n;
    firstNodeOfFrame[frame] = n;
    loose_.pushBack(n);
    if (place) {
        *place = n;
        ++usedPlaceN_;
    }
    return n;
}

void DecoderLattice::arrangePlaces(int placeN) {
    places_.resize(0);
    places_.resize_(placeN, kNone);
    usedPlaceN_ = 0;
    for (unsigned int n = firstNodeOfFrame[latestFrame_]; n != kNone; n = nodes[n].next) {
        unsigned int* place = firstPlace(nodes[n].state, nodes[n].leftContext);
        while (*place != kNone) place = nextPlace(place);
        *place = n;
        ++usedPlaceN_;
    }
}

unsigned int DecoderLattice::getNode(int frame, unsigned long long state) const {
    if (frame < 0 || frame >= firstNodeOfFrame.size()) return kNone;
    unsigned int n = firstNodeOfFrame[frame];
    while (n != kNone && nodes[n].state != state) n = nodes[n].next;
    return n;
}

unsigned int DecoderLattice::putArc(unsigned int node, int entry, int mpx, ModelScore cost,
                                    const TrellisToken* tokens, unsigned int n,
                                    unsigned int stride) {
    const unsigned int a = offerArc(node, entry, mpx, cost, tokens, n, stride);
    if (a == kNone) QEL_THROW(Exception, "DecoderNode fan in overflow");
    return a;
}

unsigned int DecoderLattice::offerArc(unsigned int node, int entry, int mpx, ModelScore cost,
                                      const TrellisToken* tokens, unsigned int n,
                                      unsigned int stride) {
    unsigned int a = firstFreeArc_;
    if (a != kNone) {
        firstFreeArc_ = arcs[a].next;
    } else {
        a = static_cast<unsigned int>(arcs.size());
        if (a >= kNone) QEL_THROW(Exception, "DecoderLattice: too many arcs");
        arcs.pushBack(DecoderArc());
    }
    DecoderArc& arc = arcs[a];
    TrellisToken* const copied = takeRoom(static_cast<int>(n));
    arc.tokens = {copied, copied + n};
    if (stride == 1) {
        std::copy_n(tokens, n, copied);
    } else {
        for (unsigned int i = 0; i < n; ++i) copied[i] = tokens[i * stride];
    }
    // Reads the original tokens: reading the copy right after writing it would make the processor
    // wait.
    unsigned int start = kNone;
    for (unsigned int i = 0; i < n; ++i) start = std::min(start, startOf(tokens[i * stride]));
    unsigned int startN = 0;
    unsigned int noneN = 0;
    for (unsigned int i = 0; i < n; ++i) {
        startN += startOf(tokens[i * stride]) == start;
        noneN += startOf(tokens[i * stride]) == kNone;
    }
    arc.start = start;
    arc.startN = start == kNone || startN + noneN == n ? startN : 0;
    bool isFull = false;
    forEachStart(
        arc, [&](unsigned int from, unsigned int) { isFull |= nodes[from].fanIn >= kMaxFanIn; });
    if (isFull) {
        freeArc_(a);
        return kNone;
    }
    forEachStart(arc, [&](unsigned int from, unsigned int tokenN) { nodes[from].fanIn += tokenN; });
    arc.entry = entry;
    arc.mpx = mpx;
    arc.cost = cost;
    arc.next = nodes[node].firstArc;
    nodes[node].firstArc = a;
    return a;
}

TrellisToken* DecoderLattice::takeRoom(int tokenN) {
    const int size = sizeOfRoom(tokenN);
    if (size < freeRooms_.size() && !freeRooms_[size].empty()) return freeRooms_[size].takeBack();
    const int roomN = size * kRoomStep;
    const auto hasRoom = [&](const Array<TrellisToken>& block) {
        return block.capacity() - block.size() >= roomN;
    };
    if (usedBlockN_ == 0 || !hasRoom(blocks_[usedBlockN_ - 1])) {
        // Blocks that the last utterance has left may be too small for a word with many tokens.
        while (usedBlockN_ < blocks_.size() && !hasRoom(blocks_[usedBlockN_])) ++usedBlockN_;
        if (usedBlockN_ == blocks_.size()) {
            Array<TrellisToken> block;
            block.ensureCapacity(static_cast<std::size_t>(std::max(roomN, kBlockSize)));
            blocks_.pushBack(std::move(block));
        }
        ++usedBlockN_;
    }
    return blocks_[usedBlockN_ - 1].extend_(roomN);
}

void DecoderLattice::freeArc_(unsigned int arc) {
    const ArrayRange<TrellisToken> tokens = std::exchange(arcs[arc].tokens, {});
    const int size = sizeOfRoom(tokens.size());
    if (size >= freeRooms_.size()) freeRooms_.resize(size + 1);
    freeRooms_[size].pushBack(const_cast<TrellisToken*>(tokens.begin()));
    arcs[arc].next = firstFreeArc_;
    firstFreeArc_ = arc;
}

void DecoderLattice::freeNode_(unsigned int node) {
    const DecoderNode& old = nodes[node];
    (old.previous == kNone ? firstNodeOfFrame[old.frame] : nodes[old.previous].next) = old.next;
    if (old.next != kNone) nodes[old.next].previous = old.previous;
    nodes[node] = DecoderNode();
    nodes[node].next = firstFreeNode_;
    firstFreeNode_ = node;
}

int DecoderLattice::removeNode(unsigned int node, const Array<bool>& keep) {
    if (!isRemovable(node, keep)) return 0;
    // Removes the words before as well. This is a loop, since recursion could be as deep as an
    // utterance is long.
    steps_.resize(0);
    steps_.pushBack({node, nodes[node].firstArc, 0});
    while (!steps_.empty()) {
        Removal& step = steps_.back();
        if (step.arc == kNone) {
            freeNode_(step.node);
            steps_.resize(steps_.size() - 1);
            continue;
        }
        const DecoderArc& arc = arcs[step.arc];
        if (step.token == arc.tokens.size()) {
            const unsigned int next = arc.next;
            freeArc_(step.arc);
            step.arc = next;
            step.token = 0;
            continue;
        }
        // Mostly all tokens begin in the same node.
        const bool isSame = arc.startN > 0;
        const unsigned int from = isSame ? arc.start : startOf(arc.tokens[step.token]);
        const unsigned int tokenN = isSame ? arc.startN : 1;
        step.token = isSame ? arc.tokens.size() : step.token + 1;
        if (from == kNone) continue;
        nodes[from].fanIn -= std::min(nodes[from].fanIn, tokenN);
        if (isRemovable(from, keep)) {
            steps_.pushBack({from, nodes[from].firstArc, 0});
        } else if (nodes[from].fanIn == 0) {
            loose_.pushBack(from);
        }
    }
    return 1;
}

void DecoderLattice::cleanUp(const Array<bool>& keep) {
    // An utterance of hours has many nodes that stay, so only the loose ones are looked at if they
    // are few.
    constexpr int kScanned = 16;
    Array<unsigned int> loose = std::exchange(loose_, {});
    const auto tryToRemove = [&](unsigned int n) {
        if (removeNode(n, keep) == 0 && nodes[n].frame > 0 && nodes[n].fanIn == 0) {
            loose_.pushBack(n);
        }
    };
    // Nodes are removed in the order of their numbers, since this decides which numbers new nodes
    // get.
    if (loose.size() > nodes.size() / kScanned) {
        for (int n = 1; n < nodes.size(); ++n) tryToRemove(static_cast<unsigned int>(n));
        return;
    }
    std::sort(loose.begin(), loose.end());
    const unsigned int* const end = std::unique(loose.begin(), loose.end());
    for (const unsigned int* n = loose.begin(); n != end; ++n) {
        if (*n > 0) tryToRemove(*n);
    }
}

unsigned int DecoderLattice::findBestPredecessorArc(unsigned int node, int rightContext,
                                                    const HmmMultiplexer& multiplexer,
                                                    TrellisToken& token, ModelScore& score) const {
    unsigned int best = kNone;
    score = WORSTSCORE;
    for (unsigned int a = nodes[node].firstArc; a != kNone; a = arcs[a].next) {
        const DecoderArc& arc = arcs[a];
        const TrellisToken& t = arc.tokens[multiplexer.at(arc.mpx).getClassSlots()[rightContext]];
        if (!t.isReachable() || arc.cost + t.score >= score) continue;
        best = a;
        token = t;
        score = arc.cost + t.score;
    }
    return best;
}

}  // namespace QEL
