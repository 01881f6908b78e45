// Dictation: the words of a speaker, the text around the cursor, and the results.

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"
#include "lm/LmBigramCache.h"
#include "lm/LmClassMap.h"
#include "recognition/DbUserProfile.h"
#include "recognition/PropertyLm.h"
#include "recognition/RecognizerContextDictation.h"
#include "recognition/SymbolConfidence.h"

namespace QEL {

namespace {

// The property under this key carries two things at once: a language model and the content of the
// bigram cache. Either may be there without the other, so getLm() has to be tested before the
// model is used.
const char* const kSpeakerData = "lmSpeakerData";
const char* const kInterpolWeights = "lmSpeakerDataInterpolWeight";

/// The index of the first word that weights can be learnt from, since learning needs the words
/// before it.
constexpr int kFirstScoredWord = 2;

/// Finds a language model in the profile or the nearest parent that has one, or returns null. A
/// speaker's own profile may only hold what he said lately.
Ref<Property> findSpeakerLm(const DbUserProfile* profile) {
    // A PropertyLm without a model doesn't end the search. updateProfile stores such data when a
    // speaker has nothing but his cache content, and the model of his group must still be found
    // behind it.
    for (; profile; profile = profile->getParent().get()) {
        const Ref<Property> found = profile->getProperty(kSpeakerData);
        const auto* data = dynamicCast<PropertyLm>(found);
        if (data && data->getLm()) return found;
    }
    return nullptr;
}

// Gives the whole model one weight. The weights of single words are cleared as well, since those
// of the former second model would otherwise stay in force beside the new default.
void setOnlyWeight(LmInterpol& lm, float weight) {
    lm.setDefaultLambda(weight);
    std::fill(lm.wordLambdas.begin(), lm.wordLambdas.end(), LmInterpol::kNoLambda);
}

/// Calls f(word, class) for all words that were put into a class of the language model.
template <class F>
void forEachClassWord(const WordActivation& activation, F f) {
    activation.words.forEach([&](unsigned int i) {
        const String& wordClass = activation.words.valueAt(i);
        // A null class marks a removed word and an empty one a word that was added without a
        // class. Neither has a class to be put into.
        if (wordClass.isNull() || wordClass == "") return;
        f(activation.words.keyAt(i), wordClass);
    });
}

/// Leaves out pairs with words that this vocabulary lacks, since the pairs may come from another
/// model.
Array<String> knownPairs(const Array<String>& words, const Vocab& vocab) {
    const auto isKnown = [&](const String& w) { return vocab.getIndex(w) != VOCABINDEXNULL; };
    // A vocabulary with an entry for unknown words takes the list as it is, so nothing is
    // filtered.
    if (isKnown("<UNK>")) return words;
    Array<String> known;
    // A pair is kept or dropped as a whole, so that the words behind it stay aligned. If c is
    // unknown, {a, b, c, d, e} becomes {a, b}: c takes d with it, and e has no partner.
    for (int i = 0; i + 1 < words.size(); i += 2) {
        if (!isKnown(words[i]) || !isKnown(words[i + 1])) continue;
        known.pushBack(words[i]);
        known.pushBack(words[i + 1]);
    }
    return known;
}

bool knows(const LmClassMap& map, const String& wordClass) {
    return map.vocab->getIndex(wordClass) != VOCABINDEXNULL;
}

}  // namespace

// --- Word lists

void RecognizerContextDictation::changeWords(const String& word, const String& wordClass,
                                             float logProb) {
    // The lists may change only between activations. The change is merely noted here; the models
    // get it when updateWordActivation runs.
    ensureInactive();
    // Null stands for removal, "" for adding without a class. The entry of a removed word is
    // stored too, since it has to hide a word of the same name in the profile.
    if (wordClass.isNull()) {
        ownWords_->words.put(word, String());
    } else {
        ownWords_->addWord(word, wordClass, logProb);
    }
    // The owner is null when no profile is set. updateProfile uses this to keep one speaker's
    // words out of another's profile.
    wordOwners_.put(word, speaker_);
    wordsChanged_ = true;
}

void RecognizerContextDictation::addWord(const String& word) { changeWords(word, "", 0); }

bool RecognizerContextDictation::addWord(const String& word, const String& wordClass,
                                         float logProb) {
    // A null class from the caller would be taken for a removal by changeWords, so it is turned
    // into the empty class first.
    changeWords(word, wordClass.isNull() ? String("") : wordClass, logProb);
    const Array<Ref<LmClassMap>> maps = lm_.find<LmClassMap>();
    // The result says whether at least one class map knows the class. The word has been recorded
    // in either case.
    return std::any_of(maps.begin(), maps.end(),
                       [&](const Ref<LmClassMap>& map) { return knows(*map, wordClass); });
}

void RecognizerContextDictation::removeWord(const String& word) { changeWords(word, String(), 0); }

void RecognizerContextDictation::resetWordlistChanges() {
    ensureInactive();
    // With nothing to take back, wordsChanged_ keeps its value.
    if (ownWords_->empty() && profileWords_->empty()) return;
    ownWords_ = new WordActivation;
    // The owners must go together with the own words, because updateProfile walks through them to
    // decide what to leave out.
    wordOwners_.removeAllElements();
    profileWords_ = new WordActivation;
    wordsChanged_ = true;
}

// The caller's own changes win over the profile. The test is for an entry, not for a class: if the
// profile has a word with a class and the word was then removed here, the own entry with its null
// class is the one that answers.
const WordActivation& RecognizerContextDictation::listWith(const String& word) const {
    const auto& own = ownWords_->words;
    return own.getIndex(word) != own.none ? *ownWords_ : *profileWords_;
}

String RecognizerContextDictation::getWordClass(const String& word) const {
    return listWith(word).getWordClass(word);
}

float RecognizerContextDictation::getWordClassProb(const String& word) const {
    return listWith(word).getWordClassProb(word);
}

// Builds a new object on each call, so updateWordActivation can keep the result in appliedWords_
// while changeWords goes on altering ownWords_.
Ref<WordActivation> RecognizerContextDictation::mergeWords() const {
    const Ref<WordActivation> words(new WordActivation);
    words->merge(profileWords_.get());
    words->merge(ownWords_.get());
    return words;
}

Ref<WordActivation> RecognizerContextDictation::getCurrentWordActivation() const {
    // During an activation the answer is what the models really use. A profile set in the meantime
    // shows up in the lists after the activation.
    return isActive() ? appliedWords_ : mergeWords();
}

Array<String> RecognizerContextDictation::listAddedWords() const {
    return getCurrentWordActivation()->getAddedWords();
}

Array<String> RecognizerContextDictation::listRemovedWords() const {
    return getCurrentWordActivation()->getRemovedWords();
}

// Brings the class maps, the hybrid machine and the caches from the list in appliedWords_ to the
// merged one. The former list is needed to undo its effects, so it is replaced near the end.
void RecognizerContextDictation::updateWordActivation() {
    const Ref<WordActivation> words = mergeWords();
    // With equal lists the tree of words is kept, which would otherwise have to be built again.
    if (appliedWords_->equals(words.get())) return;
    const Array<Ref<LmClassMap>> maps = lm_.find<LmClassMap>();
    // All former classes are reset before the first new word is set. In a single loop, the reset
    // for a second word of the same class would wipe out the first. Classes that have no words any
    // more are emptied here too.
    forEachClassWord(*appliedWords_, [&](const String&, const String& wordClass) {
        for (const Ref<LmClassMap>& map : maps) {
            if (knows(*map, wordClass)) map->reset(wordClass);
        }
    });
    forEachClassWord(*words, [&](const String& word, const String& wordClass) {
        const float logProb = words->getWordClassProb(word);
        for (const Ref<LmClassMap>& map : maps) {
            if (!knows(*map, wordClass)) continue;
            try {
                map->setMap(word, wordClass, logProb);
                *Log::getInfo() << "Successfully added " << word << " to " << wordClass
                                << " lprob=" << logProb << "\n";
            } catch (const Exception& e) {
                // Go on with the other words, so that the speaker can still dictate.
                *Log::getInfo() << "Failed to add " << word << " to " << wordClass << ": "
                                << e.message() << "\n";
            }
        }
    });
    // Puts the words of the former list back to their plain state: allowed in the language model
    // if they belong to the base dictionary. With 50000 base words, index 49999 is allowed and
    // 50000 isn't.
    if (FsmHybridBase* hybrid = lm_.getHybrid()) {
        appliedWords_->words.forEach([&](unsigned int i) {
            const String& word = appliedWords_->words.keyAt(i);
            // Words behind the dictionary's first ones were added later. They may only be allowed
            // in grammars.
            const bool isOwn =
                lm_.get()->getInputVocab()->getIndex(word) < dictionary_->getBaseWordN();
            hybrid->setLmWordActivation(word, isOwn);
        });
    }
    // Costs in the caches don't include the new words.
    resetCosts();
    // From here on the new list counts as applied, and the next call compares against it.
    appliedWords_ = words;
    tree_.drop();
}

// --- Profiles

void RecognizerContextDictation::setProfile(DbUserProfile* profile) {
    // A null profile means that no speaker is there: the key becomes null, the word list empty,
    // and the models return to those of the recognizer.
    speaker_ = profile ? profile->getKey() : String();
    profileWords_ = profile ? profile->getWordActivation(getName()) : nullptr;
    if (!profileWords_) profileWords_ = new WordActivation;
    wordsChanged_ = true;
    const Ref<Property> found = profile ? profile->getProperty(kSpeakerData) : nullptr;
    const auto* data = dynamicCast<PropertyLm>(found);
    // The model and the cache content may come from different profiles. If the speaker's own data
    // hold cache content but no model, the cache is filled from them while the model is taken from
    // the group.
    const Ref<Property> foundLm = findSpeakerLm(profile);
    const auto* lmData = dynamicCast<PropertyLm>(foundLm);
    if (lmData) {
        useSpeakerLm(lmData->getLm(), lmData->getLmInterpolationWeight());
    } else {
        dropSpeakerLm();
    }
    const Array<Ref<LmBigramCache>> caches = lm_.find<LmBigramCache>();
    if (!caches.empty()) {
        // The reset comes before the test for data, so that the text of the last speaker
        // disappears even if the new one has none stored.
        caches[0]->reset();
        if (data) {
            *Log::getInfo() << "Setting cache content from user profile.\n";
            caches[0]->setCacheContent(knownPairs(data->cacheData, *caches[0]->vocab));
        }
    }
    // This must follow the choice of the model. Learnt weights replace the one that came with the
    // model, and useInterpolWeights needs to know which slot is the speaker's.
    useInterpolWeights(profile);
    // Taken after all weights are set, as the state to compare with: updateProfile finds out from
    // it whether the speaker has changed anything.
    givenInterpolWeights_ = getInterpolWeights();
    // Do this even if nothing has changed here, since another context may have changed the models
    // that both share.
    if (!caches.empty() || !givenInterpolWeights_.empty()) resetCosts();
}

void RecognizerContextDictation::useSpeakerLm(const Ref<LanguageModel>& lm, float weight) {
    const Array<Ref<LmInterpol>> slots = lm_.find<LmInterpol>();
    const Ref<IWriter> log = Log::getInfo();
    if (slots.empty()) {
        *log << "Language model interpolation not supported by this recognition mode. Ignoring "
                "user LM.\n";
        return;
    }
    if (slots.size() > 1) *log << "Multiple LmInterpol objects found, using first one.\n";
    LmInterpol& slot = *slots[0];
    // Set before the early return and before the try block, because dropSpeakerLm works on this
    // slot and does nothing while it is null.
    speakerInterpol_ = slots[0];
    if (slot.lm2 == lm && slot.lambda == weight) {
        *log << "RecognizerContextDictation::setProfile same interpolation Lm.\n";
        return;
    }
    *log << "RecognizerContextDictation::setProfile set interpolation Lm, weight=" << weight << "\n"
         << lm->toString() << "\n";
    try {
        // setLm2 throws if the model doesn't fit. The weight is set after it, so a refused model
        // doesn't bring its weight along.
        slot.setLm2(lm.get());
        setOnlyWeight(slot, weight);
    } catch (const Exception& e) {
        // The speaker's model was made for other words. Go on without it.
        *log << "Incompatible user LM: " << e.message() << "\n";
        dropSpeakerLm();
    }
}

/// Replaces the speaker's model by that of the recognizer.
void RecognizerContextDictation::dropSpeakerLm() {
    // The slot is forgotten at once, so a second call has no effect.
    const Ref<LmInterpol> slot = std::exchange(speakerInterpol_, nullptr);
    if (!slot) return;
    try {
        slot->setLm2(storedLm2_.get());
    } catch (const Exception& e) {
        *Log::getInfo() << "Incompatible second LM: " << e.message() << "\n";
        slot->setLm2(nullptr);
    }
    // The speaker's model goes into the first LmInterpol, hence index 0. Without a second model
    // the weight is 1, which leaves the first model alone in force.
    setOnlyWeight(*slot, slot->lm2 ? storedInterpolWeights_[0] : 1.0f);
    // This has to come after setOnlyWeight, which clears the weights of single words.
    if (slot->lm2) slot->wordLambdas = storedWordLambdas_;
}

// Although the method is const, it changes the models, which are held by reference. The caller
// must keep the returned list alive for as long as the models are to be without the speaker's
// data.
std::list<LmInterpolRestorer> RecognizerContextDictation::takeSpeakerOut() const {
    std::list<LmInterpolRestorer> restorers;
    const Array<Ref<LmInterpol>> models = lm_.find<LmInterpol>();
    for (int i = 0; i < std::min(models.size(), storedInterpolWeights_.size()); ++i) {
        LmInterpol& model = *models[i];
        const bool hasSpeakerLm = models[i] == speakerInterpol_;
        // Learnt weights tell something about the speaker too, so they are taken out even from
        // models that don't hold his language model.
        const bool hasLearnt = interpolWeightPriorCount_ != 0 && !speaker_.isNull();
        if (!hasSpeakerLm && !hasLearnt) continue;
        // The restorer has to be made before the model is touched, since it must remember the
        // speaker's state.
        restorers.emplace_back(&model);
        model.setDefaultLambda(storedInterpolWeights_[i]);
        if (!hasSpeakerLm) continue;
        model.lm2 = storedLm2_;
        model.wordLambdas = storedWordLambdas_;
    }
    return restorers;
}

String RecognizerContextDictation::getInterpolWeightKey() const {
    // Contexts with different names keep their weights apart. One named "mail" uses
    // "lmSpeakerDataInterpolWeight.mail", one without a name the bare key.
    return getName().isNull() ? String(kInterpolWeights) : kInterpolWeights + ("." + getName());
}

/// Returns null when the profile has no weights for this number of models.
Ref<PropertyVectorFloat> RecognizerContextDictation::findInterpolWeights(
    const DbUserProfile* profile, int modelN) const {
    const String key = getInterpolWeightKey();
    const Ref<Property> found = profile ? profile->getProperty(key) : nullptr;
    if (!found) return nullptr;
    const Ref<PropertyVectorFloat> weights(dynamicCast<PropertyVectorFloat>(found.get()));
    if (!weights) {
        *Log::getInfo() << "Found property '" << key
                        << "', but type not PropertyVectorFloat. Ignoring.\n";
        return nullptr;
    }
    // Weights are matched to models by position. Two stored weights for three models can't be
    // assigned, so the property is ignored as a whole.
    if (weights->getValue().size() != modelN) {
        *Log::getInfo() << "Property '" << key << "' of wrong size; ignoring.\n";
        return nullptr;
    }
    return weights;
}

Array<float> RecognizerContextDictation::getInterpolWeights() const {
    Array<float> weights;
    for (const Ref<LmInterpol>& model : lm_.find<LmInterpol>()) weights.pushBack(model->lambda);
    return weights;
}

/// Uses the weights of the profile. If it has none, restores those that the last speaker has
/// changed.
void RecognizerContextDictation::useInterpolWeights(const DbUserProfile* profile) {
    // When weights aren't learnt, there are none to load and no learnt ones to take back.
    if (interpolWeightPriorCount_ == 0) return;
    const Array<Ref<LmInterpol>> models = lm_.find<LmInterpol>();
    const Ref<PropertyVectorFloat> weights = findInterpolWeights(profile, models.size());
    if (weights) {
        for (int i = 0; i < models.size(); ++i) {
            const float weight = weights->getValue()[i];
            models[i]->setDefaultLambda(weight);
            *Log::getInfo() << "Setting interpolation weigth from property '"
                            << getInterpolWeightKey() << "' val=" << weight << "\n";
        }
        return;
    }
    for (int i = 0; i < std::min(models.size(), storedInterpolWeights_.size()); ++i) {
        // The weight of the speaker's own model was set together with the model.
        if (models[i]->lm2 && models[i] != speakerInterpol_) {
            // Models without a second model are left out as well, so their weight stays as it is.
            models[i]->setDefaultLambda(storedInterpolWeights_[i]);
        }
    }
}

void RecognizerContextDictation::updateProfile(DbUserProfile* profile) {
    // Leave out words that the last speaker has added: they may still be in use.
    const Ref<WordActivation> words = ownWords_->copy();
    wordOwners_.forEach([&](unsigned int i) {
        const String& owner = wordOwners_.valueAt(i);
        // Removes from the copy only, so the words stay in use here. Words added while no speaker
        // was there have a null owner and are stored for the present one.
        if (!owner.isNull() && !(owner == speaker_)) words->words.remove(wordOwners_.keyAt(i));
    });
    const Ref<WordActivation> all = profileWords_->copy();
    all->merge(words.get());
    profile->setWordActivation(getName(), all.get());
    const Array<Ref<LmBigramCache>> caches = lm_.find<LmBigramCache>();
    if (!caches.empty()) {
        const Array<String> content = caches[0]->getCacheContent();
        const Ref<Property> found = profile->getProperty(kSpeakerData);
        const auto* former = dynamicCast<PropertyLm>(found);
        Ref<PropertyLm> data;
        if (former && profile->hasOwnProperty(kSpeakerData)) {
            // Data of the speaker's own are copied, which keeps a model stored in them, and just
            // the cache content is replaced. If the data are inherited and the content is the
            // same, nothing is stored.
            data = checkedCast<PropertyLm>(former->copy().get());
        } else if (former ? !(former->cacheData == content) : !content.empty()) {
            // Make new data instead of copying those of the group. With a copy, the speaker would
            // no longer get newer models of the group.
            data = new PropertyLm(kSpeakerData);
        }
        if (data) {
            data->cacheData = content;
            profile->setProperty(data.get());
        }
    }
    if (interpolWeightPriorCount_ == 0) return;
    const Array<Ref<LmInterpol>> models = lm_.find<LmInterpol>();
    // Without a second model there is nothing to learn. The weight would be 1, and a second model
    // that comes later would never be heard.
    if (std::none_of(models.begin(), models.end(), [](const auto& m) { return m->lm2; })) return;
    const String key = getInterpolWeightKey();
    const Array<float> learnt = getInterpolWeights();
    // Weights that come from the group aren't stored here unless the speaker has changed them, so
    // that he follows the group's changes.
    const Ref<DbUserProfile>& group = profile->getParent();
    const bool isGroups = group && (findSpeakerLm(group.get()) || group->getProperty(key));
    // The speaker's weights are stored if one differs from what setProfile left, or if the group
    // has neither a model nor weights to follow.
    if (isGroups && learnt == givenInterpolWeights_) return;
    Vector<float> weights(static_cast<unsigned>(learnt.size()));
    std::copy(learnt.begin(), learnt.end(), weights.begin());
    profile->setProperty(Ref(new PropertyVectorFloat(key, weights)).get());
}

// --- The text around the cursor

void RecognizerContextDictation::setTextualContext(const Array<String>& left,
                                                   const Array<String>& right, bool sentenceStart) {
    ensureInactive();
    const Ref<Vocab> vocab = lm_.get()->getInputVocab();
    const auto indicesOf = [&](const Array<String>& words, int n) {
        Array<unsigned int> indices;
        for (int i = 0; i < n; ++i) indices.pushBack(vocab->getIndex(words[i]));
        return indices;
    };
    // A null at the end of `left` tells that the text was only said lately: the next words don't
    // continue it.
    const bool isPast = !left.empty() && left.back().isNull();
    // The closing null is not looked up. For {"dear", "sir", null} two indices are passed and
    // setState is false, so the words reach the cache but the machines don't start behind them.
    setContext(indicesOf(left, left.size() - (isPast ? 1 : 0)), indicesOf(right, right.size()),
               !isPast, sentenceStart);
}

void RecognizerContextDictation::setContext(const Array<unsigned int>& left,
                                            const Array<unsigned int>& right, bool setState,
                                            bool sentenceStart) {
    if (setState) {
        // Notes that there is something for resetFsmContext to undo.
        hasTextualContext_ = true;
        lm_.forEach([&](FsmNgram& lm) { lm.setInitialState(left); });
        lm_.forEach([&](FsmNgram& lm) {
            if (right.empty()) {
                // Only the first word behind the cursor counts. Without one, an exit symbol from
                // an earlier call has to be cleared.
                lm.resetExitSymbol();
            } else {
                lm.setExitSymbol(right[0]);
            }
        });
    }
    const Array<Ref<LmBigramCache>> caches = lm_.find<LmBigramCache>();
    if (caches.empty()) return;
    caches[0]->addContext(left, sentenceStart);
    *Log::getInfo() << "LmBigramCache addContext.\n";
    // The new cache content changes the costs of words, so costs computed before are no longer
    // valid.
    resetCosts();
}

void RecognizerContextDictation::resetTextualContext() {
    ensureInactive();
    resetFsmContext();
    const Array<Ref<LmBigramCache>> caches = lm_.find<LmBigramCache>();
    if (caches.empty()) return;
    caches[0]->reset();
    resetCosts();
}

void RecognizerContextDictation::resetFsmContext() {
    // Returns at once if no text has changed the machines. endOfUtterance calls this each time,
    // which limits a text around the cursor to one utterance.
    if (!std::exchange(hasTextualContext_, false)) return;
    lm_.forEach([](FsmNgram& lm) { lm.resetExitSymbol(); });
    lm_.forEach([](FsmNgram& lm) { lm.resetInitialState(); });
}

// --- Results

unsigned int findHypoItemWithClosestStartFrame(const Hypo* hypo, int frame) {
    const Array<HypoItem>& items = hypo->items;
    const auto distance = [&](int i) {
        // The wide type keeps the difference from overflowing and lets it be negative.
        return std::abs(static_cast<long long>(items[i].from) - frame);
    };
    int best = 0;
    for (int i = 1; i < items.size(); ++i) {
        if (distance(i) == 0) return static_cast<unsigned>(i);
        // Starts are in order, so once the distance grows it can't shrink again. For starts 0, 10,
        // 30, 70 and frame 22 the distances are 22, 12, 8, 48: the loop stops at the last item and
        // 2 is returned. For frame 20 items 1 and 2 are equally near, and the earlier one stays.
        // An empty hypothesis gives 0.
        if (distance(i) > distance(best)) break;
        if (distance(i) < distance(best)) best = i;
    }
    return static_cast<unsigned>(best);
}

bool RecognizerContextDictation::isComplete(EngineResultContainer* result, bool flag, int,
                                            int fillerFrameN) {
    if (config_->completeTimeoutMs <= 0) return flag;
    // The silence must be longer than the limit. If the limit comes to 80 frames, 80 filler frames
    // aren't enough but 81 are.
    if (fillerFrameN <= framesOf(result->framesPerSecond, config_->completeTimeoutMs)) return false;
    const Ref<Hypo> hypo = result->getHypo(ModelScore(1));
    // Silence alone doesn't complete an utterance: the hypothesis must reach the last frame and
    // hold at least one real word.
    return hypo->endsInLastFrame && std::any_of(hypo->items.begin(), hypo->items.end(),
                                                [](const HypoItem& i) { return !i.isFiller; });
}

void RecognizerContextDictation::endOfUtterance(EngineResultContainer* result) {
    // Comes before the early returns, so the text around the cursor is dropped even without a
    // result or learning.
    resetFsmContext();
    if (!result || interpolWeightPriorCount_ == 0) return;
    const Ref<Hypo> hypo = result->getHypo(ModelScore(1));
    Array<unsigned int> words;
    for (const HypoItem& item : hypo->items) {
        if (!item.isFiller) words.pushBack(hypo->getDict()->getVocabIndex(item.word));
    }
    // With two words there is nothing to score. With three, the weight is learnt from the last one
    // alone.
    if (words.size() <= kFirstScoredWord) return;
    const Array<Ref<LmInterpol>> lookaheadModels = lm_.findInLookahead<LmInterpol>();
    bool isChanged = false;
    for (const Ref<LmInterpol>& lm : lm_.find<LmInterpol>()) {
        const float old = lm->lambda;
        const float adapted =
            lm->adaptLambda(words, kFirstScoredWord, words.size(), interpolWeightPriorCount_);
        if (adapted == old) continue;
        *Log::getInfo() << "LmInterpol weight adapt: " << old << " -> " << adapted << "\n";
        lm->setDefaultLambda(adapted);
        if (find(lookaheadModels, lm) >= 0) *Log::getInfo() << "Resetting cache!\n";
        isChanged = true;
    }
    // Done once after the loop, since all weights should be final before costs are computed anew.
    if (isChanged) resetCosts();
}

Array<Ref<ResultToken>> RecognizerContextDictation::getSymbolConfidences() const {
    const Ref<IConfidenceGraphIterator> graph = getConfidenceGraph();
    Array<Ref<ResultToken>> symbols;
    for (const Ref<ResultToken>& token : getResult(true)) {
        const String text = token->getWrittenForm();
        const long long start = token->getStartTime();
        const auto duration = static_cast<int>(token->getEndTime() - start);
        const Ref<PushbackReader> reader =
            PushbackReader::construct(StringReader::construct(text).get());
        long long from = start;
        long long characterN = 0;
        for (String symbol = readNextKanjiSubstring(reader.get()); !symbol.isNull();
             symbol = readNextKanjiSubstring(reader.get())) {
            // Without a confidence graph each symbol gets the confidence of its whole token.
            const float confidence =
                graph ? accuConfidences(token.get(), symbol, graph.get(), synonymSets_.get())
                      : token->getConfidence();
            characterN += symbol.length();
            // Time is shared out by characters and computed from the token's start, so rounding
            // errors don't add up. A token from 1000 to 1500 with three single characters is cut
            // at 1166, 1333 and 1500.
            const long long to = start + characterN * duration / text.length();
            symbols.pushBack(ResultToken::construct(from, to, confidence, String(), String(),
                                                    symbol, false, ResultToken::CaseKeep, 0, false,
                                                    nullptr));
            from = to;
        }
    }
    return symbols;
}

Ref<IRuleParse> RecognizerContextDictation::getRuleParse() const {
    // A full parse needs the final result; getPartialRuleParse does without this check.
    ensureResultFinal();
    const FsmHybridBase* hybrid = lm_.getHybrid();
    if (!hybrid) return nullptr;
    Array<String> words;
    const Array<unsigned long long> states = getPath(*getHypo(ModelScore(1)), &words);
    return hybrid->getRuleParse(states, words);
}

Ref<IRuleParse> RecognizerContextDictation::getPartialRuleParse(int tokenN) const {
    const FsmHybridBase* hybrid = lm_.getHybrid();
    if (!hybrid || tokenN <= 0) return nullptr;
    const Array<Ref<ResultToken>> tokens = getResult(false);
    if (tokenN > tokens.size()) {
        QEL_THROW(IllegalArgumentException,
                  "RecognizerContextDictation::getPartialRuleParse(tokenN too large)");
    }
    const Ref<Hypo> hypo = getHypo();
    // Token times are made relative to the start of the result, since the items of the hypothesis
    // count frames from there.
    const long long time = tokens[tokenN - 1]->getStartTime() -
                           static_cast<unsigned int>(getResultContainer()->startTime);
    // Half a millisecond is taken off before the conversion. At 100 frames per second, 1000 ms
    // give 99.95 before the value becomes an int.
    const int frame =
        saturate<int>((static_cast<float>(time) - 0.5f) * 0.001f * getFramesPerSecond());
    const int last = static_cast<int>(findHypoItemWithClosestStartFrame(hypo.get(), frame));
    Array<String> words;
    // The third argument is a number of items, so the item where the last wanted token begins is
    // included.
    const Array<unsigned long long> states = getPath(*hypo, &words, last + 1);
    return hybrid->getPartialRuleParse(states, words);
}

}  // namespace QEL
