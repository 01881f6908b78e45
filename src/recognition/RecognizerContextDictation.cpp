/*
 * Recognises free text with a language model, which may also have grammars embedded in it or
 * placed around it. Both constructors end in attach, which hands the language model machines to
 * lm_ and registers the context with the recognizer. On activation, changed grammars are handed
 * over and their words added to the dictionary, the search tree is rebuilt if it no longer fits,
 * and the grammars are locked. After that, getDecoder can combine the tree with the machines.
 * Setters clear caches or leave a mark for the next activation, so the order of steps in
 * stateChangeActive matters.
 */
#include "recognition/RecognizerContextDictation.h"

#include <utility>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/os/linux/Timer.h"
#include "grammar/GrammarSet.h"
#include "lm/Fsm4gram.h"
#include "lm/FsmHybrid.h"
#include "lm/LmMultiwordMap.h"

namespace QEL {

namespace {

constexpr int kLastWithModels = 6;  // Newer versions store machines instead of models.
constexpr int kStoredOrder = 42;    // Always stored, but no longer used.

const char* const kNoEmbeddedGrammars = "Context doesn't support embedded grammar recognition.";
const char* const kNoOuterGrammars = "Context doesn't support outer grammar recognition.";

}  // namespace

// --- Making and storing

RecognizerContextDictation::RecognizerContextDictation(const String& name, Dictionary* dictionary,
                                                       ResultFilter* resultFilter, FsmNgram* lm,
                                                       FsmNgram* lookaheadLm,
                                                       RejectionModel* rejectionModel,
                                                       RecognizerContextConfig* config,
                                                       RecognizerSync* recognizer)
    : RecognizerContext(name, resultFilter, dictionary, rejectionModel, config, recognizer) {
    // This has to come before attach, which registers the context with the recognizer.
    if (!lm) QEL_THROW(IllegalArgumentException, "Dictation needs a language model.");
    attach(lm, lookaheadLm, recognizer);
}

// The base class reads its part of the stream first; the version below belongs to this class alone
// and is counted separately.
RecognizerContextDictation::RecognizerContextDictation(ObjectInputStream* in,
                                                       RecognizerSync* recognizer)
    : RecognizerContext(in, recognizer) {
    const Timer timer(true);
    *Log::getInfo() << "      {RecognizerContextDictation\n";
    const int version = in->readInt();
    if (version < kOldestVersion || version > kVersion) {
        throwUnexpectedSerializedVersion(RecognizerContextDictation::classInfo()->name, version);
    }
    // Only versions up to 6 depend on this number: readOldModels chooses the machines by it. For
    // newer ones it is read just to move the stream on.
    const int order = in->readInt();
    interpolWeightPriorCount_ = in->readInt();
    const Timer lmTimer(true);
    Ref<FsmNgram> lm;
    Ref<FsmNgram> lookahead;
    if (version <= kLastWithModels) {
        *Log::getInfo() << "Reading outdated RecognizerContextDictation version " << version
                        << "\n";
        readOldModels(in, order, lm, lookahead);
    } else {
        // Both machines are read with the same vocabulary object, so that they can agree on the
        // numbers of words.
        const Ref<Vocab> words(new VocabBase(true));
        readNonNull<FsmNgram, Vocab*, Vocab*>(in, lm, words.get(), nullptr);
        // The look-ahead machine may be null, unlike the main one.
        read<FsmNgram, Vocab*, Vocab*>(in, lookahead, words.get(), nullptr);
    }
    *Log::getInfo() << "        {LanguageModel " << static_cast<int>(lmTimer.getMilliSecs())
                    << "ms}\n";
    readNonNull(in, ownWords_);
    lookaheadLmWeight_ = in->readFloat();
    if (version >= 4) read(in, synonymSets_);
    // These two versions store the grammars after the machines. A set that the machine already has
    // takes precedence, and the one read here is then dropped, but it must be read in any case to
    // reach the next field.
    if (version == 6 || version == 7) {
        Ref<GrammarSet> grammars;
        read(in, grammars);
        auto* hybrid = dynamicCast<FsmHybridBase>(lm);
        if (grammars && hybrid && !hybrid->getGrammarSet()) {
            hybrid->setGrammarSet(grammars.get(), false);
        }
    }
    if (version == kVersion) alwaysUseInitialStateWithTextualContext_ = in->readBoolean();
    // The machines reach lm_ only in attach, so its caches can't be reset earlier. The flag above
    // must be read by now too, because attach reports it.
    attach(lm.get(), lookahead.get(), recognizer);
    lm_.resetCaches();
    *Log::getInfo() << "       " << static_cast<int>(timer.getMilliSecs()) << "ms}\n";
}

/// Reads old versions, which hold the models but not the machines over them.
void RecognizerContextDictation::readOldModels(ObjectInputStream* in, int order, Ref<FsmNgram>& lm,
                                               Ref<FsmNgram>& lookahead) {
    // Both models are read with this one vocabulary, and neither may be null.
    const Ref<Vocab> words(new VocabBase(true));
    Ref<LanguageModel> model;
    Ref<LanguageModel> second;
    readNonNull<LanguageModel, Vocab*, const Array<Ref<LanguageModel>>&>(in, model, words.get(),
                                                                         {});
    readNonNull<LanguageModel, Vocab*, const Array<Ref<LanguageModel>>&>(in, second, words.get(),
                                                                         {});
    if (order != 3 && order != 4) {
        QEL_THROW(IllegalArgumentException,
                  "Only language models of order 3 and 4 supported for I/O format 6 and older.");
    }
    // A context without a look-ahead model of its own has the same model stored twice. The
    // look-ahead machine then stays null instead of being a second machine over the same model.
    const bool isSame = model == second;
    if (order == 4) {
        lm = new Fsm4gram(model.get());
        if (!isSame) lookahead = new Fsm4gram(second.get());
    } else {
        lm = new FsmHybrid(model.get());
        if (!isSame) lookahead = new FsmTrigram(second.get());
    }
}

// The last step of both constructors. It needs config_ from the base class and a main machine; the
// look-ahead may be null.
void RecognizerContextDictation::attach(FsmNgram* lm, FsmNgram* lookahead,
                                        RecognizerSync* recognizer) {
    if (alwaysUseInitialStateWithTextualContext_) {
        *Log::getInfo() << "RecognizerContextDictation.alwaysUseInitialStateWithTextualContext="
                           "true, initialState="
                        << lm->toString(lm->initial()) << "\n";
    }
    lm_.init(lm, lookahead, config_->fsmCacheSize);
    const Array<Ref<LmInterpol>> models = lm_.find<LmInterpol>();
    // The weights are kept by position: entry i belongs to the i-th model that find returns, so
    // the two must be matched in the same order.
    for (const Ref<LmInterpol>& m : models) storedInterpolWeights_.pushBack(m->lambda);
    if (!models.empty()) {
        // Note the model now, not when a speaker's model comes: another context that shares
        // `models[0]` may have replaced it by then.
        storedLm2_ = models[0]->lm2;
        // The second model and the word weights are noted for the first interpolated model only,
        // while lambda is noted for each one.
        storedWordLambdas_ = models[0]->wordLambdas;
    }
    // Registration comes last, when the machines are in place.
    recognizer->addContext(this);
}

// Once the base destructor runs, a virtual call no longer reaches stateChangeInactive of this
// class. Locks that are still held must therefore be released here.
RecognizerContextDictation::~RecognizerContextDictation() { unlockGrammars(); }

// the context, version, order, prior count, machines, words, look-ahead weight, synonyms, flag
void RecognizerContextDictation::write(ObjectOutputStream* out, bool flag) const {
    RecognizerContext::write(out, flag);
    out->write(kVersion);
    out->write(kStoredOrder);
    out->write(interpolWeightPriorCount_);
    {
        // The block limits the life of the restorers: they must exist until both machines are
        // written, and are destroyed before the remaining fields follow.
        const std::list<LmInterpolRestorer> restorers = takeSpeakerOut();
        out->writeReference(lm_.get());
        out->writeReference(lm_.getLookahead());
    }
    out->writeReference(ownWords_);
    out->write(lookaheadLmWeight_);
    out->writeReference(synonymSets_);
    out->write(alwaysUseInitialStateWithTextualContext_);
}

Ref<RefObject> RecognizerContextDictation::readAndConstruct(ObjectInputStream* in,
                                                            RecognizerSync* recognizer) {
    return Ref<RefObject>(new RecognizerContextDictation(in, recognizer));
}

// --- Activation

void RecognizerContextDictation::stateChangeActive() {
    // This must be first: it may add words to the dictionary and drop the tree, and the checks
    // below have to see both.
    followGrammars();
    // The tree is made from the dictionary's entries, so it is of no use once the content differs
    // from what buildTree noted.
    if (dictionary_->getContentId() != dictionaryContentId_) tree_.drop();
    tree_.dropIfReweighted(*config_);
    // The mark is cleared only after the update, so if that throws, the next activation tries
    // again.
    if (wordsChanged_) {
        updateWordActivation();
        wordsChanged_ = false;
    }
    if (!tree_) buildTree();
    // Locking is left to the end, so that a failure in the steps above leaves no grammar locked.
    // Each set is noted right after its own lock; if the second lock throws, the first set is
    // still known to unlockGrammars.
    for (const Ref<GrammarSet>& grammars : {getEmbeddedGrammars_(), getOuterGrammars_()}) {
        if (!grammars) continue;
        grammars->lock();
        lockedGrammars_.pushBack(grammars);
    }
    const FsmNgram& lm = *lm_.get();
    *Log::getInfo() << "RecognizerContextDictation::commit leftContext="
                    << lm.toString(lm.initial())
                    << " exitSymbol=" << dictionary_->getVocab()->toString(lm.getExitSymbol())
                    << "\n";
}

void RecognizerContextDictation::stateChangeInactive() { unlockGrammars(); }

// Works from the noted sets and not from those the language model has now, so that exactly the
// locked ones are released. The list is then emptied, which makes a second call harmless, as when
// the destructor follows a deactivation.
void RecognizerContextDictation::unlockGrammars() {
    for (const Ref<GrammarSet>& grammars : lockedGrammars_) grammars->unlock();
    lockedGrammars_.removeAllElements();
}

/// Gives the grammars to the language model if they were exchanged or edited, and adds their words
/// to the dictionary.
void RecognizerContextDictation::followGrammars() {
    FsmHybridBase* hybrid = lm_.getHybrid();
    if (!hybrid) return;
    const Ref<GrammarSet> embedded = getEmbeddedGrammars_();
    const Ref<GrammarSet> outer = getOuterGrammars_();
    // An id differs if a set was edited, and also after a setter has stored kNotHandedOver. One
    // difference is enough to have both sets processed again.
    if (getOuterGrammarsContentId() != outerContentId_ ||
        getEmbeddedGrammarsContentId() != embeddedContentId_) {
        // Cleared once for both sets, since the two calls below add to the same list.
        problemWords_.removeAllElements();
        // The sets must be committed, and their words put into the dictionary, before the machine
        // gets them. The second call passes the machine because only the outer grammars can have
        // tokens that lead over to the language model.
        processAddedWords(embedded.get(), nullptr);
        processAddedWords(outer.get(), hybrid);
        *Log::getInfo() << "RecognizerContextDictation::stateChangeActive embedded or outer "
                           "grammar definition changed.\n";
        hybrid->setGrammarSet(embedded.get(), hybrid->isDeterminized());
        // Only set outer grammars if there are any, since the call forgets the text before the
        // cursor.
        if (outer) hybrid->setOuterGrammarSet(outer.get());
        lm_.followGrammars();
        tree_.drop();
        // The ids are noted only when everything has succeeded. If a commit throws, the old ones
        // remain and the next activation repeats the work. They are asked for anew because the
        // sets have been committed since the comparison.
        outerContentId_ = getOuterGrammarsContentId();
        embeddedContentId_ = getEmbeddedGrammarsContentId();
    }
    const Ref<HybridStateMapper> mapper = hybrid->getHybridStateMapper();
    // Asked before the flush, so that the answer is about the states the caches were filled with.
    const bool numbersStates = mapper && mapper->getSize() > 0;
    hybrid->flushTransientCaches();
    // The caches know states by their numbers and contain the costs of rules, so they must be
    // cleared when either has changed.
    if (std::exchange(grammarCostsChanged_, false) || numbersStates) {
        // The exchange comes first in the condition, so the mark is cleared even when numbered
        // states alone would be reason enough to get here.
        lm_.resetLookahead();
        tree_.clearCosts();
    }
}

// Commits a set and adds its words to the dictionary. A word that can't be added is logged and
// doesn't hold up the others, but a failed commit ends the call. The language model must be a
// hybrid, which followGrammars has checked; the parameter only tells which tokens to pass over and
// is null for embedded grammars.
void RecognizerContextDictation::processAddedWords(GrammarSet* grammars,
                                                   const FsmHybridBase* hybrid) {
    if (!grammars) return;
    Array<bool> usedTokens;
    Array<String> usedGrammars;
    try {
        usedGrammars = grammars->commit(usedTokens);
    } catch (const Exception& e) {
        *Log::getInfo() << "RecognizerContextDictation::processAddedWords failure committing "
                           "grammar set"
                        << e.message() << "\n";
        // Passing the error on makes the activation fail, so the context stays inactive instead of
        // running with grammars that weren't committed.
        throw;
    }
    const Ref<CFGTokenVocab> tokens = grammars->getTokenVocab();
    // The unknown tokens must be gathered before the loops below add them, because afterwards the
    // vocabulary would know them and they couldn't be told from words of free text.
    Array<String> newWords;
    tokens->texts.forEach([&](unsigned int i) {
        const String& token = tokens->texts.keyAt(i);
        if (dictionary_->getVocab()->getIndex(token) == VOCABINDEXNULL) newWords.pushBack(token);
    });
    // Words that the grammars define themselves go first. The next loop then finds them defined
    // and doesn't derive a pronunciation for them.
    for (const String& name : usedGrammars) {
        for (const Ref<IWord>& word : grammars->getGrammar(name)->getAddedWords()) {
            try {
                if (dictionary_->addWord(word.get())) continue;
                *Log::getInfo() << "Failed to add word: " << word->getWrittenForm() << "\n";
            } catch (const IllegalArgumentException& e) {
                *Log::getInfo() << "Failed to add word: " << e.message() << "\n";
                problemWords_.pushBack(word->getInternalForm());
            }
        }
    }
    for (int t = 0; t < usedTokens.size(); ++t) {
        // Tokens that the commit didn't mark as used need no pronunciation.
        if (!usedTokens[t]) continue;
        const String token = tokens->getWord(static_cast<unsigned>(t));
        // Such a token marks the way from a grammar into the language model and isn't a word to be
        // spoken, so it stays out of the dictionary.
        if (hybrid && hybrid->isGrammarToLmTransition(token)) continue;
        if (dictionary_->isDefined(token)) continue;
        try {
            // Only the text is given, so the pronunciation has to be derived. A false result and
            // an exception both lead to the message below.
            if (dictionary_->addWord(Ref(new WordInfo(token)).get())) continue;
        } catch (const IllegalArgumentException&) {
            // The derived pronunciation has sounds that the recognizer lacks.
        }
        *Log::getInfo() << "Failed to derive pronunciation for word:" << token << "\n";
        problemWords_.pushBack(token);
    }
    // Allow the new words in grammars only, not in free text.
    for (const String& word : newWords) lm_.getHybrid()->setLmWordActivation(word, false);
}

/// Tells for each word whether it can be recognised. Those can that came with the dictionary or are
/// in the grammars, unless word lists have changed it.
Array<bool> RecognizerContextDictation::findActiveWords() const {
    FsmHybridBase* hybrid = lm_.getHybrid();
    const Vocab& vocab = *dictionary_->getVocab();
    // The dictionary's base words have the lowest numbers. With 5 base words in a vocabulary of 8,
    // entries 0 to 4 start as true and 5 to 7 as false. The minimum keeps the fill inside the
    // array if the vocabulary is the smaller one.
    Array<bool> isActive(vocab.getSize(), false);
    std::fill_n(isActive.begin(), std::min(dictionary_->getBaseWordN(), vocab.getSize()), true);
    // The word lists override the start values: an entry with a value was added, one with null was
    // taken away. The language model is told the same, so that the tree and free text agree.
    appliedWords_->words.forEach([&](unsigned int i) {
        const String& word = appliedWords_->words.keyAt(i);
        const unsigned int index = vocab.getIndex(word);
        if (index == VOCABINDEXNULL) return;
        const bool isAdded = !appliedWords_->words.valueAt(i).isNull();
        isActive[static_cast<int>(index)] = isAdded;
        if (hybrid) hybrid->setLmWordActivation(word, isAdded);
    });
    // The grammars come last and only switch words on. A word that a list took away but a grammar
    // uses is thus in the tree, while the language model still has it switched off, so it can't
    // appear in free text.
    for (const Ref<GrammarSet>& grammars : {getEmbeddedGrammars_(), getOuterGrammars_()}) {
        if (!grammars) continue;
        const Ref<CFGTokenVocab> tokens = grammars->getTokenVocab();
        tokens->texts.forEach([&](unsigned int i) {
            const unsigned int index = vocab.getIndex(tokens->texts.keyAt(i));
            if (index != VOCABINDEXNULL) isActive[static_cast<int>(index)] = true;
        });
    }
    return isActive;
}

void RecognizerContextDictation::buildTree() {
    // Taken before the dictionary is used. If its content changes while the tree is being built,
    // the noted id is out of date, and the next activation builds the tree again.
    const int contentId = dictionary_->getContentId();
    auto* words = checkedCast<Dictionary>(dictionary_.get());
    const Ref<TrellisTree> tree =
        ContextTree::make(words->getHmmDictForSearch().get(), *config_, lookaheadLmWeight_,
                          acousticEngine_->getFastMatch().get());
    const Dict& dict = *dictionary_->getDict();
    const Array<bool> isActive = findActiveWords();
    tree->multiplexer->expectWords(isActive.size());
    for (int word = 0; word < isActive.size(); ++word) {
        if (!isActive[word]) continue;
        try {
            // A word can have several entries, chained by getVariant until INDEXNULL, and each
            // goes into the tree. An exception ends the chain of this word only; the loop goes on
            // with the next word.
            for (int d = dict.getDictIndex(static_cast<unsigned>(word)); d != INDEXNULL;
                 d = dict.getVariant(d)) {
                tree->putDictX(d, false);
            }
        } catch (const Exception&) {
            *Log::getErr() << "ERROR: tried to add undefined word-index to trellisTree.\n";
        }
    }
    // Fillers go in whatever findActiveWords says about them, and are marked as such by the second
    // argument.
    for (unsigned int word : fillerVocabIndexes_) tree->put(word, true);
    // Until here the tree is held only locally, so an exception leaves tree_ without a half-built
    // one.
    tree_.keep(tree, *config_);
    dictionaryContentId_ = contentId;
    const RecognizerContextConfig& c = *config_;
    *Log::getInfo() << "RecognizerContextDictation::commit lmWeight=" << c.lmWeight
                    << " lmPenalty=" << c.lmPenalty << " fillerCost=" << c.fillerCost
                    << " lmLaWeight=" << lookaheadLmWeight_ << " beamWidth=" << c.beamWidth
                    << " wordBeamWidth=" << c.wordBeamWidth << " heapBeamWidth=" << c.heapBeamWidth
                    << " heapN=" << c.heapTopN << "\n";
}

// Makes a new decoder over the current tree, or returns null while the context is inactive.
// Activation has made sure that there is a tree. The word beam width and the punctuation settings
// are taken from the config at each call, so changing them doesn't need a new tree.
Ref<DecoderBase> RecognizerContextDictation::getDecoder() {
    if (!isActive()) return nullptr;
    // In free text, words can end everywhere, so bad word ends can be dropped. Grammars need all
    // the ends that they have.
    tree_.get()->leafBeamWidth = ModelScore(config_->wordBeamWidth);
    const Ref<Fsm> searchFsm = lm_.getSearchFsm();
    const Ref<Decoder> decoder =
        tree_.newDecoder(searchFsm.get(), lm_.getLookaheadFsm().get(), *config_);
    // Without such tokens, the decoder keeps its own values for all four settings.
    if (!config_->autoPunctTokens.empty()) {
        decoder->setAutoPunctTokens(config_->autoPunctTokens);
        decoder->autoPunctCost = ModelScore(config_->autoPunctPenalty);
        decoder->autoPunctBeamWidth = ModelScore(config_->autoPunctBeamWidth);
        decoder->emitAutoPunct = config_->insertAutoPunctTokens;
    }
    const FsmNgram& lm = *lm_.get();
    // With text before the cursor, the machine starts in a state other than the default one. The
    // flag lets the search begin in both, so that the utterance may also be taken as unconnected
    // to that text. If the two are equal, adding the state would only repeat it.
    if (alwaysUseInitialStateWithTextualContext_ && lm.initial() != lm.defaultInitial()) {
        decoder->addInitialState(lm.defaultInitial());
    }
    return decoder;
}

void RecognizerContextDictation::dropTransientObjects() {
    // The decoder of an active context works on the tree that is dropped here. The next activation
    // builds a new one.
    ensureInactive();
    tree_.drop();
    lm_.resetCaches();
}

// --- Settings

void RecognizerContextDictation::resetCosts() {
    // The tree and the machines both hold costs that contain the weight and penalty, so both must
    // forget them when either is changed.
    tree_.clearCosts();
    lm_.resetCaches();
}

void RecognizerContextDictation::setSpeedVsAccuracy(float value) {
    RecognizerContext::setSpeedVsAccuracy(value);
    updateParams();
}

// The weight is held in several places: the config, the look-ahead and each multiword map. All
// must be changed before the cached costs are cleared. A separate look-ahead weight is overwritten
// here, so it has to be set after this call.
void RecognizerContextDictation::setLmWeight(float weight) {
    RecognizerContext::setLmWeight(weight);
    setLookaheadLmWeight(weight);
    for (const Ref<LmMultiwordMap>& map : lm_.find<LmMultiwordMap>()) map->lmWeight = weight;
    resetCosts();
}

void RecognizerContextDictation::setLmPenalty(float penalty) {
    RecognizerContext::setLmPenalty(penalty);
    // The maps have their own copy of the penalty, which would otherwise stay at the old value.
    for (const Ref<LmMultiwordMap>& map : lm_.find<LmMultiwordMap>()) map->lmPenalty = penalty;
    resetCosts();
}

// --- Grammars

Ref<GrammarSet> RecognizerContextDictation::getEmbeddedGrammars_() const {
    const FsmHybridBase* hybrid = lm_.getHybrid();
    return hybrid ? hybrid->getGrammarSet() : nullptr;
}

Ref<GrammarSet> RecognizerContextDictation::getOuterGrammars_() const {
    const FsmHybridBase* hybrid = lm_.getHybrid();
    return hybrid ? hybrid->getOuterGrammarSet() : nullptr;
}

// Returns 0 if there is no set, so the comparison in followGrammars also notices a set that was
// put in or taken away.
unsigned int RecognizerContextDictation::getEmbeddedGrammarsContentId() const {
    const Ref<GrammarSet> grammars = getEmbeddedGrammars_();
    return grammars ? grammars->getContentId(0) : 0;
}

unsigned int RecognizerContextDictation::getOuterGrammarsContentId() const {
    const Ref<GrammarSet> grammars = getOuterGrammars_();
    return grammars ? grammars->getContentId(0) : 0;
}

Ref<IGrammarSet> RecognizerContextDictation::getEmbeddedGrammars() const {
    return Ref<IGrammarSet>(getEmbeddedGrammars_().get());
}

Ref<IGrammarSet> RecognizerContextDictation::getOuterGrammars() const {
    return Ref<IGrammarSet>(getOuterGrammars_().get());
}

// For calls that make sense only with a hybrid language model. The caller supplies the text of the
// exception.
FsmHybridBase& RecognizerContextDictation::requireHybrid(const char* refusal) const {
    FsmHybridBase* hybrid = lm_.getHybrid();
    if (!hybrid) QEL_THROW(IllegalArgumentException, refusal);
    return *hybrid;
}

void RecognizerContextDictation::setEmbeddedGrammars(IGrammarSet* grammars, float cost,
                                                     bool determinized) {
    ensureInactive();
    // Removing grammars where there can't be any is accepted as done; only a real set is refused.
    if (!grammars && !lm_.getHybrid()) return;
    FsmHybridBase& hybrid = requireHybrid(kNoEmbeddedGrammars);
    hybrid.setGrammarSet(dynamicCast<GrammarSet>(grammars), determinized);
    hybrid.setWordTransitionCost(ModelScore(cost));
    *Log::getInfo() << "Setting grammar set on fsm hybrid with cost=" << cost
                    << " and determinized flag set to=" << String::valueOf(determinized) << "\n";
    // The next activation then commits the set and adds its words to the dictionary, which hasn't
    // happened yet.
    embeddedContentId_ = kNotHandedOver;
    lm_.followGrammars();
}

void RecognizerContextDictation::setOuterGrammars(IGrammarSet* grammars) {
    ensureInactive();
    if (!grammars && !lm_.getHybrid()) return;
    FsmHybridBase& hybrid = requireHybrid(kNoOuterGrammars);
    auto* set = dynamicCast<GrammarSet>(grammars);
    // Setting the same set again would needlessly make the machine forget the text before the
    // cursor. Edits within the set aren't missed, since followGrammars finds them by the content
    // id.
    if (hybrid.getOuterGrammarSet().get() == set) return;
    *Log::getInfo() << "RecognizerContextDictation::setOuterGrammars Set outer grammar set on fsm "
                       "hybrid; null?"
                    << (set ? "false" : "true") << " \n";
    hybrid.setOuterGrammarSet(set);
    outerContentId_ = kNotHandedOver;
    lm_.followGrammars();
}

void RecognizerContextDictation::setDefaultGrammarTransitionCost(float cost) {
    requireHybrid(kNoEmbeddedGrammars).setGrammarRuleTransitionCost(String(), ModelScore(cost));
    // The context may be active here, so the caches aren't touched; followGrammars clears them at
    // the next activation. The same goes for the two setters below.
    grammarCostsChanged_ = true;
}

void RecognizerContextDictation::setGrammarRuleTransitionCost(String ruleName, float cost) {
    // Rules are words of the language model, written with angle brackets.
    const bool isBare = !ruleName.isNull() && !ruleName.startsWith("<");
    // A bare name such as date gets its brackets here. A name that starts with one is passed on as
    // it is, and so is a null name.
    requireHybrid(kNoEmbeddedGrammars)
        .setGrammarRuleTransitionCost(isBare ? "<" + ruleName + ">" : ruleName, ModelScore(cost));
    grammarCostsChanged_ = true;
}

void RecognizerContextDictation::useCarryForwardCost(bool value) {
    requireHybrid(kNoEmbeddedGrammars).useCarryForwardCost(value);
    grammarCostsChanged_ = true;
}

void RecognizerContextDictation::setGrammarToLmTransition(String token,
                                                          const Array<String>& lmContext,
                                                          String word) {
    ensureInactive();
    // From now on processAddedWords passes over this token in the outer grammars. As that function
    // runs only on activation, the context must be inactive here.
    requireHybrid(kNoOuterGrammars).setGrammarToLmTransition(token, lmContext, word);
    // Have the grammars handed over again: the token no longer counts as a word of the outer
    // grammars, but the caches still have it.
    outerContentId_ = kNotHandedOver;
}

}  // namespace QEL
