#pragma once

#include "base/IndexIterator.h"
#include "base/IndexSet.h"
#include "inducer/Attrib.h"
#include "inducer/Inst.h"

namespace QEL {

class InstIterator;

/// The inventory that can be edited. Units are only ever added.
class InstMap : public AbstractInstMap {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InstMap", AbstractInstMap)

public:
    explicit InstMap(AttribMap* attribs) : attribs_(attribs) {}
    static Ref<InstMap> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<InstMap>(); }
    void write(ObjectOutputStream* out) const override;
    // These store attributes and units with new numbers that have no gaps. Each unit stands behind
    // those to which it refers.
    void saveShallow(ObjectOutputStream* out) const;
    void loadShallow(ObjectInputStream* in);

    int getAttribN() const override { return attribs_->getSize(); }
    unsigned short getAttribIndex(const String& name) const override {
        return attribs_->getIndex(name);
    }
    String getAttribName(unsigned short attrib) const override {
        return attribs_->getAttrib(attrib)->name;
    }
    int getAttribValueN(unsigned short attrib) const override;
    unsigned short getDefaultAttribValue(unsigned short attrib) const override {
        return attribs_->getAttrib(attrib)->getDefault();
    }
    String getAttribValueName(unsigned short attrib, unsigned short value) const override;
    unsigned short getAttribValueIndex(unsigned short attrib, const String& name) const override {
        return attribs_->getAttrib(attrib)->getValue(name);
    }
    unsigned short getSize() const override { return units_.getSize(); }
    unsigned short forName(const String& name) const override;
    using AbstractInstMap::toString;
    String toString(unsigned short unit) const override { return toString2(unit, true); }
    String toString2(unsigned short unit, bool isShort) const {
        return getInst(unit)->toString(this, isShort);
    }
    unsigned short getAttribValue(unsigned short unit, unsigned short attrib) const override;
    unsigned short forDesc(const String& desc, unsigned short separator) override;
    unsigned short concatenateDesc(const String& a, const String& b, unsigned short separator);
    unsigned short merge(unsigned short a, unsigned short b) override;

    const Ref<AttribMap>& getAttribMap() const { return attribs_; }
    /// The unit; throws when there is none with this number.
    const Ref<Inst>& getInst(unsigned short unit) const { return units_.getKey(unit); }
    unsigned short getIndex(const Inst* unit) const;
    /// Returns the equal unit that the map has already. If there is none, adds this one.
    Ref<Inst> add(const Ref<Inst>& unit);

    Ref<InstIterator> begin() const;
    Ref<InstIterator> find(const String& name) const;
    Ref<InstIterator> find(int index) const;

    // New numbers, which are only needed while the shallow form is written or read.
    IndexMapper<unsigned short> attribMapper;
    IndexMapper<unsigned short> unitMapper;

private:
    static constexpr int kVersion = 8;

    void fillRows();

    Ref<AttribMap> attribs_;
    IndexSet<unsigned short, Ref<Inst>> units_{16};
    // The value of each attribute, a row for each unit, so that look-ups needn't follow references.
    Array<unsigned short> values_;
    int rowN_ = 0;
    int rowLength_ = 0;
};

class InstIterator : public IndexIterator<unsigned short> {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InstIterator", RefObject)

public:
    InstIterator(const InstMap* map, unsigned short index) : map_(const_cast<InstMap*>(map)) {
        setIndex(index);
    }
    String toString() const override;
    unsigned short getSize() const override { return map_->getSize(); }
    void mapIndices(bool shallow) const;
    void write(ObjectOutputStream* out, bool shallow) const;
    void read(ObjectInputStream* in);

private:
    Ref<InstMap> map_;
};

}  // namespace QEL
