#include "util/Db.h"

#include <zlib.h>

#include <cstring>

#include "base/Exception.h"
#include "base/FileInputStream.h"
#include "base/FileSystem.h"

namespace QEL {

namespace {

constexpr char kSuffix[] = ".rcd";
/// Begins the length of a class name in its long form, which readers take for short names, too. In
/// a record, it says that a checksum follows the object. Without one, a voice that failing flash
/// has changed would mostly be readable, and leave the recognizer deaf.
constexpr char kLongLength[] = {'L', 0, 0};
/// The checksum of any bytes with their own checksum behind them.
constexpr uLong kSumOfWhole = 0x2144DF1C;

uLong addToSum(uLong sum, const char* bytes, unsigned int n) {
    return crc32(sum, reinterpret_cast<const Bytef*>(bytes), n);
}

/// Writes one record with its checksum.
class RecordOutputStream : public IOutputStream {
public:
    explicit RecordOutputStream(IOutputStream* file) : file_(file) {}

    using IOutputStream::write;
    void write(const char* bytes, unsigned int n) override {
        // The first two items are the tags of the object and of its class name.
        if (++itemN_ == 2) {
            bytes = kLongLength;
            n = sizeof kLongLength;
        }
        sum_ = addToSum(sum_, bytes, n);
        file_->write(bytes, n);
    }
    void flush() override { file_->flush(); }
    /// Ends the record. The file stays open.
    void close() override {
        for (int shift = 0; shift < 32; shift += 8) {
            const char byte = static_cast<char>(sum_ >> shift);
            file_->write(&byte, 1);
        }
    }

private:
    IOutputStream* const file_;
    int itemN_ = 0;
    uLong sum_ = 0;
};

/// Whether a record differs from what was written. Those of older versions have no checksum.
bool isDamaged(IInputStream* in) {
    char bytes[4096];
    int n = in->read(bytes, sizeof bytes);
    if (n < 2 || bytes[1] != kLongLength[0]) return false;
    uLong sum = 0;
    for (; n > 0; n = in->read(bytes, sizeof bytes)) {
        sum = addToSum(sum, bytes, static_cast<unsigned int>(n));
    }
    return sum != kSumOfWhole;
}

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
    if (isDamaged(getStream(key).get())) {
        QEL_THROW(IOException, "damaged record, delete it or put back a copy: " + getFileName(key));
    }
    Ref<DbRecord> record;
    read(getStream(key).get(), record);
    return record;
}

void Db::put(DbRecord* record) {
    if (!record) QEL_THROW(IllegalArgumentException, "Db::put: null record");
    FileSystem::replaceFile(getFileName(record->getKey()), [&](IOutputStream* file) {
        const Ref<RecordOutputStream> out(new RecordOutputStream(file));
        ObjectOutputStream::construct(out.get())->writeReference(record);
        out->close();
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
