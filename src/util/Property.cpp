/*
 * Prints, compares, copies and stores the values that a property set can hold, from strings and
 * numbers to nested sets, histograms and arbitrary objects. The simple kinds share one text form
 * through element. Where a class is stored here, its name goes first and its value second, and its
 * readAndConstruct takes them in the same order. Copies differ in depth: nested sets and
 * histograms are duplicated, while an arbitrary object is passed on as it is.
 */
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

String PropertyString::toString() const { return element("PropertyString", name_, value_); }

String PropertyInt::toString() const {
    return element("PropertyInt", name_, String::valueOf(value_));
}

String PropertyFloat::toString() const {
    return element("PropertyFloat", name_, String::valueOf(value_));
}

String PropertyBoolean::toString() const {
    return element("PropertyBoolean", name_, String::valueOf(value_));
}

String PropertyVectorFloat::toString() const {
    StringBuffer values(16);
    // Four decimals are for reading, not for restoring the values: 0.33333 becomes 0.3333. Every
    // number is followed by a space, the last one included.
    for (float x : value_) values->append_("%.4f ", static_cast<double>(x));
    return element("PropertyVectorFloat", name_, values);
}

PropertyProperties::PropertyProperties(const String& name, Properties* value)
    : Property(name), value_(value) {}

// Defaulted here, where Properties is a complete type, since releasing value_ may need its
// definition.
PropertyProperties::~PropertyProperties() = default;

Ref<Property> PropertyProperties::readAndConstruct(ObjectInputStream* in) {
    const String name = in->readString();
    Ref<Properties> value;
    read(in, value);
    return new PropertyProperties(name, value.get());
}

String PropertyProperties::toString() const {
    return String("<PropertyProperties name=\"") + name_ + "\"> <args>\n" +
           (value_ ? value_->toString(false) : String("")) + "\n</args></PropertyProperties>";
}

// Compares kind and value but not the name, which Properties::equal has already matched by its
// lookup.
bool PropertyProperties::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyProperties>(other);
    if (!same) return false;
    // With a null on either side the pointers decide: two nulls are equal, and a null never equals
    // a set.
    if (!value_ || !same->value_) return value_ == same->value_;
    return value_->equal(same->value_.get());
}

Ref<Property> PropertyProperties::copy() const {
    // The nested set is copied too, so adding or removing properties in the copy leaves the
    // original alone. Null stays null.
    const Ref<Properties> nested = value_ ? value_->copy() : Ref<Properties>();
    return new PropertyProperties(name_, nested.get());
}

void PropertyProperties::write(ObjectOutputStream* out) const {
    out->write(name_);
    out->writeReference(value_);
}

PropertyHistogramSet::PropertyHistogramSet(const String& name,
                                           const Array<Ref<HistogramFloat>>& value)
    : Property(name) {
    for (const Ref<HistogramFloat>& histogram : value) {
        // toString uses each histogram without a check, so null has to be refused here.
        if (!histogram) QEL_THROW(IllegalArgumentException, "PropertyHistogramSet: null histogram");
        // Holds copies of its own rather than the caller's histograms. The copy method relies on
        // this and just hands value_ to this constructor.
        this->value_.pushBack(histogram->copy());
    }
}

Ref<Property> PropertyHistogramSet::readAndConstruct(ObjectInputStream* in) {
    const String name = in->readString();
    Array<Ref<HistogramFloat>> value;
    readElements(in, value, in->readCount());
    // Comes before the constructor's own check, so that bad data in a stream is reported as an
    // IOException and not as an illegal argument.
    if (find(value, nullptr) >= 0) QEL_THROW(IOException, "PropertyHistogramSet: null histogram");
    return new PropertyHistogramSet(name, value);
}

String PropertyHistogramSet::toString() const {
    StringBuffer text(64);
    text->append("<PropertyHistogramSet name=\"");
    text->append(name_);
    text->append("\">\n");
    for (const Ref<HistogramFloat>& histogram : value_) {
        text->append("   <HistogramFloat>\n       ");
        text->append(histogram->toString());
        text->append("\n   </HistogramFloat>\n");
    }
    text->append("</PropertyHistogramSet/>");
    return text;
}

Ref<Property> PropertyHistogramSet::copy() const { return new PropertyHistogramSet(name_, value_); }

void PropertyHistogramSet::write(ObjectOutputStream* out) const {
    out->write(name_);
    QEL::write(out, value_);
}

Ref<Property> PropertyRefObject::readAndConstruct(ObjectInputStream* in) {
    const String name = in->readString();
    Ref<RefObject> value;
    read(in, value);
    return new PropertyRefObject(name, value.get());
}

String PropertyRefObject::toString() const {
    return String("<PropertyRefObject name=\"") + name_ + "\">\n" +
           (value_ ? value_->toString() : String("")) + "</PropertyRefObject/>";
}

// Compares identity, not content: two separate objects are unequal even when they hold the same,
// and two nulls are equal.
bool PropertyRefObject::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyRefObject>(other);
    return same && value_ == same->value_;
}

Ref<Property> PropertyRefObject::copy() const { return new PropertyRefObject(name_, value_.get()); }

void PropertyRefObject::write(ObjectOutputStream* out) const {
    // The base of storable objects has no record of its own, so the engine's own casts can't tell.
    const auto* storable = dynamic_cast<const SerializableRefObject*>(value_.get());
    // Comes before the first write, so a refusal leaves no half-written property in the stream. A
    // null value passes and is written as a null reference.
    if (value_ && !storable) {
        QEL_THROW(Exception, String("PropertyRefObject: can't store an object of class ") +
                                 value_->getClass()->name);
    }
    out->write(name_);
    out->writeReference(storable);
}

}  // namespace QEL
