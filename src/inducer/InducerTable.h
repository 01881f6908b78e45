#pragma once

#include <bit>

#include "base/IndexIterator.h"
#include "base/IndexSet.h"
#include "inducer/Inducer.h"

namespace QEL {

class InducerTable;
class InducerTableIterator;

/// A context, with its model and how often it was seen. Two items are equal when their contexts
/// are.
class InducerTableItem {
public:
    InducerTableItem() = default;
    /// There must be a unit at both ends of the context.
    InducerTableItem(const Context* c, int model, float count);

    int hashCode() const;
    bool operator==(const InducerTableItem& other) const {
        return begin_ == other.begin_ && state_ == other.state_ && context_ == other.context_;
    }
    Ref<ContextArray> getContext() const { return new ContextArray(context_, begin_, state_); }
    String toString(const InducerTable* table, bool) const;
    void mapIndices(IndexMapper<unsigned short>& units) const {
        units.put(context_);
        units.put(state_);
    }

    Array<unsigned short> context_;
    short begin_ = 0;
    unsigned short state_ = InstIndexNULL;
    int model_ = INDEXNULL;
    float count_ = 0.0f;
};

/// Uses its own hash codes: most contexts share the usual ones, which would make a large table
/// slow.
template <>
struct Type<InducerTableItem> {
    static std::uint32_t hashCode(const InducerTableItem& key) {
        std::uint32_t hash = key.state_;
        for (const unsigned short unit : key.context_) hash = std::rotl(hash, 5) ^ unit;
        return hash;
    }
    static bool equals(const InducerTableItem& a, const InducerTableItem& b) { return a == b; }
};

/// Knows the models of single contexts. Looks at no more of each than its widths allow.
class InducerTable : public Inducer {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTable", Inducer)

public:
    using Inducer::Inducer;
    static Ref<InducerTable> readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap,
                                              Modeler* modeler);
    static void registerClassForDeserialization() { registerReader<InducerTable>(); }
    /// Writes the table without its entries.
    void write(ObjectOutputStream* out) const override;

    int getModelIndex(const Context* context) const override;
    int getModelIndex(const FlatContext& context) const override;
    /// Adds an entry and returns its number. An entry that exists keeps its model, and the counts
    /// are added.
    int put(const Context* context, int model, float count) override;
    int put(const Context* context, const String& modelName, float count) {
        return put(context, modeler_->indexOf(modelName), count);
    }
    int getIndex(const Context* context) const;
    Ref<InducerTableIterator> begin() const;
    Ref<InducerTableIterator> find(const Context* context) const;
    /// The summed count of all entries that were seen at least `minCount` times.
    float counts(float minCount) const;
    int getSize(float minCount) const;
    int getSize() const { return entries_.getSize(); }
    const InducerTableItem& getItem(int entry) const { return entries_.getKey(entry); }

    // These read and write some entries, with the units that they use.
    void read(ObjectInputStream* in);
    void read(ObjectInputStream* in, Array<int>& indices);
    void write(ObjectOutputStream* out, const Array<int>& indices, bool lookUpOnly) const;
    void write(ObjectOutputStream* out, float minCount, bool lookUpOnly) const;
    /// Gives the units of some entries new numbers, for iterators that write the entries one by
    /// one.
    void mapIndices(const Array<int>& indices) const { unitMapper_ = unitsOf(indices); }
    void mapIndices(float minCount) const { mapIndices(entriesFrom(minCount)); }

    String toString() const override;
    String toString(int entry, bool flag) const { return getItem(entry).toString(this, flag); }

    mutable IndexMapper<unsigned short> unitMapper_;  ///< The numbers that `mapIndices` has given.

private:
    friend class InducerTableIterator;

    Array<int> entriesFrom(float minCount) const;
    IndexMapper<unsigned short> unitsOf(const Array<int>& indices) const;
    /// The part of a context that the table looks at, without places at the ends where no unit
    /// stands.
    Ref<ContextArray> seen(const Context* context) const;
    int readItem(ObjectInputStream* in, const IndexMapper<unsigned short>& units);
    void writeItem(ObjectOutputStream* out, const InducerTableItem& item,
                   const IndexMapper<unsigned short>& units, bool lookUpOnly) const;

    IndexSet<int, InducerTableItem> entries_{16};
};

class InducerTableIterator : public IndexIterator<int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTableIterator", RefObject)

public:
    InducerTableIterator(const InducerTable* table, int entry)
        : table_(const_cast<InducerTable*>(table)) {
        setIndex(entry);
    }
    int getSize() const override { return table_->getSize(); }
    String toString() const override;
    Ref<ContextArray> getContext() const { return item().getContext(); }
    /// The value of the unit at the offset, or that of the state.
    unsigned short getValue(unsigned short attrib, short offset) const;

    /// Reads an entry, adds it to the table and goes there.
    void read(ObjectInputStream* in, const IndexMapper<unsigned short>& units) {
        setIndex(table_->readItem(in, units));
    }
    /// Writes the entry. The table's `unitMapper_` must have its units.
    void write(ObjectOutputStream* out, bool lookUpOnly) const {
        table_->writeItem(out, item(), table_->unitMapper_, lookUpOnly);
    }
    void mapIndices() const { item().mapIndices(table_->unitMapper_); }

private:
    const InducerTableItem& item() const;

    Ref<InducerTable> table_;
};

}  // namespace QEL
