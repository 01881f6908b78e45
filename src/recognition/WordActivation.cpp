#include "recognition/WordActivation.h"

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

float WordActivation::probOf(unsigned int i) const {
    const bool has = hasClass(words.valueAt(i)) && i < static_cast<unsigned>(classProbs.size());
    return has ? classProbs[i] : 0.0f;
}

void WordActivation::addWord(const String& word, const String& wordClass, float prob) {
    if (wordClass.isNull()) {
        words.put(word, "");
        return;
    }
    const unsigned int i = words.put(word, wordClass);
    if (i >= static_cast<unsigned>(classProbs.size())) {
        classProbs.resize_(static_cast<int>(i) + 1, 0.0f);
    }
    classProbs[i] = prob;
}

bool WordActivation::isAddedWord(const String& word) const {
    const unsigned int i = words.getIndex(word);
    return i != words.none && !words.valueAt(i).isNull();
}

unsigned int WordActivation::addedWord(const String& word) const {
    const unsigned int i = words.getIndex(word);
    if (i == words.none) QEL_THROW(IllegalArgumentException, "No such word defined.");
    if (words.valueAt(i).isNull()) {
        QEL_THROW(IllegalArgumentException, "Word removed, not added.");
    }
    return i;
}

String WordActivation::getWordClass(const String& word) const {
    const String& wordClass = words.valueAt(addedWord(word));
    return hasClass(wordClass) ? wordClass : String();
}

float WordActivation::getWordClassProb(const String& word) const { return probOf(addedWord(word)); }

Array<String> WordActivation::wordsThat(bool removed) const {
    Array<String> result;
    words.forEach([&](unsigned int i) {
        if (words.valueAt(i).isNull() == removed) result.pushBack(words.keyAt(i));
    });
    return result;
}

void WordActivation::drop(const String& word, bool removed) {
    const unsigned int i = words.getIndex(word);
    if (i != words.none && words.valueAt(i).isNull() == removed) words.remove(word);
}

void WordActivation::merge(const WordActivation* other) {
    const Ref<const WordActivation> source(other == this ? other->copy() : Ref(other));
    source->words.forEach([&](unsigned int i) {
        const String& wordClass = source->words.valueAt(i);
        if (hasClass(wordClass)) {
            const bool has = i < static_cast<unsigned>(source->classProbs.size());
            addWord(source->words.keyAt(i), wordClass, has ? source->classProbs[i] : 0.0f);
        } else {
            words.put(source->words.keyAt(i), wordClass);
        }
    });
}

bool WordActivation::isAlike(unsigned int i, const WordActivation& other) const {
    const unsigned int j = other.words.getIndex(words.keyAt(i));
    return j != words.none && words.valueAt(i) == other.words.valueAt(j) &&
           probOf(i) == other.probOf(j);
}

void WordActivation::subtract(const WordActivation* other) {
    Array<String> alike;
    words.forEach([&](unsigned int i) {
        if (isAlike(i, *other)) alike.pushBack(words.keyAt(i));
    });
    for (const String& word : alike) words.remove(word);
}

bool WordActivation::equals(const WordActivation* other) const {
    if (!other || words.getSize() != other->words.getSize()) return false;
    bool equal = true;
    words.forEach([&](unsigned int i) { equal = equal && isAlike(i, *other); });
    return equal;
}

Ref<WordActivation> WordActivation::copy() const {
    const Ref<WordActivation> list(new WordActivation);
    list->words = words;
    list->classProbs = classProbs;
    return list;
}

// version, count, and for each word its class, with a probability when there is one
void WordActivation::write(ObjectOutputStream* out) const {
    out->write(static_cast<signed char>(1));
    out->write(static_cast<int>(words.getSize()));
    words.forEach([&](unsigned int i) {
        out->write(words.keyAt(i));
        out->write(words.valueAt(i));
        if (hasClass(words.valueAt(i))) out->write(probOf(i));
    });
}

Ref<WordActivation> WordActivation::readAndConstruct(ObjectInputStream* in) {
    const signed char version = in->readByte();
    const Ref<WordActivation> list(new WordActivation);
    list->read(in, version);
    return list;
}

void WordActivation::read(ObjectInputStream* in, signed char version) {
    for (int n = in->readCount(); n > 0; --n) {
        const String word = in->readString();
        if (version == 0) {
            words.put(word, in->readBoolean() ? String("") : String());
            continue;
        }
        const String wordClass = in->readString();
        if (hasClass(wordClass)) {
            addWord(word, wordClass, in->readFloat());
        } else {
            words.put(word, wordClass);
        }
    }
}

String WordActivation::toString() const {
    StringBuffer text("<WordActivation>\n");
    words.forEach([&](unsigned int i) {
        const String& wordClass = words.valueAt(i);
        text->append_("  <Word key=\"%s\" active=\"%c\"", words.keyAt(i).utf8(),
                      wordClass.isNull() ? 'F' : 'T');
        if (hasClass(wordClass)) {
            text->append_(" wordClass=\"%s\" prob=\"%f\"", wordClass.utf8(),
                          static_cast<double>(probOf(i)));
        }
        text->append("/>\n");
    });
    text->append("</WordActivation>");
    return text;
}

}  // namespace QEL
