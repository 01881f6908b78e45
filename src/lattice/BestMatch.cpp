#include "base/Exception.h"
#include "base/Log.h"
#include "base/SimpleMatrix.h"
#include "base/Tokenizer.h"
#include "lattice/CnfNet.h"
#include "lattice/ReferenceWords.h"
#include "lattice/XLattice.h"

namespace QEL {

namespace {

constexpr int kNone = LatticeIndexNULL;

Array<unsigned int> wordsOf(const String& reference, const Vocab& vocab, const char* warningEnd) {
    const Array<String> words = Tokenizer::constructStringArray(reference);
    if (words.empty()) QEL_THROW(IllegalArgumentException, "Illegal reference transcription");
    Array<unsigned int> indices;
    for (const String& word : words) {
        indices.pushBack(
            detail::findWord(word, vocab, Log::getErr(), "WARNING: reference word '", warningEnd));
    }
    return indices;
}

/// How a node was reached with so many words of the text behind it. Without an arc it was reached
/// from itself, by leaving a word of the text out.
struct GraphCell {
    double cost = kUnreachableCost;
    int column = kNone;
    int arc = kNone;
};

/// Takes an arc, whose word may be left out, stand for the next word of the text, or be followed by
/// words that are missing.
void alignArc(const GraphCell* from, GraphCell* to, int arcX, unsigned int word,
              const Array<unsigned int>& reference) {
    double last = kUnreachableCost;
    for (int j = 0; j <= reference.size(); ++j) {
        GraphCell way{kUnreachableCost, -1, arcX};
        if (j > 0) {
            const double aligned = from[j - 1].cost + (word != reference[j - 1]);
            const double missing = last + 1;
            way = aligned <= missing ? GraphCell{aligned, j - 1, arcX}
                                     : GraphCell{missing, j - 1, kNone};
        }
        const double leftOut = from[j].cost + 1;
        if (way.cost > leftOut) way = {leftOut, j, arcX};
        last = way.cost;
        if (way.cost < to[j].cost) to[j] = way;
    }
}

enum Move { LeaveWordOut, Align, SkipSlot };

/// How a boundary between slots was reached with so many words of the text behind it.
struct NetCell {
    double cost = kUnreachableCost;
    int arc = kNone;
    Move move = Align;
};

}  // namespace

Ref<Hypo> XLattice::bestMatch(const String& reference, float weight, float wordPenalty,
                              float noisePenalty, float punctPenalty) const {
    const Ref<Hypo> hypo(new Hypo(dict.get()));
    if (nodes.empty()) return hypo;
    if (!isConnected()) {
        QEL_THROW(IllegalStateException,
                  "Not connected. Can not search this Lattice for best match");
    }
    const Array<unsigned int> words =
        wordsOf(reference, *dict->getVocab(), "' is not in the Lattice vocabulary\n");
    SimpleMatrix<GraphCell> cells(getNodeN(), words.size() + 1);
    for (int j = 0; j <= words.size(); ++j) {
        cells[0][j].cost = j;
        if (j > 0) cells[0][j].column = j - 1;
    }
    for (int i = 0; i < getNodeN(); ++i) {
        for (int arcX : nodes[i].outArcs) {
            if (arcX == LatticeIndexNULL || arcs[arcX].rightX == LatticeIndexNULL) continue;
            const XLatticeArc& arc = arcs[arcX];
            GraphCell* to = cells[arc.rightX];
            if (arc.isFiller) {
                for (int j = 0; j <= words.size(); ++j) {
                    if (cells[i][j].cost < to[j].cost) to[j] = {cells[i][j].cost, j, arcX};
                }
                continue;
            }
            alignArc(cells[i], to, arcX,
                     arc.hasWord() ? dict->getVocabIndex(arc.dictX) : VOCABINDEXNULL, words);
        }
    }
    hypo->finalCost = ModelScore(0);
    const XLatticePenalties penalties{wordPenalty, noisePenalty, punctPenalty};
    int column = words.size();
    for (int i = getNodeN() - 1; i > 0;) {
        while (column >= 0 && cells[i][column].arc == kNone) column = cells[i][column].column;
        if (column < 0) QEL_THROW(IllegalStateException, "Can not backtrace");
        const GraphCell& cell = cells[i][column];
        const XLatticeArc& arc = arcs[cell.arc];
        putInto(*hypo, arc, weight, penalties, ModelScore(1));
        i = arc.leftX;
        column = cell.column;
    }
    hypo->endsInLastFrame = true;
    return hypo;
}

Ref<Hypo> CnfNet::bestMatch(const String& reference) const {
    const Array<unsigned int> words =
        wordsOf(reference, *dict->getVocab(), "' is not in the CnfNet vocabulary\n");
    SimpleMatrix<NetCell> cells(nodes.size() + 1, words.size() + 1);
    for (int j = 0; j <= words.size(); ++j)
        cells[0][j] = {static_cast<double>(j), kNone, LeaveWordOut};
    for (int i = 1; i <= nodes.size(); ++i) {
        const Array<int>& slot = nodes[i - 1].arcXs;
        const bool isFree =
            std::any_of(slot.begin(), slot.end(), [&](int a) { return !getArc(a).isRealWord(); });
        const int* firstWord =
            std::find_if(slot.begin(), slot.end(), [&](int a) { return getArc(a).isRealWord(); });
        const auto findWord = [&](unsigned int word) {
            return std::find_if(slot.begin(), slot.end(), [&](int a) {
                const CnfNetArc& arc = getArc(a);
                return arc.isRealWord() && arc.dictX != LatticeIndexNULL &&
                       dict->getVocabIndex(arc.dictX) == word;
            });
        };
        double last = kUnreachableCost;
        for (int j = 0; j <= words.size(); ++j) {
            NetCell way;
            if (j > 0) {
                const double missing = last + 1;
                if (firstWord != slot.end()) {
                    const int* same = findWord(words[j - 1]);
                    const bool isSame = same != slot.end();
                    way = {cells[i - 1][j - 1].cost + !isSame, isSame ? *same : *firstWord, Align};
                }
                if (missing < way.cost) way = {missing, kNone, LeaveWordOut};
            }
            const double skipped = cells[i - 1][j].cost + !isFree;
            if (way.cost > skipped) way = {skipped, kNone, SkipSlot};
            cells[i][j] = way;
            last = way.cost;
        }
    }
    const Ref<Hypo> hypo(new Hypo(dict.get()));
    for (int i = nodes.size(), j = words.size(); i > 0 || j > 0;) {
        const NetCell& cell = cells[i][j];
        if (cell.arc != kNone) {
            const CnfNetArc& arc = getArc(cell.arc);
            hypo->put(arc.dictX, arc.isFiller, arc.fromX, arc.toX, ModelScore(0),
                      ModelScore(arc.post), ~0ULL, ModelScore(arc.post), arc.isAutoPunct);
        }
        if (cell.move != LeaveWordOut) --i;
        if (cell.move != SkipSlot) --j;
    }
    hypo->finalCost = ModelScore(0);
    hypo->endsInLastFrame = true;
    return hypo;
}

}  // namespace QEL
