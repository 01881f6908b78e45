#pragma once

#include "base/IndexMap.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// An object that several component files share when it carries a name, so that it is loaded once.
class NamedResource : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/NamedResource", RefObject)

public:
    /// Empty means none.
    void setResourceName(const String& name);
    /// The null String unless one was set.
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
    /// Drops the resources that nobody else holds.
    void garbageCollection();

private:
    IndexMap<unsigned short, String, Ref<NamedResource>> entries_;
};

}  // namespace QEL
