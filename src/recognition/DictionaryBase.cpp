/*
 * Keeps words with their pronunciations and costs, and turns pronunciation texts into the unit
 * numbers that the underlying `Dict` stores. `addWord` gathers pronunciations from the word and
 * the builder; `addSinglePron` then has `unitsOf` mark the word ends and look up the sounds, and
 * appends an entry. Entry numbers tie the parts together: `dict_` and `dictExt_` are asked by
 * them, and `baseEntryN_` separates the first entries from later ones. Removing a word only raises
 * its cost, so entries keep their numbers. `contentId_` rises when a word is added or a cost
 * changes, which lets callers notice it.
 */
#include "recognition/DictionaryBase.h"

#include <string>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/Scoped.h"
#include "base/StringBuffer.h"
#include "base/Tokenizer.h"
#include "recognition/RecognizerSync.h"

namespace QEL {

namespace {

// The cap matters because a cost of `WORSTSCORE` means "removed": any higher cost ends up as
// exactly that value, and `isDefined` then no longer finds the entry.
ModelScore costOf(float cost) { return min(ModelScore(cost), WORSTSCORE); }

bool hasText(const String& text) { return !text.isNull() && text.utf8()[0] != 0; }

/// Adds the mark to the sound, unless it is there already.
std::string mark(const String& sound, const std::string& name) {
    // The colons around both texts make only whole parts match. With the mark "wb", "a:wb" stays
    // as it is, but "a:wbx" becomes "a:wbx:wb".
    const std::string text = sound.utf8();
    const std::string part = ":" + name;
    return (":" + text + ":").find(part + ":") == text.npos ? text + part : text;
}

// Compares token by token, so that a different spacing between the same sounds makes no
// difference.
bool soundAlike(const String& a, const String& b) {
    return Tokenizer::constructStringArray(a) == Tokenizer::constructStringArray(b);
}

bool hasUnit(const AbstractInstMap* units, const char* name) {
    return units->forName(name) != InstIndexNULL;
}

void logUnderivable(const IWord* word) {
    *Log::getInfo() << "Failed to derive pronunciation for word:" << word->getWrittenForm() << "\n";
}

}  // namespace

// A refusal can come as a return value of false or as one of two exceptions. Exceptions of other
// kinds pass on to the caller.
void addWordOrLog(IDictionary* dictionary, const IWord* word) {
    try {
        if (dictionary->addWord(word)) return;
        *Log::getInfo() << "Failed to add word: " << word->getWrittenForm() << "\n";
    } catch (const IllegalArgumentException& e) {
        *Log::getInfo() << "Failed to add word: " << e.message() << "\n";
    } catch (const IOException& e) {  // The text of the sounds is damaged.
        *Log::getInfo() << "Failed to add word: " << e;
    }
}

// Prefers "wi" to "wb" and "wf" to "we", each on its own. The marks are set together or not at
// all: if "ws" or one of the chosen two is no unit, both pointers stay null, and `addWordBoundary`
// takes a null `begin` to mean that there are no marks.
WordEndMarks::WordEndMarks(const AbstractInstMap* units) {
    const char* first = hasUnit(units, "wi") ? "wi" : "wb";
    const char* last = hasUnit(units, "wf") ? "wf" : "we";
    if (!hasUnit(units, "ws") || !hasUnit(units, first) || !hasUnit(units, last)) return;
    begin = first;
    end = last;
}

// With the marks "wb" and "we", "a b c" becomes "a:wb b c:we". Marking twice does no harm, since
// `mark` leaves out what is there already.
String addWordBoundary(const String& pron, const WordEndMarks& marks) {
    if (!marks.begin) return pron;
    const Array<String> tokens = Tokenizer::constructStringArray(pron);
    if (tokens.empty()) return pron;
    // A single sound is both the beginning and the end of its word, so it gets "ws" instead of two
    // marks: "a" becomes "a:ws".
    if (tokens.size() == 1) return mark(pron, "ws").c_str();
    std::string text = mark(tokens[0], marks.begin);
    for (int i = 1; i < tokens.size() - 1; ++i) (text += ' ') += tokens[i].utf8();
    return (text + ' ' + mark(tokens.back(), marks.end)).c_str();
}

// Names each unit by its "phone" attribute alone. What the other attributes say is dropped, so the
// result is a plain text with one blank between sounds.
String stripWordBoundaryInfo(const Array<unsigned short>& unitSequence, AbstractInstMap* units) {
    const unsigned short phonemeAttribX = units->getAttribIndex("phone");
    QEL_ASSERT_AS(phonemeAttribX != AttribIndexNULL, "phonemeAttribX!=AttribIndexNULL");
    StringBuffer text;
    for (int i = 0; i < unitSequence.size(); ++i) {
        if (i > 0) text->append(" ");
        text->append(units->getAttribValueName(
            phonemeAttribX, units->getAttribValue(unitSequence[i], phonemeAttribX)));
    }
    return text;
}

// `dict` must not be null, since the vocabulary is taken from it. Entries that it already has
// count as the base.
DictionaryBase::DictionaryBase(const String& name, Dict* dict, PronBuilder* builder, DictExt* ext)
    : name_(name),
      dict_(dict),
      vocab_(dict->getVocab()),
      dictExt_(ext),
      pronBuilder_(builder),
      descriptor_(new ObjectDescriptor(DictionaryBase::classInfo()->name)) {
    descriptor_->set("Description", name);
    fixBase();
}

// Draws the line between the base and what comes later, so it must run once the entries are loaded
// and before fillers are merged or words are added.
void DictionaryBase::fixBase() {
    if (dict_->getInstMap()) marks_ = WordEndMarks(dict_->getInstMap().get());
    baseEntryN_ = dict_->getSize();
    baseWordN_ = vocab_->getSize();
}

// --- Stored form

// version, name, descriptor, pronunciation builder, entries, forms
void DictionaryBase::write(ObjectOutputStream* out, bool) const {
    // The reading constructor takes the parts in this same order. A change here needs a new
    // version number and a branch there.
    out->write(kVersion);
    out->write(name_);
    out->writeReference(descriptor_);
    out->writeReference(pronBuilder_);
    out->writeReference(dict_);
    out->writeReference(dictExt_);
}

DictionaryBase::DictionaryBase(ObjectInputStream* in, Vocab* vocab, AbstractInstMap* units) {
    const int version = in->readInt();
    if (version != kVersion && version != 3) {
        throwUnexpectedSerializedVersion(DictionaryBase::classInfo()->name, version);
    }
    name_ = in->readString();
    read(in, descriptor_);
    if (version == kVersion) {
        read(in, pronBuilder_);
        readNonNull(in, dict_);
        // The extension is read with the entries that it belongs to, so `dict_` must exist by now.
        read<DictExt, Dict*>(in, dictExt_, dict_.get());
        dict_->setInstMap(units);
    } else {
        // In version 3, a boolean before the builder and the extension tells whether they follow,
        // and the entries are loaded into the caller's vocabulary.
        if (in->readBoolean()) read(in, pronBuilder_);
        dict_ = new DictBase(vocab, units);
        dict_->loadShallow(in);
        if (in->readBoolean()) read<DictExt, Dict*>(in, dictExt_, dict_.get());
    }
    if (!descriptor_) {
        descriptor_ = new ObjectDescriptor(DictionaryBase::classInfo()->name);
        descriptor_->set("Description", name_);
    }
    // The current version doesn't use the `vocab` argument, so the vocabulary must come from the
    // entries that were read.
    vocab_ = dict_->getVocab();
    fixBase();
}

Ref<DictionaryBase> DictionaryBase::readAndConstruct(ObjectInputStream* in, AbstractInstMap* units,
                                                     HmmMap*, Vocab* vocab) {
    return new DictionaryBase(in, vocab, units);
}

Ref<DictionaryBase> DictionaryBase::construct(IRecognizer* recognizer) {
    RecognizerSync& r = RecognizerSync::from(recognizer);
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<Dict> dict(new DictBase(vocab.get(), r.getEngineAcoustic()->getInstMap().get()));
    const Ref<DictionaryBase> dictionary(new DictionaryBase("UserDict", dict.get(),
                                                            r.getDefaultPronBuilder().get(),
                                                            Ref(new DictExt(dict.get())).get()));
    // The fillers come after `fixBase` and thus lie behind the base. `mergeDict` marks them, which
    // keeps `removeAddedWords` from removing them.
    dictionary->mergeDict(r.getFillerDict().get());
    return dictionary;
}

Ref<DictionaryBase> DictionaryBase::construct(const String& name, IRecognizer* recognizer,
                                              IResourceManager* resources) {
    return loadObject(
        requireResources(resources).getObjectInputStream(name, classInfo()->name).get(), recognizer,
        resources);
}

Ref<DictionaryBase> DictionaryBase::loadObject(ObjectInputStream* in, IRecognizer* recognizer,
                                               IResourceManager* resources) {
    // The cache must be set before the object is read from the stream. Without resources, the
    // stream keeps whatever it has.
    if (resources) in->setResourceCache(resources->getResourceCache().get());
    RecognizerSync& r = RecognizerSync::from(recognizer);
    const Ref<AbstractEngineAcoustic>& engine = r.getEngineAcoustic();
    const Ref<Vocab> vocab(new VocabBase(true));
    Ref<DictionaryBase> dictionary;
    readNonNull<DictionaryBase, AbstractInstMap*, HmmMap*, Vocab*>(
        in, dictionary, engine->getInstMap().get(), engine->getHmmMap().get(), vocab.get());
    dictionary->mergeDict(r.getFillerDict().get());
    return dictionary;
}

Array<String> DictionaryBase::listAvailable(const IResourceManager* resources) {
    return requireResources(resources).listAvailable(classInfo()->name);
}

bool DictionaryBase::isCompatible(RecognizerSync* recognizer) const {
    return dict_->getInstMap() == recognizer->getEngineAcoustic()->getInstMap();
}

// --- Pronunciations

void DictionaryBase::requireUnlocked() const {
    if (isLocked()) QEL_THROW(IllegalStateException, "DictionaryBase locked.");
}

Array<unsigned short> DictionaryBase::unitsOf(const String& pron) const {
    const Ref<AbstractInstMap> units = dict_->getInstMap();
    // There are no units when the pronunciations were erased.
    if (!units) QEL_THROW(Exception, "ImmutableDict");
    // The marks must be added before the lookup, because a marked sound is looked up as another
    // unit name than the plain one.
    return units->getIndices(addWordBoundary(pron.trim(), marks_));
}

void DictionaryBase::addSinglePron(const IWord* word, const String& pron, float cost) {
    requireUnlocked();
    // Lets new words into the vocabulary even if it is closed otherwise. The old setting comes
    // back when the function ends, also by an exception.
    const Scoped<bool> extendable(vocab_->extendable, true);
    const auto refuse = [&] {
        QEL_THROW(IllegalArgumentException, "Illegal pronunciation:" + pron);
    };
    try {
        // The sounds are looked up before the word is put into the vocabulary, so an illegal
        // pronunciation leaves no word without an entry behind.
        const Array<unsigned short> units = unitsOf(pron);
        if (units.empty()) refuse();
        const int entry = dict_->append(vocab_->put(word->getInternalForm()), units, costOf(cost));
        ++contentId_;
        if (entry != INDEXNULL && dictExt_) dictExt_->put(entry, word);
    } catch (const NoSuchElementException&) {
        refuse();
    }
}

// Collects the word's own pronunciations first, then the derived ones, and adds them together at
// the end. Returns whether there was anything to add. For own pronunciations "a b" and "" with
// costs 1 and 2, "a b" is added at cost 1, and the builder is asked for more because of the empty
// one.
bool DictionaryBase::addWord(const IWord* word) {
    requireUnlocked();
    if (!word || word->getWrittenForm() == "%wildcard") return false;
    const Array<String> own = word->getPronunciations();
    const Array<float> ownCosts = word->getCosts();
    Array<String> prons;
    Array<float> costs;
    // A pronunciation without text asks for those that the builder derives.
    bool derive = own.empty() || hasText(word->getSpokenForm());
    float derivedCost = 0;
    for (int i = 0; i < own.size(); ++i) {
        // The list of costs may be shorter than that of the pronunciations. The rest cost 0.
        const float cost = i < ownCosts.size() ? ownCosts[i] : 0.0f;
        if (hasText(own[i])) {
            prons.pushBack(own[i]);
            costs.pushBack(cost);
        } else {
            derive = true;
            // If several pronunciations have no text, the cost of the last one counts.
            derivedCost = cost;
        }
    }
    // Without a builder, the pronunciations with text are still added below.
    if (derive && !pronBuilder_) {
        logUnderivable(word);
    } else if (derive) {
        // The builder writes its results into the word that it gets, so it works on a copy and the
        // caller's word stays unchanged.
        const Ref<WordInfo> copy = checkedCast<WordInfo>(const_cast<IWord*>(word))->copy();
        if (pronBuilder_->completeWordDefinition(copy.get())) {
            const Array<String> derived = copy->getPronunciations();
            const Array<float> derivedCosts = copy->getCosts();
            for (int i = 0; i < derived.size(); ++i) {
                // The builder returns an empty text for what it can't read. Ignore that if other
                // pronunciations are given.
                if (!prons.empty() && !hasText(derived[i])) continue;
                // Compares with everything collected so far, so a derived pronunciation is dropped
                // if it repeats a given one or an earlier derived one. The given one keeps its own
                // cost.
                if (std::any_of(prons.begin(), prons.end(),
                                [&](const String& p) { return soundAlike(p, derived[i]); })) {
                    continue;
                }
                prons.pushBack(derived[i]);
                // The cost of the textless pronunciation only serves where the builder's list of
                // costs is too short.
                costs.pushBack(i < derivedCosts.size() ? derivedCosts[i] : derivedCost);
            }
        }
    }
    for (int i = 0; i < prons.size(); ++i) addSinglePron(word, prons[i], costs[i]);
    return !prons.empty();
}

Array<String> DictionaryBase::pronsOf(const IWord* word) const {
    Array<String> prons;
    const Array<String> own = word->getPronunciations();
    for (const String& pron : own) {
        if (hasText(pron)) prons.pushBack(pron);
    }
    // Fewer texts than pronunciations means that at least one was empty. Unlike in `addWord`, a
    // spoken form alone doesn't bring in the builder here.
    if (pronBuilder_ && (own.empty() || prons.size() < own.size())) {
        for (const String& pron : pronBuilder_->getPron(word)) prons.pushBack(pron);
    }
    return prons;
}

// One pronunciation with known sounds is enough. Nothing is added, so this also works while the
// dictionary is locked.
bool DictionaryBase::checkWord(const IWord* word) {
    if (!word || word->getWrittenForm() == "%wildcard") return false;
    for (const String& pron : pronsOf(word)) {
        try {
            if (!unitsOf(pron).empty()) return true;
        } catch (const Exception&) {
            // Try the next pronunciation.
        }
    }
    return false;
}

bool DictionaryBase::completeWord(IWord* word) {
    if (!word) return false;
    if (!pronBuilder_) {
        logUnderivable(word);
        return false;
    }
    // Unlike `addWord`, this fills in the caller's own word.
    return pronBuilder_->completeWordDefinition(word);
}

// --- Entries

bool DictionaryBase::isAdded(int entry) const {
    const int i = entry - baseEntryN_;
    // `isMerged_` only grows when dictionaries are merged, so entries behind its end were added
    // singly. With a base of 10 and entry 12 merged, the list is false, false, true: entries 11
    // and 13 are added ones, 12 and 9 are not.
    return i >= 0 && (i >= isMerged_.size() || !isMerged_[i]);
}

String DictionaryBase::spokenFormOf(int entry) const {
    return dictExt_ ? dictExt_->getSpokenForm(entry) : vocab_->getWord(dict_->getVocabIndex(entry));
}

String DictionaryBase::writtenFormOf(int entry) const {
    return dictExt_ ? dictExt_->getWrittenForm(entry)
                    : vocab_->getWord(dict_->getVocabIndex(entry));
}

// Reads the cost back instead of comparing with the argument, so that only a difference in what is
// stored counts as a change.
bool DictionaryBase::changeCost(int entry, ModelScore cost) {
    const ModelScore old = dict_->getCost(entry);
    dict_->setCost(entry, cost);
    return dict_->getCost(entry) != old;
}

void DictionaryBase::setCost(const IWord* word, float cost) {
    requireUnlocked();
    if (!word) return;
    const ModelScore newCost = costOf(cost);
    bool changed = false;
    // A word without pronunciations stands for all its variants whose spoken and written forms
    // agree; a null form agrees with any. A word with pronunciations only changes the entries that
    // have just these sounds.
    if (word->getPronunciations().empty()) {
        const String spoken = word->getSpokenForm();
        const auto* info = dynamicCast<WordInfo>(const_cast<IWord*>(word));
        const String written = info ? info->getStoredWrittenForm() : word->getWrittenForm();
        for (int d = dict_->findEntry(word->getInternalForm()); d != INDEXNULL;
             d = dict_->getVariant(d)) {
            if ((spoken.isNull() || spoken == spokenFormOf(d)) &&
                (written.isNull() || written == writtenFormOf(d))) {
                changed |= changeCost(d, newCost);
            }
        }
    } else if (const unsigned int index = vocab_->getIndex(word->getInternalForm());
               index != VOCABINDEXNULL) {
        for (const String& pron : pronsOf(word)) {
            try {
                const int d = dict_->getDictIndex(index, unitsOf(pron));
                if (d != INDEXNULL) changed |= changeCost(d, newCost);
            } catch (const Exception&) {
                // The pronunciation has unknown sounds, so no entry can have it.
            }
        }
    }
    // Rises by one for a call, however many entries changed, and not at all if the costs were the
    // same before.
    if (changed) ++contentId_;
}

// One variant that wasn't removed is enough. `hasPronunciation`, in contrast, also finds words
// whose variants were all removed.
bool DictionaryBase::isDefined(const String& word) {
    for (int d = dict_->findEntry(word); d != INDEXNULL; d = dict_->getVariant(d)) {
        if (dict_->getCost(d) < WORSTSCORE) return true;
    }
    return false;
}

bool DictionaryBase::hasPronunciation(const String& word) const {
    return dict_->findEntry(word) != INDEXNULL;
}

void DictionaryBase::removeWord(const String& word, const String& spokenForm) {
    bool changed = false;
    for (int d = dict_->findEntry(word); d != INDEXNULL; d = dict_->getVariant(d)) {
        // A null spoken form removes all variants of the word.
        if (!spokenForm.isNull() && spokenForm != spokenFormOf(d)) continue;
        changed |= changeCost(d, WORSTSCORE);
    }
    if (changed) ++contentId_;
}

bool DictionaryBase::removeAddedWords() {
    bool changed = false;
    for (int d = baseEntryN_; d < dict_->getSize(); ++d) {
        // Base entries and merged ones keep their costs. A second call in a row returns false,
        // since the costs are at `WORSTSCORE` already.
        if (isAdded(d)) changed |= changeCost(d, WORSTSCORE);
    }
    if (changed) ++contentId_;
    return changed;
}

Ref<IWord> DictionaryBase::wordOf(int entry, bool withPron) const {
    const Ref<WordInfo> word =
        dictExt_ ? dictExt_->getWordPartial(entry)
                 : Ref(new WordInfo(vocab_->getWord(dict_->getVocabIndex(entry))));
    if (withPron) {
        word->setPronunciations(
            {stripWordBoundaryInfo(dict_->getPron(entry), dict_->getInstMap().get())});
        const ModelScore cost = dict_->getCost(entry);
        // A cost of 0 is left out. `addWord` takes a missing cost as 0, so nothing is lost when
        // the word is added again.
        if (cost != ModelScore(0)) word->setCosts({cost.toFloat()});
    }
    return word;
}

Array<Ref<IWord>> DictionaryBase::getAddedWords() const {
    Array<Ref<IWord>> words;
    for (int d = baseEntryN_; d < dict_->getSize(); ++d) {
        if (dict_->getCost(d) < WORSTSCORE) words.pushBack(wordOf(d, true));
    }
    return words;
}

Array<Ref<IWord>> DictionaryBase::getWordVariants(const String& word) const {
    Array<Ref<IWord>> words;
    for (int d = dict_->findEntry(word); d != INDEXNULL; d = dict_->getVariant(d)) {
        // Only entries behind the base carry their pronunciation and cost. Those of the base come
        // back with their forms alone.
        if (dict_->getCost(d) < WORSTSCORE) words.pushBack(wordOf(d, d >= baseEntryN_));
    }
    return words;
}

Array<String> DictionaryBase::getInternalForms(const IWord* word) const {
    if (!word) return {};
    const String spoken = word->getSpokenForm();
    const String written = word->getWrittenForm();
    if (spoken.isNull() && written.isNull()) return {};
    if (dictExt_) return dictExt_->getInternalForms(word);
    // Without an extension, an entry has a single text for both forms, so a word whose spoken and
    // written forms differ can't be in the dictionary.
    if (!spoken.isNull() && !written.isNull() && spoken != written) return {};
    const String& form = spoken.isNull() ? written : spoken;
    return hasPronunciation(form) ? Array<String>{form} : Array<String>();
}

void DictionaryBase::mergeDict(Dict* other) {
    // The pronunciations are copied as unit numbers, which only mean the same sounds if both
    // dictionaries share their units.
    if (other->getInstMap() != dict_->getInstMap()) {
        throwException(IllegalArgumentException(nullptr));
    }
    for (int d = 0; d < other->getSize(); ++d) {
        const String word = other->getVocab()->getWord(other->getVocabIndex(d));
        const unsigned int index = vocab_->extendable ? vocab_->put(word) : vocab_->getIndex(word);
        const int entry = dict_->append(index, other->getPron(d), other->getCost(d));
        // Base entries need no mark, since `isAdded` already says no for them.
        if (entry < baseEntryN_) continue;
        // Grows the list just far enough and never shrinks it. With a base of 10, entry 12 needs 3
        // places; the new places for 10 and 11 are false, so these still count as added.
        isMerged_.resize_(std::max(isMerged_.size(), entry - baseEntryN_ + 1), false);
        isMerged_[entry - baseEntryN_] = true;
    }
}

}  // namespace QEL
