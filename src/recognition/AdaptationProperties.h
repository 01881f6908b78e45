#pragma once

#include "base/Matrix.h"
#include "modeler/MixGaussDiagAccu.h"
#include "modeler/MixGaussMap.h"
#include "util/Property.h"

// What a profile keeps of a speaker's voice.
namespace QEL {

// The names of the properties. `DbUserProfile::isOfVoice` knows them all.
inline constexpr const char* kMapData = "mapSpeakerData";
inline constexpr const char* kMllrData = "mllrSpeakerData";
inline constexpr const char* kAdaptationStatistics = "adaptationSpeakerData";
inline constexpr const char* kAdaptationFinalized = "adaptationFinalized";
/// The number of the models that the others were learnt with.
inline constexpr const char* kAdaptedModels = "adaptedModels";

/// Belongs to an acoustic model, which may be named.
class AcousticProperty : public Property {
public:
    using Property::Property;

    String acousticName;

protected:
    /// The text up to the attributes of the kind.
    String textOf(const char* kind) const;
    bool isOfSameModel(const AcousticProperty& other) const;
};

/// The transforms that move the means of the models to those of the speaker, one for each class of
/// Gaussians. The last column is an offset. A class without one has an empty transform.
class PropertyMllrData : public AcousticProperty {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/PropertyMllrData", Property)

public:
    using Transforms = Array<Matrix<double>>;

    using AcousticProperty::AcousticProperty;
    static Ref<PropertyMllrData> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PropertyMllrData>(); }
    void write(ObjectOutputStream* out) const override;
    /// The list alone.
    static Transforms readTransforms(ObjectInputStream* in);

    int getNumMllrMatrices() const { return mllrMatrices_.size(); }
    /// Whether any class has one.
    bool hasTransform() const;
    const Transforms& getMllrMatrices() const { return mllrMatrices_; }
    Matrix<double> getMllrMatrix(unsigned int index) const;
    /// Makes empty ones up to the index.
    void setMllrMatrix(unsigned int index, const Matrix<double>& m);
    void setMllrMatrices(const Transforms& list) { mllrMatrices_ = list; }
    /// From now on m follows the transform that is there.
    void updateMllrMatrix(unsigned int index, const Matrix<double>& m);
    void updateMllrMatrices(const Transforms& list);
    const Ref<GaussSelector>& getGaussSelector() const { return gaussSelector_; }
    void setGaussSelector(GaussSelector* selector) { gaussSelector_ = selector; }
    void reset();

    String toString() const override;
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;

private:
    Transforms mllrMatrices_;
    Ref<GaussSelector> gaussSelector_;
};

/// Models of the speaker's own.
class PropertyMapData : public AcousticProperty {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/PropertyMapData", Property)

public:
    using AcousticProperty::AcousticProperty;
    static Ref<PropertyMapData> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PropertyMapData>(); }
    void write(ObjectOutputStream* out) const override;

    const Ref<MixGaussMap>& getModeler() const { return modeler_; }
    void setModeler(MixGaussMap* map) { modeler_ = map; }

    String toString() const override;
    /// Whether both have the very same models.
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;

private:
    Ref<MixGaussMap> modeler_;
};

/// What was gathered for the next adaptation.
class PropertyAdaptationData : public AcousticProperty {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/PropertyAdaptationData", Property)

public:
    using AcousticProperty::AcousticProperty;
    static Ref<PropertyAdaptationData> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PropertyAdaptationData>(); }
    void write(ObjectOutputStream* out) const override;

    const Ref<MixGaussDiagAccu>& getAccu() const { return accu_; }
    void setAccu(MixGaussDiagAccu* x) { accu_ = x; }
    void addAccu(MixGaussDiagAccu* other);

    String toString() const override;
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;

private:
    int getMixtureN() const { return accu_ ? accu_->getMixtureN() : 0; }

    Ref<MixGaussDiagAccu> accu_;
};

}  // namespace QEL
