/*
 * Keeps properties by name and copies, merges, compares, prints and stores them. Merging,
 * comparing and reading go through the virtual getProperty and setProperty, so a derived set that
 * overrides them takes part. Printing, storing and copying walk forEachOwn instead and see only
 * what the set itself holds.
 */
#include "util/Properties.h"

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

constexpr int kOldVersion = 100;  // In this version, a further number follows.

}  // namespace

void Properties::throwMissing() {
    throwException(NoSuchElementException(__LINE__, detail::SourcePath(__FILE__).text, nullptr));
}

Array<String> Properties::getKeys() const { return properties_.getKeys(); }

Ref<Properties> Properties::copy() const {
    const Ref<Properties> set(new Properties);
    copyOwnTo(set.get());
    return set;
}

Ref<Property> Properties::getProperty(const String& name) const {
    const int i = properties_.getIndex(name);
    return i == properties_.none ? Ref<Property>() : properties_.valueAt(i);
}

void Properties::setProperty(Property* p) {
    if (!p) QEL_THROW(IllegalArgumentException, "Properties::setProperty: null property");
    // The set refers to p itself, which is why copying and merging pass in a fresh copy.
    properties_.put(p->getName(), p);
}

void Properties::remove(const String& name) {
    const int i = properties_.remove(name);
    // Freed now, since the value may have megabytes.
    if (i != properties_.none) properties_.valueAt(i) = nullptr;
}

String Properties::toString(bool bare) const {
    StringBuffer text(64);
    if (!bare) text->append("<Properties>\n");
    bool first = true;
    forEachOwn([&](const Ref<Property>& p) {
        // The break goes before every property but the first, so an empty set gives an empty bare
        // text, which the records' toString tests for.
        if (!first) text->append("\n");
        first = false;
        text->append("   ");
        text->append(p->toString());
    });
    if (!bare) text->append("\n</Properties>");
    return text;
}

// version, count, properties
void Properties::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(properties_.getSize());
    forEachOwn([&](const Ref<Property>& p) { out->writeReference(p); });
}

void Properties::read(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion && version != kOldVersion) {
        throwUnexpectedSerializedVersion(getClass()->name, version);
    }
    // Skips the extra number, so that the count comes next in both versions.
    if (version == kOldVersion) in->readInt();
    // Adds to what the set already holds and replaces properties of the same name.
    for (int n = in->readInt(); n > 0; --n) {
        Ref<Property> p;
        readNonNull(in, p);
        setProperty(p.get());
    }
}

Ref<Properties> Properties::readAndConstruct(ObjectInputStream* in) {
    const Ref<Properties> set(new Properties);
    set->read(in);
    return set;
}

// With a=1, b=2 here and b=3, c=4 in the other set, the result is a=1, b=3, c=4.
// mergeLowerPrecedence would keep b=2.
void Properties::merge(const Properties* other) {
    if (!other) return;
    for (const String& name : other->getKeys()) {
        if (const Ref<Property> p = other->getProperty(name)) setProperty(p->copy().get());
    }
}

void Properties::mergeLowerPrecedence(const Properties* other) {
    if (!other) return;
    for (const String& name : other->getKeys()) {
        if (getProperty(name)) continue;
        if (const Ref<Property> p = other->getProperty(name)) setProperty(p->copy().get());
    }
}

bool Properties::equal(const Properties* other) const {
    if (!other) return false;
    const Array<String> names = getKeys();
    // With equal counts and every name found on the other side, the other set can't have further
    // names. The order of the names doesn't matter.
    if (names.size() != other->getKeys().size()) return false;
    for (const String& name : names) {
        const Ref<Property> theirs = other->getProperty(name);
        if (!theirs || !getProperty(name)->equal(theirs.get())) return false;
    }
    return true;
}

}  // namespace QEL
