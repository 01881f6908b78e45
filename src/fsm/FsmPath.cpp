/*
 * Keeps the steps of a path in parallel arrays and prints them. The base class stores label,
 * state, cost and operation for each step. The island path adds the machine's label and derives
 * the operation by comparing it with the input's label. Steps can be set in any order, and gaps
 * stay NotSet and are left out of the text.
 */
#include "fsm/FsmPath.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/StringBuffer.h"
#include "fsm/FsmText.h"

namespace QEL {

namespace {

String markOf(unsigned char operation) {
    switch (operation) {
        case FsmPath::Match:
            return ".";
        case FsmPath::Insertion:
            return "+";
        case FsmPath::Deletion:
            return "-";
        case FsmPath::Substitution:
            return "S";
        default:
            // A value without a mark is shown by its number, so 9 gives "9?".
            return String::valueOf(int{operation}) + "?";
    }
}

}  // namespace

void FsmPath::resize(int n) {
    // These four arrays must change together: set() checks the length of `labels` alone, and
    // toString() uses its indices for the others.
    labels.resize_(n, VOCABINDEXNULL);
    states.resize_(n, FSMSTATENULL);
    costs.resize_(n, WORSTSCORE);
    operations.resize_(n, NotSet);
}

void FsmPath::set(unsigned int i, ModelScore cost, unsigned long long state, unsigned int label,
                  unsigned char operation) {
    // On an empty path, setting step 2 makes three steps, of which 0 and 1 stay NotSet.
    if (i >= static_cast<unsigned>(labels.size())) resize(static_cast<int>(i) + 1);
    labels[i] = label;
    states[i] = state;
    costs[i] = cost;
    operations[i] = operation;
}

String FsmPath::getInputWord(unsigned int i) const {
    return labelText(vocab.get(), labels[i], "<NULL>");
}

String FsmPath::toString(bool withStates) const {
    StringBuffer text(64);
    for (int i = 0; i < labels.size(); ++i) {
        if (operations[i] == NotSet) continue;
        text->append(getInputWord(static_cast<unsigned>(i)));
        text->append("/");
        // With states a step looks like "word/3.", without them like "word/.".
        if (withStates) text->append_("%d", static_cast<int>(states[i]));
        text->append(markOf(operations[i]));
        text->append(" ");
    }
    return text;
}

void FsmIslandPath::setStep(int i, ModelScore cost, unsigned long long state,
                            unsigned int inputLabel, unsigned int machineLabel) {
    // The class name is needed: this class has its own set() with five parameters, which would
    // call setStep() again without end. Equal label numbers make a Match, different ones a
    // Substitution. `machineLabels` must already reach to i, since the base class does not
    // lengthen it.
    FsmPath::set(static_cast<unsigned>(i), cost, state, inputLabel,
                 inputLabel == machineLabel ? Match : Substitution);
    machineLabels[i] = machineLabel;
}

void FsmIslandPath::set(unsigned int i, ModelScore cost, unsigned long long state,
                        unsigned int inputLabel, unsigned int machineLabel) {
    if (i >= static_cast<unsigned>(machineLabels.size())) {
        machineLabels.resize_(static_cast<int>(i) + 1, VOCABINDEXNULL);
    }
    setStep(static_cast<int>(i), cost, state, inputLabel, machineLabel);
}

void FsmIslandPath::setArraysReverse(const Array<ModelScore>& costs,
                                     const Array<unsigned long long>& states,
                                     const Array<unsigned int>& inputLabels,
                                     const Array<unsigned int>& machineLabels) {
    const int n = inputLabels.size();
    // Checked before anything is resized, so a mismatch leaves the path as it was. Longer arrays
    // are accepted, and their items from n on are ignored.
    if (std::min({costs.size(), states.size(), machineLabels.size()}) < n) {
        QEL_THROW(IllegalArgumentException, "array size mismatch.");
    }
    // Also drops steps of an earlier, longer path. With n = 0 the path becomes empty.
    resize(n);
    this->machineLabels.resize_(n, VOCABINDEXNULL);
    for (int i = 0; i < n; ++i) {
        // Turns the order round: for n = 3, steps 0, 1, 2 come from items 2, 1, 0.
        const int k = n - 1 - i;
        setStep(i, costs[k], states[k], inputLabels[k], machineLabels[k]);
    }
}

String FsmIslandPath::toString() const {
    StringBuffer text(256);
    text->append_("<FsmIslandPath n=\"%d\" totalCost=\"", labels.size());
    text->append(totalCost);
    text->append_("\" start=\"%d\" end=\"%d\">\n", start, end);
    for (int i = 0; i < labels.size(); ++i) {
        if (operations[i] == NotSet) continue;
        text->append("  <PathItem inpToken=\"");
        text->append(getInputWord(static_cast<unsigned>(i)));
        text->append("\" fsmToken=\"");
        // Steps may have been set without the machine's label, so that array can be shorter.
        const unsigned int label = i < machineLabels.size() ? machineLabels[i] : VOCABINDEXNULL;
        text->append(labelText(machineVocab.get(), label, "<NULL>"));
        text->append("\" op=\"");
        text->append(markOf(operations[i]));
        text->append_("\" toState=\"%d\" cost=\"", static_cast<int>(states[i]));
        text->append(costs[i]);
        text->append("\" />\n");
    }
    text->append("</FsmIslandPath>\n");
    return text;
}

}  // namespace QEL
