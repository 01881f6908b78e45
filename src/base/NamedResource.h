#pragma once

#include "base/IndexMap.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// An object that can have a name. Several component files may contain it under the same name: then
/// it is loaded only once.
class NamedResource : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/NamedResource", RefObject)

public:
    /// Sets the name. An empty text removes it.
    void setResourceName(const String& name);
    /// The name, or the null String.
    const String& getResourceName() const { return resourceName_; }

private:
    String resourceName_;
};

/// The named resources that were loaded. Serves one thread at a time.
class ResourceCache : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/ResourceCache", RefObject)

public:
    Ref<NamedResource> getSharedObject(const String& name) const;
    void registerSharedObject(NamedResource* resource);
    /// Removes the resources that nobody else uses.
    void garbageCollection();

private:
    IndexMap<unsigned short, String, Ref<NamedResource>> entries_;
};

}  // namespace QEL
