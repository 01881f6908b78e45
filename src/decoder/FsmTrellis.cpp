/*
 * Finds the classes of sounds with which words can begin behind a state of the machine, and caches
 * them by state. `lookAhead` answers at once if the state is that of its last call. Otherwise it
 * takes a slot and, if the slot's list is empty, fills it from the arcs of the state. An empty
 * list can serve as this mark because a filled one has at least the class of the unknown
 * neighbour. The classes of fillers are gathered once, in the constructor, and copied into each
 * list.
 */
#include "decoder/FsmTrellis.h"

namespace QEL {

namespace {

/// Adds the first sounds of all pronunciations of a word.
void addClasses(const InstProjector& projector, const Dict& dict, unsigned int word,
                Array<unsigned short>& classes) {
    for (int d = dict.getDictIndex(word); d != INDEXNULL; d = dict.getVariant(d)) {
        const int c = projector.entryOf(dict.getFirstInst(d));
        // The class of the unknown neighbour is always listed.
        if (c < projector.getClassN()) pushBackUnique(classes, static_cast<unsigned short>(c));
    }
}

int slotLimit(unsigned long long cacheSize) {
    using Map = LruMap<unsigned long long, FsmTrellisItem>;
    // Compared before the cast, since a size beyond the range of an int would change its value.
    return cacheSize < static_cast<unsigned long long>(Map::kNoLimit) ? static_cast<int>(cacheSize)
                                                                      : Map::kNoLimit;
}

}  // namespace

void FsmTrellisItem::init(unsigned long long state, const InstProjector* instProjector, Dict* dict,
                          Fsm* fsm, const Array<unsigned short>& fillerClasses) {
    Array<unsigned short> found = fillerClasses;
    const Ref<FsmArcIterator> arc = fsm->arcs(state);
    for (bool more = arc->begin(); more; more = arc->nextArc(false)) {
        // Arcs with the worst cost can't be taken, so their words add no sounds.
        if (arc->cost < WORSTSCORE) addClasses(*instProjector, *dict, arc->inpLabel, found);
    }
    // Added behind the loop because it has to be the last one.
    found.pushBack(static_cast<unsigned short>(instProjector->getClassN()));
    classes.swap(found);
}

FsmTrellis::FsmTrellis(Fsm* fsm, const InstProjector* instProjector, Dict* dict,
                       const Array<unsigned int>& fillers, unsigned long long cacheSize)
    : instProjector_(instProjector), dict_(dict), fsm_(fsm), items_(slotLimit(cacheSize)) {
    for (unsigned int word : fillers) addClasses(*instProjector, *dict, word, fillerClasses_);
}

unsigned int FsmTrellis::getCache(unsigned long long state) const {
    const int slot = items_.find(state);
    return slot == items_.none ? kNoSlot : static_cast<unsigned int>(slot);
}

unsigned int FsmTrellis::putCache(unsigned long long state) const {
    const auto place = items_.getSlot(state);
    if (place.isNew) {
        // A reused slot still has the classes of its former state; emptying them makes `lookAhead`
        // look them up anew.
        items_.valueAt(place.slot).classes.resize(0);
        // The slot may have had the state of the last call.
        if (place.slot == lastSlot_) lastSlot_ = INDEXNULL;
    }
    return static_cast<unsigned int>(place.slot);
}

const FsmTrellisItem& FsmTrellis::lookAhead(unsigned long long state) const {
    if (lastSlot_ == INDEXNULL || state != lastState_) {
        const int slot = static_cast<int>(putCache(state));
        FsmTrellisItem& item = items_.valueAt(slot);
        if (item.classes.empty()) {
            item.init(state, instProjector_.get(), dict_.get(), fsm_.get(), fillerClasses_);
        }
        lastSlot_ = slot;
        lastState_ = state;
    }
    return items_.valueAt(lastSlot_);
}

}  // namespace QEL
