#pragma once

#include <bit>

#include "base/Array.h"
#include "hmm/HmmMultiplexer.h"
#include "hmm/TrellisToken.h"

namespace QEL {

class Dict;

/// A place in time where words end, and the state of the search behind them.
struct DecoderNode {
    static constexpr unsigned int kNone = 0xFFFFFF;
    static constexpr int kNoPunct = 255;

    int frame = INDEXNULL;          ///< The first one behind the words; none for a free node.
    unsigned int previous = kNone;  ///< The node whose next one this is.
    unsigned long long state = ~0ULL;
    unsigned short leftContext = 0;  ///< The class of the last unit.
    unsigned char autoPunctIndex = kNoPunct;
    unsigned int fanIn = 0;  ///< Words that begin here.
    unsigned int firstArc = kNone;
    unsigned int next = kNone;  ///< The next node of the frame, or the next free one.
};

/// A word that ends in a node.
struct DecoderArc {
    int entry = INDEXNULL;
    int mpx = INDEXNULL;  ///< Tells which variant a right neighbour needs.
    /// By variant: the score, and the node where the word began. In the room of the lattice.
    ArrayRange<TrellisToken> tokens;
    ModelScore cost{0};  ///< Comes on top of the tokens' scores.
    unsigned int next = DecoderNode::kNone;
    /// The node of all tokens that have one, and how many these are; 0 when they have several.
    unsigned int start = DecoderNode::kNone;
    unsigned int startN = 0;
};

/// All word ends that the search may still come back to.
class DecoderLattice {
public:
    static constexpr unsigned int kNone = DecoderNode::kNone;

    DecoderLattice(int frameCapacity, unsigned int nodeCapacity, unsigned int arcCapacity);
    DecoderLattice(const DecoderLattice&) = delete;
    DecoderLattice(DecoderLattice&&) = default;
    DecoderLattice& operator=(DecoderLattice&&) = default;

    /// Forgets all, but keeps the room for the next utterance.
    void clear();

    /// The node with these keys, made when it is new.
    unsigned int putNode(int frame, unsigned long long state, unsigned short leftContext,
                         int autoPunctIndex);
    unsigned int getNode(int frame, unsigned long long state) const;
    /// The tokens lie `stride` apart. Throws when more words begin at a node than can be counted.
    unsigned int putArc(unsigned int node, int entry, int mpx, ModelScore cost,
                        const TrellisToken* tokens, unsigned int n, unsigned int stride);
    /// The same, but returns `kNone` then.
    unsigned int offerArc(unsigned int node, int entry, int mpx, ModelScore cost,
                          const TrellisToken* tokens, unsigned int n, unsigned int stride);
    /// Frees every node that no word starts from and that is not kept.
    void cleanUp(const Array<bool>& keep);
    /// Those that nothing refers to any more go with it. Returns 0 when the node has to stay,
    /// else 1.
    int removeNode(unsigned int node, const Array<bool>& keep);
    /// The best word before one that begins with the class.
    unsigned int findBestPredecessorArc(unsigned int node, int rightContext,
                                        const HmmMultiplexer& multiplexer, TrellisToken& token,
                                        ModelScore& score) const;

    /// Not its content.
    String toString(const Dict*) const { return "<Decoder>\n</Decoder>"; }

    /// The latest frame that has a place for nodes, or -1.
    int getLastFrame() const { return firstNodeOfFrame.size() - 1; }

    Array<DecoderNode> nodes;
    Array<unsigned int> firstNodeOfFrame;
    Array<DecoderArc> arcs;

private:
    bool isRemovable(unsigned int node, const Array<bool>& keep) const {
        const DecoderNode& n = nodes[node];
        return n.frame > 0 && n.fanIn == 0 && !keep[node];
    }

    /// A node on the way back, the arc of it that is being removed, and the next token to release.
    struct Removal {
        unsigned int node;
        unsigned int arc;
        int token;
    };

    void freeNode_(unsigned int node);
    void freeArc_(unsigned int arc);
    TrellisToken* takeRoom(int tokenN);

    // A hash table of the latest frame's nodes: weighted grammars can have thousands. Removed nodes
    // stay in it until it grows.
    void arrangePlaces(int placeN);
    unsigned int* firstPlace(unsigned long long state, unsigned short leftContext) {
        const auto low = static_cast<std::uint32_t>(state ^ state >> 32);
        const std::uint32_t hash = (low + leftContext * 0x85EBCA6Bu) * 0x9E3779B1u;
        return places_.begin() + (hash >> std::countl_zero(std::uint32_t(places_.size() - 1)));
    }
    unsigned int* nextPlace(unsigned int* place) {
        return ++place == places_.end() ? places_.begin() : place;
    }

    int latestFrame_ = INDEXNULL;
    Array<unsigned int> places_;
    int usedPlaceN_ = 0;
    /// Nodes that no word may start from: those that are new since the last clean-up, and those
    /// that were kept.
    Array<unsigned int> loose_;
    unsigned int firstFreeNode_ = kNone;
    unsigned int firstFreeArc_ = kNone;
    Array<Removal> steps_;
    // Of the arcs' tokens. Blocks stay where they are.
    Array<Array<TrellisToken>> blocks_;
    int usedBlockN_ = 0;                     // The last of these has room left.
    Array<Array<TrellisToken*>> freeRooms_;  // By size.
};

}  // namespace QEL
