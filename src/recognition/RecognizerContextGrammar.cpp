#include "recognition/RecognizerContextGrammar.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/Tokenizer.h"
#include "grammar/GrammarSet.h"
#include "grammar/Rule.h"
#include "grammar/RuleGrammar.h"

namespace QEL {

namespace {

bool hasLivePron(const Dict& dict, unsigned int word) {
    for (int d = dict.getDictIndex(word); d != INDEXNULL; d = dict.getVariant(d)) {
        if (dict.getCost(d) < WORSTSCORE) return true;
    }
    return false;
}

}  // namespace

bool allPronsWereRemoved(Dict* dict, unsigned int word) {
    if (hasLivePron(*dict, word)) return false;
    *Log::getInfo() << "all prons for " << dict->getVocab()->getWord(word) << " had been removed\n";
    return true;
}

Ref<FsmGrammarSet> newFsmGrammarSetWithAutoAddedWords(GrammarSet* grammarSet,
                                                      DictionaryBase* dictionary, int cacheSize,
                                                      const Array<bool>& usedTokens) {
    Vocab* vocab = dictionary->getVocab().get();
    const auto arcCacheSize = static_cast<unsigned int>(std::max(cacheSize, 0));
    const auto makeFsm = [&] { return Ref(new FsmGrammarSet(grammarSet, vocab, arcCacheSize)); };
    const Ref<FsmGrammarSet> fsm = makeFsm();
    const Array<unsigned int>& words = fsm->getVocXMap();
    Dict* dict = dictionary->getDict().get();
    bool isWordAdded = false;
    for (int t = 0; t < usedTokens.size() && t < words.size(); ++t) {
        if (!usedTokens[t]) continue;
        if (words[t] != VOCABINDEXNULL && dict->getDictIndex(words[t]) != INDEXNULL &&
            !allPronsWereRemoved(dict, words[t])) {
            continue;
        }
        const String token = grammarSet->getTokenVocab()->getWord(static_cast<unsigned>(t));
        try {
            const Ref<WordInfo> word(new WordInfo(token));
            isWordAdded = true;
            if (!dictionary->addWord(word.get())) {
                *Log::getInfo() << "Failed to derive pron for: " << word->getWrittenForm() << "\n";
            }
        } catch (const Exception&) {
            *Log::getInfo() << "Failed to derive pron for: " << token << "\n";
        }
    }
    // If words were added, make the machine anew, since the vocabulary has them now.
    return isWordAdded ? makeFsm() : fsm;
}

// --- Making and storing

RecognizerContextGrammar::RecognizerContextGrammar(const String& name, Dictionary* dictionary,
                                                   ResultFilter* resultFilter,
                                                   RejectionModel* rejectionModel,
                                                   RecognizerContextConfig* config,
                                                   RecognizerSync* recognizer)
    : RecognizerContext(name, resultFilter, dictionary, rejectionModel, config, recognizer),
      grammarSet_(new GrammarSet) {
    attach(recognizer);
}

RecognizerContextGrammar::RecognizerContextGrammar(ObjectInputStream* in,
                                                   RecognizerSync* recognizer)
    : RecognizerContext(in, recognizer) {
    const int version = in->readInt();
    if (version != 1 && version != kVersion) {
        throwUnexpectedSerializedVersion(RecognizerContextGrammar::classInfo()->name, version);
    }
    read(in, grammarSet_);
    if (!grammarSet_) grammarSet_ = new GrammarSet;
    if (version == kVersion) in->readByte();
    attach(recognizer);
}

void RecognizerContextGrammar::attach(RecognizerSync* recognizer) {
    textAlignFilter_ = recognizer->getTextAlignFilter();
    recognizer->addContext(this);
}

RecognizerContextGrammar::~RecognizerContextGrammar() {
    if (isSetLocked_) grammarSet_->unlock();
}

// the context, version, grammars, a byte without meaning
void RecognizerContextGrammar::write(ObjectOutputStream* out, bool flag) const {
    RecognizerContext::write(out, flag);
    out->write(kVersion);
    out->writeReference(grammarSet_);
    out->write(false);
}

Ref<RefObject> RecognizerContextGrammar::readAndConstruct(ObjectInputStream* in,
                                                          RecognizerSync* recognizer) {
    return Ref<RefObject>(new RecognizerContextGrammar(in, recognizer));
}

// --- Activation

void RecognizerContextGrammar::setGrammarSet(IGrammarSet* set) {
    ensureInactive();
    auto* grammarSet = dynamicCast<GrammarSet>(set);
    if (!grammarSet) QEL_THROW(IllegalArgumentException, "Illegal grammar set pointer.");
    dropCompiled();
    grammarSet_ = grammarSet;
}

void RecognizerContextGrammar::setSpeedVsAccuracy(float value) {
    RecognizerContext::setSpeedVsAccuracy(value);
    tree_.configure(*config_);
}

void RecognizerContextGrammar::dropCompiled() {
    tree_.drop();
    fsmGrammarSet_ = nullptr;
    refusal_ = nullptr;
    grammarContentIds_.removeAllElements();
}

bool RecognizerContextGrammar::isUnchanged() const {
    return grammarSet_->getContentId(0) == setContentId_ &&
           dictionary_->getContentId() == dictionaryContentId_;
}

/// Adds the words of grammars that are new or have new words. Returns whether the set of used
/// grammars or one of them has changed.
bool RecognizerContextGrammar::addWordsOfNewGrammars(const Array<String>& usedGrammars) {
    bool isChanged = grammarContentIds_.getSize() != usedGrammars.size();
    for (const String& name : usedGrammars) {
        const Ref<IRuleGrammar> grammar = grammarSet_->getGrammar(name);
        const unsigned short known = grammarContentIds_.getIndex(name);
        if (known != grammarContentIds_.none) {
            const unsigned int step = grammar->getContentId() - grammarContentIds_.valueAt(known);
            if (step == 0) continue;
            isChanged = true;
            if (step < GrammarSet::kWordChange) continue;
        }
        isChanged = true;
        for (const Ref<IWord>& word : grammar->getAddedWords()) {
            addWordOrLog(dictionary_.get(), word.get());
        }
    }
    return isChanged;
}

void RecognizerContextGrammar::buildTree(const Array<bool>& usedTokens) {
    auto* words = checkedCast<Dictionary>(dictionary_.get());
    const Ref<TrellisTree> tree =
        ContextTree::make(words->getHmmDictForSearch().get(), *config_, config_->lmWeight,
                          acousticEngine_->getFastMatch().get());
    try {
        fillTree(tree, usedTokens);
    } catch (const OutOfMemoryError&) {
        throw;
    } catch (const Exception&) {
        // To find out that there are too many ways through the rules takes seconds. Each utterance
        // would do it again.
        dropCompiled();
        refusal_ = std::current_exception();
        setContentId_ = grammarSet_->getContentId(0);
        dictionaryContentId_ = dictionary_->getContentId();
        throw;
    }
}

void RecognizerContextGrammar::fillTree(const Ref<TrellisTree>& tree,
                                        const Array<bool>& usedTokens) {
    problemWords_.removeAllElements();
    const Array<unsigned int>& wordOfToken = fsmGrammarSet_->getVocXMap();
    tree->multiplexer->expectWords(usedTokens.size());
    for (int t = 0; t < usedTokens.size(); ++t) {
        if (!usedTokens[t]) continue;
        const unsigned int word = wordOfToken[t];
        const Dict& dict = *dictionary_->getDict();
        bool isKnown = word != VOCABINDEXNULL && hasLivePron(dict, word);
        try {
            if (isKnown) tree->put(word, false);
            // Look again, since `put` removes the pronunciations of a word without HMMs.
            isKnown = isKnown && hasLivePron(dict, word);
        } catch (const NoSuchElementException&) {
            // The models lack one of the word's sounds. Go on with the other words.
            isKnown = false;
        }
        if (!isKnown) {
            problemWords_.pushBack(grammarSet_->getTokenVocab()->getWord(static_cast<unsigned>(t)));
        }
    }
    if (!problemWords_.empty()) {
        *Log::getInfo() << "Grammar used " << problemWords_.size() << " undefined words, e.g.: \n";
        for (int i = 0; i < std::min(problemWords_.size(), 10); ++i) {
            *Log::getInfo() << "          " << problemWords_[i] << "\n";
        }
    }
    for (unsigned int word : fillerVocabIndexes_) tree->put(word, true);
    tree_.keep(tree, fsmGrammarSet_.get(), *config_);
}

void RecognizerContextGrammar::stateChangeActive() {
    tree_.dropIfReweighted(*config_);
    const bool isKnown = isUnchanged();
    if (isKnown && refusal_) std::rethrow_exception(refusal_);
    if (isKnown && tree_ && fsmGrammarSet_) {
        *Log::getInfo() << "Committing RuleGrammars, used grammars=" << usedGrammarN_ << "\n";
        tree_.configure(*config_);
    } else {
        Array<bool> usedTokens;
        Array<String> usedGrammars;
        try {
            usedGrammars = grammarSet_->commit(usedTokens);
        } catch (const Exception&) {
            dropCompiled();
            throw;
        }
        *Log::getInfo() << "Committing RuleGrammars, used grammars=" << usedGrammars.size() << "\n";
        if (usedGrammars.empty()) {
            *Log::getInfo() << "Committing RuleGrammars, none enabled.\n";
            dropCompiled();
            QEL_THROW(Exception, "Not a single rule in the GrammarSet is enabled.");
        }
        const bool isChanged = addWordsOfNewGrammars(usedGrammars);
        if (isChanged || !fsmGrammarSet_ || dictionary_->getContentId() != dictionaryContentId_) {
            dropCompiled();
            fsmGrammarSet_ =
                newFsmGrammarSetWithAutoAddedWords(grammarSet_.get(), dictionary_.get(),
                                                   ContextTree::cachedStateN(*config_), usedTokens);
        }
        if (tree_) {
            tree_.configure(*config_);
        } else {
            buildTree(usedTokens);
        }
        // Set this last: when something has thrown, the next activation must try again.
        for (const String& name : usedGrammars) {
            grammarContentIds_.put(name, grammarSet_->getGrammar(name)->getContentId());
        }
        usedGrammarN_ = usedGrammars.size();
        // While another context locks the dictionary, new words can't be added. Then the next
        // activation must try again.
        const bool lacksWords = dictionary_->isLocked() && !problemWords_.empty();
        dictionaryContentId_ = lacksWords ? -1 : dictionary_->getContentId();
        setContentId_ = grammarSet_->getContentId(0);
    }
    grammarSet_->lock();
    isSetLocked_ = true;
}

void RecognizerContextGrammar::stateChangeInactive() {
    if (std::exchange(isSetLocked_, false)) grammarSet_->unlock();
}

Ref<DecoderBase> RecognizerContextGrammar::getDecoder() {
    if (!fsmGrammarSet_ || !isActive()) return nullptr;
    tree_.get()->prunesAhead = true;
    return tree_.newDecoder(fsmGrammarSet_.get(), fsmGrammarSet_.get(), *config_);
}

void RecognizerContextGrammar::dropTransientObjects() {
    ensureInactive();
    tree_.drop();
}

// --- Results

Ref<IRuleParse> RecognizerContextGrammar::getRuleParse() const {
    ensureResultFinal();
    if (ruleParseResultId_ == getResultId()) return ruleParse_;
    Array<String> words;
    Array<unsigned long long> states = getPath(*getHypo(ModelScore(1)), &words);
    states[0] = fsmGrammarSet_->initial();
    ruleParse_ = nullptr;
    try {
        ruleParse_ = fsmGrammarSet_->getRuleParse(states, words);
    } catch (...) {
        const Ref<IWriter> log = Log::getInfo();
        *log << "=====================================:\n";
        *log << "ERROR in result finalization:\n";
        for (int i = 0; i < words.size(); ++i) {
            *log << words[i] << " -> " << static_cast<int>(states[i + 1]) << "\n";
        }
        throw;
    }
    ruleParseResultId_ = getResultId();
    return ruleParse_;
}

Ref<IRuleName> RecognizerContextGrammar::getRuleName() const {
    const Ref<IRuleParse> parse = getRuleParse();
    return parse ? parse->getRuleName() : nullptr;
}

Array<String> RecognizerContextGrammar::getTags() const {
    const Ref<IRuleParse> parse = getRuleParse();
    return parse ? parse->getTags() : Array<String>();
}

Ref<IRuleGrammar> RecognizerContextGrammar::createAlignmentGrammar(const String& grammarName,
                                                                   const String& text) {
    ensureInactive();
    Ref<IRuleGrammar> grammar;
    if (textAlignFilter_) {
        *Log::getInfo() << "Using custom text filter.\n";
        grammar = textAlignFilter_->buildAlignmentGrammar(grammarName, text, grammarSet_.get());
        if (!grammar) QEL_THROW(IllegalStateException, "The text filter made no grammar.");
    } else {
        *Log::getInfo() << "Using default text filter.\n";
        grammar = RuleGrammar::construct(grammarName, grammarSet_.get());
        Array<Ref<IRule>> tokens;
        for (const String& token : Tokenizer::constructStringArray(text)) {
            tokens.pushBack(RuleToken::construct(token));
        }
        grammar->setRule("main", RuleSequence::construct(tokens).get(), true);
    }
    grammar->setEnabled(true);
    return grammar;
}

}  // namespace QEL
