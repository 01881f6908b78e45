/*
 * Stores lattices in an object stream, reads them back, and describes lattices and their iterators
 * as text. write and readParts must agree on the order and type of each value, since the stream
 * has no field names. read calls readParts, then checkStored, then nodeOrder, and empties the
 * graph if one of them fails, so later code can follow the stored indexes.
 */
#include <cmath>

#include "base/Exception.h"
#include "base/IndexMapper.h"
#include "base/StringBuffer.h"
#include "lattice/XLattice.h"
#include "lattice/XLatticeIterator.h"

namespace QEL {

namespace {

// Goes up when the layout changes. read turns down higher numbers, while readParts still knows
// streams from before 1, which lack isAutoPunct.
constexpr int kGraphVersion = 1;

const char* truthOf(bool x) { return x ? "T" : "F"; }

/// Throws for a stored graph that can't be walked.
void checkStored(const XLattice& graph) {
    // Accepts the mark for no node as well as a real index, as an arc may end nowhere.
    const auto isNodeOrNone = [&](int i) {
        return i == LatticeIndexNULL || (i >= 0 && i < graph.getNodeN());
    };
    for (const XLatticeNode& node : graph.nodes) {
        if (node.frameX < 0 || node.frameX >= kMaxLatticeFrameN) {
            QEL_THROW(IOException, "XLattice: impossible frame");
        }
    }
    for (const XLatticeArc& arc : graph.arcs) {
        // The index tests must come first, because the frames are looked up with these indexes.
        // The left node is required, the right one is not. Equal frames are allowed, so two nodes
        // of one frame with arcs both ways get through here, and read has to look for circles
        // itself.
        if (!isNodeOrNone(arc.leftX) || !isNodeOrNone(arc.rightX) ||
            arc.leftX == LatticeIndexNULL ||
            (arc.rightX != LatticeIndexNULL &&
             graph.nodes[arc.rightX].frameX < graph.nodes[arc.leftX].frameX)) {
            QEL_THROW(IOException, "XLattice: impossible arc");
        }
    }
    // Checks that each arc stands once in the list of its node, and in no other.
    const auto checkLists = [&](Array<int> XLatticeNode::*list, int XLatticeArc::*end) {
        Array<bool> isListed(static_cast<unsigned>(graph.getArcN()), false);
        for (int i = 0; i < graph.getNodeN(); ++i) {
            for (int a : graph.nodes[i].*list) {
                // The range is tested before a is used as an index. A second listing fails as
                // well, be it in the same list or in that of another node.
                if (a < 0 || a >= graph.getArcN() || isListed[a] || graph.arcs[a].*end != i) {
                    QEL_THROW(IOException, "XLattice: damaged arc list");
                }
                isListed[a] = true;
            }
        }
        for (int a = 0; a < graph.getArcN(); ++a) {
            // An arc may be missing from the lists only if it has no node at that end. As leftX
            // has been checked by now, this excuses only arcs without a right node.
            if (!isListed[a] && graph.arcs[a].*end != LatticeIndexNULL) {
                QEL_THROW(IOException, "XLattice: damaged arc list");
            }
        }
    };
    checkLists(&XLatticeNode::inArcs, &XLatticeArc::rightX);
    checkLists(&XLatticeNode::outArcs, &XLatticeArc::leftX);
}

}  // namespace

// version, the entries used, arcs, nodes, weights
void XLattice::write(ObjectOutputStream* out) const {
    // The entries have to be collected in a pass of their own, because the dictionary part stands
    // in the stream before the arcs that refer to it. The arcs then store their number within this
    // part instead of dictX.
    IndexMapper<int> words;
    for (const XLatticeArc& arc : arcs) words.put(arc.dictX);
    out->write(kGraphVersion);
    dict->saveSubset(out, words.getInverse());
    out->write(getArcN());
    for (const XLatticeArc& arc : arcs) {
        words.writeInt(out, arc.dictX);
        out->write(int{arc.wordN});
        out->write(arc.isFiller);
        // Single floats are stored as doubles, which loses nothing: readParts gets the same value
        // when it narrows them again.
        out->write(static_cast<double>(arc.score));
        out->write(static_cast<double>(arc.cost));
        out->write(static_cast<double>(arc.logpost));
        // These two follow from the graph, so readParts skips them. They still hold their place in
        // the layout.
        out->write(arc.getFromX(*this));
        out->write(arc.getToX(*this));
        out->write(arc.leftX);
        out->write(arc.rightX);
        out->write(arc.isAutoPunct);
    }
    out->write(getNodeN());
    for (const XLatticeNode& node : nodes) {
        out->write(node.frameX);
        out->write(node.alpha);
        out->write(node.beta);
        QEL::write(out, node.inArcs);
        QEL::write(out, node.outArcs);
    }
    out->write(static_cast<double>(lmWeight));
    out->write(static_cast<double>(lmPenalty));
    out->write(static_cast<double>(fillerPenalty));
    out->write(static_cast<double>(posteriorScale));
}

// The words of the stored arcs are matched to the given dictionary, which the new graph uses from
// then on.
Ref<XLattice> XLattice::readAndConstruct(ObjectInputStream* in, Dict* dict) {
    const Ref<XLattice> graph(new XLattice(dict));
    graph->read(in);
    return graph;
}

void XLattice::read(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version > kGraphVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    // readParts appends to both arrays, so what the graph held before must go first, or the stored
    // indexes would point to the wrong places.
    nodes.removeAllElements();
    arcs.removeAllElements();
    try {
        readParts(in, version);
        // The order matters: nodeOrder gets to see only a graph whose indexes and lists have been
        // checked. If it returns fewer nodes than there are, some of them lie on or behind a
        // circle and can't be put in order.
        checkStored(*this);
        if (nodeOrder().size() < getNodeN()) {
            QEL_THROW(IOException, "XLattice: arcs lead round in a circle");
        }
    } catch (...) {
        // Leaves no half graph, which couldn't be walked.
        nodes.removeAllElements();
        arcs.removeAllElements();
        // Passes on the same exception, so the caller still learns the cause.
        throw;
    }
}

void XLattice::readParts(ObjectInputStream* in, int version) {
    // Loading the subset tells which entries of this dictionary the stored numbers stand for. The
    // mapper needs them before the first arc is read.
    Array<int> entries;
    dict->loadSubset(in, entries);
    IndexMapper<int> words;
    words.assign(entries);
    const auto readSingle = [&] { return static_cast<float>(in->readDouble()); };
    // Arcs come before nodes, so their node numbers can't be checked yet. That waits for
    // checkStored, once both arrays are full.
    for (int n = in->readCount(); n > 0; --n) {
        XLatticeArc arc;
        arc.dictX = words.readInt(in);
        arc.wordN = static_cast<std::int8_t>(in->readInt());
        arc.isFiller = in->readBoolean();
        arc.score = readSingle();
        arc.cost = readSingle();
        arc.logpost = readSingle();
        // Reads past the two derived numbers that write puts here. Without these calls, leftX and
        // rightX would get their values.
        in->readInt();
        in->readInt();
        arc.leftX = in->readInt();
        arc.rightX = in->readInt();
        // A stream of version 0 has no such value, and reading one would shift all that follows.
        // The arc then keeps its default.
        if (version >= 1) arc.isAutoPunct = in->readBoolean();
        arcs.pushBack(arc);
    }
    for (int n = in->readCount(); n > 0; --n) {
        XLatticeNode node;
        node.frameX = in->readInt();
        node.alpha = in->readDouble();
        node.beta = in->readDouble();
        QEL::read(in, node.inArcs);
        QEL::read(in, node.outArcs);
        nodes.pushBack(std::move(node));
    }
    lmWeight = readSingle();
    lmPenalty = readSingle();
    fillerPenalty = readSingle();
    posteriorScale = readSingle();
}

// Puts each arc under its left node, by way of outArcs. The pieces of an arc begin with the quote
// that closes the attribute before, so the word can be left out: arcX="3" is then followed
// directly by dictX.
String XLattice::toString() const {
    StringBuffer text(256);
    text->append_("<XLattice arcN=\"%d\" nodeN=\"%d\" >\n", getArcN(), getNodeN());
    for (int i = 0; i < getNodeN(); ++i) {
        const XLatticeNode& node = nodes[i];
        text->append_("  <XLatticeNode nodeX=\"%d\" fanOut=\"%d\" alpha=\"%e\" beta=\"%e\">\n", i,
                      node.outArcs.size(), node.alpha, node.beta);
        for (int a : node.outArcs) {
            const XLatticeArc& arc = getArc(a);
            text->append_("    <XLatticeArc arcX=\"%d", a);
            if (arc.hasWord()) {
                text->append("\" word=\"");
                text->append(dict->getAt(arc.dictX)->getWord());
            }
            text->append_("\" dictX=\"%d\" leftX=\"%d\" rightX=\"%d\" fromX=\"%d\" toX=\"%d",
                          arc.dictX, arc.leftX, arc.rightX, arc.getFromX(*this), arc.getToX(*this));
            text->append_("\" score=\"%f\" cost=\"%f\" logpost=\"%f",
                          static_cast<double>(arc.score), static_cast<double>(arc.cost),
                          static_cast<double>(arc.logpost));
            text->append_("\" isFiller=\"%s\" isAutoPunct=\"%s\"/>\n", truthOf(arc.isFiller),
                          truthOf(arc.isAutoPunct));
        }
        text->append("  </XLatticeNode>\n");
    }
    text->append("</XLattice>\n");
    return text;
}

const XLatticeNode& XLatticeNodeIterator::getNode() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null.");
    return getMap()->getNode(getIndex());
}

String XLatticeNodeIterator::toString() const {
    // Fetched before any text is made, so an iterator that is null throws here.
    const int frameX = getNode().frameX;
    StringBuffer text;
    text->append_("<XLatticeNodeIterator nodeX=\"%d\" frameX=\"%d\" />\n", getIndex(), frameX);
    return text;
}

const XLatticeArc& XLatticeArcIterator::getArc() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null.");
    // The index of the iterator is a place in its list and not the number of an arc. With the list
    // 4, 9 and index 1, this gives arc 9.
    return graph_->getArc(list_[getIndex()]);
}

String XLatticeArcIterator::toString() const {
    const XLatticeArc& arc = getArc();
    // An arc may have no right node, and then there is no frame to look up.
    const int toFrameX =
        arc.rightX == LatticeIndexNULL ? LatticeIndexNULL : graph_->getNode(arc.rightX).frameX;
    StringBuffer text(256);
    text->append_("<XLatticeArcIterator wordX=\"%d\" word=\"", arc.dictX);
    text->append(getWord());
    text->append_("\" leftNodeX=\"%d\" rightNodeX=\"%d\" toFrameX=\"%d\" score=\"%f\" cost=\"%f",
                  arc.leftX, arc.rightX, toFrameX, static_cast<double>(arc.score),
                  static_cast<double>(arc.cost));
    // Shows the posterior itself, unlike XLattice::toString, which shows its log: a logpost of
    // -0.693 appears here as about 0.5.
    text->append_("\" penalty=\"%f\" post=\"%f\" />\n",
                  static_cast<double>(arc.getPenalty(graph_->getPenalties())),
                  std::exp(static_cast<double>(arc.logpost)));
    return text;
}

}  // namespace QEL
