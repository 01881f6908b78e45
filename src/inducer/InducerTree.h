#pragma once

#include "base/IndexMap.h"
#include "base/IntegerMap.h"
#include "inducer/InducerTable.h"

namespace QEL {

class InducerTree;
class InducerTreeIterator;

/// A question or an answer of a decision tree. Items are known by their names, and may have several
/// parents.
class InducerTreeItem : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTreeItem", RefObject)

public:
    using Visited = IndexSet<int, String>;

    explicit InducerTreeItem(const String& name) : name_(name) {}

    String toString() const override { return name_; }
    virtual String toString(const InducerTree* tree, bool isShort) const;
    virtual double getGain() const { return -1.0; }
    /// The summed count of all items below. An item with several parents counts once.
    virtual double getGamma(Visited& visited, const InducerTree* tree) const = 0;
    virtual double getGamma() const { return gamma_; }
    virtual int put(const Context* c, int model, float count, InducerTree* tree) = 0;
    virtual int getModel() const { return INDEXNULL; }
    virtual int getModel(const Context*, const InducerTable*) const { return getModel(); }
    /// The item to which a question leads for a context. `INDEXNULL` for an answer.
    virtual int advance(const Context*, const AbstractInstMap*) const { return INDEXNULL; }
    /// Collects the attributes and the entries of the table to which this item and those below
    /// refer.
    virtual void mapIndices(Visited& visited, const InducerTree* tree,
                            IndexMapper<unsigned short>& attribs,
                            IndexMapper<int>& entries) const = 0;
    virtual void write(ObjectOutputStream* out, const InducerTree* tree,
                       const IndexMapper<unsigned short>& attribs,
                       const IndexMapper<int>& entries) const = 0;

    const String name_;
    double gamma_ = 0;

protected:
    /// Marks the item as visited. Returns false when it was before.
    bool enter(Visited& visited) const;
};

class InducerTreeNode : public InducerTreeItem {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTreeNode", InducerTreeItem)

public:
    InducerTreeNode(const String& name, int next, double gain)
        : InducerTreeItem(name), next_(next), gain_(gain) {}
    String toString() const override;
    String toString(const InducerTree* tree, bool isShort) const override;
    double getGain() const override { return gain_; }
    int put(const Context* c, int model, float count, InducerTree* tree) override;

    int next_;  ///< The child for values that have none of their own.
    double gain_;
};

/// A question about an attribute of a unit in the context, or of the state.
class InducerTreePartition : public InducerTreeNode {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTreePartition", InducerTreeNode)

public:
    InducerTreePartition(const String& name, unsigned short attrib, short offset, int next,
                         double gain)
        : InducerTreeNode(name, next, gain), attrib_(attrib), offset_(offset) {}
    static Ref<InducerTreeItem> newInstance(const String& name, const String& attribName,
                                            short offset, int next, double gain, InducerTree* tree);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, InducerTree* tree,
                                           const IndexMapper<unsigned short>& attribs,
                                           const IndexMapper<int>& entries);
    static void registerClassForDeserialization() { registerReader<InducerTreePartition>(); }

    String toString() const override;
    String toString(const InducerTree* tree, bool isShort) const override;
    using InducerTreeItem::getGamma;
    double getGamma(Visited& visited, const InducerTree* tree) const override;
    int advance(const Context* c, const AbstractInstMap* instMap) const override;
    int advance(const FlatContext& c, const AbstractInstMap* instMap) const {
        return childOf(c.getAt(offset_), instMap);
    }
    void mapIndices(Visited& visited, const InducerTree* tree, IndexMapper<unsigned short>& attribs,
                    IndexMapper<int>& entries) const override;
    void write(ObjectOutputStream* out, const InducerTree* tree,
               const IndexMapper<unsigned short>& attribs,
               const IndexMapper<int>& entries) const override;

    /// Groups the values that lead to the same child, and lists the child of each group. Returns
    /// how many groups there are.
    int partition(Array<Array<unsigned short>>& sets, Array<int>& nodes) const;
    int getSetN() const { return getNodes().size(); }
    Array<int> getNodes() const;
    int getNode(unsigned int k) const;
    Array<unsigned short> getValues(unsigned int k) const;
    int getNodeIndex(int node) const;

    unsigned short attrib_;
    short offset_;
    IntegerMap<int, unsigned short, int> children_;  ///< The child for each value.
    /// The child when there is no unit or no value. `INDEXNULL` means the default child.
    int noneNext_ = INDEXNULL;

private:
    int childOf(unsigned short unit, const AbstractInstMap* instMap) const;
};

/// An answer: a single model.
class InducerTreeLeaf : public InducerTreeItem {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTreeLeaf", InducerTreeItem)

public:
    InducerTreeLeaf(const String& name, int model) : InducerTreeItem(name), model_(model) {}
    static Ref<InducerTreeItem> newInstance(const String& name, int model, InducerTree* tree);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, InducerTree* tree,
                                           const IndexMapper<unsigned short>& attribs,
                                           const IndexMapper<int>& entries);
    static void registerClassForDeserialization() { registerReader<InducerTreeLeaf>(); }

    String toString() const override;
    String toString(const InducerTree* tree, bool isShort) const override;
    using InducerTreeItem::getGamma;
    double getGamma(Visited& visited, const InducerTree* tree) const override;
    int put(const Context* c, int model, float count, InducerTree* tree) override;
    using InducerTreeItem::getModel;
    int getModel() const override { return model_; }
    void mapIndices(Visited&, const InducerTree*, IndexMapper<unsigned short>&,
                    IndexMapper<int>&) const override {}
    void write(ObjectOutputStream* out, const InducerTree* tree,
               const IndexMapper<unsigned short>& attribs,
               const IndexMapper<int>& entries) const override;

    int model_;
};

/// An answer that has further models for single contexts.
class InducerTreeTable : public InducerTreeItem {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTreeTable", InducerTreeItem)

public:
    InducerTreeTable(const String& name, int model, short left, short right)
        : InducerTreeItem(name), model_(model), contextLeft_(left), contextRight_(right) {}
    static Ref<InducerTreeItem> newInstance(const String& name, int model, short contextLeft,
                                            short contextRight, InducerTree* tree);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, InducerTree* tree,
                                           const IndexMapper<unsigned short>& attribs,
                                           const IndexMapper<int>& entries);
    static void registerClassForDeserialization() { registerReader<InducerTreeTable>(); }

    String toString() const override { return "<InducerTreeTable name=\""; }
    String toString(const InducerTree*, bool) const override { return toString(); }
    using InducerTreeItem::getGamma;
    double getGamma(Visited& visited, const InducerTree* tree) const override;
    int put(const Context* c, int model, float count, InducerTree* tree) override;
    int getModel() const override { return model_; }
    int getModel(const Context* c, const InducerTable* table) const override;
    void mapIndices(Visited& visited, const InducerTree* tree, IndexMapper<unsigned short>& attribs,
                    IndexMapper<int>& entries) const override;
    void write(ObjectOutputStream* out, const InducerTree* tree,
               const IndexMapper<unsigned short>& attribs,
               const IndexMapper<int>& entries) const override;
    /// Removes entries that were seen less often than the threshold. Returns how many are left.
    int prune(float threshold, const InducerTree* tree);
    void reset() { entries_.removeAllElements(); }

    int model_;
    short contextLeft_;
    short contextRight_;
    IntegerMap<int, int, int> entries_;
};

/// A decision tree that can be edited.
class InducerTree : public IndexMapRef<Inducer, int, String, Ref<InducerTreeItem>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTree", Inducer)

public:
    InducerTree(AbstractInstMap* instMap, Modeler* modeler, short contextLeft, short contextRight);
    static Ref<InducerTree> readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap,
                                             Modeler* modeler);
    static void registerClassForDeserialization() { registerReader<InducerTree>(); }
    void write(ObjectOutputStream* out) const override;
    /// Collects the attributes and the entries of the table to which the stored tree will refer.
    void mapIndices(IndexMapper<unsigned short>& attribs, IndexMapper<int>& entries) const;

    /// The number of the answer to which a context leads. `INDEXNULL` when the way runs in a
    /// circle, as may happen while the tree is edited.
    int findIndex(const Context* context) const;
    /// The same, beginning at an item.
    int findFrom(int item, const Context* context) const;
    int getModelIndex(const Context* context) const override;
    int getModelIndex(const FlatContext& context) const override;
    /// Counts the context at the answer to which it leads.
    int put(const Context* context, int model, float count) override;
    /// Adds an item. One of the same name is replaced.
    int putItem(const Ref<InducerTreeItem>& item) { return map_.put(item->name_, item); }
    void loadTable(ObjectInputStream* in);

    /// The item; throws when there is none with this number.
    const Ref<InducerTreeItem>& getItem(int i) const { return map_.getValue(i); }
    const Ref<InducerTable>& getTable() const { return table_; }
    int getRoot() const { return root_; }
    void setRoot(int item) { root_ = item; }
    Ref<InducerTreeIterator> begin() const;
    Ref<InducerTreeIterator> root() const;
    Ref<InducerTreeIterator> find(const Context* context) const;
    Ref<InducerTreeIterator> find(const String& name) const;
    String toString() const override { return "<InducerTree"; }
    String toString(int item, bool isShort) const { return getItem(item)->toString(this, isShort); }
    /// Whether some way from the root runs in a circle.
    bool isCyclic() const { return getDepth() == INDEXNULL; }
    /// The most items on a way from the root. `INDEXNULL` when some way runs in a circle.
    int getDepth() const;

private:
    Ref<InducerTable> table_;
    int root_ = INDEXNULL;
};

class InducerTreeIterator : public IndexIterator<int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/InducerTreeIterator", RefObject)

public:
    InducerTreeIterator(const InducerTree* tree, int item) : tree_(const_cast<InducerTree*>(tree)) {
        setIndex(item);
    }
    int getSize() const override { return tree_->getSize(); }
    bool setIndex(int item) override;
    String toString() const override;
    int getModel() const { return model_; }
    bool root() { return setIndex(tree_->getRoot()); }
    bool find(const Context* context) { return setIndex(tree_->findIndex(context)); }
    /// Goes from a question to the item to which it leads for the context.
    bool advance(const Context* context);
    int put(const Context* context, int model, float count);
    int pruneTreeTable(float threshold);
    void resetTreeTable();

private:
    InducerTreeTable* table() const;

    Ref<InducerTree> tree_;
    int model_ = INDEXNULL;
};

}  // namespace QEL
