#pragma once

#include "base/IReader.h"
#include "lm/LanguageModel.h"

namespace QEL {

/// A model of classes of words. Each word belongs to one class, which is a word of the model below,
/// and has a share of the class's probability. At first a word's class is the word itself, or
/// "<UNK>" where the model below doesn't know it.
class LmClassMap : public LanguageModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmClassMap", LanguageModel)

public:
    /// Throws when there is a word without a class.
    LmClassMap(Vocab* vocab, LanguageModel* lm) : LmClassMap(vocab, lm, MissingClass::Refused) {}
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmClassMap>(); }

    String toString() const override;
    void replaceVocab(Vocab* newVocab) override;
    float score(const unsigned int* words, int n) override;
    float scoreStat(const unsigned int* words, int n, int& order) override;
    void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) override;
    void resetCache(int orderN) override { lm_->resetCache(orderN); }
    /// Writes the words that were moved to another class, as text.
    void save(IWriter* out) override;
    /// Reads a text that `save` has written. Lines before an error stay in force.
    void load(IReader* in);
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override;
    void read(ObjectInputStream* in);
    void write(ObjectOutputStream* out, bool partial) const override;

    /// Moves all words back to their first classes.
    void reset() { reset(MissingClass::Refused); }
    /// The same for the words of a single class.
    void reset(const String& className);
    /// Moves a word to a class. `lprob` is the logarithm of its share there. Words that are new are
    /// added if the vocabulary can grow.
    void setMap(const String& word, const String& className, float lprob);
    /// The same with numbers. `VOCABINDEXNULL` as the class stands for "<UNK>".
    void setClass(unsigned int word, unsigned int classIndex, float lprob);
    void updateVocabSize();

private:
    static constexpr const char* kName = "LmClassMap";

    /// What to do with a word for which the model below has neither a class nor "<UNK>".
    enum class MissingClass { Refused, Unknown };
    /// The members of a class that were moved there or have a share.
    struct LmClassMapMembers {
        unsigned int classIndex;
        Array<unsigned int> words;
    };

    LmClassMap(Vocab* vocab, LanguageModel* lm, MissingClass missing);

    void reset(MissingClass missing);
    void updateIfGrown() {
        if (static_cast<unsigned int>(wordClass_.size()) != vocab->getSize()) updateVocabSize();
    }
    void mapToDefault(unsigned int word);
    void moveWord(unsigned int word, unsigned int classIndex, ModelScore lprob);
    bool isTrivial(unsigned int word) const {
        return inClassLprob_[word] == ModelScore(0) && wordClass_[word] == word;
    }
    bool standsForItself(unsigned int word) const;
    LmClassMapMembers* findMembers(unsigned int classIndex);
    LmClassMapMembers& membersOf(unsigned int classIndex);
    void forgetMembers();
    void rebuildMembers();
    void mapHistory(const unsigned int* words, int n);
    ModelScore shareOf(unsigned int word) const;
    /// A word of the vocabulary for which the model below has neither a class nor "<UNK>".
    bool isUnknown(unsigned int word) const {
        return word < static_cast<unsigned int>(wordClass_.size()) &&
               wordClass_[word] == VOCABINDEXNULL;
    }
    unsigned int classOf(unsigned int word) const {
        return word < static_cast<unsigned int>(wordClass_.size()) ? wordClass_[word]
                                                                   : VOCABINDEXNULL;
    }

    unsigned int unkClass_ = VOCABINDEXNULL;
    // The class of each word. `VOCABINDEXNULL` for a word that is entirely unknown.
    Array<unsigned int> wordClass_;
    Array<ModelScore> inClassLprob_;
    Ref<LanguageModel> lm_;
    ModelScore unkClassLprob_;
    Array<unsigned int> classHistory_;
    Array<ModelScore> classCosts_;
    // The members of all classes, but for words that are alone in their first class. Only kept
    // while there are few.
    unsigned int nonTrivialCount_ = 0;
    bool memberIndexActive_ = true;
    Array<LmClassMapMembers> members_;
};

}  // namespace QEL
