#pragma once

#include <optional>

#include "base/Heap.h"
#include "base/IndexPriorityQueue.h"
#include "base/NarrowArray.h"
#include "decoder/ActiveTrellisLeafs.h"
#include "decoder/ActiveTrellisNodes.h"
#include "decoder/ActiveTrellisRoots.h"
#include "decoder/DecoderLattice.h"
#include "decoder/FsmTrellis.h"
#include "decoder/KnownWords.h"
#include "decoder/ScoreBase.h"
#include "decoder/TrellisCostCache.h"
#include "decoder/TrellisLimits.h"
#include "decoder/WordArc.h"
#include "decoder/WordEndPaths.h"
#include "hmm/HmmDict.h"
#include "hmm/ScoreCache.h"
#include "modeler/FastMatch.h"

namespace QEL {

class TrellisTree;
class TrellisNodeIterator;
class TrellisLeafIterator;
class TrellisRootIterator;
class TrellisStubIterator;

/// The word ends of a frame, the best one first.
struct TrellisTransitionKey {
    unsigned int node;
    unsigned int arc;
};
using TrellisTransitionQueue = IndexPriorityQueue<int, TrellisTransitionKey, ModelScore>;

/// The elements that follow one, side by side.
struct TrellisChildren {
    int first = 0;
    int n = 0;
};

/// The first sound of words that begin alike. Its HMM hangs on the word before. While it is active,
/// the tree has its paths.
struct TrellisRoot {
    TrellisRoot(int mpx, ModelScore cost) : mpx(mpx), cost(cost) {}

    String toString() const;
    String toString(const TrellisTree& tree) const;

    int mpx;
    int firstLeaf = INDEXNULL;
    int firstChild = INDEXNULL;
    TrellisChildren children;
    TrellisChildren leafs;
    std::uint32_t childPosition = 0;  ///< Of the first child in the look-ahead.
    ModelScore cost;                  ///< The lowest of all words below.
    TrellisCostIndex costIndex;
};

/// A sound inside words. While it is active, the tree has its paths.
struct TrellisNode {
    TrellisNode(const Ref<Hmm>& hmm, int hmmPlace, ModelScore cost)
        : cost(cost), hmmPlace(hmmPlace), hmm(hmm) {}

    String toString() const;
    String toString(const TrellisTree& tree) const;
    /// A row of tokens.
    String toString(int row, const TrellisTree& tree) const;

    ModelScore cost;
    TrellisCostIndex costIndex;
    int firstLeaf = INDEXNULL;
    int firstChild = INDEXNULL;
    int nextSibling = INDEXNULL;
    TrellisChildren children;
    TrellisChildren leafs;
    std::uint32_t childPosition = 0;  ///< Of the first child in the look-ahead.
    int hmmPlace;                     ///< Among the HMMs of the tree.
    Ref<const Hmm> hmm;
};

/// The last sound of a word. Its HMM hangs on the word behind, so there is a path for each. While
/// it is active, the tree has them.
struct TrellisLeaf {
    int entry;
    unsigned int vocabIndex;
    int mpx;
    int root = INDEXNULL;  ///< Where the word begins.
    int fastMatchIndex = INDEXNULL;
    unsigned short leftClass = 0;  ///< Of the last sound, for the word behind.
    bool filler = false;
    std::uint32_t costPosition = 0;  ///< That of the element before it.
    int nextLeaf = INDEXNULL;
    ModelScore cost{0};

    String toString() const;
    String toString(const TrellisTree& tree) const;
    String toString(int item, const TrellisTree& tree) const;
};

struct TrellisStubItem {
    static constexpr int kNone = 0xFFFF;

    unsigned long long state = FSMSTATENULL;
    int mpx = kNone;   ///< The variant for the word before.
    int slot = kNone;  ///< Its tokens there.
    unsigned long long targetState = FSMSTATENULL;
    ModelScore cost{0};
    ModelScore score = WORSTSCORE;
    bool areAllReached = false;
    WordEndPaths::OpenStates open = WordEndPaths::kAllOpen;
};

/// The tokens of a stub for one kind of left neighbour. Slots that became free are used again.
struct StubItem {
    Ref<const WordEndPaths> paths;
    int freeSlot = TrellisStubItem::kNone;
    Array<int> slotOwner{};  ///< By slot the item, or the next free slot.
    Array<TrellisToken> tokens{};

    TrellisToken* tokensOf(int slot) { return tokens.data() + slot * paths->getTokenN(); }
    const TrellisToken* tokensOf(int slot) const {
        return tokens.data() + slot * paths->getTokenN();
    }
    int put(int item);
    void giveBack(int slot) {
        slotOwner[slot] = freeSlot;
        freeSlot = slot;
    }
};

/// A word of a single sound, whose HMM hangs on both neighbours.
struct TrellisStub {
    int replaceAt(int item, unsigned long long state, int mpx, ModelScore score);
    String toString() const;
    String toString(const TrellisTree& tree) const;
    String toString(int item, const TrellisTree& tree) const;

    int entry;
    unsigned int vocabIndex;
    int mpx;
    unsigned short leftClass = 0;  ///< For the word behind.
    bool filler = false;
    int frame = INDEXNULL;
    ModelScore cost{0};
    ModelScore bestScore = WORSTSCORE;
    Array<TrellisStubItem> items{};
    Array<StubItem> variants{};
    Ref<Hmm> wildcardHmm{};  ///< Only of the word "%wildcard".
};

/// Marks lattice nodes that active paths come from.
class DecoderNodesContainer {
public:
    DecoderNodesContainer(unsigned int nodeN, bool collect)
        : marks(nodeN, false), nodeN_(nodeN), collect_(collect) {}

    void put(std::uint32_t node) {
        if (node >= nodeN_ || marks[node]) return;
        marks[node] = true;
        if (collect_) list.pushBack(node);
    }

    Array<unsigned int> list;
    Array<bool> marks;

private:
    unsigned int nodeN_;
    bool collect_;
};

/// All words of a search in one tree, in which words that begin alike share their first sounds, and
/// the paths that are alive in it. For each frame the decoder calls `registerModels`, `evaluate`,
/// `prune`, `propagate`, `expand` and `nextFrame`.
///
/// Settings may be changed between utterances. Whoever changes what words cost calls
/// `clearCostCache`.
class TrellisTree : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/TrellisTree", RefObject)

public:
    TrellisTree(HmmDict* dict, ModelScore dictWeight, ModelScore lmWeight, ModelScore lmPenalty,
                ModelScore fillerCost, ModelScore lmLaWeight, FastMatch* fastMatch);

    // Words. An entry that costs `WORSTSCORE` or has no HMMs is left out.
    void putDictX(int entry, bool filler);
    void put(unsigned int word, bool filler);
    void put(const String& word, bool filler);
    void putAll();
    /// Brings sounds together that follow the same one, and gives back spare room. To be called
    /// when all words are there, before the search.
    void arrange();
    int putWord(int entry, const ArrayRange<int>& hmms, bool filler, ModelScore cost);
    int putRoot(int mpx, ModelScore cost);
    unsigned short determineStateN_(int mpx) const;
    bool hasWord(int entry) const {
        return leafAt(entry) != INDEXNULL || stubAt(entry) != INDEXNULL;
    }
    bool isFiller(int entry) const;
    /// Where the entry's word ends. Null for fillers and for words of a single sound.
    const TrellisLeaf* leafOf(int entry) const {
        const int leaf = leafAt(entry);
        return leaf == INDEXNULL || leafs_[leaf].filler ? nullptr : &leafs_[leaf];
    }
    Array<unsigned int> getFillers() const;

    // The search through one frame.
    /// Returns the number of items of the active leaves.
    int registerModels(ScoreCache* cache) const;
    ModelScore evaluate(const ScoreCache* cache, int topN);
    void prune();
    void propagate(Fsm* fsm, Fsm* lookaheadFsm, const Array<DecoderNode>& nodes);
    void expand(TrellisTransitionQueue& queue, DecoderLattice& lattice, Fsm* fsm);
    int nextFrame();
    /// Takes the place of all steps behind `registerModels`: paths go on inside their sounds, but
    /// enter and leave none.
    void passFrame(const ScoreCache& cache);
    void reset();
    /// An empty one for an utterance. The next utterance gets the same room back, since large
    /// arrays that come and go leave holes in the memory.
    DecoderLattice takeLattice();
    void giveBack(DecoderLattice lattice);
    /// Takes this off the scores of all active paths, so that they go on from 0.
    void lowerScores(ModelScore by);

    /// Starts all words in a state.
    void initiate(int frame, unsigned long long state, unsigned int from, Fsm* fsm,
                  Fsm* lookaheadFsm);
    /// Starts the words below a root behind a word that costs this and ends with a sound of the
    /// class. What it costs at least to begin one there need not be known.
    void enterRoot(int root, unsigned long long state, ModelScore cost, int leftClass,
                   std::uint32_t from, ModelScore entryCost = TrellisCostCache::kUnknown) {
        const int hmm = hmmsOfRoots_[leftClass * roots_.size() + root];
        if (nextRoots().mayHave(root, state, hmm) && improveRoot(hmm, root, state, cost, from)) {
            return;
        }
        if (entryCost == TrellisCostCache::kUnknown) entryCost = costCache->entryCost(root, state);
        if (entryCost == TrellisCostCache::kUnknown) {
            if (sumOf(cost, roots_[root].cost) >= threshold) return;
            entryCost = costCache->findEntryCost(root);
        }
        if (sumOf(cost, entryCost) >= min(threshold, WORSTSCORE)) return;
        enterRootAnew(hmm, root, state, cost, entryCost, from);
    }
    /// How much the next frames count against words that begin with a sound.
    ModelScore costOfBeginning(int fastMatchSlot) const { return ahead_.costToRoot(fastMatchSlot); }
    void enterStub(int stub, unsigned long long state, ModelScore cost, int leftClass,
                   std::uint32_t from, Fsm& fsm);

    void listActiveDecoderNodes(DecoderNodesContainer& container) const;
    /// The best token less its look-ahead. `entry` gets a word that it may become.
    TrellisToken getBestTokenWithoutFsmScore(const Array<DecoderNode>& nodes, int& entry) const;
    TrellisToken getBestTokenWithoutFsmScore(const Array<DecoderNode>& nodes) const {
        int entry = INDEXNULL;
        return getBestTokenWithoutFsmScore(nodes, entry);
    }
    int getActiveN() const;
    /// Whether more than `globalTopN` paths may ever be alive, so that looking further pays.
    bool isLarge() const { return nodes_.size() + leafs_.size() > globalTopN; }
    /// Whether there may be so many that the search passes every second frame to save time.
    bool passesFrames() const { return looksFurther() && hasShares(kPassingShare); }
    /// How many frames behind its window the fast match should know.
    int getFurtherFrameN() const {
        return hasShares(kPassingShare) ? PassageMatch::kFurthestN
               : isLarge()              ? PassageMatch::kFurtherN
                                        : 0;
    }
    /// The paths inside words. Their rows know their states by where their words began.
    ActiveTrellisNodes& activeNodes() { return activeNodes_[frame & 1]; }
    const ActiveTrellisNodes& activeNodes() const { return activeNodes_[frame & 1]; }
    const ActiveTrellisLeafs& activeLeafs() const { return activeLeafs_; }
    ActiveTrellisRoots& activeRoots() { return activeRoots_[frame & 1]; }
    const ActiveTrellisRoots& activeRoots() const { return activeRoots_[frame & 1]; }

    // Walks over all elements of a kind.
    Ref<TrellisNodeIterator> nodes() const;
    Ref<TrellisLeafIterator> leafs() const;
    Ref<TrellisRootIterator> roots() const;
    Ref<TrellisStubIterator> stubs() const;
    /// The number of the HMM that has a place among those of roots and nodes.
    int hmmAt(int place) const { return find(placesOfHmms_, place); }
    int getNodeN() const { return nodes_.size(); }
    int indexOf(const TrellisNode& node) const { return static_cast<int>(&node - nodes_.begin()); }
    int indexOf(const TrellisLeaf& leaf) const { return static_cast<int>(&leaf - leafs_.begin()); }
    int getLeafN() const { return leafs_.size(); }
    int getRootN() const { return roots_.size(); }
    int getStubN() const { return stubs_.size(); }
    /// All elements with their active paths.
    String toString() const override;

    void createFirstInstCache(Fsm* fsm, unsigned int cacheSize);
    /// Looks ahead in the first n states.
    void fillCaches(Fsm* fsm, int n);
    void clearCostCache() {
        costCache = nullptr;
        knownWords_.clear();
    }

    const Ref<HmmDict> hmmDict;
    const Ref<HmmMap> hmmMap;
    const Ref<HmmMultiplexer> multiplexer;
    const Ref<Dict> dict;

    Array<TrellisNode> nodes_;
    Array<TrellisLeaf> leafs_;
    Array<TrellisRoot> roots_;
    Array<TrellisStub> stubs_;
    // By the class of a word's first sound.
    Array<Array<int>> rootsOfClass;
    Array<Array<int>> stubsOfClass;

    int cacheSize = 50;
    int costCacheLimit = 0x7FFFFFFF;
    ModelScore dictWeight;
    ModelScore lmWeight;
    ModelScore lmLaWeight;
    ModelScore lmPenalty;
    ModelScore fillerCost;
    ModelScore fillerLmCost;
    ModelScore beamWidth{120};
    ModelScore wordBeamWidth{100};
    /// For the last sounds of words, from the best one. Set it for free text, where words end
    /// everywhere: the search then also leaves out dear ends where others lead to the same word.
    ModelScore leafBeamWidth = WORSTSCORE;
    ModelScore heapBeamWidth{80};
    unsigned short heapN = 32767;
    Ref<FastMatch> fastMatch;
    ModelScore fastMatchWeight{0};
    int globalTopN = 0x7FFFFFFF;
    /// For grammars: paths also have to fit the next frames, the more so in large ones when the
    /// fast match looks further. Where hundreds are alive, fewer enter a sound. Where there are
    /// more than `globalTopN`, it follows fewer still while nobody speaks.
    bool prunesAhead = false;

    /// How much better a frame fits noise, or sounds in any order, than the best path, lately.
    /// Grammars then follow fewer paths, which would be refused anyway.
    ModelScore noiseLead{0};

    // Of the present frame.
    int frame = INDEXNULL;
    ModelScore bestScore = WORSTSCORE;
    ModelScore threshold{120};
    ModelScore leafThreshold = WORSTSCORE;
    ModelScore wordThreshold{100};
    ModelScore expandThreshold = WORSTSCORE;
    Ref<TrellisCostCache> costCache;
    Ref<FsmTrellis> firstInstCache;

private:
    // Trees of this many times `globalTopN` elements pass frames. With 1,000 words and some
    // thousand phrases they have fewer, and would lose right ones.
    static constexpr int kPassingShare = 9;
    // With so many, as of 13,000 words, they also prune harder. Others would lose right ones.
    static constexpr int kHugeShare = 35;
    static constexpr ModelScore kSkipCost{7};  // Of a sound's first state.

    /// The elements of one kind that are active in this frame and in the next.
    struct ActiveLists {
        Array<int> lists[2];
        Array<int>& of(int frame) { return lists[frame & 1]; }
        const Array<int>& of(int frame) const { return lists[frame & 1]; }
    };
    struct Best {
        ModelScore score = WORSTSCORE;
        int element = INDEXNULL;

        void offer(ModelScore s, int e) {
            if (s < score) *this = {s, e};
        }
    };
    /// A path that leaves a root.
    struct RootExit {
        int root;
        unsigned long long state;
        ModelScore lmCost;
        TrellisToken token;
    };
    /// A path that leaves a node.
    struct Exit {
        int node;
        TrellisToken token;
    };

    struct Child {
        int node;
        ModelScore cost;
        int fastMatchSlot;  // The number of slots for none.
        int passage;
        int hmmPlace;
    };
    /// A path that may enter a node.
    struct Entry {
        const Child* child;
        unsigned long long state;
        TrellisToken exit;
        ModelScore score;
        ModelScore rank;
    };
    /// What decides whether a path enters a leaf, and how.
    struct LeafChild {
        int leaf;
        unsigned int word;
        ModelScore cost;
        int mpx;
        int fastMatchSlot;
        bool filler;
    };
    /// What entering a leaf from the initial state found out. In large grammars that has thousands
    /// of arcs.
    struct LeafMemo {
        bool isKnown = false;
        WordArcs word;
        WordEndPaths::OpenStates open = 0;  // Or not known.
        std::uint64_t followers = 0;
    };

    /// Whether it has at least this many times `globalTopN` elements.
    bool hasShares(int n) const { return (nodes_.size() + leafs_.size()) / n >= globalTopN; }
    bool isHuge() const { return hasShares(kHugeShare); }
    int leafAt(int entry) const { return placeOf(leafOfEntry_, entry); }
    int stubAt(int entry) const { return placeOf(stubOfEntry_, entry); }
    static int placeOf(const NarrowArray& places, int entry) {
        const bool isKnown = static_cast<unsigned>(entry) < static_cast<unsigned>(places.size());
        return isKnown && places[entry] != 0 ? static_cast<int>(places[entry]) - 1 : INDEXNULL;
    }
    /// Puts a word that isn't there yet.
    void putEntry(int entry, bool filler, ModelScore cost);
    /// The element with the HMM below the parent, or below the root without one.
    int putNode(int root, int parent, int hmm, ModelScore cost);
    /// Where an HMM is among those of the tree.
    int placeOfHmm(int hmm);
    unsigned short leftClassOf(int entry) const {
        return static_cast<unsigned short>(
            multiplexer->leftProjector->entryOf(dict->getLastInst(entry)));
    }
    int makeStub(int entry, int mpx);
    int makeLeaf(int entry, int mpx);

    const Ref<const WordEndPaths>& pathsOf(int mpx);
    void findRootHmms();
    void findVariants(TrellisStub& stub);
    void takeNewNeighbours();

    /// The entry of any word below an element, which has this first leaf and child.
    int anyWordBelow(int firstLeaf, int firstChild) const;
    /// Prepares the search, unless nothing changed.
    void ensureCostCache(Fsm* lookaheadFsm);
    void forgetLeafMemos();
    /// The number of slots for none.
    int fastMatchSlotOf(const Hmm& hmm) const;
    void listChildren();
    /// The first sounds of what follows an element, as bits by slot of the fast match.
    template <class Element>
    std::uint64_t followersOf(const Element& element) const;
    void listPassages();
    void listSlotsOfClasses();
    /// Takes over a better path where the same search is active. False where it isn't.
    bool improveRoot(int hmmPlace, int root, unsigned long long state, ModelScore cost,
                     std::uint32_t from);
    ActiveTrellisRoots& nextRoots() { return activeRoots_[(frame + 1) & 1]; }
    void enterRootAnew(int hmmPlace, int root, unsigned long long state, ModelScore cost,
                       ModelScore entryCost, std::uint32_t from);
    void evaluateRoots(const ScoreCache& cache);
    void evaluateStubs(const ScoreCache& cache, int topN);
    void evaluateLeafs(const ScoreCache& cache, int topN);
    void evaluateNodes(const ScoreCache& cache);
    void evaluateAndPruneNodes(const ScoreCache& cache);
    void offerWordEnd(ModelScore score, int topN);
    void setBestNode(ModelScore score, int node);

    /// Whether it ranks paths by the passage to the next sound.
    bool looksFurther() const {
        return prunesAhead && fastMatch && fastMatch->looksFurther() && isLarge() &&
               passageOfRoot_.size() == roots_.size();
    }
    int countLeafItems() const;
    ModelScore findBeam() const;
    int pathLimit() const;
    /// The limit for paths with what the next frames cost.
    ModelScore fittingLimit(ModelScore limit) const {
        return min(limit, sumOf(bestScore, fittingBeam_));
    }
    ModelScore findEntryThreshold() const;
    const TrellisLimits& findLimits(const ScoreCache& cache) const;
    SoundsAhead::Weights findAheadWeights() const;
    /// With what the next frames cost.
    ModelScore rankOf(const ActiveTrellisRoots::Item& item) const {
        return item.score == WORSTSCORE ? WORSTSCORE : sumOf(item.score, ahead_.costIn(item));
    }

    template <class Item, class K, class F>
    static bool pruneItems(Array<Item>& items, K isKept, F free);
    void pruneRoots();
    void pruneNodes();
    void pruneLeafs();
    void pruneStubs();

    /// Takes a path that leaves an element to those below it. `costs` has what the words below the
    /// root cost in the state, and `lookAhead` what the path's score has of that already.
    template <class Element>
    void propagateTo(const Element& from, unsigned long long state, const TrellisToken& exit,
                     ModelScore lookAhead, const TrellisCosts& costs, Fsm& fsm,
                     const Array<DecoderNode>& nodes);
    /// Lets the processor fetch what paths may enter there soon.
    template <class Element>
    void prefetchBelow(const Element& element) const;
    void propagateNode(const Exit& exit, Fsm& fsm, const Array<DecoderNode>& nodes);
    void propagateNodes(Fsm& fsm, const Array<DecoderNode>& nodes);
    void enterNode(const Child& child, unsigned long long state, const TrellisToken& exit,
                   ModelScore score, const Array<DecoderNode>& nodes);
    void enterLeaf(const LeafChild& child, unsigned long long state, const TrellisToken& exit,
                   ModelScore lookAhead, Fsm& fsm);
    /// Where a path may go on in grammars that pass frames.
    template <class Element>
    void listEntries(const Element& from, unsigned long long state, const TrellisToken& exit,
                     ModelScore lookAhead, const TrellisCosts& costs);
    void enterBest(const Array<DecoderNode>& nodes);
    /// A path can't enter a sound in a frame that is passed, and then a short one would begin too
    /// late. So it may also begin behind its first state.
    void skipFirstState(TrellisToken* row, int tokenN, TrellisToken entered) const {
        if (!limits_->passesFrames || tokenN < 3) return;
        entered.score = entered.score + kSkipCost;
        row[1] = choose(entered.score < row[1].score, entered, row[1]);
    }
    /// Marks the sounds that may follow the word, and returns their slots of the fast match as
    /// bits. Without a target, several arcs have the word.
    std::uint64_t markRightContexts(int mpx, unsigned int word, unsigned long long state,
                                    unsigned long long target, Fsm& fsm);
    template <class Word, class Item>
    void recordWordEnds(const Word& word, const Item& item, const WordEndPaths& paths,
                        const TrellisToken* tokens, int mpx, ModelScore score,
                        TrellisTransitionQueue& queue, DecoderLattice& lattice, Fsm& fsm);
    template <class Element>
    void listForNextFrame(Element& element, int index, ActiveLists& lists) {
        if (element.frame == frame + 1) return;
        element.frame = frame + 1;
        lists.of(frame + 1).pushBack(index);
    }

    Array<Ref<const WordEndPaths>> pathsOfItem_;  // Of the multiplexer.
    WordEndPaths::Scratch scratch_;
    mutable BitSet wantedModels_;
    mutable bool areAllMarked_ = false;  // Also the models of states that aren't reached.
    mutable Array<WordEndPaths::OpenStates> listedStates_;  // By item of the multiplexer.
    mutable Array<int> listedItems_;                        // Those that have some.
    Array<TrellisHmm> hmms_;                                // Of roots and nodes.
    Array<int> placesOfHmms_;
    // By the class of the sound before and by root the place of the HMM.
    Array<int> hmmsOfRoots_;
    Array<Child> children_;
    Array<LeafChild> leafChildren_;
    Array<LeafMemo> leafMemos_;  // For the same leaves, in large grammars only.
    unsigned long long initialState_ = FSMSTATENULL;
    Array<Entry> entries_;               // Of this frame.
    Array<std::uint64_t> slotsOfClass_;  // Of the fast match, for first sounds.
    bool goesStateByState_ = false;      // Whether no HMM lets paths skip a state.
    SoundsAhead ahead_;
    Array<int> passageOfRoot_;        // None when the fast match has too many slots.
    // How many kinds of neighbours there were when the words were put.
    int leftClassN_;
    int rightClassN_;
    // Numbers + 1, 0 for none: a small grammar needs few of a large dictionary's entries.
    NarrowArray leafOfEntry_;
    NarrowArray stubOfEntry_;
    Array<int> rootOfItem_;
    ActiveTrellisNodes activeNodes_[2];
    ActiveTrellisRoots activeRoots_[2];
    // What leaves its sound in this frame.
    Array<RootExit> rootExits_;
    Array<Exit> exits_;
    Array<Exit> leaving_;  // Those that may enter something, in the order of the nodes.
    // Begins a frame with its leaves. While the search goes on, these become the next frame's.
    ActiveTrellisLeafs activeLeafs_;
    int activeLeafN_ = 0;  // In this frame.
    ActiveLists activeStubs_;
    int lastPruneFrame_ = INDEXNULL;
    bool hasPassedFrame_ = false;  // The one before this.
    bool goesForward_ = true;      // Through the nodes.
    Best bestRoot_;
    Best bestNode_;
    Best bestLeaf_;
    Best bestStub_;
    ModelScore bestWordEndScore_ = WORSTSCORE;
    Array<bool> rightContextMask_;
    Array<WordArc> wordArcs_;
    std::optional<DecoderLattice> spareLattice_;
    KnownWords knownWords_;
    Array<ModelScore> frameScores_;
    Heap<ModelScore> wordEnds_;  // The best topN of the frame.
    bool globalTopNActive_ = false;
    bool isPruningAhead_ = false;
    const TrellisLimits* limits_ = &TrellisLimits::kFree;  // Of this frame.
    ModelScore beam_{120};
    bool isSilent_ = false;  // While a filler is best.
    ModelScore fittingBeam_ = WORSTSCORE;
    ModelScore entryThreshold_ = WORSTSCORE;
    bool thrashingWarned_ = false;
};

}  // namespace QEL
