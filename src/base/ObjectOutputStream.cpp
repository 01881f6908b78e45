/*
 * Stores strings and object graphs as tagged items, where 'R' and a number stand for whatever was
 * written before. A reference begins with its header, whose class name goes through the string
 * table as well; the writer then adds the body, which may hold further references. Both tables
 * grow as long as the stream lives, so a reader has to count items in the same order.
 */
#include "base/ObjectOutputStream.h"

#include <cstring>

#include "base/Exception.h"
#include "base/Scoped.h"
#include "base/String2VoidFunc.h"

namespace QEL {

Ref<ObjectOutputStream> ObjectOutputStream::construct(IOutputStream* destination) {
    return new ObjectOutputStream(destination);
}

void ObjectOutputStream::write(const String& text) {
    const int known = strings_.getIndex(text);
    if (known != strings_.none) {
        write('R');
        write(known);
        return;
    }
    strings_.put(text);
    const std::size_t n = std::strlen(text.utf8());
    if (text.isNull()) {
        write('O');
        write(short{-1});
    } else if (n < 65535) {
        write('O');
        write(static_cast<unsigned short>(n));
    } else {
        write('L');
        write(static_cast<int>(n));
    }
    if (n) write(text.utf8(), static_cast<unsigned int>(n));
}

bool ObjectOutputStream::writeReferenceHeader(const RefObject* object) {
    if (!object) {
        write('N');
        return true;
    }
    const detail::ObjectKey key{object};
    const int known = objects_.getIndex(key);
    if (known != objects_.none) {
        write('R');
        write(known);
        return true;
    }
    // Entered before the body is written, so that an object that leads back to itself becomes an
    // 'R' instead of endless recursion.
    objects_.put(key);
    write('O');
    write(String(object->getClass()->name));
    return false;
}

void ObjectOutputStream::writeReference(const RefObject* object, const ReferenceWriter& writer) {
    if (writeReferenceHeader(object)) return;
    if (depth_ >= kMaxReferenceDepth) {
        QEL_THROW(IOException, "ObjectOutputStream::writeReference: objects nested too deep");
    }
    const Scoped<int> deeper(depth_, depth_ + 1);
    writer.write(this);
}

bool ObjectOutputStream::holds(const RefObject* object) const {
    // Looks up without making a key: that would hold the object for a moment, and free it if nobody
    // else holds it yet.
    return objects_.getIndex(detail::ObjectKey::hashCodeOf(object),
                             [&](const detail::ObjectKey& key) { return key.object == object; }) !=
           objects_.none;
}

void write(ObjectOutputStream* out, const String& text) { out->write(text); }

// Bypasses the string table and writes no tag, so equal texts are stored in full each time. Null
// is -1, empty is 0.
void writeLongString(ObjectOutputStream* out, const String& text) {
    if (text.isNull()) {
        out->write(-1);
        return;
    }
    const std::size_t n = std::strlen(text.utf8());
    out->write(static_cast<int>(n));
    if (n) out->write(text.utf8(), static_cast<unsigned int>(n));
}

}  // namespace QEL
