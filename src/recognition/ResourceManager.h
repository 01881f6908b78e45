#pragma once

#include "base/IndexMap.h"
#include "base/Pair.h"
#include "recognition/IResourceManager.h"

namespace QEL {

/// Finds components in the files below a directory. The file lang/en/dict.tn has the key
/// lang.en.dict. If there is also a packed file (.tn.gz), that one is used.
class ResourceManager : public IResourceManager {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ResourceManager", IResourceManager)

public:
    /// Uses the directory $(QEL_HOME)/systems.
    static Ref<ResourceManager> construct();
    static Ref<ResourceManager> construct(const String& basePath);

    Array<String> listAvailable() const override { return listAvailable(String()); }
    Ref<IObjectDescriptor> getObjectDescriptor(const String& key) const override;
    void refresh() override;
    void install(const String& key, IInstallable* object) override;
    void garbageCollection() override { resourceCache_->garbageCollection(); }
    Array<String> listAvailable(const String& type) const override;
    Ref<ObjectInputStream> getObjectInputStream(const String& key,
                                                const String& type) const override;
    Ref<ObjectOutputStream> getObjectOutputStream(const String& key,
                                                  const IObjectDescriptor* descriptor) override;
    Ref<ResourceCache> getResourceCache() const override { return resourceCache_; }

    String getFileName(const String& key) const;
    String getKeyFromFileName(const String& fileName) const;
    void listFilesRec(const String& relativeDir, Array<String>& out) const;

private:
    using Identity = Pair<long long, long long>;

    explicit ResourceManager(const String& basePath);
    void listBelow(const String& relativeDir, Array<Identity>& way, Array<String>& out) const;

    bool isRefreshed_ = false;
    String resolvedBasePath_;
    IndexMap<unsigned short, String, Ref<IObjectDescriptor>> descriptors_;
    Ref<ResourceCache> resourceCache_;
};

/// Whether the file begins like a component file.
bool hasObjectDescriptorHeader(String path);
void write(ObjectOutputStream* stream, const IInstallable* object);

class ResourceManagerFactory {
public:
    static Ref<IResourceManager> construct() { return ResourceManager::construct(); }
    static Ref<IResourceManager> construct(const String& basePath) {
        return ResourceManager::construct(basePath);
    }
};

}  // namespace QEL
