#include "decoder/WordArc.h"

namespace QEL {

void copyWordArcs(const Fsm& fsm, unsigned long long state, unsigned int word,
                  Array<WordArc>& arcs) {
    arcs.resize(0);
    const Ref<FsmArcIterator> arc = fsm.arcs(state);
    for (bool more = arc->seekLabel(word); more; more = arc->nextArc(true)) {
        if (arc->cost < WORSTSCORE) arcs.pushBack({arc->cost, arc->next});
    }
}

}  // namespace QEL
