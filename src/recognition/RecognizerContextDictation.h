#pragma once

#include <list>

#include "lattice/TokenMapper.h"
#include "lm/LmInterpol.h"
#include "recognition/ContextFactory.h"
#include "recognition/ContextTree.h"
#include "recognition/DictationLm.h"
#include "recognition/Dictionary.h"
#include "recognition/RecognizerContext.h"
#include "recognition/WordActivation.h"

namespace QEL {

/// Recognises free text with a language model. If the model is a hybrid machine, rule grammars can
/// be embedded in the text or stand around it.
///
/// The dictionary and the language model must use the same vocabulary, so a context stores both in
/// one stream. What is built for an activation is kept for the next ones.
class RecognizerContextDictation
    : public RecognizerContext,
      public IRecognizerContextDictation,
      public ContextLoader<RecognizerContextDictation, IRecognizerContextDictation> {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/RecognizerContextDictation",
               RecognizerContext, IRecognizerContextDictation)

public:
    /// If `lookahead` is null, the language model also serves for the look-ahead.
    RecognizerContextDictation(const String& name, Dictionary* dictionary,
                               ResultFilter* resultFilter, FsmNgram* lm, FsmNgram* lookaheadLm,
                               RejectionModel* rejectionModel, RecognizerContextConfig* config,
                               RecognizerSync* recognizer);
    RecognizerContextDictation(ObjectInputStream* in, RecognizerSync* recognizer);
    ~RecognizerContextDictation() override;
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, RecognizerSync* recognizer);
    static void registerClassForDeserialization() { registerReader<RecognizerContextDictation>(); }
    void write(ObjectOutputStream* out, bool flag) const override;

    // The recognizer calls these functions.
    Ref<DecoderBase> getDecoder() override;
    /// The context's own time of silence decides; if it has none, `flag` does.
    bool isComplete(EngineResultContainer* result, bool flag, int timeoutFrameN,
                    int fillerFrameN) override;
    void endOfUtterance(EngineResultContainer* result) override;
    void dropTransientObjects() override;
    void setProfile(DbUserProfile* profile) override;
    void updateProfile(DbUserProfile* profile) override;
    void setSpeedVsAccuracy(float value) override;

    // Settings
    void setLmWeight(float weight) override;
    void setLmPenalty(float penalty) override;
    /// Takes effect when the tree of words is built the next time.
    void setLookaheadLmWeight(float weight) { lookaheadLmWeight_ = weight; }
    /// Whether a new sentence may begin even if there is text before the cursor.
    void alwaysUseInitialStateWithTextualContext(bool on) {
        alwaysUseInitialStateWithTextualContext_ = on;
    }
    void setInsertAutoPunctTokens(bool on) { config_->insertAutoPunctTokens = on; }
    bool getInsertAutoPunctTokens() const { return config_->insertAutoPunctTokens; }
    bool isAutoPunctuating() const {
        return config_->insertAutoPunctTokens && !config_->autoPunctTokens.empty();
    }
    float getFastMatchWeight() const { return config_->fastMatchWeight; }
    /// Sets words that mean the same. They are used for the confidences of symbols.
    void setSynonymSets(TokenMapper* synonyms) { synonymSets_ = synonyms; }
    /// Sets how strongly the weight of the speaker's language model resists new words when it is
    /// learnt: as if it had been learnt from `wordN` words before. With 0 the weight isn't learnt.
    void setInterpolWeightPriorCount(int wordN) { interpolWeightPriorCount_ = wordN; }
    void updateParams() { tree_.configure(*config_); }
    const Ref<TrellisTree>& getTrellisTree() const { return tree_.get(); }
    const DictationLm& getLm() const { return lm_; }

    // Words
    void addWord(const String& word) override;
    bool addWord(const String& word, const String& wordClass, float logProb) override;
    String getWordClass(const String& word) const override;
    float getWordClassProb(const String& word) const override;
    void removeWord(const String& word) override;
    void resetWordlistChanges() override;
    Array<String> listAddedWords() const override;
    Array<String> listRemovedWords() const override;
    Ref<WordActivation> getCurrentWordActivation() const;

    // Sets the text before and behind the cursor, for one utterance.
    void setTextualContext(const Array<String>& left, const Array<String>& right,
                           bool sentenceStart) override;
    void setContext(const Array<unsigned int>& left, const Array<unsigned int>& right,
                    bool setState, bool sentenceStart);
    void resetTextualContext() override;
    void resetFsmContext();

    // Grammars
    void setEmbeddedGrammars(IGrammarSet* grammars, float cost, bool determinized) override;
    Ref<IGrammarSet> getEmbeddedGrammars() const override;
    void setDefaultGrammarTransitionCost(float cost) override;
    void setGrammarRuleTransitionCost(String ruleName, float cost) override;
    void useCarryForwardCost(bool value) override;
    void setOuterGrammars(IGrammarSet* grammars) override;
    Ref<IGrammarSet> getOuterGrammars() const override;
    // Numbers that change when the grammars change. 0 without grammars.
    unsigned int getEmbeddedGrammarsContentId() const;
    unsigned int getOuterGrammarsContentId() const;
    void setGrammarToLmTransition(String token, const Array<String>& lmContext,
                                  String word) override;
    /// Words of the grammars for which no pronunciation could be derived.
    const Array<String>& getProblemWords() const override { return problemWords_; }

    // Results
    using RecognizerContext::getConfidence;
    Array<Ref<ResultToken>> getSymbolConfidences() const override;
    Ref<IRuleParse> getRuleParse() const override;
    Ref<IRuleParse> getPartialRuleParse(int tokenN) const override;

protected:
    void stateChangeActive() override;
    void stateChangeInactive() override;

private:
    static constexpr int kVersion = 9;

    static constexpr unsigned int kNotHandedOver = 0xFFFFFFFF;
    static constexpr int kOldestVersion = 3;

    void readOldModels(ObjectInputStream* in, int order, Ref<FsmNgram>& lm,
                       Ref<FsmNgram>& lookahead);
    void attach(FsmNgram* lm, FsmNgram* lookahead, RecognizerSync* recognizer);

    // Activation
    void followGrammars();
    void processAddedWords(GrammarSet* grammars, const FsmHybridBase* hybrid);
    void updateWordActivation();
    Array<bool> findActiveWords() const;
    void buildTree();
    void unlockGrammars();
    Ref<GrammarSet> getEmbeddedGrammars_() const;
    Ref<GrammarSet> getOuterGrammars_() const;
    FsmHybridBase& requireHybrid(const char* refusal) const;

    /// Call it when the costs of words have changed.
    void resetCosts();
    void changeWords(const String& word, const String& wordClass, float logProb);
    Ref<WordActivation> mergeWords() const;
    const WordActivation& listWith(const String& word) const;
    // Uses the language model of a speaker's profile.
    void useSpeakerLm(const Ref<LanguageModel>& lm, float weight);
    void dropSpeakerLm();
    /// Takes all data of the speaker out of the models until the returned objects are destroyed. A
    /// stored context must not contain them, since they are private.
    std::list<LmInterpolRestorer> takeSpeakerOut() const;
    void useInterpolWeights(const DbUserProfile* profile);
    Ref<PropertyVectorFloat> findInterpolWeights(const DbUserProfile* profile, int modelN) const;
    Array<float> getInterpolWeights() const;
    String getInterpolWeightKey() const;

    DictationLm lm_;
    bool hasTextualContext_ = false;  // Whether a text around the cursor has changed the machines.
    bool alwaysUseInitialStateWithTextualContext_ = false;
    int interpolWeightPriorCount_ = 0;
    Ref<LmInterpol> speakerInterpol_;     // The model that contains the speaker's model.
    Ref<LanguageModel> storedLm2_;        // The model that was there before the speaker's,
    Array<float> storedWordLambdas_;      // and the weights of single words for it.
    Array<float> storedInterpolWeights_;  // The weights that hold when no speaker has his own.
    // The weights when the speaker came, before he changed any.
    Array<float> givenInterpolWeights_;
    // The key of the speaker's profile. Null when there is none.
    String speaker_;
    Ref<WordActivation> profileWords_{new WordActivation};
    Ref<WordActivation> ownWords_{new WordActivation};
    // For each added word the speaker who was there at that time.
    IndexMap<unsigned int, String, String> wordOwners_;
    // The words that the last activation has put into effect.
    Ref<WordActivation> appliedWords_{new WordActivation};
    bool wordsChanged_ = false;
    int dictionaryContentId_ = -1;
    unsigned int outerContentId_ = kNotHandedOver;
    unsigned int embeddedContentId_ = kNotHandedOver;
    // Whether costs of grammars have changed since the last activation.
    bool grammarCostsChanged_ = false;
    Array<String> problemWords_;
    ContextTree tree_;
    float lookaheadLmWeight_ = 20.0f;
    Ref<TokenMapper> synonymSets_;
    Array<Ref<GrammarSet>> lockedGrammars_;
};

/// The number of the item whose beginning is nearest to the frame. Items must be in the order of
/// time.
unsigned int findHypoItemWithClosestStartFrame(const Hypo* hypo, int frame);

class RecognizerContextDictationFactory
    : public ContextLoader<RecognizerContextDictation, IRecognizerContextDictation> {};

}  // namespace QEL
