#include "recognition/ResourceManager.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/FileInputStream.h"
#include "base/FileOutputStream.h"
#include "base/FileSystem.h"
#include "base/Log.h"
#include "base/ResourceLocator.h"
#include "recognition/ObjectDescriptor.h"

namespace QEL {

namespace {

constexpr const char* kDefaultBase = "$(QEL_HOME)/systems";

Ref<ObjectInputStream> openFile(const String& path) {
    return ObjectInputStream::construct(Ref(new FileInputStream(path)).get());
}

void writeComponent(ObjectOutputStream* out, const IObjectDescriptor* descriptor,
                    const IInstallable* object) {
    out->writeReference(descriptor);
    object->saveObject(out);
}

}  // namespace

ResourceManager::ResourceManager(const String& basePath) : resourceCache_(new ResourceCache) {
    const String resolved = ResourceLocator::resolvePath(basePath, true);
    if (resolved.isNull()) {
        QEL_THROW(IllegalArgumentException, "Cannot resolve base path : " + basePath + "/");
    }
    resolvedBasePath_ = resolved.endsWith("/") ? resolved : resolved + "/";
}

Ref<ResourceManager> ResourceManager::construct() { return new ResourceManager(kDefaultBase); }

Ref<ResourceManager> ResourceManager::construct(const String& basePath) {
    if (basePath.isNull()) QEL_THROW(IllegalArgumentException, "null resMgr basePath");
    return new ResourceManager(basePath);
}

String ResourceManager::getFileName(const String& key) const {
    const String plain = resolvedBasePath_ + FileSystem::text2filename(key, true) + ".tn";
    const String packed = plain + ".gz";
    return FileSystem::exist(packed) ? packed : plain;
}

String ResourceManager::getKeyFromFileName(const String& fileName) const {
    if (fileName.isNull() || (!fileName.endsWith(".tn") && !fileName.endsWith(".tn.gz"))) {
        QEL_THROW(NoSuchElementException, "File '" + fileName + "' not a valid component name.");
    }
    std::string name = fileName.utf8();
    name.resize(name.size() - (fileName.endsWith(".gz") ? 6 : 3));
    std::string key = FileSystem::filename2text(name.c_str()).utf8();
    std::replace(key.begin(), key.end(), '/', '.');
    return key.c_str();
}

// --- Index

void ResourceManager::listFilesRec(const String& relativeDir, Array<String>& out) const {
    Array<Identity> way;
    listBelow(relativeDir, way, out);
}

/// Lists the components below a directory. Skips directories that contain the present one, which a
/// link may lead to.
void ResourceManager::listBelow(const String& relativeDir, Array<Identity>& way,
                                Array<String>& out) const {
    const Identity identity = FileSystem::identityOf(resolvedBasePath_ + relativeDir);
    if (find(way, identity) >= 0) return;
    way.pushBack(identity);
    const String prefix =
        relativeDir.isNull() || !*relativeDir.utf8() ? String("") : relativeDir + "/";
    for (const String& name : FileSystem::listNames(resolvedBasePath_ + prefix)) {
        if (name.endsWith(".")) continue;  // Such a file has no key.
        const String relative = prefix + name;
        if (name.endsWith(".tn") || name.endsWith(".tn.gz")) {
            out.pushBack(relative);
        } else if (FileSystem::isDirectory(resolvedBasePath_ + relative)) {
            listBelow(relative, way, out);
        }
    }
    way.takeBack();
}

bool hasObjectDescriptorHeader(String path) {
    const Ref<ObjectInputStream> in = openFile(path);
    return in->readByte() == 'O' && in->readString() == ObjectDescriptor::classInfo()->name;
}

void ResourceManager::refresh() {
    descriptors_.removeAllElements();
    Array<String> files;
    listFilesRec("", files);
    if (files.empty()) {
        const Ref<IWriter> log = Log::getInfo();
        *log << "WARNING: No objects found matching " << resolvedBasePath_ << "/**/*.tn[.gz]\n";
        log->flush();
    }
    for (const String& file : files) {
        const String path = resolvedBasePath_ + file;
        try {
            if (!hasObjectDescriptorHeader(path)) continue;
            const Ref<IObjectDescriptor> descriptor =
                ObjectDescriptor::construct(openFile(path).get());
            descriptors_.put(getKeyFromFileName(file), descriptor);
        } catch (...) {
            *Log::getInfo() << "Corrupted component file: " << path;
        }
    }
    isRefreshed_ = true;
}

Array<String> ResourceManager::listAvailable(const String& type) const {
    if (!isRefreshed_) const_cast<ResourceManager*>(this)->refresh();
    Array<String> keys;
    descriptors_.forEach([&](unsigned short i) {
        if (type.isNull() || descriptors_.valueAt(i)->getType() == type) {
            keys.pushBack(descriptors_.keyAt(i));
        }
    });
    return keys;
}

// --- Files

Ref<IObjectDescriptor> ResourceManager::getObjectDescriptor(const String& key) const {
    return ObjectDescriptor::construct(openFile(getFileName(key)).get());
}

Ref<ObjectInputStream> ResourceManager::getObjectInputStream(const String& key,
                                                             const String& type) const {
    const Ref<ObjectInputStream> in = openFile(getFileName(key));
    in->setResourceCache(resourceCache_.get());
    const Ref<IObjectDescriptor> descriptor = ObjectDescriptor::construct(in.get());
    if (!descriptor || descriptor->getType() != type) {
        QEL_THROW(IllegalArgumentException,
                  "Expected type:" + type + " got:" + (descriptor ? descriptor->getType() : ""));
    }
    return in;
}

Ref<ObjectOutputStream> ResourceManager::getObjectOutputStream(
    const String& key, const IObjectDescriptor* descriptor) {
    const Ref<FileOutputStream> file(
        new FileOutputStream(getFileName(key), FileOutputStream::TRUNCATE));
    const Ref<ObjectOutputStream> out = ObjectOutputStream::construct(file.get());
    out->writeReference(descriptor);
    return out;
}

void ResourceManager::install(const String& key, IInstallable* object) {
    if (!object) QEL_THROW(IllegalArgumentException, "There is nothing to install.");
    const Ref<IObjectDescriptor> descriptor = object->getObjectDescriptor();
    FileSystem::replaceFile(getFileName(key), [&](IOutputStream* file) {
        writeComponent(ObjectOutputStream::construct(file).get(), descriptor.get(), object);
    });
}

void write(ObjectOutputStream* stream, const IInstallable* object) { object->saveObject(stream); }

}  // namespace QEL
