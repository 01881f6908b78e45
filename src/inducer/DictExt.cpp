#include "inducer/DictExt.h"

#include <algorithm>

#include "base/Exception.h"

namespace QEL {

void DictExt::check(int d) const {
    if (d < 0 || d >= dict_->entryN) {
        QEL_THROW(NoSuchElementException, "Illegal word index " + std::to_string(d));
    }
}

String DictExt::getSpokenForm(int d) const {
    check(d);
    if (d < items_.size() && !items_[d].spoken.isNull()) return items_[d].spoken;
    return spellingOf(d);
}

String DictExt::getWrittenForm(int d) const {
    check(d);
    if (d < items_.size() && !items_[d].written.isNull()) return items_[d].written;
    return spellingOf(d);
}

Ref<WordInfo> DictExt::getWordPartial(int d) const {
    const Ref<WordInfo> word(new WordInfo(spellingOf(d), getSpokenForm(d)));
    word->setWrittenForm(getWrittenForm(d));
    return word;
}

Array<String> DictExt::getInternalForms(const IWord* word) const {
    const String written = word->getWrittenForm();
    const String spoken = word->getSpokenForm();
    Array<int> entries;
    // Spellings are compared by their numbers: there may be many thousand forms.
    const auto wordOf = [&](const String& form) {
        return form.isNull() ? VOCABINDEXNULL : dict_->vocab->getIndex(form);
    };
    const unsigned int writtenWord = wordOf(written);
    const unsigned int spokenWord = wordOf(spoken);
    const auto isForm = [&](const String& wanted, unsigned int wantedWord, const String& own,
                            int d) {
        if (wanted.isNull()) return true;
        return own.isNull() ? wantedWord == dict_->getVocabIndex(d) : wanted == own;
    };
    const Forms none;
    const auto addIfItFits = [&](int d) {
        const Forms& forms = d < items_.size() ? items_[d] : none;
        if (isForm(written, writtenWord, forms.written, d) &&
            isForm(spoken, spokenWord, forms.spoken, d)) {
            entries.pushBack(d);
        }
    };
    const auto hasForms = [&](int d) { return d < items_.size() && items_[d].areSet(); };
    if (written.isNull() && spoken.isNull()) {
        for (int d = 0; d < dict_->entryN; ++d) entries.pushBack(d);
    } else if (dict_->entryN > 0) {  // A dictionary of words alone refuses look-ups.
        for (int d = 0; d < items_.size(); ++d) {
            if (hasForms(d)) addIfItFits(d);
        }
        // All others go by their spelling, which the vocabulary finds at once.
        const unsigned int word = written.isNull() ? spokenWord : writtenWord;
        for (int d = dict_->getDictIndex(word); d != INDEXNULL; d = dict_->getVariant(d)) {
            if (!hasForms(d)) addIfItFits(d);
        }
        std::sort(entries.begin(), entries.end());
    }
    Array<String> spellings;
    for (const int d : entries) spellings.pushBack(spellingOf(d));
    return spellings;
}

void DictExt::put(int d, String spoken, String written) {
    check(d);
    const String spelling = spellingOf(d);
    const Forms forms{written == spelling ? String() : written,
                      spoken == spelling ? String() : spoken};
    if (d >= items_.size()) {
        if (!forms.areSet()) return;
        items_.resize(dict_->entryN);
    }
    items_[d] = forms;
}

int DictExt::put(unsigned int word, const String& spoken, const String& written,
                 const Array<unsigned short>& units) {
    const int d = dict_->getDictIndex(word, units);
    if (d != INDEXNULL) put(d, spoken, written);
    return d;
}

int DictExt::put(const String& spelling, const String& spoken, const String& written,
                 const Array<unsigned short>& units) {
    return put(dict_->vocab->getIndex(spelling), spoken, written, units);
}

// version, units, count, records of spelling, units, spoken and written form
void DictExt::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    IndexMapper<unsigned short> mapper;
    Array<unsigned short> units;
    int count = 0;
    for (int d = 0; d < items_.size(); ++d) {
        if (!items_[d].areSet()) continue;
        dict_->getPron(d, units);
        mapper.put(units);
        ++count;
    }
    dict_->requireInstMap()->saveSubset(out, mapper.getInverse());
    out->write(count);
    for (int d = 0; d < items_.size(); ++d) {
        if (!items_[d].areSet()) continue;
        dict_->getPron(d, units);
        out->write(spellingOf(d));
        out->write(units.size());
        for (unsigned short unit : units) mapper.writeShort(out, unit);
        out->write(items_[d].spoken);
        out->write(items_[d].written);
    }
}

Ref<DictExt> DictExt::readAndConstruct(ObjectInputStream* in, Dict* dict) {
    const int version = in->readByte();
    const Ref<DictExt> ext(new DictExt(dict));
    ext->read(in, version);
    return ext;
}

void DictExt::read(ObjectInputStream* in, int version) {
    Array<unsigned short> list;
    dict_->requireInstMap()->loadSubset(in, list);
    IndexMapper<unsigned short> mapper;
    mapper.assign(list);
    Array<unsigned short> units;
    for (int n = in->readCount(); n > 0; --n) {
        const String spelling = in->readString();
        Dict::readUnits(in, mapper, units);
        const String spoken = in->readString();
        const String written = version != 0 ? in->readString() : String();
        put(spelling, spoken, written, units);
    }
}

}  // namespace QEL
