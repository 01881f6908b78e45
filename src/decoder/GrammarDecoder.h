#pragma once

#include "base/AutoPtr.h"
#include "decoder/DecoderBase.h"
#include "decoder/FsmTrellis.h"
#include "decoder/GramDecTrellisTree.h"
#include "decoder/HeapManagerFixedArray.h"
#include "decoder/InactiveTrellisTree.h"
#include "decoder/ScoreBase.h"
#include "decoder/WordAlignment.h"
#include "decoder/WordArc.h"

namespace QEL {

/// A word end: a word that ended in a frame and led to a state of the machine, or the beginning of
/// the utterance. It lies in the decoder's heap, with a token for each class of next sounds. The
/// token has the best path so far, and the link from which this path entered the word.
struct GramDecBacktraceLink {
    GramDecBacktraceLink(int dictX, int frame, const HmmMultiplexerItem* item,
                         unsigned long long state)
        : item(item),
          dictX(dictX),
          frame(frame),
          stateLow_(static_cast<std::uint32_t>(state)),
          stateHigh_(static_cast<std::uint32_t>(state >> 32)) {}

    std::span<TrellisToken> tokens() {
        return detail::tailOf<TrellisToken>(this, item->getValues().size());
    }
    std::span<const TrellisToken> tokens() const {
        return detail::tailOf<const TrellisToken>(this, item->getValues().size());
    }
    unsigned long long state() const { return std::uint64_t{stateHigh_} << 32 | stateLow_; }
    bool isStart() const { return dictX == INDEXNULL; }

    const HmmMultiplexerItem* item;
    int dictX;                     ///< The word's entry in the dictionary; none at the beginning.
    int frame;                     ///< The word's last frame.
    std::uint32_t collection = 0;  ///< The number of the last clean-up that found the link in use.

private:
    // The state is stored as two halves, since the heap aligns to 32 bits only.
    std::uint32_t stateLow_;
    std::uint32_t stateHigh_;
};

/// The search for networks of words (in spite of its name: rule grammars are searched by
/// `Decoder`). It builds a small tree of words for each state of the network that it reaches. A
/// decoder serves many utterances, each from `initiate` to `endOfUtterance`. Results can be asked
/// for until the next `initiate`.
///
/// Trees and word ends may lie in a heap of limited size. When the heap is full, the decoder frees
/// word ends that no path uses, and then follows fewer paths.
class GrammarDecoder : public DecoderBase {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/GrammarDecoder", DecoderBase)

public:
    GrammarDecoder(Dict* dict, HmmSet* hmmSet, ModelScore fsmWeight, ModelScore wordPenalty,
                   ModelScore fillerPenalty);
    explicit GrammarDecoder(ObjectInputStream* in);
    ~GrammarDecoder() override;
    static Ref<GrammarDecoder> readAndConstruct(ObjectInputStream* in) {
        return new GrammarDecoder(in);
    }
    static void registerClassForDeserialization() { registerReader<GrammarDecoder>(); }
    void write(ObjectOutputStream* out) const;

    /// Finds the HMMs of all words of the dictionary.
    void buildHmmDict(HmmMap* hmmMap);
    /// Replaces the dictionary by one in which the words have the same numbers.
    void setDict(Dict* dict);
    /// Sets the machine for the next utterance.
    void setFsm(Fsm* fsm) { this->fsm_ = fsm; }
    void setBeamWidth(ModelScore width) { beamWidth_ = width; }
    ModelScore getBeamWidth() const { return beamWidth_; }
    /// Adds a filler: a word that may be spoken anywhere.
    void putFillerVocabX(unsigned int word);
    void putFillerDictX(int dictX) { fillerDictXs_.pushBack(dictX); }
    bool isFillerDictX(int dictX) const { return find(fillerDictXs_, dictX) >= 0; }
    /// Gives the decoder a heap of its own with this many bytes. Only before the first utterance.
    void setPrivateHeapSize(int bytes);

    void initiate(int frame);
    void initiate(int frame, const Array<unsigned long long>& states);
    void endOfUtterance();
    /// Removes the results.
    void reset();

    Ref<Fsm> getFsm() const override { return fsm_; }
    Ref<HmmSet> getHmmSet() const override { return hmmSet_; }
    int getFrameIndex() const override { return frameIndex_; }
    void registerModels(ScoreCache* cache) const override;
    void processRegisteredModels(ScoreCache* cache) override;
    ModelScore getBestScore() const override;
    ModelScore getAcousticPortionOfBestScore() const override;
    bool didExpandWordsInLastFrame() const override;
    /// Supports only the type `FILLER_ONLY`, throws for others.
    ModelScore bestBacktraceScore(ModelScore weight, BacktraceType type,
                                  ModelScore& finalCost) const override;
    int bestBacktraceFrameN(ModelScore weight, BacktraceType type) const override;
    int getLastFinalizedFrame() const override { return -1; }
    Ref<Hypo> hypo(ModelScore weight, int frameN) const override;
    HypoSummary summarizeHypo(ModelScore weight) const override;
    Ref<LabelMap> getLabel(ScoreCache* cache, ModelScore weight, int frameN) const override;
    /// Returns null without a result.
    Ref<Lattice> lattice(ModelScore weight, ModelScore beam, int mode, int frameN) const override;
    int getActiveNodeN() const override;
    int getWildcardDictIndex() const override;

    /// The best word end of the latest frame that has any, or null.
    const GramDecBacktraceLink* getBestFinalLink(ModelScore weight) const;
    /// The path out of the word if it is followed by this sound, which may be `InstIndexNULL`.
    TrellisToken getOverflowToken(const GramDecBacktraceLink* link, unsigned short unit) const;
    void print(IWriter* writer) const;

    int topN = 0;  ///< How many word ends are followed in each frame.
    ModelScore wordBeamWidth = WORSTSCORE;

private:
    static constexpr short kVersion = 2;

    friend class GramDecTrellisTree;
    friend struct GramDecLeaf;

    /// A heap that asks the decoder to free memory when it is full.
    class SearchHeap : public HeapManager {
    public:
        explicit SearchHeap(GrammarDecoder& decoder) : decoder_(decoder) {}
        ~SearchHeap() noexcept override = default;
        using HeapManager::malloc;
        void* malloc(std::size_t size) override;
        void free(void* block) override { base().free(block); }

    private:
        HeapManager& base() const {
            return decoder_.privateHeap_ ? *decoder_.privateHeap_ : getUpoHeapManager();
        }
        GrammarDecoder& decoder_;
    };

    /// Whether a clean-up keeps other words that ended together with those on a path. Lattices show
    /// them.
    enum class Alternatives { Keep, Free };

    /// The word ends of a frame: a range of `links_`.
    struct LinkFrame {
        int frame;
        int first;
        int end;
    };

    void buildSize1Mpx();
    int countMissingWords() const;
    void followDict();
    void dropTrees();
    void dropLinks();
    HeapManager& getHeap() { return heap_; }
    const HmmMultiplexerCopy& getCopy() const { return *inactiveTree_->hmmMultiplexerCopy; }

    // What a path pays for a word with this cost and penalty.
    ModelScore weighted(ModelScore cost, ModelScore penalty) const;
    ModelScore costOnArc(int dictX, ModelScore arcCost) const {
        return weighted(sumOf(dict_->getCost(dictX), arcCost), wordPenalty_);
    }
    ModelScore costAsFiller(int dictX) const {
        return weighted(dict_->getCost(dictX), fillerPenalty_);
    }
    /// Writes where a word leads from a state, and what each arc costs, into `arcs`, and returns
    /// it.
    const Array<WordArc>& copyArcs(unsigned long long state, int dictX, Array<WordArc>& arcs) const;

    // The steps of a frame.
    void prepareFrame(ScoreCache* cache) const;
    ModelScore threshold() const;
    void evaluate(const ScoreCache& cache);
    void propagate();
    void expand();
    void expandLeafForState(const GramDecLeaf& leaf, const WordArc& arc, int leftClass,
                            ModelScore threshold);
    void nextFrame();
    void garbageCollectUnusedTrees();

    Ref<GramDecTrellisTree> getTrellisTreeForState(unsigned long long state);
    /// Adds a word end. Returns null when there is no room.
    GramDecBacktraceLink* putLink(int dictX, int frame, const HmmMultiplexerItem* item,
                                  unsigned long long state);
    /// Begins the words that may follow the newest link. Returns false when there is no room for
    /// them.
    bool enterState(const GramDecBacktraceLink& link, int leftClass, ModelScore threshold);
    bool freeUnusedLinks(Alternatives alternatives);
    /// Tells for each element of `linkFrames_` whether it is in use.
    Array<bool> findUsedFrames();
    /// Returns null when the frame has no links.
    const LinkFrame* findLinkFrame(int frame) const;

    /// The words of the last path that somebody asked for, the first word first. The next path
    /// mostly differs only in its last words, and an utterance can last for hours, so the words are
    /// kept.
    struct Trace {
        struct Word {
            const GramDecBacktraceLink* link;
            TrellisToken exit;
            HypoItem item;
            long long cost;  ///< The cost of all words up to this one.
            HypoSummary summary{};
        };

        Array<Word> words;
        unsigned long long startState;
    };

    // Results
    class LatticeMaker;
    /// Calls f(link) for the word ends of a frame, the newest first.
    template <class F>
    void forEachLink(const LinkFrame& frame, F f) const {
        for (int i = frame.end - 1; i >= frame.first; --i) {
            if (links_[i]) f(*links_[i]);
        }
    }
    const GramDecBacktraceLink* linkBefore(const TrellisToken& token) const;
    unsigned short firstUnitOf(const GramDecBacktraceLink& word) const {
        return dict_->getFirstInst(word.dictX);
    }
    unsigned short lastUnitOf(const GramDecBacktraceLink& word) const {
        return word.isStart() ? InstIndexNULL : knownUnit(dict_->getLastInst(word.dictX));
    }
    /// Returns the unit if the dictionary knows what units are, else none: labels and lattices then
    /// have no units.
    unsigned short knownUnit(unsigned short unit) const {
        return dict_->getInstMap() ? unit : InstIndexNULL;
    }
    long long totalOf(const GramDecBacktraceLink& link, const TrellisToken& token) const {
        return token.score.raw() + scoreBase_.at(link.frame);
    }
    ModelScore wordCost(const GramDecBacktraceLink& from, const GramDecBacktraceLink& word) const;
    ModelScore acousticScore(const GramDecBacktraceLink& from, const TrellisToken& entry,
                             const GramDecBacktraceLink& word, const TrellisToken& exit,
                             ModelScore cost) const;
    ModelScore weightedFinalCost(ModelScore weight, unsigned long long state) const;
    /// Finds the path to a word end that is followed by the sound `next`.
    void traceTo(const GramDecBacktraceLink* word, unsigned short next) const;

    // This heap is declared first, so that it is destroyed after all that lies in it.
    AutoPtr<HeapManagerFixedArray> privateHeap_;
    SearchHeap heap_{*this};

    Ref<HmmSet> hmmSet_;
    Ref<Dict> dict_;
    Array<unsigned int> fillerVocabXs_;
    Array<int> fillerDictXs_;
    ModelScore fsmWeight_;
    ModelScore wordPenalty_;
    ModelScore fillerPenalty_;
    ModelScore beamWidth_{0};
    // How much narrower the beam is because the heap was full. It is mutable since paths are
    // removed in `registerModels`, which is const.
    mutable ModelScore beamOffset_{0};
    mutable bool heapOverflow_ = false;
    int startFrame_ = 0;
    int frameIndex_ = INDEXNULL;
    mutable int preparedFrame_ = INDEXNULL;
    ModelScore bestScore_ = WORSTSCORE;
    ScoreBase scoreBase_;
    Ref<GramDecTrellisTree> bestTree_;
    Ref<InactiveTrellisTree> inactiveTree_;
    int missingWordN_ = 0;
    Ref<Fsm> fsm_;
    Ref<Fsm> searchedFsm_;  // The machine of the present utterance.
    Ref<FsmTrellis> fsmTrellis_;
    IndexMap<int, unsigned long long, Ref<GramDecTrellisTree>> trees_;
    mutable Array<Ref<GramDecTrellisTree>> activeTrees_;
    // An element is null when its link was freed.
    Array<CustomAllocPtr<GramDecBacktraceLink>> links_;
    Array<LinkFrame> linkFrames_;  // The frames that have links.
    mutable const GramDecBacktraceLink* bestFillerLink_ = nullptr;
    mutable Trace trace_;
    mutable WordAlignment alignment_;
    HmmMultiplexerItem size1Mpx_;

    int linkN_ = 0;  // The number of links that weren't freed.
    int cleanUpLinkN_ = 0;
    // The frames of the last clean-ups, one for each value of `Alternatives`.
    int cleanUpFrames_[2] = {INDEXNULL, INDEXNULL};
    std::uint32_t collection_ = 0;
    GramDecExpandCandidates candidates_;
    GramDecElementMap elementMap_;
    Array<WordArc> leafArcs_;
    Array<WordArc> expandArcs_;
};

/// The cost of the cheapest arc with this label between two states.
ModelScore getTransitionCost(const Fsm* fsm, unsigned long long from, unsigned long long to,
                             unsigned int label);
/// The dictionary's entry of any word below the node.
int getArbitrarySuccessorDictX(const GramDecNode* node);
bool contains(const Array<CustomAllocPtr<GramDecBacktraceLink>>& links,
              const GramDecBacktraceLink* link);

}  // namespace QEL
