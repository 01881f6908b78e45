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

    int frame = INDEXNULL;          ///< The first frame behind the words; none for a free node.
    unsigned int previous = kNone;  ///< The node before this one in the list of the frame.
    unsigned long long state = ~0ULL;
    unsigned short leftContext = 0;  ///< The class of the last sound of the words that end here.
    unsigned char autoPunctIndex = kNoPunct;
    unsigned int fanIn = 0;  ///< How many words begin here.
    unsigned int firstArc = kNone;
    unsigned int next = kNone;  ///< The next node of the same frame, or the next free node.
};

/// A word that ends in a node.
struct DecoderArc {
    int entry = INDEXNULL;
    /// The item of the multiplexer that tells which variant belongs to which next sound.
    int mpx = INDEXNULL;
    /// For each variant the score, and the node where the word began. The lattice owns the memory.
    ArrayRange<TrellisToken> tokens;
    ModelScore cost{0};  ///< What is added to the tokens' scores.
    unsigned int next = DecoderNode::kNone;
    /// The node where the tokens begin, and how many begin there. `startN` is 0 when they begin in
    /// several nodes.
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

    /// Removes all nodes and arcs, but keeps the memory for the next utterance.
    void clear();

    /// Returns the node with this frame, state, left context and punctuation. Makes it if
    /// necessary.
    unsigned int putNode(int frame, unsigned long long state, unsigned short leftContext,
                         int autoPunctIndex);
    unsigned int getNode(int frame, unsigned long long state) const;
    /// Adds a word end. Its tokens are `stride` apart in memory. Throws when more words begin at a
    /// node than can be counted.
    unsigned int putArc(unsigned int node, int entry, int mpx, ModelScore cost,
                        const TrellisToken* tokens, unsigned int n, unsigned int stride);
    /// Like `putArc`, but returns `kNone` instead of throwing.
    unsigned int offerArc(unsigned int node, int entry, int mpx, ModelScore cost,
                          const TrellisToken* tokens, unsigned int n, unsigned int stride);
    /// Removes all nodes where no word begins, except those in `keep`.
    void cleanUp(const Array<bool>& keep);
    /// Removes a node, and the nodes before it that nothing needs any more. Returns 0 when the node
    /// has to stay, else 1.
    int removeNode(unsigned int node, const Array<bool>& keep);
    /// The arc of the best word that ends in the node, before a word that begins with a sound of
    /// the class.
    unsigned int findBestPredecessorArc(unsigned int node, int rightContext,
                                        const HmmMultiplexer& multiplexer, TrellisToken& token,
                                        ModelScore& score) const;

    /// Only the name: the content isn't written.
    String toString(const Dict*) const { return "<Decoder>\n</Decoder>"; }

    /// The latest frame with an entry in `firstNodeOfFrame`, or -1.
    int getLastFrame() const { return firstNodeOfFrame.size() - 1; }

    Array<DecoderNode> nodes;
    Array<unsigned int> firstNodeOfFrame;
    Array<DecoderArc> arcs;

private:
    bool isRemovable(unsigned int node, const Array<bool>& keep) const {
        const DecoderNode& n = nodes[node];
        return n.frame > 0 && n.fanIn == 0 && !keep[node];
    }

    /// A node that is being removed: its present arc, and the next token of that arc.
    struct Removal {
        unsigned int node;
        unsigned int arc;
        int token;
    };

    void freeNode_(unsigned int node);
    void freeArc_(unsigned int arc);
    TrellisToken* takeRoom(int tokenN);

    // Lists the latest frame's nodes in a hash table, since weighted grammars can have thousands.
    // Removed nodes stay in the table until it grows.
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
    /// Nodes that may be removed, since perhaps no word begins there: new ones since the last
    /// clean-up, and those that were kept then.
    Array<unsigned int> loose_;
    unsigned int firstFreeNode_ = kNone;
    unsigned int firstFreeArc_ = kNone;
    Array<Removal> steps_;
    // The memory of the arcs' tokens. Blocks never move.
    Array<Array<TrellisToken>> blocks_;
    // How many blocks are in use. Only the last of them has room left.
    int usedBlockN_ = 0;
    Array<Array<TrellisToken*>> freeRooms_;  // Freed memory of removed arcs, by size.
};

}  // namespace QEL
