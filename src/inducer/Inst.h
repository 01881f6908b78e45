#pragma once

#include "inducer/AbstractInstMap.h"

namespace QEL {

class InstMap;
class StringBuffer;

/// A phonetic unit of an editable inventory. Equal units are stored once.
class Inst : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/Inst", RefObject)

public:
    using RefObject::toString;
    String toString(const InstMap* map) const { return toString(map, true); }
    virtual String toString(const InstMap* map, bool isShort) const = 0;
    virtual unsigned short getValue(unsigned short attrib, const InstMap* map) const = 0;
    /// The attributes for which the unit has values, and the units that give these values.
    virtual Array<unsigned short> getAttribs(const InstMap* map) const = 0;
    virtual Array<unsigned short> getInstAttribs(const InstMap* map) const = 0;
    /// Gives numbers to all that the unit refers to, before it is written.
    virtual void mapIndices(InstMap* map, bool shallow) const = 0;
    virtual void write(ObjectOutputStream* out, InstMap* map, bool shallow) const = 0;
    virtual bool operator==(const Inst& other) const = 0;
    // These use the numbers that the map itself has.
    virtual void load(ObjectInputStream* in) = 0;
    virtual void save(ObjectOutputStream* out) const = 0;
    /// Names what `save` would need and this unit lacks. Null when it lacks nothing.
    virtual const char* findGap() const = 0;
    /// Whether the unit refers only to units below `unitN` and to attributes below `attribN`.
    virtual bool refersOnlyTo(int unitN, int attribN) const = 0;
};

/// Lets sets take equal units for one. Mixes the hash codes: an inventory keeps only 16 bits of
/// each, and the lower bits are the same for all values of an attribute.
template <>
struct Type<Ref<Inst>> {
    static std::uint32_t spread(std::uint32_t hashCode) { return hashCode * 0x9E3779B1u >> 16; }
    static std::uint32_t hashCode(const Ref<Inst>& key) {
        return spread(static_cast<std::uint32_t>(key->hashCode()));
    }
    static bool equals(const Ref<Inst>& a, const Ref<Inst>& b) { return *a == *b; }
};

/// A unit with a name. It has the values of another unit.
class InstSymbol : public Inst {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InstSymbol", Inst)

public:
    explicit InstSymbol(const String& name, unsigned short inst = InstIndexNULL)
        : name(name), inst_(inst) {}
    static Ref<Inst> newInstance(const String& name, unsigned short valueUnit, InstMap* map);
    static Ref<Inst> newInstance(const String& desc, InstMap* map);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, InstMap* map);
    static void registerClassForDeserialization() { registerReader<InstSymbol>(); }

    int hashCode() const override { return static_cast<int>(name.hashCode()); }
    using Inst::toString;
    String toString() const override { return name; }
    String toString(const InstMap* map, bool isShort) const override;
    unsigned short getValue(unsigned short attrib, const InstMap* map) const override;
    Array<unsigned short> getAttribs(const InstMap* map) const override;
    Array<unsigned short> getInstAttribs(const InstMap* map) const override;
    void mapIndices(InstMap* map, bool shallow) const override;
    void write(ObjectOutputStream* out, InstMap* map, bool shallow) const override;
    bool operator==(const Inst& other) const override;
    void load(ObjectInputStream* in) override;
    void save(ObjectOutputStream* out) const override;
    const char* findGap() const override {
        return inst_ == InstIndexNULL ? "inst_!=InstIndexNULL" : nullptr;
    }
    bool refersOnlyTo(int unitN, int) const override {
        return inst_ == InstIndexNULL || inst_ < unitN;
    }
    /// The unit from which it has its values, or `InstIndexNULL`.
    unsigned short getValueUnit() const { return inst_; }

    String name;

private:
    /// Follows symbols that refer to each other to the unit at the end. Null when there is none.
    const Inst* getLastUnit(const InstMap* map) const;

    unsigned short inst_;
};

/// A unit that has a value for one attribute.
class InstAttrib : public Inst {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InstAttrib", Inst)

public:
    explicit InstAttrib(unsigned short attrib) : index_(attrib) {}
    using Inst::toString;
    String toString() const override;
    String toString(const InstMap* map, bool isShort) const override;
    unsigned short getValue(unsigned short attrib, const InstMap* map) const override;
    Array<unsigned short> getAttribs(const InstMap* map) const override;
    Array<unsigned short> getInstAttribs(const InstMap* map) const override;
    void mapIndices(InstMap* map, bool shallow) const override;
    const char* findGap() const override {
        return index_ == AttribIndexNULL ? "index_!=AttribIndexNULL" : nullptr;
    }
    bool refersOnlyTo(int, int attribN) const override { return index_ < attribN; }

protected:
    virtual unsigned short value() const = 0;

    unsigned short index_;
};

class InstBinary : public InstAttrib {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InstBinary", InstAttrib)

public:
    InstBinary(unsigned short attrib, bool value) : InstAttrib(attrib), flag_(value) {}
    static Ref<Inst> newInstance(unsigned short attrib, bool value, InstMap* map);
    static Ref<Inst> newInstance(const String& attribName, bool value, InstMap* map);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, InstMap* map);
    static void registerClassForDeserialization();

    int hashCode() const override { return index_ + (flag_ ? 65536 : 0); }
    void write(ObjectOutputStream* out, InstMap* map, bool shallow) const override;
    bool operator==(const Inst& other) const override;
    void load(ObjectInputStream* in) override;
    void save(ObjectOutputStream* out) const override;

private:
    unsigned short value() const override { return flag_ ? 1 : 0; }

    bool flag_;
};

class InstClass : public InstAttrib {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InstClass", InstAttrib)

public:
    InstClass(unsigned short attrib, unsigned short value) : InstAttrib(attrib), value_(value) {}
    static Ref<Inst> newInstance(unsigned short attrib, const String& valueName, InstMap* map);
    static Ref<Inst> newInstance(const String& attribName, const String& valueName, InstMap* map);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, InstMap* map);
    static void registerClassForDeserialization();

    int hashCode() const override {
        return static_cast<int>(index_ + 65536u * static_cast<unsigned>(value_));
    }
    void write(ObjectOutputStream* out, InstMap* map, bool shallow) const override;
    bool operator==(const Inst& other) const override;
    void load(ObjectInputStream* in) override;
    void save(ObjectOutputStream* out) const override;
    const char* findGap() const override {
        return value_ == AttribValueNULL ? "value_!=AttribValueNULL" : InstAttrib::findGap();
    }

private:
    unsigned short value() const override { return value_; }

    unsigned short value_;
};

/// A combination of several units. For each attribute, the last unit with a value counts.
class InstSet : public Inst {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InstSet", Inst)

public:
    InstSet() = default;
    InstSet(const Array<unsigned short>& members, const InstMap* map);
    static Ref<Inst> newInstance(const Array<unsigned short>& members, InstMap* map);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, InstMap* map);
    static void registerClassForDeserialization() { registerReader<InstSet>(); }

    int hashCode() const override;
    using Inst::toString;
    String toString() const override;
    String toString(const InstMap* map, bool isShort) const override;
    unsigned short getValue(unsigned short attrib, const InstMap* map) const override;
    Array<unsigned short> getAttribs(const InstMap* map) const override;
    Array<unsigned short> getInstAttribs(const InstMap* map) const override;
    void mapIndices(InstMap* map, bool shallow) const override;
    void write(ObjectOutputStream* out, InstMap* map, bool shallow) const override;
    bool operator==(const Inst& other) const override;
    void load(ObjectInputStream* in) override;
    void save(ObjectOutputStream* out) const override;
    const char* findGap() const override;
    bool refersOnlyTo(int unitN, int attribN) const override;
    const Array<unsigned short>& getMembers() const { return members_; }

private:
    void appendTo(StringBuffer& text, const InstMap* map) const;

    struct AttribInst {
        unsigned short index_;  ///< The unit that gives the value.
        unsigned short attrib_;
        unsigned short value_;
    };

    Array<unsigned short> members_;
    Array<AttribInst> entries_;
};

/// Makes an empty unit of the class with this registry name, which has to be loaded next.
Ref<Inst> newInst(const String& className);

}  // namespace QEL
