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
    /// The attributes that the unit gives values for, and the units that say so.
    virtual Array<unsigned short> getAttribs(const InstMap* map) const = 0;
    virtual Array<unsigned short> getInstAttribs(const InstMap* map) const = 0;
    /// Numbers what the unit refers to, for `write`.
    virtual void mapIndices(InstMap* map, bool shallow) const = 0;
    virtual void write(ObjectOutputStream* out, InstMap* map, bool shallow) const = 0;
    virtual bool operator==(const Inst& other) const = 0;
    // With the map's own numbers.
    virtual void load(ObjectInputStream* in) = 0;
    virtual void save(ObjectOutputStream* out) const = 0;
    /// What `save` misses, or null.
    virtual const char* findGap() const = 0;
    /// Whether it refers only to units below the limit and to attributes that exist.
    virtual bool refersOnlyTo(int unitN, int attribN) const = 0;
};

/// Equal units are equal keys. An inventory keeps 16 bits of a key's hash code, and the lower ones
/// of the units' own are the same for all values of an attribute.
template <>
struct Type<Ref<Inst>> {
    static std::uint32_t spread(std::uint32_t hashCode) { return hashCode * 0x9E3779B1u >> 16; }
    static std::uint32_t hashCode(const Ref<Inst>& key) {
        return spread(static_cast<std::uint32_t>(key->hashCode()));
    }
    static bool equals(const Ref<Inst>& a, const Ref<Inst>& b) { return *a == *b; }
};

/// A unit with a name. Its values are those of another unit.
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
    /// The unit whose values it has, if any.
    unsigned short getValueUnit() const { return inst_; }

    String name;

private:
    /// The unit at the end of a row of symbols that refer to each other, or null.
    const Inst* getLastUnit(const InstMap* map) const;

    unsigned short inst_;
};

/// One value of one attribute.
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

/// Several units in one. For each attribute the last unit with a value counts.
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

/// An empty unit of the class with this registry name, ready to be loaded.
Ref<Inst> newInst(const String& className);

}  // namespace QEL
