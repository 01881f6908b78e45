/*
 * Flattens a dictionary's search tree into one array of nodes linked from child to parent, and
 * gives the HMMs of a word by walking from its last sound to the root. What hmmX means depends on
 * the place of a node: inner sounds hold an HMM number, first and last sounds an item number of
 * the shared multiplexer copy. Building ends with the wildcard word, which adds an HMM and items
 * to that copy. A tree from a stream has to pass Checker first, because the walk follows the
 * stored numbers without testing them.
 */
#include "decoder/InactiveTrellisTree.h"

#include <algorithm>

#include "base/Log.h"
#include "decoder/TrellisTree.h"

namespace QEL {

void InactiveTrellisTree::constructFromHmmDict(HmmDict* hmmDict) {
    const Ref<TrellisTree> tree(new TrellisTree(hmmDict, ModelScore(1), ModelScore(1),
                                                ModelScore(0), ModelScore(0), ModelScore(1),
                                                nullptr));
    tree->putAll();
    const int wordN = hmmDict->dict->getSize();
    // With 100 words, 40 inner nodes and 10 roots, words take 0 to 99, inner nodes 100 to 139 and
    // roots 140 to 149.
    const int firstRoot = wordN + tree->nodes_.size();
    // Emptying the array first drops the nodes of an earlier call. A word with neither leaf nor
    // stub must keep INDEXNULL, which hasWord() tests for.
    nodes.resize(0);
    nodes.resize(firstRoot + tree->roots_.size());

    // Enters `parent` in all nodes of a chain of siblings and in all words of a chain of leaves.
    // Child numbers are shifted by wordN, while a leaf's entry is already its place in the array.
    const auto adopt = [&](int parent, int child, int leaf) {
        for (; child != INDEXNULL; child = tree->nodes_[child].nextSibling) {
            nodes[wordN + child].parentX = parent;
        }
        for (; leaf != INDEXNULL; leaf = tree->leafs_[leaf].nextLeaf) {
            nodes[tree->leafs_[leaf].entry].parentX = parent;
        }
    };
    for (int i = 0; i < tree->nodes_.size(); ++i) {
        const TrellisNode& node = tree->nodes_[i];
        nodes[wordN + i].hmmX =
            hmmDict->hmmMap->getIndex(node.hmm->getTopo().get(), node.hmm->getModels());
        adopt(wordN + i, node.firstChild, node.firstLeaf);
    }
    for (int i = 0; i < tree->roots_.size(); ++i) {
        const TrellisRoot& root = tree->roots_[i];
        nodes[firstRoot + i].hmmX = root.mpx;
        adopt(firstRoot + i, root.firstChild, root.firstLeaf);
    }
    for (const TrellisLeaf& leaf : tree->leafs_) nodes[leaf.entry].hmmX = leaf.mpx;
    // Stubs get no parent. From parentX being -1, getHmmArray() sees that the word has a single
    // sound, and looks up its item by both neighbours.
    for (const TrellisStub& stub : tree->stubs_) nodes[stub.entry].hmmX = stub.mpx;
    // Has to be set before the wildcard is handled, since hasWord() compares with it.
    wordNodeN = wordN;
    handleWildcardWord(hmmDict);
}

void InactiveTrellisTree::handleWildcardWord(HmmDict* hmmDict) {
    const Dict& dict = *hmmDict->dict;
    const int d = dict.findEntry("%wildcard");
    if (d == INDEXNULL) return;
    if (dict.getVariant(d) != INDEXNULL) {
        QEL_THROW(Exception, "NetworkDecoder can only handle 1 pron for %wildcard");
    }
    const Array<unsigned short> units = dict.getPron(d);
    if (units.size() != 1) QEL_THROW(Exception, "illegal multi-inst %wildcard pron");
    if (!hasWord(d)) return;

    Array<int> hmms;
    // Only the topology of the first HMM is used, so the wildcard can stand in as its own
    // neighbour here.
    hmmDict->getHmmArray(units[0], d, units[0], hmms);
    HmmMultiplexerCopy& copy = *hmmMultiplexerCopy;
    const Ref<Topo> topo = copy.hmmSet->at(hmms[0]).getTopo();
    *Log::getInfo() << "%wildcard using topo " << topo->name << "\n";
    // All states share one model number. With 3 states and 500 models, numbered 0 to 499, this
    // gives 500, 500, 500.
    const Array<int> models(static_cast<unsigned>(topo->getStateN()),
                            copy.hmmSet->getModeler()->getModelN());
    const int hmm = copy.hmmSet->put(topo.get(), models);
    // Adds an item that has the same value for all neighbours.
    const auto putItem = [&](int classN, int value) {
        // One entry more than there are classes, the same size that Checker expects of an item.
        const Array<int> perClass(static_cast<unsigned>(classN + 1), value);
        return copy.items.pushBack(HmmMultiplexerItem(perClass, HmmMultiplexerItem::KIND_LAST));
    };
    // The item for the right neighbour comes first, because the one for the left neighbour holds
    // its number. Whatever the neighbours are, the two lookups in getHmmArray() then end at the
    // same HMM.
    const int inner = putItem(copy.rightProjector->getClassN(), hmm);
    nodes[d].hmmX = putItem(copy.leftProjector->getClassN(), inner);
}

// The caller must make sure that hasWord(dictX) holds, as nothing is checked here. The HMMs are
// collected from the last sound to the first and reversed at the end.
void InactiveTrellisTree::getHmmArray(unsigned short leftUnit, int dictX, unsigned short rightUnit,
                                      Array<int>& out) const {
    out.resize(0);
    const Array<HmmMultiplexerItem>& items = hmmMultiplexerCopy->items;
    const int left = hmmMultiplexerCopy->leftProjector->entryOf(leftUnit);
    const int right = hmmMultiplexerCopy->rightProjector->entryOf(rightUnit);
    const InactiveTrellisTreeNode* node = &nodes[dictX];
    if (node->parentX == -1) {
        // A single sound depends on both neighbours: the left one selects an item, and the right
        // one selects the HMM in it.
        out.pushBack(items[items[node->hmmX].valueAt(left)].valueAt(right));
        return;
    }
    out.pushBack(items[node->hmmX].valueAt(right));
    // Stops at the root, whose hmmX is an item number and needs the left neighbour. In a word of
    // two sounds the parent is already the root, so nothing is added here.
    for (node = &nodes[node->parentX]; node->parentX != -1; node = &nodes[node->parentX]) {
        out.pushBack(node->hmmX);
    }
    out.pushBack(items[node->hmmX].valueAt(left));
    std::reverse(out.begin(), out.end());
}

bool InactiveTrellisTree::operator==(const InactiveTrellisTree& other) const {
    return hmmMultiplexerCopy == other.hmmMultiplexerCopy && instMap == other.instMap &&
           wordNodeN == other.wordNodeN && nodes == other.nodes;
}

// --- Stored form

// version, multiplexer, units, number of words, for each node its parent and its HMM
void InactiveTrellisTree::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(hmmMultiplexerCopy);
    out->writeReference(instMap);
    out->write(wordNodeN);
    out->write(nodes.size());
    for (const InactiveTrellisTreeNode& node : nodes) {
        out->write(node.parentX);
        out->write(node.hmmX);
    }
}

/// Checks whether the search can use a tree that was read from a file.
struct InactiveTrellisTree::Checker {
    explicit Checker(const InactiveTrellisTree& tree)
        : tree_(tree),
          copy_(*tree.hmmMultiplexerCopy),
          leftN_(copy_.leftProjector->getClassN() + 1),
          rightN_(copy_.rightProjector->getClassN() + 1) {
        // The lists are filled in order of dependence: HMMs, then items that hold HMMs, then items
        // that hold items.
        for (int h = 0; h < copy_.hmmSet->set().getHighWater(); ++h) {
            hmms_.pushBack(copy_.hmmSet->set().isLive(h) && hasAllModels(copy_.hmmSet->at(h)));
        }
        // Find out for which places in a word each item fits.
        for (const HmmMultiplexerItem& item : copy_.items) {
            const bool holdsHmms = hasAll(item, hmms_);
            lefts_.pushBack(holdsHmms && item.getEntryN() == leftN_);
            rights_.pushBack(holdsHmms && item.getEntryN() == rightN_);
        }
        // Needs a loop of its own, since an item may refer to one that comes later, and rights_
        // must be complete by then.
        for (const HmmMultiplexerItem& item : copy_.items) {
            singles_.pushBack(item.getEntryN() == leftN_ && hasAll(item, rights_));
        }
    }

    bool isSound() const {
        const int nodeN = tree_.nodes.size();
        if (tree_.wordNodeN < 0 || tree_.wordNodeN > nodeN) return false;
        for (int i = 0; i < nodeN; ++i) {
            if (!(i < tree_.wordNodeN ? isWord(tree_.nodes[i]) : isUnit(i))) return false;
        }
        return true;
    }

private:
    // Tests the range too, so numbers straight from the stream can be passed in.
    static bool has(const Array<bool>& set, int i) { return i >= 0 && i < set.size() && set[i]; }
    static bool hasAll(const HmmMultiplexerItem& item, const Array<bool>& set) {
        return std::all_of(item.getValues().begin(), item.getValues().end(),
                           [&](int value) { return has(set, value); });
    }
    static bool hasAllModels(const Hmm& hmm) {
        const int* end = hmm.getModels() + hmm.getStateN();
        return hmm.getStateN() > 0 && std::find(hmm.getModels(), end, INDEXNULL) == end;
    }

    bool isWord(const InactiveTrellisTreeNode& node) const {
        // An empty node is valid for a word that can't be recognised. Otherwise a word without
        // parent needs an item that leads to further items.
        if (node.parentX == -1) return node.hmmX == INDEXNULL || has(singles_, node.hmmX);
        return node.parentX >= tree_.wordNodeN && node.parentX < tree_.nodes.size() &&
               has(rights_, node.hmmX);
    }
    /// Whether node i is a valid first or inner sound. The parent of an inner sound must come
    /// before it, so that the way to the root ends.
    bool isUnit(int i) const {
        const InactiveTrellisTreeNode& node = tree_.nodes[i];
        if (node.parentX == -1) return has(lefts_, node.hmmX);
        // If words end at 100 and node 145 is a root, node 120 may have parent 110 or 145. A
        // circle of 120 and 121 fails, as 121 is neither before 120 nor a root.
        return node.parentX >= tree_.wordNodeN && node.parentX < tree_.nodes.size() &&
               (node.parentX < i || tree_.nodes[node.parentX].parentX == -1) &&
               has(hmms_, node.hmmX);
    }

    const InactiveTrellisTree& tree_;
    // Must stay ahead of leftN_ and rightN_, which are computed from it during initialisation.
    const HmmMultiplexerCopy& copy_;
    int leftN_;
    int rightN_;
    // By HMM number: whether it is live and has a model for each state.
    Array<bool> hmms_;
    // By item number, like the next two: whether the item gives an HMM for each left neighbour.
    Array<bool> lefts_;
    Array<bool> rights_;
    // Whether the item gives, for each left neighbour, an item that is in rights_.
    Array<bool> singles_;
};

InactiveTrellisTree::InactiveTrellisTree(ObjectInputStream* in) {
    const int version = in->readShort();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    readNonNull(in, hmmMultiplexerCopy);
    read(in, instMap);
    wordNodeN = in->readInt();
    detail::appendInSteps(nodes, in->readInt(), [&](int until) {
        while (nodes.size() < until) {
            // The parent is stored first although hmmX is the first member, so it has to be read
            // before the node is put together.
            const int parentX = in->readInt();
            nodes.pushBack({in->readInt(), parentX});
        }
    });
    if (!Checker(*this).isSound()) QEL_THROW(IOException, "InactiveTrellisTree: damaged tree");
}

}  // namespace QEL
