#pragma once

#include <exception>

#include "grammar/FsmGrammarSet.h"
#include "grammar/TextAlignFilter.h"
#include "recognition/ContextFactory.h"
#include "recognition/ContextTree.h"
#include "recognition/RecognizerContext.h"

namespace QEL {

/// Recognises the phrases of rule grammars. What is built for an activation is kept until the
/// grammars or the dictionary change; a reset frees the tree of words, which is most of it.
class RecognizerContextGrammar
    : public RecognizerContext,
      public IRecognizerContextGrammar,
      public ContextFactory<RecognizerContextGrammar, IRecognizerContextGrammar> {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/RecognizerContextGrammar",
               RecognizerContext, IRecognizerContextGrammar)

public:
    RecognizerContextGrammar(const String& name, Dictionary* dictionary, ResultFilter* resultFilter,
                             RejectionModel* rejectionModel, RecognizerContextConfig* config,
                             RecognizerSync* recognizer);
    RecognizerContextGrammar(ObjectInputStream* in, RecognizerSync* recognizer);
    ~RecognizerContextGrammar() override;
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, RecognizerSync* recognizer);
    static void registerClassForDeserialization() { registerReader<RecognizerContextGrammar>(); }
    void write(ObjectOutputStream* out, bool flag) const override;

    Ref<DecoderBase> getDecoder() override;
    int getFurtherFrameN() const override {
        return tree_.get() ? FrameLimits::getFurtherFrameN(*tree_.get()) : 0;
    }
    void dropTransientObjects() override;
    void setSpeedVsAccuracy(float value) override;

    Ref<IGrammarSet> getGrammarSet() const override { return grammarSet_; }
    void setGrammarSet(IGrammarSet* set) override;
    Array<String> getProblemWords() const override { return problemWords_; }
    Ref<IRuleName> getRuleName() const override;
    Ref<IRuleParse> getRuleParse() const override;
    Array<String> getTags() const override;
    Ref<IRuleGrammar> createAlignmentGrammar(const String& grammarName,
                                             const String& text) override;
    const Ref<TrellisTree>& getTrellisTree() const { return tree_.get(); }
    /// The compiled grammars, or null before the first activation.
    const Ref<FsmGrammarSet>& getFsmGrammarSet() const { return fsmGrammarSet_; }

protected:
    void stateChangeActive() override;
    void stateChangeInactive() override;

private:
    static constexpr int kVersion = 2;

    /// For each grammar the number of the content that was compiled.
    using ContentIds = IndexMap<unsigned short, String, unsigned int>;

    void attach(RecognizerSync* recognizer);
    void dropCompiled();
    /// Whether grammars and dictionary are those of the last activation.
    bool isUnchanged() const;
    bool addWordsOfNewGrammars(const Array<String>& usedGrammars);
    void buildTree(const Array<bool>& usedTokens);
    void fillTree(const Ref<TrellisTree>& tree, const Array<bool>& usedTokens);

    Ref<GrammarSet> grammarSet_;
    Ref<FsmGrammarSet> fsmGrammarSet_;
    ContextTree tree_;
    /// Why the last activation has failed, if it would fail again.
    std::exception_ptr refusal_;
    ContentIds grammarContentIds_;
    Array<String> problemWords_;
    int dictionaryContentId_ = -1;
    unsigned int setContentId_ = 0;
    int usedGrammarN_ = 0;
    Ref<TextAlignFilter> textAlignFilter_;
    bool isSetLocked_ = false;
    mutable int ruleParseResultId_ = -1;
    mutable Ref<IRuleParse> ruleParse_;
};

/// Compiles a grammar set that was committed. Adds the words that the dictionary lacks, as far as
/// it can derive their pronunciations.
Ref<FsmGrammarSet> newFsmGrammarSetWithAutoAddedWords(GrammarSet* grammarSet,
                                                      DictionaryBase* dictionary, int cacheSize,
                                                      const Array<bool>& usedTokens);
bool allPronsWereRemoved(Dict* dict, unsigned int word);

class RecognizerContextGrammarFactory
    : public ContextFactory<RecognizerContextGrammar, IRecognizerContextGrammar> {};

}  // namespace QEL
