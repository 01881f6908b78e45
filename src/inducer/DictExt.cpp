/*
 * Keeps written and spoken forms for entries of a dictionary and finds entries by these forms. A
 * form equal to the spelling is stored as null, so the getters fall back to the spelling, and
 * items_ grows only when an entry needs a form of its own. put() keeps items_ and the hash index
 * in step, and getInternalForms() depends on that. Streams identify entries by spelling and units,
 * so the dictionary must hold its entries before read() is called.
 */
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
    // items_ may end before d even though the entry exists, so its size is tested first.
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
    // One form is enough to find candidates, and addIfItFits() then compares both. When both are
    // null, every entry fits.
    const String& form = written.isNull() ? spoken : written;
    Array<int> entries;
    const auto addIfItFits = [&](int d) {
        if ((written.isNull() || written == getWrittenForm(d)) &&
            (spoken.isNull() || spoken == getSpokenForm(d))) {
            entries.pushBack(d);
        }
    };
    if (form.isNull()) {
        for (int d = 0; d < dict_->entryN; ++d) entries.pushBack(d);
        // A dictionary that has only words throws when it is asked for entries.
    } else if (dict_->entryN > 0) {
        // Different forms can share a hash code, so each hit still has its actual forms compared.
        const auto [first, end] = entryOfForm_.equal_range(form.hashCode());
        for (auto entry = first; entry != end; ++entry) addIfItFits(entry->second);
        // Entries without forms of their own are written and spoken as they are spelled.
        const unsigned int spelling = dict_->vocab->getIndex(form);
        for (int d = dict_->getDictIndex(spelling); d != INDEXNULL; d = dict_->getVariant(d)) {
            addIfItFits(d);
        }
        // An entry can turn up more than once: if its written and spoken forms are the same, it is
        // in the index twice under one hash code. Sorting brings equal numbers together for
        // unique(). Two entries of one word remain, so a spelling can still occur twice in the
        // result.
        std::sort(entries.begin(), entries.end());
        entries.resize(
            static_cast<int>(std::unique(entries.begin(), entries.end()) - entries.begin()));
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
        // Nothing to store and nothing to remove, as an entry beyond items_ has no forms yet.
        if (!forms.areSet()) return;
        items_.resize(dict_->entryN);
    }
    // Has to come before the assignment, since the old forms are needed to find their places in
    // the index.
    for (const String& form : {items_[d].written, items_[d].spoken}) forget(form, d);
    items_[d] = forms;
    for (const String& form : {forms.written, forms.spoken}) {
        if (!form.isNull()) entryOfForm_.emplace(form.hashCode(), d);
    }
}

void DictExt::forget(const String& form, int d) {
    if (form.isNull()) return;
    const auto [first, end] = entryOfForm_.equal_range(form.hashCode());
    // Removes a single pair. Where both forms have the same hash code, put() added two pairs, and
    // its two calls remove one each.
    const auto entry = std::find_if(first, end, [d](const auto& e) { return e.second == d; });
    if (entry != end) entryOfForm_.erase(entry);
}

int DictExt::put(unsigned int word, const String& spoken, const String& written,
                 const Array<unsigned short>& units) {
    // An entry is found only if the word has exactly these units. Otherwise nothing is stored and
    // the result is INDEXNULL.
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
    // The first pass counts the records and collects their units, as both come before the records
    // in the stream. It must skip the same entries as the second one.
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
        // Version 0 has no written form in its records. The null leaves the entry written as it is
        // spelled.
        const String written = version != 0 ? in->readString() : String();
        // The result isn't used, so a record whose word or pronunciation the dictionary lacks is
        // passed over, and reading goes on with the next.
        put(spelling, spoken, written, units);
    }
}

}  // namespace QEL
