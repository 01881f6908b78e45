#pragma once

#include "base/IReader.h"
#include "fsm/IGraphIterator.h"
#include "lattice/TokenMapper.h"
#include "recognition/ResultToken.h"

// How sure single symbols of a text are, where words are rows of characters as in Japanese.
namespace QEL {

/// The next symbol: ASCII characters up to the next other one, or a single one of those. The null
/// String at the end.
String readNextKanjiSubstring(PushbackReader* reader);
/// The sum of what the graph believes of the symbol at about the token's time, 1 at most. There may
/// be no synonyms.
float accuConfidences(const ResultToken* token, const String& symbol,
                      IConfidenceGraphIterator* graph, const TokenMapper* synonyms);
bool isSynonym(const TokenMapper* synonyms, const String& a, const String& b);

// For debugging.
IWriter& operator<<(IWriter& w, const ResultToken& token);
IWriter& operator<<(IWriter& w, const IConfidenceGraphIterator& arc);

}  // namespace QEL
