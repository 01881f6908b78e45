#pragma once

#include "base/Array.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// Words whose probability is asked for, and what scoring them showed.
class LmWordQuery : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmWordQuery", RefObject)

public:
    const String& getWord(int i) const;
    void appendWord(const String& word);
    /// Replaces a word, or appends one right behind the last.
    void setWord(int i, const String& word);
    /// How many positions an N-gram of this length has scored.
    int getHitStat(int order) const;
    void incrHit(int order);
    void resetStatistics();

    /// 0: words that the model lacks are scored as "<UNK>". 1: such positions are skipped. 2: also
    /// those whose N-gram contains "<UNK>".
    int unkHandling = 0;
    Array<String> words;
    int firstIndex = 0;  ///< Words before it are ignored.
    int endIndex = 0;
    int scoreFrom = 0;  ///< Words before it are history only.
    int scoredN = 0;
    Array<int> hitStats;  ///< By order.
    int unkN = 0;
    int skippedN = 0;
};

}  // namespace QEL
