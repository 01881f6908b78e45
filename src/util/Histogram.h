#pragma once

#include "base/FixedPointNumber.h"
#include "base/IWriter.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Vector.h"

namespace QEL {

/// Counts samples in bins. The first samples may be held back to place the bins around them; the
/// outer two bins are open-ended.
template <class T>
class Histogram : public RefObject {
public:
    /// Makes a histogram that places its bins once it has seen `initialSampleCount` samples.
    Histogram(unsigned binCount, int initialSampleCount);
    Histogram(unsigned binCount, T min, T max);

    void addSample(T x);
    /// The bin of a value. May move the outermost bounds outward.
    unsigned getBinIndex(T x);
    void initializeFromData();
    /// The value below which q of the counted samples lie.
    T getQuantileAbs(T q) const;
    String toString() const override;

    int sampleCount = 0;
    unsigned binCount;
    Vector<T> bounds;
    Array<int> counts;
    int bufferedCount = 0;
    int initialSampleCount;
    Array<T> initialSamples;

private:
    void spread(float start, float end);
};

template <class T>
void write(ObjectOutputStream* out, const Histogram<T>& h);
template <class T>
void read(ObjectInputStream* in, Histogram<T>& h);

using HistogramScore = Histogram<ModelScore>;

extern template class Histogram<float>;
extern template class Histogram<ModelScore>;
extern template void write(ObjectOutputStream* out, const Histogram<float>& h);
extern template void write(ObjectOutputStream* out, const Histogram<ModelScore>& h);
extern template void read(ObjectInputStream* in, Histogram<float>& h);
extern template void read(ObjectInputStream* in, Histogram<ModelScore>& h);

void write(ObjectOutputStream* out, const HistogramScore* h);
void read(ObjectInputStream* in, Ref<HistogramScore>& h);

class HistogramFloat : public Histogram<float> {
    QEL_OBJECT("com/velmorantigrix/tessaron/util/HistogramFloat", RefObject)

public:
    using Histogram::Histogram;
    static Ref<HistogramFloat> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<HistogramFloat>(); }

    Ref<HistogramFloat> copy() const;
    void write(ObjectOutputStream* out) const;
};

}  // namespace QEL
