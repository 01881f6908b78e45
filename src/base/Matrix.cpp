#include "base/Matrix.h"

#include <cmath>
#include <cstring>
#include <type_traits>

#include "base/Log.h"

namespace QEL {

namespace {

/// The square root of p^2 + q^2, without overflow on the way.
template <class T>
T pythag(T p, T q) {
    p = std::abs(p);
    q = std::abs(q);
    if (p > q) {
        const double ratio = static_cast<double>(q) / static_cast<double>(p);
        return p * static_cast<T>(std::sqrt(1.0 + ratio * ratio));
    }
    if (q == 0) return 0;
    const double ratio = static_cast<double>(p) / static_cast<double>(q);
    return q * static_cast<T>(std::sqrt(1.0 + ratio * ratio));
}

template <class T>
T withSign(T x, T y) {
    return y >= 0 ? std::abs(x) : -std::abs(x);
}

template <class T>
T rootWithSign(T s, T f) {
    return static_cast<T>(withSign(std::sqrt(static_cast<double>(s)), static_cast<double>(f)));
}

// Golub-Reinsch: Householder reduction to a bidiagonal matrix (w on the diagonal, e above it),
// then implicitly shifted QR sweeps, which chase each element of e to zero from the end on.
template <class T>
void decompose(SimpleMatrix<T>& a, Vector<T>& w, SimpleMatrix<T>& v) {
    const int m = a.rows();
    const int n = a.cols();
    w.resize(n);
    v.resize(n, n);
    Vector<T> e(static_cast<unsigned>(n));
    T g = 0;
    T scale = 0;
    T anorm = 0;
    int l = 0;

    for (int i = 0; i < n; ++i) {
        l = i + 1;
        e[i] = scale * g;
        g = scale = 0;
        if (i < m) {
            for (int k = i; k < m; ++k) scale += std::abs(a[k][i]);
            if (scale != 0) {
                const T inverse = 1 / scale;
                T s = 0;
                for (int k = i; k < m; ++k) {
                    a[k][i] *= inverse;
                    s += a[k][i] * a[k][i];
                }
                T f = a[i][i];
                g = -rootWithSign(s, f);
                const T h = 1 / (f * g - s);
                a[i][i] = f - g;
                for (int j = l; j < n; ++j) {
                    s = 0;
                    for (int k = i; k < m; ++k) s += a[k][i] * a[k][j];
                    f = s * h;
                    for (int k = i; k < m; ++k) a[k][j] += f * a[k][i];
                }
                for (int k = i; k < m; ++k) a[k][i] *= scale;
            }
        }
        w[i] = scale * g;
        g = scale = 0;
        if (i < m && i != n - 1) {
            for (int k = l; k < n; ++k) scale += std::abs(a[i][k]);
            if (scale != 0) {
                const T inverse = 1 / scale;
                T s = 0;
                for (int k = l; k < n; ++k) {
                    a[i][k] *= inverse;
                    s += a[i][k] * a[i][k];
                }
                const T f = a[i][l];
                g = -rootWithSign(s, f);
                const T h = 1 / (f * g - s);
                a[i][l] = f - g;
                for (int k = l; k < n; ++k) e[k] = a[i][k] * h;
                for (int j = l; j < m; ++j) {
                    s = 0;
                    for (int k = l; k < n; ++k) s += a[j][k] * a[i][k];
                    for (int k = l; k < n; ++k) a[j][k] += s * e[k];
                }
                for (int k = l; k < n; ++k) a[i][k] *= scale;
            }
        }
        anorm = std::max(anorm, std::abs(w[i]) + std::abs(e[i]));
    }

    for (int i = n - 1; i >= 0; --i) {
        if (i < n - 1) {
            if (g != 0) {
                for (int j = l; j < n; ++j) v[j][i] = a[i][j] / (g * a[i][l]);
                for (int j = l; j < n; ++j) {
                    T s = 0;
                    for (int k = l; k < n; ++k) s += a[i][k] * v[k][j];
                    for (int k = l; k < n; ++k) v[k][j] += s * v[k][i];
                }
            }
            for (int j = l; j < n; ++j) v[i][j] = v[j][i] = 0;
        }
        v[i][i] = 1;
        g = e[i];
        l = i;
    }

    for (int i = std::min(m, n) - 1; i >= 0; --i) {
        l = i + 1;
        g = w[i];
        for (int j = l; j < n; ++j) a[i][j] = 0;
        if (g != 0) {
            g = 1 / g;
            for (int j = l; j < n; ++j) {
                T s = 0;
                for (int k = l; k < m; ++k) s += a[k][i] * a[k][j];
                const T f = (s / a[i][i]) * g;
                for (int k = i; k < m; ++k) a[k][j] += f * a[k][i];
            }
            for (int j = i; j < m; ++j) a[j][i] *= g;
        } else {
            for (int j = i; j < m; ++j) a[j][i] = 0;
        }
        a[i][i] += 1;
    }

    const auto rotate = [](SimpleMatrix<T>& x, int rows, int p, int q, T c, T s) {
        for (int r = 0; r < rows; ++r) {
            const T y = x[r][p];
            const T z = x[r][q];
            x[r][p] = y * c + z * s;
            x[r][q] = z * c - y * s;
        }
    };
    const auto vanishes = [&](T x) { return std::abs(x) + anorm == anorm; };
    for (int k = n - 1; k >= 0; --k) {
        for (int iteration = 1;; ++iteration) {
            bool cancel = false;
            // Not-a-number never counts as 0, so the search also has to end at the first column.
            for (l = k; l > 0; --l) {
                if (vanishes(e[l])) break;
                if (vanishes(w[l - 1])) {
                    cancel = true;
                    break;
                }
            }
            if (cancel) {
                T c = 0;
                T s = 1;
                for (int i = l; i <= k; ++i) {
                    const T f = s * e[i];
                    e[i] = c * e[i];
                    if (vanishes(f)) break;
                    g = w[i];
                    T h = pythag(f, g);
                    w[i] = h;
                    h = 1 / h;
                    c = g * h;
                    s = -f * h;
                    rotate(a, m, l - 1, i, c, s);
                }
            }
            T z = w[k];
            if (l == k) {
                if (z < 0) {
                    w[k] = -z;
                    for (int j = 0; j < n; ++j) v[j][k] = -v[j][k];
                }
                break;
            }
            if (iteration == 30) {
                Log::getErr()->write("WARNING: SVD did not converge after 30 Iterations");
                std::fill(w.begin(), w.end(), T(0));
                return;
            }
            T x = w[l];
            T y = w[k - 1];
            g = e[k - 1];
            T h = e[k];
            T f = ((y - z) * (y + z) + (g - h) * (g + h)) / (2 * h * y);
            g = pythag(f, T(1));
            f = ((x - z) * (x + z) + h * (y / (f + withSign(g, f)) - h)) / x;
            T c = 1;
            T s = 1;
            for (int j = l; j < k; ++j) {
                const int i = j + 1;
                g = e[i];
                y = w[i];
                h = s * g;
                g = c * g;
                z = pythag(f, h);
                e[j] = z;
                c = f / z;
                s = h / z;
                f = x * c + g * s;
                g = g * c - x * s;
                h = y * s;
                y = y * c;
                rotate(v, n, j, i, c, s);
                z = pythag(f, h);
                w[j] = z;
                if (z != 0) {
                    const T r = 1 / z;
                    c = f * r;
                    s = h * r;
                }
                f = c * g + s * y;
                x = c * y - s * g;
                rotate(a, m, j, i, c, s);
            }
            e[l] = 0;
            e[k] = f;
            w[k] = x;
        }
    }
}

/// Computes the products of R rows with C others at the same time, so that each element that is
/// read is used several times.
template <int R, int C, class T>
void multiplyRows(const T* x, int xStride, const T* y, int yStride, int n, T* out, int outStride) {
    constexpr int kLanes = 16 / sizeof(T);
    typedef T Lanes __attribute__((vector_size(16)));
    const auto load = [](const T* from) {
        Lanes lanes;
        std::memcpy(&lanes, from, sizeof lanes);
        return lanes;
    };
    Lanes sums[R][C] = {};
    int k = 0;
    for (; k + kLanes <= n; k += kLanes) {
        Lanes fromX[R];
        for (int r = 0; r < R; ++r) fromX[r] = load(x + r * xStride + k);
        for (int c = 0; c < C; ++c) {
            const Lanes fromY = load(y + c * yStride + k);
            for (int r = 0; r < R; ++r) sums[r][c] += fromX[r] * fromY;
        }
    }
    for (int r = 0; r < R; ++r) {
        for (int c = 0; c < C; ++c) {
            T sum = 0;
            for (int i = 0; i < kLanes; ++i) sum += sums[r][c][i];
            for (int i = k; i < n; ++i) sum += x[r * xStride + i] * y[c * yStride + i];
            out[r * outStride + c] = sum;
        }
    }
}

}  // namespace

template <class T>
Matrix<T>& Matrix<T>::svd(Vector<T>& w, Matrix& v) {
    decompose<T>(*this, w, v);
    return *this;
}

template <class T>
Matrix<T>& Matrix<T>::mulMT(const Matrix& a, const Matrix& b, bool extraColumn) {
    const int n = a.cols();
    const bool bias = b.cols() == n + 1;
    if (b.cols() != n && !bias) {
        throwException(IllegalArgumentException("Mismatch between source matrices sizes"));
    }
    const int rows = a.rows();
    const int cols = b.rows();
    this->resize(rows, cols + (extraColumn ? 1 : 0));
    const auto multiply = [&]<int R>(int i, std::integral_constant<int, R>) {
        int j = 0;
        for (; j + 4 <= cols; j += 4) {
            multiplyRows<R, 4>(a.row(i), n, b.row(j), b.cols(), n, this->row(i) + j, this->cols_);
        }
        for (; j < cols; ++j) {
            multiplyRows<R, 1>(a.row(i), n, b.row(j), b.cols(), n, this->row(i) + j, this->cols_);
        }
    };
    int i = 0;
    for (; i + 2 <= rows; i += 2) multiply(i, std::integral_constant<int, 2>());
    if (i < rows) multiply(i, std::integral_constant<int, 1>());
    for (i = 0; i < rows; ++i) {
        T* result = this->row(i);
        for (int j = 0; bias && j < cols; ++j) result[j] += b.row(j)[n];
        if (extraColumn) result[cols] = 0;
    }
    return *this;
}

template <class T>
Matrix<T>& Matrix<T>::inv(const Matrix& m) {
    if (m.rows() != m.cols()) QEL_THROW(IllegalArgumentException, "Matrix must be square");
    const int n = m.rows();
    Matrix u(m);
    Matrix v(n, n);
    Vector<T> w(static_cast<unsigned>(n));
    u.svd(w, v);
    const T largest = n ? *std::max_element(w.begin(), w.end()) : T(0);
    if (largest == 0) {
        Log::getInfo()->write("WARNING: Matrix inversion failed!!! \n");
        return *this;
    }
    for (int j = 0; j < n; ++j) {
        if (!(static_cast<double>(w[j]) > static_cast<double>(largest) * 1e-19)) continue;
        for (int i = 0; i < n; ++i) v[i][j] /= w[j];
    }
    return mulMT(v, u, false);
}

template <class T>
void Matrix<T>::extract(const Matrix& source, int startRow, int rowN, int colN) {
    if (source.rows() == 0 || source.cols() == 0) {
        QEL_THROW(IllegalArgumentException, "Illegal source matrix");
    }
    if (startRow < 0 || startRow >= source.rows()) {
        QEL_THROW(IllegalArgumentException, "Illegal starting indices");
    }
    if (rowN < 1 || colN < 1 || rowN > source.rows() - startRow || colN > source.cols() ||
        rowN > this->rows_ || colN > this->cols_) {
        QEL_THROW(IllegalArgumentException, "Illegal size for sub-matrix");
    }
    for (int r = 0; r < rowN; ++r) std::copy_n(source.row(startRow + r), colN, this->row(r));
}

template <class T>
void Matrix<T>::softmax() {
    if (this->cols_ == 0) return;
    const int last = this->cols_ - 1;
    for (int r = 0; r < this->rows_; ++r) {
        T* x = this->row(r);
        T highest = 0;
        for (int c = 0; c < last; ++c) highest = std::max(highest, x[c]);
        x[last] = highest < T(300) ? static_cast<T>(fastExp(-static_cast<double>(highest))) : T(0);
        double sum = static_cast<double>(x[last]);
        for (int c = 0; c < last; ++c) {
            const double d = static_cast<double>(x[c]) - static_cast<double>(highest);
            x[c] = d > -300.0 ? static_cast<T>(fastExp(d)) : T(0);
            sum += static_cast<double>(x[c]);
        }
        const T factor = T(1) / static_cast<T>(sum);
        for (int c = 0; c <= last; ++c) x[c] *= factor;
    }
}

template <class T>
void Matrix<T>::tanh() {
    for (T& x : this->block_) {
        if (x <= T(-10)) {
            x = -1;
        } else if (x >= T(10)) {
            x = 1;
        } else {
            x = static_cast<T>(2.0 / (fastExp(static_cast<double>(x), -3025550.0) + 1.0) - 1.0);
        }
    }
}

namespace {

void checkTargets(bool fit) {
    if (!fit) {
        throwException(IllegalArgumentException("Mismatch between output and target matrices"));
    }
}

}  // namespace

template <class T>
void Matrix<T>::linearDelta(const Matrix& output, const Matrix& targets) {
    checkTargets(output.rows() == targets.rows() && output.cols() == targets.cols());
    this->sub(targets, output);
}

template <class T>
void Matrix<T>::linearDelta(const Matrix& output, const Vector<short>& targetX) {
    checkTargets(output.rows() == targetX.size());
    this->resize(output.rows(), output.cols());
    for (int r = 0; r < output.rows(); ++r) {
        for (int c = 0; c < output.cols(); ++c) {
            this->at(r, c) = (c == targetX[r] ? T(1) : T(0)) - output.at(r, c);
        }
    }
}

template <class T>
void Matrix<T>::softmaxDelta(const Matrix& output, const Vector<short>& targetX) {
    checkTargets(output.rows() == targetX.size());
    this->resize(output.rows(), std::max(output.cols() - 1, 0));
    for (int r = 0; r < output.rows(); ++r) {
        if (targetX[r] < 0 || targetX[r] >= output.cols()) {
            QEL_THROW(IndexOutOfBoundsException, "Illegal target index");
        }
        for (int c = 0; c < this->cols_; ++c) {
            this->at(r, c) = (c == targetX[r] ? T(1) : T(0)) - output.at(r, c);
        }
    }
}

template <class T>
void Matrix<T>::softmaxDelta(const Matrix& output, const Matrix& targets) {
    checkTargets(output.rows() == targets.rows() && output.cols() == targets.cols());
    this->resize(output.rows(), std::max(output.cols() - 1, 0));
    for (int r = 0; r < output.rows(); ++r) {
        for (int c = 0; c < this->cols_; ++c) {
            T others = 0;
            for (int k = 0; k < targets.cols(); ++k) {
                if (k != c) others += targets.at(r, k);
            }
            const T y = output.at(r, c);
            this->at(r, c) = (1 - y) * targets.at(r, c) - y * others;
        }
    }
}

template <class T>
double Matrix<T>::logdet(double& sign) const {
    if (this->rows_ != this->cols_) QEL_THROW(IllegalArgumentException, "Requires square matrix");
    Log::getErr()->write("Disabled by _TESSARON_FULL\n");
    double sum = 0.0;
    for (int d = 0; d < this->rows_; ++d) {
        const auto x = static_cast<double>(this->at(d, d));
        if (x < 0) sign = -sign;
        sum += std::log(std::abs(x));
    }
    return sum;
}

template <class T>
double Matrix<T>::entropy() const {
    constexpr double kSmoothing = 0.01;
    double entropy = 0.0;
    for (int r = 0; r < this->rows_; ++r) {
        double sum = 0.0;
        for (int c = 0; c < this->cols_; ++c) sum += static_cast<double>(this->at(r, c));
        const double factor = 1 / (sum + kSmoothing);
        double e = 0.0;
        for (int c = 0; c < this->cols_; ++c) {
            const double q =
                (static_cast<double>(this->at(r, c)) + kSmoothing / this->cols_) * factor;
            e += q * std::log(q);
        }
        entropy -= e * sum;
    }
    return entropy;
}

template class Matrix<float>;
template class Matrix<double>;

}  // namespace QEL
