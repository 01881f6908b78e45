#pragma once

#include "recognition/DictionaryBase.h"
#include "recognition/EngineResultContainer.h"
#include "recognition/IRecognizer.h"
#include "recognition/RecognizerContextConfig.h"
#include "tools/RejectionModel.h"

namespace QEL {

class AbstractEngineAcoustic;
class DbUserProfile;
class LinguisticIndex;
class RecognizerSync;

/// The beginning of a sound or noise.
struct InstBound {
    int time;  ///< In milliseconds of the audio source.
    String instName;
};

/// The base of all contexts. They follow the recognizer's state, lock their dictionary while they
/// are active, and keep their latest result.
class RecognizerContext : public virtual IRecognizerContext {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/RecognizerContext", IRecognizerContext)

public:
    ~RecognizerContext() override;
    /// Reads a stored context of any kind.
    static Ref<RecognizerContext> load(ObjectInputStream* in, RecognizerSync* recognizer);

    Ref<IObjectDescriptor> getObjectDescriptor() const override { return getDescriptor(); }
    void saveObject(ObjectOutputStream* out) const override { out->writeReference(this, true); }
    void setActive(bool value) override;
    bool isActive() const override { return active_; }
    Ref<IDictionary> getDictionary() const override { return Ref<IDictionary>(dictionary_.get()); }

    bool isResultAvailable() const override { return static_cast<bool>(resultContainer_); }
    Array<Ref<ResultToken>> getResult(bool withConfidence) const override;
    int getResultId() const override;
    bool isResultFinal() const override;
    int getTokenN() const override;
    int getFinalizedTokenN() const override;
    String getInternalForm(unsigned int i) const override { return token(i).getInternalForm(); }
    String getWrittenForm(unsigned int i) const override { return token(i).getWrittenForm(); }
    String getSpokenForm(unsigned int i) const override { return token(i).getSpokenForm(); }
    int getStartTime() const override;
    int getStartTime(unsigned int i) const override;
    long long getEndTime() const override;
    int getEndTime(unsigned int i) const override;
    bool isGrammarToken(unsigned int i) const override { return token(i).isGrammarToken(); }
    bool isAutoPunctToken(unsigned int i) const override { return token(i).isAutoPunct(); }
    float getConfidence() const override;
    float getConfidence(unsigned int i) const override;
    Ref<IResultGraphIterator> getResultGraph() const override;
    Ref<IConfidenceGraphIterator> getConfidenceGraph() const override;
    int tokenCorrection(bool correct, unsigned int from, unsigned int to,
                        const String& text) override;

    const String& getName() const override { return name_; }
    void setDictWeight(float value) override { setWeight(config_->dictWeight, value); }
    float getDictWeight() const override { return config_->dictWeight; }
    void setLmWeight(float value) override { setWeight(config_->lmWeight, value); }
    float getLmWeight() const override { return config_->lmWeight; }
    void setLmPenalty(float value) override { setWeight(config_->lmPenalty, value); }
    float getLmPenalty() const override { return config_->lmPenalty; }
    void setFillerCost(float value) override { setWeight(config_->fillerCost, value); }
    float getFillerCost() const override { return config_->fillerCost; }
    void write(ObjectOutputStream* out, bool flag) const override;

    // The recognizer calls these functions while it decodes.
    virtual Ref<DecoderBase> getDecoder() = 0;
    /// Whether the result is final after so many frames of silence (`fillerFrameN`).
    virtual bool isComplete(EngineResultContainer* result, bool flag, int timeoutFrameN,
                            int fillerFrameN);
    virtual void firstFrame(int frame);
    virtual void registerModels(ScoreCache* cache);
    virtual void nextFrame(int frame, ScoreCache* cache);
    virtual void endOfUtterance(EngineResultContainer*) {}
    virtual void setResult(EngineResultContainer* result);
    virtual void dropTransientObjects() {}
    virtual void setProfile(DbUserProfile*) {}
    virtual void updateProfile(DbUserProfile*) {}
    virtual void setSpeedVsAccuracy(float value) { config_->setSpeedVsAccuracy(value); }
    virtual void setRecognizerState(IRecognizer::State state);
    virtual void removeInstMapAndNames() {}
    /// How many frames further ahead than usual the context's search looks. This is worth while for
    /// large searches only.
    virtual int getFurtherFrameN() const { return 0; }

    virtual void ensureResultAvailability() const;
    void ensureResultFinal() const;
    Ref<Hypo> getHypo(ModelScore weight) const { return result().getHypo(weight); }
    Ref<Hypo> getHypo() const { return getHypo(result().getFinalWeight()); }
    /// Tells which models the frames of the result belong to.
    Ref<LabelIterator> getLabel() const { return result().getLabel(ModelScore(1)); }
    /// The sounds and noises of the result, in their order.
    Array<InstBound> getInstBounds() const;
    /// Makes an index of the sounds that may have been said, in which texts can be searched.
    /// Returns null without a result. The sounds are added to the dictionary as words; the index
    /// uses the vocabulary.
    Ref<LinguisticIndex> computeSubwordIndex(const EngineResultContainer* result,
                                             Vocab* vocab) const;
    Ref<LinguisticIndex> computeSubwordIndex(Vocab* vocab) const;
    Ref<EngineResultContainer> getResultContainer() const { return &result(); }
    Ref<EngineResultContainer> getEngineResultContainer() const { return getResultContainer(); }
    float getFramesPerSecond() const { return result().framesPerSecond; }
    const Ref<RecognizerContextConfig>& getConfig() const { return config_; }
    const Ref<RejectionModel>& getConfidenceEstimator() const { return confidenceEstimator_; }
    const Ref<IConfidenceGraphGenerator>& getConfidenceGraphGenerator() const {
        return confidenceGraphGenerator_;
    }
    void setConfidenceGraphGenerator(IConfidenceGraphGenerator* generator);
    const Ref<ResultFilter>& getResultFilter() const;
    const Ref<ObjectDescriptor>& getDescriptor() const;
    void setObjectDescriptor(ObjectDescriptor* value) { descriptor_ = value; }
    float getAcousticScoreFactor() const { return config_->acousticScoreFactor; }
    float getAcousticScorePenalty() const { return config_->acousticScorePenalty; }
    float getActiveDecoderBeamWidth() const { return config_->activeDecoderBeamWidth; }
    float getPassiveDecoderBeamWidth() const { return config_->passiveDecoderBeamWidth; }
    int getRevivalFrameN() const { return config_->revivalFrameN; }
    void setRevivalFrameN(int n) { config_->revivalFrameN = n; }

protected:
    RecognizerContext(const String& name, ResultFilter* resultFilter, DictionaryBase* dictionary,
                      RejectionModel* confidenceEstimator, RecognizerContextConfig* config,
                      RecognizerSync* recognizer);
    RecognizerContext(ObjectInputStream* in, RecognizerSync* recognizer);

    /// Makes changes effective before the context becomes active. If this throws, the context stays
    /// inactive.
    virtual void stateChangeActive() = 0;
    virtual void stateChangeInactive() {}
    void ensureInactive() const;
    EngineResultContainer& result() const;
    /// Converts milliseconds to frames, rounded up.
    static int framesOf(float framesPerSecond, int ms);
    /// The states of the machine that a hypothesis went through: the first state, and the one after
    /// each word. If `words` is given, it gets the words.
    static Array<unsigned long long> getPath(const Hypo& hypo, Array<String>* words = nullptr,
                                             int itemN = INT_MAX);

    String name_;
    Ref<DictionaryBase> dictionary_;
    Ref<RejectionModel> confidenceEstimator_;
    Ref<RecognizerContextConfig> config_;
    int recognizerState_ = IRecognizer::DETACHED;
    Ref<AbstractEngineAcoustic> acousticEngine_;
    Array<unsigned int> fillerVocabIndexes_;

private:
    static constexpr int kVersion = 10;

    void init(RecognizerSync* recognizer);
    void deactivate();
    /// Gives the generator this context's words and settings and returns it. If another context
    /// uses it already, returns a copy.
    Ref<IConfidenceGraphGenerator> adopt(IConfidenceGraphGenerator* generator) const;
    const ResultToken& token(unsigned int i) const;
    void setWeight(float& weight, float value);

    int resultId_ = 0;
    mutable Ref<ObjectDescriptor> descriptor_;
    mutable Ref<ResultFilter> resultFilter_;
    bool active_ = false;
    Ref<EngineResultContainer> resultContainer_;
    Ref<IConfidenceGraphGenerator> confidenceGraphGenerator_;
};

/// Calls `RecognizerContext::getInstBounds`, for callers that only have the interface.
Array<InstBound> getInstBounds(IRecognizerContext* context);

class RecognizerContextFactory {
public:
    static Ref<IRecognizerContext> loadObject(ObjectInputStream* in, IRecognizer* recognizer);
};

}  // namespace QEL
