#pragma once

#include <optional>

#include "base/LruMap.h"
#include "hmm/HmmSet.h"
#include "inducer/Context.h"
#include "inducer/Inducer.h"

namespace QEL {

/// The HMMs of recently asked contexts.
class HmmCache {
public:
    HmmCache(int cacheSize, short maxLeftContext, short maxRightContext)
        : map_(std::max(cacheSize, 0)), left_(maxLeftContext), right_(maxRightContext) {}

    /// `INDEXNULL` for a context that it doesn't remember.
    int get(const Context* context) { return get_(keyOf(context)); }
    int get(const Ref<Context>& context) { return get(context.get()); }
    int get(const FlatContext& context) { return get_(keyOf(context)); }
    /// Remembers the HMM, unless the context has one already. Returns the one that it has.
    int put(const Context* context, int hmm) { return put_(keyOf(context), hmm); }
    int put(const Ref<Context>& context, int hmm) { return put(context.get(), hmm); }
    int put(const FlatContext& context, int hmm) { return put_(keyOf(context), hmm); }

private:
    std::u16string keyOf(const Context* context) const;
    std::u16string keyOf(const FlatContext& context) const;
    int get_(const std::u16string& key) {
        const int slot = map_.find(key);
        return slot == map_.none ? INDEXNULL : map_.valueAt(slot);
    }
    int put_(const std::u16string& key, int hmm) {
        return map_.valueAt(map_.putIfAbsent(key, hmm));
    }

    LruMap<std::u16string, int> map_;
    int left_;
    int right_;
};

/// Finds the HMM of a sound among its neighbours. One inducer gives the topology, the other the
/// model of each state. Contexts that they don't tell apart share an HMM.
class HmmMap : public HmmSet {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/HmmMap", HmmSet)

public:
    HmmMap(Inducer* topoInducer, Inducer* modelInducer);
    explicit HmmMap(ObjectInputStream* in);
    static Ref<HmmMap> readAndConstruct(ObjectInputStream* in) { return new HmmMap(in); }
    static void registerClassForDeserialization() { registerReader<HmmMap>(); }
    void write(ObjectOutputStream* out) const override;

    using HmmSet::getIndex;
    using HmmSet::put;
    /// The number of the context's HMM, `INDEXNULL` when it doesn't exist.
    int getIndex(const Context* context);
    /// The number of the context's HMM, which is made when it is new. `INDEXNULL` when an inducer
    /// has no answer.
    int put(const Context* context);
    int put(const FlatContext& context);
    /// For each state, the context about which the model inducer is asked.
    Array<Ref<Context>> modelerContextArray(Context* context) const;
    /// Finds a model for every state. False when a state has none.
    bool buildModelArray(FlatContext& context, Topo* topo, Array<int>& models) const;

    short getMaxLeftContext() const { return widest(&Inducer::getContextLeft); }
    short getMaxRightContext() const { return widest(&Inducer::getContextRight); }
    short getMaxLeftXWContext() const { return widest(&Inducer::getXwContextLeft); }
    short getMaxRightXWContext() const { return widest(&Inducer::getXwContextRight); }
    /// How many units a flat context needs on each side for both inducers.
    int getFlatWidth() const { return std::max(getMaxLeftContext(), getMaxRightContext()); }
    const Ref<Inducer>& getModelInducer() const { return modelInducer_; }
    const Ref<Inducer>& getTopoInducer() const { return topoInducer_; }

    void createCache(int cacheSize);
    void deleteCache() { cache_.reset(); }

private:
    static constexpr signed char kVersion = 2;

    /// The larger width of both inducers. A stored map may lack them.
    short widest(short (Inducer::*width)() const) const {
        return std::max(modelInducer_ ? (modelInducer_.get()->*width)() : short{0},
                        topoInducer_ ? (topoInducer_.get()->*width)() : short{0});
    }
    void requireInducers(const char* operation) const;
    /// Finds the topology for a context, and the models of its states. Null when an inducer has no
    /// answer.
    template <class C>
    Topo* resolve(const C& context, Array<int>& models) const;
    template <class C>
    int put_(const C& context);

    Ref<Inducer> modelInducer_;
    Ref<Inducer> topoInducer_;
    std::optional<HmmCache> cache_;
};

}  // namespace QEL
