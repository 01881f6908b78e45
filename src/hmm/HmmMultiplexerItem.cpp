#include "hmm/HmmMultiplexerItem.h"

#include <algorithm>
#include <bit>

#include "base/Exception.h"
#include "base/StringBuffer.h"
#include "hmm/HmmMultiplexer.h"

namespace QEL {

namespace {

HmmMultiplexerItem::Kind readKind(ObjectInputStream* in) {
    const signed char kind = in->readByte();
    if (kind < HmmMultiplexerItem::KIND_SINGLE || kind > HmmMultiplexerItem::KIND_UNSET) {
        QEL_THROW(IOException, "HmmMultiplexerItem: no such kind");
    }
    return static_cast<HmmMultiplexerItem::Kind>(kind);
}

}  // namespace

HmmMultiplexerItem::HmmMultiplexerItem(const Array<int>& perClass, Kind kind)
    : values(perClass), kind(kind) {
    std::sort(values.begin(), values.end());
    values.resize(static_cast<int>(std::unique(values.begin(), values.end()) - values.begin()));
    values.minimizeCapacity();
    classSlots.ensureCapacity(static_cast<std::size_t>(perClass.size()));
    for (int value : perClass) {
        const int* place = std::lower_bound(values.begin(), values.end(), value);
        classSlots.pushBack(static_cast<unsigned short>(place - values.begin()));
    }
    if (classSlots.empty()) return;
    const unsigned short last = classSlots.back();
    const unsigned short* end = classSlots.end() - 1;
    if (std::find(classSlots.begin(), classSlots.end() - 1, last) == end) {
        unknownSlot = static_cast<short>(last);
    }
}

Array<int> HmmMultiplexerItem::getHmmSequence() const {
    Array<int> sequence;
    sequence.ensureCapacity(static_cast<std::size_t>(getEntryN()));
    for (unsigned short slot : classSlots) sequence.pushBack(values[slot]);
    return sequence;
}

int HmmMultiplexerItem::hashCode() const {
    auto h = static_cast<std::uint32_t>(kind);
    for (unsigned short slot : classSlots) {
        h = std::rotl(h, 5) ^ (static_cast<std::uint32_t>(values[slot]) & 0xFFFF);
    }
    return static_cast<int>(h);
}

String HmmMultiplexerItem::toString() const {
    StringBuffer text("[");
    for (int i = 0; i < values.size(); ++i) text->append_(i ? ", %d" : "%d", values[i]);
    text->append("]");
    return text;
}

String HmmMultiplexerItem::toString(const HmmMultiplexer& multiplexer) const {
    StringBuffer text("<HmmMultiplexerItem>\n");
    for (int value : values) {
        text->append(kind == KIND_SINGLE ? multiplexer[value].toString(multiplexer)
                                         : multiplexer.hmmMap->toString(value));
        text->append("\n");
    }
    text->append("</HmmMultiplexerItem>");
    return text;
}

void HmmMultiplexerItem::mapIndices(IndexMapper<int>& hmms) const {
    if (kind != KIND_SINGLE) hmms.put(values);
}

// kind, unknown slot, slots, values
void HmmMultiplexerItem::write(ObjectOutputStream* out) const {
    out->write(static_cast<signed char>(kind));
    out->write(int{static_cast<unsigned short>(unknownSlot)});
    out->write(classSlots.size());
    for (unsigned short slot : classSlots) out->write(int{slot});
    QEL::write(out, values);
}

void HmmMultiplexerItem::read(ObjectInputStream* in) {
    HmmMultiplexerItem item;
    item.kind = readKind(in);
    item.unknownSlot = static_cast<short>(in->readInt());
    readElements<int>(in, item.classSlots, in->readCount(),
                      [](int slot) { return static_cast<unsigned short>(slot); });
    QEL::read(in, item.values);
    if (item.unknownSlot < -1 || item.unknownSlot >= item.values.size()) {
        QEL_THROW(IOException, "HmmMultiplexerItem: no such value");
    }
    for (unsigned short slot : item.classSlots) {
        if (slot >= item.values.size()) {
            QEL_THROW(IOException, "HmmMultiplexerItem: no such value");
        }
    }
    *this = std::move(item);
}

void HmmMultiplexerItem::write(ObjectOutputStream* out, const IndexMapper<int>& hmms) const {
    out->write(static_cast<signed char>(kind));
    out->write(getEntryN());
    for (unsigned short slot : classSlots) {
        if (kind == KIND_SINGLE) {
            out->write(values[slot]);
        } else {
            hmms.writeInt(out, values[slot]);
        }
    }
}

HmmMultiplexerItem HmmMultiplexerItem::read(ObjectInputStream* in, const IndexMapper<int>& hmms) {
    const Kind kind = readKind(in);
    Array<int> perClass;
    for (int n = in->readCount(); n > 0; --n) {
        perClass.pushBack(kind == KIND_SINGLE ? in->readInt() : hmms.readInt(in));
    }
    return {perClass, kind};
}

}  // namespace QEL
