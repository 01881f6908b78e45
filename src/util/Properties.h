#pragma once

#include "base/IndexMap.h"
#include "util/Property.h"

namespace QEL {

/// Properties by their names, in the order in which they came; a removed name's place goes to the
/// next new one. One thread changes a set at a time.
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
    /// Sets have nothing to report; derived ones may.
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

    /// The property of a kind; throws when the name is missing or the kind is another.
    template <class Kind>
    Ref<Kind> get(const String& name) const {
        const Ref<Property> p = getProperty(name);
        if (!p) throwMissing();
        return checkedCast<Kind>(p.get());
    }

    /// Copies the other set's properties over this set's.
    void merge(const Properties* other);
    /// Copies only what this set lacks.
    void mergeLowerPrecedence(const Properties* other);
    bool equal(const Properties* other) const;

    /// Adds the properties of a stream.
    void read(ObjectInputStream* in);

protected:
    /// Calls f(property) for what this set holds itself. Derived sets may answer more by name.
    template <class F>
    void forEachOwn(F f) const {
        properties_.forEach([&](int i) { f(properties_.valueAt(i)); });
    }
    /// Stores copies of what this set holds itself.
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
