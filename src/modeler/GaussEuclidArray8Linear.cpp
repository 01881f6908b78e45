#include "modeler/GaussEuclidArray8Linear.h"

#include "base/Exception.h"

namespace QEL {

namespace {

constexpr int kBits = 8;

}  // namespace

void GaussEuclidArray8Linear::initGaussianStorage_() {
    codes_ = Array<unsigned char>(static_cast<unsigned>(gaussN_) * static_cast<unsigned>(dimN_),
                                  static_cast<unsigned char>(0));
}

GaussEuclidArray8Linear::GaussEuclidArray8Linear(const GaussEuclidArray8Linear& source,
                                                 const Array<int>& gaussians)
    : dimN_(source.dimN_), gaussN_(gaussians.size()), values_(source.values_) {
    initGaussianStorage_();
    for (int g = 0; g < gaussN_; ++g) {
        if (gaussians[g] < 0 || gaussians[g] >= source.gaussN_) {
            QEL_THROW(IndexOutOfBoundsException, "No such Gaussian");
        }
        std::copy_n(source.codesOf(gaussians[g]), dimN_, codesOf(g));
    }
}

GaussEuclidArray8Linear::GaussEuclidArray8Linear(const Matrix<float>& means, float quantil)
    : dimN_(means.cols()), gaussN_(means.rows()) {
    if (dimN_ > kMaxDimN) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    values_ = meanRangeOf(means, quantil);
    initGaussianStorage_();
    for (int i = 0; i < codes_.size(); ++i) codes_[i] = values_.codeOf(means.block()[i]);
}

Vector<float> GaussEuclidArray8Linear::getMean(int gauss) const {
    Vector<float> mean;
    mean.resize(dimN_);
    for (int d = 0; d < dimN_; ++d) mean[d] = values_.valueOf(codesOf(gauss)[d]);
    return mean;
}

void GaussEuclidArray8Linear::setMean(int gauss, const Vector<float>& mean) {
    if (mean.size() != dimN_) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    for (int d = 0; d < dimN_; ++d) codesOf(gauss)[d] = values_.codeOf(mean[d]);
}

void GaussEuclidArray8Linear::prepareFeature(const float* x, unsigned char (&out)[kMaxDimN],
                                             int n) const {
    if (n > kMaxDimN) QEL_THROW(Exception, "PreparedFeature dimN too large");
    for (int d = 0; d < n; ++d) out[d] = values_.codeOf(x[d]);
    if (n < dimN_) std::fill(out + n, out + dimN_, static_cast<unsigned char>(0));
}

long long GaussEuclidArray8Linear::distance(const unsigned char* frame, int gauss, long long start,
                                            int factor, long long limit) const {
    const unsigned char* mean = codesOf(gauss);
    const auto square = [&](int d) { return (frame[d] - mean[d]) * (frame[d] - mean[d]); };
    long long sum = start;
    int d = 0;
    for (; d + 4 <= dimN_ && sum < limit; d += 4) {
        sum += factor * (square(d) + square(d + 1) + square(d + 2) + square(d + 3));
    }
    for (; d < dimN_ && sum < limit; ++d) sum += factor * square(d);
    return sum;
}

// version, dimensions, Gaussians, bits, codes, range
void GaussEuclidArray8Linear::write(ObjectOutputStream* out) const {
    out->write(0);
    out->write(dimN_);
    out->write(gaussN_);
    out->write(kBits);
    out->write(reinterpret_cast<const char*>(codes_.data()), static_cast<unsigned>(codes_.size()));
    out->write(values_.min);
    out->write(values_.max);
}

GaussEuclidArray8Linear::GaussEuclidArray8Linear(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != 0) {
        QEL_THROW(Exception, "GaussEuclidArray8Linear::loadObject cannot load serialized version " +
                                 std::to_string(version));
    }
    dimN_ = in->readInt();
    gaussN_ = in->readInt();
    const int bits = in->readInt();
    if (dimN_ < 0 || dimN_ > kMaxDimN || gaussN_ < 0) {
        QEL_THROW(IOException, "GaussEuclidArray8Linear: impossible size");
    }
    readElements(in, codes_, static_cast<long long>(gaussN_) * dimN_);
    for (unsigned char& code : codes_) {
        code = static_cast<unsigned char>(rescaledCode(code, bits, kBits));
    }
    const float min = in->readFloat();
    values_.set(min, in->readFloat());
}

}  // namespace QEL
