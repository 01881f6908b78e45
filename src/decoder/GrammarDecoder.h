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

/// A word that ended in a frame and led to a state, or the beginning of the utterance. Lies in the
/// decoder's heap with a token for each kind of right neighbour: the best path so far, and the link
/// that it entered the word from.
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
    int dictX;                     ///< None at the beginning.
    int frame;                     ///< The word's last one.
    std::uint32_t collection = 0;  ///< The last clean-up that found it in use.

private:
    // In halves, since the heap aligns to words only.
    std::uint32_t stateLow_;
    std::uint32_t stateHigh_;
};

/// The search behind networks of words, in spite of its name; for rule grammars see `Decoder`.
/// Builds a small tree of words for each state of the network that it reaches. Serves many
/// utterances, each from `initiate` to `endOfUtterance`; results can be asked for until the next
/// one.
///
/// Trees and word ends may lie in a heap of limited size. When it is full, the search frees word
/// ends that nothing leads to any more, and then follows fewer paths.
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

    /// Finds the HMMs of all words.
    void buildHmmDict(HmmMap* hmmMap);
    /// Takes a dictionary that numbers the words alike.
    void setDict(Dict* dict);
    /// Takes the machine for the next utterance.
    void setFsm(Fsm* fsm) { this->fsm_ = fsm; }
    void setBeamWidth(ModelScore width) { beamWidth_ = width; }
    ModelScore getBeamWidth() const { return beamWidth_; }
    /// A word that may be spoken anywhere.
    void putFillerVocabX(unsigned int word);
    void putFillerDictX(int dictX) { fillerDictXs_.pushBack(dictX); }
    bool isFillerDictX(int dictX) const { return find(fillerDictXs_, dictX) >= 0; }
    /// Only before the first utterance.
    void setPrivateHeapSize(int bytes);

    void initiate(int frame);
    void initiate(int frame, const Array<unsigned long long>& states);
    void endOfUtterance();
    /// Forgets the results.
    void reset();

    Ref<Fsm> getFsm() const override { return fsm_; }
    Ref<HmmSet> getHmmSet() const override { return hmmSet_; }
    int getFrameIndex() const override { return frameIndex_; }
    void registerModels(ScoreCache* cache) const override;
    void processRegisteredModels(ScoreCache* cache) override;
    ModelScore getBestScore() const override;
    ModelScore getAcousticPortionOfBestScore() const override;
    bool didExpandWordsInLastFrame() const override;
    /// Throws for any other type than `FILLER_ONLY`.
    ModelScore bestBacktraceScore(ModelScore weight, BacktraceType type,
                                  ModelScore& finalCost) const override;
    int bestBacktraceFrameN(ModelScore weight, BacktraceType type) const override;
    int getLastFinalizedFrame() const override { return -1; }
    Ref<Hypo> hypo(ModelScore weight, int frameN) const override;
    HypoSummary summarizeHypo(ModelScore weight) const override;
    Ref<LabelMap> getLabel(ScoreCache* cache, ModelScore weight, int frameN) const override;
    /// Null without a result.
    Ref<Lattice> lattice(ModelScore weight, ModelScore beam, int mode, int frameN) const override;
    int getActiveNodeN() const override;
    int getWildcardDictIndex() const override;

    /// The best word end of the latest frame that has one, or null.
    const GramDecBacktraceLink* getBestFinalLink(ModelScore weight) const;
    /// The path out of the word when the unit follows, which may be `InstIndexNULL`.
    TrellisToken getOverflowToken(const GramDecBacktraceLink* link, unsigned short unit) const;
    void print(IWriter* writer) const;

    int topN = 0;  ///< Word ends that are followed in each frame.
    ModelScore wordBeamWidth = WORSTSCORE;

private:
    static constexpr short kVersion = 2;

    friend class GramDecTrellisTree;
    friend struct GramDecLeaf;

    /// Lets the decoder make room when there is none.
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

    /// Whether a lattice can still show other words that ended with those on a path.
    enum class Alternatives { Keep, Free };

    /// The word ends of a frame: a range of `links`.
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

    // What a path pays for a word.
    ModelScore weighted(ModelScore cost, ModelScore penalty) const;
    ModelScore costOnArc(int dictX, ModelScore arcCost) const {
        return weighted(sumOf(dict_->getCost(dictX), arcCost), wordPenalty_);
    }
    ModelScore costAsFiller(int dictX) const {
        return weighted(dict_->getCost(dictX), fillerPenalty_);
    }
    /// Where a word leads from a state, and at which of these costs.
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
    /// Null when there is no room.
    GramDecBacktraceLink* putLink(int dictX, int frame, const HmmMultiplexerItem* item,
                                  unsigned long long state);
    /// Lets paths go on from the newest link. False when there is no room for the words.
    bool enterState(const GramDecBacktraceLink& link, int leftClass, ModelScore threshold);
    bool freeUnusedLinks(Alternatives alternatives);
    /// By the place in `linkFrames_`.
    Array<bool> findUsedFrames();
    /// Null when the frame has no links.
    const LinkFrame* findLinkFrame(int frame) const;

    /// The words of the last path that somebody asked for, the first one first. The next one mostly
    /// differs in the last ones only, and an utterance can last for hours.
    struct Trace {
        struct Word {
            const GramDecBacktraceLink* link;
            TrellisToken exit;
            HypoItem item;
            long long cost;  ///< Of all words up to here.
            HypoSummary summary{};
        };

        Array<Word> words;
        unsigned long long startState;
    };

    // Results.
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
    /// Labels and lattices have no units when the dictionary doesn't know what they are.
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
    /// The path to a word end that the unit follows.
    void traceTo(const GramDecBacktraceLink* word, unsigned short next) const;

    // Before all that lives in it.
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
    // Of what a full heap takes off the beam. The search prunes before it registers models.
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
    Ref<Fsm> searchedFsm_;  // Of this utterance.
    Ref<FsmTrellis> fsmTrellis_;
    IndexMap<int, unsigned long long, Ref<GramDecTrellisTree>> trees_;
    mutable Array<Ref<GramDecTrellisTree>> activeTrees_;
    Array<CustomAllocPtr<GramDecBacktraceLink>> links_;  // Null where one was freed.
    Array<LinkFrame> linkFrames_;                        // Those that have links.
    mutable const GramDecBacktraceLink* bestFillerLink_ = nullptr;
    mutable Trace trace_;
    mutable WordAlignment alignment_;
    HmmMultiplexerItem size1Mpx_;

    int linkN_ = 0;  // Not freed.
    int cleanUpLinkN_ = 0;
    int cleanUpFrames_[2] = {INDEXNULL, INDEXNULL};  // The last ones, with each kind.
    std::uint32_t collection_ = 0;
    GramDecExpandCandidates candidates_;
    GramDecElementMap elementMap_;
    Array<WordArc> leafArcs_;
    Array<WordArc> expandArcs_;
};

/// The cost of the cheapest arc with a label from one state to another.
ModelScore getTransitionCost(const Fsm* fsm, unsigned long long from, unsigned long long to,
                             unsigned int label);
/// Any word below the node.
int getArbitrarySuccessorDictX(const GramDecNode* node);
bool contains(const Array<CustomAllocPtr<GramDecBacktraceLink>>& links,
              const GramDecBacktraceLink* link);

}  // namespace QEL
