/*
 * Turns a sound with its neighbours into the number of an HMM. The topology inducer picks a
 * topology, the model inducer then picks a model for each state of it, and the pair is looked up
 * or put in the underlying HMM set. Context objects and flat contexts run through the same steps
 * and share one optional cache, so both have to give equal keys and equal topologies for the same
 * sound. Lookups throw when a stored map came without its inducers.
 */
#include "hmm/HmmMap.h"

#include "base/Exception.h"

namespace QEL {

namespace {

/// Leaves only the units that an inducer looks at: so many to the left and to the right.
FlatContext cut(FlatContext context, int left, int right) {
    // The context came by value, so blanking units here leaves the caller's copy as it was. With
    // width 2, left 1 and right 2, only offset -2 is blanked.
    for (int o = -context.width_; o <= context.width_; ++o) {
        if (o < -left || o > right) context.unitAt(o) = InstIndexNULL;
    }
    return context;
}
FlatContext cut(const Context* context, int left, int right) {
    return cut(FlatContext(context, std::max(left, right)), left, right);
}

// Search and alignment ask with different kinds of contexts, and need the same topology.
int topoOf(const Context* context, const Inducer& inducer) { return inducer.getModel(context); }
int topoOf(const FlatContext& context, const Inducer& inducer) {
    // A flat context can be wider than this inducer's own view, as its width serves both inducers.
    // The cut takes away what only the other one looks at.
    return inducer.getModelIndex(cut(context, inducer.getContextLeft(), inducer.getContextRight()));
}

}  // namespace

std::u16string HmmCache::keyOf(const Context* context) const {
    std::u16string key(1, static_cast<char16_t>(context->getState()));
    for (int o = -left_; o <= right_; ++o) {
        key += static_cast<char16_t>(context->getAt(static_cast<short>(o)));
    }
    return key;
}

std::u16string HmmCache::keyOf(const FlatContext& context) const {
    // Must lay out the key just like the overload for Context: the state, then the units from left
    // to right. With left_ 1 and right_ 2 that is 1 + 4 = 5 characters. An entry put for one kind
    // of context is then found for the other.
    std::u16string key(1, static_cast<char16_t>(context.state_));
    for (int o = -left_; o <= right_; ++o) key += static_cast<char16_t>(context.unitAt(o));
    return key;
}

HmmMap::HmmMap(Inducer* topoInducer, Inducer* modelInducer)
    : HmmSet(checkedCast<TopoMap>(topoInducer->getModeler().get()),
             checkedCast<ModelerFeature>(modelInducer->getModeler().get())),
      modelInducer_(modelInducer),
      topoInducer_(topoInducer) {}

// the HMM set, version, inducers
void HmmMap::write(ObjectOutputStream* out) const {
    // The reading constructor takes these in the same order. The HMM set comes first because the
    // inducers are read with its units, topologies and models.
    HmmSet::write(out);
    out->write(kVersion);
    out->writeReference(topoInducer_);
    out->writeReference(modelInducer_);
}

HmmMap::HmmMap(ObjectInputStream* in) : HmmSet(in) {
    const int version = in->readByte();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    AbstractInstMap* units = topoMap_->getInstMap().get();
    read<Inducer, AbstractInstMap*, Modeler*>(in, topoInducer_, units, topoMap_.get());
    read<Inducer, AbstractInstMap*, Modeler*>(in, modelInducer_, units, modeler_.get());
    // An inducer may be a reference to one that was read with other models.
    if (modelInducer_ && modelInducer_->getModeler()->getModelN() > modeler_->getModelN()) {
        QEL_THROW(IOException, "HmmMap: an inducer of models that don't exist");
    }
}

void HmmMap::requireInducers(const char* operation) const {
    if (modelInducer_ && topoInducer_) return;
    QEL_THROW(Exception, std::string("HmmMap::") + operation + " no Inducers");
}

template <class C>
Topo* HmmMap::resolve(const C& context, Array<int>& models) const {
    const int topoX = topoOf(context, *topoInducer_);
    if (topoX == INDEXNULL) return nullptr;
    Topo* topo = (*topoMap_)[topoX].get();
    // Both sides keep the wider of the two widths, so one flat context serves for all states of
    // the topology.
    const int width = std::max(modelInducer_->getContextLeft(), modelInducer_->getContextRight());
    FlatContext flat = cut(context, width, width);
    return buildModelArray(flat, topo, models) ? topo : nullptr;
}

int HmmMap::getIndex(const Context* context) {
    requireInducers("getIndex");
    if (cache_) {
        const int known = cache_->get(context);
        if (known != INDEXNULL) return known;
    }
    Array<int> models;
    const Topo* topo = resolve(context, models);
    const int hmm = topo ? getIndex(topo, models.data()) : INDEXNULL;
    // A missing HMM isn't remembered, since a later put may make it.
    if (cache_ && hmm != INDEXNULL) cache_->put(context, hmm);
    return hmm;
}

template <class C>
int HmmMap::put_(const C& context) {
    requireInducers("put");
    if (cache_) {
        const int known = cache_->get(context);
        if (known != INDEXNULL) return known;
    }
    Array<int> models;
    Topo* topo = resolve(context, models);
    if (!topo) return INDEXNULL;
    // Reached only with a complete list of models, so no HMM is made with a state that lacks one.
    const int hmm = put(topo, models);
    return cache_ ? cache_->put(context, hmm) : hmm;
}

int HmmMap::put(const Context* context) { return put_(context); }

int HmmMap::put(const FlatContext& context) { return put_(context); }

bool HmmMap::buildModelArray(FlatContext& context, Topo* topo, Array<int>& models) const {
    const Array<unsigned short>& states = topo->getStateArray();
    models.ensureCapacity(static_cast<std::size_t>(models.size() + states.size()));
    bool complete = true;
    for (unsigned short state : states) {
        // The caller's context is changed, and keeps the last state afterwards.
        context.state_ = state;
        models.pushBack(modelInducer_->getModelIndex(context));
        // The loop goes on after a miss, so the list gets one entry per state in any case, with
        // INDEXNULL where there is no model. The entries are appended to what the list already
        // holds.
        complete = complete && models.back() != INDEXNULL;
    }
    return complete;
}

Array<Ref<Context>> HmmMap::modelerContextArray(Context* context) const {
    requireInducers("modelerContextArray");
    const int topoX = topoInducer_->getModel(context);
    if (topoX == INDEXNULL) {
        QEL_THROW(NoSuchElementException, "Couldn't find topology for context.");
    }
    Array<Ref<Context>> contexts;
    for (unsigned short state : (*topoMap_)[topoX]->getStateArray()) {
        contexts.pushBack(new ContextState(context, state, topoMap_->getInstMap().get()));
    }
    return contexts;
}

void HmmMap::createCache(int cacheSize) {
    // Replaces an earlier cache together with its entries. The widths are taken from the inducers
    // now, and decide which units tell two keys apart.
    cache_.emplace(cacheSize, getMaxLeftContext(), getMaxRightContext());
}

}  // namespace QEL
