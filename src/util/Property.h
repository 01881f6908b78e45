/*
 * Gives values of different types a name and one interface, so that they can be compared, copied,
 * printed and stored without knowing their type. Kinds with a plain value get reading, comparison,
 * copying and writing from a shared template and add only their text form. A nested set, a list of
 * histograms and an arbitrary object have rules of their own and declare these methods themselves.
 * Reading has to take the items in the order in which `write` puts them out.
 */
#pragma once

#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "base/String.h"
#include "base/Vector.h"
#include "util/Histogram.h"

namespace QEL {

// Only declared here. Whatever needs the full type, such as destroying a `Ref` to it, must be
// defined where that type is known.
class Properties;

/// A named value that never changes. Two properties are equal when their values are; names don't
/// count.
class Property : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/Property", RefObject)

public:
    explicit Property(const String& name) : name_(name) {}

    const String& getName() const { return name_; }
    String toString() const override = 0;
    virtual bool equal(const Property* other) const = 0;
    virtual Ref<Property> copy() const = 0;
    // A change to the items or their order must also be made in the `readAndConstruct` of the same
    // class.
    virtual void write(ObjectOutputStream* out) const = 0;

protected:
    const String name_;
};

/// The common part of properties with a plain value. The stored form has the name and the value.
template <class Kind, class Value>
class ValueProperty : public Property {
public:
    ValueProperty(const String& name, const Value& value) : Property(name), value_(value) {}
    // The name is read in a statement of its own before the value. As two arguments of one call
    // they could be read in either order.
    static Ref<Property> readAndConstruct(ObjectInputStream* in) {
        const String name = in->readString();
        Value value{};
        readItem(in, value);
        // `Kind` is the derived class, so the result has its type and its `toString`, although the
        // code is shared.
        return new Kind(name, value);
    }
    static void registerClassForDeserialization() { registerReader<Kind>(); }

    const Value& getValue() const { return value_; }
    bool equal(const Property* other) const override {
        // The cast gives null for another kind, so the int 1 and the float 1.0 are not equal.
        const Kind* same = dynamicCast<Kind>(other);
        return same && value_ == same->value_;
    }
    Ref<Property> copy() const override { return new Kind(name_, value_); }
    void write(ObjectOutputStream* out) const override {
        out->write(name_);
        writeItem(out, value_);
    }

protected:
    // Being const, it can be handed out by reference; the reference is valid as long as the
    // property lives.
    const Value value_;
};

class PropertyString : public ValueProperty<PropertyString, String> {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/PropertyString", Property)

public:
    using ValueProperty::ValueProperty;
    String toString() const override;
};

class PropertyInt : public ValueProperty<PropertyInt, int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/PropertyInt", Property)

public:
    using ValueProperty::ValueProperty;
    String toString() const override;
};

// Values are compared with `==`, without a tolerance: 0.0 equals -0.0, but a NaN is not even equal
// to itself.
class PropertyFloat : public ValueProperty<PropertyFloat, float> {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/PropertyFloat", Property)

public:
    using ValueProperty::ValueProperty;
    String toString() const override;
};

class PropertyBoolean : public ValueProperty<PropertyBoolean, bool> {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/PropertyBoolean", Property)

public:
    using ValueProperty::ValueProperty;
    String toString() const override;
};

/// Throws when it is compared with a vector of another length.
class PropertyVectorFloat : public ValueProperty<PropertyVectorFloat, Vector<float>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/PropertyVectorFloat", Property)

public:
    using ValueProperty::ValueProperty;
    String toString() const override;
};

/// A nested set, which may be null.
class PropertyProperties : public Property {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/PropertyProperties", Property)

public:
    PropertyProperties(const String& name, Properties* value);
    ~PropertyProperties() override;
    static Ref<Property> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PropertyProperties>(); }

    const Ref<Properties>& getValue() const { return value_; }
    String toString() const override;
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;
    void write(ObjectOutputStream* out) const override;

private:
    // The const fixes which set this is, not what is in it: the set can still be changed through
    // the `Ref`.
    const Ref<Properties> value_;
};

/// Holds copies of the histograms. Is equal to nothing, not even to itself.
class PropertyHistogramSet : public Property {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/PropertyHistogramSet", Property)

public:
    PropertyHistogramSet(const String& name, const Array<Ref<HistogramFloat>>& value);
    static Ref<Property> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PropertyHistogramSet>(); }

    const Array<Ref<HistogramFloat>>& getValue() const { return value_; }
    String toString() const override;
    // A copy is therefore also unequal to its original, though the histograms have the same
    // content.
    bool equal(const Property*) const override { return false; }
    Ref<Property> copy() const override;
    void write(ObjectOutputStream* out) const override;

private:
    // `getValue` gives out this array as const, but its `Ref` elements lead to the property's own
    // histograms. Changing one of them changes this property.
    Array<Ref<HistogramFloat>> value_;
};

/// Holds any object, or null. Copies share the object. It can only be stored if it is a
/// `SerializableRefObject`.
class PropertyRefObject : public Property {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/PropertyRefObject", Property)

public:
    // Keeps a `Ref` to the object itself, so later changes to the object show here. Its class
    // isn't checked at this point, only when it has to be stored.
    PropertyRefObject(const String& name, RefObject* value) : Property(name), value_(value) {}
    static Ref<Property> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PropertyRefObject>(); }

    const Ref<RefObject>& getValue() const { return value_; }
    String toString() const override;
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;
    void write(ObjectOutputStream* out) const override;

private:
    const Ref<RefObject> value_;
};

}  // namespace QEL
