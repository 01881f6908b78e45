#pragma once

#include "base/IndexMap.h"
#include "util/Property.h"

namespace QEL {

/// Properties by name, in the order in which they were added. A new name takes the place of one
/// that was removed. Only one thread may change a set at a time.
class Properties : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/Properties", RefObject)

public:
    static Ref<Properties> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<Properties>(); }

    virtual Array<String> getKeys() const;
    /// A set with copies of all properties.
    virtual Ref<Properties> copy() const;
    /// Null when there is none of this name.
    virtual Ref<Property> getProperty(const String& name) const;
    /// Replaces a property of the same name, whatever its kind.
    virtual void setProperty(Property* p);
    virtual void remove(const String& name);
    using Object::toString;
    /// `bare` leaves out the enclosing element.
    virtual String toString(bool bare) const;
    virtual void write(ObjectOutputStream* out) const;
    /// Does nothing here. Derived classes may report memory of their own.
    virtual void reportMemoryLocal(MemoryReport*) const {}

    void setProperty(const String& name, bool value) { set<PropertyBoolean>(name, value); }
    void setProperty(const String& name, int value) { set<PropertyInt>(name, value); }
    void setProperty(const String& name, float value) { set<PropertyFloat>(name, value); }
    void setProperty(const String& name, const String& value) { set<PropertyString>(name, value); }
    void setProperty(const String& name, const char* value) { setProperty(name, String(value)); }
    template <class T>
    void setProperty(const String& name, const T*) = delete;

    bool isDefined(const String& name) const { return static_cast<bool>(getProperty(name)); }
    bool hasString(const String& name) const { return has<PropertyString>(name); }
    bool hasInt(const String& name) const { return has<PropertyInt>(name); }
    bool hasFloat(const String& name) const { return has<PropertyFloat>(name); }
    bool hasBoolean(const String& name) const { return has<PropertyBoolean>(name); }
    // These throw when the name is missing or its property of another kind.
    String getString(const String& name) const { return get<PropertyString>(name)->getValue(); }
    int getInt(const String& name) const { return get<PropertyInt>(name)->getValue(); }
    float getFloat(const String& name) const { return get<PropertyFloat>(name)->getValue(); }
    bool getBoolean(const String& name) const { return get<PropertyBoolean>(name)->getValue(); }

    /// A property of this kind. Throws when there is none of this name, or when it is of another
    /// kind.
    template <class Kind>
    Ref<Kind> get(const String& name) const {
        const Ref<Property> p = getProperty(name);
        if (!p) throwMissing();
        return checkedCast<Kind>(p.get());
    }

    /// Copies all properties of another set. They replace those of the same name.
    void merge(const Properties* other);
    /// Copies only those properties that this set doesn't have.
    void mergeLowerPrecedence(const Properties* other);
    bool equal(const Properties* other) const;

    /// Reads properties from a stream and adds them.
    void read(ObjectInputStream* in);

protected:
    /// Calls f(property) for all properties that the set itself holds. Derived sets may also find
    /// others by name.
    template <class F>
    void forEachOwn(F f) const {
        properties_.forEach([&](int i) { f(properties_.valueAt(i)); });
    }
    /// Copies the properties that this set itself holds into another one.
    void copyOwnTo(Properties* set) const {
        forEachOwn([&](const Ref<Property>& p) { set->setProperty(p->copy().get()); });
    }

private:
    static constexpr int kVersion = 0;

    template <class Kind, class Value>
    void set(const String& name, const Value& value) {
        setProperty(Ref<Property>(new Kind(name, value)).get());
    }
    template <class Kind>
    bool has(const String& name) const {
        return dynamicCast<Kind>(getProperty(name)) != nullptr;
    }
    [[noreturn]] static void throwMissing();

    IndexMap<int, String, Ref<Property>> properties_;
};

}  // namespace QEL
