/*
 * Supplies recognizer contexts whose result is plain data, so that tests can give exact words,
 * times and confidences to the code that formats results. A test fills the public fields and the
 * getters hand them out, without any recognition. The words of the best path come from tokens, the
 * competing words from slots. Nothing keeps these two in step, so a test can let them disagree on
 * purpose. ResultContext adds what belongs to a grammar: tags, a rule name and a grammar set.
 */
#pragma once

#include <vector>

#include "grammar/Rule.h"
#include "recognition/IRecognizerContext.h"
#include "recognition/ResultToken.h"

/// A context of any kind. It only has the result that a test gives it.
template <class Kind>
class ContextWithResult : public Kind {
public:
    using String = QEL::String;
    template <class T>
    using Ref = QEL::Ref<T>;
    template <class T>
    using Array = QEL::Array<T>;

    // The strings aren't copied here, so they must outlive the context, as string literals do.
    // Tests fill the fields by position, as in {"hello", "HELLO", 0.875f, 100, 400}, so their
    // order matters. The default of isPunctuation lets them leave it out.
    struct Word {
        const char* written;
        const char* spoken;
        float confidence;
        int start;
        int end;
        bool isPunctuation = false;
    };
    using Slots = std::vector<std::vector<Word>>;

    /// A graph with the words that compete in each span of time. A word without written form is an
    /// empty arc.
    class Graph : public QEL::IConfidenceGraphIterator {
    public:
        explicit Graph(Slots slots) : slots_(std::move(slots)) {}

        // The copy has its own words and position, so moving one iterator doesn't move the other.
        Ref<QEL::IGraphIterator> copy() const override { return new Graph(*this); }
        bool seekInitial() override { return seekState(0), true; }
        void seekState(unsigned long long state) override { state_ = state, arc_ = 0; }
        unsigned long long getState() const override { return state_; }
        QEL::ModelScore getStateExitCost() const override { return QEL::ModelScore(0); }
        // A state is the index of a slot, and its arcs all lead to the next one. With three slots,
        // states 0 to 2 have words and state 3 is final. Without slots, state 0 is final at once.
        bool isStateFinal() const override { return state_ >= slots_.size(); }
        // Needs a state that isn't final, since the final one has no slot to read. A slot without
        // words gives false.
        bool hasArc() const override { return arc_ < slots_[state_].size(); }
        bool seekFirstArc() override { return arc_ = 0, hasArc(); }
        // After false there is no current word, so the functions that read one mustn't be called
        // until seekFirstArc() or seekState() has moved back to a word.
        bool nextArc() override { return ++arc_, hasArc(); }
        unsigned int getArcN() const override {
            return static_cast<unsigned>(slots_[state_].size());
        }
        unsigned long long getArcTargetState() const override { return state_ + 1; }
        String getArcWord() const override { return arc().written; }
        QEL::ModelScore getArcCost() const override { return QEL::ModelScore(0); }
        // Only a null pointer makes an arc empty. The text "" would still count as a word.
        bool isArcEmpty() const override { return !arc().written; }
        Ref<QEL::Vocab> getVocab() const override { return nullptr; }
        String getArcSpokenForm() const override { return arc().spoken; }
        String getArcWrittenForm() const override { return arc().written; }
        unsigned int getArcStartTime() const override { return static_cast<unsigned>(arc().start); }
        unsigned int getArcEndTime() const override { return static_cast<unsigned>(arc().end); }
        QEL::ModelScore getArcConfidence() const override {
            return QEL::ModelScore(arc().confidence);
        }
        Ref<QEL::ResultToken> getResultToken() const override { return nullptr; }

    private:
        // Doesn't check its bounds: the state must not be final, and hasArc() must be true.
        const Word& arc() const { return slots_[state_][arc_]; }

        Slots slots_;
        unsigned long long state_ = 0;
        std::size_t arc_ = 0;
    };

    // The best path, in order of time, because the times of the whole result are read from its
    // first and last word.
    std::vector<Word> tokens;
    Slots slots;
    float confidence = 0.0f;
    bool isFinal = true;
    int finalizedN = 0;
    int confirmedN = 0;

    int getTokenN() const override { return static_cast<int>(tokens.size()); }
    String getWrittenForm(unsigned int i) const override { return tokens[i].written; }
    String getSpokenForm(unsigned int i) const override { return tokens[i].spoken; }
    // Without an index, the start and end times need at least one token.
    int getStartTime() const override { return tokens.front().start; }
    int getStartTime(unsigned int i) const override { return tokens[i].start; }
    long long getEndTime() const override { return tokens.back().end; }
    int getEndTime(unsigned int i) const override { return tokens[i].end; }
    float getConfidence() const override { return confidence; }
    float getConfidence(unsigned int i) const override { return tokens[i].confidence; }
    // Each call gives a new iterator at state 0 with its own copy of slots. A later change to
    // slots doesn't reach a graph that was handed out before.
    Ref<QEL::IConfidenceGraphIterator> getConfidenceGraph() const override {
        return new Graph(slots);
    }

    // These functions aren't used.
    Ref<QEL::IObjectDescriptor> getObjectDescriptor() const override { return nullptr; }
    void saveObject(QEL::ObjectOutputStream*) const override {}
    void setActive(bool) override {}
    bool isActive() const override { return false; }
    Ref<QEL::IDictionary> getDictionary() const override { return nullptr; }
    bool isResultAvailable() const override { return true; }
    Array<Ref<QEL::ResultToken>> getResult(bool) const override { return {}; }
    int getResultId() const override { return 0; }
    bool isResultFinal() const override { return isFinal; }
    int getFinalizedTokenN() const override { return finalizedN; }
    String getInternalForm(unsigned int) const override { return {}; }
    bool isGrammarToken(unsigned int) const override { return true; }
    bool isAutoPunctToken(unsigned int i) const override { return tokens[i].isPunctuation; }
    Ref<QEL::IResultGraphIterator> getResultGraph() const override { return nullptr; }
    // Ignores which tokens are meant and just counts the calls in confirmedN, where a test can
    // read the number. The first call returns 1.
    int tokenCorrection(bool, unsigned int, unsigned int, const String&) override {
        return ++confirmedN;
    }
    const String& getName() const override { return name_; }
    void setDictWeight(float) override {}
    float getDictWeight() const override { return 0; }
    void setLmWeight(float) override {}
    float getLmWeight() const override { return 0; }
    void setLmPenalty(float) override {}
    float getLmPenalty() const override { return 0; }
    void setFillerCost(float) override {}
    float getFillerCost() const override { return 0; }
    void write(QEL::ObjectOutputStream*, bool) const override {}

private:
    String name_;
};

// A new one has no tokens, tags or rule and a confidence of 0, so a test sets just what its case
// needs.
class ResultContext : public ContextWithResult<QEL::IRecognizerContextGrammar> {
public:
    Ref<QEL::IGrammarSet> grammars;
    std::vector<const char*> tags;
    const char* rule = nullptr;

    Array<String> getTags() const override {
        Array<String> texts;
        for (const char* tag : tags) texts.pushBack(tag);
        return texts;
    }
    // Without a rule this is a null reference, not a name with empty text.
    Ref<QEL::IRuleName> getRuleName() const override {
        if (!rule) return nullptr;
        return new QEL::RuleName("g", rule);
    }
    // Comes straight from the field. As setGrammarSet() below does nothing, a test has to assign
    // grammars itself.
    Ref<QEL::IGrammarSet> getGrammarSet() const override { return grammars; }

    // These functions aren't used.
    void setGrammarSet(QEL::IGrammarSet*) override {}
    Array<String> getProblemWords() const override { return {}; }
    Ref<QEL::IRuleParse> getRuleParse() const override { return nullptr; }
    Ref<QEL::IRuleGrammar> createAlignmentGrammar(const String&, const String&) override {
        return nullptr;
    }
};
