/*
 * Holds a word graph in arrays whose elements refer to each other by index. Each frame heads a
 * chain of nodes, each node heads a chain of arcs, and removed elements form two further chains
 * from which `putNode` and `putArc` take before they let the arrays grow. `fanIn` counts the arcs
 * that lead to a node; `putArc` raises it, and `removeNode` lowers it to find what else has to go.
 * `write` numbers the live nodes afresh, and `read` builds the graph again through `putNode` and
 * `putArc`.
 */
#include "lattice/Lattice.h"

#include <vector>

#include "base/Exception.h"
#include "base/IndexMapper.h"
#include "base/StringBuffer.h"
#include "lattice/LatticeIterator.h"

namespace QEL {

namespace {

// Exact, as the divisor is a power of two: raw 640 becomes 2.5.
double stored(ModelScore x) { return x.raw() / 256.0; }
ModelScore readScore(ObjectInputStream* in) { return ModelScore(in->readDouble()); }

// Leaves the whole attribute out when the cost is `WORSTSCORE` or more. `name` has to bring the
// leading space and the opening quote; only the closing one is added here.
void appendCost(StringBuffer& text, const char* name, ModelScore cost) {
    if (cost >= WORSTSCORE) return;
    text->append(name);
    text->append(cost);
    text->append("\"");
}

}  // namespace

int Lattice::getNode(int frame, unsigned long long state, unsigned short inst, unsigned short final,
                     int autoPunctTokenIndex) const {
    // A frame behind the end is a normal question, since `putNode` asks before it makes the frame.
    // Negative frames must not get here.
    if (frame >= getFrameN()) return LatticeIndexNULL;
    int i = firstNodeOfFrame_[frame];
    for (; i != LatticeIndexNULL; i = nodes_[i].next) {
        const LatticeNode& node = nodes_[i];
        // These marks and the frame identify a node. Its cost isn't compared.
        if (node.state == state && node.inst == inst && node.final == final &&
            node.autoPunctTokenIndex == autoPunctTokenIndex) {
            break;
        }
    }
    return i;
}

// A known node is returned unchanged, with its cost and arcs. A new one has the cost `WORSTSCORE`,
// so nothing can end there until the caller sets another.
int Lattice::putNode(int frame, unsigned long long state, unsigned short inst, unsigned short final,
                     int autoPunctTokenIndex) {
    const int known = getNode(frame, state, inst, final, autoPunctTokenIndex);
    if (known != LatticeIndexNULL) return known;
    // Has to come before the node is built, which takes the head of the frame's chain as its
    // `next`. Frames that are skipped get empty chains: going from 3 frames to frame 6 adds 3 to
    // 6.
    if (frame >= getFrameN()) firstNodeOfFrame_.resize_(frame + 1, LatticeIndexNULL);
    const LatticeNode node{frame,
                           state,
                           inst,
                           final,
                           0,
                           autoPunctTokenIndex,
                           WORSTSCORE,
                           LatticeIndexNULL,
                           firstNodeOfFrame_[frame]};
    int i = freeNode_;
    if (i == LatticeIndexNULL) {
        i = nodes_.pushBack(node);
    } else {
        // The free chain runs through `next`, so it must be read before the node is overwritten.
        freeNode_ = nodes_[i].next;
        nodes_[i] = node;
    }
    return firstNodeOfFrame_[frame] = i;
}

int Lattice::putArc(int from, int word, bool isFiller, ModelScore score, ModelScore cost, int to,
                    bool isAutoPunct) {
    for (int a = nodes_[from].firstArc; a != LatticeIndexNULL; a = arcs_[a].next) {
        LatticeArc& arc = arcs_[a];
        if (arc.word != word || arc.isFiller != isFiller || arc.isAutoPunct != isAutoPunct ||
            arc.to != to) {
            continue;
        }
        // Lower is better, and the score alone decides; the cost goes with it. An arc with score
        // 20 and cost 5 gives way to one with 15 and 9. On a tie the old one stays.
        if (arc.score > score) {
            arc.score = score;
            arc.cost = cost;
        }
        return a;
    }
    const LatticeArc arc{word, isFiller, score, cost, to, isAutoPunct, nodes_[from].firstArc};
    int a = freeArc_;
    if (a == LatticeIndexNULL) {
        a = arcs_.pushBack(arc);
    } else {
        freeArc_ = arcs_[a].next;
        arcs_[a] = arc;
    }
    // Only for a new arc. Counting an equal one again would keep `fanIn` above 0 for ever, and
    // `removeNode` would never release the target.
    if (to != LatticeIndexNULL) ++nodes_[to].fanIn;
    return nodes_[from].firstArc = a;
}

// A removed node keeps its frame number but is no longer in that frame's chain, so searching the
// chain tells the two apart.
bool Lattice::isLive(int node) const {
    for (int i = firstNodeOfFrame_[nodes_[node].frame]; i != LatticeIndexNULL; i = nodes_[i].next) {
        if (i == node) return true;
    }
    return false;
}

void Lattice::unlink(int node) {
    // Points at the index that leads to the node, be it the head of the frame or the `next` of
    // another node, so the first node needs no special case. The node must be in the chain, or the
    // loop runs past its end.
    int* link = &firstNodeOfFrame_[nodes_[node].frame];
    while (*link != node) link = &nodes_[*link].next;
    *link = nodes_[node].next;
    // Makes a walk over the arcs of a removed node find none. The arcs themselves must have been
    // released before.
    nodes_[node].firstArc = LatticeIndexNULL;
    nodes_[node].next = freeNode_;
    freeNode_ = node;
}

bool Lattice::removeNode(int node) {
    // A removed node has a `fanIn` of 0 too. Without `isLive`, removing it twice would put it into
    // the free chain twice.
    if (nodes_[node].fanIn > 0 || !isLive(node)) return false;
    // An open node. Recursion would need as much stack as the utterance is long.
    struct Step {
        int node;
        int arc;  ///< The arc that is being removed.
    };
    std::vector<Step> steps{{node, nodes_[node].firstArc}};
    // Releases the current arc of the topmost node and moves on to the next one, which must be
    // read before `next` is used for the free chain.
    const auto finishArc = [&] {
        const int a = steps.back().arc;
        steps.back().arc = arcs_[a].next;
        arcs_[a].to = LatticeIndexNULL;
        arcs_[a].next = freeArc_;
        freeArc_ = a;
    };
    while (!steps.empty()) {
        // A copy, because `push_back` below may move the steps.
        const Step step = steps.back();
        if (step.arc == LatticeIndexNULL) {
            unlink(step.node);
            steps.pop_back();
            // The arc that led to the finished node is still the current one of the node below it,
            // and is released only now.
            if (!steps.empty()) finishArc();
            continue;
        }
        const int to = arcs_[step.arc].to;
        // The target goes only with its last arc. If A leads to B, B to C and D to C, removing A
        // takes B along, while C drops from 2 to 1 and stays.
        if (to != LatticeIndexNULL && --nodes_[to].fanIn <= 0) {
            nodes_[to].fanIn = 0;
            steps.push_back({to, nodes_[to].firstArc});
            continue;
        }
        finishArc();
    }
    return true;
}

// Gives `getFrameN()` when there is no node at all.
int Lattice::getStartFrameX() const {
    int frame = 0;
    while (frame < getFrameN() && firstNodeOfFrame_[frame] == LatticeIndexNULL) ++frame;
    return frame;
}

Ref<LatticeNodeIterator> Lattice::nodesAt(int frame) const {
    // Stricter than `getFirstNode`, which answers a frame behind the end with `LatticeIndexNULL`.
    // A valid frame without nodes gives an empty list.
    if (frame < 0 || frame >= getFrameN()) {
        QEL_THROW(IllegalArgumentException, "Frame index out of range.");
    }
    Array<int> list;
    for (int i = firstNodeOfFrame_[frame]; i != LatticeIndexNULL; i = nodes_[i].next) {
        list.pushBack(i);
    }
    return new LatticeNodeIterator(this, frame, std::move(list));
}

Ref<LatticeNodeIterator> Lattice::nodes(int node) const {
    if (node < 0 || node >= nodes_.size()) {
        QEL_THROW(IllegalArgumentException, "Node index out of range.");
    }
    return nodesAt(nodes_[node].frame);
}

Ref<LatticeArcIterator> Lattice::arcs(int node) const {
    if (node < 0 || node >= nodes_.size()) {
        QEL_THROW(IllegalArgumentException, "Node index out of range.");
    }
    Array<int> list;
    for (int a = nodes_[node].firstArc; a != LatticeIndexNULL; a = arcs_[a].next) list.pushBack(a);
    return new LatticeArcIterator(this, std::move(list));
}

// version, the entries used, nodes, arcs
void Lattice::write(ObjectOutputStream* out) const {
    IndexMapper<int> words;
    for (const LatticeArc& arc : arcs_) words.put(arc.word);
    // Removed nodes leave gaps in `nodes_`, so live ones are numbered in the order of this walk.
    // The same pass counts the arcs, as their number is stored ahead of them.
    IndexMapper<int> numbers;
    int arcN = 0;
    forEachNode([&](int i) {
        numbers.put(i);
        forEachArc(i, [&](const LatticeArc&) { ++arcN; });
    });
    out->write(kVersion);
    dict->saveSubset(out, words.getInverse());
    out->write(numbers.getInverse().size());
    forEachNode([&](int i) {
        const LatticeNode& node = nodes_[i];
        out->write(node.frame);
        out->write(node.state);
        out->write(int{node.inst});
        out->write(int{node.final});
        out->write(stored(node.cost));
        out->write(node.autoPunctTokenIndex);
    });
    out->write(arcN);
    // Arcs follow after all nodes, so that both ends are known when they are read. `fanIn` isn't
    // stored; `putArc` counts it anew.
    forEachNode([&](int i) {
        forEachArc(i, [&](const LatticeArc& arc) {
            numbers.writeInt(out, i);
            words.writeInt(out, arc.word);
            out->write(arc.isFiller);
            out->write(stored(arc.score));
            out->write(stored(arc.cost));
            numbers.writeInt(out, arc.to);
            out->write(arc.isAutoPunct);
        });
    });
}

Ref<Lattice> Lattice::readAndConstruct(ObjectInputStream* in, Dict* dict) {
    const Ref<Lattice> lattice(new Lattice(dict));
    lattice->read(in);
    return lattice;
}

void Lattice::read(ObjectInputStream* in) {
    // Version 0 has no punctuation fields. They must not be read then, or all that follows would
    // be out of step.
    const bool hasPunctuation = in->readInt() >= 1;
    Array<int> entries;
    dict->loadSubset(in, entries);
    IndexMapper<int> words;
    words.assign(entries);
    IndexMapper<int> numbers;
    for (int n = in->readCount(); n > 0; --n) {
        const int frame = in->readInt();
        // `putNode` uses the frame as an index and makes the array that long, so the limit has to
        // be checked first. The highest frame allowed is 16777215.
        if (frame < 0 || frame >= kMaxLatticeFrameN)
            QEL_THROW(IOException, "Lattice: impossible frame");
        const auto state = static_cast<unsigned long long>(in->readLong());
        const auto inst = static_cast<unsigned short>(in->readInt());
        const auto final = static_cast<unsigned short>(in->readInt());
        const ModelScore cost = readScore(in);
        // Only one argument reads from the stream. The others are read beforehand, since C++
        // doesn't fix the order in which arguments are evaluated.
        const int node =
            putNode(frame, state, inst, final, hasPunctuation ? in->readInt() : LatticeIndexNULL);
        nodes_[node].cost = cost;
        // Each stored node must take up a number, even if `putNode` found an equal one, or the
        // arcs would refer to the wrong nodes.
        numbers.append(node);
    }
    for (int n = in->readCount(); n > 0; --n) {
        const int from = numbers.readInt(in);
        const int word = words.readInt(in);
        const bool isFiller = in->readBoolean();
        const ModelScore score = readScore(in);
        const ModelScore cost = readScore(in);
        const int to = numbers.readInt(in);
        // An arc may stay within its frame or lead nowhere, but not go back: from frame 5 to 5
        // passes, from 5 to 4 throws.
        if (from == LatticeIndexNULL ||
            (to != LatticeIndexNULL && nodes_[to].frame < nodes_[from].frame)) {
            QEL_THROW(IOException, "Lattice: impossible arc");
        }
        putArc(from, word, isFiller, score, cost, to, hasPunctuation && in->readBoolean());
    }
    // Can be judged only when all arcs are there. The graph is emptied before the exception is
    // thrown.
    if (hasCircle()) {
        *this = Lattice(dict.get());
        QEL_THROW(IOException, "Lattice: arcs lead round in a circle");
    }
}

/// Whether some way runs in a circle. Only arcs within a frame can: time never goes back.
bool Lattice::hasCircle() const {
    // Leaves out arcs to later frames, which can't be part of a circle.
    const auto forEachNeighbour = [&](int node, auto f) {
        forEachArc(node, [&](const LatticeArc& arc) {
            if (arc.to != LatticeIndexNULL && nodes_[arc.to].frame == nodes_[node].frame) f(arc.to);
        });
    };
    Array<int> waitingFor;  // For each node, how many nodes before it are still to be visited.
    waitingFor.resize_(nodes_.size(), 0);
    forEachNode([&](int i) { forEachNeighbour(i, [&](int to) { ++waitingFor[to]; }); });
    Array<int> open;
    int leftN = 0;
    forEachNode([&](int i) {
        ++leftN;
        if (waitingFor[i] == 0) open.pushBack(i);
    });
    // Takes away nodes for which nothing is left to wait. What remains is on a circle or behind
    // one: with a to b, b to c and c to b, only a goes, and 2 of 3 are left.
    for (; !open.empty(); --leftN) {
        const int node = open.takeBack();
        forEachNeighbour(node, [&](int to) {
            if (--waitingFor[to] == 0) open.pushBack(to);
        });
    }
    return leftN > 0;
}

String Lattice::toString() const {
    StringBuffer text(256);
    // Both numbers include removed elements that haven't been used again.
    text->append_("<Lattice arcN=\"%d\" nodeN=\"%d\" >\n", arcs_.size(), nodes_.size());
    for (int frame = 0; frame < getFrameN(); ++frame) {
        if (firstNodeOfFrame_[frame] == LatticeIndexNULL) continue;
        const Ref<LatticeNodeIterator> node = nodesAt(frame);
        for (; !node->isNull(); node->next()) {
            text->append(node->toString());
            text->append("\n");
        }
    }
    text->append("</Lattice>");
    return text;
}

// Turns the position in the list into the node's number in the lattice: position 0 may be node 7.
int LatticeNodeIterator::getNodeIndex() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null.");
    return list_[getIndex()];
}

String LatticeNodeIterator::toString() const {
    if (isNull()) return "(null)";
    const LatticeNode& node = getNode();
    StringBuffer text;
    text->append_("<LatticeNode index=\"%d\" frame=\"%d\" state=\"%llx\" inst=\"%u\" final=\"%u\"",
                  getNodeIndex(), frame_, node.state, unsigned{node.inst}, unsigned{node.final});
    // Shown only for nodes that have such a token.
    if (node.autoPunctTokenIndex != LatticeIndexNULL) {
        text->append_(" autoPunctTokenIndex=\"%d\"", node.autoPunctTokenIndex);
    }
    appendCost(text, " cost=\"", node.cost);
    text->append(">\n");
    for (const Ref<LatticeArcIterator> arc = arcs(); !arc->isNull(); arc->next()) {
        text->append(arc->toString());
        text->append("\n");
    }
    text->append("</LatticeNode>");
    return text;
}

int LatticeArcIterator::getArcIndex() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null.");
    return list_[getIndex()];
}

String LatticeArcIterator::toString() const {
    if (isNull()) return "(null)";
    const LatticeArc& arc = getArc();
    const Dict& dict = *lattice_->dict;
    StringBuffer text("<LatticeArc word=\"");
    // An arc without a word gets an empty text, and its index is printed as -2147483647, the value
    // of `LatticeIndexNULL`. An arc that leads nowhere shows the same number in `to`.
    if (arc.word != LatticeIndexNULL) {
        text->append(dict.getVocab()->getWord(dict.getVocabIndex(arc.word)));
    }
    text->append_("\" index=\"%d\" isFiller=\"%s\" isAutoPunct=\"%s\"", arc.word,
                  arc.isFiller ? "T" : "F", arc.isAutoPunct ? "T" : "F");
    appendCost(text, " score=\"", arc.score);
    appendCost(text, " cost=\"", arc.cost);
    text->append_(" to=\"%d\"/>", arc.to);
    return text;
}

}  // namespace QEL
