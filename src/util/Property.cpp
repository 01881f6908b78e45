#include "util/Property.h"

#include "base/Exception.h"
#include "base/StringBuffer.h"
#include "util/Properties.h"

namespace QEL {

namespace {

/// One element with the name and the value as attributes.
String element(const char* kind, const String& name, const String& value) {
    StringBuffer text(64);
    text->append("<");
    text->append(kind);
    text->append(" name=\"");
    text->append(name);
    text->append("\" value=\"");
    text->append(value);
    text->append("\" />");
    return text;
}

}  // namespace

String PropertyString::toString() const { return element("PropertyString", name, value); }

String PropertyInt::toString() const {
    return element("PropertyInt", name, String::valueOf(value));
}

String PropertyFloat::toString() const {
    return element("PropertyFloat", name, String::valueOf(value));
}

String PropertyBoolean::toString() const {
    return element("PropertyBoolean", name, String::valueOf(value));
}

String PropertyVectorFloat::toString() const {
    StringBuffer values(16);
    for (float x : value) values->append_("%.4f ", static_cast<double>(x));
    return element("PropertyVectorFloat", name, values);
}

PropertyProperties::PropertyProperties(const String& name, Properties* value)
    : Property(name), value(value) {}

PropertyProperties::~PropertyProperties() = default;

Ref<Property> PropertyProperties::readAndConstruct(ObjectInputStream* in) {
    const String name = in->readString();
    Ref<Properties> value;
    read(in, value);
    return new PropertyProperties(name, value.get());
}

String PropertyProperties::toString() const {
    return String("<PropertyProperties name=\"") + name + "\"> <args>\n" +
           (value ? value->toString(false) : String("")) + "\n</args></PropertyProperties>";
}

bool PropertyProperties::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyProperties>(other);
    if (!same) return false;
    if (!value || !same->value) return value == same->value;
    return value->equal(same->value.get());
}

Ref<Property> PropertyProperties::copy() const {
    const Ref<Properties> nested = value ? value->copy() : Ref<Properties>();
    return new PropertyProperties(name, nested.get());
}

void PropertyProperties::write(ObjectOutputStream* out) const {
    out->write(name);
    out->writeReference(value);
}

PropertyHistogramSet::PropertyHistogramSet(const String& name,
                                           const Array<Ref<HistogramFloat>>& value)
    : Property(name) {
    for (const Ref<HistogramFloat>& histogram : value) {
        if (!histogram) QEL_THROW(IllegalArgumentException, "PropertyHistogramSet: null histogram");
        this->value.pushBack(histogram->copy());
    }
}

Ref<Property> PropertyHistogramSet::readAndConstruct(ObjectInputStream* in) {
    const String name = in->readString();
    Array<Ref<HistogramFloat>> value;
    readElements(in, value, in->readCount());
    if (find(value, nullptr) >= 0) QEL_THROW(IOException, "PropertyHistogramSet: null histogram");
    return new PropertyHistogramSet(name, value);
}

String PropertyHistogramSet::toString() const {
    StringBuffer text(64);
    text->append("<PropertyHistogramSet name=\"");
    text->append(name);
    text->append("\">\n");
    for (const Ref<HistogramFloat>& histogram : value) {
        text->append("   <HistogramFloat>\n       ");
        text->append(histogram->toString());
        text->append("\n   </HistogramFloat>\n");
    }
    text->append("</PropertyHistogramSet/>");
    return text;
}

Ref<Property> PropertyHistogramSet::copy() const { return new PropertyHistogramSet(name, value); }

void PropertyHistogramSet::write(ObjectOutputStream* out) const {
    out->write(name);
    QEL::write(out, value);
}

Ref<Property> PropertyRefObject::readAndConstruct(ObjectInputStream* in) {
    const String name = in->readString();
    Ref<RefObject> value;
    read(in, value);
    return new PropertyRefObject(name, value.get());
}

String PropertyRefObject::toString() const {
    return String("<PropertyRefObject name=\"") + name + "\">\n" +
           (value ? value->toString() : String("")) + "</PropertyRefObject/>";
}

bool PropertyRefObject::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyRefObject>(other);
    return same && value == same->value;
}

Ref<Property> PropertyRefObject::copy() const { return new PropertyRefObject(name, value.get()); }

void PropertyRefObject::write(ObjectOutputStream* out) const {
    // The base of storable objects has no record of its own, so the engine's own casts can't tell.
    const auto* storable = dynamic_cast<const SerializableRefObject*>(value.get());
    if (value && !storable) {
        QEL_THROW(Exception, String("PropertyRefObject: can't store an object of class ") +
                                 value->getClass()->name);
    }
    out->write(name);
    out->writeReference(storable);
}

}  // namespace QEL
