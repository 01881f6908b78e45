#pragma once

#include "base/IReader.h"
#include "client/facade/MessageLog.h"
#include "recognition/IRecognizerContext.h"

namespace ORV {

/// Adds the words that the text of a grammar gives in lines of its own:
///
///     //addWord hello hello "HH AH L OW"
///
/// The written form, the spoken one, and optionally the sounds and their cost.
void addGrammarWords(const QEL::String& text, QEL::IDictionary* dictionary, const MessageLog& log);

/// Tells which sounds of a refused word the recognizer lacks, and which it has.
void reportUnknownSounds(const QEL::IWord& word, QEL::IDictionary* dictionary,
                         const MessageLog& log);

}  // namespace ORV
