#include <gmock/gmock.h>

#include <cmath>

#include "base/Log.h"
#include "base/MessageOf.h"
#include "base/Random.h"
#include "base/StreamBytes.h"
#include "base/TempDir.h"
#include "connect/ClassifierGlim.h"
#include "connect/ClassifierMlp.h"
#include "connect/HnnClassifier.h"
#include "connect/OptimizerGD.h"
#include "connect/OptimizerSCG.h"
#include "connect/RegressorGlim.h"
#include "connect/Sampler.h"
#include "training/TrainableMlp.h"

namespace QEL {
namespace {

using testing::ElementsAre;
using training::TrainableMlp;

Ref<FeatureFrame> frameOf(std::initializer_list<double> values) {
    const Ref<FeatureFrame> frame(new FeatureFrame(static_cast<unsigned>(values.size())));
    std::transform(values.begin(), values.end(), frame->values(),
                   [](double x) { return Fixed16(x).raw(); });
    return frame;
}

std::string stringOf(const Object& object) { return object.toString().utf8(); }

/// Returns what f writes into the information log.
template <class F>
std::string logOf(F f) {
    const Ref<IWriter> before = Log::getInfo();
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setInfo(log.get());
    f();
    Log::setInfo(before.get());
    return log->toString().utf8();
}

/// Makes points on a ring (class 1) and in its middle (class 0). The buffer has 50 rows too many.
Ref<Sampler> ring(int n) {
    Random random(2.5);
    const Ref<Sampler> sampler(new Sampler(2, 2, n + 50, 1));
    for (int i = 0; i < n; ++i) {
        const double angle = random.uniform(0, 6.28);
        const double r = i % 2 ? random.uniform(1.5, 2) : random.uniform(0, 0.8);
        sampler->accu(frameOf({r * std::cos(angle), r * std::sin(angle)}).get(), i % 2);
    }
    return sampler;
}

TEST(Sampler, keepsEveryNthPattern) {
    Sampler sampler(3, 1, 1, 4);
    for (int i = 1; i <= 10; ++i) sampler.accu(frameOf({i * 0.5}).get(), i % 3);
    EXPECT_EQ(stringOf(sampler),
              "<Sampler classN=\"3\" dimN=\"1\" bufferN=\"1\" moduloN=\"4\" currentN=\"2\" "
              "count=\"10\"/>");
    EXPECT_EQ(sampler.patterns[0][0], 2.0f);
    EXPECT_EQ(sampler.patterns[1][0], 4.0f);
    EXPECT_THAT(sampler.classes, ElementsAre(1, 2));
    EXPECT_EQ(messageOf([&] { sampler.accu(frameOf({1}).get(), 3); }), "Illegal target index");
    EXPECT_EQ(messageOf([&] {
                  sampler.accu(frameOf({1, 2}).get(), 0);
              }),
              "Illegal pattern vector dimension");
    EXPECT_EQ(sampler.count, 10);
    sampler.normalize({1}, {3});
    EXPECT_EQ(sampler.patterns[1][0], 9.0f);
    EXPECT_THROW(sampler.normalize({1}, {3, 4}), IllegalArgumentException);
    EXPECT_THROW(sampler.accu(Matrix<float>(1, 1), {0, 0}), IllegalArgumentException);
    EXPECT_THROW(Sampler(3, 1, 0, 1), IllegalArgumentException);
    EXPECT_THROW(Sampler(3, 1, 1, 0), IllegalArgumentException);
}

TEST(Sampler, storesPatterns) {
    const TempDir dir;
    const String file = (dir / "deep/patterns").c_str();
    Sampler sampler(2, 2, 2, 1);
    // The buffer has room for two patterns, so the third one moves them to the file.
    for (int i = 0; i < 3; ++i) sampler.accu(frameOf({i * 1.0, 0.5}).get(), i % 2, file);
    EXPECT_EQ(sampler.currentN, 1);
    EXPECT_EQ(dir.read("deep/patterns"),
              streamBytes(2, 0.0f, 0.5f, short{0}, 2, 1.0f, 0.5f, short{1}));
    sampler.save(file);
    sampler.load(file);
    EXPECT_EQ(sampler.currentN, 4);
    EXPECT_EQ(sampler.classes.size(), 4);
    EXPECT_EQ(sampler.count, 6);
    EXPECT_THAT(sampler.classes, ElementsAre(0, 0, 1, 0));

    const std::string whole = dir.read("deep/patterns");
    forEachDamage(whole, [&](const std::string& damaged) {
        dir.write("damaged", damaged);
        Sampler other(2, 2, 1, 1);
        other.load((dir / "damaged").c_str());
        EXPECT_LE(other.currentN, 3);
    });
    dir.write("short", whole.substr(1));
    EXPECT_EQ(messageOf([&] { sampler.load((dir / "short").c_str()); }),
              "Invalid file size, can not read samples");
}

TEST(Sampler, shufflesAllButTheLast) {
    Sampler sampler(100, 1, 100, 1);
    for (int i = 0; i < 100; ++i) sampler.accu(frameOf({i * 1.0}).get(), i);
    sampler.shuffle();
    std::set<int> seen;
    bool moved = false;
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(sampler.patterns[i][0], sampler.classes[i]);
        seen.insert(sampler.classes[i]);
        moved = moved || sampler.classes[i] != i;
    }
    EXPECT_EQ(seen.size(), 100u);
    EXPECT_TRUE(moved);
    EXPECT_EQ(sampler.classes[99], 99);
}

/// A learner whose errors are given, for testing only the loop of the training.
class ScriptedLearner : public ClassifierGlim {
public:
    explicit ScriptedLearner(std::vector<double> errors)
        : ClassifierGlim(2, 1), errors(std::move(errors)) {}
    using ClassifierGlim::error;
    double error(const Vector<float>&, const Vector<short>&, const Matrix<float>&) override {
        return errors[std::min(next++, errors.size() - 1)];
    }

    std::vector<double> errors;
    std::size_t next = 0;
};

TEST(Optimizer, refusesSharesThatAreNone) {
    OptimizerGD optimizer("x");
    optimizer.learner = Ref(new ClassifierGlim(2, 1)).get();
    Sampler sampler(2, 1, 10, 1);
    for (int i = 0; i < 10; ++i) sampler.accu(frameOf({1}).get(), 0);
    for (const double share : {-0.5, 1.5}) {
        optimizer.valP = share;
        EXPECT_EQ(messageOf([&] { optimizer.optimize(&sampler); }), "Illegal size for sub-matrix");
    }
}

class CountingOptimizer : public OptimizerGD {
public:
    using OptimizerGD::OptimizerGD;
    using OptimizerGD::trainBatch;
    void trainBatch(Vector<float>& w, const Vector<short>& targets, const Matrix<float>&) override {
        sizes.push_back(targets.size());
        w[0] += 1;
    }

    std::vector<int> sizes;
};

TEST(Optimizer, stopsWhenNothingImproves) {
    const Ref<ScriptedLearner> learner(new ScriptedLearner({8, 9, 9, 9, 9}));
    learner->setWeights({0, 0});
    CountingOptimizer optimizer("x");
    optimizer.learner = learner.get();
    optimizer.epochN = 10;
    optimizer.batchN = 4;
    optimizer.annealN = 2;
    optimizer.stopN = 3;
    optimizer.eta = 8;
    double best = 0;
    const std::string log = logOf([&] {
        best = optimizer.optimize(Vector<short>(10), Matrix<float>(10, 1), Vector<short>(2),
                                  Matrix<float>(2, 1));
    });
    EXPECT_EQ(log,
              "x <INITIAL>    error=4.000000e+00\n"
              "x <ANNEALING>  epochX=2 annealedN=1\n"
              "x <ANNEALING>  epochX=4 annealedN=2\n"
              "x <STOPPING>   epochX=6\n"
              "x <FINAL>      error=4.500000e+00\n");
    EXPECT_EQ(best, 4.5);
    EXPECT_EQ(optimizer.eta, 1);
    EXPECT_EQ(optimizer.sizes.size(), 21u);
    EXPECT_EQ((std::vector<int>(optimizer.sizes.begin(), optimizer.sizes.begin() + 3)),
              (std::vector{4, 4, 2}));
    // The weights of the first epoch were the best, so they are used.
    Vector<float> w;
    learner->getWeights(w);
    EXPECT_EQ(w, (Vector<float>{3, 0}));
}

TEST(Optimizer, describesItself) {
    OptimizerGD gd("a");
    gd.reset();
    gd.eta = 0.1;
    EXPECT_EQ(stringOf(gd),
              "<OptimizerGD name=\"a\" epochN=\"30\" batchN=\"256\" annealN=\"1\" stopN=\"6\" "
              "valP=\"1.000000e-01\" verbosityLevel=\"1\" eta=\"0.100000\" alpha=\"0.900000\"/>");
    EXPECT_EQ(stringOf(OptimizerSCG("b")),
              "<OptimizerSCG name=\"b\" epochN=\"30\" batchN=\"0\" annealN=\"1\" stopN=\"6\" "
              "valP=\"1.000000e-01\" verbosityLevel=\"1\"/>");
}

TEST(Optimizer, adaptsNothingInThisEdition) {
    const Ref<ClassifierGlim> base(new ClassifierGlim(2, 1));
    const Ref<ClassifierMlp> mlp(new ClassifierMlp(2, 1, 1));
    OptimizerGD gd("a");
    OptimizerSCG scg("b");
    for (Optimizer* optimizer : {static_cast<Optimizer*>(&gd), static_cast<Optimizer*>(&scg)}) {
        optimizer->learner = new RegressorGlim(1, 1);
        optimizer->learner->getWeights(optimizer->weights);
        optimizer->reset();
        const Matrix<float> in(3, 1);
        EXPECT_EQ(messageOf([&] {
                      optimizer->adapt(base.get(), Vector<short>(3), in, Vector<short>(3), in);
                  }),
                  "Mismatch between source matrices");
        EXPECT_EQ(messageOf([&] {
                      optimizer->adapt(mlp.get(), Vector<short>(3), in, Vector<short>(3), in);
                  }),
                  "ClassifierMlp::errorDelta");
        optimizer->learner = base;
        EXPECT_THAT(messageOf([&] {
                        optimizer->adapt(base.get(), Vector<short>(3), in, Vector<short>(3), in);
                    }),
                    testing::StartsWith("could not cast class "));
    }
}

TEST(TrainableMlp, knowsItsGradient) {
    TrainableMlp mlp(3, 4, 2);
    const Matrix<float> in = ring(12)->patterns;
    Vector<short> targets(static_cast<unsigned>(in.rows()));
    for (int r = 0; r < targets.size(); ++r) targets[r] = static_cast<short>(r % 3);
    Vector<float> w;
    mlp.getWeights(w);
    Random random(3.5);
    for (float& x : w) x = static_cast<float>(random.gauss(0, 1));
    Vector<float> grad;
    EXPECT_EQ(mlp.errorGrad(grad, w, targets, in, true), mlp.error(w, targets, in));
    // The steps are wide, since the function that computes the exponential isn't smooth.
    const float step = 0.25f;
    for (int i = 0; i < w.size(); ++i) {
        Vector<float> up = w;
        Vector<float> down = w;
        up[i] += step;
        down[i] -= step;
        const double slope = (mlp.error(down, targets, in) - mlp.error(up, targets, in)) / 0.5;
        EXPECT_NEAR(static_cast<double>(grad[i]), slope, 0.1 * std::abs(slope) + 1.5) << i;
    }
}

TEST(HnnClassifier, learnsARing) {
    OptimizerGD gd("gd");
    gd.eta0 = 0.02;
    gd.batchN = 20;
    gd.stopN = 30;
    gd.epochN = 200;
    OptimizerSCG scg("scg");
    scg.epochN = 200;
    scg.stopN = 30;
    Random::useSeed(7);
    for (Optimizer* optimizer : {static_cast<Optimizer*>(&gd), static_cast<Optimizer*>(&scg)}) {
        const Ref<Sampler> sampler = ring(400);
        const Ref<TrainableMlp> mlp(new TrainableMlp(2, 8, 2));
        HnnClassifier predictor("ring", mlp.get());
        const std::string log =
            logOf([&] { EXPECT_LT(predictor.train(sampler.get(), optimizer, true), 0.1); });
        EXPECT_THAT(log, testing::StartsWith("ring <PRIORS>     5.000000e-01 5.000000e-01 \n"
                                             "ring <RAW-CLF>    cerr="));
        EXPECT_THAT(log, testing::HasSubstr("ring <FINAL-CLF>  cerr="));
        // With fixed-point numbers, the decisions are the same.
        int wrong = 0;
        for (int i = 0; i < 400; ++i) {
            const Ref<FeatureFrame> frame =
                frameOf({sampler->patterns[i][0], sampler->patterns[i][1]});
            const bool isOuter = predictor.getPosterior(frame.get(), i, 1) <
                                 predictor.getPosterior(frame.get(), i, 0);
            wrong += isOuter != (sampler->classes[i] == 1);
        }
        EXPECT_LT(wrong, 20);
    }
    Random::useSeed(0);
}

TEST(HnnClassifier, takesPriorsFromThePatterns) {
    const Ref<ClassifierGlim> glim(new ClassifierGlim(2, 1));
    glim->setWeights({5, 0});
    HnnClassifier predictor("p", glim.get());
    EXPECT_FLOAT_EQ(static_cast<float>(predictor.getPrior(0)), -0.6931472f);
    OptimizerGD optimizer("o");
    optimizer.epochN = 0;
    optimizer.valP = 0.5;
    Sampler sampler(3, 1, 100, 1);
    for (int i = 0; i < 9; ++i) sampler.accu(frameOf({1}).get(), 0);
    EXPECT_EQ(messageOf([&] { predictor.train(&sampler, &optimizer, false); }),
              "Not enough data in Sampler");
    sampler.accu(frameOf({1}).get(), 0);
    const std::string log = logOf([&] { predictor.train(&sampler, &optimizer, false); });
    EXPECT_FLOAT_EQ(static_cast<float>(predictor.getPrior(1)), -2.9957323f);
    EXPECT_THAT(log, testing::StartsWith("WARNING: p: zero counts in classX=1\n"));
    // The ninety empty rows don't count as patterns.
    EXPECT_THAT(log, testing::HasSubstr("p <FINAL-CLF>  cerr=0.000000e+00\n"));
    sampler.accu(frameOf({1}).get(), 2);
    EXPECT_EQ(messageOf([&] { predictor.train(&sampler, &optimizer, false); }),
              "target index out of range, sampleX=10");
}

/// Counts how often it is evaluated.
class CountingMlp : public ClassifierMlp {
public:
    using ClassifierMlp::ClassifierMlp;
    void logeval(Matrix<Fixed16>& out, const Matrix<Fixed16>& in) override {
        ++callN;
        ClassifierMlp::logeval(out, in);
    }
    int callN = 0;
};

TEST(HnnClassifier, asksOnceForEachFrame) {
    const Ref<CountingMlp> mlp(new CountingMlp(3, 1, 1));
    HnnClassifier predictor("p", mlp.get());
    const Ref<FeatureFrame> a = frameOf({1});
    const Ref<FeatureFrame> b = frameOf({2});
    for (int c = 0; c < 3; ++c) predictor.getPosterior(a.get(), 0, c);
    EXPECT_EQ(mlp->callN, 1);
    predictor.getPosterior(a.get(), 1, 0);
    EXPECT_EQ(mlp->callN, 2);
    // This frame of another utterance has the same number.
    predictor.getPosterior(b.get(), 1, 0);
    EXPECT_EQ(mlp->callN, 3);
    Matrix<Fixed16> block(1, 1);
    block[0][0] = Fixed16(2.0);
    predictor.getPosterior(block, 1, 0);
    EXPECT_EQ(mlp->callN, 3);
    EXPECT_EQ(messageOf([&] {
                  predictor.getPosterior(frameOf({1, 1}).get(), 2, 0);
              }),
              "Mismatch between source matrices sizes");
}

TEST(HnnPredictorMap, keepsItsStoredForm) {
    HnnPredictorMap map;
    const Ref<ClassifierMlp> mlp(new ClassifierMlp(2, 1, 1));
    mlp->setWeights({0.5f, 0, 1, 0});
    HnnClassifier::newInstance("a", mlp.get(), &map);
    HnnClassifier::newInstance("b", mlp.get(), &map);
    EXPECT_EQ(logOf([&] { HnnClassifier::newInstance("a", mlp.get(), &map); }),
              "WARNING: Replacing HnnPredictor a\n");
    EXPECT_EQ(stringOf(map),
              "<HnnPredictorMap size=\"2\">"
              "<HnnClassifier name=\"a\" classN=\"2\" priorA=\"-0.693147 -0.693147\"/>\n"
              "<HnnClassifier name=\"b\" classN=\"2\" priorA=\"-0.693147 -0.693147\"/>\n"
              "</HnnPredictorMap>");
    ClassifierMlp::registerClassForDeserialization();
    HnnClassifier::registerClassForDeserialization();
    const std::string bytes = written([&](ObjectOutputStream* out) { map.write(out); });
    HnnPredictorMap copy;
    copy.read(streamOver(bytes).get());
    EXPECT_EQ(written([&](ObjectOutputStream* out) { copy.write(out); }), bytes);
    forEachDamage(bytes, [](const std::string& damaged) {
        HnnPredictorMap other;
        other.read(streamOver(damaged).get());
    });
}

}  // namespace
}  // namespace QEL
