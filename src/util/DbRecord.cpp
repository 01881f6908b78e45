/*
 * Writes keyed property sets to a stream, rebuilds them from it, copies them and renders them as
 * XML-like text. Each kind that can be written puts its key first, then the version, then what it
 * has beyond a plain record, and its properties last. The matching readAndConstruct takes the
 * values in exactly that order, so both sides must change together. DbProfile stands apart: it
 * reads an older layout and refuses to be written.
 */
#include "util/DbRecord.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

constexpr int kRecordVersion = 1;

/// Files of version 0 end before their properties.
void readProperties(ObjectInputStream* in, int version, Properties* record) {
    if (version > 0) record->read(in);
}

}  // namespace

Ref<DbRecord> DbRecord::readAndConstruct(ObjectInputStream* in) {
    const String key = in->readString();
    const int version = in->readInt();
    const Ref<DbRecord> record(new DbRecord(key));
    // Properties::read adds to an existing set, so the record has to be made first. With version 0
    // nothing is read and the record stays empty.
    readProperties(in, version, record.get());
    return record;
}

// Makes a plain DbRecord whatever the class of this object. DbProfile inherits this method, so its
// copy is of a kind that can be written, with the same key and properties.
Ref<Properties> DbRecord::copy() const {
    const Ref<DbRecord> record(new DbRecord(key_));
    copyOwnTo(record.get());
    return record;
}

String DbRecord::toString(bool bare) const {
    const String properties = Properties::toString(true);
    if (bare) return properties;
    const String start = String("<DbRecord key=\"") + key_;
    // An empty set gives an empty bare text, so a record without properties becomes a single
    // closed element.
    if (!*properties.utf8()) return start + "\"/>";
    return start + "\">\n" + properties + "</DbRecord>";
}

void DbRecord::write(ObjectOutputStream* out) const {
    out->write(key_);
    out->write(kRecordVersion);
    save(out);
}

Ref<DbSegment> DbSegment::readAndConstruct(ObjectInputStream* in) {
    const String key = in->readString();
    const int version = in->readInt();
    const String text = in->readString();
    const Ref<DbSegment> segment(new DbSegment(key, text));
    readProperties(in, version, segment.get());
    return segment;
}

Ref<Properties> DbSegment::copy() const {
    const Ref<DbSegment> segment(new DbSegment(getKey(), text_));
    copyOwnTo(segment.get());
    return segment;
}

String DbSegment::toString(bool bare) const {
    const String properties = Properties::toString(true);
    if (bare) return properties;
    const String start =
        String("<DbSegment key=\"") + getKey() + "\" text=\"" + text_.toXml() + "\"";
    if (!*properties.utf8()) return start + "/>";
    return start + ">\n" + properties + "\n</DbSegment>";
}

void DbSegment::write(ObjectOutputStream* out) const {
    out->write(getKey());
    out->write(kRecordVersion);
    out->write(text_);
    save(out);
}

Ref<DbSpeaker> DbSpeaker::readAndConstruct(ObjectInputStream* in) {
    const String key = in->readString();
    const int version = in->readInt();
    const Ref<DbSpeaker> speaker(new DbSpeaker(key));
    // The segments lie between the version and the properties. A count of zero or less leaves the
    // list empty.
    for (int n = in->readInt(); n > 0; --n) {
        Ref<DbSegment> segment;
        readNonNull(in, segment);
        speaker->addSegment(segment.get());
    }
    readProperties(in, version, speaker.get());
    return speaker;
}

// Keeps the segment itself, not a copy, and accepts a key that is already in the list. getSegmentX
// then finds the one added first.
void DbSpeaker::addSegment(DbSegment* segment) {
    if (!segment) QEL_THROW(IllegalArgumentException, "DbSpeaker::addSegment: null segment");
    segments_.pushBack(segment);
}

int DbSpeaker::getSegmentX(const String& key) const {
    for (int i = 0; i < segments_.size(); ++i) {
        if (segments_[i]->getKey() == key) return i;
    }
    return -1;
}

Ref<DbSegment> DbSpeaker::getSegment(const String& key) const {
    const int i = getSegmentX(key);
    if (i < 0) QEL_THROW(NoSuchElementException, key);
    return segments_[i];
}

Ref<Properties> DbSpeaker::copy() const {
    const Ref<DbSpeaker> speaker(new DbSpeaker(getKey()));
    for (const Ref<DbSegment>& segment : segments_) {
        const Ref<Properties> copy = segment->copy();
        // The virtual copy returns the base type, so its result has to be cast back before it can
        // join the list.
        speaker->addSegment(checkedCast<DbSegment>(copy.get()));
    }
    copyOwnTo(speaker.get());
    return speaker;
}

String DbSpeaker::toString(bool bare) const {
    StringBuffer text(64);
    text->append(Properties::toString(true));
    // Each segment brings its own line break, so the body is empty only when there are neither
    // properties nor segments.
    for (const Ref<DbSegment>& segment : segments_) {
        text->append("\n");
        text->append(segment->toString(false));
    }
    const String body = text;
    if (bare) return body;
    const String start = String("<DbSpeaker key=\"") + getKey();
    if (!*body.utf8()) return start + "\"/>";
    return start + "\">\n" + body + "\n</DbSpeaker>";
}

void DbSpeaker::write(ObjectOutputStream* out) const {
    out->write(getKey());
    out->write(kRecordVersion);
    QEL::write(out, segments_);
    save(out);
}

Ref<DbProfile> DbProfile::readAndConstruct(ObjectInputStream* in) {
    const String key = in->readString();
    // Only version 0 has this layout: a double, two vectors and an int, with no property set
    // behind them.
    if (in->readInt() != 0) {
        QEL_THROW(IOException,
                  "there shouldn't be any files written in this format... What are you doing?");
    }
    *Log::getInfo()
        << "Old file format of DbProfile, please convert by writing this object back to "
           "the database!";
    const Ref<DbProfile> profile(new DbProfile(key));
    // The cast selects the float overload. A double would convert to bool, int or float equally
    // well, and the call would be ambiguous.
    profile->setProperty("warp", static_cast<float>(in->readDouble()));
    // The vectors carry no names in the stream, so the order of this list decides which is which.
    for (const char* name : {"mean", "ivar"}) {
        Vector<float> values;
        QEL::read(in, values);
        profile->setProperty(Ref<Property>(new PropertyVectorFloat(name, values)).get());
    }
    profile->setProperty("meanFrameN", in->readInt());
    return profile;
}

void DbProfile::write(ObjectOutputStream*) const {
    QEL_THROW(NotImplementedException,
              "DbProfile deprecated, no longer written. (Change to use DbRecord instead)");
}

}  // namespace QEL
