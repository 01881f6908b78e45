#include "inducer/ImmutableInstMap.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/IndexSetSerializer.h"
#include "base/Log.h"
#include "inducer/InstMap.h"

namespace QEL {

namespace {

/// Chooses the symbols for a compact inventory. Leaves out symbols that are only parts of others,
/// unless these only join them by a colon.
Array<unsigned short> chooseUnits(const InstMap& source) {
    const unsigned short size = source.getSize();
    Array<bool> isPart(size, false);
    Array<bool> isJoined(size, false);
    const auto hasColon = [](const InstSymbol& symbol) { return symbol.name.indexOf(':', 0) >= 0; };
    for (int i = size - 1; i >= 0; --i) {
        const Ref<Inst>& unit = source.getInst(static_cast<unsigned short>(i));
        if (const auto* symbol = dynamicCast<InstSymbol>(unit)) {
            const unsigned short value = symbol->getValueUnit();
            if (value >= size) continue;
            isPart[value] = true;
            if (hasColon(*symbol)) isJoined[value] = true;
        } else if (const auto* set = dynamicCast<InstSet>(unit); set && !isJoined[i]) {
            for (const unsigned short member : set->getMembers()) {
                if (member < size) isPart[member] = true;
            }
        }
    }
    Array<unsigned short> chosen;
    for (unsigned short i = 0; i < size; ++i) {
        const auto* symbol = dynamicCast<InstSymbol>(source.getInst(i));
        if (symbol && !isPart[i] && !hasColon(*symbol)) chosen.pushBack(i);
    }
    return chosen;
}

}  // namespace

ImmutableInstMap::ImmutableInstMap(const InstMap* source) {
    copyAttribs(*source);
    const Array<unsigned short> units = chooseUnits(*source);
    *Log::getInfo() << "copying insts: " << int{source->getSize()} << " " << units.size() << "\n";
    for (const unsigned short unit : units) {
        instNames_.put(source->toString(unit));
        for (unsigned short a = 0; a < attribs_.size(); ++a) {
            values_.pushBack(static_cast<unsigned char>(source->getAttribValue(unit, a)));
        }
    }
}

void ImmutableInstMap::copyAttribs(const InstMap& source) {
    const int attribN = source.getAttribN();
    // The capacity is part of the stored form, so it only grows when it has to.
    if (attribN > attribNames_.getCapacity()) {
        attribNames_.setCapacity(static_cast<unsigned short>(attribN));
    }
    for (unsigned short a = 0; a < attribN; ++a) {
        attribNames_.put(source.getAttribName(a));
        CompressedAttrib attrib;
        const int valueN = source.getAttribValueN(a);
        if (valueN > kMaxValueN) {
            QEL_THROW(Exception, "attribs with > 255 values are not supported");
        }
        for (unsigned short v = 0; v < valueN; ++v) {
            attrib.valueNames_.pushBack(source.getAttribValueName(a, v));
        }
        // The value for none is 65535 there and 255 here.
        attrib.default_ = static_cast<unsigned char>(source.getDefaultAttribValue(a));
        attribs_.pushBack(std::move(attrib));
    }
    if (attribNames_.getSize() < attribN) QEL_THROW(Exception, "duplicate attrib names?");
    noValues_.resize_(attribN, kNoValue);
}

// version, attribute names, unit names, attributes with value names and default, values
void ImmutableInstMap::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    detail::IndexSetSerializer<unsigned short, String>::write(out, attribNames_);
    detail::IndexSetSerializer<unsigned short, String>::write(out, instNames_);
    out->write(attribs_.size());
    for (const CompressedAttrib& attrib : attribs_) {
        QEL::write(out, attrib.valueNames_);
        out->write(attrib.default_);
    }
    QEL::write(out, values_);
}

ImmutableInstMap::ImmutableInstMap(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    detail::IndexSetSerializer<unsigned short, String>::read(in, attribNames_);
    detail::IndexSetSerializer<unsigned short, String>::read(in, instNames_);
    for (int n = in->readCount(); n > 0; --n) {
        CompressedAttrib attrib;
        read(in, attrib.valueNames_);
        readItem(in, attrib.default_);
        attribs_.pushBack(std::move(attrib));
    }
    read(in, values_);
    const int attribN = attribNames_.getSize();
    if (attribNames_.getHighWater() != attribN || instNames_.getHighWater() != getSize() ||
        attribs_.size() != attribN ||
        values_.size() != static_cast<long long>(attribN) * getSize()) {
        QEL_THROW(IOException, "ImmutableInstMap: sizes disagree");
    }
    noValues_.resize_(attribN, kNoValue);
}

Ref<ImmutableInstMap> ImmutableInstMap::readAndConstruct(ObjectInputStream* in) {
    return new ImmutableInstMap(in);
}

const ImmutableInstMap::CompressedAttrib& ImmutableInstMap::attribAt(unsigned short attrib) const {
    return attribs_[attribNames_.castIndex(attrib)];
}

unsigned short ImmutableInstMap::getAttribIndex(const String& name) const {
    return attribNames_.getIndex(name);
}

String ImmutableInstMap::getAttribName(unsigned short attrib) const {
    return attribNames_.getKey(attrib);
}

int ImmutableInstMap::getAttribValueN(unsigned short attrib) const {
    return attribAt(attrib).valueNames_.size();
}

unsigned short ImmutableInstMap::getDefaultAttribValue(unsigned short attrib) const {
    const unsigned char value = attribAt(attrib).default_;
    return value == kNoValue ? AttribValueNULL : value;
}

String ImmutableInstMap::getAttribValueName(unsigned short attrib, unsigned short value) const {
    if (value == AttribValueNULL) return "(null)";
    const Array<String>& names = attribAt(attrib).valueNames_;
    if (value >= names.size()) throwException(IndexOutOfBoundsException(nullptr));
    return names[value];
}

unsigned short ImmutableInstMap::getAttribValueIndex(unsigned short attrib,
                                                     const String& name) const {
    return static_cast<unsigned short>(find(attribAt(attrib).valueNames_, name));
}

unsigned short ImmutableInstMap::forName(const String& name) const {
    return instNames_.getIndex(name);
}

String ImmutableInstMap::toString(unsigned short unit) const { return instNames_.getKey(unit); }

unsigned short ImmutableInstMap::forDesc(const String& desc, unsigned short separator) {
    const unsigned short named = forName(desc);
    if (named != InstIndexNULL) return named;
    const unsigned short cached = descCache_.getIndex(desc);
    if (cached != descCache_.none) return descCache_.valueAt(cached);
    const Array<unsigned short> parts = parseDesc(desc, separator);
    if (parts.empty()) return InstIndexNULL;

    const int attribN = getAttribN();
    Array<unsigned char> row(static_cast<unsigned>(attribN));
    for (int a = 0; a < attribN; ++a) {
        row[a] = kNoValue;
        for (unsigned short part : parts) {
            const unsigned char value = values_[static_cast<std::ptrdiff_t>(part) * attribN + a];
            // A part changes the value only when it has one that isn't the default.
            if (row[a] == kNoValue || (value != kNoValue && value != attribs_[a].default_)) {
                row[a] = value;
            }
        }
    }
    const unsigned short unitN = getSize();
    for (unsigned short u = 0; u < unitN; ++u) {
        const unsigned char* known = values_.begin() + static_cast<std::ptrdiff_t>(u) * attribN;
        if (std::equal(row.begin(), row.end(), known)) {
            descCache_.put(desc, u);
            return u;
        }
    }
    // If memory runs out, no name may stay without values.
    if (values_.capacity() - values_.size() < attribN) values_.increaseCapacity_();
    const unsigned short unit = instNames_.put(desc);
    for (unsigned char value : row) values_.pushBack(value);
    return unit;
}

unsigned short ImmutableInstMap::merge(unsigned short a, unsigned short b) {
    if (a == InstIndexNULL) return b;
    const String name = toString(a);
    return forDesc(name + ":" + name, ':');
}

}  // namespace QEL
