#include <gmock/gmock.h>

#include <cmath>

#include "base/MessageOf.h"
#include "base/Random.h"
#include "base/SampledFunctions.h"
#include "base/StreamBytes.h"
#include "connect/ClassifierGlim.h"
#include "connect/ClassifierMlp.h"
#include "connect/RegressorGlim.h"
#include "connect/RegressorMlp.h"

namespace QEL {
namespace {

using testing::ElementsAre;

Matrix<Fixed16> rowOf(std::initializer_list<double> values) {
    Matrix<Fixed16> row(1, static_cast<int>(values.size()));
    std::transform(values.begin(), values.end(), row[0], [](double x) { return Fixed16(x); });
    return row;
}

std::vector<int> rawOf(const Matrix<Fixed16>& m) {
    std::vector<int> raw;
    for (const Fixed16 x : m.block()) raw.push_back(x.raw());
    return raw;
}

Matrix<float> matrixOf(int rows, int cols, std::initializer_list<float> values) {
    Matrix<float> m(rows, cols);
    std::copy(values.begin(), values.end(), m.block().begin());
    return m;
}

template <class T>
std::string bodyOf(const T& learner) {
    return written([&](ObjectOutputStream* out) { learner.write(out); });
}

TEST(FixedLayer, givesTheBitsOfTheSlowProduct) {
    Random random(1.5);
    for (const double range : {0.001, 2.0, 255.9, 700.0, 32767.0}) {
        for (const int inputN : {1, 7, 39, 300}) {
            const auto draw = [&] { return Fixed16(random.uniform(-range, range)); };
            Matrix<Fixed16> weights(5, inputN + 1);
            Matrix<Fixed16> in(1, inputN);
            for (Fixed16& x : weights.block()) x = draw();
            for (Fixed16& x : in.block()) x = draw();
            Matrix<Fixed16> expected;
            mulMT(expected, in, weights, false);

            FixedLayer layer(5, inputN);
            const Fixed16* next = weights[0];
            layer.fill([&] { return *next++; });
            std::vector<Fixed16> out(5);
            layer.evaluate(in[0], inputN, out.data());
            for (int u = 0; u < 5; ++u) {
                EXPECT_EQ(out[u].raw(), expected[0][u].raw()) << range << " " << inputN;
            }
            next = weights[0];
            layer.forEach([&](Fixed16 x) { EXPECT_EQ(x.raw(), (next++)->raw()); });
        }
    }
}

TEST(FixedLayer, turnsScoresIntoCosts) {
    const auto costsOf = [](std::initializer_list<double> scores) {
        Matrix<Fixed16> m = rowOf(scores);
        loftmax(m);
        return rawOf(m);
    };
    EXPECT_THAT(costsOf({0, 99}), ElementsAre(45261, 45261));
    EXPECT_THAT(costsOf({7}), ElementsAre(0));
    // If the sum is too large, it is limited. It mustn't change its sign.
    EXPECT_THAT(costsOf({32767, -32767, 0}), ElementsAre(0, 2147483647, Fixed16(32767).raw()));
    Matrix<Fixed16> product;
    mulMT(product, rowOf({80}), rowOf({500, 0}), true);
    EXPECT_THAT(rawOf(product), ElementsAre(2147483647, 0));
    // Products round down.
    Matrix<Fixed16> tiny(1, 1);
    tiny[0][0] = Fixed16::fromRaw(1);
    Matrix<Fixed16> negative(1, 1);
    negative[0][0] = Fixed16::fromRaw(-1);
    mulMT(product, tiny, negative, false);
    EXPECT_THAT(rawOf(product), ElementsAre(-1));
}

TEST(ClassifierMlp, answersWithCosts) {
    ClassifierMlp mlp(3, 2, 2);
    // The hidden units are a = tanh(x) and b = tanh(y), whose values are nearly 1 or -1. The scores
    // are 2a - 1 and b.
    mlp.setWeights({8, 0, 0, 0, 8, 0, 2, 0, -1, 0, 1, 0});
    Matrix<Fixed16> costs;
    mlp.logeval(costs, rowOf({1, -1}));
    const double all = std::log(std::exp(1.0) + std::exp(-1.0) + 1.0);
    EXPECT_NEAR(costs[0][0].toFloat(), all - 1, 0.03);
    EXPECT_NEAR(costs[0][1].toFloat(), all + 1, 0.03);
    EXPECT_NEAR(costs[0][2].toFloat(), all, 0.03);
    // The error in training is about the same.
    Vector<float> w;
    mlp.getWeights(w);
    EXPECT_NEAR(mlp.error(w, Vector<short>{1}, matrixOf(1, 2, {1, -1})), all + 1, 0.1);

    // If there is one value more, it takes the place of the 1 by which biases are multiplied.
    mlp.logeval(costs, rowOf({1, -1, 5}));
    EXPECT_NEAR(costs[0][0].toFloat(), all - 1, 0.03);
    EXPECT_EQ(messageOf([&] { mlp.logeval(costs, rowOf({1})); }),
              "Mismatch between source matrices sizes");
    EXPECT_EQ(messageOf([&] { mlp.logeval(costs, Matrix<Fixed16>(2, 2)); }),
              "ClassifierMlp::logeval only impld for input vectors");
    Matrix<float> out;
    EXPECT_EQ(messageOf([&] { mlp.eval(out, out); }), "ClassifierMlp::eval");
    EXPECT_EQ(messageOf([&] { mlp.errorDelta(out, out, out); }), "ClassifierMlp::errorDelta");
    EXPECT_THROW(mlp.toString(), Exception);
}

TEST(ClassifierMlp, keepsItsStoredForm) {
    const std::string body = streamBytes(2, 1, 1, 4, 0.5f, -0.5f, 256.25f, -1.0f / 65536);
    const Ref<RefObject> mlp = ClassifierMlp::readAndConstruct(streamOver(body).get());
    EXPECT_EQ(bodyOf(*checkedCast<ClassifierMlp>(mlp.get())), body);
    // Values beyond the range or the precision of fixed-point numbers are changed.
    Vector<float> w;
    checkedCast<ClassifierMlp>(mlp.get())->setWeights({1.0f / 131072, 1e6f, 0, 0});
    checkedCast<ClassifierMlp>(mlp.get())->getWeights(w);
    EXPECT_EQ(w, (Vector<float>{0, 32768, 0, 0}));

    const struct {
        const char* what;
        std::string bytes;
    } cases[] = {
        {"one class", streamBytes(1, 1, 1, 2, 0.f, 0.f)},
        {"no hidden unit", streamBytes(2, 0, 1, 1, 0.f)},
        {"no input", streamBytes(2, 1, 0, 3, 0.f, 0.f, 0.f)},
        {"another weight count", streamBytes(2, 1, 1, 3, 0.f, 0.f, 0.f)},
        {"gigabytes", streamBytes(0x7FFFFFFF, 0x7FFFFFFE, 0x7FFFFFFE, 16)},
    };
    for (const auto& c : cases) {
        EXPECT_THROW(ClassifierMlp::readAndConstruct(streamOver(c.bytes).get()),
                     IllegalArgumentException)
            << c.what;
    }
    forEachDamage(body, [](const std::string& damaged) {
        const Ref<RefObject> other = ClassifierMlp::readAndConstruct(streamOver(damaged).get());
        Matrix<Fixed16> costs;
        checkedCast<ClassifierMlp>(other.get())->logeval(costs, rowOf({1}));
    });
}

TEST(Learner, computesWithFloats) {
    const Matrix<float> in = matrixOf(2, 1, {1, -1});
    Matrix<float> out;

    RegressorGlim line(1, 1);
    line.setWeights({2, 0.5f});
    line.eval(out, in);
    EXPECT_THAT(out.block(), ElementsAre(2.5f, -1.5f));
    EXPECT_EQ(line.evalError(matrixOf(2, 1, {2, -1}), in), 0.5);
    EXPECT_EQ(line.evalError(Vector<short>{0, 7}, in), 4.5);
    EXPECT_EQ(line.toString(), "        2.00000          0.50000  \n");

    RegressorMlp curve(1, 1, 1);
    curve.setWeights({100, 0, 3, 1});
    curve.eval(out, in);
    EXPECT_THAT(out.block(), ElementsAre(4, -2));

    ClassifierGlim sides(2, 1);
    sides.setWeights({std::log(3.0f), 0});
    sides.eval(out, in);
    EXPECT_NEAR(out[0][0], 0.75, 0.03);
    EXPECT_NEAR(out[1][1], 0.75, 0.03);
    Vector<float> w;
    sides.getWeights(w);
    EXPECT_EQ(sides.error(w, Vector<short>{0, 1}, in), sides.evalError(Vector<short>{0, 1}, in));
    EXPECT_EQ(sides.classError(Vector<short>{0, 0}, in), 0.5);
    EXPECT_EQ(sides.classError(matrixOf(2, 2, {1, 0, 0.2f, 0.8f}), in), 0.0);
    EXPECT_EQ(messageOf([&] { sides.setWeights({1}); }), "Illegal size of source vector");
    EXPECT_EQ(messageOf([&] {
                  sides.classError(Vector<short>{0, 2}, in);
              }),
              "Illegal target index");
    EXPECT_EQ(bodyOf(sides), streamBytes(2, 1, 2, std::log(3.0f), 0.0f));
}

TEST(Learner, measuresErrors) {
    EXPECT_NEAR(Classifier::clfError(Vector<short>{1}, matrixOf(1, 2, {1, 0})), 46.0517, 1e-4);
    EXPECT_NEAR(Classifier::clfError(matrixOf(1, 2, {0.5f, 0.5f}), matrixOf(1, 2, {0.5f, 0.5f})),
                std::log(2.0), 1e-6);
    EXPECT_EQ(messageOf([] { Classifier::clfError(Vector<short>{0}, matrixOf(1, 1, {1.5f})); }),
              "Illegal activation value");
    EXPECT_EQ(messageOf([] { Classifier::clfError(matrixOf(1, 1, {2}), matrixOf(1, 1, {1})); }),
              "Illegal target value");
    EXPECT_EQ(Classifier::clfError(Vector<short>(), Matrix<float>()), 0.0);
}

TEST(Learner, hasNoGradientsInThisEdition) {
    const Matrix<float> in = matrixOf(1, 1, {1});
    ClassifierGlim glim(2, 1);
    Vector<float> grad;
    const Vector<float> w{3, 4};
    EXPECT_EQ(glim.errorGrad(grad, w, Vector<short>{0}, in, false), 0.0);
    EXPECT_EQ(grad, w);
    EXPECT_EQ(glim.errorGrad(grad, w, Vector<short>{0}, in, true),
              glim.error(w, Vector<short>{0}, in));
    ClassifierMlp mlp(2, 1, 1);
    EXPECT_EQ(messageOf([&] {
                  mlp.errorGrad(grad, Vector<float>{1, 1, 1, 1}, Vector<short>{0}, in, true);
              }),
              "Mismatch between source matrices");
    RegressorGlim line(1, 1);
    line.leastSquares(Vector<short>{0}, in);
    EXPECT_EQ(line.getOutputN(), 0);
    Vector<float> none;
    line.getWeights(none);
    EXPECT_EQ(none.size(), 0);
}

}  // namespace
}  // namespace QEL
