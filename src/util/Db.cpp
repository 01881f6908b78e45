#include "util/Db.h"

#include <cstring>

#include "base/Exception.h"
#include "base/FileInputStream.h"
#include "base/FileSystem.h"

namespace QEL {

namespace {

constexpr char kSuffix[] = ".rcd";

}  // namespace

Db::Db(const String& path) : path_(path), root_(FileSystem::normalizePath(path)) {}

String Db::getFileName(const String& key) const {
    return root_ + "/" + FileSystem::text2filename(key, true) + kSuffix;
}

String Db::getKeyFromFileName(const String& fileName) const {
    const std::size_t length = std::strlen(fileName.utf8());
    if (!fileName.endsWith(kSuffix)) {
        QEL_THROW(NoSuchElementException, String("File '") + fileName + "' not a valid db-entry.");
    }
    return FileSystem::filename2text(String(fileName.utf8(), length - std::strlen(kSuffix)));
}

bool Db::hasRecord(const String& key) const { return FileSystem::exist(getFileName(key)); }

Ref<ObjectInputStream> Db::getStream(const String& key) const {
    if (!hasRecord(key)) {
        QEL_THROW(NoSuchElementException,
                  String("Key '") + key + "'not found in database:" + path_);
    }
    try {
        const Ref<FileInputStream> file = FileInputStream::construct(getFileName(key));
        return ObjectInputStream::construct(file.get());
    } catch (const IOException& e) {
        QEL_THROW(NoSuchElementException,
                  String("Key '") + key + "' not found in database." + e.message());
    }
}

Ref<DbRecord> Db::get(const String& key) const {
    Ref<DbRecord> record;
    read(getStream(key).get(), record);
    return record;
}

void Db::put(DbRecord* record) {
    if (!record) QEL_THROW(IllegalArgumentException, "Db::put: null record");
    FileSystem::replaceFile(getFileName(record->getKey()), [&](IOutputStream* file) {
        ObjectOutputStream::construct(file)->writeReference(record);
    });
}

bool Db::remove(const String& key) { return FileSystem::remove(getFileName(key)); }

void Db::listKeysRec(const String& subPath, Array<String>& keys) const {
    const String folder = FileSystem::normalizePath(root_ + "/" + subPath) + "/";
    for (const String& name : FileSystem::listNames(folder)) {
        const String path = folder + name;
        const String inDb = path.utf8() + std::strlen(root_.utf8()) + 1;
        if (name.endsWith(kSuffix)) {
            keys.pushBack(getKeyFromFileName(inDb));
        } else if (FileSystem::isDirectory(path)) {
            listKeysRec(inDb, keys);
        }
    }
}

void Db::copyTo(const String& path) const {
    Db other(path);
    Array<String> keys;
    listKeysRec("", keys);
    for (const String& key : keys) other.put(get(key).get());
}

void Db::removeAll() {
    Array<String> keys;
    listKeysRec("", keys);
    for (const String& key : keys) remove(key);
    FileSystem::rmdir(root_);
}

}  // namespace QEL
