/*
 * Answers the queries and stores the values of a property interface by passing them to a set that
 * the derived class supplies through two hooks, one for reading and one for changes. When the
 * hooks return different sets, a new value shows up in a read only if the derived class makes the
 * read set reflect it. Checks and lists treat a missing read set as empty, while the getters
 * throw.
 */
#pragma once

#include "base/Exception.h"
#include "util/Properties.h"

namespace QEL {

/// Implements the getters and setters of `IProperties` with a set of properties. Changes may go
/// into another set.
template <class Interface>
class PropertyHolder : public Interface {
public:
    void set(const String& name, const String& value) override { put(name, value); }
    void set(const String& name, float value) override { put(name, value); }
    void set(const String& name, int value) override { put(name, value); }
    Array<String> listStringProperties() const override { return namesOf<PropertyString>(); }
    Array<String> listFloatProperties() const override { return namesOf<PropertyFloat>(); }
    Array<String> listIntProperties() const override { return namesOf<PropertyInt>(); }
    bool hasProperty(const String& name) const override {
        // The local Ref keeps the set alive during the call, even if the derived class built it
        // just for this read.
        const Ref<Properties> set = getReadSet();
        return set && set->isDefined(name);
    }
    bool hasString(const String& name) const override {
        const Ref<Properties> set = getReadSet();
        return set && set->hasString(name);
    }
    bool hasFloat(const String& name) const override {
        const Ref<Properties> set = getReadSet();
        return set && set->hasFloat(name);
    }
    bool hasInt(const String& name) const override {
        const Ref<Properties> set = getReadSet();
        return set && set->hasInt(name);
    }
    String getString(const String& name) const override { return required()->getString(name); }
    float getFloat(const String& name) const override { return required()->getFloat(name); }
    int getInt(const String& name) const override { return required()->getInt(name); }

protected:
    /// The set that is read. May be null.
    virtual Ref<Properties> getReadSet() const = 0;
    // Must not return null, since put() uses the result unchecked.
    virtual Ref<Properties> getChangedSet() = 0;

private:
    template <class T>
    void put(const String& name, const T& value) {
        getChangedSet()->setProperty(name, value);
    }
    Ref<Properties> required() const {
        const Ref<Properties> set = getReadSet();
        // A getter has no value to give without a set, so it can't fall back to an empty answer as
        // the checks do.
        if (!set) throwException(NoSuchElementException(nullptr));
        return set;
    }
    /// The names of all properties of one type, in the order of the set.
    template <class Kind>
    Array<String> namesOf() const {
        Array<String> names;
        const Ref<Properties> set = getReadSet();
        if (!set) return names;
        for (const String& key : set->getKeys()) {
            // The cast selects by the class of the property, so names with a value of another type
            // are left out.
            if (dynamicCast<Kind>(set->getProperty(key))) names.pushBack(key);
        }
        return names;
    }
};

}  // namespace QEL
