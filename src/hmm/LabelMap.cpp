/*
 * Keeps labels by name together with the vocabulary, units and HMMs they share, and stores and
 * loads them. A file holds just the units its labels use, under numbers of its own, so saving
 * numbers the units first and loading builds the mapping back before it reads a label. An iterator
 * is stored with its whole map and finds its label again by name.
 */
#include "hmm/LabelMap.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

constexpr int kIteratorVersion = 1;

/// The words of old files, as numbers of the vocabulary.
Array<unsigned int> readWords(ObjectInputStream* in, Vocab* vocab) {
    // A word's position here is its number in the file. The fields behind each word are read and
    // dropped, to reach the next record.
    Array<unsigned int> words;
    for (int n = in->readCount(); n > 0; --n) {
        words.pushBack(vocab->put(in->readString()));
        if (in->readBoolean()) continue;
        in->readByte();
        if (in->readBoolean()) in->readString();
    }
    return words;
}

}  // namespace

Ref<ModelerFeature> LabelMap::getModeler() const {
    if (!hmms_) QEL_THROW(NullPointerException, "LabelMap::getModeler No Modeler defined");
    return hmms_->getModeler();
}

Ref<LabelIterator> LabelMap::find(const String& name) const {
    return new LabelIterator(this, forName(name));
}

Ref<LabelIterator> LabelMap::begin() const { return new LabelIterator(this); }

// Replaces only the label's references. The unit numbers in its items stay as they are, so they
// must already fit this map's inventory; mapInstIndexes translates them by name.
int LabelMap::put(const String& name, Label* label) {
    label->setHmmSet(hmms_.get());
    label->setInstMap(units_.get());
    return map_.put(name, label);
}

String LabelMap::toString() const {
    StringBuffer text("<LabelMap>\n");
    for (const Ref<Label>& label : map_.values()) {
        text->append(label->toString(this));
        text->append("\n");
    }
    text->append("</LabelMap>");
    return text;
}

void LabelMap::mapIndices() const {
    // Begins empty, so that units of labels that are no longer here don't get into the file.
    unitMapper_.clear();
    for (const Ref<Label>& label : map_.values()) label->mapIndices(this);
}

// Switches the map as well, so labels put in later get the same inventory as those translated
// here.
void LabelMap::mapInstIndexes(AbstractInstMap* units) {
    for (const Ref<Label>& label : map_.values()) label->mapInstIndexes(units);
    units_ = units;
}

void LabelMap::requireNames() const {
    if (!vocab_ || !units_) {
        QEL_THROW(IllegalStateException, "LabelMap: no vocabulary or no unit inventory");
    }
}

// version, units, labels
void LabelMap::save(ObjectOutputStream* out) const {
    requireNames();
    // Must come before the units and labels are written, since both use these numbers.
    mapIndices();
    detail::writeLabelHeader(out, classInfo());
    out->write(kVersion);
    units_->saveSubset(out, unitMapper_.getInverse());
    out->write(getSize());
    for (const Ref<Label>& label : map_.values()) label->saveFormatTn31(out, this);
}

void LabelMap::load(ObjectInputStream* in) {
    requireNames();
    detail::readLabelHeader(in, classInfo());
    const int version = in->readByte();
    if (version != 0 && version != 1) QEL_THROW(IOException, "Unsupported Format.");
    Array<unsigned int> words;
    if (version == 0) words = readWords(in, vocab_.get());
    Array<unsigned short> units;
    // Gives the inventory's number for each unit of the file, in the file's order. The labels need
    // this mapping to read their units.
    units_->loadSubset(in, units);
    unitMapper_.assign(units);
    const int n = in->readCount();
    // Reserves less than the file claims, since its count may be damaged.
    map_.ensureCapacity(getSize() + std::min(n, 1 << 16));
    for (int i = 0; i < n; ++i) {
        const Ref<Label> label = Label::loadFormatTn31(in, vocab_.get(), unitMapper_, words);
        // Also gives the label the map's HMMs, which the stored form lacks.
        put(label->getName(), label.get());
    }
    map_.minimizeCapacity();
}

Ref<Label> LabelIterator::getLabel() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null");
    return getMap()->map().getValue(getIndex());
}

String LabelIterator::toString() const {
    return isNull() ? String("(null)") : getLabel()->toString(getMap());
}

// version, units, the map, the label's name
void LabelIterator::write(ObjectOutputStream* out) const {
    // The inventory goes ahead of the map, because the map's load needs one to take its units
    // into.
    out->write(kIteratorVersion);
    out->writeReference(getMap()->getInstMap());
    getMap()->save(out);
    out->write(getLabel()->getName());
}

Ref<LabelIterator> LabelIterator::readAndConstruct(ObjectInputStream* in) {
    if (in->readInt() != kIteratorVersion) {
        QEL_THROW(IOException, static_cast<const char*>(nullptr));
    }
    Ref<AbstractInstMap> units;
    read(in, units);
    // The map gets a new vocabulary, since load refuses to work without one.
    const Ref<LabelMap> map(new LabelMap(Ref<Vocab>(new VocabBase(false)).get(), units.get()));
    map->load(in);
    return map->find(in->readString());
}

}  // namespace QEL
