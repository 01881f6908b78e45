/*
 * Holds a sequence of words and counts hits by order. Appending, also through setWord, moves
 * endIndex to the end of the sequence, while replacing a word leaves it alone.
 */
#include "lm/LmWordQuery.h"

#include <algorithm>

#include "base/Exception.h"

namespace QEL {

namespace {

[[noreturn]] void throwNoPosition(int i) {
    QEL_THROW(NoSuchElementException, "No position " + String::valueOf(i) + " in word sequence.");
}

}  // namespace

const String& LmWordQuery::getWord(int i) const {
    if (i < 0 || i >= words.size()) throwNoPosition(i);
    return words[i];
}

void LmWordQuery::appendWord(const String& word) {
    words.pushBack(word);
    endIndex = words.size();
}

void LmWordQuery::setWord(int i, const String& word) {
    // An i equal to the size is allowed and appends. A larger one would leave a gap, so it throws.
    if (i < 0 || i > words.size()) throwNoPosition(i);
    if (i == words.size()) {
        appendWord(word);
    } else {
        words[i] = word;
    }
}

int LmWordQuery::getHitStat(int order) const {
    return order >= 0 && order < hitStats.size() ? hitStats[order] : 0;
}

void LmWordQuery::incrHit(int order) {
    // Grows with room to spare: order 3 on an empty array gives 8 counters, for the orders 0 to 7.
    if (order >= hitStats.size()) hitStats.resize_(order + 5, 0);
    ++hitStats[order];
}

void LmWordQuery::resetStatistics() {
    std::fill(hitStats.begin(), hitStats.end(), 0);
    unkN = skippedN = scoredN = 0;
}

}  // namespace QEL
