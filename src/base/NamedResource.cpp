/*
 * Finds resources by name, so that a name registered before leads to the object already there.
 * Look a name up before registering it, since a second registration throws.
 */
#include "base/NamedResource.h"

#include "base/Exception.h"

namespace QEL {

void NamedResource::setResourceName(const String& name) {
    resourceName_ = *name.utf8() ? name : String();
}

Ref<NamedResource> ResourceCache::getSharedObject(const String& name) const {
    const unsigned short i = entries_.getIndex(name);
    return i == entries_.none ? Ref<NamedResource>() : entries_.valueAt(i);
}

void ResourceCache::registerSharedObject(NamedResource* resource) {
    if (!resource) QEL_THROW(Exception, "ResourceCache::setObject null");
    if (entries_.contains(resource->getResourceName())) {
        QEL_THROW(Exception, "ResourceCache::setObject already registered");
    }
    entries_.put(resource->getResourceName(), resource);
}

void ResourceCache::garbageCollection() {
    for (unsigned short i = 0; i < entries_.getHighWater(); ++i) {
        // A count of 1 means that only the cache still holds the resource.
        if (!entries_.isLive(i) || entries_.valueAt(i)->getRefCount() != 1) continue;
        // Passes a copy of the key, since the entry holding the original is being removed.
        entries_.remove(String(entries_.keyAt(i)));
        entries_.valueAt(i) = nullptr;
    }
}

}  // namespace QEL
