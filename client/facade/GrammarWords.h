#pragma once

#include <string>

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

/// Whether a text may have such lines.
bool hasGrammarWords(const QEL::String& text);

/// Warns that the text behind a word's sounds isn't their cost. `blankAdvice` is added when sounds
/// stand even further behind, since then blanks have cut them apart.
void reportNoCost(const QEL::String& sounds, const QEL::String& entry, const char* blankAdvice,
                  const MessageLog& log);

/// Tells which sounds of refused words the recognizer lacks, and which it has.
class UnknownSounds {
public:
    UnknownSounds(const QEL::IDictionary* dictionary, const MessageLog& log)
        : dictionary_(dictionary), log_(log) {}

    void report(const QEL::IWord& word);

private:
    const QEL::IDictionary* const dictionary_;
    const MessageLog& log_;
    /// The sounds that the recognizer has. Empty until the first refused word, since listing them
    /// takes a look at all words.
    std::string known_;
};

}  // namespace ORV
