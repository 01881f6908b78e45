/*
 * Turns the names of units and attributes into numbers and back, so that what is stored by name
 * can be loaded into an inventory with other numbers. Lookups go through virtual methods such as
 * forDesc and toString, which leaves the numbering to the subclass. The load methods append the
 * current number for each stored name to the mapping, in stored order. Each save method and its
 * load method must agree on the order of the fields.
 */
#include "inducer/AbstractInstMap.h"

#include <cstring>

#include "base/Exception.h"
#include "base/UtfPackage.h"
#include "inducer/Attrib.h"
#include "inducer/Inst.h"

namespace QEL {

Array<unsigned short> AbstractInstMap::getIndices(const String& text) {
    Array<unsigned short> units;
    const char* p = text.utf8();
    // Each round skips blanks and takes the run up to the next one. A run of length 0 means the
    // end, so blank text gives an empty array.
    for (;;) {
        p += std::strspn(p, " \t\n");
        const std::size_t n = std::strcspn(p, " \t\n");
        if (n == 0) return units;
        // Joined names work too: "a b:c" looks up "a", then "b:c", which may be added as a
        // combination.
        const unsigned short unit = forDesc(String(p, n), ':');
        if (unit == InstIndexNULL) QEL_THROW(NoSuchElementException, text);
        units.pushBack(unit);
        p += n;
    }
}

Array<unsigned short> AbstractInstMap::parseDesc(const String& desc,
                                                 unsigned short separator) const {
    Array<unsigned short> units;
    const char* begin = desc.utf8();
    for (const char* p = begin;;) {
        int n;
        const unsigned short c = UtfPackage::utf2unicode(p, n);
        // The final 0 closes the last name as a separator closes the others: for "a:b", "a" is
        // looked up at the colon and "b" at the end.
        if (c == 0 || c == separator) {
            const unsigned short unit = forName(String(begin, static_cast<std::size_t>(p - begin)));
            if (unit == InstIndexNULL) return {};
            units.pushBack(unit);
            if (c == 0) return units;
            begin = p + n;
        }
        // n is the character's length in bytes, so a separator outside ASCII is found too.
        p += n;
    }
}

unsigned short AbstractInstMap::mapInstIndex(const AbstractInstMap* from, unsigned short unit,
                                             AbstractInstMap* to) {
    return unit == InstIndexNULL ? unit : to->forDesc(from->toString(unit), ':');
}

// no attributes, units with their names and a flag
void AbstractInstMap::saveSubset(ObjectOutputStream* out,
                                 const Array<unsigned short>& units) const {
    // Checked before the first write, so a bad number leaves the stream as it was.
    for (unsigned short unit : units) {
        if (unit >= getSize()) {
            QEL_THROW(IndexOutOfBoundsException, "AbstractInstMap::saveSubset");
        }
    }
    // An empty attribute list, which loadSubset reads through loadAttribSubset.
    out->write(0);
    out->write(units.size());
    for (unsigned short unit : units) {
        const String name = toString(unit);
        out->writeReferenceHeader(Ref<InstSymbol>(new InstSymbol(name)).get());
        out->write(name);
        out->write(true);
    }
}

void AbstractInstMap::loadSubset(ObjectInputStream* in, Array<unsigned short>& mapping) {
    Array<unsigned short> unused;
    loadAttribSubset(in, unused);
    for (int n = in->readInt(); n > 0; --n) {
        String className;
        int id = -1;
        Ref<RefObject> known;
        in->readReferenceHeader(className, id, known);
        String name;
        // A symbol read earlier comes without fields, so its name is taken from the object
        // registered by mapIdToObject.
        if (known) {
            name = checkedCast<InstSymbol>(known.get())->name;
        } else {
            if (!(className == InstSymbol::classInfo()->name)) {
                QEL_THROW(IOException,
                          "assertion failed: className==InstSymbol::classInfo()->getName()");
            }
            name = in->readString();
            if (!in->readBoolean()) {
                QEL_THROW(IOException, "AbstractInstMap::loadSubset: unit with further fields");
            }
            in->mapIdToObject(id, new InstSymbol(name));
        }
        const unsigned short unit = forDesc(name, ':');
        if (unit == InstIndexNULL) {
            QEL_THROW(NoSuchElementException, String("InstMap: undefined instance '") + name + "'");
        }
        mapping.pushBack(unit);
    }
}

void AbstractInstMap::saveAttribSubset(ObjectOutputStream* out,
                                       const Array<unsigned short>& attribs) const {
    for (unsigned short attrib : attribs) {
        if (attrib >= getAttribN()) {
            QEL_THROW(IndexOutOfBoundsException, "AbstractInstMap::saveAttribSubset");
        }
    }
    out->write(attribs.size());
    for (unsigned short attrib : attribs) {
        // The attribute is written without values, since loadAttribSubset looks only at the name.
        out->writeReference(Ref<AttribClass>(new AttribClass(getAttribName(attrib))));
    }
}

void AbstractInstMap::loadAttribSubset(ObjectInputStream* in,
                                       Array<unsigned short>& mapping) const {
    for (int n = in->readCount(); n > 0; --n) {
        Ref<Attrib> attrib;
        readNonNull(in, attrib);
        const unsigned short index = getAttribIndex(attrib->name);
        if (index == AttribIndexNULL) {
            QEL_THROW(Exception, String("unknown attrib ") + attrib->name);
        }
        mapping.pushBack(index);
    }
}

}  // namespace QEL
