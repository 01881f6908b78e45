#include "inducer/InducerTable.h"

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

InducerTableItem::InducerTableItem(const Context* c, int model, float count)
    : begin_(c->begin()), state_(c->getState()), model_(model), count_(count) {
    for (int i = c->begin(); i < c->end(); ++i) {
        context_.pushBack(c->getAt(static_cast<short>(i)));
    }
    QEL_ASSERT_AS(
        !context_.empty() && context_[0] != InstIndexNULL && context_.back() != InstIndexNULL,
        "(!context_.empty()) && context_.front()!=InstIndexNULL && "
        "context_.back()!=InstIndexNULL");
}

int InducerTableItem::hashCode() const {
    int hash = detail::addToHash(state_, -begin_);
    hash = detail::addToHash(hash, static_cast<short>(begin_ + context_.size()));
    for (const unsigned short unit : context_) hash = detail::addToHash(hash, unit);
    return hash;
}

String InducerTableItem::toString(const InducerTable* table, bool) const {
    StringBuffer text("<InducerTableItem");
    if (model_ != INDEXNULL) {
        const Modeler& modeler = *table->getModeler();
        if (modeler.hasNames()) {
            text->append(" model=\"");
            text->append(modeler.nameOf(model_));
            text->append("\"");
        } else {
            text->append_(" index=\"%d\"", model_);
        }
    }
    if (count_ != 0.0f) text->append_(" count=\"%f\"", static_cast<double>(count_));
    text->append(">\n");
    text->append(getContext()->toString(table->getInstMap().get()));
    text->append("\n</InducerTableItem>");
    return text;
}

Ref<ContextArray> InducerTable::seen(const Context* context) const {
    const Ref<ContextFrame> frame(new ContextFrame(context, 0, contextLeft_, contextRight_));
    int begin = frame->begin();
    int end = frame->end();
    const auto isNone = [&](int offset) {
        return frame->getAt(static_cast<short>(offset)) == InstIndexNULL;
    };
    while (begin < end && isNone(begin)) ++begin;
    while (begin < end && isNone(end - 1)) --end;
    Array<unsigned short> units;
    for (int i = begin; i < end; ++i) units.pushBack(frame->getAt(static_cast<short>(i)));
    return new ContextArray(units, static_cast<short>(begin), frame->getState());
}

int InducerTable::getIndex(const Context* context) const {
    const Ref<ContextArray> c = seen(context);
    return c->units.empty() ? INDEXNULL
                            : entries_.getIndex(InducerTableItem(c.get(), INDEXNULL, 0));
}

int InducerTable::getModelIndex(const Context* context) const {
    const int entry = getIndex(context);
    return entry == INDEXNULL ? INDEXNULL : entries_.keyAt(entry).model_;
}

int InducerTable::getModelIndex(const FlatContext& context) const {
    return getModelIndex(context.toContext().get());
}

int InducerTable::put(const Context* context, int model, float count) {
    const InducerTableItem item(seen(context).get(), model, count);
    const int known = entries_.getIndex(item);
    if (known == INDEXNULL) return entries_.put(item);
    // The count may change in place, since it isn't part of the key.
    const_cast<InducerTableItem&>(entries_.keyAt(known)).count_ += count;
    return known;
}

Ref<InducerTableIterator> InducerTable::begin() const { return new InducerTableIterator(this, 0); }

Ref<InducerTableIterator> InducerTable::find(const Context* context) const {
    return new InducerTableIterator(this, getIndex(context));
}

float InducerTable::counts(float minCount) const {
    float sum = 0;
    entries_.forEach([&](int i) {
        const float count = entries_.keyAt(i).count_;
        if (count >= minCount) sum += count;
    });
    return sum;
}

int InducerTable::getSize(float minCount) const {
    int n = 0;
    entries_.forEach([&](int i) { n += entries_.keyAt(i).count_ >= minCount; });
    return n;
}

// version, context widths, widths into the next word
void InducerTable::write(ObjectOutputStream* out) const {
    out->write(static_cast<signed char>(0));
    for (const short width : {contextLeft_, contextRight_, xwContextLeft_, xwContextRight_}) {
        out->write(width);
    }
}

Ref<InducerTable> InducerTable::readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap,
                                                 Modeler* modeler) {
    in->readByte();
    const short left = in->readShort();
    const short right = in->readShort();
    const Ref<InducerTable> table(new InducerTable(instMap, modeler, left, right));
    table->xwContextLeft_ = in->readShort();
    table->xwContextRight_ = in->readShort();
    return table;
}

Array<int> InducerTable::entriesFrom(float minCount) const {
    Array<int> indices;
    entries_.forEach([&](int i) {
        if (entries_.keyAt(i).count_ >= minCount) indices.pushBack(i);
    });
    return indices;
}

IndexMapper<unsigned short> InducerTable::unitsOf(const Array<int>& indices) const {
    IndexMapper<unsigned short> units;
    for (const int i : indices) {
        if (i < 0 || i >= getSize()) {
            QEL_THROW(IndexOutOfBoundsException, "InducerTable::mapIndices");
        }
        entries_.keyAt(i).mapIndices(units);
    }
    return units;
}

// units, count, entries
void InducerTable::write(ObjectOutputStream* out, const Array<int>& indices,
                         bool lookUpOnly) const {
    const IndexMapper<unsigned short> units = unitsOf(indices);
    instMap_->saveSubset(out, units.getInverse());
    out->write(indices.size());
    for (const int i : indices) writeItem(out, entries_.keyAt(i), units, lookUpOnly);
}

void InducerTable::write(ObjectOutputStream* out, float minCount, bool lookUpOnly) const {
    write(out, entriesFrom(minCount), lookUpOnly);
}

// version, units, first offset, state, whether the entry exists already, model by name or number,
// count
void InducerTable::writeItem(ObjectOutputStream* out, const InducerTableItem& item,
                             const IndexMapper<unsigned short>& units, bool lookUpOnly) const {
    out->write(static_cast<signed char>(0));
    out->write(item.context_.size());
    for (const unsigned short unit : item.context_) units.writeShort(out, unit);
    out->write(item.begin_);
    units.writeShort(out, item.state_);
    out->write(lookUpOnly);
    if (lookUpOnly) return;
    writeModel(out, item.model_);
    out->write(item.count_);
}

int InducerTable::readItem(ObjectInputStream* in, const IndexMapper<unsigned short>& units) {
    in->readByte();
    Array<unsigned short> list;
    for (int n = in->readCount(); n > 0; --n) list.pushBack(units.readShort(in));
    const short begin = in->readShort();
    if (begin + list.size() > 0x7FFF) QEL_THROW(IOException, "InducerTable: impossible context");
    const Ref<ContextArray> context(new ContextArray(list, begin, units.readShort(in)));
    if (in->readBoolean()) return getIndex(context.get());
    const int model = readModel(in);
    return put(context.get(), model, in->readFloat());
}

void InducerTable::read(ObjectInputStream* in) {
    Array<int> indices;
    read(in, indices);
}

void InducerTable::read(ObjectInputStream* in, Array<int>& indices) {
    Array<unsigned short> list;
    instMap_->loadSubset(in, list);
    IndexMapper<unsigned short> units;
    units.assign(list);
    for (int n = in->readCount(); n > 0; --n) indices.pushBack(readItem(in, units));
    entries_.minimizeCapacity();
}

String InducerTable::toString() const {
    StringBuffer text("<InducerTable>\n");
    entries_.forEach([&](int i) {
        text->append(toString(i, false));
        text->append("\n");
    });
    text->append("</InducerTable>");
    return text;
}

const InducerTableItem& InducerTableIterator::item() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null.");
    return table_->getItem(getIndex());
}

String InducerTableIterator::toString() const {
    return isNull() ? String("(null)") : table_->toString(getIndex(), false);
}

unsigned short InducerTableIterator::getValue(unsigned short attrib, short offset) const {
    const InducerTableItem& entry = item();
    const int i = offset - entry.begin_;
    const bool isState = offset == Context::kStateOffset;
    if (!isState && (i < 0 || i >= entry.context_.size())) return AttribValueNULL;
    return table_->getInstMap()->getAttribValue(isState ? entry.state_ : entry.context_[i], attrib);
}

}  // namespace QEL
