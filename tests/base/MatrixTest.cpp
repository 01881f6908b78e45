#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/Log.h"
#include "base/Matrix.h"
#include "base/Random.h"
#include "base/SampledFunctions.h"
#include "base/StreamBytes.h"

namespace QEL {
namespace {

template <class T>
Matrix<T> matrixOf(int rows, int cols, std::initializer_list<T> values) {
    Matrix<T> m(rows, cols);
    std::copy(values.begin(), values.end(), m.block().begin());
    return m;
}

template <class T>
void checkDecomposition(int rows, int cols, double tolerance) {
    std::mt19937 random(static_cast<unsigned>(100 * rows + cols));
    std::normal_distribution<double> gauss;
    Matrix<T> a(rows, cols);
    for (T& x : a.block()) x = static_cast<T>(gauss(random));
    Matrix<T> u(a);
    Matrix<T> v;
    Vector<T> w;
    u.svd(w, v);
    for (int i = 0; i < rows; ++i) {
        for (int j = 0; j < cols; ++j) {
            double sum = 0.0;
            for (int k = 0; k < cols; ++k) sum += double(u[i][k]) * double(w[k]) * double(v[j][k]);
            EXPECT_NEAR(sum, double(a[i][j]), tolerance) << rows << "x" << cols;
        }
    }
    for (T x : w) EXPECT_GE(x, 0);
}

TEST(Matrix, decomposes) {
    for (auto [rows, cols] : {std::pair(1, 1), {5, 5}, {9, 4}, {4, 9}, {20, 20}}) {
        checkDecomposition<double>(rows, cols, 1e-12);
        checkDecomposition<float>(rows, cols, 1e-4);
    }
    Matrix<double> broken(3, 3);
    broken[1][1] = NAN;
    Matrix<double> v;
    Vector<double> w;
    broken.svd(w, v);
    EXPECT_EQ(w, Vector<double>(3));
}

TEST(Matrix, invertsOrStaysAsItIs) {
    const Matrix<double> m = matrixOf<double>(2, 2, {4, 7, 2, 6});
    Matrix<double> inverse;
    inverse.inv(m);
    EXPECT_NEAR(inverse[0][0], 0.6, 1e-12);
    EXPECT_NEAR(inverse[0][1], -0.7, 1e-12);
    Matrix<double> zero(2, 2);
    inverse.inv(zero);
    EXPECT_NEAR(inverse[0][0], 0.6, 1e-12);
    EXPECT_THROW(inverse.inv(Matrix<double>(2, 3)), IllegalArgumentException);
    EXPECT_NEAR(inverse.inv()[0][1], 7, 1e-12);
    // The result is exact when all its digits fit.
    inverse.inv(matrixOf<double>(2, 2, {0, -1, 2, 4}));
    EXPECT_EQ(inverse.block(), (Array<double>{2, 0.5, -1, 0}));
}

TEST(Matrix, multipliesWithBiasAndExtraColumn) {
    for (int n : {1, 3, 8, 13}) {
        Matrix<float> a(3, n);
        Matrix<float> b(6, n + 1);
        for (int i = 0; i < a.block().size(); ++i) a.block()[i] = float(i % 5);
        for (int i = 0; i < b.block().size(); ++i) b.block()[i] = float(i % 7);
        Matrix<float> product;
        product.mulMT(a, b, true);
        ASSERT_EQ(product.cols(), 7);
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 6; ++j) {
                float sum = b[j][n];
                for (int k = 0; k < n; ++k) sum += a[i][k] * b[j][k];
                EXPECT_EQ(product[i][j], sum);
            }
            EXPECT_EQ(product[i][6], 0.0f);
        }
    }
    EXPECT_THROW(Matrix<float>().mulMT(Matrix<float>(2, 3), Matrix<float>(4, 5), false),
                 IllegalArgumentException);
}

TEST(Matrix, keepsWhatFits) {
    Matrix<float> m = matrixOf<float>(2, 3, {1, 2, 3, 4, 5, 6});
    m.adjust(3, 2);
    EXPECT_TRUE(m == matrixOf<float>(3, 2, {1, 2, 4, 5, 0, 0}));
    m.add(m, m);
    EXPECT_EQ(m[1][1], 10.0f);
    EXPECT_THROW(m.getRow(3), IndexOutOfBoundsException);
    EXPECT_THROW((void)(m == Matrix<float>(1, 1)), IllegalArgumentException);
}

TEST(Matrix, seldomMovesWhileItGrows) {
    Matrix<float> m;
    Vector<float> v;
    const float* row = nullptr;
    const float* values = nullptr;
    int moveN = 0;
    for (int n = 1; n <= 1000; ++n) {
        m.adjust(n, 2, static_cast<float>(n));
        v.adjust(n, static_cast<float>(n));
        moveN += (m[0] != row) + (v.data() != values);
        row = m[0];
        values = v.data();
        ASSERT_EQ(m[n - 1][1], static_cast<float>(n));
        ASSERT_EQ(v[n - 1], static_cast<float>(n));
    }
    EXPECT_EQ(m[499][0], 500.0f);
    EXPECT_LT(moveN, 40);
}

TEST(Matrix, activates) {
    Matrix<float> m = matrixOf<float>(2, 3, {0, 0, 7, -400, -400, 1});
    m.softmax();
    EXPECT_NEAR(m[0][0], 1 / 3.0, 1e-6);
    EXPECT_EQ(m[0][0], m[0][2]);
    EXPECT_EQ(m[1][0], 0.0f);
    EXPECT_NEAR(m[1][2], 1.0f, 1e-6);
    Matrix<float> t = matrixOf<float>(1, 3, {10, -10, 0.5});
    t.tanh();
    EXPECT_TRUE(t[0][0] == 1.0f && t[0][1] == -1.0f);
    EXPECT_NEAR(t[0][2], 0.4621, 0.03);
}

TEST(Matrix, printsItself) {
    EXPECT_STREQ(matrixOf<float>(2, 1, {1, -2.5}).toString().utf8(),
                 "        1.00000  \n       -2.50000  \n");
    EXPECT_THROW(SimpleMatrix<Fixed16>(1, 1).toString(), Exception);
}

TEST(Matrix, checksItsRows) {
    Matrix<float> m(2, 0);
    EXPECT_THROW(m[2], IndexOutOfBoundsException);
    EXPECT_THROW(m[-1], IndexOutOfBoundsException);
    m = matrixOf<float>(2, 2, {1, 2, 3, 4});
    EXPECT_EQ(m[1][1], 4);
    EXPECT_THROW(std::as_const(m)[2], IndexOutOfBoundsException);
}

TEST(Matrix, storesItsShape) {
    const Matrix<float> m = matrixOf<float>(2, 2, {1, 2, 3, 4});
    const std::string bytes = written([&](ObjectOutputStream* out) { write(out, m); });
    EXPECT_EQ(bytes, fromHex("00000002 00000002 00000004 3F800000 40000000 40400000 40800000"));
    Matrix<float> back;
    read(streamOver(bytes).get(), back);
    EXPECT_TRUE(back == m);
    for (const char* hex : {"00000002 00000002 00000003", "00010000 00010000 00000000"}) {
        const Ref<StringWriter> log = StringWriter::construct();
        Log::setErr(log.get());
        try {
            read(streamOver(fromHex(hex)).get(), back);
            FAIL();
        } catch (const Exception& e) {
            EXPECT_STREQ(e.message(), "assertion failed: length==m*n");
        }
        Log::setErr(nullptr);
        EXPECT_EQ(std::string(log->toString().utf8()).rfind("Assertion failed src/base/Matrix", 0),
                  0u);
    }
    EXPECT_THROW(read(streamOver(fromHex("7FFFFFFF 00000000 00000000")).get(), back), IOException);
    EXPECT_THROW(read(streamOver(fromHex("00000000 7FFFFFFF 00000000")).get(), back), IOException);
}

TEST(Vector, findsItsMinimum) {
    unsigned int index = 9;
    EXPECT_EQ((Vector<float>{3, 1, 1}).minimum(index), 1.0f);
    EXPECT_EQ(index, 1u);
    EXPECT_THROW(Vector<float>().minimum(index), Exception);
}

TEST(Vector, comparesOnlyEqualLengths) {
    EXPECT_FALSE((Vector<float>{1, 2} == Vector<float>{1, 3}));
    EXPECT_THROW((void)(Vector<float>{1, 2} == Vector<float>{1}), IllegalArgumentException);
}

TEST(Random, repeatsItsSequencesWithASeed) {
    const auto draw = [] {
        Random::useSeed(12345.0);
        Random a;
        Random b;
        std::vector<double> draws;
        for (int i = 0; i < 100; ++i)
            draws.insert(draws.end(), {a.uniform(0, 1), b.uniform(0, 1), a.uniformFast(0, 1)});
        Random::useSeed(0.0);
        return draws;
    };
    const std::vector<double> draws = draw();
    EXPECT_EQ(draws, draw());
    EXPECT_NE(draws[0], draws[1]);
    EXPECT_NE(draws[2], draws[5]);
    EXPECT_EQ(Random::useSeed(7.0), 0.0);
    EXPECT_EQ(Random::useSeed(0.0), 7.0);
}

// Many values may be processed several at a time, few values one by one. The results must be the
// same.
TEST(Random, addsTheSameNoiseInAnyPieces) {
    for (const int width : {2, 7, 1000, 1001}) {
        Random whole(0.987654321);
        Random pieces(0.987654321);
        std::vector<int> expected(4000);
        for (std::size_t i = 0; i < expected.size(); ++i) {
            expected[i] = int(i) * 65536;
            // From the first value beyond the range on, all are processed one by one.
            if (i > 3000 && i % 50 == 3) expected[i] = i % 100 == 3 ? INT_MIN : INT_MAX - 5;
        }
        std::vector<int> values = expected;
        whole.addNoise(width, values.data(), 4000);
        for (int i = 0; i < 4000; i += 5) pieces.addNoise(width, expected.data() + i, 5);
        EXPECT_EQ(values, expected) << width;
        EXPECT_EQ(whole.uniformFast(0, 1), pieces.uniformFast(0, 1)) << width;
    }
}

TEST(Random, drawsEvenly) {
    Random random(5.0);
    double sum = 0.0;
    double squares = 0.0;
    for (int i = 0; i < 100000; ++i) {
        const double x = random.gauss(1.0, 2.0);
        sum += x;
        squares += (x - 1.0) * (x - 1.0);
    }
    EXPECT_NEAR(sum / 100000, 1.0, 0.05);
    EXPECT_NEAR(squares / 100000, 4.0, 0.1);
    EXPECT_EQ(random.multinomial({0.0, 1.0}), 1);
}

TEST(SampledFunctions, interpolateInWholeNumbers) {
    const auto raw = [](double x) { return Fixed16(x); };
    EXPECT_EQ(sampledTanh(raw(0.0)).raw(), 963);
    EXPECT_EQ(sampledTanh(raw(7.875)).raw(), 65536);
    EXPECT_EQ(sampledTanh(Fixed16::fromRaw(INT_MIN)).raw(), -65536);
    EXPECT_EQ(sampledExp(Fixed16::fromRaw(INT_MIN)).raw(), 0);
    EXPECT_EQ(sampledExp(raw(-0.25)).raw(), 51039);
    EXPECT_EQ(sampledExp(raw(-7.75)).raw(), 0);
    EXPECT_EQ(sampledLog(raw(1.0)).raw(), 0);
    EXPECT_EQ(sampledLog(raw(9.8)).raw(), 149032);
    // Does all steps in full, with both divisions.
    const auto slow = [](const int* v, int n, int step, int p) {
        const int j = int(((std::int64_t{p} * n << 16) / step) >> 16);
        const int left = int(std::int64_t{j} * step / n),
                  right = int(std::int64_t{j + 1} * step / n);
        const Fixed16 rise = Fixed16::fromRaw(v[j + 1] - v[j]);
        return v[j] + (rise * Fixed16::fromRaw(p - left) / Fixed16::fromRaw(right - left)).raw();
    };
    const int tanh0[] = {963, 7661, 15858};
    for (int p = 0; p < 16384; p += 7)
        EXPECT_EQ(sampledTanh(Fixed16::fromRaw(p)).raw(), slow(tanh0, 64, 0x80000, p)) << p;
}

}  // namespace
}  // namespace QEL
