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

// The elements of the trees lie in a heap of limited size. Each has an array behind it in the same
// block. A heap without room answers null, and the search does without the element.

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

/// Removes the elements for which f answers false. The last one takes the place of one that goes.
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

/// An HMM with the best path to each of its states and out of it. At the end of a word there is one
/// for each kind of right neighbour.
struct GramDecLeafItem {
    explicit GramDecLeafItem(const Hmm* hmm) : hmm(hmm), tokenN(hmm->getStateN() + 1) {}

    std::span<TrellisToken> tokens() { return detail::tailOf<TrellisToken>(this, tokenN); }
    std::span<const TrellisToken> tokens() const {
        return detail::tailOf<const TrellisToken>(this, tokenN);
    }
    bool isActive() const { return tokens()[0].isReachable(); }
    /// Whether this is the first path in it.
    bool initiate(const TrellisToken& token);
    ModelScore evaluate(const ScoreCache& cache);
    /// Gives up the paths when all are worse than the threshold, else asks for the models of their
    /// states. Whether there are paths left. The cache may be null.
    bool pruneAndRegisterModels(ScoreCache* cache, ModelScore threshold);
    void deactivate();
    TrellisToken getBestTokenWithoutFsmScore() const;
    void print(IWriter* writer, HmmSet* hmmSet) const;

    const Hmm* hmm;  ///< The decoder's set keeps it alive.
    int tokenN;
};

/// What other units may follow.
struct GramDecElement {
    void appendNode(GramDecNode* node);
    void appendLeaf(GramDecLeaf* leaf);

    GramDecNode* firstChild = nullptr;
    GramDecLeaf* firstLeaf = nullptr;
    GramDecNode* nextSibling = nullptr;
};

/// A unit inside of words, or at their beginning for one kind of left neighbour.
struct GramDecNode : GramDecElement, GramDecLeafItem {
    using GramDecLeafItem::GramDecLeafItem;

    void propagate(GrammarDecoder& decoder, GramDecTrellisTree& tree, ModelScore threshold);
    void print(IWriter* writer, HmmSet* hmmSet) const;
};
static_assert(sizeof(GramDecNode) == sizeof(GramDecElement) + sizeof(GramDecLeafItem));

/// The first unit of words. All its nodes share what follows.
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
    int rightClass;  ///< As a neighbour of the word before.
};

/// The last unit of a word.
struct GramDecLeaf {
    GramDecLeaf(const HmmMultiplexerItem* item, int dictX, ModelScore cost)
        : item(item), dictX(dictX), cost(cost) {}

    /// By kind of right neighbour, null where there is none yet. Empty before the first path.
    std::span<GramDecLeafItem*> leafItems() const {
        return {items, items ? static_cast<std::size_t>(item->getValues().size()) : 0};
    }
    /// Whether this is the first path in it.
    bool initiate(GrammarDecoder& decoder, const GramDecTrellisTree& tree,
                  const TrellisToken& token, ModelScore threshold);
    /// Makes the items for all that may follow in the state. False when there is no room.
    bool allocLeafItemsForTargetState(GrammarDecoder& decoder, unsigned long long target,
                                      HeapManager& heap);
    /// Writes the paths out of the word by right neighbour.
    void extractOverflowTokens(TrellisToken* out) const;
    void deactivate();
    bool isActive() const;
    bool hasLeafItems() const;
    TrellisToken getBestTokenWithoutFsmScore() const;
    void print(IWriter* writer, HmmSet* hmmSet) const;

    const HmmMultiplexerItem* item;
    GramDecLeaf* nextSibling = nullptr;
    GramDecLeafItem** items = nullptr;  ///< Of their own, since most leaves are never reached.
    int dictX;
    ModelScore cost;             ///< What a path pays that enters the leaf.
    bool itemsComplete = false;  ///< Whether there are items for all that may follow.
};

/// A word of a single unit.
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
/// The names of its models.
void printHmm(IWriter* writer, HmmSet* hmmSet, const Hmm* hmm);

struct GramDecExpandCandidate {
    ModelScore score;
    GramDecLeaf* leaf;
    GramDecTrellisTree* tree;

    bool operator<(const GramDecExpandCandidate& other) const { return score < other.score; }
};

/// The best word ends of a frame.
struct GramDecExpandCandidates {
    void clear();
    void offer(const GramDecExpandCandidate& candidate);
    /// The worst score with which a word end is followed.
    ModelScore getExpandBeam() const;

    int topN = 0;
    ModelScore wordBeamWidth = WORSTSCORE;
    Heap<GramDecExpandCandidate> heap;
    ModelScore bestScore = WORSTSCORE;
};

/// While a tree is built, the elements that it has for the nodes of the template.
class GramDecElementMap {
public:
    void start(int nodeN);
    /// False when the node has been marked for this tree.
    bool mark(int node);
    /// The place of the element, null when there is none. Valid until the next call.
    GramDecElement*& operator()(int node) { return at(node).element; }
    /// The same for words that begin unlike others below the same root.
    GramDecElement*& operator()(int node, int rightClass);

    Array<int> path;

private:
    // Stamps keep the array from being cleared for every tree.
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

/// The words that may follow in a state of the machine, and the paths in them.
class GramDecTrellisTree : public RefObject {
public:
    GramDecTrellisTree(unsigned long long state, HeapManager& heap) : state(state), heap_(heap) {}
    ~GramDecTrellisTree() override;

    /// False when the heap has no room.
    bool buildNodes(GrammarDecoder& decoder);
    /// Begins all words behind one that has left these paths, by right neighbour.
    void initiate(GrammarDecoder& decoder, const HmmMultiplexerItem& item,
                  const TrellisToken* tokens, std::uint32_t linkIndex, int leftClass,
                  ModelScore threshold);
    void pruneAndRegisterModels(ScoreCache* cache, ModelScore threshold);
    /// The best score.
    ModelScore normalizeAndEvaluate(const ScoreCache& cache, GramDecExpandCandidates& candidates);
    void propagate(GrammarDecoder& decoder, ModelScore threshold);
    void deactivate();
    bool isActive() const { return !activeNodes.empty() || !activeLeaves.empty(); }
    int getActiveN() const { return activeNodes.size() + activeLeaves.size(); }
    void print(IWriter* writer, HmmSet* hmmSet) const;

    /// Calls f(item) for each HMM with paths.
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
    Array<GramDecNode*> newNodes;  ///< Active from the next frame on.
    GramDecNode* bestNode = nullptr;
    GramDecLeaf* bestLeaf = nullptr;
    int idleFrames = 0;

private:
    bool buildNodesForDictX(GrammarDecoder& decoder, int dictX, ModelScore cost);
    GramDecElement* makeRoot(const HmmMultiplexerItem* item, int rightClass);

    HeapManager& heap_;
};

}  // namespace QEL
