/*
 * Counts samples in bins and estimates quantiles from the counts, for floats and for fixed-point
 * scores. When first samples are to be held back, addSample fills a buffer, and the next sample
 * after that makes initializeFromData spread the bounds around the buffered ones and count them.
 * From then on getBinIndex picks the bin of each sample. The stored form includes the buffer, so a
 * histogram that is still filling it can go on after loading.
 */
#include "util/Histogram.h"

#include <climits>

namespace QEL {

namespace {

constexpr int kHistogramVersion = 1;

float asFloat(float x) { return x; }
float asFloat(ModelScore x) { return x.toFloat(); }

float marginOf(float width) { return width * 0.33333334f; }
ModelScore marginOf(ModelScore width) { return ModelScore::fromRaw(width.raw() / 3); }

/// The index of x among `innerCount` bins from `first` to `last`. Not-a-number gives some valid
/// index, too.
int innerBin(float x, float first, float last, int innerCount) {
    return saturate<int>((x - first) * static_cast<float>(innerCount) / (last - first));
}
int innerBin(ModelScore x, ModelScore first, ModelScore last, int innerCount) {
    if (last == first) return 0;
    // Unsigned, since the difference wraps like all sums of scores.
    const std::uint32_t spread =
        static_cast<std::uint32_t>((x - first).toInt()) * static_cast<std::uint32_t>(innerCount);
    return (ModelScore(static_cast<int>(spread)) / (last - first)).toInt();
}

// Written as a negation so that not-a-number counts as outside, too.
bool isAbove(float q, int count) { return !(q >= 0 && q <= static_cast<float>(count)); }
// A score has 256 raw steps per whole number. The product is taken in 64 bits because it may not
// fit an int.
bool isAbove(ModelScore q, int count) { return q.raw() < 0 || q.raw() > std::int64_t{count} * 256; }

template <class T>
T fromCount(int count) {
    if constexpr (std::is_same_v<T, float>) {
        return static_cast<float>(count);
    } else {
        return T(count);
    }
}

}  // namespace

// Bin i lies between bounds[i] and bounds[i + 1], hence one more bound than bins. A negative
// number of first samples gives an empty buffer.
template <class T>
Histogram<T>::Histogram(unsigned binCount, int initialSampleCount)
    : binCount(binCount),
      bounds(binCount + 1),
      counts(binCount, 0),
      initialSampleCount(initialSampleCount),
      initialSamples(static_cast<unsigned>(std::max(initialSampleCount, 0)), T()) {}

template <class T>
Histogram<T>::Histogram(unsigned binCount, T min, T max) : Histogram(binCount, 0) {
    spread(asFloat(min), asFloat(max));
}

// Each bound is computed from its index, not from the one before, so rounding errors don't pile
// up. With 4 bins from 0 to 8 the bounds are 0, 2, 4, 6 and 8.
template <class T>
void Histogram<T>::spread(float start, float end) {
    const float step = (end - start) / static_cast<float>(binCount);
    for (unsigned i = 0; i <= binCount; ++i) {
        bounds[i] = static_cast<T>(start + step * static_cast<float>(i));
    }
}

template <class T>
void Histogram<T>::addSample(T x) {
    if (initialSampleCount > 0 && bufferedCount < initialSampleCount) {
        initialSamples[bufferedCount++] = x;
        return;
    }
    if (initialSampleCount > 0 && bufferedCount == initialSampleCount) {
        // Must rise before the call, because initializeFromData feeds the buffer through addSample
        // again. At one above initialSampleCount both branches are skipped; otherwise the first
        // buffered sample would start the same step over without end.
        ++bufferedCount;
        initializeFromData();
    }
    ++counts[getBinIndex(x)];
    ++sampleCount;
}

template <class T>
void Histogram<T>::initializeFromData() {
    if (initialSamples.empty()) return;
    sampleCount = 0;
    std::fill(counts.begin(), counts.end(), 0);
    const auto [lowest, highest] =
        std::minmax_element(initialSamples.begin(), initialSamples.end());
    // Adds a third of the range on each side: samples from 0 to 3 give bounds from -1 to 4. When
    // all samples are equal, all bounds coincide and the samples go to bin 0.
    const T margin = marginOf(*highest - *lowest);
    spread(asFloat(*lowest - margin), asFloat(*highest + margin));
    for (const T& x : initialSamples) addSample(x);
}

// The inner bins are equally wide, so their index can be computed; the outer two may have been
// stretched by earlier samples. With bounds 0, 2, 4, 6 and 8, the value 4 gives (4 - 2) * 2 / (6 -
// 2) = 1 and so bin 2, while 11 goes to bin 3 and moves the last bound to 11.
template <class T>
unsigned Histogram<T>::getBinIndex(T x) {
    const int n = static_cast<int>(binCount);
    if (x <= bounds[std::min(1, n)]) {
        if (x < bounds[0]) bounds[0] = x;
        return 0;
    }
    if (x >= bounds[n - 1]) {
        if (x > bounds[n]) bounds[n] = x;
        return binCount - 1;
    }
    // Capping before the addition keeps 1 + inner from overflowing. With a single bin the cap is
    // -1, which leads to bin 0.
    const int inner = std::min(innerBin(x, bounds[1], bounds[n - 1], n - 2), n - 2);
    return static_cast<unsigned>(std::max(1 + inner, 0));
}

// Here q is a number of samples from 0 to sampleCount, not a fraction. Half of sampleCount asks
// for the median.
template <class T>
T Histogram<T>::getQuantileAbs(T q) const {
    if (sampleCount == 0 || sampleCount < initialSampleCount) {
        QEL_THROW(Exception, "Cannot estimate quantiles without sufficient data");
    }
    if (isAbove(q, sampleCount)) {
        QEL_THROW(IllegalArgumentException, "quantile must be in [0,1]");
    }
    int total = counts[0];
    int i = 0;
    while (i + 1 < static_cast<int>(binCount) && fromCount<T>(total) < q) total += counts[++i];
    // When T is a score, this gives 0 for very large counts.
    const T count = fromCount<T>(counts[i]);
    // Avoids a division by zero, as for q = 0 with an empty first bin.
    if (count == T()) return bounds[i];
    // Assumes that samples are spread evenly within the bin. With bounds 0, 2, 4, 6, counts 2, 4,
    // 2 and q = 4, the walk stops at bin 1 with a total of 6, and the result is 2 + 2 * (4 - (6 -
    // 4)) / 4 = 3.
    return bounds[i] + (bounds[i + 1] - bounds[i]) * (count - (fromCount<T>(total) - q)) / count;
}

template <class T>
String Histogram<T>::toString() const {
    const Ref<StringWriter> text = StringWriter::construct();
    for (int i = 0; i < static_cast<int>(binCount); ++i) {
        *text << asFloat(bounds[i]) << "-" << asFloat(bounds[i + 1]) << " " << counts[i] << "\n";
    }
    return text->toString();
}

// version, bin count, bounds, number of first samples, sample count, counts, samples taken, first
// samples
template <class T>
void write(ObjectOutputStream* out, const Histogram<T>& h) {
    out->write(kHistogramVersion);
    out->write(h.binCount);
    write(out, h.bounds);
    out->write(h.initialSampleCount);
    out->write(h.sampleCount);
    write(out, h.counts);
    out->write(h.bufferedCount);
    write(out, h.initialSamples);
}

// Everything is read into locals first, and h changes only after all checks have passed.
template <class T>
void read(ObjectInputStream* in, Histogram<T>& h) {
    const int version = in->readInt();
    if (version != kHistogramVersion)
        throwUnexpectedSerializedVersion("HistogramSerialization", version);
    const int binCount = in->readInt();
    Vector<T> bounds;
    read(in, bounds);
    if (binCount < 1 || binCount != bounds.size() - 1) {
        QEL_THROW(IllegalArgumentException, "Load error: bounds are the wrong size for histogram");
    }
    const int initialSampleCount = in->readInt();
    const int sampleCount = in->readInt();
    Array<int> counts;
    read(in, counts);
    const int bufferedCount = in->readInt();
    Array<T> initialSamples;
    read(in, initialSamples);
    long long sum = 0;
    bool sound = counts.size() == binCount && initialSampleCount >= 0 &&
                 initialSamples.size() == initialSampleCount && bufferedCount >= 0 &&
                 bufferedCount <= static_cast<long long>(initialSampleCount) + 1;
    for (int count : counts) {
        sound = sound && count >= 0;
        sum += count;
    }
    // The sum must fit an int, since getQuantileAbs adds the counts in one. sampleCount may not
    // exceed it, or an accepted q could lie beyond the last count.
    if (!sound || sampleCount < 0 || sampleCount > sum || sum > INT_MAX) {
        QEL_THROW(IllegalArgumentException, "Load error: bounds are the wrong size for histogram");
    }
    h.binCount = static_cast<unsigned>(binCount);
    h.bounds = bounds;
    h.initialSampleCount = initialSampleCount;
    h.sampleCount = sampleCount;
    h.counts = counts;
    h.bufferedCount = bufferedCount;
    h.initialSamples = initialSamples;
}

template class Histogram<float>;
template class Histogram<ModelScore>;
template void write(ObjectOutputStream* out, const Histogram<float>& h);
template void write(ObjectOutputStream* out, const Histogram<ModelScore>& h);
template void read(ObjectInputStream* in, Histogram<float>& h);
template void read(ObjectInputStream* in, Histogram<ModelScore>& h);

void write(ObjectOutputStream* out, const HistogramScore* h) { write(out, *h); }

void read(ObjectInputStream* in, Ref<HistogramScore>& h) {
    h = new HistogramScore(100, 10);
    read(in, *h);
}

Ref<HistogramFloat> HistogramFloat::readAndConstruct(ObjectInputStream* in) {
    const Ref<HistogramFloat> h(new HistogramFloat(100, 10));
    read(in, static_cast<Histogram<float>&>(*h));
    return h;
}

Ref<HistogramFloat> HistogramFloat::copy() const { return new HistogramFloat(*this); }

void HistogramFloat::write(ObjectOutputStream* out) const {
    QEL::write(out, static_cast<const Histogram<float>&>(*this));
}

}  // namespace QEL
