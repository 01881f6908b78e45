/*
 * Runs the spectral stages on small inputs whose results can be worked out apart from them: a
 * plain Fourier sum, the squared sum of window weights, a constant spectrum, ln 2. The stage tests
 * put a chain on top of FeatAdc, whose frames here pass the raw samples on, so samples can stand
 * in for a spectrum. framesOf feeds the chain and returns integers in which 65536 is 1.0. The
 * cosine transforms at the end are called directly, without a chain.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <random>

#include "feature/DiscreteCosineTransform.h"
#include "feature/FeatAdc.h"
#include "feature/FeatCep.h"
#include "feature/FeatFft.h"
#include "feature/FeatLog.h"
#include "feature/FeatMel.h"
#include "feature/Frames.h"
#include "feature/RealFft.h"

namespace QEL {
namespace {

TEST(RealFft, agreesWithAPlainTransform) {
    std::mt19937 random(1);
    for (int n : {2, 4, 8, 64, 512}) {
        std::vector<double> x(static_cast<std::size_t>(n));
        std::vector<std_complex<float>> z(x.size());
        for (std::size_t i = 0; i < x.size(); ++i) {
            x[i] = static_cast<double>(random() % 2001) - 1000;
            // The 5 in the imaginary part must have no effect. If FFT used it, bin 0 would gain 5n
            // in its imaginary part.
            z[i] = {static_cast<float>(x[i]), 5.0f};
        }
        std::vector<double> b = x;
        ASSERT_TRUE(FAST(b.data(), n));
        FFT(z.data(), n);
        for (int k = 0; k < n; ++k) {
            std::complex<double> sum;
            for (int i = 0; i < n; ++i) {
                sum += x[static_cast<std::size_t>(i)] *
                       std::polar(1.0, -2 * std::numbers::pi * k * i / n);
            }
            const auto at = static_cast<std::size_t>(2 * k);
            // FAST packs its results into the n input doubles. Bins 0 and n/2 are real, so they
            // share b[0] and b[1], and a bin k between them is at b[2k] and b[2k + 1]. For n = 8,
            // bin 4 is in b[1] and bin 3 in b[6] and b[7].
            if (k % (n / 2) == 0) {
                EXPECT_NEAR(b[k == 0 ? 0 : 1], sum.real(), 1e-8) << n << " " << k;
            }
            if (k > 0 && k < n / 2) {
                EXPECT_NEAR(b[at], sum.real(), 1e-8) << n << " " << k;
                EXPECT_NEAR(b[at + 1], sum.imag(), 1e-8) << n << " " << k;
            }
            EXPECT_NEAR(z[at / 2].real(), sum.real(), 0.01) << n << " " << k;
            EXPECT_NEAR(z[at / 2].imag(), -sum.imag(), 0.01) << n << " " << k;
        }
    }
    double six[6] = {1, 2, 3, 4, 5, 6};
    EXPECT_FALSE(FAST(six, 6));
    EXPECT_FALSE(FAST(six, 1));
    EXPECT_EQ(six[3], 4);
}

TEST(FeatFft, givesThePowerOfAWave) {
    // The sound is a cosine of 1/8, whose frequency is in the middle of the third of 64 bins.
    const Ref<FeatAdc> adc(new FeatAdc(8000, 48, 48));
    const Ref<Feature> fft(new FeatFft(adc.get(), 64));
    std::vector<short> samples(48, 1);
    const std::vector<int> frame = framesOf(fft.get(), samples, 8000)[0];
    ASSERT_EQ(frame.size(), 33u);
    double sum = 0;
    // Samples of 1 leave just the window weights to add up in bin 0: 48 * 0.54 - 0.46 = 25.46,
    // whose square is about 648.2.
    for (int i = 0; i < 48; ++i) sum += 0.54 - 0.46 * std::cos(2 * std::numbers::pi * i / 47);
    EXPECT_NEAR(frame[0] / 65536.0, sum * sum, 0.001);
    EXPECT_LT(frame[16], 3 * kOne);
    // The power of this loud frame is far beyond the range of an int, so it must stop at INT_MAX
    // instead of wrapping.
    EXPECT_EQ(framesOf(fft.get(), std::vector<short>(48, 30000), 8000)[0][0], INT_MAX);

    EXPECT_THROW(FeatFft(adc.get(), 384), IllegalArgumentException);
    EXPECT_THROW(framesOf(Ref<Feature>(new FeatFft(adc.get(), 32)).get(), samples, 8000),
                 IllegalArgumentException);
    FeatFft::registerClassForDeserialization();
    FeatAdc::registerClassForDeserialization();
    // Writing the stage works, but reading it back must throw although both classes are
    // registered.
    const std::string bytes = written([&](ObjectOutputStream* out) { out->writeReference(fft); });
    Ref<Feature> back;
    EXPECT_THROW(read(streamOver(bytes).get(), back), Exception);
}

TEST(FeatMel, keepsAConstantSpectrum) {
    const Ref<FeatAdc> adc(new FeatAdc(8000, 129, 129));
    const struct { double low, high; } cases[] = {{0, 4000}, {300, 3400}};
    for (const auto& c : cases) {
        const Ref<Feature> mel(new FeatMel(adc.get(), 24, 4000, c.low, c.high));
        for (short level : {short{1000}, short{32767}}) {
            // 129 values are the bins of a transform of 256. Each band must return the level
            // itself, so its weights have to add up to 1. The level 32767 is just below 2^31 /
            // 65536 = 32768, where an int would overflow.
            const std::vector<short> spectrum(129, level);
            const auto frames = framesOf(mel.get(), spectrum, 8000);
            for (int value : frames[0]) {
                EXPECT_NEAR(value / 65536.0, level, level * 1e-4);
            }
        }
    }
    EXPECT_THROW(FeatMel(adc.get(), 0, 4000), IllegalArgumentException);
    EXPECT_THROW(FeatMel(adc.get(), 24, 0), IllegalArgumentException);
}

TEST(FeatCep, transformsTheLogarithms) {
    const Ref<FeatAdc> adc(new FeatAdc(8000, 3, 3));
    const Ref<Feature> log(new FeatLog(adc.get(), 3));
    // 45426 is ln 2 * 65536, so 1 gives ln(1 + 1) and 0 gives ln(1 + 0) = 0. A negative input
    // gives 0 too.
    EXPECT_EQ(framesOf(log.get(), {0, 1, -5}, 8000)[0], (std::vector<int>{0, 45426, 0}));
    const Ref<Feature> cep(new FeatCep(adc.get(), 2));
    const std::vector<int> frame = framesOf(cep.get(), {1, 0, 0}, 8000)[0];
    // Cepstrum 0 is the unscaled sum of the logarithms, ln 2 + 0 + 0. Cepstrum 1 weights the first
    // of three values with cos(pi * 0.5 / 3).
    EXPECT_NEAR(frame[0], 45426, 1);
    EXPECT_NEAR(frame[1] / 65536.0, std::log(2.0) * std::cos(std::numbers::pi / 6), 1e-4);
    EXPECT_THROW(FeatLog(adc.get(), 4), IllegalArgumentException);
}

Ref<Feature> melCepstra() {
    const Ref<Feature> adc(new FeatAdc(16000, 160, 64));
    return new FeatCep(Ref<Feature>(new FeatMel(adc.get(), 12, 8000, 100, 7000)).get(), 8);
}

TEST(FeatCep, isStoredAsItIs) {
    FeatAdc::registerClassForDeserialization();
    FeatMel::registerClassForDeserialization();
    FeatCep::registerClassForDeserialization();
    expectStoredAsItIs(melCepstra);
}

TEST(DiscreteCosineTransform, convertsModelsBothWays) {
    const DiscreteCosineTransform forward;
    const DiscreteCosineTransform inverse(true);
    const Vector<double> spectrum{4, -1, 2.5, 7};
    Matrix<float> model(2, 8);
    forward.mean2Cepstra(model, 1, 1, spectrum);
    // Block 1 of row 1 starts at column 4 and gets 4 - 1 + 2.5 + 7 = 12.5. Column 3 belongs to
    // block 0 and must stay untouched.
    EXPECT_FLOAT_EQ(model[1][4], 12.5f);
    EXPECT_EQ(model[1][3], 0.0f);
    Vector<double> back(4);
    inverse.mean2LogSpectrum(model, 1, 1, back);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(back[i], spectrum[i], 1e-5);

    // With equal variances of all cepstra but the first, the correlations of the spectrum are
    // simple.
    for (int j = 0; j < 4; ++j) model[0][j] = 0.5f;
    Matrix<double> covariance(4, 4);
    inverse.var2LogSpectrum(model, 0, 0, covariance);
    // Adds the squared coefficients of the inverse transform, 1/4 and cos(pi * j / 8) / 2, with
    // weight 1, so an entry of 0.5 in the model counts as a variance of 1. The result is 0.0625 +
    // 0.375 = 0.4375.
    double expected = 1.0 / 16;
    for (int j = 1; j < 4; ++j) {
        expected += std::pow(0.5 * std::cos(std::numbers::pi * j / 8), 2);
    }
    EXPECT_NEAR(covariance[0][0], expected, 1e-6);
    EXPECT_EQ(covariance[1][2], covariance[2][1]);

    EXPECT_THROW(inverse.mean2Cepstra(model, 0, 0, spectrum), IllegalArgumentException);
    // The model has two rows and two blocks of four columns, so index 2 is out of range in either
    // position.
    EXPECT_THROW(forward.mean2Cepstra(model, 0, 2, spectrum), IllegalArgumentException);
    EXPECT_THROW(forward.mean2Cepstra(model, 2, 0, spectrum), IllegalArgumentException);
    EXPECT_THROW(forward.mean2Cepstra(model, 0, 0, Vector<double>(3)), IllegalArgumentException);
}

TEST(IntDiscreteCosineTransform, multipliesInWholeNumbers) {
    const IntDiscreteCosineTransform forward(4, 4);
    // Here initialize chooses the direction, before the first transform, and not the constructor.
    forward.initialize(false);
    const IntDiscreteCosineTransform inverse(4, 4);
    inverse.initialize(true);
    const Vector<Fixed16> spectrum{Fixed16(4), Fixed16(-1), Fixed16(2.5f), Fixed16(7)};
    Vector<Fixed16> cepstra(4);
    Vector<Fixed16> back(4);
    forward.transform(spectrum, cepstra);
    EXPECT_EQ(cepstra[0], Fixed16(12.5f));
    inverse.transform(cepstra, back);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(back[i].toFloat(), spectrum[i].toFloat(), 0.001f);
    Vector<Fixed16> three(3);
    EXPECT_THROW(forward.transform(spectrum, three), IllegalArgumentException);
}

}  // namespace
}  // namespace QEL
