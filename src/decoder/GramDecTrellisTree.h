#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <span>

#include "base/Heap.h"
#include "base/IndexMap.h"
#include "base/Pair.h"
#include "decoder/CustomAllocPtr.h"
#include "hmm/HmmMultiplexerItem.h"
#include "hmm/HmmSet.h"
#include "hmm/ScoreCache.h"
#include "hmm/TrellisToken.h"

namespace QEL {

class GramDecTrellisTree;
class GrammarDecoder;
class HmmMultiplexerCopy;
class InactiveTrellisTree;
struct GramDecLeaf;
struct GramDecNode;

// The elements of the trees lie in a heap of limited size, each in one block with the array that
// belongs to it. When the heap is full, no element is made (null), and the search goes on without
// it.

namespace detail {

template <class Tail, class Element>
std::span<Tail> tailOf(Element* element, int n) {
    static_assert(sizeof(Element) % alignof(Tail) == 0);
    return {reinterpret_cast<Tail*>(element + 1), static_cast<std::size_t>(n)};
}

template <class Element, class Tail, class... Fields>
Element* makeWithTail(HeapManager& heap, int n, Fields&&... fields) {
    void* block = heap.malloc(sizeof(Element) + static_cast<std::size_t>(n) * sizeof(Tail));
    if (!block) return nullptr;
    auto* element = new (block) Element(std::forward<Fields>(fields)...);
    std::uninitialized_value_construct_n(tailOf<Tail>(element, n).data(), n);
    return element;
}

template <class Element>
void freeElement(Element* element, HeapManager& heap) {
    if (!element) return;
    std::destroy_at(element);
    heap.free(element);
}

/// Removes the elements for which f returns false. The order changes: the last element fills the
/// gap.
template <class T, class F>
void keepIf(Array<T>& list, F f) {
    for (int i = 0; i < list.size();) {
        if (f(list[i])) {
            ++i;
            continue;
        }
        list[i] = list.back();
        list.resize(list.size() - 1);
    }
}

}  // namespace detail

/// An HMM with the best path to each of its states, and the best path out of it. The last sound of
/// a word has one such item for each class of next sounds.
struct GramDecLeafItem {
    explicit GramDecLeafItem(const Hmm* hmm) : hmm(hmm), tokenN(hmm->getStateN() + 1) {}

    std::span<TrellisToken> tokens() { return detail::tailOf<TrellisToken>(this, tokenN); }
    std::span<const TrellisToken> tokens() const {
        return detail::tailOf<const TrellisToken>(this, tokenN);
    }
    bool isActive() const { return tokens()[0].isReachable(); }
    /// Lets a path enter the HMM. Returns whether it is the first path there.
    bool initiate(const TrellisToken& token);
    ModelScore evaluate(const ScoreCache& cache);
    /// Removes the paths when all are worse than the threshold, else asks the cache for the models
    /// of their states. Returns whether paths are left. The cache may be null.
    bool pruneAndRegisterModels(ScoreCache* cache, ModelScore threshold);
    void deactivate();
    TrellisToken getBestTokenWithoutFsmScore() const;
    void print(IWriter* writer, HmmSet* hmmSet) const;

    const Hmm* hmm;  ///< Owned by the decoder's HMM set.
    int tokenN;
};

/// What follows a sound in the tree: the base of all elements but the last ones of words.
struct GramDecElement {
    void appendNode(GramDecNode* node);
    void appendLeaf(GramDecLeaf* leaf);

    GramDecNode* firstChild = nullptr;
    GramDecLeaf* firstLeaf = nullptr;
    GramDecNode* nextSibling = nullptr;
};

/// A sound inside a word, or at its beginning for one class of sounds before it.
struct GramDecNode : GramDecElement, GramDecLeafItem {
    using GramDecLeafItem::GramDecLeafItem;

    void propagate(GrammarDecoder& decoder, GramDecTrellisTree& tree, ModelScore threshold);
    void print(IWriter* writer, HmmSet* hmmSet) const;
};
static_assert(sizeof(GramDecNode) == sizeof(GramDecElement) + sizeof(GramDecLeafItem));

/// The first sound of words. It has one node for each class of sounds before; all of them share
/// what follows.
struct GramDecRoot : GramDecElement {
    GramDecRoot(const HmmMultiplexerItem* item, int rightClass)
        : item(item), rightClass(rightClass) {}

    std::span<GramDecNode*> contextNodes() const {
        return detail::tailOf<GramDecNode*>(const_cast<GramDecRoot*>(this),
                                            item->getValues().size());
    }
    GramDecNode* getNodeForContext(const HmmMultiplexerCopy& copy, int leftClass,
                                   HeapManager& heap);
    void print(IWriter* writer, HmmSet* hmmSet) const;

    const HmmMultiplexerItem* item;
    int rightClass;  ///< The class of this sound, as seen from the word before.
};

/// The last sound of a word.
struct GramDecLeaf {
    GramDecLeaf(const HmmMultiplexerItem* item, int dictX, ModelScore cost)
        : item(item), dictX(dictX), cost(cost) {}

    /// An item for each class of next sounds, null where there is none yet. Empty before the first
    /// path.
    std::span<GramDecLeafItem*> leafItems() const {
        return {items, items ? static_cast<std::size_t>(item->getValues().size()) : 0};
    }
    /// Lets a path enter the leaf. Returns whether it is the first path there.
    bool initiate(GrammarDecoder& decoder, const GramDecTrellisTree& tree,
                  const TrellisToken& token, ModelScore threshold);
    /// Makes the items for all words that may follow in the state. Returns false when there is no
    /// room.
    bool allocLeafItemsForTargetState(GrammarDecoder& decoder, unsigned long long target,
                                      HeapManager& heap);
    /// Writes for each class of next sounds the path out of the word.
    void extractOverflowTokens(TrellisToken* out) const;
    void deactivate();
    bool isActive() const;
    bool hasLeafItems() const;
    TrellisToken getBestTokenWithoutFsmScore() const;
    void print(IWriter* writer, HmmSet* hmmSet) const;

    const HmmMultiplexerItem* item;
    GramDecLeaf* nextSibling = nullptr;
    /// In a block of their own, made when a path comes, since most leaves are never reached.
    GramDecLeafItem** items = nullptr;
    int dictX;
    ModelScore cost;             ///< What a path pays when it enters the leaf.
    bool itemsComplete = false;  ///< Whether there are items for all words that may follow.
};

/// A word of a single sound.
struct GramDecStub {
    GramDecStub(const HmmMultiplexerItem* item, int dictX, ModelScore cost, int rightClass)
        : item(item), dictX(dictX), cost(cost), rightClass(rightClass) {}

    std::span<GramDecLeaf*> contextLeaves() const {
        return detail::tailOf<GramDecLeaf*>(const_cast<GramDecStub*>(this),
                                            item->getValues().size());
    }
    GramDecLeaf* getLeafForContext(const HmmMultiplexerCopy& copy, int leftClass,
                                   HeapManager& heap);
    void print(IWriter* writer, HmmSet* hmmSet) const;

    const HmmMultiplexerItem* item;
    int dictX;
    ModelScore cost;
    int rightClass;
};

void printTokens(IWriter* writer, const TrellisToken* tokens, int n);
/// Writes the names of the HMM's models.
void printHmm(IWriter* writer, HmmSet* hmmSet, const Hmm* hmm);

struct GramDecExpandCandidate {
    ModelScore score;
    GramDecLeaf* leaf;
    GramDecTrellisTree* tree;

    bool operator<(const GramDecExpandCandidate& other) const { return score < other.score; }
};

/// The scores of the best word ends in a frame.
struct GramDecExpandCandidates {
    void clear();
    void offer(const GramDecExpandCandidate& candidate);
    /// Word ends with a worse score than this aren't followed.
    ModelScore getExpandBeam() const;

    int topN = 0;
    ModelScore wordBeamWidth = WORSTSCORE;
    Heap<GramDecExpandCandidate> heap;
    ModelScore bestScore = WORSTSCORE;
};

/// Used while a tree is built: tells which element was made for each node of the template.
class GramDecElementMap {
public:
    void start(int nodeN);
    /// Marks a node for the tree that is being built. Returns false when it was marked before.
    bool mark(int node);
    /// The element of a node, null when there is none. The reference is valid until the next call.
    GramDecElement*& operator()(int node) { return at(node).element; }
    /// The same for one class of first sounds, where words below one root begin differently.
    GramDecElement*& operator()(int node, int rightClass);

    Array<int> path;

private:
    // The stamp tells for which tree a slot was written. So the array needn't be cleared for every
    // tree.
    struct Slot {
        std::uint32_t stamp = 0;
        GramDecElement* element = nullptr;
    };

    Slot& at(int node) {
        Slot& slot = slots_[node];
        if (slot.stamp != stamp_) slot = {stamp_, nullptr};
        return slot;
    }

    Array<Slot> slots_;
    std::uint32_t stamp_ = 0;
    IndexMap<int, LongPair, GramDecElement*> others_;
};

/// The words that may follow in one state of the machine, and the paths through them.
class GramDecTrellisTree : public RefObject {
public:
    GramDecTrellisTree(unsigned long long state, HeapManager& heap) : state(state), heap_(heap) {}
    ~GramDecTrellisTree() override;

    /// Returns false when the heap has no room.
    bool buildNodes(GrammarDecoder& decoder);
    /// Begins all words of the tree behind a word. The word's paths are given by class of next
    /// sounds.
    void initiate(GrammarDecoder& decoder, const HmmMultiplexerItem& item,
                  const TrellisToken* tokens, std::uint32_t linkIndex, int leftClass,
                  ModelScore threshold);
    void pruneAndRegisterModels(ScoreCache* cache, ModelScore threshold);
    /// Takes all paths through a frame and returns the best score.
    ModelScore normalizeAndEvaluate(const ScoreCache& cache, GramDecExpandCandidates& candidates);
    void propagate(GrammarDecoder& decoder, ModelScore threshold);
    void deactivate();
    bool isActive() const { return !activeNodes.empty() || !activeLeaves.empty(); }
    int getActiveN() const { return activeNodes.size() + activeLeaves.size(); }
    void print(IWriter* writer, HmmSet* hmmSet) const;

    /// Calls f(item) for each HMM that has paths.
    template <class F>
    void forEachActive(F f) const {
        for (GramDecNode* node : activeNodes) f(static_cast<GramDecLeafItem&>(*node));
        for (GramDecLeaf* leaf : activeLeaves) {
            for (GramDecLeafItem* item : leaf->leafItems()) {
                if (item) f(*item);
            }
        }
    }

    const unsigned long long state;
    Array<CustomAllocPtr<GramDecRoot>> roots;
    Array<CustomAllocPtr<GramDecStub>> stubs;
    Array<GramDecNode*> activeNodes;
    Array<GramDecLeaf*> activeLeaves;
    Array<GramDecNode*> newNodes;  ///< Nodes that become active with the next frame.
    GramDecNode* bestNode = nullptr;
    GramDecLeaf* bestLeaf = nullptr;
    int idleFrames = 0;

private:
    bool buildNodesForDictX(GrammarDecoder& decoder, int dictX, ModelScore cost);
    GramDecElement* makeRoot(const HmmMultiplexerItem* item, int rightClass);

    HeapManager& heap_;
};

}  // namespace QEL
