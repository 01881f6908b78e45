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

/// Takes down free text by a language model. Rule grammars may stand inside the text or around it
/// when the model is a hybrid machine.
///
/// The dictionary and the language model must use the same vocabulary: whoever stores a context
/// writes both into one stream. What an activation has built is kept for the next ones.
class RecognizerContextDictation
    : public RecognizerContext,
      public IRecognizerContextDictation,
      public ContextLoader<RecognizerContextDictation, IRecognizerContextDictation> {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/RecognizerContextDictation",
               RecognizerContext, IRecognizerContextDictation)

public:
    /// Without a look-ahead model there is one for both.
    RecognizerContextDictation(const String& name, Dictionary* dictionary,
                               ResultFilter* resultFilter, FsmNgram* lm, FsmNgram* lookaheadLm,
                               RejectionModel* rejectionModel, RecognizerContextConfig* config,
                               RecognizerSync* recognizer);
    RecognizerContextDictation(ObjectInputStream* in, RecognizerSync* recognizer);
    ~RecognizerContextDictation() override;
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, RecognizerSync* recognizer);
    static void registerClassForDeserialization() { registerReader<RecognizerContextDictation>(); }
    void write(ObjectOutputStream* out, bool flag) const override;

    // What the recognizer calls.
    Ref<DecoderBase> getDecoder() override;
    /// Only a time of its own ends an utterance early.
    bool isComplete(EngineResultContainer* result, bool flag, int timeoutFrameN,
                    int fillerFrameN) override;
    void endOfUtterance(EngineResultContainer* result) override;
    void dropTransientObjects() override;
    void setProfile(DbUserProfile* profile) override;
    void updateProfile(DbUserProfile* profile) override;
    void setSpeedVsAccuracy(float value) override;

    // Settings.
    void setLmWeight(float weight) override;
    void setLmPenalty(float penalty) override;
    /// For the next tree.
    void setLookaheadLmWeight(float weight) { lookaheadLmWeight_ = weight; }
    /// Whether a text before the cursor still lets a new sentence begin.
    void alwaysUseInitialStateWithTextualContext(bool on) {
        alwaysUseInitialStateWithTextualContext_ = on;
    }
    void setInsertAutoPunctTokens(bool on) { config_->insertAutoPunctTokens = on; }
    bool getInsertAutoPunctTokens() const { return config_->insertAutoPunctTokens; }
    bool isAutoPunctuating() const {
        return config_->insertAutoPunctTokens && !config_->autoPunctTokens.empty();
    }
    float getFastMatchWeight() const { return config_->fastMatchWeight; }
    /// Words that mean the same, for the confidences of symbols.
    void setSynonymSets(TokenMapper* synonyms) { synonymSets_ = synonyms; }
    /// How many words the speaker's share of the language model counts for when it learns from new
    /// ones. With 0 it doesn't learn.
    void setInterpolWeightPriorCount(int wordN) { interpolWeightPriorCount_ = wordN; }
    void updateParams() { tree_.configure(*config_); }
    const Ref<TrellisTree>& getTrellisTree() const { return tree_.get(); }
    const DictationLm& getLm() const { return lm_; }

    // Words.
    void addWord(const String& word) override;
    bool addWord(const String& word, const String& wordClass, float logProb) override;
    String getWordClass(const String& word) const override;
    float getWordClassProb(const String& word) const override;
    void removeWord(const String& word) override;
    void resetWordlistChanges() override;
    Array<String> listAddedWords() const override;
    Array<String> listRemovedWords() const override;
    Ref<WordActivation> getCurrentWordActivation() const;

    // The text around the cursor. It serves one utterance.
    void setTextualContext(const Array<String>& left, const Array<String>& right,
                           bool sentenceStart) override;
    void setContext(const Array<unsigned int>& left, const Array<unsigned int>& right,
                    bool setState, bool sentenceStart);
    void resetTextualContext() override;
    void resetFsmContext();

    // Grammars.
    void setEmbeddedGrammars(IGrammarSet* grammars, float cost, bool determinized) override;
    Ref<IGrammarSet> getEmbeddedGrammars() const override;
    void setDefaultGrammarTransitionCost(float cost) override;
    void setGrammarRuleTransitionCost(String ruleName, float cost) override;
    void useCarryForwardCost(bool value) override;
    void setOuterGrammars(IGrammarSet* grammars) override;
    Ref<IGrammarSet> getOuterGrammars() const override;
    // Numbers that change with the grammars. 0 without any.
    unsigned int getEmbeddedGrammarsContentId() const;
    unsigned int getOuterGrammarsContentId() const;
    void setGrammarToLmTransition(String token, const Array<String>& lmContext,
                                  String word) override;
    /// Words of the grammars that nobody knows how to say.
    const Array<String>& getProblemWords() const override { return problemWords_; }

    // Results.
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

    // Activation.
    void followGrammars();
    void processAddedWords(GrammarSet* grammars, const FsmHybridBase* hybrid);
    void updateWordActivation();
    Array<bool> findActiveWords() const;
    void buildTree();
    void unlockGrammars();
    Ref<GrammarSet> getEmbeddedGrammars_() const;
    Ref<GrammarSet> getOuterGrammars_() const;
    FsmHybridBase& requireHybrid(const char* refusal) const;

    /// The costs of words have changed.
    void resetCosts();
    void changeWords(const String& word, const String& wordClass, float logProb);
    Ref<WordActivation> mergeWords() const;
    const WordActivation& listWith(const String& word) const;
    // A profile's language model.
    void useSpeakerLm(const Ref<LanguageModel>& lm, float weight);
    void dropSpeakerLm();
    /// Has the models be as they are for nobody until the restorers end. How a speaker words things
    /// is nobody else's affair.
    std::list<LmInterpolRestorer> takeSpeakerOut() const;
    void useInterpolWeights(const DbUserProfile* profile);
    Ref<PropertyVectorFloat> findInterpolWeights(const DbUserProfile* profile, int modelN) const;
    Array<float> getInterpolWeights() const;
    String getInterpolWeightKey() const;

    DictationLm lm_;
    bool hasTextualContext_ = false;  // Whether one has changed the machines.
    bool alwaysUseInitialStateWithTextualContext_ = false;
    int interpolWeightPriorCount_ = 0;
    Ref<LmInterpol> speakerInterpol_;     // The one with the speaker's model.
    Ref<LanguageModel> storedLm2_;        // What belongs in that place,
    Array<float> storedWordLambdas_;      // and the weights of words for that.
    Array<float> storedInterpolWeights_;  // As long as no speaker has weights.
    Array<float> givenInterpolWeights_;   // Before the speaker has moved any.
    String speaker_;                      // The key of his profile. Null for nobody.
    Ref<WordActivation> profileWords_{new WordActivation};
    Ref<WordActivation> ownWords_{new WordActivation};
    IndexMap<unsigned int, String, String> wordOwners_;     // Who was there when they were added.
    Ref<WordActivation> appliedWords_{new WordActivation};  // Since the last activation.
    bool wordsChanged_ = false;
    int dictionaryContentId_ = -1;
    unsigned int outerContentId_ = kNotHandedOver;
    unsigned int embeddedContentId_ = kNotHandedOver;
    bool grammarCostsChanged_ = false;  // Since the last activation.
    Array<String> problemWords_;
    ContextTree tree_;
    float lookaheadLmWeight_ = 20.0f;
    Ref<TokenMapper> synonymSets_;
    Array<Ref<GrammarSet>> lockedGrammars_;
};

/// The item that begins next to the frame. Items begin one after the other.
unsigned int findHypoItemWithClosestStartFrame(const Hypo* hypo, int frame);

class RecognizerContextDictationFactory
    : public ContextLoader<RecognizerContextDictation, IRecognizerContextDictation> {};

}  // namespace QEL
