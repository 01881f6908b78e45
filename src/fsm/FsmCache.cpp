#include "fsm/FsmCache.h"

#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

void FsmCache::registerClassForDeserialization() { registerReader<FsmCache>(); }

Ref<FsmArcIterator> FsmCache::arcs(unsigned long long state) const {
    Ref<FsmArcIterator> iterator = cache_.getCache(state);
    if (!iterator) {
        iterator = fsm_->arcs(state);
        cache_.putCache(state, iterator.get());
    }
    return iterator;
}

String FsmCache::toString(unsigned long long state) const {
    return "<FsmCache> " + fsm_->toString(state) + "</FsmCache>";
}

// capacity, machine
void FsmCache::write(ObjectOutputStream* out) const {
    out->write(capacity_);
    out->writeReference(fsm_);
}

Ref<RefObject> FsmCache::readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output) {
    const int capacity = in->readInt();
    Ref<Fsm> fsm;
    readNonNull<Fsm, Vocab*, Vocab*>(in, fsm, input, output);
    return new FsmCache(fsm.get(), capacity);
}

}  // namespace QEL
