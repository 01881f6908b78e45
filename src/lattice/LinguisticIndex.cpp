/*
 * Builds, joins, renumbers, prints and stores a list of positions, each with a frame and the
 * symbols possible there. An index comes from a text, from a CnfNet or from a stream. The first
 * two add a last position without symbols for the end frame, though a text without words gives no
 * positions at all. Symbols are numbers in the attached vocabulary, which is asked only when a
 * word is needed. The stream holds the numbers but not the vocabulary, so whoever reads it must
 * supply a fitting one.
 */
#include "lattice/LinguisticIndex.h"

#include <cmath>

#include "base/Exception.h"
#include "base/StringBuffer.h"
#include "base/Tokenizer.h"
#include "lattice/CnfNet.h"

namespace QEL {

namespace {

// The number of symbols at a position is stored in 16 bits.
constexpr int kMaxSymbolN = 0xFFFF;
constexpr int kNoSymbol = -1;

}  // namespace

LinguisticIndex::LinguisticIndex(const String& text, Vocab* vocabulary, int frameN)
    : vocabulary(vocabulary) {
    const Array<String> words = Tokenizer::constructStringArray(text);
    if (words.empty()) return;
    // The step stays a fraction: 10 frames over 4 words give 2.5, so the words begin at 0, 2.5, 5
    // and 7.5 before the conversion to int, and the end is at 10.
    const float step = static_cast<float>(frameN) / static_cast<float>(words.size());
    // Adds up steps, since multiplying would give other frames than stored indexes have.
    float frame = 0;
    for (const String& word : words) {
        LinguisticIndexNode node(saturate<int>(frame));
        node.arcs.pushBack(LinguisticIndexArc(static_cast<int>(vocabulary->getIndex(word)), 0));
        nodes.pushBack(std::move(node));
        frame += step;
    }
    nodes.pushBack(LinguisticIndexNode(saturate<int>(frame)));
}

LinguisticIndex::LinguisticIndex(const CnfNet* cnfNet) : vocabulary(cnfNet->dict->getVocab()) {
    nodes.ensureCapacity(static_cast<std::size_t>(cnfNet->getNodeN()) + 1);
    // Keeps the end of the last slot that had alternatives, for the closing position.
    int endFrame = 0;
    for (int i = 0; i < cnfNet->getNodeN(); ++i) {
        const Array<int>& slot = cnfNet->getNode(i).arcXs;
        LinguisticIndexNode node;
        if (!slot.empty()) {
            // The first alternative gives the times for the whole slot.
            node.frameX = cnfNet->getArc(slot[0]).fromX;
            endFrame = cnfNet->getArc(slot[0]).toX;
        }
        for (int a : slot) {
            const CnfNetArc& arc = cnfNet->getArc(a);
            const int symbol = arc.dictX == LatticeIndexNULL
                                   ? kNoSymbol
                                   : static_cast<int>(cnfNet->dict->getVocabIndex(arc.dictX));
            // A probability of 1 costs 0, one of 0.5 costs about 0.69, and 0 gives infinity.
            node.arcs.pushBack(LinguisticIndexArc(
                symbol, -static_cast<float>(std::log(static_cast<double>(arc.post)))));
        }
        nodes.pushBack(std::move(node));
    }
    nodes.pushBack(LinguisticIndexNode(endFrame));
}

String LinguisticIndex::wordOf(const LinguisticIndexArc& arc) const {
    if (!vocabulary) QEL_THROW(IllegalStateException, "LinguisticIndex without vocabulary");
    // Callers must sort out -1 beforehand, as the cast would make it the largest unsigned number.
    return vocabulary->getWord(static_cast<unsigned int>(arc.symbol));
}

String LinguisticIndex::getFirstBest() const {
    StringBuffer text;
    for (const LinguisticIndexNode& node : nodes) {
        // Goes by place and not by score: arcs[0] speaks for its position even if a later arc is
        // cheaper.
        if (node.arcs.empty() || node.arcs[0].symbol == kNoSymbol) continue;
        text->append(wordOf(node.arcs[0]));
        if (&node != &nodes.back()) text->append(" ");
    }
    return text;
}

void LinguisticIndex::appendIndex(const LinguisticIndex* other, int frameOffset) {
    const Array<LinguisticIndexNode> added = other->nodes;  // The other may be this one.
    // Lets a search pass from one index into the other.
    if (!nodes.empty()) nodes.back().arcs.pushBack(LinguisticIndexArc(kNoSymbol, 0));
    for (const LinguisticIndexNode& node : added) {
        nodes.pushBack(node);
        // Added as unsigned numbers, which wrap around, because signed overflow is undefined. With
        // an offset of 100, a position at frame 25 moves to 125.
        nodes.back().frameX = static_cast<int>(static_cast<unsigned int>(node.frameX) +
                                               static_cast<unsigned int>(frameOffset));
    }
}

// The new vocabulary stays extendable afterwards.
void LinguisticIndex::replaceVocab(Vocab* newVocabulary) {
    newVocabulary->setExtendable(true);
    // A copy, since it throws when a symbol has no word.
    Array<LinguisticIndexNode> changed = nodes;
    for (LinguisticIndexNode& node : changed) {
        for (LinguisticIndexArc& arc : node.arcs) {
            if (arc.symbol == kNoSymbol) continue;
            arc.symbol = static_cast<int>(newVocabulary->put(wordOf(arc)));
        }
    }
    nodes.swap(changed);
    // Must come after the loop, in which wordOf still looks up the old numbers in the old
    // vocabulary.
    vocabulary = newVocabulary;
}

String LinguisticIndex::toString() const {
    StringBuffer text("<LinguisticIndex>\n");
    for (int k = 0; k < nodes.size(); ++k) {
        text->append_("  <LinguisticIndexNode index=\"%d\" frameX=\"%d\">\n", k, nodes[k].frameX);
        for (const LinguisticIndexArc& arc : nodes[k].arcs) {
            text->append("    <LinguisticIndexArc symbol=\"");
            // Only real symbols need the vocabulary, so an index without one can be printed as
            // long as all its symbols are -1.
            text->append(arc.symbol == kNoSymbol ? String("-") : wordOf(arc));
            text->append_("\" score=\"%f\"/>\n", static_cast<double>(arc.score));
        }
        text->append("  </LinguisticIndexNode>\n");
    }
    text->append("</LinguisticIndex>\n");
    return text;
}

// version, positions with their symbols
void LinguisticIndex::write(ObjectOutputStream* out) const {
    // All positions are checked before the first byte goes out, so this error leaves no
    // half-written index in the stream.
    for (const LinguisticIndexNode& node : nodes) {
        if (node.arcs.size() > kMaxSymbolN) {
            QEL_THROW(IllegalStateException, "LinguisticIndex: too many symbols at one position");
        }
    }
    out->write(kVersion);
    out->write(nodes.size());
    for (const LinguisticIndexNode& node : nodes) {
        out->write(node.frameX);
        out->write(static_cast<unsigned short>(node.arcs.size()));
        for (const LinguisticIndexArc& arc : node.arcs) {
            out->write(arc.symbol);
            out->write(arc.score);
        }
    }
}

// Reads the fields in the order in which `write` puts them. A count of positions that is zero or
// negative gives an empty index.
Ref<LinguisticIndex> LinguisticIndex::readAndConstruct(ObjectInputStream* in, Vocab* vocabulary) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<LinguisticIndex> index(new LinguisticIndex(vocabulary));
    for (int n = in->readInt(); n > 0; --n) {
        LinguisticIndexNode node(in->readInt());
        // The cast keeps large counts positive: as a signed 16-bit number, 40000 would be -25536
        // and the loop would not run.
        for (int k = static_cast<unsigned short>(in->readShort()); k > 0; --k) {
            // Read on its own line, since the order in which arguments are evaluated is not fixed
            // and the score could be read first.
            const int symbol = in->readInt();
            node.arcs.pushBack(LinguisticIndexArc(symbol, in->readFloat()));
        }
        index->nodes.pushBack(std::move(node));
    }
    return index;
}

}  // namespace QEL
