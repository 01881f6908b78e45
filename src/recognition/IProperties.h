#pragma once

#include "base/Array.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// Named texts and numbers.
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
    /// Of any kind.
    virtual bool hasProperty(const String& name) const = 0;
    virtual bool hasString(const String& name) const = 0;
    virtual String getString(const String& name) const = 0;
    virtual bool hasFloat(const String& name) const = 0;
    virtual float getFloat(const String& name) const = 0;
    virtual bool hasInt(const String& name) const = 0;
    virtual int getInt(const String& name) const = 0;
};

/// Stands at the head of a component file and says what is in it.
class IObjectDescriptor : public IProperties {
    QEL_OBJECT("com/trevix/base/IObjectDescriptor", IProperties)

public:
    /// The registry name of the component's class.
    virtual String getType() const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
};

/// What can be stored as a component.
class IInstallable : public RefObject {
    QEL_OBJECT("com/trevix/base/IInstallable", RefObject)

public:
    virtual Ref<IObjectDescriptor> getObjectDescriptor() const = 0;
    virtual void saveObject(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
