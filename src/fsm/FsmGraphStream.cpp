/*
 * Writes a graph to an object stream, reads it back and prints it as tagged text. Arcs are stored
 * with their words instead of their label numbers, so a graph can be read with a vocabulary that
 * numbers the words differently. write() and read() go through the same fields in the same order,
 * so a change to one needs the same change to the other. read() adds to what the graph already
 * holds, while readAndConstruct() starts from an empty one.
 */
#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/StringBuffer.h"
#include "fsm/FsmGraph.h"
#include "fsm/FsmWalk.h"

namespace QEL {

namespace {

constexpr int kGraphVersion = 1;
constexpr int kStoreVersion = 6;
constexpr int kStoreVersion32 = 5;  // In this version, states have numbers of 32 bits.
// Stands in the stream for the exit cost of a state that is not final. read() depends on it not
// being below WORSTSCORE once it is a ModelScore, or such states would come back as final.
constexpr float kNotFinal = 1e19f;

}  // namespace

void FsmGraph::registerClassForDeserialization() { registerReader<FsmGraph>(); }

// version, store version, initial state, states: number, exit cost, arcs: input word, output word
// when there is one, cost, target
void FsmGraph::write(ObjectOutputStream* out) const {
    const auto inputWord = [&](const FsmGraphArc& arc) {
        if (!inputVocab_) QEL_THROW(IllegalStateException, "FsmGraph::write No input Vocab.");
        return inputVocab_->getWord(arc.inpLabel);
    };
    const auto outputWord = [&](const FsmGraphArc& arc) {
        if (!outputVocab_) QEL_THROW(IllegalStateException, "FsmGraph::write No output Vocab.");
        return outputVocab_->getWord(arc.outLabel);
    };
    // Looks for what can't be stored before writing anything, since the stream may replace an older
    // file.
    for (const Array<FsmGraphArc>& list : graph.arcs) {
        // Runs the same lambdas as the writing loop below and drops their words, because only
        // their exceptions matter here. A graph without arcs passes even when it has no
        // vocabularies.
        for (const FsmGraphArc& arc : list) {
            inputWord(arc);
            if (arc.outLabel != VOCABINDEXNULL) outputWord(arc);
        }
    }

    out->write(kGraphVersion);
    out->write(kStoreVersion);
    out->write(graph.initial);
    out->write(graph.size());
    for (unsigned int i = 0; i < graph.size(); ++i) {
        out->write(graph.states.keyAt(i));
        out->write(graph.costs[i] < WORSTSCORE ? graph.costs[i].toFloat() : kNotFinal);
        out->write(graph.arcs[i].size());
        for (const FsmGraphArc& arc : graph.arcs[i]) {
            out->write(inputWord(arc));
            // The flag tells read() whether an output word follows. For false it takes no word and
            // sets VOCABINDEXNULL again.
            out->write(arc.outLabel != VOCABINDEXNULL);
            if (arc.outLabel != VOCABINDEXNULL) out->write(outputWord(arc));
            out->write(arc.cost);
            out->write(arc.next);
        }
    }
}

Ref<RefObject> FsmGraph::readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output) {
    const Ref<FsmGraph> graph(new FsmGraph(input, output));
    graph->read(in, input, output);
    return graph;
}

void FsmGraph::read(ObjectInputStream* in, Vocab* input, Vocab* output) {
    // Both versions are checked before the graph is changed.
    const int version = in->readInt();
    if (version != kGraphVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const int storeVersion = in->readInt();
    if (storeVersion != kStoreVersion && storeVersion != kStoreVersion32) {
        throwUnexpectedSerializedVersion("FsmGraphTemplate", storeVersion);
    }
    const auto readState = [&]() -> unsigned long long {
        if (storeVersion == kStoreVersion) return static_cast<unsigned long long>(in->readLong());
        // The cast to unsigned int keeps the upper half zero: the bits 0x80000000 become
        // 2147483648. Widening the signed int directly would set the upper 32 bits too.
        return static_cast<unsigned int>(in->readInt());
    };
    const auto readLabel = [&](Vocab* vocab, const char* missing) {
        const String word = in->readString();
        if (!vocab) QEL_THROW(IllegalStateException, missing);
        return vocab->put(word);
    };

    // Has to be taken before setInitial(), which can already add a state.
    const bool isNew = graph.size() == 0;
    // Sorts all arcs at the end, since the words may have another order in this vocabulary. Also
    // when the stream breaks off: what was read stays.
    struct Sorting {
        ~Sorting() {
            if (isNew) graph.sortArcs();
        }
        FsmGraphTemplate<FsmGraphArc>& graph;
        bool isNew;
    } const sorting{graph, isNew};
    // Replaces the initial state of a graph that had one. Numbers are used as stored, so a state
    // of the stream and a present one with the same number become one state.
    setInitial(readState());
    for (int n = in->readInt(); n > 0; --n) {
        const unsigned long long state = readState();
        const ModelScore exitCost(in->readFloat());
        if (exitCost < WORSTSCORE) setCost(state, exitCost);
        for (int k = in->readInt(); k > 0; --k) {
            const unsigned int inLabel = readLabel(input, "FsmGraph::read No input Vocab.");
            const unsigned int outLabel = in->readBoolean()
                                              ? readLabel(output, "FsmGraph::read No output Vocab.")
                                              : VOCABINDEXNULL;
            const ModelScore cost(in->readFloat());
            const FsmGraphArc arc{inLabel, outLabel, cost, readState()};
            if (isNew) {
                // Leaves the order to sortArcs(), which runs when `sorting` is destroyed. A graph
                // that already had states is not sorted afterwards, hence the other call below.
                graph.putArc_(state, arc);
            } else {
                graph.putArc(state, arc);
            }
        }
    }
}

String FsmGraph::toString() const {
    StringBuffer text(256);
    text->append_("<FsmGraph initial=\"%d\">\n", static_cast<int>(graph.initial));
    for (unsigned int i = 0; i < graph.size(); ++i) {
        const unsigned long long state = graph.states.keyAt(i);
        if (state == FSMSTATENULL) continue;
        text->append_("<FsmGraphState id=\"%d\"", static_cast<int>(state));
        if (graph.costs[i] < WORSTSCORE) {
            text->append(" cost=\"");
            text->append(graph.costs[i]);
            text->append("\"");
        }
        text->append(">\n");
        forEachArc(this, state, [&](const FsmArcIterator& arc) {
            text->append(arc.toString(inputVocab_.get(), outputVocab_.get()));
            text->append("\n");
        });
        text->append("</FsmGraphState>\n");
    }
    text->append("</FsmGraph>");
    return text;
}

}  // namespace QEL
