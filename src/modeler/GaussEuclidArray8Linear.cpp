#include "modeler/GaussEuclidArray8Linear.h"

#include "base/Exception.h"

namespace QEL {

namespace {

constexpr int kBits = 8;

}  // namespace

void GaussEuclidArray8Linear::initGaussianStorage_() {
    codes = Array<unsigned char>(static_cast<unsigned>(gaussN) * static_cast<unsigned>(dimN),
                                 static_cast<unsigned char>(0));
}

GaussEuclidArray8Linear::GaussEuclidArray8Linear(const GaussEuclidArray8Linear& source,
                                                 const Array<int>& gaussians)
    : dimN(source.dimN), gaussN(gaussians.size()), values(source.values) {
    initGaussianStorage_();
    for (int g = 0; g < gaussN; ++g) {
        if (gaussians[g] < 0 || gaussians[g] >= source.gaussN) {
            QEL_THROW(IndexOutOfBoundsException, "No such Gaussian");
        }
        std::copy_n(source.codesOf(gaussians[g]), dimN, codesOf(g));
    }
}

GaussEuclidArray8Linear::GaussEuclidArray8Linear(const Matrix<float>& means, float quantil)
    : dimN(means.cols()), gaussN(means.rows()) {
    if (dimN > kMaxDimN) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    values = meanRangeOf(means, quantil);
    initGaussianStorage_();
    for (int i = 0; i < codes.size(); ++i) codes[i] = values.codeOf(means.block()[i]);
}

Vector<float> GaussEuclidArray8Linear::getMean(int gauss) const {
    Vector<float> mean;
    mean.resize(dimN);
    for (int d = 0; d < dimN; ++d) mean[d] = values.valueOf(codesOf(gauss)[d]);
    return mean;
}

void GaussEuclidArray8Linear::setMean(int gauss, const Vector<float>& mean) {
    if (mean.size() != dimN) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    for (int d = 0; d < dimN; ++d) codesOf(gauss)[d] = values.codeOf(mean[d]);
}

void GaussEuclidArray8Linear::prepareFeature(const float* x, unsigned char (&out)[kMaxDimN],
                                             int n) const {
    if (n > kMaxDimN) QEL_THROW(Exception, "PreparedFeature dimN too large");
    for (int d = 0; d < n; ++d) out[d] = values.codeOf(x[d]);
    if (n < dimN) std::fill(out + n, out + dimN, static_cast<unsigned char>(0));
}

long long GaussEuclidArray8Linear::distance(const unsigned char* frame, int gauss, long long start,
                                            int factor, long long limit) const {
    const unsigned char* mean = codesOf(gauss);
    const auto square = [&](int d) { return (frame[d] - mean[d]) * (frame[d] - mean[d]); };
    long long sum = start;
    int d = 0;
    for (; d + 4 <= dimN && sum < limit; d += 4) {
        sum += factor * (square(d) + square(d + 1) + square(d + 2) + square(d + 3));
    }
    for (; d < dimN && sum < limit; ++d) sum += factor * square(d);
    return sum;
}

// version, dimensions, Gaussians, bits, codes, range
void GaussEuclidArray8Linear::write(ObjectOutputStream* out) const {
    out->write(0);
    out->write(dimN);
    out->write(gaussN);
    out->write(kBits);
    out->write(reinterpret_cast<const char*>(codes.data()), static_cast<unsigned>(codes.size()));
    out->write(values.min);
    out->write(values.max);
}

GaussEuclidArray8Linear::GaussEuclidArray8Linear(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != 0) {
        QEL_THROW(Exception, "GaussEuclidArray8Linear::loadObject cannot load serialized version " +
                                 std::to_string(version));
    }
    dimN = in->readInt();
    gaussN = in->readInt();
    const int bits = in->readInt();
    if (dimN < 0 || dimN > kMaxDimN || gaussN < 0) {
        QEL_THROW(IOException, "GaussEuclidArray8Linear: impossible size");
    }
    readElements(in, codes, static_cast<long long>(gaussN) * dimN);
    for (unsigned char& code : codes) {
        code = static_cast<unsigned char>(rescaledCode(code, bits, kBits));
    }
    const float min = in->readFloat();
    values.set(min, in->readFloat());
}

}  // namespace QEL
