#pragma once

#include "base/IndexMap.h"
#include "modeler/MixGaussMap.h"
#include "util/Property.h"

namespace QEL {

/// A speaker's voice. It is a property of the speaker's profile and has the name of the speaker
/// recognizer that made it.
class SpeechPrint : public Property {
    QEL_OBJECT("com/trevix/biometrics/SpeechPrint", Property)

public:
    /// How much of the speech belonged to this class of speakers.
    float getClassScore(const String& className) const;
    bool hasClass(const String& className) const { return classValues_.contains(className); }
    const IndexMap<unsigned short, String, float>& getClassValues() const { return classValues_; }
    /// Called by the recognizer that makes the print.
    void putClassValue(const String& className, float value) { classValues_.put(className, value); }

protected:
    SpeechPrint(const String& sourceName, const String& speakerName)
        : Property(sourceName), speakerName_(speakerName), sourceName_(sourceName) {}

    String speakerName_;
    String sourceName_;
    IndexMap<unsigned short, String, float> classValues_{16};
};

/// A voice as those Gaussians of a background model that were adapted to it.
class SpeechPrintUbm : public SpeechPrint {
    QEL_OBJECT("com/trevix/biometrics/SpeechPrintUbm", SpeechPrint)

public:
    /// Stands for a Gaussian that the print doesn't contain.
    static constexpr unsigned short kNoGauss = 0xFFFF;

    /// Makes a print that contains all Gaussians of the background model. `masses` tells for each
    /// of them how many frames it has seen.
    SpeechPrintUbm(const String& sourceName, const String& speakerName, MixGaussMap* map,
                   const Array<float>& masses);
    /// `gaussIndex` tells for each Gaussian of the background model its index in `map`, or
    /// `kNoGauss`.
    SpeechPrintUbm(const String& sourceName, const String& speakerName, MixGaussMap* map,
                   const Array<unsigned short>& gaussIndex, const Array<float>& masses);
    static Ref<Property> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<SpeechPrintUbm>(); }
    void write(ObjectOutputStream* out) const override;

    /// Whether the print was made with this background model, so that it can be compared.
    bool isFor(const MixGaussMap& ubm) const;
    const Ref<MixGaussMap>& getAdaptedMap() const { return adaptedMap_; }
    const Array<unsigned short>& getGaussIndex() const { return gaussIndex_; }
    const Array<float>& getMasses() const { return masses_; }

    String toString() const override;
    /// Only compares the names of the speaker and of the recognizer.
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;

private:
    Ref<MixGaussMap> adaptedMap_;
    Array<unsigned short> gaussIndex_;
    Array<float> masses_;
    // Sums of test scores. They have no effect and are only kept for storing.
    float normSum_ = -3.0f;
    float normSumSq_ = 11.0f;
    int normCount_ = 3;
};

}  // namespace QEL
