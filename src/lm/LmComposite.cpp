/*
 * Shared steps for language models that hold other models: taking the inner models from the caller
 * or from a stream, searching a hierarchy and parsing text sections. `readWrappedModel` and
 * `readMappedModel` first check the count of given sub-models, then use the given one or read the
 * stored parts. Those reads run inside `readStoredParts`, which logs a hint and passes the
 * exception on. What the caller gives decides how much is read, so it must match the form in which
 * the model was written.
 */
#include "lm/LmComposite.h"

#include <charconv>
#include <cstring>

#include "base/Log.h"
#include "base/Tokenizer.h"

namespace QEL::detail {

namespace {

// Turns the null at the end of the input into an exception, so that the loops of `readTextSection`
// end even when the closing line is lacking.
String nextLine(IReader* in) {
    const String line = in->getLine();
    if (line.isNull()) QEL_THROW(EOFException, "End of stream reached.");
    return line;
}

// Accepts a text only if the number takes up all of it, so "0.5x" fails. `std::from_chars` takes
// no leading plus, so one is skipped first.
bool parseNumber(const String& text, float& value) {
    const char* first = text.utf8();
    const char* last = first + std::strlen(first);
    if (*first == '+') ++first;
    const auto result = std::from_chars(first, last, value);
    return result.ec == std::errc() && result.ptr == last;
}

}  // namespace

void throwSubModelCount(const char* className, int most, int count) {
    QEL_THROW(IllegalArgumentException,
              String(className) + " has only " + String::valueOf(most) +
                  (most == 1 ? " sub-language model, not " : " sub-language models, not ") +
                  String::valueOf(count));
}

void checkSubModelCount(const char* className, int most,
                        const Array<Ref<LanguageModel>>& subModels) {
    if (subModels.size() > most) throwSubModelCount(className, most, subModels.size());
}

void readStoredParts(const char* className, const std::function<void()>& readAll) {
    try {
        readAll();
    } catch (...) {
        *Log::getErr() << "Error while re-constructing language model hierarchie from stream ("
                       << className << " saved partially, read without lm parameter?\n";
        throw;
    }
}

Ref<Vocab> vocabOrEmpty(Vocab* vocab) {
    return vocab ? Ref<Vocab>(vocab) : Ref<Vocab>(VocabBase::construct(false));
}

Ref<LanguageModel> readSubModel(ObjectInputStream* in, Vocab* vocab) {
    Ref<LanguageModel> lm;
    readNonNull<LanguageModel, Vocab*, const Array<Ref<LanguageModel>>&>(in, lm, vocab, {});
    return lm;
}

Ref<LanguageModel> readSubModelWithVocab(ObjectInputStream* in) {
    const Ref<Vocab> none = VocabBase::construct(true);
    return readSubModel(in, none.get());
}

Ref<LanguageModel> readWrappedModel(const char* className, ObjectInputStream* in, Vocab* vocab,
                                    const Array<Ref<LanguageModel>>& subModels) {
    checkSubModelCount(className, 1, subModels);
    // A given model leaves the stream untouched, so the stream must not hold a stored one at this
    // place.
    if (!subModels.empty()) return subModels[0];
    Ref<LanguageModel> lm;
    readStoredParts(className, [&] { lm = readSubModel(in, vocab); });
    return lm;
}

MappedModel readMappedModel(const char* className, ObjectInputStream* in, Vocab* vocab,
                            const Array<Ref<LanguageModel>>& subModels) {
    checkSubModelCount(className, 1, subModels);
    if (!subModels.empty()) return {vocabOrEmpty(vocab), subModels[0]};
    MappedModel stored;
    readStoredParts(className, [&] {
        // The vocabulary comes before the model in the stream, so these two reads can't change
        // places.
        stored.words = readVocabOfModel(in, vocab);
        stored.lm = readSubModelWithVocab(in);
    });
    return stored;
}

bool findLmObject(LanguageModel* lm, const Class* cls, Array<Ref<LanguageModel>>& found,
                  bool stopAtMatch) {
    if (!lm->isA(cls)) return false;
    found.pushBack(lm);
    return stopAtMatch;
}

void readTextSection(IReader* in, const char* start, int wordCount, const char* formatError,
                     const std::function<void(float, const Array<String>&)>& f) {
    String line = nextLine(in);
    while (!line.startsWith(start)) line = nextLine(in);
    for (line = nextLine(in); !line.startsWith("\\end\\"); line = nextLine(in)) {
        Array<String> words = Tokenizer::constructStringArray(line);
        if (words.empty()) continue;
        float value;
        // A line needs the number and at least `wordCount` words: with 1, "0.5 hello" passes and
        // "0.5" throws. Further words go to f too.
        if (words.size() <= wordCount || !parseNumber(words[0], value)) {
            QEL_THROW(IllegalFormatException, formatError + line);
        }
        words.removeElement(words.begin());
        f(value, words);
    }
}

}  // namespace QEL::detail
