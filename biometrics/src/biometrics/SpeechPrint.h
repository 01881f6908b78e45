#pragma once

#include "base/IndexMap.h"
#include "modeler/MixGaussMap.h"
#include "util/Property.h"

namespace QEL {

/// A voice, kept in a profile under the name of the speaker recognizer that made it.
class SpeechPrint : public Property {
    QEL_OBJECT("com/trevix/biometrics/SpeechPrint", Property)

public:
    /// How much of the speech belonged to a class of speakers.
    float getClassScore(const String& className) const;
    bool hasClass(const String& className) const { return classValues_.contains(className); }
    const IndexMap<unsigned short, String, float>& getClassValues() const { return classValues_; }
    /// For whoever makes the print.
    void putClassValue(const String& className, float value) { classValues_.put(className, value); }

protected:
    SpeechPrint(const String& sourceName, const String& speakerName)
        : Property(sourceName), speakerName_(speakerName), sourceName_(sourceName) {}

    String speakerName_;
    String sourceName_;
    IndexMap<unsigned short, String, float> classValues_{16};
};

/// The Gaussians of a background model that a speaker's voice has changed.
class SpeechPrintUbm : public SpeechPrint {
    QEL_OBJECT("com/trevix/biometrics/SpeechPrintUbm", SpeechPrint)

public:
    /// The print has no such Gaussian.
    static constexpr unsigned short kNoGauss = 0xFFFF;

    /// With all Gaussians of the background model. A mass, in frames, for each of them.
    SpeechPrintUbm(const String& sourceName, const String& speakerName, MixGaussMap* map,
                   const Array<float>& masses);
    /// `gaussIndex` tells for each Gaussian of the background model which one of the map it is.
    SpeechPrintUbm(const String& sourceName, const String& speakerName, MixGaussMap* map,
                   const Array<unsigned short>& gaussIndex, const Array<float>& masses);
    static Ref<Property> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<SpeechPrintUbm>(); }
    void write(ObjectOutputStream* out) const override;

    /// Whether the speaker recognizer with this background model can compare the print.
    bool isFor(const MixGaussMap& ubm) const;
    const Ref<MixGaussMap>& getAdaptedMap() const { return adaptedMap_; }
    const Array<unsigned short>& getGaussIndex() const { return gaussIndex_; }
    const Array<float>& getMasses() const { return masses_; }

    String toString() const override;
    /// Compares only whose voice it is, and who made the print.
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;

private:
    Ref<MixGaussMap> adaptedMap_;
    Array<unsigned short> gaussIndex_;
    Array<float> masses_;
    // Sums of test scores, which only go from file to file.
    float normSum_ = -3.0f;
    float normSumSq_ = 11.0f;
    int normCount_ = 3;
};

}  // namespace QEL
