/*
 * Stores a component's descriptor, restores it and prints it as text. Reading takes the fields in
 * the order in which writing puts them, so a change to one side needs the same change on the
 * other.
 */
#include "recognition/ObjectDescriptor.h"

#include "base/StringBuffer.h"

namespace QEL {

// version, type, properties, library names
void ObjectDescriptor::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(type_);
    out->writeReference(properties_);
    QEL::write(out, libraryNames_);
}

Ref<ObjectDescriptor> ObjectDescriptor::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != 1 && version != kVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    const Ref<ObjectDescriptor> descriptor(new ObjectDescriptor(in->readString()));
    Ref<Properties> properties;
    read(in, properties);
    // A null reference leaves the empty set from the constructor in place, so properties_ can be
    // used without a check.
    if (properties) descriptor->properties_ = properties;
    // Version 1 has no library names, so the list stays empty for it.
    if (version == kVersion) read(in, descriptor->libraryNames_);
    return descriptor;
}

Ref<IObjectDescriptor> ObjectDescriptor::construct(ObjectInputStream* in) {
    Ref<IObjectDescriptor> descriptor;
    read(in, descriptor);
    return descriptor;
}

String ObjectDescriptor::toString() const {
    StringBuffer text("<ObjectDescriptor type=\"");
    text->append(type_);
    text->append("\" >\n");
    text->append(properties_->toString(true));
    text->append("\n</ObjectDescriptor>");
    return text;
}

}  // namespace QEL
