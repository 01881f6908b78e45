#pragma once

#include "base/Array.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// A set of named values, which are texts or numbers.
class IProperties : public RefObject {
    QEL_OBJECT("com/trevix/base/IProperties", RefObject)

public:
    virtual void set(const String& name, const String& value) = 0;
    virtual void set(const String& name, float value) = 0;
    virtual void set(const String& name, int value) = 0;
    virtual void unset(const String& name) = 0;
    virtual Array<String> listStringProperties() const = 0;
    virtual Array<String> listFloatProperties() const = 0;
    virtual Array<String> listIntProperties() const = 0;
    /// Whether there is a property with this name, of whatever type.
    virtual bool hasProperty(const String& name) const = 0;
    virtual bool hasString(const String& name) const = 0;
    virtual String getString(const String& name) const = 0;
    virtual bool hasFloat(const String& name) const = 0;
    virtual float getFloat(const String& name) const = 0;
    virtual bool hasInt(const String& name) const = 0;
    virtual int getInt(const String& name) const = 0;
};

/// The head of a component file. It tells what the file contains.
class IObjectDescriptor : public IProperties {
    QEL_OBJECT("com/trevix/base/IObjectDescriptor", IProperties)

public:
    /// The name with which the component's class is registered.
    virtual String getType() const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
};

/// An object that can be stored as a component.
class IInstallable : public RefObject {
    QEL_OBJECT("com/trevix/base/IInstallable", RefObject)

public:
    virtual Ref<IObjectDescriptor> getObjectDescriptor() const = 0;
    virtual void saveObject(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
