#pragma once

#include <optional>
#include <string>

#include "base/LruMap.h"
#include "inducer/AbstractInstMap.h"

namespace QEL {

/// Groups units that the models don't tell apart beyond the end of a word. Classes are numbered as
/// they appear; the number after the last stands for an unknown neighbour.
class InstProjector : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/InstProjector", RefObject)

public:
    static constexpr unsigned short kNoClass = 0xFFFF;

    static Ref<InstProjector> construct(AbstractInstMap* instMap,
                                        const Array<unsigned short>& attribs);
    explicit InstProjector(ObjectInputStream* in);
    static Ref<InstProjector> readAndConstruct(ObjectInputStream* in) {
        return new InstProjector(in);
    }
    static void registerClassForDeserialization() { registerReader<InstProjector>(); }
    void write(ObjectOutputStream* out) const;

    /// The unit's class, made when it is new. A unit that does not exist counts as unknown.
    unsigned short registerInst(unsigned short unit);
    void registerInstIfClassAlreadyExists(unsigned short unit) const;
    /// `kNoClass` for a unit unlike all registered ones.
    unsigned short classOf(unsigned short unit) const;
    /// The position of a neighbour in the tables: its class, or the last one for any that is
    /// unknown. Never throws.
    int entryOf(unsigned short unit) const {
        if (unit < instClasses_.size() && instClasses_[unit] != kNoClass) return instClasses_[unit];
        return entryOf_(unit);
    }
    int getClassN() const { return representatives_.size(); }
    /// The first unit of each class; `InstIndexNULL` for the only class without attributes.
    const Array<unsigned short>& getRepresentatives() const { return representatives_; }
    void projectInst(unsigned short unit, Array<unsigned short>& out) const;
    unsigned short getInstN() const { return instMap_->getSize(); }

private:
    InstProjector(AbstractInstMap* instMap, const Array<unsigned short>& attribs);
    bool isKnown(unsigned short unit) const;
    std::u16string projectionOf(unsigned short unit) const;
    int entryOf_(unsigned short unit) const;

    Ref<AbstractInstMap> instMap_;
    Array<unsigned short> attribs_;
    std::optional<IndexSet<unsigned short, std::u16string>> classSet_;  // None in a stored one.
    // The class of each unit, as far as somebody has asked.
    mutable Array<unsigned short> instClasses_;
    Array<unsigned short> representatives_;
};

}  // namespace QEL
