#include "inducer/Inst.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/StringBuffer.h"
#include "inducer/InstMap.h"

namespace QEL {

namespace {

/// Gives the unit a number, after all to which it refers. Does nothing when it has one.
void mapUnit(unsigned short unit, InstMap* map, bool shallow) {
    if (unit == InstIndexNULL || map->unitMapper[unit] != InstIndexNULL) return;
    map->getInst(unit)->mapIndices(map, shallow);
    map->unitMapper.put(unit);
}

}  // namespace

// Symbols

Ref<Inst> InstSymbol::newInstance(const String& name, unsigned short valueUnit, InstMap* map) {
    return map->add(new InstSymbol(name, valueUnit));
}

Ref<Inst> InstSymbol::newInstance(const String& desc, InstMap* map) {
    const unsigned short unit = map->forDesc(desc, ':');
    if (unit == InstIndexNULL) QEL_THROW(NoSuchElementException, desc);
    return map->getInst(unit);
}

// name, whether only the name follows, whether there is a value unit, value unit
Ref<RefObject> InstSymbol::readAndConstruct(ObjectInputStream* in, InstMap* map) {
    const String name = in->readString();
    if (in->readBoolean()) return checkedCast<InstSymbol>(newInstance(name, map).get());
    const unsigned short unit = in->readBoolean() ? map->unitMapper.readInt(in) : InstIndexNULL;
    return newInstance(name, unit, map);
}

void InstSymbol::write(ObjectOutputStream* out, InstMap* map, bool shallow) const {
    out->write(name);
    out->write(shallow);
    if (shallow) return;
    out->write(inst_ != InstIndexNULL);
    if (inst_ != InstIndexNULL) map->unitMapper.writeInt(out, inst_);
}

String InstSymbol::toString(const InstMap* map, bool isShort) const {
    if (isShort) return name;
    const String head = String("<InstSymbol name=\"") + name;
    if (inst_ == InstIndexNULL) return head + "\"/>";
    return head + "\">\n" + map->toString(inst_) + "\n</InstSymbol>";
}

const Inst* InstSymbol::getLastUnit(const InstMap* map) const {
    const Inst* unit = this;
    // Ends after as many steps as there are units: the symbols then refer to each other in a
    // circle.
    for (int i = 0; i <= map->getSize(); ++i) {
        const auto* symbol = dynamicCast<InstSymbol>(unit);
        if (!symbol) return unit;
        if (symbol->inst_ == InstIndexNULL) return nullptr;
        unit = map->getInst(symbol->inst_).get();
    }
    return nullptr;
}

unsigned short InstSymbol::getValue(unsigned short attrib, const InstMap* map) const {
    const Inst* unit = getLastUnit(map);
    return unit ? unit->getValue(attrib, map) : AttribValueNULL;
}

Array<unsigned short> InstSymbol::getAttribs(const InstMap* map) const {
    const Inst* unit = getLastUnit(map);
    return unit ? unit->getAttribs(map) : Array<unsigned short>();
}

Array<unsigned short> InstSymbol::getInstAttribs(const InstMap* map) const {
    const Inst* unit = getLastUnit(map);
    return unit ? unit->getInstAttribs(map) : Array<unsigned short>();
}

void InstSymbol::mapIndices(InstMap* map, bool shallow) const {
    if (shallow) return;
    // Only goes on while units have no number, since symbols may refer to each other in a circle.
    const auto hasNumber = [&](unsigned short unit) {
        return unit == InstIndexNULL || map->unitMapper[unit] != InstIndexNULL;
    };
    const InstSymbol* symbol = this;
    for (int i = 0; symbol && !hasNumber(symbol->inst_); ++i) {
        if (i > map->getSize()) {
            QEL_THROW(IllegalStateException, "InstMap: a symbol leads back to itself");
        }
        symbol = dynamicCast<InstSymbol>(map->getInst(symbol->inst_));
    }
    mapUnit(inst_, map, false);
}

bool InstSymbol::operator==(const Inst& other) const {
    const auto* symbol = dynamicCast<InstSymbol>(&other);
    return symbol && name == symbol->name;
}

void InstSymbol::save(ObjectOutputStream* out) const {
    out->write(name);
    out->write(static_cast<int>(inst_));
}

void InstSymbol::load(ObjectInputStream* in) {
    name = in->readString();
    inst_ = static_cast<unsigned short>(in->readInt());
}

// Values of attributes

String InstAttrib::toString() const {
    const bool isBinary = dynamicCast<InstBinary>(this) != nullptr;
    StringBuffer text(isBinary ? "<InstBinary attrib=\"@" : "<InstClass attrib=\"@");
    text->append_("%d\" value=\"", index_);
    if (isBinary) {
        text->append(value() ? "true" : "false");
    } else {
        text->append_("@%d", value());
    }
    text->append("\"/>");
    return text;
}

String InstAttrib::toString(const InstMap* map, bool) const {
    const char* kind =
        dynamicCast<InstBinary>(this) ? "<InstBinary attrib=\"" : "<InstClass attrib=\"";
    return String(kind) + map->getAttribName(index_) + "\" value=\"" +
           map->getAttribMap()->getAttrib(index_)->getValue(value()) + "\"/>";
}

unsigned short InstAttrib::getValue(unsigned short attrib, const InstMap* map) const {
    return attrib == index_ ? value() : map->getDefaultAttribValue(attrib);
}

Array<unsigned short> InstAttrib::getAttribs(const InstMap*) const {
    Array<unsigned short> attribs;
    attribs.pushBack(index_);
    return attribs;
}

Array<unsigned short> InstAttrib::getInstAttribs(const InstMap* map) const {
    Array<unsigned short> units;
    units.pushBack(map->getIndex(this));
    return units;
}

void InstAttrib::mapIndices(InstMap* map, bool) const { map->attribMapper.put(index_); }

namespace {

unsigned short attribOf(const String& name, const InstMap* map) {
    const unsigned short attrib = map->getAttribIndex(name);
    if (attrib == AttribIndexNULL) QEL_THROW(IllegalArgumentException, "Bad attribute name");
    return attrib;
}

}  // namespace

void InstBinary::registerClassForDeserialization() { registerReader<InstBinary>(); }

Ref<Inst> InstBinary::newInstance(unsigned short attrib, bool value, InstMap* map) {
    return map->add(new InstBinary(attrib, value));
}

Ref<Inst> InstBinary::newInstance(const String& attribName, bool value, InstMap* map) {
    const unsigned short attrib = attribOf(attribName, map);
    checkedCast<AttribBinary>(map->getAttribMap()->getAttrib(attrib).get());
    return newInstance(attrib, value, map);
}

Ref<RefObject> InstBinary::readAndConstruct(ObjectInputStream* in, InstMap* map) {
    const unsigned short attrib = map->attribMapper.readInt(in);
    return newInstance(attrib, in->readBoolean(), map);
}

void InstBinary::write(ObjectOutputStream* out, InstMap* map, bool) const {
    map->attribMapper.writeInt(out, index_);
    out->write(flag_);
}

bool InstBinary::operator==(const Inst& other) const {
    const auto* unit = dynamicCast<InstBinary>(&other);
    return unit && index_ == unit->index_ && flag_ == unit->flag_;
}

void InstBinary::save(ObjectOutputStream* out) const {
    out->write(static_cast<int>(index_));
    out->write(flag_ ? 1 : 0);
}

void InstBinary::load(ObjectInputStream* in) {
    index_ = static_cast<unsigned short>(in->readInt());
    flag_ = in->readInt() != 0;
}

void InstClass::registerClassForDeserialization() { registerReader<InstClass>(); }

Ref<Inst> InstClass::newInstance(unsigned short attrib, const String& valueName, InstMap* map) {
    const unsigned short value = map->getAttribValueIndex(attrib, valueName);
    if (value == AttribValueNULL) QEL_THROW(IllegalArgumentException, "Bad attribute value");
    return map->add(new InstClass(attrib, value));
}

Ref<Inst> InstClass::newInstance(const String& attribName, const String& valueName, InstMap* map) {
    const unsigned short attrib = attribOf(attribName, map);
    checkedCast<AttribClass>(map->getAttribMap()->getAttrib(attrib).get());
    return newInstance(attrib, valueName, map);
}

Ref<RefObject> InstClass::readAndConstruct(ObjectInputStream* in, InstMap* map) {
    const unsigned short attrib = map->attribMapper.readInt(in);
    return newInstance(attrib, in->readString(), map);
}

void InstClass::write(ObjectOutputStream* out, InstMap* map, bool) const {
    const String valueName = map->getAttribMap()->getAttrib(index_)->getValue(value_);
    map->attribMapper.writeInt(out, index_);
    out->write(valueName);
}

bool InstClass::operator==(const Inst& other) const {
    const auto* unit = dynamicCast<InstClass>(&other);
    return unit && index_ == unit->index_ && value_ == unit->value_;
}

void InstClass::save(ObjectOutputStream* out) const {
    out->write(static_cast<int>(index_));
    out->write(static_cast<int>(value_));
}

void InstClass::load(ObjectInputStream* in) {
    index_ = static_cast<unsigned short>(in->readInt());
    value_ = static_cast<unsigned short>(in->readInt());
}

// Combinations

InstSet::InstSet(const Array<unsigned short>& members, const InstMap* map) : members_(members) {
    for (const unsigned short m : members) {
        if (m == InstIndexNULL) continue;
        const Ref<Inst>& unit = map->getInst(m);
        const Array<unsigned short> units = unit->getInstAttribs(map);
        const Array<unsigned short> attribs = unit->getAttribs(map);
        if (units.size() != attribs.size())
            QEL_THROW(IllegalStateException, "InstSet build error.");
        for (int k = 0; k < attribs.size(); ++k) {
            const auto known =
                std::find_if(entries_.begin(), entries_.end(),
                             [&](const AttribInst& e) { return e.attrib_ == attribs[k]; });
            if (known != entries_.end()) {
                known->index_ = units[k];
            } else {
                entries_.pushBack({units[k], attribs[k], AttribValueNULL});
            }
        }
    }
    for (AttribInst& e : entries_) e.value_ = map->getInst(e.index_)->getValue(e.attrib_, map);
}

Ref<Inst> InstSet::newInstance(const Array<unsigned short>& members, InstMap* map) {
    return map->add(new InstSet(members, map));
}

Ref<RefObject> InstSet::readAndConstruct(ObjectInputStream* in, InstMap* map) {
    Array<unsigned short> members;
    for (int n = in->readCount(); n > 0; --n) members.pushBack(map->unitMapper.readInt(in));
    return newInstance(members, map);
}

void InstSet::write(ObjectOutputStream* out, InstMap* map, bool) const {
    out->write(members_.size());
    for (const unsigned short m : members_) map->unitMapper.writeInt(out, m);
}

int InstSet::hashCode() const {
    int hash = 0;
    for (const AttribInst& e : entries_) hash ^= e.index_;
    return hash;
}

String InstSet::toString() const {
    StringBuffer text("<InstSet>\n");
    for (const unsigned short m : members_) text->append_("@%d\n", m);
    text->append("</InstSet>");
    return text;
}

String InstSet::toString(const InstMap* map, bool) const {
    StringBuffer text;
    appendTo(text, map);
    return text;
}

void InstSet::appendTo(StringBuffer& text, const InstMap* map) const {
    // Limits the text: in a damaged inventory, sets may contain each other without end, or each may
    // hold the one before twice.
    constexpr int kMaxLength = 1 << 16;
    if (text->getByteLength() > kMaxLength) {
        QEL_THROW(IllegalStateException, "InstSet: too many units in one");
    }
    text->append("<InstSet>\n");
    for (const unsigned short m : members_) {
        if (m != InstIndexNULL) {
            const Ref<Inst>& unit = map->getInst(m);
            if (const auto* set = dynamicCast<InstSet>(unit)) {
                set->appendTo(text, map);
            } else {
                text->append(unit->toString(map));
            }
        }
        text->append("\n");
    }
    text->append("</InstSet>");
}

unsigned short InstSet::getValue(unsigned short attrib, const InstMap* map) const {
    for (const AttribInst& e : entries_) {
        if (e.attrib_ == attrib) return e.value_;
    }
    return map->getDefaultAttribValue(attrib);
}

Array<unsigned short> InstSet::getAttribs(const InstMap*) const {
    Array<unsigned short> attribs;
    for (const AttribInst& e : entries_) attribs.pushBack(e.attrib_);
    return attribs;
}

Array<unsigned short> InstSet::getInstAttribs(const InstMap*) const {
    Array<unsigned short> units;
    for (const AttribInst& e : entries_) units.pushBack(e.index_);
    return units;
}

void InstSet::mapIndices(InstMap* map, bool shallow) const {
    for (const unsigned short m : members_) mapUnit(m, map, shallow);
}

bool InstSet::operator==(const Inst& other) const {
    const auto* set = dynamicCast<InstSet>(&other);
    if (!set || entries_.size() != set->entries_.size()) return false;
    return std::all_of(entries_.begin(), entries_.end(), [&](const AttribInst& e) {
        return std::any_of(set->entries_.begin(), set->entries_.end(),
                           [&](const AttribInst& o) { return o.index_ == e.index_; });
    });
}

// members, entries
void InstSet::save(ObjectOutputStream* out) const {
    out->write(members_.size());
    for (const unsigned short m : members_) out->write(static_cast<int>(m));
    out->write(entries_.size());
    for (const AttribInst& e : entries_) {
        for (const unsigned short x : {e.index_, e.attrib_, e.value_}) {
            out->write(static_cast<int>(x));
        }
    }
}

void InstSet::load(ObjectInputStream* in) {
    const auto readShort = [&] { return static_cast<unsigned short>(in->readInt()); };
    for (int n = in->readCount(); n > 0; --n) members_.pushBack(readShort());
    for (int n = in->readCount(); n > 0; --n) {
        const unsigned short index = readShort();
        const unsigned short attrib = readShort();
        entries_.pushBack({index, attrib, readShort()});
    }
}

const char* InstSet::findGap() const {
    for (const AttribInst& e : entries_) {
        if (e.index_ == InstIndexNULL) return "item.index_ !=InstIndexNULL";
        if (e.attrib_ == AttribIndexNULL) return "item.attrib_!=AttribIndexNULL";
        if (e.value_ == AttribValueNULL) return "item.value_ !=AttribValueNULL";
    }
    return nullptr;
}

bool InstSet::refersOnlyTo(int unitN, int attribN) const {
    return std::all_of(members_.begin(), members_.end(),
                       [&](unsigned short m) { return m == InstIndexNULL || m < unitN; }) &&
           std::all_of(entries_.begin(), entries_.end(), [&](const AttribInst& e) {
               return e.index_ < unitN && e.attrib_ < attribN;
           });
}

}  // namespace QEL
