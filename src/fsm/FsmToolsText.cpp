#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/Stack.h"
#include "base/StringBuffer.h"
#include "fsm/FsmText.h"
#include "fsm/FsmTools.h"
#include "fsm/FsmWalk.h"

namespace QEL {

namespace {

/// Appends a state and its arcs as text. Calls `onTarget` for the target of each arc.
template <class OnTarget>
void appendState(StringBuffer& text, const Fsm* fsm, const Vocab* vocab, unsigned long long state,
                 FsmArcIterator* arc, OnTarget onTarget) {
    const ModelScore exitCost = fsm->cost(state);
    text->append("<FsmState id=\"");
    text->append(fsm->toString(state));
    text->append("\" exitCost=\"");
    if (exitCost == WORSTSCORE) {
        text->append("WORSTSCORE");
    } else if (exitCost == ModelScore{}) {
        text->append("0");
    } else {
        text->append(exitCost);
    }
    text->append("\">\n");
    for (bool more = arc->begin(); more; more = arc->nextArc(false)) {
        text->append("  <FsmArc from=\"");
        text->append(fsm->toString(state));
        text->append("\" to=\"");
        text->append(fsm->toString(arc->next));
        text->append("\" inpLabel=\"");
        text->append(vocab ? vocab->toString(arc->inpLabel)
                           : labelText(nullptr, arc->inpLabel, "VOCABINDEXNULL"));
        text->append("\" cost=\"");
        text->append(arc->cost);
        text->append("\">\n");
        onTarget(arc->next);
    }
    text->append("</FsmState>\n");
}

/// Has f write a text and returns it. When f throws, the text so far goes to the log.
template <class F>
String textOf(const char* markOfFailure, F f) {
    StringBuffer text(16);
    try {
        f(text);
    } catch (const Exception& e) {
        const Ref<IWriter> log = Log::getInfo();
        *log << "Caught Exception in FsmTools::toString: " << e;
        log->write(text->utf8());
        log->write(markOfFailure);
        throwException(Exception(e));
    }
    return text;
}

}  // namespace

String FsmTools::toString(const Fsm* fsm) {
    return textOf("<Here exception happened>", [&](StringBuffer& text) {
        text->append("\n<Fsm>\n");
        const Ref<Vocab> vocab = fsm->getInputVocab();
        IndexSet<unsigned int, unsigned long long> visited(16);
        Stack<unsigned long long> waiting;
        waiting.push(fsm->initial());
        while (!waiting.empty()) {
            const unsigned long long state = waiting.pop();
            if (visited.contains(state)) continue;
            visited.put(state);
            // The first target is to come next, so it must lie on top.
            const int first = waiting.size();
            appendState(text, fsm, vocab.get(), state, fsm->arcs(state).get(),
                        [&](unsigned long long target) { waiting.push(target); });
            std::reverse(waiting.begin() + first, waiting.end());
        }
        text->append("\n</Fsm>");
    });
}

String FsmTools::toString(unsigned long long state, const Fsm* fsm, FsmArcIterator* arcs) {
    return textOf("</end>", [&](StringBuffer& text) {
        const Ref<FsmArcIterator> arc = arcs ? Ref<FsmArcIterator>(arcs) : fsm->arcs(state);
        appendState(text, fsm, fsm->getInputVocab().get(), state, arc.get(),
                    [](unsigned long long) {});
    });
}

void FsmTools::toGraphvizFormat(const Fsm* fsm, IWriter* writer, unsigned int labelToHide) {
    writer->write("digraph G {\n");
    writer->write("graph [rankdir=\"LR\", fontname=\"ms ui gothic\", fontsize=10]\n");
    writer->write(
        "node [shape=\"circle\", fontname=\"ms ui gothic\", fontsize=10, width=0.4, height=0.4, "
        "margin=0.01, style=filled, fillcolor=gray]\n");
    writer->write(
        "edge [shape=\"vee\", fontname=\"ms ui gothic\", fontsize=10, arrowsize=0.4 "
        "arrowhead=\"vee\", color=\"grey40\"]\n");

    const Ref<Vocab> vocab = fsm->getInputVocab();
    const auto wordOf = [&](unsigned int label) {
        return label == labelToHide ? String() : labelText(vocab.get(), label, nullptr);
    };
    const auto arcText = [&](const FsmArcIterator& arc) {
        const String input = wordOf(arc.inpLabel), output = wordOf(arc.outLabel);
        String text = !input.isNull() ? input : String(output.isNull() ? "" : "-");
        if (!output.isNull()) text = text + "/" + output;
        return arc.cost == ModelScore{} ? text : text + "/" + costText(arc.cost);
    };
    IndexSet<int, unsigned long long> states(16);
    states.put(fsm->initial());
    for (int i = 0; i < states.getSize(); ++i) {
        const unsigned long long state = states.keyAt(i);
        const String id = String::valueOf(state);
        const ModelScore exitCost = fsm->cost(state);
        const String label = exitCost == WORSTSCORE ? String("") : "label=\"" + id + "\"";
        const String style = i > 0 ? "" : exitCost == WORSTSCORE ? "style=bold" : "style=bold, ";
        if (*style.utf8() || *label.utf8()) {
            *writer << id + " [" + style + label + "]\n";
        }
        if (exitCost != WORSTSCORE) {
            *writer << "subgraph \"cluster" + id + "\" {graph [label=\"exitCost\\n" +
                           costText(exitCost) + "\", fontcolor=\"red\", color=\"white\"] " + id +
                           "}\n";
        }
        forEachArc(fsm, state, [&](const FsmArcIterator& arc) {
            states.put(arc.next);
            *writer << id + " -> " + String::valueOf(arc.next) + " [label=\"" + arcText(arc) +
                           "\"]\n";
        });
    }
    writer->write("}\n");
}

void printFsmStats(const Fsm* fsm) {
    IndexSet<unsigned int, unsigned int> labels(16);
    int arcN = 0;
    const IndexSet<int, unsigned long long> states = reachable(
        fsm,
        [&](unsigned long long, const FsmArcIterator& arc) {
            labels.put(arc.inpLabel);
            ++arcN;
        },
        [](unsigned long long) {});
    *Log::getInfo() << "usedWordN=" << static_cast<int>(labels.getSize()) << " arcN=" << arcN
                    << " stateN=" << states.getSize() << "\n";
}

}  // namespace QEL
