#pragma once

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
    /// Without the places at the edges where nothing stands.
    InducerTableItem(const Context* c, int model, float count);

    bool isEmpty() const { return context_.empty(); }
    std::uint32_t hashCode() const;
    bool operator==(const InducerTableItem& other) const {
        return begin_ == other.begin_ && state_ == other.state_ && context_ == other.context_;
    }
    Ref<ContextArray> getContext() const { return new ContextArray(context_, begin_, state_); }
    String toString(const InducerTable* table, bool) const;

    Array<unsigned short> context_;
    short begin_ = 0;
    unsigned short state_ = InstIndexNULL;
    int model_ = INDEXNULL;
    float count_ = 0.0f;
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

    String toString() const override;
    String toString(int entry, bool flag) const { return getItem(entry).toString(this, flag); }

private:
    InducerTableItem itemFor(const Context* context, int model, float count) const;
    int readItem(ObjectInputStream* in, const IndexMapper<unsigned short>& units);
    void writeItem(ObjectOutputStream* out, const InducerTableItem& item,
                   const IndexMapper<unsigned short>& units, bool lookUpOnly) const;

    IndexSet<int, InducerTableItem> entries_{16};
};

class InducerTableIterator : public IndexIterator<int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTableIterator", RefObject)

public:
    InducerTableIterator(const InducerTable* table, int entry) : table_(table) { setIndex(entry); }
    int getSize() const override { return table_->getSize(); }
    String toString() const override;
    Ref<ContextArray> getContext() const { return item().getContext(); }
    /// Of the unit at the offset, or of the state.
    unsigned short getValue(unsigned short attrib, short offset) const;

private:
    const InducerTableItem& item() const;

    Ref<const InducerTable> table_;
};

}  // namespace QEL
