#pragma once

#include <functional>

#include "base/IReader.h"
#include "lm/LanguageModel.h"

// What the models that hold other models share.
namespace QEL::detail {

[[noreturn]] void throwSubModelCount(const char* className, int most, int count);
/// Refuses to read a model with more sub-models than its class takes.
void checkSubModelCount(const char* className, int most,
                        const Array<Ref<LanguageModel>>& subModels);
/// Runs `readAll`, which reads the vocabulary and the models that are stored with another one. When
/// that fails, the log tells the likely reason.
void readStoredParts(const char* className, const std::function<void()>& readAll);
/// The vocabulary that a reader was given. Null counts as an empty one.
Ref<Vocab> vocabOrEmpty(Vocab* vocab);
/// Reads a stored sub-model.
Ref<LanguageModel> readSubModel(ObjectInputStream* in, Vocab* vocab);
/// The same, with the vocabulary that is stored with it.
Ref<LanguageModel> readSubModelWithVocab(ObjectInputStream* in);
/// The one model that another wraps: the given one, or else the stored one.
Ref<LanguageModel> readWrappedModel(const char* className, ObjectInputStream* in, Vocab* vocab,
                                    const Array<Ref<LanguageModel>>& subModels);

struct MappedModel {
    Ref<Vocab> words;
    Ref<LanguageModel> lm;
};
/// What a model begins with that maps its words to those of one other model: the parts that are
/// given, or else those that are stored.
MappedModel readMappedModel(const char* className, ObjectInputStream* in, Vocab* vocab,
                            const Array<Ref<LanguageModel>>& subModels);

/// Adds the model when it is of the class. True when the models inside it are left out.
bool findLmObject(LanguageModel* lm, const Class* cls, Array<Ref<LanguageModel>>& found,
                  bool stopAtMatch);

/// Reads a text section from the line that begins with `start` to the one with "\end\". Each line
/// holds a number and so many words, which f takes; blank ones are skipped.
void readTextSection(IReader* in, const char* start, int wordCount, const char* formatError,
                     const std::function<void(float, const Array<String>&)>& f);

}  // namespace QEL::detail
