#pragma once

#include <bit>

#include "base/IndexIterator.h"
#include "base/IndexSet.h"
#include "inducer/Inducer.h"

namespace QEL {

class InducerTable;
class InducerTableIterator;

/// A context with its model and how often it was seen. Neither belongs to its identity.
class InducerTableItem {
public:
    InducerTableItem() = default;
    /// Units have to stand at both ends of the context.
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

/// Most contexts share the hash codes that others know, so that a large table would be slow.
template <>
struct Type<InducerTableItem> {
    static std::uint32_t hashCode(const InducerTableItem& key) {
        std::uint32_t hash = key.state_;
        for (const unsigned short unit : key.context_) hash = std::rotl(hash, 5) ^ unit;
        return hash;
    }
    static bool equals(const InducerTableItem& a, const InducerTableItem& b) { return a == b; }
};

/// Knows the models of single contexts, as far as its window reaches.
class InducerTable : public Inducer {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTable", Inducer)

public:
    using Inducer::Inducer;
    static Ref<InducerTable> readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap,
                                              Modeler* modeler);
    static void registerClassForDeserialization() { registerReader<InducerTable>(); }
    /// Without the entries.
    void write(ObjectOutputStream* out) const override;

    int getModelIndex(const Context* context) const override;
    int getModelIndex(const FlatContext& context) const override;
    /// The entry. One that is there already keeps its model and adds up the count.
    int put(const Context* context, int model, float count) override;
    int put(const Context* context, const String& modelName, float count) {
        return put(context, modeler_->indexOf(modelName), count);
    }
    int getIndex(const Context* context) const;
    Ref<InducerTableIterator> begin() const;
    Ref<InducerTableIterator> find(const Context* context) const;
    /// Over entries that were seen so often.
    float counts(float minCount) const;
    int getSize(float minCount) const;
    int getSize() const { return entries_.getSize(); }
    const InducerTableItem& getItem(int entry) const { return entries_.getKey(entry); }

    // Chosen entries with the units that they use.
    void read(ObjectInputStream* in);
    void read(ObjectInputStream* in, Array<int>& indices);
    void write(ObjectOutputStream* out, const Array<int>& indices, bool lookUpOnly) const;
    void write(ObjectOutputStream* out, float minCount, bool lookUpOnly) const;
    /// Numbers the units of the chosen entries anew, for iterators that write them one by one.
    void mapIndices(const Array<int>& indices) const { unitMapper_ = unitsOf(indices); }
    void mapIndices(float minCount) const { mapIndices(entriesFrom(minCount)); }

    String toString() const override;
    String toString(int entry, bool flag) const { return getItem(entry).toString(this, flag); }

    mutable IndexMapper<unsigned short> unitMapper_;  ///< What `mapIndices` numbers.

private:
    friend class InducerTableIterator;

    Array<int> entriesFrom(float minCount) const;
    IndexMapper<unsigned short> unitsOf(const Array<int>& indices) const;
    /// What the window shows, without the places at its edges where nothing stands.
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
    /// Of the unit at the offset, or of the state.
    unsigned short getValue(unsigned short attrib, short offset) const;

    /// Adds a stored entry to the table and goes there.
    void read(ObjectInputStream* in, const IndexMapper<unsigned short>& units) {
        setIndex(table_->readItem(in, units));
    }
    /// The table's mapper has the units.
    void write(ObjectOutputStream* out, bool lookUpOnly) const {
        table_->writeItem(out, item(), table_->unitMapper_, lookUpOnly);
    }
    void mapIndices() const { item().mapIndices(table_->unitMapper_); }

private:
    const InducerTableItem& item() const;

    Ref<InducerTable> table_;
};

}  // namespace QEL
