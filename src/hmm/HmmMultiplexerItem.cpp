#include "hmm/HmmMultiplexerItem.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/StringBuffer.h"
#include "hmm/HmmMultiplexer.h"
#include "inducer/Context.h"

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
    : values_(perClass), kind_(kind) {
    std::sort(values_.begin(), values_.end());
    values_.resize(static_cast<int>(std::unique(values_.begin(), values_.end()) - values_.begin()));
    values_.minimizeCapacity();
    classSlots_.ensureCapacity(static_cast<std::size_t>(perClass.size()));
    for (int value : perClass) {
        const int* place = std::lower_bound(values_.begin(), values_.end(), value);
        classSlots_.pushBack(static_cast<unsigned short>(place - values_.begin()));
    }
    if (classSlots_.empty()) return;
    const unsigned short last = classSlots_.back();
    const unsigned short* end = classSlots_.end() - 1;
    if (std::find(classSlots_.begin(), classSlots_.end() - 1, last) == end) {
        unknownSlot_ = static_cast<short>(last);
    }
}

Array<int> HmmMultiplexerItem::getHmmSequence() const {
    Array<int> sequence;
    sequence.ensureCapacity(static_cast<std::size_t>(getEntryN()));
    for (unsigned short slot : classSlots_) sequence.pushBack(values_[slot]);
    return sequence;
}

int HmmMultiplexerItem::hashCode() const {
    int hash = kind_;
    for (unsigned short slot : classSlots_) {
        hash = detail::addToHash(hash, values_[slot] & 0xFFFF);
    }
    return hash;
}

String HmmMultiplexerItem::toString() const {
    StringBuffer text("[");
    for (int i = 0; i < values_.size(); ++i) text->append_(i ? ", %d" : "%d", values_[i]);
    text->append("]");
    return text;
}

String HmmMultiplexerItem::toString(const HmmMultiplexer& multiplexer) const {
    StringBuffer text("<HmmMultiplexerItem>\n");
    for (int value : values_) {
        text->append(kind_ == KIND_SINGLE ? multiplexer[value].toString(multiplexer)
                                          : multiplexer.hmmMap->toString(value));
        text->append("\n");
    }
    text->append("</HmmMultiplexerItem>");
    return text;
}

void HmmMultiplexerItem::mapIndices(IndexMapper<int>& hmms) const {
    if (kind_ != KIND_SINGLE) hmms.put(values_);
}

// kind, unknown slot, slots, values
void HmmMultiplexerItem::write(ObjectOutputStream* out) const {
    out->write(static_cast<signed char>(kind_));
    out->write(int{static_cast<unsigned short>(unknownSlot_)});
    out->write(classSlots_.size());
    for (unsigned short slot : classSlots_) out->write(int{slot});
    QEL::write(out, values_);
}

void HmmMultiplexerItem::read(ObjectInputStream* in) {
    HmmMultiplexerItem item;
    item.kind_ = readKind(in);
    item.unknownSlot_ = static_cast<short>(in->readInt());
    readElements<int>(in, item.classSlots_, in->readCount(),
                      [](int slot) { return static_cast<unsigned short>(slot); });
    QEL::read(in, item.values_);
    if (item.unknownSlot_ < -1 || item.unknownSlot_ >= item.values_.size()) {
        QEL_THROW(IOException, "HmmMultiplexerItem: no such value");
    }
    for (unsigned short slot : item.classSlots_) {
        if (slot >= item.values_.size()) {
            QEL_THROW(IOException, "HmmMultiplexerItem: no such value");
        }
    }
    *this = std::move(item);
}

void HmmMultiplexerItem::write(ObjectOutputStream* out, const IndexMapper<int>& hmms) const {
    out->write(static_cast<signed char>(kind_));
    out->write(getEntryN());
    for (unsigned short slot : classSlots_) {
        if (kind_ == KIND_SINGLE) {
            out->write(values_[slot]);
        } else {
            hmms.writeInt(out, values_[slot]);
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
