#pragma once

#include "util/Property.h"

namespace QEL {

/// A property that doesn't hide that of the parent profile, but is combined with it.
class MergeableProperty : public Property {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/MergeableProperty", Property)

public:
    using Property::Property;

    virtual void combine(Property* parent) = 0;
    virtual void undoCombine() = 0;
};

}  // namespace QEL
