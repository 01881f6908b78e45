#pragma once

#include "base/IReader.h"
#include "fsm/IGraphIterator.h"
#include "lattice/TokenMapper.h"
#include "recognition/ResultToken.h"

// Confidences of single symbols, for languages such as Japanese, where words are rows of
// characters.
namespace QEL {

/// Reads the next symbol. This is either a single character that isn't ASCII, or all ASCII
/// characters up to the next such one. Returns the null String at the end.
String readNextKanjiSubstring(PushbackReader* reader);
/// Adds up the confidences that the graph has for this symbol at about the token's time. The sum is
/// 1 at most. `synonyms` may be null.
float accuConfidences(const ResultToken* token, const String& symbol,
                      IConfidenceGraphIterator* graph, const TokenMapper* synonyms);
bool isSynonym(const TokenMapper* synonyms, const String& a, const String& b);

// For debugging
IWriter& operator<<(IWriter& w, const ResultToken& token);
IWriter& operator<<(IWriter& w, const IConfidenceGraphIterator& arc);

}  // namespace QEL
