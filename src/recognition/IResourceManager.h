#pragma once

#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "recognition/IProperties.h"

namespace QEL {

/// The component files of an installation. Each has a key.
class IResourceManager : public RefObject {
    QEL_OBJECT("com/trevix/base/IResourceManager", RefObject)

public:
    virtual Array<String> listAvailable() const = 0;
    virtual Ref<IObjectDescriptor> getObjectDescriptor(const String& key) const = 0;
    /// Searches the directories for component files again.
    virtual void refresh() = 0;
    virtual void install(const String& key, IInstallable* object) = 0;
    /// Frees cached objects that nobody else uses.
    virtual void garbageCollection() = 0;
    virtual Array<String> listAvailable(const String& type) const = 0;
    /// Opens a component file and reads its head. Throws when the component has another type.
    virtual Ref<ObjectInputStream> getObjectInputStream(const String& key,
                                                        const String& type) const = 0;
    virtual Ref<ObjectOutputStream> getObjectOutputStream(const String& key,
                                                          const IObjectDescriptor* descriptor) = 0;
    virtual Ref<ResourceCache> getResourceCache() const = 0;
};

/// Throws when `resources` is null.
inline const IResourceManager& requireResources(const IResourceManager* resources) {
    if (!resources) QEL_THROW(IllegalArgumentException, "A component needs its resources.");
    return *resources;
}

}  // namespace QEL
