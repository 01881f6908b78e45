#pragma once

#include "util/DbRecord.h"

namespace QEL {

/// Records in a directory, each in a file named after its key. Keeps nothing in memory, so two
/// objects over one directory see each other's changes. A '.' in a key leads into a subdirectory
/// and comes back as '/'.
class Db : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/Db", RefObject)

public:
    /// The first `put` creates the directory.
    explicit Db(const String& path);

    String getFileName(const String& key) const;
    /// The key for a file name relative to the directory.
    String getKeyFromFileName(const String& fileName) const;

    bool hasRecord(const String& key) const;
    /// A stream that stands before the record.
    Ref<ObjectInputStream> getStream(const String& key) const;
    Ref<DbRecord> get(const String& key) const;
    /// Stores the record under its own key. A record of this key stays whole until the new one is.
    void put(DbRecord* record);
    /// False when there was none.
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
