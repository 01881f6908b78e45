#include "feature/RealFft.h"

#include <bit>
#include <cmath>
#include <memory>
#include <mutex>
#include <numbers>
#include <utility>
#include <vector>

namespace QEL {

int fastlog2(int n) {
    return n >= 2 && std::has_single_bit(static_cast<unsigned>(n))
               ? std::countr_zero(static_cast<unsigned>(n))
               : 0;
}

namespace {

using Complex = std::complex<double>;

/// e^(-2 pi i k / n) for k below n / 2, n being 2^m. Made once and kept.
const Complex* rotations(int m) {
    static std::once_flag made[31];
    static auto* const tables = new std::unique_ptr<Complex[]>[31];
    const std::size_t half = std::size_t{1} << (m - 1);
    std::call_once(made[m], [&] {
        tables[m].reset(new Complex[half]);
        for (std::size_t k = 0; k < half; ++k) {
            const double angle =
                std::numbers::pi * static_cast<double>(k) / static_cast<double>(half);
            tables[m][k] = Complex(std::cos(angle), -std::sin(angle));
        }
    });
    return tables[m].get();
}

Complex times(Complex a, Complex b) {
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

}  // namespace

// The values count as half as many complex ones. Their transform Z holds those of the even and the
// odd values, E and O: Z(k) = E(k) + i O(k), and the spectrum is E(k) + e^(-2 pi i k / n) O(k).
bool FAST(double* b, int n) {
    const int m = fastlog2(n);
    if (m == 0) return false;
    const Complex* w = rotations(m);
    auto* z = reinterpret_cast<Complex*>(b);  // The standard allows this cast.
    const int half = n / 2;

    for (int i = 1, j = 0; i < half; ++i) {
        int bit = half / 2;
        for (; j & bit; bit /= 2) j ^= bit;
        j ^= bit;
        if (i < j) std::swap(z[i], z[j]);
    }
    for (int h = 1; h < half; h *= 2) {
        // The rotations are those for n values, so only every `step`th is needed.
        const int step = half / h;
        for (int i = 0; i < half; i += 2 * h) {
            for (int j = 0; j < h; ++j) {
                const Complex turned = times(z[i + j + h], w[j * step]);
                z[i + j + h] = z[i + j] - turned;
                z[i + j] += turned;
            }
        }
    }

    z[0] = {z[0].real() + z[0].imag(), z[0].real() - z[0].imag()};
    for (int k = 1; k < half - k; ++k) {
        const Complex a = z[k];
        const Complex c = std::conj(z[half - k]);
        const Complex even = 0.5 * (a + c);
        const Complex odd = times(0.5 * (a - c), Complex(w[k].imag(), -w[k].real()));
        z[k] = even + odd;
        z[half - k] = std::conj(even - odd);
    }
    if (half > 1) z[half / 2] = std::conj(z[half / 2]);
    return true;
}

void FFT(std_complex<float>* data, int n) {
    std::vector<double> b(static_cast<std::size_t>(n));
    for (int i = 0; i < n; ++i)
        b[static_cast<std::size_t>(i)] = static_cast<double>(data[i].real());
    FAST(b.data(), n);
    data[0] = static_cast<float>(b[0]);
    data[n / 2] = static_cast<float>(b[1]);
    for (int k = 1; k < n / 2; ++k) {
        const auto re = static_cast<float>(b[static_cast<std::size_t>(2 * k)]);
        const auto im = static_cast<float>(b[static_cast<std::size_t>(2 * k + 1)]);
        data[k] = {re, -im};
        data[n - k] = {re, im};
    }
}

}  // namespace QEL
