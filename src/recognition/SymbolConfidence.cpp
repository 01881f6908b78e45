/*
 * Splits text into symbols and works out how confident a graph is about one of them.
 * readNextKanjiSubstring cuts a symbol from a reader; accuConfidences goes through the graph,
 * picks the arcs that lie at the token's time and match, and adds up their confidences. An arc
 * matches if its word contains the symbol or is a synonym of the token's whole written form.
 */
#include "recognition/SymbolConfidence.h"

#include <algorithm>

#include "base/IndexSet.h"

namespace QEL {

namespace {

bool isHighSurrogate(int c) { return c >= 0xD800 && c < 0xDC00; }
bool isLowSurrogate(int c) { return c >= 0xDC00 && c < 0xE000; }

/// Whether the arc and the token overlap by more than half of the shorter one's time.
bool isAtTimeOf(const ResultToken& token, const IConfidenceGraphIterator& arc) {
    const auto start = static_cast<unsigned int>(token.getStartTime());
    const auto end = static_cast<unsigned int>(token.getEndTime());
    const unsigned int arcStart = arc.getArcStartTime();
    const unsigned int arcEnd = arc.getArcEndTime();
    // Where the two don't overlap, the unsigned difference wraps around and the cast makes it
    // negative, which fails the test. For a token from 100 to 200, an arc from 150 to 400 overlaps
    // by 50 and fails, as 50 isn't more than 100 / 2; an arc from 140 passes with 60.
    const auto overlap = static_cast<int>(std::min(end, arcEnd) - std::max(start, arcStart));
    const int shorter =
        std::min(static_cast<int>(end - start), static_cast<int>(arcEnd - arcStart));
    return overlap > shorter / 2;
}

}  // namespace

String readNextKanjiSubstring(PushbackReader* reader) {
    int c = reader->read();
    if (c < 0) return {};
    StringBuffer symbol;
    symbol->utfAppend_(static_cast<unsigned short>(c));
    if (c >= 128) {
        // A character beyond U+FFFF has two halves, which belong together.
        if (!isHighSurrogate(c)) return symbol;
        const int low = reader->read();
        if (isLowSurrogate(low)) {
            symbol->utfAppend_(static_cast<unsigned short>(low));
        } else if (low >= 0) {
            // This character belongs to the next symbol. Each path through the function puts back
            // one character at most.
            reader->unread(static_cast<unsigned short>(low));
        }
        return symbol;
    }
    for (c = reader->read(); c >= 0 && c < 128; c = reader->read()) {
        symbol->utfAppend_(static_cast<unsigned short>(c));
    }
    if (c >= 0) reader->unread(static_cast<unsigned short>(c));
    return symbol;
}

bool isSynonym(const TokenMapper* synonyms, const String& a, const String& b) {
    if (!synonyms || !synonyms->getVocab()) return false;
    // Works in one direction: b has to be in the mapping of a. A word that the vocabulary lacks
    // has no synonyms.
    const unsigned int token = synonyms->getVocab()->getIndex(a);
    const unsigned int other = synonyms->getVocab()->getIndex(b);
    return token != VOCABINDEXNULL && other != VOCABINDEXNULL && synonyms->hasMapping(token) &&
           find(synonyms->getMapping(token), other) >= 0;
}

float accuConfidences(const ResultToken* token, const String& symbol,
                      IConfidenceGraphIterator* graph, const TokenMapper* synonyms) {
    float sum = 0;
    IndexSet<unsigned int, unsigned long long> states(16);
    graph->seekInitial();
    states.put(graph->getState());
    // states is also the list of work: targets added in the loop raise its bound. A state put in
    // twice is visited once, so a circle in the graph comes to an end and no arc counts twice.
    for (unsigned int i = 0; i < states.getHighWater(); ++i) {
        graph->seekState(states.keyAt(i));
        for (graph->seekFirstArc(); graph->hasArc(); graph->nextArc()) {
            if (!graph->isArcEmpty() && isAtTimeOf(*token, *graph)) {
                const String word = graph->getArcWord();
                if (word.indexOf(symbol) >= 0 ||
                    isSynonym(synonyms, token->getWrittenForm(), word)) {
                    sum += graph->getArcConfidence().toFloat();
                }
            }
            // Arcs that are empty or at other times are followed as well, since matching arcs may
            // lie behind them.
            states.put(graph->getArcTargetState());
        }
    }
    return std::min(sum, 1.0f);
}

IWriter& operator<<(IWriter& w, const ResultToken& token) {
    w << token.getWrittenForm() << " [" << String::valueOf(token.getStartTime()) << ","
      << String::valueOf(token.getEndTime()) << "]";
    if (token.getConfidence() != 0.0f) w << " " << String::valueOf(token.getConfidence());
    return w;
}

IWriter& operator<<(IWriter& w, const IConfidenceGraphIterator& arc) {
    w << arc.getArcWord() << " [" << String::valueOf(arc.getArcStartTime()) << ","
      << String::valueOf(arc.getArcEndTime()) << "]";
    // The number behind an arc is its cost, whereas a token shows its confidence.
    if (arc.getArcCost() != ModelScore(0)) w << " " << String::valueOf(arc.getArcCost().toFloat());
    return w;
}

}  // namespace QEL
