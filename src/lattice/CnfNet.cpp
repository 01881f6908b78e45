#include "lattice/CnfNet.h"

#include "base/Exception.h"
#include "base/IndexMapper.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

char letter(bool x) { return x ? 'T' : 'F'; }

void appendArc(StringBuffer& text, int rank, const String& word, float posterior,
               const CnfNetArc& arc) {
    text->append_("<CnfNetArc rank=\"%d\" word=\"", rank);
    text->append(word);
    text->append_("\" posterior=\"%f\" fromX=\"%d\" toX=\"%d\"/>\n", static_cast<double>(posterior),
                  arc.fromX, arc.toX);
}

/// Throws for a stored network that can't be walked.
void checkStored(const CnfNet& net) {
    const auto isFrame = [](int x) { return x >= 0 && x < kMaxLatticeFrameN; };
    for (const CnfNetArc& arc : net.arcs) {
        const bool hasNoTime =
            arc.isEmpty && arc.fromX == LatticeIndexNULL && arc.toX == LatticeIndexNULL;
        if (!hasNoTime && !(isFrame(arc.fromX) && isFrame(arc.toX))) {
            QEL_THROW(IOException, "CnfNet: impossible frame");
        }
    }
    Array<bool> isListed(static_cast<unsigned>(net.arcs.size()), false);
    for (const CnfNetNode& node : net.nodes) {
        if (node.arcXs.empty()) QEL_THROW(IOException, "CnfNet: slot without alternatives");
        for (int a : node.arcXs) {
            if (a < 0 || a >= net.arcs.size() || isListed[a]) {
                QEL_THROW(IOException, "CnfNet: damaged slot");
            }
            isListed[a] = true;
        }
    }
}

}  // namespace

CnfNetArc CnfNetArc::makeEmpty(float post, int fromX, int toX) {
    CnfNetArc arc;
    arc.isFiller = true;
    arc.isEmpty = true;
    arc.post = arc.conf = post;
    arc.fromX = fromX;
    arc.toX = toX;
    return arc;
}

// --- Access

const CnfNetNode& CnfNet::getNode(int nodeX) const {
    if (nodeX < 0 || nodeX >= nodes.size()) {
        QEL_THROW(IllegalArgumentException, "Index out of bounds");
    }
    return nodes[nodeX];
}

const CnfNetArc& CnfNet::getArc(int arcX) const {
    if (arcX < 0 || arcX >= arcs.size()) QEL_THROW(IllegalArgumentException, "Index out of bounds");
    return arcs[arcX];
}

Ref<CnfNetNodeIterator> CnfNet::begin() const { return new CnfNetNodeIterator(this); }

String CnfNet::getWord(const CnfNetArc& arc) const {
    return arc.isEmpty ? String("-") : dict->getAt(arc.dictX)->getWord();
}

Array<unsigned short> CnfNet::unitsOf(int dictX) const {
    if (dict->canGetPron()) return dict->getPron(dictX);
    return {dict->getFirstInst(dictX), dict->getLastInst(dictX)};
}

const CnfNetNode& CnfNetNodeIterator::getNode() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null.");
    return getMap()->getNode(getIndex());
}

Ref<CnfNetArcIterator> CnfNetNodeIterator::begin() const { return new CnfNetArcIterator(this); }

String CnfNetNodeIterator::getWord(int rank) const { return getMap()->getWord(getArc(rank)); }

const CnfNetArc& CnfNetArcIterator::getArc() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is null.");
    return slot_->getArc(getIndex());
}

// --- Texts

String CnfNet::toString() const {
    StringBuffer text(256);
    text->append_("<CnfNet nodeN=\"%d\" arcN=\"%d\">\n", nodes.size(), arcs.size());
    for (int i = 0; i < nodes.size(); ++i) {
        text->append_("  <CnfNetNode nodeX=\"%d\" arcN=\"%d\">\n", i, nodes[i].arcXs.size());
        for (int a : nodes[i].arcXs) {
            const CnfNetArc& arc = getArc(a);
            text->append_("    <CnfNetArc arcX=\"%d\" word=\"", a);
            text->append(getWord(arc));
            text->append_("\" dictX=\"%d\" post=\"%f\" conf=\"%f\" score=\"%f\" cost=\"%f\"",
                          arc.dictX, static_cast<double>(arc.post), static_cast<double>(arc.conf),
                          static_cast<double>(arc.score), static_cast<double>(arc.cost));
            text->append_(" fromX=\"%d\" toX=\"%d\" isFiller=\"%c\" isAutoPunct=\"%c\"/>\n",
                          arc.fromX, arc.toX, letter(arc.isFiller), letter(arc.isAutoPunct));
        }
        text->append("  </CnfNetNode>\n");
    }
    text->append("</CnfNet>\n");
    return text;
}

String CnfNetNodeIterator::toString() const {
    const int arcN = getArcN();
    StringBuffer text(256);
    text->append_("<CnfNetNode nodeX=\"%d\" arcN=\"%d\">\n", getIndex(), arcN);
    for (int rank = 0; rank < arcN; ++rank) {
        text->append("  ");
        appendArc(text, rank, getWord(rank), getArc(rank).post, getArc(rank));
    }
    text->append("</CnfNetNode>\n");
    return text;
}

String CnfNetArcIterator::toString() const {
    const CnfNetArc& arc = getArc();
    StringBuffer text;
    appendArc(text, getIndex(), slot_->getWord(getIndex()), getPosterior().toFloat(), arc);
    return text;
}

// --- Streams

// version, the entries used, alternatives, slots
void CnfNet::write(ObjectOutputStream* out) const {
    IndexMapper<int> words;
    for (const CnfNetNode& node : nodes) {
        for (int a : node.arcXs) words.put(getArc(a).dictX);
    }
    out->write(kVersion);
    dict->saveSubset(out, words.getInverse());
    out->write(arcs.size());
    for (const CnfNetArc& arc : arcs) {
        words.writeInt(out, arc.dictX);
        out->write(arc.isFiller);
        out->write(arc.isEmpty);
        out->write(arc.post);
        out->write(arc.conf);
        out->write(arc.score);
        out->write(arc.cost);
        out->write(arc.fromX);
        out->write(arc.toX);
    }
    out->write(nodes.size());
    for (const CnfNetNode& node : nodes) QEL::write(out, node.arcXs);
}

Ref<CnfNet> CnfNet::readAndConstruct(ObjectInputStream* in, Dict* dict) {
    const int version = in->readInt();
    if (version > kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<CnfNet> net(new CnfNet(dict));
    Array<int> entries;
    dict->loadSubset(in, entries);
    IndexMapper<int> words;
    words.assign(entries);
    for (int n = in->readCount(); n > 0; --n) {
        CnfNetArc arc;
        arc.dictX = words.readInt(in);
        arc.isFiller = in->readBoolean();
        const bool isEmpty = in->readBoolean();
        if (version < 1) {
            arc.post = arc.conf = static_cast<float>(in->readDouble());
        } else {
            arc.post = in->readFloat();
            arc.conf = in->readFloat();
            arc.score = in->readFloat();
            arc.cost = in->readFloat();
        }
        arc.fromX = in->readInt();
        arc.toX = in->readInt();
        net->arcs.pushBack(isEmpty ? CnfNetArc::makeEmpty(arc.post, arc.fromX, arc.toX) : arc);
    }
    for (int n = in->readCount(); n > 0; --n) {
        CnfNetNode node;
        read(in, node.arcXs);
        net->nodes.pushBack(std::move(node));
    }
    checkStored(*net);
    return net;
}

}  // namespace QEL
