#pragma once

#include "decoder/GrammarDecoder.h"
#include "recognition/ContextFactory.h"
#include "recognition/RecognizerContext.h"

namespace QEL {

/// Recognises the word sequences of a network with `GrammarDecoder`, which builds its trees of
/// words only for states that it reaches. Use it for large networks of which little is said.
class RecognizerContextFsm2 : public RecognizerContext, public IRecognizerContextFsm2 {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/RecognizerContextFsm2", RecognizerContext,
               IRecognizerContextFsm2)

public:
    /// If the HMM map is null, that of the recognizer is used, which must then be an `HmmMap`.
    RecognizerContextFsm2(const String& name, DictionaryBase* dictionary,
                          ResultFilter* resultFilter, RejectionModel* rejectionModel,
                          RecognizerContextConfig* config, RecognizerSync* recognizer,
                          HmmMap* hmmMap);
    RecognizerContextFsm2(ObjectInputStream* in, RecognizerSync* recognizer);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, RecognizerSync* recognizer);
    static void registerClassForDeserialization() { registerReader<RecognizerContextFsm2>(); }
    void write(ObjectOutputStream* out, bool flag) const override;

    /// Returns the same decoder for every utterance. Returns null without a language model.
    Ref<DecoderBase> getDecoder() override;
    void endOfUtterance(EngineResultContainer*) override { grammarDecoder_->endOfUtterance(); }
    void setSpeedVsAccuracy(float value) override;
    void updateParams();
    void removeInstMapAndNames() override;

    /// The context uses the graph's network itself, so later edits take effect.
    void setLanguageModel(IGraph* graph) override;
    /// Converts the grammars in their present state. Words that the dictionary lacks can't be
    /// recognised.
    void setLanguageModel(IGrammarSet* grammars) override;
    void setLanguageModel(Fsm* fsm);
    Ref<Fsm> getLanguageModel() const { return grammarDecoder_->getFsm(); }
    void setFsm(Fsm* fsm);
    using IRecognizerContextFsm2::defineStartingPoints;
    void defineStartingPoints(const Array<unsigned long long>& states) override;
    const Array<unsigned long long>& getStartingPoints() const override;
    Array<unsigned long long> getResultPath() const override { return getPath(*getHypo()); }
    void setPrivateHeapSize(int bytes) { grammarDecoder_->setPrivateHeapSize(bytes); }

protected:
    void stateChangeActive() override {}

private:
    static constexpr int kVersion = 1;
    static constexpr unsigned int kArcCacheSize = 100;

    Ref<GrammarDecoder> grammarDecoder_;
    Array<unsigned long long> startingPoints_;
    mutable Array<unsigned long long> startingPointsCopy_;  // Callers hold this copy.
};

class RecognizerContextFsm2Factory
    : public ContextLoader<RecognizerContextFsm2, IRecognizerContextFsm2> {
public:
    static Ref<IRecognizerContextFsm2> construct(IRecognizer* recognizer, IDictionary* dictionary);
};

}  // namespace QEL
