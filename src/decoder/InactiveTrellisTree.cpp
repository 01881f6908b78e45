#include "decoder/InactiveTrellisTree.h"

#include <algorithm>

#include "base/Log.h"
#include "decoder/TrellisTree.h"

namespace QEL {

namespace {

constexpr short kVersion = 1;

}  // namespace

void InactiveTrellisTree::constructFromHmmDict(HmmDict* hmmDict) {
    const Ref<TrellisTree> tree(new TrellisTree(hmmDict, ModelScore(1), ModelScore(1),
                                                ModelScore(0), ModelScore(0), ModelScore(1),
                                                nullptr));
    tree->putAll();
    const int wordN = hmmDict->dict->getSize();
    const int firstRoot = wordN + tree->nodes_.size();
    nodes.resize(0);
    nodes.resize(firstRoot + tree->roots_.size());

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
    for (const TrellisStub& stub : tree->stubs_) nodes[stub.entry].hmmX = stub.mpx;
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
    hmmDict->getHmmArray(units[0], d, units[0], hmms);
    HmmMultiplexerCopy& copy = *hmmMultiplexerCopy;
    const Ref<Topo> topo = copy.hmmSet->at(hmms[0]).getTopo();
    *Log::getInfo() << "%wildcard using topo " << topo->name << "\n";
    const Array<int> models(static_cast<unsigned>(topo->getStateN()),
                            copy.hmmSet->getModeler()->getModelN());
    const int hmm = copy.hmmSet->put(topo.get(), models);
    // The same for all neighbours.
    const auto putItem = [&](int classN, int value) {
        const Array<int> perClass(static_cast<unsigned>(classN + 1), value);
        return copy.items.pushBack(HmmMultiplexerItem(perClass, HmmMultiplexerItem::KIND_LAST));
    };
    const int inner = putItem(copy.rightProjector->getClassN(), hmm);
    nodes[d].hmmX = putItem(copy.leftProjector->getClassN(), inner);
}

void InactiveTrellisTree::getHmmArray(unsigned short leftUnit, int dictX, unsigned short rightUnit,
                                      Array<int>& out) const {
    out.resize(0);
    const Array<HmmMultiplexerItem>& items = hmmMultiplexerCopy->items;
    const int left = hmmMultiplexerCopy->leftProjector->entryOf(leftUnit);
    const int right = hmmMultiplexerCopy->rightProjector->entryOf(rightUnit);
    const InactiveTrellisTreeNode* node = &nodes[dictX];
    if (node->parentX == -1) {
        out.pushBack(items[items[node->hmmX].valueAt(left)].valueAt(right));
        return;
    }
    out.pushBack(items[node->hmmX].valueAt(right));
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

/// Tells whether the search can follow a stored tree.
struct InactiveTrellisTree::Checker {
    explicit Checker(const InactiveTrellisTree& tree)
        : tree(tree),
          copy(*tree.hmmMultiplexerCopy),
          leftN(copy.leftProjector->getClassN() + 1),
          rightN(copy.rightProjector->getClassN() + 1) {
        for (int h = 0; h < copy.hmmSet->set().getHighWater(); ++h) {
            hmms.pushBack(copy.hmmSet->set().isLive(h) && hasAllModels(copy.hmmSet->at(h)));
        }
        // What each item can be used as.
        for (const HmmMultiplexerItem& item : copy.items) {
            const bool holdsHmms = hasAll(item, hmms);
            lefts.pushBack(holdsHmms && item.getEntryN() == leftN);
            rights.pushBack(holdsHmms && item.getEntryN() == rightN);
        }
        for (const HmmMultiplexerItem& item : copy.items) {
            singles.pushBack(item.getEntryN() == leftN && hasAll(item, rights));
        }
    }

    bool isSound() const {
        const int nodeN = tree.nodes.size();
        if (tree.wordNodeN < 0 || tree.wordNodeN > nodeN) return false;
        for (int i = 0; i < nodeN; ++i) {
            if (!(i < tree.wordNodeN ? isWord(tree.nodes[i]) : isUnit(i))) return false;
        }
        return true;
    }

private:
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
        if (node.parentX == -1) return node.hmmX == INDEXNULL || has(singles, node.hmmX);
        return node.parentX >= tree.wordNodeN && node.parentX < tree.nodes.size() &&
               has(rights, node.hmmX);
    }
    /// A parent inside of words comes first, so that walks end.
    bool isUnit(int i) const {
        const InactiveTrellisTreeNode& node = tree.nodes[i];
        if (node.parentX == -1) return has(lefts, node.hmmX);
        return node.parentX >= tree.wordNodeN && node.parentX < tree.nodes.size() &&
               (node.parentX < i || tree.nodes[node.parentX].parentX == -1) && has(hmms, node.hmmX);
    }

    const InactiveTrellisTree& tree;
    const HmmMultiplexerCopy& copy;
    int leftN;
    int rightN;
    Array<bool> hmms;
    Array<bool> lefts;
    Array<bool> rights;
    Array<bool> singles;
};

InactiveTrellisTree::InactiveTrellisTree(ObjectInputStream* in) {
    const int version = in->readShort();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    readNonNull(in, hmmMultiplexerCopy);
    read(in, instMap);
    wordNodeN = in->readInt();
    detail::appendInSteps(nodes, in->readInt(), [&](int until) {
        while (nodes.size() < until) {
            const int parentX = in->readInt();
            nodes.pushBack({in->readInt(), parentX});
        }
    });
    if (!Checker(*this).isSound()) QEL_THROW(IOException, "InactiveTrellisTree: damaged tree");
}

}  // namespace QEL
