#pragma once

#include "base/Array.h"
#include "base/IndexSet.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "hmm/Topo.h"

namespace QEL {

class HmmSet;
class MemoryReport;

/// A topology with an acoustic model for each state. Never changes.
class Hmm final : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/Hmm", RefObject)

public:
    static Ref<Hmm> construct(const Array<int>& models, Topo* topo);
    static Ref<Hmm> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<Hmm>(); }

    int hashCode() const override { return static_cast<int>(hashCodeOf(*topo_, getModels())); }
    /// Whether both have the same topology object and the same models.
    bool operator==(const Hmm& other) const {
        return this == &other || equals(other.topo_.get(), other.getModels());
    }
    /// The hash code that an HMM with this topology and these models has, without making one.
    static std::uint32_t hashCodeOf(const Topo& topo, const int* models);
    bool equals(const Topo* topo, const int* models) const;
    String toString() const override;
    String toString(HmmSet* set) const;
    void write(ObjectOutputStream* out) const;

    const Ref<Topo>& getTopo() const { return topo_; }
    int getStateN() const { return topo_->getStateN(); }
    /// The number of each state's model, `INDEXNULL` for none.
    const int* getModels() const { return reinterpret_cast<const int*>(this + 1); }

    // The models follow the object in the same block, whose size the compiler does not know.
    static void operator delete(void* block) noexcept { RefObject::operator delete(block); }

private:
    explicit Hmm(Topo* topo) : topo_(topo) {}
    static void* operator new(std::size_t size, int modelN) {
        return RefObject::operator new(size + static_cast<std::size_t>(modelN) * sizeof(int));
    }
    static void operator delete(void* block, int) noexcept { RefObject::operator delete(block); }

    Ref<Topo> topo_;
};

/// Lets sets take HMMs for one when they say the same.
template <>
struct Type<Ref<Hmm>> {
    static std::uint32_t hashCode(const Ref<Hmm>& hmm) {
        return hmm ? static_cast<std::uint32_t>(hmm->hashCode()) : 0;
    }
    static bool equals(const Ref<Hmm>& a, const Ref<Hmm>& b) {
        return a == b || (a && b && *a == *b);
    }
};

}  // namespace QEL
