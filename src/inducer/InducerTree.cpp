#include "inducer/InducerTree.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

constexpr int kMaxDepth = 4096;

// Writes what every stored item begins with: its name, whether the tree has it already, and a
// version.
void writeHead(ObjectOutputStream* out, const InducerTreeItem& item) {
    out->write(item.name_);
    out->write(false);
    out->write(static_cast<signed char>(0));
}

/// Reads that. Returns the item that the tree has already, or null when the item itself follows.
Ref<InducerTreeItem> readHead(ObjectInputStream* in, const InducerTree* tree, const char* kind,
                              String& name) {
    name = in->readString();
    if (!in->readBoolean()) {
        in->readByte();
        return nullptr;
    }
    const int known = tree->getIndex(name);
    if (known == INDEXNULL) QEL_THROW(NoSuchElementException, String(kind) + name);
    return tree->getItem(known);
}

int readChild(ObjectInputStream* in, InducerTree* tree, const IndexMapper<unsigned short>& attribs,
              const IndexMapper<int>& entries) {
    Ref<InducerTreeItem> item;
    readNonNull<InducerTreeItem, InducerTree*, const IndexMapper<unsigned short>&,
                const IndexMapper<int>&>(in, item, tree, attribs, entries);
    const int index = tree->getIndex(item->name_);
    if (index == INDEXNULL) QEL_THROW(IOException, "InducerTree: an item of another tree");
    return index;
}

}  // namespace

bool InducerTreeItem::enter(Visited& visited) const {
    if (visited.contains(name_)) return false;
    visited.put(name_);
    return true;
}

String InducerTreeItem::toString(const InducerTree*, bool isShort) const {
    return isShort ? name_ : String("<InducerTreeItem name=\"") + name_ + "\"/>";
}

// Questions

String InducerTreeNode::toString() const {
    return String("<InducerTreeNode name=\"") + name_ + "\"/>\n";
}

String InducerTreeNode::toString(const InducerTree*, bool) const {
    return "<InducerTreeNode name=\"";
}

int InducerTreeNode::put(const Context* c, int model, float count, InducerTree* tree) {
    const int start = advance(c, tree->getInstMap().get());
    const int end = start == INDEXNULL ? INDEXNULL : tree->findFrom(start, c);
    return end == INDEXNULL ? INDEXNULL : tree->getItem(end)->put(c, model, count, tree);
}

Ref<InducerTreeItem> InducerTreePartition::newInstance(const String& name, const String& attribName,
                                                       short offset, int next, double gain,
                                                       InducerTree* tree) {
    if (next < 0 || next >= tree->getSize()) {
        QEL_THROW(IndexOutOfBoundsException,
                  String("InducerTreePartition::newInstance 'next' index out of bounds, name=") +
                      name + " attrib=" + attribName);
    }
    const unsigned short attrib = tree->getInstMap()->getAttribIndex(attribName);
    if (attrib == AttribIndexNULL) QEL_THROW(NoSuchElementException, attribName);
    const Ref<InducerTreeItem> item(new InducerTreePartition(name, attrib, offset, next, gain));
    tree->putItem(item);
    return item;
}

String InducerTreePartition::toString() const {
    return String("<InducerTreePartition name=\"") + name_ + "\">\n</InducerTreePartition>";
}

String InducerTreePartition::toString(const InducerTree*, bool) const {
    return "<InducerTreePartition name=\"";
}

int InducerTreePartition::advance(const Context* c, const AbstractInstMap* instMap) const {
    return childOf(offset_ == Context::kStateOffset ? c->getState() : c->getAt(offset_), instMap);
}

int InducerTreePartition::childOf(unsigned short unit, const AbstractInstMap* instMap) const {
    const unsigned short value =
        unit == InstIndexNULL ? AttribValueNULL : instMap->getAttribValue(unit, attrib_);
    if (value == AttribValueNULL) return noneNext_ != INDEXNULL ? noneNext_ : next_;
    const int child = children_.get(value);
    return child != INDEXNULL ? child : next_;
}

int InducerTreePartition::partition(Array<Array<unsigned short>>& sets, Array<int>& nodes) const {
    sets = {};
    nodes = {};
    const auto add = [&](unsigned short value, int child) {
        int k = 0;
        while (k < nodes.size() && nodes[k] != child) ++k;
        if (k == nodes.size()) {
            nodes.pushBack(child);
            sets.pushBack({});
        }
        sets[k].pushBack(value);
    };
    if (noneNext_ != INDEXNULL) add(AttribValueNULL, noneNext_);
    children_.forEachByBucket([&](unsigned short value, int child) {
        const int taken = child != INDEXNULL ? child : next_;
        if (taken != INDEXNULL) add(value, taken);
    });
    return nodes.size();
}

Array<int> InducerTreePartition::getNodes() const {
    Array<Array<unsigned short>> sets;
    Array<int> nodes;
    partition(sets, nodes);
    return nodes;
}

int InducerTreePartition::getNode(unsigned int k) const {
    const Array<int> nodes = getNodes();
    if (k >= static_cast<unsigned>(nodes.size())) {
        QEL_THROW(IndexOutOfBoundsException, "Set index out of range.");
    }
    return nodes[static_cast<int>(k)];
}

Array<unsigned short> InducerTreePartition::getValues(unsigned int k) const {
    Array<Array<unsigned short>> sets;
    Array<int> nodes;
    if (k >= static_cast<unsigned>(partition(sets, nodes))) {
        QEL_THROW(IndexOutOfBoundsException, "Set index out of range.");
    }
    return sets[static_cast<int>(k)];
}

int InducerTreePartition::getNodeIndex(int node) const {
    const Array<int> nodes = getNodes();
    for (int k = 0; k < nodes.size(); ++k) {
        if (nodes[k] == node) return k;
    }
    QEL_THROW(NoSuchElementException, "No such node referenced in partition.");
}

double InducerTreePartition::getGamma(Visited& visited, const InducerTree* tree) const {
    if (!enter(visited)) return 0;
    double sum = next_ == INDEXNULL ? 0 : tree->getItem(next_)->getGamma(visited, tree);
    for (const int child : getNodes()) sum += tree->getItem(child)->getGamma(visited, tree);
    return sum;
}

void InducerTreePartition::mapIndices(Visited& visited, const InducerTree* tree,
                                      IndexMapper<unsigned short>& attribs,
                                      IndexMapper<int>& entries) const {
    if (!enter(visited)) return;
    attribs.put(attrib_);
    tree->getItem(next_)->mapIndices(visited, tree, attribs, entries);
    for (const int child : getNodes()) {
        tree->getItem(child)->mapIndices(visited, tree, attribs, entries);
    }
}

// head, attribute, offset, default child, gain, count, children with their values
void InducerTreePartition::write(ObjectOutputStream* out, const InducerTree* tree,
                                 const IndexMapper<unsigned short>& attribs,
                                 const IndexMapper<int>& entries) const {
    const auto writeChild = [&](int child) {
        out->writeReference(tree->getItem(child), tree, std::cref(attribs), std::cref(entries));
    };
    writeHead(out, *this);
    attribs.writeInt(out, attrib_);
    out->write(int{offset_});
    writeChild(next_);
    out->write(gain_);
    out->write(getGamma());
    Array<Array<unsigned short>> sets;
    Array<int> nodes;
    out->write(partition(sets, nodes));
    for (int k = 0; k < nodes.size(); ++k) {
        writeChild(nodes[k]);
        out->write(sets[k].size());
        for (const unsigned short value : sets[k]) {
            out->write(value == AttribValueNULL
                           ? String("(null)")
                           : tree->getInstMap()->getAttribValueName(attrib_, value));
        }
    }
}

Ref<RefObject> InducerTreePartition::readAndConstruct(ObjectInputStream* in, InducerTree* tree,
                                                      const IndexMapper<unsigned short>& attribs,
                                                      const IndexMapper<int>& entries) {
    String name;
    if (const Ref<InducerTreeItem> known = readHead(in, tree, "InducerTreePartition ", name)) {
        return known;
    }
    const unsigned short attrib = attribs.readInt(in);
    const auto offset = static_cast<short>(in->readInt());
    const int next = readChild(in, tree, attribs, entries);
    const double gain = in->readDouble();
    const Ref<InducerTreePartition> item(
        new InducerTreePartition(name, attrib, offset, next, gain));
    item->gamma_ = in->readDouble();
    tree->putItem(Ref<InducerTreeItem>(item.get()));
    for (int g = in->readCount(); g > 0; --g) {
        const int child = readChild(in, tree, attribs, entries);
        for (int m = in->readCount(); m > 0; --m) {
            const String valueName = in->readString();
            const unsigned short value =
                valueName == "(null)" || attrib == AttribIndexNULL
                    ? AttribValueNULL
                    : tree->getInstMap()->getAttribValueIndex(attrib, valueName);
            if (value == AttribValueNULL) {
                item->noneNext_ = child;
            } else {
                item->children_.put(value, child);
            }
        }
    }
    return item;
}

// Answers

Ref<InducerTreeItem> InducerTreeLeaf::newInstance(const String& name, int model,
                                                  InducerTree* tree) {
    const Ref<InducerTreeItem> item(new InducerTreeLeaf(name, model));
    tree->putItem(item);
    return item;
}

String InducerTreeLeaf::toString() const {
    StringBuffer text("<InducerTreeLeaf name=\"");
    text->append(name_);
    text->append("\"");
    if (model_ != INDEXNULL) text->append_(" index=\"%d\"", model_);
    text->append("/>");
    return text;
}

String InducerTreeLeaf::toString(const InducerTree* tree, bool) const {
    const Modeler& modeler = *tree->getModeler();
    if (model_ == INDEXNULL || !modeler.hasNames()) return toString();
    return String("<InducerTreeLeaf name=\"") + name_ + "\" model=\"" + modeler.nameOf(model_) +
           "\"/>";
}

double InducerTreeLeaf::getGamma(Visited& visited, const InducerTree*) const {
    return enter(visited) ? gamma_ : 0;
}

int InducerTreeLeaf::put(const Context*, int, float count, InducerTree*) {
    gamma_ += static_cast<double>(count);
    return INDEXNULL;
}

// head, model, count
void InducerTreeLeaf::write(ObjectOutputStream* out, const InducerTree* tree,
                            const IndexMapper<unsigned short>&, const IndexMapper<int>&) const {
    writeHead(out, *this);
    tree->writeModel(out, model_);
    out->write(getGamma());
}

Ref<RefObject> InducerTreeLeaf::readAndConstruct(ObjectInputStream* in, InducerTree* tree,
                                                 const IndexMapper<unsigned short>&,
                                                 const IndexMapper<int>&) {
    String name;
    if (const Ref<InducerTreeItem> known = readHead(in, tree, "InducerTreeNode ", name)) {
        return known;
    }
    const Ref<InducerTreeItem> item = newInstance(name, tree->readModel(in), tree);
    item->gamma_ = in->readDouble();
    return item;
}

Ref<InducerTreeItem> InducerTreeTable::newInstance(const String& name, int model, short contextLeft,
                                                   short contextRight, InducerTree* tree) {
    const Ref<InducerTreeItem> item(new InducerTreeTable(name, model, contextLeft, contextRight));
    tree->putItem(item);
    return item;
}

double InducerTreeTable::getGamma(Visited& visited, const InducerTree* tree) const {
    if (!enter(visited)) return 0;
    double sum = 0;
    entries_.forEach([&](int entry, int) {
        sum += static_cast<double>(tree->getTable()->getItem(entry).count_);
    });
    return sum;
}

int InducerTreeTable::put(const Context* c, int model, float count, InducerTree* tree) {
    const Ref<ContextFrame> frame(new ContextFrame(c, 0, contextLeft_, contextRight_));
    const int entry = tree->getTable()->put(frame.get(), model, count);
    if (entry != INDEXNULL) entries_.put(entry, entry);
    return entry;
}

int InducerTreeTable::getModel(const Context* c, const InducerTable* table) const {
    if (entries_.getSize() == 0) return model_;
    const Ref<ContextFrame> frame(new ContextFrame(c, 0, contextLeft_, contextRight_));
    const int entry = table->getIndex(frame.get());
    if (entry == INDEXNULL || !entries_.find(entry)) return model_;
    const int model = table->getItem(entry).model_;
    return model == INDEXNULL ? model_ : model;
}

void InducerTreeTable::mapIndices(Visited& visited, const InducerTree*,
                                  IndexMapper<unsigned short>&, IndexMapper<int>& entries) const {
    if (!enter(visited)) return;
    entries_.forEachByBucket([&](int entry, int) { entries.put(entry); });
}

// head, model, window, entries, count
void InducerTreeTable::write(ObjectOutputStream* out, const InducerTree* tree,
                             const IndexMapper<unsigned short>&,
                             const IndexMapper<int>& entries) const {
    writeHead(out, *this);
    tree->writeModel(out, model_);
    out->write(contextLeft_);
    out->write(contextRight_);
    out->write(entries_.getSize());
    entries_.forEachByBucket([&](int entry, int) { entries.writeInt(out, entry); });
    out->write(getGamma());
}

Ref<RefObject> InducerTreeTable::readAndConstruct(ObjectInputStream* in, InducerTree* tree,
                                                  const IndexMapper<unsigned short>&,
                                                  const IndexMapper<int>& entries) {
    String name;
    if (const Ref<InducerTreeItem> known = readHead(in, tree, "InducerTreeNode ", name)) {
        return known;
    }
    const int model = tree->readModel(in);
    const short left = in->readShort();
    const short right = in->readShort();
    const Ref<InducerTreeTable> item(new InducerTreeTable(name, model, left, right));
    for (int n = in->readCount(); n > 0; --n) {
        const int entry = entries.readInt(in);
        if (entry != INDEXNULL) item->entries_.put(entry, entry);
    }
    item->gamma_ = in->readDouble();
    tree->putItem(Ref<InducerTreeItem>(item.get()));
    return item;
}

int InducerTreeTable::prune(float threshold, const InducerTree* tree) {
    Array<int> rare;
    entries_.forEach([&](int entry, int) {
        if (tree->getTable()->getItem(entry).count_ < threshold) rare.pushBack(entry);
    });
    for (const int entry : rare) entries_.remove(entry);
    return entries_.getSize();
}

// The tree

InducerTree::InducerTree(AbstractInstMap* instMap, Modeler* modeler, short contextLeft,
                         short contextRight)
    : table_(new InducerTable(instMap, modeler, contextLeft, contextRight)) {
    init(instMap, modeler, contextLeft, contextRight);
}

int InducerTree::findIndex(const Context* context) const {
    return root_ == INDEXNULL ? INDEXNULL : findFrom(root_, context);
}

int InducerTree::findFrom(int item, const Context* context) const {
    for (int stepN = 0; stepN < getSize(); ++stepN) {
        const int next = map_.valueAt(item)->advance(context, instMap_.get());
        if (next == INDEXNULL) return item;
        item = next;
    }
    return INDEXNULL;
}

int InducerTree::getModelIndex(const Context* context) const {
    const int item = findIndex(context);
    return item == INDEXNULL ? INDEXNULL : map_.valueAt(item)->getModel(context, table_.get());
}

int InducerTree::getModelIndex(const FlatContext& context) const {
    if (root_ == INDEXNULL) return INDEXNULL;
    const InducerTreeItem* item = map_.valueAt(root_).get();
    int stepN = 0;
    while (const auto* question = dynamicCast<InducerTreePartition>(item)) {
        const int next = question->advance(context, instMap_.get());
        if (next == INDEXNULL || ++stepN == getSize()) return INDEXNULL;
        item = map_.valueAt(next).get();
    }
    // Only answers with a table look at the whole context.
    const auto* table = dynamicCast<InducerTreeTable>(item);
    if (!table || table->entries_.getSize() == 0) return item->getModel();
    return table->getModel(context.toContext().get(), table_.get());
}

int InducerTree::put(const Context* context, int model, float count) {
    if (root_ == INDEXNULL) {
        QEL_THROW(NoSuchElementException, "InducerTree::put No root node defined");
    }
    return getItem(root_)->put(context, model, count, this);
}

void InducerTree::loadTable(ObjectInputStream* in) {
    int entry = table_->getSize();
    table_->read(in);
    // Up to the old end only, since `put` may add entries.
    for (const int end = table_->getSize(); entry < end; ++entry) {
        put(table_->getItem(entry).getContext().get(), INDEXNULL, 0);
    }
}

int InducerTree::getDepth() const {
    constexpr int kNew = 0, kOpen = -1;
    struct Step {
        int item;
        Array<int> children;
        int next = 0;
        int below = 0;
    };
    Array<int> depths(static_cast<unsigned>(getSize()), kNew);
    int deepest = 0;
    const auto childrenOf = [&](int item) {
        Array<int> children;
        if (const auto* node = dynamicCast<InducerTreePartition>(map_.valueAt(item))) {
            children = node->getNodes();
            if (node->next_ != INDEXNULL) children.pushBack(node->next_);
        }
        return children;
    };
    for (int start = 0; start < getSize(); ++start) {
        if (depths[start] != kNew || (root_ != INDEXNULL && start != root_)) continue;
        std::vector<Step> way{{start, childrenOf(start)}};
        depths[start] = kOpen;
        while (!way.empty()) {
            Step& step = way.back();
            if (step.next == step.children.size()) {
                depths[step.item] = step.below + 1;
                deepest = std::max(deepest, step.below + 1);
                way.pop_back();
                continue;
            }
            const int child = step.children[step.next];
            if (depths[child] == kOpen) return INDEXNULL;
            if (depths[child] == kNew) {
                // Visits the child again when its depth is known.
                depths[child] = kOpen;
                way.push_back({child, childrenOf(child)});
                continue;
            }
            step.below = std::max(step.below, depths[child]);
            ++step.next;
        }
    }
    return deepest;
}

// version, widths, table, whether the two lists are missing, attributes, entries, whether there is
// a root, root or all items
void InducerTree::write(ObjectOutputStream* out) const {
    if (isCyclic())
        QEL_THROW(IllegalStateException, "InducerTree: a question leads back to itself");
    out->write(static_cast<signed char>(0));
    for (const short width : {contextLeft_, contextRight_, xwContextLeft_, xwContextRight_}) {
        out->write(width);
    }
    out->writeReference(table_);
    out->write(false);
    IndexMapper<unsigned short> attribs;
    IndexMapper<int> entries;
    mapIndices(attribs, entries);
    instMap_->saveAttribSubset(out, attribs.getInverse());
    table_->write(out, entries.getInverse(), false);
    out->write(root_ != INDEXNULL);
    const auto writeItem = [&](int i) {
        out->writeReference(getItem(i), this, std::cref(attribs), std::cref(entries));
    };
    if (root_ != INDEXNULL) {
        writeItem(root_);
        return;
    }
    out->write(getSize());
    map_.forEach(writeItem);
}

void InducerTree::mapIndices(IndexMapper<unsigned short>& attribs,
                             IndexMapper<int>& entries) const {
    attribs.clear();
    entries.clear();
    InducerTreeItem::Visited visited(16);
    if (root_ != INDEXNULL) {
        getItem(root_)->mapIndices(visited, this, attribs, entries);
    } else {
        map_.forEach([&](int i) { getItem(i)->mapIndices(visited, this, attribs, entries); });
    }
}

Ref<InducerTree> InducerTree::readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap,
                                               Modeler* modeler) {
    in->readByte();
    const short left = in->readShort();
    const short right = in->readShort();
    const Ref<InducerTree> tree(new InducerTree(instMap, modeler, left, right));
    tree->xwContextLeft_ = in->readShort();
    tree->xwContextRight_ = in->readShort();
    readNonNull<InducerTable, AbstractInstMap*, Modeler*>(in, tree->table_, instMap, modeler);
    if (tree->table_->getInstMap() != instMap || tree->table_->getModeler() != modeler) {
        QEL_THROW(IOException, "InducerTree: a table of another tree");
    }
    if (!instMap) QEL_THROW(IOException, "InducerTree: no unit inventory");
    IndexMapper<unsigned short> attribs;
    IndexMapper<int> entries;
    if (!in->readBoolean()) {
        Array<unsigned short> attribList;
        instMap->loadAttribSubset(in, attribList);
        attribs.assign(attribList);
        Array<int> entryList;
        tree->table_->read(in, entryList);
        entries.assign(entryList);
    }
    if (in->readBoolean()) {
        tree->root_ = readChild(in, tree.get(), attribs, entries);
    } else {
        for (int n = in->readCount(); n > 0; --n) readChild(in, tree.get(), attribs, entries);
    }
    const int depth = tree->getDepth();
    if (depth == INDEXNULL) QEL_THROW(IOException, "InducerTree: a question leads back to itself");
    // Limited, since counting and writing use recursion.
    if (depth > kMaxDepth) QEL_THROW(IOException, "InducerTree: too many questions on a way");
    tree->map_.minimizeCapacity();
    return tree;
}

Ref<InducerTreeIterator> InducerTree::begin() const { return new InducerTreeIterator(this, 0); }

Ref<InducerTreeIterator> InducerTree::root() const {
    if (root_ == INDEXNULL) {
        QEL_THROW(IndexOutOfBoundsException, "InducerTree::root no root node defined.");
    }
    return new InducerTreeIterator(this, root_);
}

Ref<InducerTreeIterator> InducerTree::find(const Context* context) const {
    return new InducerTreeIterator(this, findIndex(context));
}

Ref<InducerTreeIterator> InducerTree::find(const String& name) const {
    return new InducerTreeIterator(this, getIndex(name));
}

bool InducerTreeIterator::setIndex(int item) {
    if (!IndexIterator::setIndex(item)) return false;
    model_ = tree_->getItem(item)->getModel();
    return true;
}

String InducerTreeIterator::toString() const {
    return isNull() ? String("(null)") : tree_->toString(getIndex(), true);
}

bool InducerTreeIterator::advance(const Context* context) {
    if (isNull()) return false;
    if (!setIndex(tree_->getItem(getIndex())->advance(context, tree_->getInstMap().get()))) {
        return false;
    }
    model_ = tree_->getItem(getIndex())->getModel(context, tree_->getTable().get());
    return true;
}

int InducerTreeIterator::put(const Context* context, int model, float count) {
    return isNull() ? INDEXNULL
                    : tree_->getItem(getIndex())->put(context, model, count, tree_.get());
}

InducerTreeTable* InducerTreeIterator::table() const {
    return isNull() ? nullptr : dynamicCast<InducerTreeTable>(tree_->getItem(getIndex()));
}

int InducerTreeIterator::pruneTreeTable(float threshold) {
    InducerTreeTable* t = table();
    return t ? t->prune(threshold, tree_.get()) : 0;
}

void InducerTreeIterator::resetTreeTable() {
    if (InducerTreeTable* t = table()) t->reset();
}

}  // namespace QEL
