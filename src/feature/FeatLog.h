#pragma once

#include "feature/Feature.h"

namespace QEL {

/// The natural logarithm of each value plus one.
class FeatLog : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatLog", Feature)

public:
    /// Takes the first `dimN` values of the source.
    FeatLog(Feature* source, unsigned int dimN);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatLog>(); }

    /// ln(1 + value); 0 for a negative value.
    static float getLog(int value);

    bool nextFrame() override;
    unsigned int getDimN() const override { return dimN_; }
    void write(ObjectOutputStream* out) const override;

private:
    unsigned int dimN_;
};

}  // namespace QEL
