/*
 * Lets a language model judge words by their classes: a word is mapped to an entry of the model's
 * vocabulary, and its score is that of the class plus the logarithm of its share in the class.
 * Words of the history are replaced by their classes too. moveWord keeps the two arrays and the
 * member lists in step, while read() fills the arrays directly and then rebuilds the lists. The
 * lists let negScoreLine handle only the exceptional words one by one, and they are dropped when
 * they grow too long. The arrays must have caught up with the vocabulary before a word is looked
 * up in them.
 */
#include "lm/LmClassMap.h"

#include <algorithm>
#include <cmath>

#include "base/Log.h"
#include "base/ObjectOutputStream.h"
#include "lm/LmComposite.h"

namespace QEL {

namespace {

/// Stands before the number of entries. Older files lack it, and also what follows the entries.
constexpr int kFormatMarker = -1;
/// The share of a word that has no class and was given to "<UNK>". Means that `unkClassLprob_`
/// counts.
constexpr float kNoShare = 99999.0f;
constexpr ModelScore kNoShareRaw = ModelScore(kNoShare);
constexpr ModelScore kDefaultUnkClassLprob = ModelScore::fromRaw(-133);

ModelScore toLprob(float x) {
    constexpr float kLowest = -(1 << 20);  // A limit for logarithms, so that costs don't wrap.
    // NaN is tested apart, because std::max would return it unchanged when it is the first
    // argument.
    return ModelScore(std::isnan(x) ? LanguageModel::kZeroScore : std::max(x, kLowest));
}

}  // namespace

LmClassMap::LmClassMap(Vocab* vocab, LanguageModel* lm, MissingClass missing)
    : LanguageModel(vocab), lm_(lm) {
    classHistory_.ensureCapacity(32);
    reset(missing);
    unkClassLprob_ = kDefaultUnkClassLprob;
}

void LmClassMap::reset(MissingClass missing) {
    const unsigned int unk = lm_->vocab->getIndex("<UNK>");
    const unsigned int n = vocab->getSize();
    // Looks for missing words before anything is cleared, so a throw leaves the former map intact.
    // With "<UNK>" in the model there is a class for them.
    if (unk == VOCABINDEXNULL && missing == MissingClass::Refused) {
        for (unsigned int word = 0; word < n; ++word) {
            const String text = vocab->getWord(word);
            if (lm_->vocab->getIndex(text) != VOCABINDEXNULL) continue;
            QEL_THROW(NoSuchElementException,
                      "Word '" + text + "' and <UNK> undefined in underlying LM.");
        }
    }
    unkClass_ = unk;
    // With empty arrays, updateVocabSize takes all words for new and maps them to their defaults.
    // The member count and flag have to be set before that, since moveWord uses them.
    wordClass_.resize(0);
    inClassLprob_.resize(0);
    members_.removeAllElements();
    nonTrivialCount_ = 0;
    memberIndexActive_ = true;
    updateVocabSize();
}

// Extends the map to words that have joined the vocabulary, and leaves the classes of the others
// alone.
void LmClassMap::updateVocabSize() {
    const int former = wordClass_.size();
    const int n = static_cast<int>(vocab->getSize());
    // The new places need a value at once, because moveWord looks at the former class of a word
    // before it sets the new one.
    wordClass_.resize_(n, VOCABINDEXNULL);
    inClassLprob_.resize_(n, kNoShareRaw);
    unkClass_ = lm_->vocab->getIndex("<UNK>");
    for (int word = former; word < n; ++word) mapToDefault(static_cast<unsigned int>(word));
}

// A word that the model knows by the same text becomes its own class with the log share 0, which
// is a probability of 1. Others, and "<UNK>" itself, get the class "<UNK>" and the mark that makes
// shareOf use unkClassLprob_. If the model has no "<UNK>", their class is VOCABINDEXNULL.
void LmClassMap::mapToDefault(unsigned int word) {
    const unsigned int own = lm_->vocab->getIndex(vocab->getWord(word));
    if (own != VOCABINDEXNULL && own != unkClass_) {
        moveWord(word, own, ModelScore(0));
    } else {
        moveWord(word, unkClass_, kNoShareRaw);
    }
}

// VOCABINDEXNULL as the class sends the word to "<UNK>", even if the model knows the word itself.
// The checks come before moveWord, so a refused call doesn't alter the word's class.
void LmClassMap::setClass(unsigned int word, unsigned int classIndex, float lprob) {
    updateIfGrown();
    if (word >= vocab->getSize()) {
        QEL_THROW(IndexOutOfBoundsException, "Illegal word index " + String::valueOf(word));
    }
    if (classIndex != VOCABINDEXNULL) {
        if (classIndex >= lm_->vocab->getSize()) {
            QEL_THROW(IndexOutOfBoundsException,
                      "Illegal class index " + String::valueOf(classIndex));
        }
        moveWord(word, classIndex, toLprob(lprob));
        return;
    }
    if (unkClass_ == VOCABINDEXNULL) {
        QEL_THROW(NoSuchElementException,
                  "Word '" + vocab->getWord(word) + "' and <UNK> undefined in underlying LM.");
    }
    moveWord(word, unkClass_, kNoShareRaw);
}

void LmClassMap::moveWord(unsigned int word, unsigned int classIndex, ModelScore lprob) {
    const unsigned int formerClass = wordClass_[word];
    // Has to happen while the arrays still hold the old class and share, as isTrivial is asked
    // about these here and about the new ones further down.
    LmClassMapMembers* former =
        memberIndexActive_ && !isTrivial(word) ? findMembers(formerClass) : nullptr;
    if (former) {
        unsigned int* end = std::remove(former->words.begin(), former->words.end(), word);
        const bool wasListed = end != former->words.end();
        former->words.removeElements(end, former->words.end());
        // Also counts when `reset` has taken the word out of its class before.
        if ((wasListed || formerClass != VOCABINDEXNULL) && nonTrivialCount_ > 0) {
            // After rebuildMembers the count stands for classes, so more words can leave than were
            // counted. The test against 0 keeps the unsigned number from wrapping.
            --nonTrivialCount_;
        }
    }
    wordClass_[word] = classIndex;
    inClassLprob_[word] = lprob;
    if (!memberIndexActive_ || isTrivial(word)) return;
    membersOf(classIndex).words.pushBack(word);
    // The limit is one percent of the vocabulary: with 50000 words, a count of 501 drops the
    // lists. Below 100 words the limit is 0, so the first listed word does it. From then on
    // moveWord only sets the arrays, until the whole map is reset or rebuildMembers runs.
    if (++nonTrivialCount_ > vocab->getSize() / 100) {
        forgetMembers();
        *Log::getInfo() << "LmClassMap non trivial " << String::valueOf(nonTrivialCount_) << "\n";
    }
}

LmClassMap::LmClassMapMembers* LmClassMap::findMembers(unsigned int classIndex) {
    for (LmClassMapMembers& members : members_) {
        if (members.classIndex == classIndex) return &members;
    }
    return nullptr;
}

// The reference points into members_, so it should be used before another class is added.
LmClassMap::LmClassMapMembers& LmClassMap::membersOf(unsigned int classIndex) {
    if (LmClassMapMembers* found = findMembers(classIndex)) return *found;
    members_.pushBack({classIndex, {}});
    return members_.back();
}

void LmClassMap::forgetMembers() {
    members_.removeAllElements();
    memberIndexActive_ = false;
}

// Collects the lists from the arrays after these were set without moveWord. The limit applies to
// classes here: with 50000 words, 500 classes fit, however many words they have.
void LmClassMap::rebuildMembers() {
    members_.removeAllElements();
    nonTrivialCount_ = 0;
    memberIndexActive_ = true;
    for (unsigned int word = 0; word < static_cast<unsigned int>(wordClass_.size()); ++word) {
        if (isTrivial(word)) continue;
        // While the members are collected, this counts classes.
        if (!findMembers(wordClass_[word]) && ++nonTrivialCount_ > vocab->getSize() / 100) {
            forgetMembers();
            return;
        }
        membersOf(wordClass_[word]).words.pushBack(word);
    }
}

void LmClassMap::reset(const String& className) {
    updateIfGrown();
    const unsigned int classIndex = lm_->vocab->getIndex(className);
    if (classIndex == VOCABINDEXNULL) {
        QEL_THROW(NoSuchElementException,
                  "Class '" + className + "' not defined in vocabulary of underlying lm.");
    }
    if (memberIndexActive_) {
        LmClassMapMembers* members = findMembers(classIndex);
        if (!members) return;
        *Log::getInfo() << "Resetting class " << className << " in LmClassMap\n";
        // Taken out of the list before the loop, because mapToDefault leads to moveWord, which
        // edits that same list and may add to members_. If the class is "<UNK>", words can come
        // straight back to it.
        const Array<unsigned int> words = std::move(members->words);
        for (unsigned int word : words) mapToDefault(word);
        return;
    }
    for (unsigned int word = 0; word < static_cast<unsigned int>(wordClass_.size()); ++word) {
        if (wordClass_[word] == classIndex) mapToDefault(word);
    }
}

void LmClassMap::setMap(const String& word, const String& className, float lprob) {
    unsigned int index = vocab->getIndex(word);
    if (index == VOCABINDEXNULL) {
        if (!vocab->isExtendable()) {
            QEL_THROW(NoSuchElementException,
                      "Word '" + word + "' not defined in vocabulary of LmClassMap.");
        }
        index = vocab->put(word);
        // Makes room for the word and gives it the default class. If the class name turns out to
        // be missing below, the word stays in the vocabulary with that default.
        updateVocabSize();
    }
    const unsigned int classIndex = lm_->vocab->getIndex(className);
    if (classIndex == VOCABINDEXNULL) {
        QEL_THROW(NoSuchElementException,
                  "Word '" + className + "' not defined in vocabulary of underlying lm.");
    }
    setClass(index, classIndex, lprob);
}

// Any share from 99999 up counts as the mark for words without one of their own.
ModelScore LmClassMap::shareOf(unsigned int word) const {
    if (word >= static_cast<unsigned int>(inClassLprob_.size())) return unkClassLprob_;
    return inClassLprob_[word] >= kNoShareRaw ? unkClassLprob_ : inClassLprob_[word];
}

// The result stays in classHistory_, which the next call overwrites.
void LmClassMap::mapHistory(const unsigned int* words, int n) {
    updateIfGrown();
    classHistory_.resize(n);
    for (int i = 0; i < n; ++i) classHistory_[i] = classOf(words[i]);
}

float LmClassMap::score(const unsigned int* words, int n) {
    // Includes words[n], since the model needs the class of the judged word as well as those of
    // its history.
    mapHistory(words, n + 1);
    if (isUnknown(words[n])) return kZeroScore;
    // Adding logarithms multiplies the probabilities: a class score of -2.0 and a share of -0.5
    // give -2.5.
    return lm_->score(classHistory_.data(), n) + shareOf(words[n]).toFloat();
}

float LmClassMap::scoreStat(const unsigned int* words, int n, int& order) {
    mapHistory(words, n + 1);
    if (isUnknown(words[n])) return kZeroScore;
    return lm_->scoreStat(classHistory_.data(), n, order) + shareOf(words[n]).toFloat();
}

void LmClassMap::negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) {
    mapHistory(history.data(), history.size());
    lm_->negScoreLine(classHistory_, classCosts_);
    // Read after mapHistory, which may have made the arrays longer.
    const int n = wordClass_.size();
    const auto setCost = [&](unsigned int word) {
        // Costs are negated logarithms, so the share is subtracted: a class cost of 2.0 and a
        // share of -0.5 give 2.5.
        costs[word] = isUnknown(word) ? kZeroCost : classCosts_[wordClass_[word]] - shareOf(word);
    };
    costs.resize(n);
    if (memberIndexActive_) {
        // A word outside the lists keeps the cost found at its own number. So isTrivial may accept
        // only words whose class has the same number and whose share is 0, and words past the end
        // of classCosts_ must be in a list.
        std::copy_n(classCosts_.begin(), std::min(n, classCosts_.size()), costs.begin());
        for (const LmClassMapMembers& members : members_) {
            for (unsigned int word : members.words) setCost(word);
        }
    } else {
        for (unsigned int word = 0; word < static_cast<unsigned int>(n); ++word) setCost(word);
    }
}

void LmClassMap::replaceVocab(Vocab* newVocab) {
    LanguageModel::replaceVocab(newVocab);
    if (lm_->vocab == newVocab) lm_->replaceVocab(newVocab);
}

void LmClassMap::findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                               bool stopAtMatch) {
    if (detail::findLmObject(this, cls, found, stopAtMatch)) return;
    lm_->findLmObjects(cls, found, stopAtMatch);
}

String LmClassMap::toString() const {
    return "<LmClassMap unkClassLprob=\"" + String::valueOf(unkClassLprob_.toFloat()) +
           "\" vocabReindex=\"" + (lm_->vocab == vocab ? "T" : "F") + "\"> <args> " +
           lm_->toString() + "</args> </LmClassMap>";
}

// Compares the class by its text, since the two vocabularies may number the same word differently.
// save() and write() leave such words out.
bool LmClassMap::standsForItself(unsigned int word) const {
    return inClassLprob_[word] == ModelScore(0) &&
           wordClass_[word] == lm_->vocab->getIndex(vocab->getWord(word));
}

// The share of unknown words isn't part of this text, and load() leaves it as it is.
void LmClassMap::save(IWriter* out) {
    updateIfGrown();
    *out << "\\subsmodel:\n";
    for (unsigned int word = 0; word < static_cast<unsigned int>(wordClass_.size()); ++word) {
        if (inClassLprob_[word] == kNoShareRaw || standsForItself(word)) continue;
        *out << String::valueOf(inClassLprob_[word].toFloat()) << " " << vocab->getWord(word) << " "
             << lm_->vocab->getWord(wordClass_[word]) << "\n";
    }
    *out << "\\end\\\n";
}

// Adds to the present map and doesn't reset it first. Lines are passed over if their word is
// missing from a vocabulary that can't be extended, or if the model lacks their class.
void LmClassMap::load(IReader* in) {
    // The text has six decimals, so a share may come back a little too low.
    constexpr float kLostByText = 1e-6f;
    updateIfGrown();
    detail::readTextSection(
        in, "\\subsmodel:", 2,
        "Format error, can't parse subsmodel line:", [&](float lprob, const Array<String>& words) {
            const unsigned int word =
                vocab->isExtendable() ? vocab->put(words[0]) : vocab->getIndex(words[0]);
            if (word == VOCABINDEXNULL) return;
            updateIfGrown();
            const unsigned int classIndex = lm_->vocab->getIndex(words[1]);
            if (classIndex == VOCABINDEXNULL) {
                *Log::getErr() << "Class '" << words[1]
                               << "' out of vocabulary of lm; discarded.\n";
                return;
            }
            // The correction points away from 0, so -0.519531 is passed on as -0.519532.
            setClass(word, classIndex, lprob + std::copysign(kLostByText, lprob));
        });
}

// vocabulary and model (full form only), marker, words that don't stand for themselves, share of
// unknown words
void LmClassMap::write(ObjectOutputStream* out, bool partial) const {
    if (!partial) {
        out->writeReference(vocab);
        out->writeReference(lm_, false);
    }
    // Collected first, because the number of entries is written before them.
    Array<unsigned int> words;
    for (unsigned int word = 0; word < static_cast<unsigned int>(wordClass_.size()); ++word) {
        if (!isUnknown(word) && !standsForItself(word)) words.pushBack(word);
    }
    out->write(kFormatMarker);
    out->write(words.size());
    for (unsigned int word : words) {
        out->write(vocab->getWord(word));
        out->write(lm_->vocab->getWord(wordClass_[word]));
        out->write(inClassLprob_[word]);
    }
    out->write(unkClassLprob_);
}

// Reading may add words to the vocabulary, so the entries wait in a list until updateVocabSize has
// made room for them and set the defaults. A missing class throws before any class is changed.
void LmClassMap::read(ObjectInputStream* in) {
    struct Entry {
        unsigned int word;
        unsigned int classIndex;
        ModelScore lprob;
    };
    int count = in->readInt();
    const bool isOld = count >= 0;
    if (!isOld) count = in->readCount();
    Array<Entry> entries;
    for (; count > 0; --count) {
        const String word = in->readString();
        const String className = in->readString();
        const ModelScore lprob = toLprob(in->readFloat());
        const unsigned int index = vocab->isExtendable() ? vocab->put(word) : vocab->getIndex(word);
        // Skips the word only after its three fields have been read, so that the stream stands at
        // the next entry.
        if (index == VOCABINDEXNULL) continue;
        const unsigned int classIndex = lm_->vocab->getIndex(className);
        if (classIndex == VOCABINDEXNULL) {
            QEL_THROW(NoSuchElementException,
                      "Class '" + className + "' undefined in underlying LM.");
        }
        entries.pushBack({index, classIndex, lprob});
    }
    updateVocabSize();
    // The member lists are out of date from here until rebuildMembers. If a word occurs twice, the
    // later entry wins.
    for (const Entry& entry : entries) {
        inClassLprob_[entry.word] = entry.lprob;
        wordClass_[entry.word] = entry.classIndex;
    }
    rebuildMembers();
    // Stands at the end of the stream, and only in the format with the marker.
    unkClassLprob_ = isOld ? kDefaultUnkClassLprob : toLprob(in->readFloat());
}

Ref<LanguageModel> LmClassMap::readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                                const Array<Ref<LanguageModel>>& subModels) {
    const auto [words, lm] = detail::readMappedModel(kName, in, vocab, subModels);
    // With MissingClass::Unknown the constructor accepts words that the model lacks; read() may
    // still give them a class.
    const Ref<LmClassMap> map(new LmClassMap(words.get(), lm.get(), MissingClass::Unknown));
    map->read(in);
    return map;
}

}  // namespace QEL
