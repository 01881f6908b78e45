#pragma once

#include "base/Array.h"
#include "base/IndexMapper.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// No unit.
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
    /// `AttribValueNULL` for a unit or attribute that does not exist.
    virtual unsigned short getAttribValue(unsigned short unit, unsigned short attrib) const = 0;
    /// The unit of a name, or of names joined by the separator; made when it is new.
    virtual unsigned short forDesc(const String& desc, unsigned short separator) = 0;
    virtual unsigned short merge(unsigned short a, unsigned short b) = 0;
    virtual void write(ObjectOutputStream* out) const = 0;

    /// The units of a pronunciation, whose names are separated by blanks.
    Array<unsigned short> getIndices(const String& text);
    /// The units whose names are joined by the separator; empty when one does not exist.
    Array<unsigned short> parseDesc(const String& desc, unsigned short separator) const;
    /// The unit of another inventory that has this unit's name.
    static unsigned short mapInstIndex(const AbstractInstMap* from, unsigned short unit,
                                       AbstractInstMap* to);

    // Units by name, for objects that store only what they use.
    void saveSubset(ObjectOutputStream* out, const Array<unsigned short>& units) const;
    void loadSubset(ObjectInputStream* in, Array<unsigned short>& mapping);
    // Attributes by name. Those that are read must exist.
    void saveAttribSubset(ObjectOutputStream* out, const Array<unsigned short>& attribs) const;
    void loadAttribSubset(ObjectInputStream* in, Array<unsigned short>& mapping) const;
};

}  // namespace QEL
