/*
 * Keeps recognised words in a list sorted by first and last frame, adds up their costs, prints
 * them and stores them. `read` adds its words through `put` as well, so one place decides on order
 * and size. Positions are 16 bits wide and shift when a word is inserted before them, so a
 * `HypoIterator` marks a position and not a certain word.
 */
#include "lattice/Hypo.h"

#include <algorithm>
#include <tuple>

#include "base/Exception.h"
#include "base/IndexMapper.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

// A raw value counts 256ths: raw 384 is stored as 1.5. Dividing by a power of two loses nothing in
// a double.
double toStored(ModelScore x) { return x.raw() / 256.0; }
ModelScore readStored(ObjectInputStream* in) { return ModelScore(in->readDouble()); }

}  // namespace

String HypoItem::toString() const {
    StringBuffer text;
    text->append_("word:%d", word);
    return text;
}

// A binary search finds the place, which needs `items` to be sorted by (from, to) already. With
// (0,4) and (5,9) present, another (5,9) gets place 1 and the old one moves to 2.
unsigned short Hypo::put(int word, bool isFiller, int from, int to, ModelScore score,
                         ModelScore cost, unsigned long long toState, ModelScore confidence,
                         bool isAutoPunct) {
    // At most 65535 words keep the last position at 65534 and let `getSize` return the count
    // without wrapping to 0.
    if (items.size() >= kMaxWordN) QEL_THROW(IndexOutOfBoundsException, "Hypo: too many words");
    HypoItem* place = std::lower_bound(items.begin(), items.end(), std::tuple(from, to),
                                       [](const HypoItem& item, const std::tuple<int, int>& key) {
                                           return std::tuple(item.from, item.to) < key;
                                       });
    // Must be worked out before the insertion, which may move the array and leave `place`
    // dangling.
    const auto index = static_cast<unsigned short>(place - items.begin());
    items.insert(place,
                 HypoItem{word, isFiller, from, to, score, cost, confidence, toState, isAutoPunct});
    return index;
}

Ref<HypoIterator> Hypo::begin() const { return new HypoIterator(this); }

ModelScore Hypo::getScore() const {
    // Summed in 64 bits and limited only at the end, so the order of the words can't change the
    // result.
    long long sum = 0;
    for (const HypoItem& item : items) sum += item.score.raw();
    return ModelScore::fromRawSaturated(sum);
}

HypoSummary Hypo::summarize() const {
    HypoSummary summary;
    // The order matters: `to` ends up as that of the last word. Without words all fields stay 0.
    for (const HypoItem& item : items) summary.add(item);
    return summary;
}

ModelScore Hypo::getCost() const {
    long long sum = finalCost.raw();
    for (const HypoItem& item : items) sum += item.cost.raw();
    return ModelScore::fromRawSaturated(sum);
}

// Goes from the dictionary entry to its vocabulary index, then to the text. `toString` doesn't
// call this for `INDEXNULL`.
String Hypo::getWord(unsigned short index) const {
    return dict_->getVocab()->getWord(dict_->getVocabIndex(items[index].word));
}

String Hypo::toString(unsigned short index) const {
    const HypoItem& item = items[index];
    StringBuffer text("'");
    if (item.word != INDEXNULL) text->append(getWord(index));
    text->append_("'(%d) from:%d to:%d score:", item.word, item.from, item.to);
    text->append(item.score);
    text->append(" cost:");
    text->append(item.cost);
    text->append_(" toState:%llu confidence:", item.toState);
    text->append(item.confidence);
    text->append_(" isAutoPunct:%s", item.isAutoPunct ? "T" : "F");
    return text;
}

String Hypo::toString() const {
    StringBuffer text("<Hypo>\n");
    for (int i = 0; i < items.size(); ++i) {
        text->append(toString(static_cast<unsigned short>(i)));
        text->append("\n");
    }
    text->append("</Hypo>");
    return text;
}

// version, the entries used, items, whether it ends in the last frame, exit cost
void Hypo::write(ObjectOutputStream* out) const {
    // Collects the entries first, because the dictionary subset precedes the words that refer to
    // it.
    IndexMapper<int> words;
    for (const HypoItem& item : items) words.put(item.word);
    out->write(kVersion);
    dict_->saveSubset(out, words.getInverse());
    out->write(items.size());
    for (const HypoItem& item : items) {
        words.writeInt(out, item.word);
        out->write(item.isFiller);
        out->write(item.from);
        out->write(item.to);
        out->write(toStored(item.score));
        out->write(toStored(item.cost));
        out->write(item.toState);
        out->write(toStored(item.confidence));
        out->write(item.isAutoPunct);
    }
    out->write(endsInLastFrame);
    out->write(toStored(finalCost));
}

Ref<Hypo> Hypo::readAndConstruct(ObjectInputStream* in, Dict* dict) {
    const int version = in->readInt();
    const Ref<Hypo> hypo(new Hypo(dict));
    hypo->read(in, version);
    return hypo;
}

void Hypo::read(ObjectInputStream* in, int version) {
    Array<int> entries;
    dict_->loadSubset(in, entries);
    IndexMapper<int> words;
    words.assign(entries);
    const int n = in->readCount();
    if (n > kMaxWordN) QEL_THROW(IOException, "Hypo: too many words");
    for (int i = 0; i < n; ++i) {
        HypoItem item;
        item.word = words.readInt(in);
        item.isFiller = in->readBoolean();
        item.from = in->readInt();
        item.to = in->readInt();
        item.score = readStored(in);
        item.cost = readStored(in);
        // Fields that an older version lacks keep their defaults. Version 1 has a confidence but
        // no `toState`, although `toState` comes first in the stream.
        if (version >= 2) item.toState = static_cast<unsigned long long>(in->readLong());
        if (version >= 1) item.confidence = readStored(in);
        if (version >= 3) item.isAutoPunct = in->readBoolean();
        put(item.word, item.isFiller, item.from, item.to, item.score, item.cost, item.toState,
            item.confidence, item.isAutoPunct);
    }
    endsInLastFrame = in->readBoolean();
    finalCost = readStored(in);
}

// Every getter passes through here, so a null iterator throws with the getter's name. `getWord`
// calls it for this check alone.
const HypoItem& HypoIterator::item(const char* operation) const {
    if (isNull()) {
        QEL_THROW(IllegalStateException, std::string("HypoIterator::") + operation);
    }
    return getMap()->items[getIndex()];
}

}  // namespace QEL
