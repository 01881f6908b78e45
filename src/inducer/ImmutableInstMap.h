#pragma once

#include "base/IndexMap.h"
#include "inducer/AbstractInstMap.h"

namespace QEL {

class InstMap;

/// An inventory in a few flat tables, with one byte for each attribute of a unit.
class ImmutableInstMap : public AbstractInstMap {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/ImmutableInstMap", AbstractInstMap)

public:
    /// Takes over the named units. Leaves out those that are only parts of others.
    explicit ImmutableInstMap(const InstMap* source);
    explicit ImmutableInstMap(ObjectInputStream* in);
    static Ref<ImmutableInstMap> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<ImmutableInstMap>(); }

    int getAttribN() const override { return attribNames_.getSize(); }
    unsigned short getAttribIndex(const String& name) const override;
    String getAttribName(unsigned short attrib) const override;
    int getAttribValueN(unsigned short attrib) const override;
    unsigned short getDefaultAttribValue(unsigned short attrib) const override;
    String getAttribValueName(unsigned short attrib, unsigned short value) const override;
    unsigned short getAttribValueIndex(unsigned short attrib, const String& name) const override;
    unsigned short getSize() const override { return instNames_.getSize(); }
    unsigned short forName(const String& name) const override;
    using AbstractInstMap::toString;
    String toString(unsigned short unit) const override;
    unsigned short getAttribValue(unsigned short unit, unsigned short attrib) const override {
        if (attrib >= attribNames_.getSize()) return AttribValueNULL;
        const unsigned char value = getValues(unit)[attrib];
        return value == kNoValue ? AttribValueNULL : value;
    }
    /// The unit's value for each attribute, 255 for none. For a unit that doesn't exist, all are
    /// 255.
    const unsigned char* getValues(unsigned short unit) const {
        if (unit >= instNames_.getSize()) return noValues_.begin();
        return values_.begin() + static_cast<std::ptrdiff_t>(unit) * attribNames_.getSize();
    }
    unsigned short forDesc(const String& desc, unsigned short separator) override;
    /// Looks only at the first unit.
    unsigned short merge(unsigned short a, unsigned short b) override;
    void write(ObjectOutputStream* out) const override;

private:
    static constexpr int kVersion = 0;

    static constexpr unsigned char kNoValue = 255;
    static constexpr int kMaxValueN = 254;

    struct CompressedAttrib {
        Array<String> valueNames_;
        unsigned char default_ = kNoValue;
    };

    void copyAttribs(const InstMap& source);
    const CompressedAttrib& attribAt(unsigned short attrib) const;

    IndexSet<unsigned short, String> attribNames_;
    IndexSet<unsigned short, String> instNames_;
    Array<CompressedAttrib> attribs_;
    Array<unsigned char> values_;    // The values of each unit, a row each.
    Array<unsigned char> noValues_;  // The row for a unit that doesn't exist.
    IndexMap<unsigned short, String, unsigned short> descCache_;
};

}  // namespace QEL
