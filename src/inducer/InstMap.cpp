#include "inducer/InstMap.h"

#include "base/Exception.h"

namespace QEL {

namespace {

/// Marks a value for which the attribute's default counts.
constexpr unsigned short kDefaultValue = 0xFFFE;
/// Marks a value that isn't known, since a symbol refers to a later unit.
constexpr unsigned short kUnknownValue = 0xFFFD;
/// The most values that are kept, since a damaged file can claim more units and attributes than
/// there is memory for.
constexpr long long kMaxRowValues = 1 << 22;

}  // namespace

Ref<Inst> newInst(const String& className) {
    if (className == InstSymbol::classInfo()->name) return new InstSymbol(String());
    if (className == InstBinary::classInfo()->name) return new InstBinary(AttribIndexNULL, false);
    if (className == InstClass::classInfo()->name) return new InstClass(AttribIndexNULL, 0);
    if (className == InstSet::classInfo()->name) return new InstSet;
    QEL_THROW(Exception, "stream corrupt (InstMap)");
}

int InstMap::getAttribValueN(unsigned short attrib) const {
    const Attrib* a = attribs_->getAttrib(attrib).get();
    if (const auto* c = dynamicCast<AttribClass>(a)) return c->getValueN();
    if (dynamicCast<AttribBinary>(a)) return 2;
    QEL_THROW(Exception, "InstMap::getAttribValueN");
}

String InstMap::getAttribValueName(unsigned short attrib, unsigned short value) const {
    return value == AttribValueNULL ? String("(null)")
                                    : attribs_->getAttrib(attrib)->getValue(value);
}

unsigned short InstMap::forName(const String& name) const {
    return units_.getIndex(Type<Ref<Inst>>::spread(name.hashCode()), [&](const Ref<Inst>& unit) {
        const auto* symbol = dynamicCast<InstSymbol>(unit);
        return symbol && symbol->name == name;
    });
}

unsigned short InstMap::getAttribValue(unsigned short unit, unsigned short attrib) const {
    if (unit < rowN_ && attrib < rowLength_) {
        const unsigned short value = values_[unit * rowLength_ + attrib];
        if (value == kDefaultValue) return attribs_->map().valueAt(attrib)->getDefault();
        if (value != kUnknownValue) return value;
    }
    if (unit >= getSize() || attrib >= attribs_->getSize()) return AttribValueNULL;
    return units_.keyAt(unit)->getValue(attrib, this);
}

void InstMap::fillRows() {
    if (attribs_->getSize() != rowLength_) {
        rowLength_ = attribs_->getSize();
        rowN_ = 0;
        values_.resize(0);
    }
    for (; rowN_ < getSize(); ++rowN_) {
        const int start = values_.size();
        if (start + rowLength_ > kMaxRowValues) return;
        const Ref<Inst>& unit = units_.keyAt(static_cast<unsigned short>(rowN_));
        if (const auto* symbol = dynamicCast<InstSymbol>(unit)) {
            // Copies the values of the unit to which the symbol refers. It has come before.
            const unsigned short source = symbol->getValueUnit();
            for (int a = 0; a < rowLength_; ++a) {
                values_.pushBack(source == InstIndexNULL ? AttribValueNULL
                                 : source < rowN_        ? values_[source * rowLength_ + a]
                                                         : kUnknownValue);
            }
            continue;
        }
        values_.resize_(start + rowLength_, kDefaultValue);
        for (const unsigned short a : unit->getAttribs(this)) {
            if (a < rowLength_) values_[start + a] = unit->getValue(a, this);
        }
    }
}

unsigned short InstMap::getIndex(const Inst* unit) const {
    const std::uint32_t hash =
        Type<Ref<Inst>>::spread(static_cast<std::uint32_t>(unit->hashCode()));
    return units_.getIndex(hash, [&](const Ref<Inst>& other) { return *other == *unit; });
}

Ref<Inst> InstMap::add(const Ref<Inst>& unit) {
    const unsigned short index = units_.put(unit);
    fillRows();
    return units_.keyAt(index);
}

unsigned short InstMap::forDesc(const String& desc, unsigned short separator) {
    const unsigned short known = forName(desc);
    if (known != InstIndexNULL) return known;
    const Array<unsigned short> parts = parseDesc(desc, separator);
    if (parts.empty()) return InstIndexNULL;
    const unsigned short set = getIndex(InstSet::newInstance(parts, this).get());
    return getIndex(InstSymbol::newInstance(desc, set, this).get());
}

unsigned short InstMap::concatenateDesc(const String& a, const String& b,
                                        unsigned short separator) {
    return forDesc(a + String::utfValueOf_(separator) + b, separator);
}

unsigned short InstMap::merge(unsigned short a, unsigned short b) {
    if (b == InstIndexNULL) return a;
    if (a == InstIndexNULL) return b;
    Array<unsigned short> members;
    members.pushBack(a);
    members.pushBack(b);
    return getIndex(InstSet::newInstance(members, this).get());
}

Ref<InstIterator> InstMap::begin() const { return find(0); }

Ref<InstIterator> InstMap::find(const String& name) const {
    return new InstIterator(this, forName(name));
}

Ref<InstIterator> InstMap::find(int index) const {
    const bool exists = index >= 0 && index < getSize();
    return new InstIterator(this, exists ? static_cast<unsigned short>(index) : InstIndexNULL);
}

// version, attributes, units with their class names
void InstMap::write(ObjectOutputStream* out) const {
    units_.forEach([&](unsigned short i) {
        // Checked for all units before anything is written: half a component would be worth
        // nothing.
        const char* gap = units_.keyAt(i)->findGap();
        QEL_ASSERT_AS(!gap, gap);
    });
    out->write(kVersion);
    out->writeReference(attribs_);
    out->write(static_cast<int>(getSize()));
    units_.forEach([&](unsigned short i) {
        out->write(String(units_.keyAt(i)->getClass()->name));
        units_.keyAt(i)->save(out);
    });
}

Ref<InstMap> InstMap::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    Ref<AttribMap> attribs;
    readNonNull(in, attribs);
    const Ref<InstMap> map(new InstMap(attribs.get()));
    const int n = in->readCount();
    for (int i = 0; i < n; ++i) {
        const Ref<Inst> unit = newInst(in->readString());
        unit->load(in);
        // Units may only refer to earlier ones. In a circle, they would never have a value.
        if (!unit->refersOnlyTo(i, attribs->getSize())) {
            QEL_THROW(IOException, "InstMap: a unit refers to what does not exist yet");
        }
        map->units_.put(unit);
    }
    if (map->getSize() != n) {
        QEL_THROW(IOException, "assertion failed: instN==result->getSize()");
    }
    map->fillRows();
    return map;
}

// header, attributes, units
void InstMap::saveShallow(ObjectOutputStream* out) const {
    if (out->holds(this)) QEL_THROW(IllegalStateException, "InstMap: already in the stream");
    // The numbers for the file aren't part of the inventory itself.
    auto* self = const_cast<InstMap*>(this);
    self->attribMapper.clear();
    self->unitMapper.clear();
    units_.forEach([&](unsigned short i) {
        units_.keyAt(i)->mapIndices(self, false);
        self->unitMapper.put(i);
    });
    out->writeReferenceHeader(this);
    attribs_->saveSubset(out, attribMapper.getInverse());
    const Array<unsigned short> order = unitMapper.getInverse();
    out->write(order.size());
    for (const unsigned short i : order) InstIterator(this, i).write(out, false);
}

void InstMap::loadShallow(ObjectInputStream* in) {
    // Registered here, since these classes are only ever found in inventories with attributes.
    InstBinary::registerClassForDeserialization();
    InstClass::registerClassForDeserialization();
    in->skipReferenceHeader(classInfo());
    Array<unsigned short> attribs;
    attribs_->loadSubset(in, attribs);
    attribMapper.assign(attribs);
    unitMapper.clear();
    const Ref<InstIterator> unit(new InstIterator(this, InstIndexNULL));
    for (int n = in->readCount(); n > 0; --n) {
        unit->read(in);
        unitMapper.append(unit->getIndex());
    }
    units_.minimizeCapacity();
}

String InstIterator::toString() const {
    return isNull() ? String("(null)") : map_->toString2(getIndex(), false);
}

void InstIterator::mapIndices(bool shallow) const {
    if (isNull()) QEL_THROW(IllegalStateException, "InstIterator::mapIndices()");
    map_->getInst(getIndex())->mapIndices(map_.get(), shallow);
}

void InstIterator::write(ObjectOutputStream* out, bool shallow) const {
    if (isNull()) QEL_THROW(IllegalStateException, "InstIterator::save()");
    out->writeReference(map_->getInst(getIndex()), map_.get(), shallow);
}

void InstIterator::read(ObjectInputStream* in) {
    Ref<Inst> unit;
    QEL::readNonNull<Inst, InstMap*>(in, unit, map_.get());
    setIndex(map_->getIndex(unit.get()));
}

}  // namespace QEL
