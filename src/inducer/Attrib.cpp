/*
 * Gives attributes their named values and keeps them in a map that can be stored and read back. A
 * map is stored either with its table of names, through write and readAndConstruct, or as bare
 * attributes, through save and load, where load merges them into an existing map. The merge
 * recognises an attribute by its name alone, so its number can differ from the one it had when
 * stored. Iterators hold the map and a number, and write or read a single attribute.
 */
#include "inducer/Attrib.h"

#include "base/Exception.h"
#include "base/IndexSetSerializer.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

// Comes first in what AttribMap::write stores. readAndConstruct refuses any other number, so a
// change of the layout needs a new one.
constexpr int kAttribMapVersion = 7;

template <class T>
Ref<T> findOrAdd(const String& name, AttribMap* map) {
    if (map->getIndex(name) == AttribIndexNULL) map->put(name, Ref<Attrib>(new T(name)));
    // Found and new attributes take the same path from here. The cast matters when the name
    // already belongs to an attribute of another class.
    return checkedCast<T>(map->getAttrib(map->getIndex(name)).get());
}

}  // namespace

String Attrib::toString() const {
    StringBuffer text(getClass()->name);
    text->append("( ");
    text->append(name);
    text->append(")");
    return text;
}

Ref<AttribBinary> AttribBinary::newInstance(const String& name, AttribMap* map) {
    return findOrAdd<AttribBinary>(name, map);
}

Ref<AttribBinary> AttribBinary::readAndConstruct(ObjectInputStream* in) {
    return new AttribBinary(in->readString());
}

String AttribBinary::toString() const { return String("<AttribBinary name=\"") + name + "\"/>"; }

unsigned short AttribBinary::getValue(const String& valueName) const {
    // The match is exact, so "True" gives AttribValueNULL.
    return valueName == "true" ? 1 : valueName == "false" ? 0 : AttribValueNULL;
}

String AttribBinary::getValue(unsigned short value) const {
    if (value > 1) QEL_THROW(IndexOutOfBoundsException, "AttribBinary::getValue()");
    return value == 1 ? "true" : "false";
}

Ref<AttribClass> AttribClass::newInstance(const String& name, AttribMap* map) {
    return findOrAdd<AttribClass>(name, map);
}

// name, values, default
Ref<AttribClass> AttribClass::readAndConstruct(ObjectInputStream* in) {
    const Ref<AttribClass> attrib(new AttribClass(in->readString()));
    for (int n = in->readCount(); n > 0; --n) {
        // The set counts in int, but values have 16 bits and 65535 means none. So at most 65535
        // names fit, with the values 0 to 65534.
        if (attrib->valueNames_.put(in->readString()) == AttribValueNULL) {
            QEL_THROW(IOException, "AttribClass: too many values");
        }
    }
    const auto value = static_cast<unsigned short>(in->readInt());
    // A missing default is stored as 65535, which is never below the number of values and so comes
    // back as AttribValueNULL. The same happens to a default of 5 when there are three values.
    attrib->default_ = value < attrib->getValueN() ? value : AttribValueNULL;
    return attrib;
}

void AttribClass::write(ObjectOutputStream* out) const {
    out->write(name);
    out->write(getValueN());
    valueNames_.forEach([&](int v) { out->write(valueNames_.keyAt(v)); });
    out->write(static_cast<int>(default_));
}

String AttribClass::toString() const {
    StringBuffer text("<AttribClass name=\"");
    text->append(name);
    text->append("\"");
    if (default_ != AttribValueNULL) {
        text->append(" default=\"");
        text->append(getValue(default_));
        text->append("\"");
    }
    text->append(">\n");
    valueNames_.forEach([&](int v) {
        text->append(" ");
        text->append(valueNames_.keyAt(v));
        text->append("\n");
    });
    text->append("</AttribClass>");
    return text;
}

unsigned short AttribClass::getValue(const String& valueName) const {
    const int value = valueNames_.getIndex(valueName);
    // The set has its own marker for a missing name, which must not get out as a value.
    return value == valueNames_.none ? AttribValueNULL : static_cast<unsigned short>(value);
}

String AttribClass::getValue(unsigned short value) const {
    if (value >= getValueN()) {
        QEL_THROW(IndexOutOfBoundsException, "getValue()::Index out of bounds.");
    }
    return valueNames_.keyAt(value);
}

// version, table of names, attributes
void AttribMap::write(ObjectOutputStream* out) const {
    out->write(kAttribMapVersion);
    detail::IndexSetSerializer<unsigned short, String>::write(out, map_.keys());
    out->write(static_cast<int>(getSize()));
    map_.forEach([&](unsigned short i) { out->writeReference(map_.valueAt(i)); });
}

Ref<AttribMap> AttribMap::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kAttribMapVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<AttribMap> map(new AttribMap);
    // The names are filled in directly and the attributes appended beside them, so attribute i
    // belongs to name i.
    IndexSet<unsigned short, String>& names = map->map_.keys();
    detail::IndexSetSerializer<unsigned short, String>::read(in, names);
    // Attributes are never removed, so the table has no gaps.
    if (in->readInt() != names.getSize() || names.getHighWater() != names.getSize()) {
        QEL_THROW(IOException, "AttribMap: sizes disagree");
    }
    for (unsigned short i = 0; i < names.getSize(); ++i) {
        Ref<Attrib> attrib;
        readNonNull(in, attrib);
        map->map_.values().pushBack(attrib);
    }
    return map;
}

void AttribMap::save(ObjectOutputStream* out) const {
    // The full content follows the header here, so a map that the stream already holds is refused.
    if (out->holds(this)) QEL_THROW(IllegalStateException, "AttribMap: already in the stream");
    out->writeReferenceHeader(this);
    Array<unsigned short> all;
    map_.forEach([&](unsigned short i) { all.pushBack(i); });
    saveSubset(out, all);
}

void AttribMap::load(ObjectInputStream* in) {
    in->skipReferenceHeader(classInfo());
    Array<unsigned short> mapping;
    loadSubset(in, mapping);
}

void AttribMap::saveSubset(ObjectOutputStream* out, const Array<unsigned short>& indices) const {
    out->write(indices.size());
    for (const unsigned short i : indices) {
        if (i >= getSize()) QEL_THROW(IndexOutOfBoundsException, "AttribMap::save");
        out->writeReference(map_.valueAt(i));
    }
}

void AttribMap::loadSubset(ObjectInputStream* in, Array<unsigned short>& mapping) {
    for (int n = in->readCount(); n > 0; --n) {
        Ref<Attrib> attrib;
        readNonNull(in, attrib);
        const unsigned short known = getIndex(attrib->name);
        // A known attribute stays and the one just read is dropped. If the map has only "a" with
        // the number 0 and the stream brings "b" and "a", the mapping gets 1 and 0.
        mapping.pushBack(known != AttribIndexNULL ? known : put(attrib->name, attrib));
    }
    map_.minimizeCapacity();
}

Ref<AttribIterator> AttribMap::begin() const { return find(0); }

Ref<AttribIterator> AttribMap::find(const String& name) const {
    return new AttribIterator(this, getIndex(name));
}

Ref<AttribIterator> AttribMap::find(int index) const {
    // A number out of range, such as 0 in an empty map, gives a null iterator and no exception.
    const bool exists = index >= 0 && index < getSize();
    return new AttribIterator(this, exists ? static_cast<unsigned short>(index) : AttribIndexNULL);
}

String AttribIterator::toString() const {
    return isNull() ? String("(null)") : map_->getAttrib(getIndex())->toString();
}

void AttribIterator::write(ObjectOutputStream* out, bool) const {
    // A null iterator has no attribute to write, and read doesn't accept a missing one.
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null.");
    out->writeReference(map_->getAttrib(getIndex()));
}

void AttribIterator::read(ObjectInputStream* in) {
    Ref<Attrib> attrib;
    readNonNull(in, attrib);
    setIndex(map_->put(attrib->name, attrib));
}

}  // namespace QEL
