#pragma once

#include "modeler/MixGaussDiagFloat.h"

namespace QEL {

class GaussPool;

/// Mixtures whose means and inverse variances are codes of one byte into two tables.
class MixGaussDiagMap8 : public MixGaussDiagFloat<MixGaussDiagMap8, double> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixGaussDiagMap8", MixGaussMap)

public:
    /// Makes the mixtures from a trained map, which must have no transforms.
    MixGaussDiagMap8(MixtureMap* map, int ivarCodebookSize, bool allGaussians);
    static Ref<MixGaussDiagMap8> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<MixGaussDiagMap8>(); }
    void write(ObjectOutputStream* out) const override;

    int getGaussN() const override { return meanCodes_.rows(); }
    float getMeanScalar(int g, int d) const override { return meanCB_[meanCodes_[g][d]]; }
    void getMean(int g, Vector<float>& out) const override { decode(meanCodes_, meanCB_, g, out); }
    void setMean(int g, const Vector<float>& v) override { encode(meanCodes_, meanCB_, g, v); }
    void getInvCov(int g, Vector<float>& out) const override {
        decode(ivarCodes_, ivarCB_, g, out);
    }
    void setInvCov(int g, Vector<float>& v) override { encode(ivarCodes_, ivarCB_, g, v); }
    float getInvCovScalar(int g, int d) const override { return ivarCB_[ivarCodes_[g][d]]; }
    float getWeight(int g) const override { return weights_[g]; }
    void setWeight(int g, float w) override { weights_[g] = w; }

    inline static int iterN_ = 30;  ///< Passes of the clustering that makes the tables.
    /// Chooses the values of both tables, whose sizes stay.
    void clusterCodebooks(GaussPool* pool);

private:
    static constexpr int kVersion = 123457;

    MixGaussDiagMap8() = default;

    friend class MixGaussDiagFloat<MixGaussDiagMap8, double>;

    struct Gauss {
        float mean(int d) const { return means[meanCodes[d]]; }
        float ivar(int d) const { return ivars[ivarCodes[d]]; }

        float weight;
        const unsigned char* meanCodes;
        const unsigned char* ivarCodes;
        const float* means;
        const float* ivars;
    };
    Gauss gaussOf(int g) const {
        return {weights_[g], meanCodes_.row(g), ivarCodes_.row(g), meanCB_.data(), ivarCB_.data()};
    }
    /// With so few mixtures, selecting Gaussians takes longer than scoring them all.
    static constexpr unsigned int kMaxUnselected = 15;
    static constexpr int kVersionWithoutSelector = 123456;

    void decode(const SimpleMatrix<unsigned char>& codes, const Vector<float>& table, int g,
                Vector<float>& out) const;
    /// Writes the codes of a Gaussian's values: the nearest ones that the table has.
    void encode(SimpleMatrix<unsigned char>& codes, const Vector<float>& table, int g,
                const Vector<float>& v);

    SimpleMatrix<unsigned char> meanCodes_;
    SimpleMatrix<unsigned char> ivarCodes_;
    Vector<float> meanCB_;
    Vector<float> ivarCB_;
    Vector<float> weights_;
};

}  // namespace QEL
