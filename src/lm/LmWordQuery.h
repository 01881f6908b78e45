#pragma once

#include "base/Array.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// Asks for the probability of words. Also has what was found out while they were scored.
class LmWordQuery : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmWordQuery", RefObject)

public:
    const String& getWord(int i) const;
    void appendWord(const String& word);
    /// Replaces a word, or appends one right behind the last.
    void setWord(int i, const String& word);
    /// How many words were scored by an N-gram of this length.
    int getHitStat(int order) const;
    void incrHit(int order);
    void resetStatistics();

    /// 0: words that the model lacks are scored as "<UNK>". 1: they are skipped. 2: also skips
    /// words whose N-gram contains "<UNK>".
    int unkHandling = 0;
    Array<String> words;
    int firstIndex = 0;  ///< Words before it are ignored.
    int endIndex = 0;
    int scoreFrom = 0;  ///< Words before this index are only used as history.
    int scoredN = 0;
    Array<int> hitStats;  ///< For each length of N-grams, how many words they have scored.
    int unkN = 0;
    int skippedN = 0;
};

}  // namespace QEL
