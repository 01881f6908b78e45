#pragma once

#include <array>
#include <memory>
#include <span>

#include "base/Matrix.h"
#include "base/Ref.h"

namespace QEL {

class MixGaussMap;
struct MixGauss;

/// What the frames of a speaker tell of a model's Gaussians: the sums that adaptation needs. All
/// operations take the model's own indices. A sparse set holds only some of its mixtures.
class MixGaussDiagAccu : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixGaussDiagAccu", RefObject)

public:
    /// Makes a set whose mixtures have no Gaussians yet.
    MixGaussDiagAccu(int mixtureN, int gaussN, int dimN, bool shallAccuVars, int meanQuantBitN);
    MixGaussDiagAccu(const MixGaussMap* map, bool shallAccuVars, int meanQuantBitN);
    /// A sparse set of the listed mixtures.
    MixGaussDiagAccu(const MixGaussMap* map, bool shallAccuVars, int meanQuantBitN,
                     const Array<int>& mixtures);
    static Ref<MixGaussDiagAccu> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<MixGaussDiagAccu>(); }
    void write(ObjectOutputStream* out) const;
    /// Takes next to no time: the copy shares the sums until one of both changes.
    Ref<MixGaussDiagAccu> copy() const;

    /// Adds a frame, of which each component of the mixture gets its share.
    void accu(const Fixed16* x, int dimN, int mixture, const Array<Fixed16>& gammas);
    /// Adds another set's sums. Throws when it has another shape. When it has no sums of squares,
    /// this set loses its own.
    void addAccu(MixGaussDiagAccu* other);
    void clear();
    /// Sets the sums of a Gaussian to 0, but not those of the mixtures' weights.
    void clearAccu(int gauss);
    /// Shrinks all sums so that they hold at most so many frames.
    void scale(float maxMass);
    /// Shrinks the sums of each Gaussian so that it holds at most so many frames.
    void scaleEach(float maxMass);
    /// Replaces the sums of a Gaussian, if it is held.
    void setAccu(int gauss, ModelScore mass, const Vector<ModelScore>& means,
                 const Vector<ModelScore>& vars);

    // Sums are in frames, and in feature values or their squares summed over frames.
    double getAccuMass(int gauss) const;  ///< 0 for a Gaussian that is not held.
    void getAccuMean(int gauss, Vector<double>& out) const;
    Vector<double> getAccuMean(int gauss) const;
    void getAccuVar(int gauss, Vector<double>& out) const;
    Vector<double> getAccuVar(int gauss) const;
    /// How many frames each component of a mixture has got. Empty for a mixture that is not held.
    Vector<double> getAccuWeights(int mixture) const;
    ModelScore getTotalMass() const;

    int getMixtureN() const { return firstGauss_.size(); }
    int getDimN() const { return tables().meanSums.cols(); }
    /// Where a Gaussian of the model stands among those held, or -1.
    int getHeldGauss(int gauss) const;
    int getHeldMixture(int mixture) const;
    /// Whether the set may have been gathered with this model.
    bool isFor(const MixGaussMap& map) const;

    bool getShallAccuVars() const { return tables().varSums.cols() != 0; }
    /// Whether to gather sums of squares, which variances need. A set that has frames without them
    /// stays without, since the variances would be wrong.
    void setShallAccuVars(bool value);
    int getMeanQuantBitN() const { return meanQuantBitN_; }
    void setMeanQuantBitN(int value) { meanQuantBitN_ = value; }

    /// Only Gaussians with a greater mass are stored.
    ModelScore massThreshold{};

private:
    static constexpr int kVersion = 5;
    static constexpr int kOldestVersion = 2;

    using Sums = std::span<ModelScore>;
    struct MeanQuantizer;

    /// Mass, means and variances of a held Gaussian.
    std::array<Sums, 3> sumsOf(int held);
    template <class F>
    void forEachSum(F f);
    void addFrame(const Fixed16* x, int held, int share);
    bool hasMass() const;
    long long getWideMass() const;
    Array<int> getStoredGauss() const;
    MeanQuantizer makeQuantizer(const Array<int>& stored) const;
    ModelScore getMean(int held, int d) const;
    void readList(ObjectInputStream* in, bool isQuantized);
    void readTables(ObjectInputStream* in);
    void checkIndices() const;

    /// The sums. Copies share them until one of them changes.
    struct Tables {
        Array<Vector<ModelScore>> weightSums;  // A row of sums for each mixture.
        Vector<ModelScore> gaussMass;
        SimpleMatrix<ModelScore> meanSums;
        SimpleMatrix<ModelScore> varSums;
    };

    const Tables& tables() const { return *tables_; }
    /// The tables for changing them: copies them first if others share them.
    Tables& tables() {
        if (tables_.use_count() > 1) tables_ = std::make_shared<Tables>(*tables_);
        return *tables_;
    }

    std::shared_ptr<Tables> tables_ = std::make_shared<Tables>();
    Array<int> firstGauss_;
    bool isSparse_ = false;
    Array<int> gaussIndexMap_;
    Array<int> mixtureIndexMap_;
    int meanQuantBitN_;
};

}  // namespace QEL
