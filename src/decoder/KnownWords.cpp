/*
 * Collects the arcs of a word in a state, and prepares the cache that find() keeps them in.
 */
#include "decoder/KnownWords.h"

namespace QEL {

bool KnownWords::startWith(const Fsm& fsm) {
    const bool hasFixedCosts = fsm.hasFixedCosts();
    // The same machine with an unchanged answer keeps its cached words.
    if (fsm_.get() == &fsm && hasFixedCosts == hasFixedCosts_) return hasFixedCosts;
    // A power of two from 64 to 1024, as find() masks the hash with size - 1. 2000 words give 512
    // places.
    int n = 64;
    while (n < 1024 && n < wordN_ / 4) n *= 2;
    words_.resize(0);
    words_.resize(n);
    fsm_ = Ref<const Fsm>(&fsm);
    return hasFixedCosts_ = hasFixedCosts;
}

WordArcs KnownWords::findIn(const Fsm& fsm, unsigned long long state, unsigned int word) {
    WordArcs found;
    const Ref<FsmArcIterator> arc = fsm.arcs(state);
    for (bool more = arc->seekLabel(word); more; more = arc->nextArc(true)) {
        if (arc->cost >= WORSTSCORE) continue;
        // A second arc clears the target and later ones leave it cleared, while the cost remains
        // the lowest.
        found.target = found.exists ? FSMSTATENULL : arc->next;
        found.cost = min(found.cost, arc->cost);
        found.exists = true;
    }
    return found;
}

}  // namespace QEL
