#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/IndexSetSerializer.h"
#include "base/MemoryOutputStream.h"
#include "inducer/ImmutableInducerTree.h"
#include "inducer/ImmutableInstMap.h"
#include "modeler/MixGaussDiagMap32.h"

/// Makes the parts of a recognizer out of plain numbers, for the trainer and for tests.
namespace QEL::build {

/// Makes an object by reading what f(ObjectOutputStream*) has written.
template <class T, class... P, class F>
auto fromStream(F f, P... p) {
    const Ref<MemoryOutputStream> memory(new MemoryOutputStream(4096));
    f(ObjectOutputStream::construct(memory.get()).get());
    memory->close();
    const Ref<MemoryOutputStreamReader> reader(new MemoryOutputStreamReader(memory.get()));
    return T::readAndConstruct(ObjectInputStream::construct(reader.get()).get(), p...);
}

struct Attribute {
    std::string name;
    std::vector<std::string> values;
};

struct Unit {
    static constexpr int kNone = 255;

    std::string name;
    std::vector<int> values;  // One value for each attribute.
};

inline Ref<ImmutableInstMap> makeInstMap(const std::vector<Attribute>& attributes,
                                         const std::vector<Unit>& units) {
    IndexSet<unsigned short, String> attributeNames;
    IndexSet<unsigned short, String> unitNames;
    for (const Attribute& attribute : attributes)
        attributeNames.put(String(attribute.name.c_str()));
    for (const Unit& unit : units) unitNames.put(String(unit.name.c_str()));
    return fromStream<ImmutableInstMap>([&](ObjectOutputStream* out) {
        out->write(0);
        detail::IndexSetSerializer<unsigned short, String>::write(out, attributeNames);
        detail::IndexSetSerializer<unsigned short, String>::write(out, unitNames);
        out->write(static_cast<int>(attributes.size()));
        for (const Attribute& attribute : attributes) {
            out->write(static_cast<int>(attribute.values.size()));
            for (const std::string& value : attribute.values) out->write(String(value.c_str()));
            out->write(static_cast<unsigned char>(Unit::kNone));
        }
        out->write(static_cast<int>(attributes.size() * units.size()));
        for (const Unit& unit : units) {
            for (int value : unit.values) out->write(static_cast<unsigned char>(value));
        }
    });
}

/// Builds decision trees, beginning with the leaves. Leaves and questions have codes.
class TreeBuilder {
public:
    static constexpr int kState = -128;

    struct Widths {
        int left = 0;
        int right = 0;
        int xwLeft = 0;
        int xwRight = 0;
    };

    static std::uint16_t leaf(int model) { return static_cast<std::uint16_t>(0x8000 | model); }
    /// Adds a question and returns its code. The mask tells which values lead to `yes`: bit 0
    /// stands for a missing value, bit i + 1 for the value i.
    std::uint16_t ask(int offset, int attribute, std::uint64_t mask, std::uint16_t no,
                      std::uint16_t yes) {
        questions_.push_back({offset, attribute, mask, no, yes});
        return static_cast<std::uint16_t>(questions_.size() - 1);
    }
    /// Makes the tree. Its root asks for an attribute: a missing value leads to children[0], the
    /// value i to children[i + 1].
    Ref<ImmutableInducerTree> make(AbstractInstMap* units, Modeler* modeler, int offset,
                                   int attribute, const std::vector<std::uint16_t>& children,
                                   Widths widths) const {
        const auto write = [&](ObjectOutputStream* out) {
            out->write(4);
            for (int width : {widths.left, widths.right, widths.xwLeft, widths.xwRight}) {
                out->write(width);
            }
            out->write(units->getAttribN());
            out->write(modeler->getModelN());
            out->write(static_cast<signed char>(offset));
            out->write(static_cast<unsigned char>(attribute));
            out->write(static_cast<int>(children.size()));
            for (std::uint16_t child : children) out->write(child);
            out->write(static_cast<int>(questions_.size()));
            for (const Question& q : questions_) {
                out->write(static_cast<signed char>(q.offset));
                out->write(static_cast<unsigned char>(q.attribute));
                out->write(static_cast<unsigned long long>(q.mask));
                out->write(q.no);
                out->write(q.yes);
            }
        };
        return fromStream<ImmutableInducerTree, AbstractInstMap*, Modeler*>(write, units, modeler);
    }

private:
    struct Question {
        int offset;
        int attribute;
        std::uint64_t mask;
        std::uint16_t no;
        std::uint16_t yes;
    };

    std::vector<Question> questions_;
};

/// A Gaussian in the form that models need. A frame costs the sum of precision * (x - mean)^2, plus
/// the weight.
struct Gauss {
    std::vector<float> mean;
    std::vector<float> precision;
    float weight;
};

struct GaussMixture {
    std::string name;
    std::vector<Gauss> gauss;
};

/// With `sumAll`, the score of a mixture is the sum over its Gaussians, otherwise that of the best
/// one.
inline Ref<MixGaussDiagMap32> makeModels(const std::vector<GaussMixture>& mixtures, bool sumAll) {
    const int dimN = static_cast<int>(mixtures[0].gauss[0].mean.size());
    int gaussN = 0;
    for (const GaussMixture& mixture : mixtures) gaussN += static_cast<int>(mixture.gauss.size());
    Vector<float> weights(static_cast<unsigned>(gaussN));
    Matrix<float> means(gaussN, dimN);
    Matrix<float> precisions(gaussN, dimN);
    int g = 0;
    for (const GaussMixture& mixture : mixtures) {
        for (const Gauss& gauss : mixture.gauss) {
            weights[g] = gauss.weight;
            std::copy(gauss.mean.begin(), gauss.mean.end(), means.row(g));
            std::copy(gauss.precision.begin(), gauss.precision.end(), precisions.row(g));
            ++g;
        }
    }
    return fromStream<MixGaussDiagMap32>([&](ObjectOutputStream* out) {
        out->write(123457);
        out->write(false);
        out->write(dimN);
        out->write(sumAll);
        out->write(true);
        QEL::write(out, weights);
        QEL::write(out, means);
        QEL::write(out, precisions);
        out->write(100.0f);
        out->write(static_cast<int>(mixtures.size()));
        int first = 0;
        for (const GaussMixture& mixture : mixtures) {
            out->write(String(mixture.name.c_str()));
            out->write(first);
            out->write(static_cast<int>(mixture.gauss.size()));
            first += static_cast<int>(mixture.gauss.size());
        }
        out->write('N');
    });
}

/// Models whose scores are computed by a function of the frame's number and the model.
class FunctionModeler : public ModelerFeature {
public:
    using Cost = std::function<ModelScore(int frame, int model)>;

    FunctionModeler(int modelN, Cost cost) : modelN_(modelN), cost_(std::move(cost)) {}

    bool hasNames() const override { return false; }
    int getModelN() const override { return modelN_; }
    int indexOf(const String&) const override { return INDEXNULL; }
    const String& nameOf(int) const override { return noName_; }
    void write(ObjectOutputStream*) const override {}
    void modelScore(FeatureFrame*, int frameIndex, const int* models, ModelScore* costs,
                    unsigned int count) override {
        for (unsigned int i = 0; i < count; ++i) costs[i] = cost_(frameIndex, models[i]);
    }
    void modelAccu(FeatureFrame*, int, int, ModelScore) override {}

private:
    int modelN_;
    Cost cost_;
    String noName_;
};

/// An inducer that calls a function of the context.
class FunctionInducer : public Inducer {
public:
    using Answer = std::function<int(const FlatContext&)>;

    /// `width` is how many sounds it sees on both sides, also in neighbouring words.
    FunctionInducer(AbstractInstMap* units, Modeler* modeler, int width, Answer answer)
        : Inducer(units, modeler, static_cast<short>(width), static_cast<short>(width)),
          answer_(std::move(answer)) {
        xwContextLeft_ = xwContextRight_ = static_cast<short>(width);
    }

    int getModelIndex(const Context* context) const override {
        return answer_(FlatContext(context, contextLeft_));
    }
    int getModelIndex(const FlatContext& context) const override { return answer_(context); }
    int put(const Context*, int, float) override { return INDEXNULL; }
    void write(ObjectOutputStream*) const override {}

private:
    Answer answer_;
};

}  // namespace QEL::build
