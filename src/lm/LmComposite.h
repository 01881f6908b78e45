#pragma once

#include <functional>

#include "base/IReader.h"
#include "lm/LanguageModel.h"

// The common part of models that hold other models.
namespace QEL::detail {

[[noreturn]] void throwSubModelCount(const char* className, int most, int count);
/// Throws when a stored model has more sub-models than its class allows.
void checkSubModelCount(const char* className, int most,
                        const Array<Ref<LanguageModel>>& subModels);
/// Runs `readAll`, which reads the vocabulary and the models that are stored together with a model.
/// When it throws, the log gets the likely reason.
void readStoredParts(const char* className, const std::function<void()>& readAll);
/// The vocabulary that a reader was given. An empty one in place of null.
Ref<Vocab> vocabOrEmpty(Vocab* vocab);
/// Reads a stored sub-model.
Ref<LanguageModel> readSubModel(ObjectInputStream* in, Vocab* vocab);
/// Reads a sub-model together with its own vocabulary.
Ref<LanguageModel> readSubModelWithVocab(ObjectInputStream* in);
/// The model that another one wraps: the one that was given, or else the stored one.
Ref<LanguageModel> readWrappedModel(const char* className, ObjectInputStream* in, Vocab* vocab,
                                    const Array<Ref<LanguageModel>>& subModels);

struct MappedModel {
    Ref<Vocab> words;
    Ref<LanguageModel> lm;
};
/// Reads the first part of a model that maps its words to those of another one. Uses what was given
/// in place of what is stored.
MappedModel readMappedModel(const char* className, ObjectInputStream* in, Vocab* vocab,
                            const Array<Ref<LanguageModel>>& subModels);

/// Adds the model to `found` if it is of this class. Returns true when the models inside it are to
/// be left out.
bool findLmObject(LanguageModel* lm, const Class* cls, Array<Ref<LanguageModel>>& found,
                  bool stopAtMatch);

/// Reads a part of a text, from a line that begins with `start` up to "\end\". Each line has a
/// number and `wordCount` words, which f gets. Blank lines are skipped.
void readTextSection(IReader* in, const char* start, int wordCount, const char* formatError,
                     const std::function<void(float, const Array<String>&)>& f);

}  // namespace QEL::detail
