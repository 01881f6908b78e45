#pragma once

#include "base/IndexIterator.h"
#include "base/IndexMap.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "inducer/AbstractInstMap.h"

namespace QEL {

class AttribMap;

/// A property of units, such as the place of articulation. Has numbered values.
class Attrib : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/Attrib", RefObject)

public:
    explicit Attrib(const String& name) : name(name) {}

    String toString() const override;
    virtual bool isOrdered() const { return false; }
    virtual unsigned short getDefault() const { return AttribValueNULL; }
    virtual unsigned short getValue(const String& valueName) const = 0;
    virtual String getValue(unsigned short value) const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;

    const String name;
};

/// An attribute that is true or false.
class AttribBinary : public Attrib {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/AttribBinary", Attrib)

public:
    using Attrib::Attrib;
    /// Finds the map's attribute of this name, or makes it.
    static Ref<AttribBinary> newInstance(const String& name, AttribMap* map);
    static Ref<AttribBinary> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<AttribBinary>(); }

    String toString() const override;
    unsigned short getDefault() const override { return 0; }
    unsigned short getValue(const String& valueName) const override;
    String getValue(unsigned short value) const override;
    void write(ObjectOutputStream* out) const override { out->write(name); }
};

/// An attribute that has one of several named values.
class AttribClass : public Attrib {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/AttribClass", Attrib)

public:
    using Attrib::Attrib;
    static Ref<AttribClass> newInstance(const String& name, AttribMap* map);
    static Ref<AttribClass> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<AttribClass>(); }

    String toString() const override;
    unsigned short getDefault() const override { return default_; }
    unsigned short getValue(const String& valueName) const override;
    String getValue(unsigned short value) const override;
    void write(ObjectOutputStream* out) const override;
    int getValueN() const { return valueNames_.getSize(); }

private:
    IndexSet<int, String> valueNames_;
    unsigned short default_ = AttribValueNULL;
};

class AttribIterator;

/// The attributes of an inventory, by number and by name.
class AttribMap : public IndexMapRef<RefObject, unsigned short, String, Ref<Attrib>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/AttribMap", RefObject)

public:
    static Ref<AttribMap> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<AttribMap>(); }
    void write(ObjectOutputStream* out) const;
    // These leave out the table of names.
    void load(ObjectInputStream* in);
    void save(ObjectOutputStream* out) const;
    /// Reads attributes and adds those that the map lacks. Appends the number of each to `mapping`.
    void loadSubset(ObjectInputStream* in, Array<unsigned short>& mapping);
    void saveSubset(ObjectOutputStream* out, const Array<unsigned short>& indices) const;

    String toString() const override { return "<AttribMap>\n</AttribMap>"; }
    Ref<AttribIterator> begin() const;
    Ref<AttribIterator> find(const String& name) const;
    Ref<AttribIterator> find(int index) const;
    /// The attribute; throws when there is none with this number.
    const Ref<Attrib>& getAttrib(unsigned short index) const { return map_.getValue(index); }
};

class AttribIterator : public IndexIterator<unsigned short> {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/AttribIterator", RefObject)

public:
    AttribIterator(const AttribMap* map, unsigned short index) : map_(const_cast<AttribMap*>(map)) {
        setIndex(index);
    }
    String toString() const override;
    unsigned short getSize() const override { return map_->getSize(); }
    void write(ObjectOutputStream* out, bool) const;
    /// Reads an attribute, puts it into the map and goes there.
    void read(ObjectInputStream* in);

private:
    Ref<AttribMap> map_;
};

}  // namespace QEL
