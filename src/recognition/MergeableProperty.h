#pragma once

#include "util/Property.h"

namespace QEL {

/// A property that is joined with that of the parent profile.
class MergeableProperty : public Property {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/MergeableProperty", Property)

public:
    using Property::Property;

    virtual void combine(Property* parent) = 0;
    virtual void undoCombine() = 0;
};

}  // namespace QEL
