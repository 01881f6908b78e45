#pragma once

#include "base/Array.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"

namespace QEL {

/// Estimates the noise in a band from the lowest energies of successive windows.
class MinimaTracker : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/MinimaTracker", RefObject)

public:
    MinimaTracker(float alpha, unsigned int windowN, unsigned int subWindowN);
    static Ref<MinimaTracker> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<MinimaTracker>(); }

    bool addSample(float energy);
    /// Updates the estimate with the minimum of the window that has just ended.
    bool updateNoiseEstimate();
    bool smoothNoiseEstimate(float value);
    float getNoiseEstimate() const { return estimate_; }

    void write(ObjectOutputStream* out) const;

private:
    static constexpr int kVersion = 0;

    Array<float> window_;
    unsigned int pos_ = 0;
    unsigned int windowN_;
    float alpha_;
    float estimate_ = 0.0f;
    unsigned int subWindowN_;
    float smoothing_ = 0.2f;
    int windowMin_ = 0;
    unsigned int minPos_ = 0;
};

}  // namespace QEL
