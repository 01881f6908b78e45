/*
 * Moves scored paths through the sounds of the words that may follow in one state of the grammar;
 * lower scores are better. `buildNodes` makes the roots, nodes, leaves and stubs from the
 * decoder's template, while the contexts of roots and stubs and the items of leaves wait for the
 * first path that needs them. In each frame the paths are pruned, evaluated and propagated, and
 * `GramDecTrellisTree::initiate` lets in the paths of words that have just ended. The `initiate`
 * methods of the elements report a first path, and on that report the element is listed as active,
 * so tokens and lists have to be cleared together.
 */
#include "decoder/GramDecTrellisTree.h"

#include <algorithm>

#include "decoder/GrammarDecoder.h"

namespace QEL {

namespace {

/// A node or an item of a leaf.
template <class Item>
Item* makeItem(const HmmSet& hmmSet, int hmmX, HeapManager& heap) {
    // An HMM of n states gets n + 1 tokens: one for each state and, at the end, one for the path
    // out of it. The constructor computes the same number for `tokenN`, so both have to agree.
    const Hmm& hmm = hmmSet.at(hmmX);
    return detail::makeWithTail<Item, TrellisToken>(heap, hmm.getStateN() + 1, &hmm);
}

GramDecLeaf* makeLeaf(const HmmMultiplexerItem& item, int dictX, ModelScore cost,
                      HeapManager& heap) {
    void* block = heap.malloc(sizeof(GramDecLeaf));
    return block ? new (block) GramDecLeaf(&item, dictX, cost) : nullptr;
}

void deallocate(GramDecLeaf* leaf, HeapManager& heap) {
    if (!leaf) return;
    for (GramDecLeafItem* item : leaf->leafItems()) detail::freeElement(item, heap);
    heap.free(leaf->items);
    detail::freeElement(leaf, heap);
}

/// Frees all elements below this one. This is a loop, since recursion would be as deep as words are
/// long.
void deallocateFollowers(const GramDecElement& element, HeapManager& heap) {
    const auto freeLeafs = [&](GramDecLeaf* leaf) {
        while (leaf) deallocate(std::exchange(leaf, leaf->nextSibling), heap);
    };
    freeLeafs(element.firstLeaf);
    for (GramDecNode* node = element.firstChild; node;) {
        freeLeafs(node->firstLeaf);
        GramDecNode* next = node->nextSibling;
        if (node->firstChild) {
            // Hangs the children in front of the remaining siblings, so the sibling chain itself
            // is the list of work. With siblings A, B and children C, D of A, the chain after A
            // becomes C, D, B.
            GramDecNode* last = node->firstChild;
            while (last->nextSibling) last = last->nextSibling;
            last->nextSibling = next;
            next = node->firstChild;
        }
        detail::freeElement(node, heap);
        node = next;
    }
}

void deallocate(GramDecRoot* root, HeapManager& heap) {
    deallocateFollowers(*root, heap);
    // The context nodes share the root's children and leaves, which are freed by now. Going
    // through their followers again would free blocks twice.
    for (GramDecNode* node : root->contextNodes()) detail::freeElement(node, heap);
    detail::freeElement(root, heap);
}

void deallocate(GramDecStub* stub, HeapManager& heap) {
    for (GramDecLeaf* leaf : stub->contextLeaves()) deallocate(leaf, heap);
    detail::freeElement(stub, heap);
}

}  // namespace

// --- Elements

bool GramDecLeafItem::initiate(const TrellisToken& token) {
    // Token 0 is the entrance of the HMM. The best path stays, and on a tie the earlier one. With
    // 50 in place, 40 replaces it, but the result is false, as the item had a path before.
    TrellisToken& first = tokens()[0];
    if (token.score >= first.score) return false;
    const bool isNew = !first.isReachable();
    first = {token.score, token.index()};
    return isNew;
}

ModelScore GramDecLeafItem::evaluate(const ScoreCache& cache) {
    const std::span<TrellisToken> row = tokens();
    return hmm->getTopo()->evaluate(hmm->getModels(), row.data(), static_cast<int>(row.size()),
                                    cache);
}

bool GramDecLeafItem::pruneAndRegisterModels(ScoreCache* cache, ModelScore threshold) {
    const std::span<TrellisToken> row = tokens();
    // Looks for the first token within the threshold. An unreached token ends the scan, so the
    // reached states have to lie together from state 0 on.
    std::size_t i = 0;
    while (i < row.size() && row[i].isReachable() && row[i].score > threshold) ++i;
    if (i == row.size() || !row[i].isReachable()) {
        deactivate();
        return false;
    }
    if (!cache) return true;
    const int* models = hmm->getModels();
    // Token 0 is reachable here, as the scan has passed it or stopped at it. The loop leaves out
    // the last token, the way out, which has no model: with 3 states there are 4 tokens, and s is
    // at most 2.
    cache->registerModel(models[0]);
    for (std::size_t s = 1; s + 1 < row.size() && row[s].isReachable(); ++s) {
        cache->registerModel(models[s]);
    }
    return true;
}

void GramDecLeafItem::deactivate() { std::ranges::fill(tokens(), TrellisToken()); }

TrellisToken GramDecLeafItem::getBestTokenWithoutFsmScore() const {
    // Without the last token, the path out of the HMM. At least one state must be left, since the
    // result of the search is dereferenced.
    const std::span<const TrellisToken> states = tokens().first(tokens().size() - 1);
    return *std::ranges::min_element(states, {}, &TrellisToken::score);
}

void GramDecElement::appendNode(GramDecNode* node) {
    node->nextSibling = firstChild;
    firstChild = node;
}

void GramDecElement::appendLeaf(GramDecLeaf* leaf) {
    leaf->nextSibling = firstLeaf;
    firstLeaf = leaf;
}

void GramDecNode::propagate(GrammarDecoder& decoder, GramDecTrellisTree& tree,
                            ModelScore threshold) {
    const TrellisToken& exit = tokens().back();
    if (exit.score >= threshold) return;
    for (GramDecNode* child = firstChild; child; child = child->nextSibling) {
        // The caller is still looping over `activeNodes`, so new nodes wait in `newNodes`. Context
        // nodes of one root can lead to the same child; the best path wins, and the child is
        // listed once.
        if (child->initiate(exit)) tree.newNodes.pushBack(child);
    }
    for (GramDecLeaf* leaf = firstLeaf; leaf; leaf = leaf->nextSibling) {
        if (leaf->initiate(decoder, tree, exit, threshold)) tree.activeLeaves.pushBack(leaf);
    }
}

GramDecNode* GramDecRoot::getNodeForContext(const HmmMultiplexerCopy& copy, int leftClass,
                                            HeapManager& heap) {
    // Classes with the same slot share a node: with class slots 0, 1, 0, the left classes 0 and 2
    // both get node 0. When the heap is full the slot stays null, and the next call tries again.
    GramDecNode*& node = contextNodes()[item->getClassSlots()[leftClass]];
    if (node) return node;
    node = makeItem<GramDecNode>(*copy.hmmSet, item->valueAt(leftClass), heap);
    if (!node) return nullptr;
    // Copies the heads of the root's chains. A node appended to the root later wouldn't be seen
    // from here, so the tree has to be complete before a path enters it.
    node->firstChild = firstChild;
    node->firstLeaf = firstLeaf;
    return node;
}

GramDecLeaf* GramDecStub::getLeafForContext(const HmmMultiplexerCopy& copy, int leftClass,
                                            HeapManager& heap) {
    GramDecLeaf*& leaf = contextLeaves()[item->getClassSlots()[leftClass]];
    // The choice takes two steps: the left class picks a multiplexer item here, and the class of
    // the next sound picks an HMM from it in `allocLeafItemsForTargetState`.
    if (!leaf) leaf = makeLeaf(copy.items[item->valueAt(leftClass)], dictX, cost, heap);
    return leaf;
}

bool GramDecLeaf::initiate(GrammarDecoder& decoder, const GramDecTrellisTree& tree,
                           const TrellisToken& token, ModelScore threshold) {
    // The cost is added first, so that it counts in the pruning: a path of 100 with a cost of 20
    // is refused at a threshold of 110.
    const TrellisToken entered{sumOf(token.score, cost), token.index()};
    if (entered.score > threshold || !entered.isReachable()) return false;
    if (!itemsComplete) {
        // Ends up false when the heap had no room for some item. Then the next path into the leaf
        // tries again, and the items that exist are kept.
        itemsComplete = true;
        // Uses `leafArcs_` and not `expandArcs_`, because `GrammarDecoder::expand` may be looping
        // over the latter when a stub's leaf is entered.
        for (const WordArc& arc : decoder.copyArcs(tree.state, dictX, decoder.leafArcs_)) {
            itemsComplete &= allocLeafItemsForTargetState(decoder, arc.target, decoder.getHeap());
        }
    }
    const bool wasActive = isActive();
    bool hasNew = false;
    // The same path goes into each item, since the next sound isn't known yet. `|=` doesn't stop
    // at the first success. A leaf that was active before returns false, so it isn't listed twice.
    for (GramDecLeafItem* item : leafItems()) hasNew |= item && item->initiate(entered);
    return hasNew && !wasActive;
}

bool GramDecLeaf::allocLeafItemsForTargetState(GrammarDecoder& decoder, unsigned long long target,
                                               HeapManager& heap) {
    if (!items) {
        const auto n = static_cast<std::size_t>(item->getValues().size());
        items = static_cast<GramDecLeafItem**>(heap.malloc(n * sizeof(GramDecLeafItem*)));
        if (!items) return false;
        std::fill_n(items, n, nullptr);
    }
    const HmmSet& hmmSet = *decoder.getCopy().hmmSet;
    for (unsigned short c : decoder.fsmTrellis_->lookAhead(target).classes) {
        GramDecLeafItem*& made = leafItems()[item->getClassSlots()[c]];
        if (!made) made = makeItem<GramDecLeafItem>(hmmSet, item->valueAt(c), heap);
        if (!made) return false;
    }
    return true;
}

void GramDecLeaf::extractOverflowTokens(TrellisToken* out) const {
    // Steps on for missing items too, so that position s of `out` belongs to slot s; tokens there
    // stay as the caller has set them. `out` needs room for all slots.
    for (const GramDecLeafItem* item : leafItems()) {
        if (item) *out = {item->tokens().back().score, item->tokens().back().index()};
        ++out;
    }
}

void GramDecLeaf::deactivate() {
    for (GramDecLeafItem* item : leafItems()) {
        if (item) item->deactivate();
    }
}

bool GramDecLeaf::isActive() const {
    return std::ranges::any_of(leafItems(),
                               [](const auto* item) { return item && item->isActive(); });
}

bool GramDecLeaf::hasLeafItems() const {
    return std::ranges::any_of(leafItems(), [](const auto* item) { return item != nullptr; });
}

TrellisToken GramDecLeaf::getBestTokenWithoutFsmScore() const {
    TrellisToken best;
    for (const GramDecLeafItem* item : leafItems()) {
        if (!item) continue;
        const TrellisToken token = item->getBestTokenWithoutFsmScore();
        if (token.score < best.score) best = token;
    }
    best.score = sumOf(best.score, -cost);
    return best;
}

// --- Word ends of a frame

void GramDecExpandCandidates::clear() {
    heap.clear();
    bestScore = WORSTSCORE;
}

void GramDecExpandCandidates::offer(const GramDecExpandCandidate& candidate) {
    if (candidate.score < bestScore) {
        bestScore = candidate.score;
    } else if (candidate.score > sumOf(bestScore, wordBeamWidth)) {
        return;
    }
    // Keeps the `topN` best with the worst of them on top. With `topN` 2 and a beam of 50, the
    // offers 100, 130, 160 and 120 leave 100 and 120: 160 is beyond 150, and 120 pushes out 130.
    if (heap.size() < topN) {
        heap.push(candidate);
    } else if (candidate < heap.top()) {
        heap.replaceTop(candidate);
    }
}

ModelScore GramDecExpandCandidates::getExpandBeam() const {
    // The heap mustn't be empty. With 100 and 120 kept and a beam of 50, the result is 120, not
    // 150.
    return min(sumOf(bestScore, wordBeamWidth), heap.top().score);
}

// --- Building a tree

void GramDecElementMap::start(int nodeN) {
    if (slots_.size() != nodeN) {
        slots_.resize(0);
        slots_.resize(nodeN);
    }
    // Outdates all slots at once. The first tree gets stamp 1, which differs from the 0 of a new
    // slot.
    ++stamp_;
    if (others_.getSize() > 0) others_.removeAllElements();
}

bool GramDecElementMap::mark(int node) {
    if (slots_[node].stamp == stamp_) return false;
    at(node);
    return true;
}

GramDecElement*& GramDecElementMap::operator()(int node, int rightClass) {
    const LongPair key{node, rightClass};
    const int known = others_.getIndex(key);
    return others_.valueAt(known != others_.none ? known : others_.put(key, nullptr));
}

GramDecTrellisTree::~GramDecTrellisTree() {
    for (CustomAllocPtr<GramDecRoot>& root : roots) deallocate(root.release(), heap_);
    for (CustomAllocPtr<GramDecStub>& stub : stubs) deallocate(stub.release(), heap_);
}

bool GramDecTrellisTree::buildNodes(GrammarDecoder& decoder) {
    const Dict& dict = *decoder.dict_;
    decoder.elementMap_.start(decoder.inactiveTree_->nodes.size());
    const Ref<FsmArcIterator> arc = decoder.searchedFsm_->arcs(state);
    for (bool more = arc->begin(); more; more = arc->nextArc(false)) {
        if (arc->cost >= WORSTSCORE) continue;
        for (int d = dict.getDictIndex(arc->inpLabel); d != INDEXNULL; d = dict.getVariant(d)) {
            if (!buildNodesForDictX(decoder, d, decoder.costOnArc(d, arc->cost))) return false;
        }
    }
    for (int d : decoder.fillerDictXs_) {
        if (!buildNodesForDictX(decoder, d, decoder.costAsFiller(d))) return false;
    }
    return true;
}

bool GramDecTrellisTree::buildNodesForDictX(GrammarDecoder& decoder, int dictX, ModelScore cost) {
    const InactiveTrellisTree& all = *decoder.inactiveTree_;
    if (!all.hasWord(dictX) || cost >= WORSTSCORE) return true;
    const HmmMultiplexerCopy& copy = *all.hmmMultiplexerCopy;
    const int rightClass = copy.rightProjector->entryOf(decoder.dict_->getFirstInst(dictX));
    const InactiveTrellisTreeNode& word = all.nodes[dictX];
    const HmmMultiplexerItem* item = &copy.items[word.hmmX];
    if (word.parentX == -1) {
        auto* stub = detail::makeWithTail<GramDecStub, GramDecLeaf*>(
            heap_, item->getValues().size(), item, dictX, cost, rightClass);
        if (stub) stubs.pushBack(CustomAllocPtr<GramDecStub>(stub));
        return stub != nullptr;
    }
    GramDecElementMap& elements = decoder.elementMap_;
    // A word that has its leaf already, from another arc or as a filler, gets no second one, and
    // the leaf keeps the first cost. `GrammarDecoder::expandLeafForState` puts in the cost of each
    // arc later.
    if (!elements.mark(dictX)) return true;

    Array<int>& path = elements.path;
    path.resize(0);
    for (int n = word.parentX; n != -1; n = all.nodes[n].parentX) path.pushBack(n);
    // Words below one root can begin with different classes of sounds, as seen from the word
    // before.
    const auto* root = static_cast<const GramDecRoot*>(elements(path.back()));
    // The first class seen for a root uses the plain array, other classes the map with node and
    // class as key. If the root was made for class 3, a word with class 5 gets a second root and
    // its own nodes below.
    const bool isOther = root && root->rightClass != rightClass;
    GramDecElement* parent = nullptr;
    for (int i = path.size() - 1; i >= 0; --i) {
        const int n = path[i];
        GramDecElement*& element = isOther ? elements(n, rightClass) : elements(n);
        // No parent means that this is the first sound. Its `hmmX` numbers a multiplexer item,
        // while that of the sounds after it numbers an HMM.
        if (!element && !parent) {
            element = makeRoot(&copy.items[all.nodes[n].hmmX], rightClass);
        } else if (!element) {
            GramDecNode* node = makeItem<GramDecNode>(*copy.hmmSet, all.nodes[n].hmmX, heap_);
            if (node) parent->appendNode(node);
            element = node;
        }
        if (!element) return false;
        parent = element;
    }
    GramDecLeaf* leaf = makeLeaf(*item, dictX, cost, heap_);
    if (leaf) parent->appendLeaf(leaf);
    return leaf != nullptr;
}

GramDecElement* GramDecTrellisTree::makeRoot(const HmmMultiplexerItem* item, int rightClass) {
    auto* root = detail::makeWithTail<GramDecRoot, GramDecNode*>(heap_, item->getValues().size(),
                                                                 item, rightClass);
    if (root) roots.pushBack(CustomAllocPtr<GramDecRoot>(root));
    return root;
}

// --- The search

void GramDecTrellisTree::initiate(GrammarDecoder& decoder, const HmmMultiplexerItem& item,
                                  const TrellisToken* tokens, std::uint32_t linkIndex,
                                  int leftClass, ModelScore threshold) {
    idleFrames = 0;
    const HmmMultiplexerCopy& copy = decoder.getCopy();
    const Array<unsigned short>& slots = item.getClassSlots();
    for (CustomAllocPtr<GramDecRoot>& root : roots) {
        // Takes the ended word's path for the class with which this root begins. The new path
        // refers to that word by `linkIndex`, not by the token's old index; this chains the words
        // for the way back.
        const TrellisToken entered{tokens[slots[root->rightClass]].score, linkIndex};
        if (entered.score >= threshold) continue;
        GramDecNode* node = root->getNodeForContext(copy, leftClass, heap_);
        if (!node) return;
        if (node->initiate(entered)) activeNodes.pushBack(node);
    }
    for (CustomAllocPtr<GramDecStub>& stub : stubs) {
        const TrellisToken entered{tokens[slots[stub->rightClass]].score, linkIndex};
        if (entered.score >= threshold) continue;
        GramDecLeaf* leaf = stub->getLeafForContext(copy, leftClass, heap_);
        if (leaf && leaf->initiate(decoder, *this, entered, threshold)) activeLeaves.pushBack(leaf);
    }
}

void GramDecTrellisTree::pruneAndRegisterModels(ScoreCache* cache, ModelScore threshold) {
    detail::keepIf(activeNodes, [&](GramDecNode* node) {
        return node->pruneAndRegisterModels(cache, threshold);
    });
    detail::keepIf(activeLeaves, [&](GramDecLeaf* leaf) {
        bool survives = false;
        for (GramDecLeafItem* item : leaf->leafItems()) {
            survives |= item && item->pruneAndRegisterModels(cache, threshold);
        }
        return survives;
    });
}

ModelScore GramDecTrellisTree::normalizeAndEvaluate(const ScoreCache& cache,
                                                    GramDecExpandCandidates& candidates) {
    ModelScore best = WORSTSCORE;
    bestNode = nullptr;
    bestLeaf = nullptr;
    for (GramDecNode* node : activeNodes) {
        const ModelScore score = node->evaluate(cache);
        if (score >= best) continue;
        best = score;
        bestNode = node;
    }
    for (GramDecLeaf* leaf : activeLeaves) {
        ModelScore exit = WORSTSCORE;
        for (GramDecLeafItem* item : leaf->leafItems()) {
            if (!item || !item->isActive()) continue;
            const ModelScore score = item->evaluate(cache);
            exit = min(exit, item->tokens().back().score);
            if (score >= best) continue;
            best = score;
            // At most one of `bestNode` and `bestLeaf` is set. The nodes were compared first, so
            // only this loop has to take back an earlier choice.
            bestNode = nullptr;
            bestLeaf = leaf;
        }
        if (exit < WORSTSCORE) candidates.offer({exit, leaf, this});
    }
    return best;
}

void GramDecTrellisTree::propagate(GrammarDecoder& decoder, ModelScore threshold) {
    for (GramDecNode* node : activeNodes) node->propagate(decoder, *this, threshold);
    // Added after the loop, since a push could move the list while it is being read.
    for (GramDecNode* node : newNodes) activeNodes.pushBack(node);
    newNodes.resize(0);
}

void GramDecTrellisTree::deactivate() {
    // If a node kept its paths but left the list, `initiate` wouldn't report it as new, and it
    // wouldn't be listed again.
    for (GramDecNode* node : activeNodes) node->deactivate();
    for (GramDecLeaf* leaf : activeLeaves) leaf->deactivate();
    activeNodes.resize(0);
    activeLeaves.resize(0);
}

// --- Texts

void printTokens(IWriter* writer, const TrellisToken* tokens, int n) {
    for (int i = 0; i < n; ++i) {
        if (tokens[i].isReachable()) {
            *writer << tokens[i].score.toFloat() << " ";
        } else {
            *writer << "~";
        }
    }
}

void printHmm(IWriter* writer, HmmSet* hmmSet, const Hmm* hmm) {
    const ModelerFeature& modeler = *hmmSet->getModeler();
    for (int s = 0; s < hmm->getStateN(); ++s) {
        const int model = hmm->getModels()[s];
        *writer << (model < modeler.getModelN() ? modeler.nameOf(model) : String("%wildcard"));
    }
}

namespace {

void printItem(IWriter* writer, HmmSet* hmmSet, const char* name, const GramDecLeafItem& item) {
    *writer << "  " << name << " ";
    printHmm(writer, hmmSet, item.hmm);
    *writer << " ";
    printTokens(writer, item.tokens().data(), item.tokenN);
}

/// Writes the elements that aren't null, each after `name` and its number.
template <class T>
void printSlots(IWriter* writer, HmmSet* hmmSet, const char* name, std::span<T*> slots) {
    for (std::size_t s = 0; s < slots.size(); ++s) {
        if (!slots[s]) continue;
        *writer << "\n" << name << static_cast<int>(s) << " ";
        slots[s]->print(writer, hmmSet);
    }
    *writer << "\n";
}

}  // namespace

void GramDecLeafItem::print(IWriter* writer, HmmSet* hmmSet) const {
    printItem(writer, hmmSet, "leafItem", *this);
}

void GramDecNode::print(IWriter* writer, HmmSet* hmmSet) const {
    printItem(writer, hmmSet, "node", *this);
    *writer << "\n";
}

void GramDecLeaf::print(IWriter* writer, HmmSet* hmmSet) const {
    printSlots(writer, hmmSet, "slot", leafItems());
}

void GramDecRoot::print(IWriter* writer, HmmSet* hmmSet) const {
    printSlots(writer, hmmSet, "rootslot", contextNodes());
}

void GramDecStub::print(IWriter* writer, HmmSet* hmmSet) const {
    printSlots(writer, hmmSet, "stubslot", contextLeaves());
}

void GramDecTrellisTree::print(IWriter* writer, HmmSet* hmmSet) const {
    for (const GramDecNode* node : activeNodes) node->print(writer, hmmSet);
    for (const GramDecLeaf* leaf : activeLeaves) leaf->print(writer, hmmSet);
}

}  // namespace QEL
