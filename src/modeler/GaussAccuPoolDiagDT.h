#pragma once

#include "base/IndexMap.h"
#include "modeler/GaussAccuPoolDiag.h"
#include "modeler/GaussPoolDiag.h"

namespace QEL {

/// Statistics for discriminative training, where frames also speak against Gaussians, with negative
/// weights. The sums are signed; beside them stands how much was negative.
class GaussAccuPoolDiagDT : public GaussAccuPoolDiag {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussAccuPoolDiagDT", GaussAccuPoolDiag)

public:
    struct GaussAtFrame {
        int gauss = 0;
        int frame = 0;

        int hashCode() const {
            return static_cast<int>(static_cast<std::uint32_t>(frame) << 8 ^
                                    static_cast<std::uint32_t>(gauss));
        }
        bool operator==(const GaussAtFrame&) const = default;
    };
    struct FrameMass {
        double posMass = 0.0;
        /// The sum of the negative weights that came after the first positive one.
        double negMass = 0.0;
    };

    /// With `cancelStats`, a frame that speaks both for and against a Gaussian counts only with the
    /// difference: let the positive weights of a frame come first.
    GaussAccuPoolDiagDT(const Ref<GaussPoolDiag>& pool, bool cancelStats);
    GaussAccuPoolDiagDT(GaussPoolDiag* pool, bool cancelStats);
    static Ref<GaussAccuPoolDiagDT> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<GaussAccuPoolDiagDT>(); }

    void accu(const Vector<float>& pattern, int frameIndex, int first,
              const Vector<double>& posterior) override;
    /// Takes off what frames say both for and against a Gaussian. Call it before frame indices
    /// repeat.
    void cancelMass();

    using GaussAccuPoolDiag::modelAccu;
    void modelAccu(const Ref<FeatureFrame>& frame, int frameIndex, int g, ModelScore weight);
    using GaussAccuPoolDiag::accuFrom;
    /// Like the inherited function, but adds `accuGenMass`, too.
    void accuFrom(const Ref<GaussAccuPool>& source, int s, int t);

    void scale(double factor) override;
    void remove(int g) override;
    void split(const Vector<unsigned short>& flags, unsigned int n) override;
    void initSingle(int g) override;
    void incrCapacity(int n) override;
    void write(ObjectOutputStream* out) const override;
    void loadObjectAdd(ObjectInputStream* in) override;
    using GaussAccuPoolDiag::toString;
    String toString(int g) const override;

    Vector<double> accuGenMass;  ///< The sum of the negative weights, without their sign.
    IndexMap<int, GaussAtFrame, FrameMass> frameMass;
    bool cancelStats = false;

protected:
    void copyGauss(int to, const GaussAccuPool& source, int g) override;
    void addGauss(int to, const GaussAccuPool& source, int g) override;

private:
    GaussAccuPoolDiagDT() : GaussAccuPoolDiag(0, 0) {}
    void addFrameMass(const GaussAtFrame& key, double mass);
    long long storageOfFrameMass() const;
};

}  // namespace QEL
