#pragma once

#include "util/Properties.h"

namespace QEL {

/// A property set with a key, the unit that a `Db` stores as one file.
class DbRecord : public Properties {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/DbRecord", Properties)

public:
    explicit DbRecord(const String& key) : key_(key) {}
    static Ref<DbRecord> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<DbRecord>(); }

    const String& getKey() const { return key_; }
    Ref<Properties> copy() const override;
    using Properties::toString;
    String toString(bool bare) const override;
    void write(ObjectOutputStream* out) const override;
    /// Stores only the properties.
    void save(ObjectOutputStream* out) const { Properties::write(out); }

protected:
    void setKey(const String& key) { key_ = key; }

private:
    String key_;
};

/// A record with a text.
class DbSegment : public DbRecord {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/DbSegment", DbRecord)

public:
    DbSegment(const String& key, const String& text) : DbRecord(key), text_(text) {}
    static Ref<DbSegment> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<DbSegment>(); }

    const String& getText() const { return text_; }
    Ref<Properties> copy() const override;
    using DbRecord::toString;
    String toString(bool bare) const override;
    void write(ObjectOutputStream* out) const override;

private:
    String text_;
};

/// A record with a list of segments.
class DbSpeaker : public DbRecord {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/DbSpeaker", DbRecord)

public:
    using DbRecord::DbRecord;
    static Ref<DbSpeaker> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<DbSpeaker>(); }

    virtual void addSegment(DbSegment* segment);
    const Array<Ref<DbSegment>>& getSegments() const { return segments_; }
    /// The index of the first segment with the key, or -1.
    int getSegmentX(const String& key) const;
    /// Throws when no segment has the key.
    Ref<DbSegment> getSegment(const String& key) const;

    Ref<Properties> copy() const override;
    using DbRecord::toString;
    String toString(bool bare) const override;
    void write(ObjectOutputStream* out) const override;

private:
    Array<Ref<DbSegment>> segments_;  // Never contains null.
};

/// An older form of profiles. It can only be read, but a `copy` of it can be stored.
class DbProfile : public DbRecord {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/DbProfile", DbRecord)

public:
    using DbRecord::DbRecord;
    static Ref<DbProfile> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<DbProfile>(); }

    void write(ObjectOutputStream* out) const override;
};

}  // namespace QEL
