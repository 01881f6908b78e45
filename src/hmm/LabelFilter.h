#pragma once

#include "base/Ref.h"
#include "base/String.h"
#include "inducer/Attrib.h"

namespace QEL {

class LabelItemIterator;

/// How much each frame of a label counts.
class LabelFilter : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/LabelFilter", RefObject)

public:
    virtual double gamma(LabelItemIterator*) { return 1.0; }
};

/// Takes only frames whose unit has an attribute, or only those whose unit lacks it.
class LabelFilterAttribBinary : public LabelFilter {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/LabelFilterAttribBinary", LabelFilter)

public:
    LabelFilterAttribBinary(const String& attribName, const AttribMap* attribs, bool useMatching);
    LabelFilterAttribBinary(const String& attribName, const AbstractInstMap* units,
                            bool useMatching);

    double gamma(LabelItemIterator* cursor) override;
    String toString() const override;

private:
    template <class F>
    void requireBinary(const char* map, F isBinary) const;

    String attribName_;
    unsigned short attrib_;
    bool useMatching_;
};

}  // namespace QEL
