#pragma once

#include "base/Matrix.h"
#include "modeler/MixGaussDiagAccu.h"
#include "modeler/MixGaussMap.h"
#include "util/Property.h"

// The properties in which a profile keeps what was learnt of a speaker's voice.
namespace QEL {

// The names of the properties. `DbUserProfile::isOfVoice` must know all of them.
inline constexpr const char* kMapData = "mapSpeakerData";
inline constexpr const char* kMllrData = "mllrSpeakerData";
inline constexpr const char* kAdaptationStatistics = "adaptationSpeakerData";
inline constexpr const char* kAdaptationFinalized = "adaptationFinalized";
/// A number that tells with which acoustic models the other properties were learnt.
inline constexpr const char* kAdaptedModels = "adaptedModels";

/// A property that belongs to an acoustic model. The name of the model may be missing.
class AcousticProperty : public Property {
public:
    using Property::Property;

    String acousticName;

protected:
    /// Describes the property: its type and model, without the attributes of the subclass.
    String textOf(const char* kind) const;
    bool isOfSameModel(const AcousticProperty& other) const;
};

/// Transforms that move the means of the models towards those of the speaker, one for each class of
/// Gaussians. The last column of a transform is an offset. Where nothing was learnt, the transform
/// is empty.
class PropertyMllrData : public AcousticProperty {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/PropertyMllrData", Property)

public:
    using Transforms = Array<Matrix<double>>;

    using AcousticProperty::AcousticProperty;
    static Ref<PropertyMllrData> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PropertyMllrData>(); }
    void write(ObjectOutputStream* out) const override;
    /// Reads only the list of transforms.
    static Transforms readTransforms(ObjectInputStream* in);

    int getNumMllrMatrices() const { return mllrMatrices_.size(); }
    /// Whether any class has a transform.
    bool hasTransform() const;
    const Transforms& getMllrMatrices() const { return mllrMatrices_; }
    Matrix<double> getMllrMatrix(unsigned int index) const;
    /// Sets a transform. Missing ones before it become empty.
    void setMllrMatrix(unsigned int index, const Matrix<double>& m);
    void setMllrMatrices(const Transforms& list) { mllrMatrices_ = list; }
    /// Replaces the transform by one that applies the old one, then m.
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

/// Acoustic models that were adapted to the speaker.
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
    /// Whether both hold the same object, not only equal models.
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;

private:
    Ref<MixGaussMap> modeler_;
};

/// The statistics that were gathered for the next adaptation.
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
