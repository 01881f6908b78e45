#pragma once

#include "base/Array.h"
#include "base/IndexMapper.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// Stands for no unit.
inline constexpr unsigned short InstIndexNULL = 0xFFFF;
inline constexpr unsigned short AttribIndexNULL = 0xFFFF;
inline constexpr unsigned short AttribValueNULL = 0xFFFF;

/// The phonetic units that a recognizer tells apart, by number: phones, states and what is combined
/// from them. Each has a value, or none, for each attribute. New descriptions may add units, so
/// threads that share an inventory only look up what exists.
class AbstractInstMap : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/AbstractInstMap", RefObject)

public:
    virtual int getAttribN() const = 0;
    virtual unsigned short getAttribIndex(const String& name) const = 0;
    virtual String getAttribName(unsigned short attrib) const = 0;
    virtual int getAttribValueN(unsigned short attrib) const = 0;
    virtual unsigned short getDefaultAttribValue(unsigned short attrib) const = 0;
    virtual String getAttribValueName(unsigned short attrib, unsigned short value) const = 0;
    virtual unsigned short getAttribValueIndex(unsigned short attrib, const String& name) const = 0;
    virtual unsigned short getSize() const = 0;
    virtual unsigned short forName(const String& name) const = 0;
    String toString() const override { return ""; }
    virtual String toString(unsigned short unit) const = 0;
    /// The number of the unit's value for an attribute. `AttribValueNULL` when either doesn't
    /// exist.
    virtual unsigned short getAttribValue(unsigned short unit, unsigned short attrib) const = 0;
    /// The unit of this name, or the combination of units whose names are joined by the separator.
    /// Made when it is new.
    virtual unsigned short forDesc(const String& desc, unsigned short separator) = 0;
    virtual unsigned short merge(unsigned short a, unsigned short b) = 0;
    virtual void write(ObjectOutputStream* out) const = 0;

    /// The units of a pronunciation, whose names are separated by blanks.
    Array<unsigned short> getIndices(const String& text);
    /// The units whose names are joined by the separator; empty when one does not exist.
    Array<unsigned short> parseDesc(const String& desc, unsigned short separator) const;
    /// Finds the unit of another inventory that has this unit's name.
    static unsigned short mapInstIndex(const AbstractInstMap* from, unsigned short unit,
                                       AbstractInstMap* to);

    // These store some units by name, for objects that refer to only a few.
    void saveSubset(ObjectOutputStream* out, const Array<unsigned short>& units) const;
    void loadSubset(ObjectInputStream* in, Array<unsigned short>& mapping);
    // These store some attributes by name. When they are read, the inventory must have them.
    void saveAttribSubset(ObjectOutputStream* out, const Array<unsigned short>& attribs) const;
    void loadAttribSubset(ObjectInputStream* in, Array<unsigned short>& mapping) const;
};

}  // namespace QEL
