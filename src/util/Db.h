#pragma once

#include "util/DbRecord.h"

namespace QEL {

/// Records in a directory, each in a file named after its key. Keeps nothing in memory, so two
/// objects over one directory see each other's changes. A '.' in a key leads into a subdirectory
/// and comes back as '/'.
class Db : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/Db", RefObject)

public:
    /// Opens a directory. It is created by the first `put`.
    explicit Db(const String& path);

    String getFileName(const String& key) const;
    /// The key of a record. The file name is relative to the directory.
    String getKeyFromFileName(const String& fileName) const;

    bool hasRecord(const String& key) const;
    /// A stream that is about to read the record.
    Ref<ObjectInputStream> getStream(const String& key) const;
    /// Throws when the file isn't as `put` wrote it.
    Ref<DbRecord> get(const String& key) const;
    /// Stores a record under its own key, and a checksum behind it. An older record with this key
    /// stays whole until the new one is complete.
    void put(DbRecord* record);
    /// Removes a record. False when there was none.
    bool remove(const String& key);
    /// Adds the keys below a subdirectory, or all with an empty path.
    void listKeysRec(const String& subPath, Array<String>& keys) const;
    void copyTo(const String& path) const;
    void removeAll();

    String toString() const override { return path_; }

private:
    const String path_;
    const String root_;  // The path with single separators.
};

}  // namespace QEL
