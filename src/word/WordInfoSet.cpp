#include "word/WordInfoSet.h"

namespace QEL {

namespace {

bool fits(const String& pattern, const String& form) {
    return pattern.isNull() || (!form.isNull() && pattern == form);
}

}  // namespace

WordInfoKey::WordInfoKey(String internal, String spoken, String written, String pron)
    : first(internal), hasPron(!pron.isNull()) {
    second = hasPron ? pron : !spoken.isNull() ? spoken : !written.isNull() ? written : internal;
}

void WordInfoSet::addWord(const WordInfo* word) {
    if (!word) return;
    // A copy, since `word` may be an entry that is about to be replaced.
    const Ref<WordInfo> source = word->copy();
    const auto put = [&](const Ref<WordInfo>& entry, const String& pron) {
        entries_.put(WordInfoKey(source->getInternalForm(), source->getSpokenForm(),
                                 source->getStoredWrittenForm(), pron),
                     entry);
    };
    const Array<String> prons = source->getPronunciations();
    const Array<float> costs = source->getCosts();
    if (prons.empty()) put(source, String());
    for (int i = 0; i < prons.size(); ++i) {
        const Ref<WordInfo> entry = source->copy();
        entry->setPronunciations({prons[i]});
        if (i < costs.size()) entry->setCosts({costs[i]});
        put(entry, prons[i]);
    }
}

void WordInfoSet::removeWord(const WordInfo* word) {
    const String internal = word->getInternalForm();
    const String written = word->getStoredWrittenForm();
    const String spoken = word->getSpokenForm();
    const Array<String> prons = word->getPronunciations();
    for (const String& pron : prons) {
        entries_.remove(WordInfoKey(internal, spoken, written, pron));
    }
    if (!prons.empty()) return;
    if (!internal.isNull()) entries_.remove(WordInfoKey(internal, spoken, written, String()));
    Array<WordInfoKey> fitting;
    entries_.forEach([&](unsigned int i) {
        const WordInfo& entry = *entries_.valueAt(i);
        if (fits(internal, entry.getInternalForm()) &&
            fits(written, entry.getStoredWrittenForm()) && fits(spoken, entry.getSpokenForm())) {
            fitting.pushBack(entries_.keyAt(i));
        }
    });
    for (const WordInfoKey& key : fitting) entries_.remove(key);
}

Array<Ref<WordInfo>> WordInfoSet::getAddedWords() const {
    Array<Ref<WordInfo>> words;
    entries_.forEach([&](unsigned int i) { words.pushBack(entries_.valueAt(i)); });
    return words;
}

void WordInfoSet::merge(const WordInfoSet* other) {
    for (const Ref<WordInfo>& word : other->getAddedWords()) addWord(word.get());
}

Ref<WordInfoSet> WordInfoSet::copy() const {
    const Ref<WordInfoSet> set(new WordInfoSet);
    set->merge(this);
    return set;
}

}  // namespace QEL
