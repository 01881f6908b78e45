/*
 * Keeps an enrolled voice as an adapted Gaussian map, with a table that leads from the background
 * model's Gaussians to those of the map. Construction checks that the masses match the map, and
 * reading also checks the table and the mass values, because scoring follows the table without
 * further checks. Storing writes the newest format, while reading accepts older ones and fills in
 * what they lack.
 */
#include "biometrics/SpeechPrint.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/Exception.h"
#include "base/Pair.h"

namespace QEL {

namespace {

// write() stores this number, and readAndConstruct() chooses by it what to expect. A change to the
// stored fields needs a new number and a branch there.
constexpr int kPrintVersion = 4;

// Makes the table for a full print, in which Gaussian g of the background model is Gaussian g of
// the map.
Array<unsigned short> identity(const MixGaussMap* map) {
    if (!map) throwException(IllegalArgumentException(nullptr));
    // Allows at most 65534 Gaussians, so that no real index can equal kNoGauss, which is 65535.
    if (map->getGaussN() >= SpeechPrintUbm::kNoGauss) {
        QEL_THROW(IllegalArgumentException, "UBM too big.");
    }
    Array<unsigned short> index(static_cast<unsigned>(map->getGaussN()));
    std::iota(index.begin(), index.end(), static_cast<unsigned short>(0));
    return index;
}

// For a map of 40 Gaussians, 39 and kNoGauss pass, but 40 doesn't.
bool hasOnlyOwnGauss(const Array<unsigned short>& index, const MixGaussMap& map) {
    return std::all_of(index.begin(), index.end(), [&](unsigned short i) {
        return i == SpeechPrintUbm::kNoGauss || i < map.getGaussN();
    });
}

}  // namespace

// An unknown class throws instead of counting as 0, so callers that aren't sure should ask
// hasClass() first.
float SpeechPrint::getClassScore(const String& className) const {
    if (!hasClass(className)) {
        QEL_THROW(IllegalArgumentException, String("No such speaker class: ") + className);
    }
    return classValues_.get(className);
}

// A null map is caught in identity(), which runs before the other constructor can check it.
SpeechPrintUbm::SpeechPrintUbm(const String& sourceName, const String& speakerName,
                               MixGaussMap* map, const Array<float>& masses)
    : SpeechPrintUbm(sourceName, speakerName, map, identity(map), masses) {}

SpeechPrintUbm::SpeechPrintUbm(const String& sourceName, const String& speakerName,
                               MixGaussMap* map, const Array<unsigned short>& gaussIndex,
                               const Array<float>& masses)
    : SpeechPrint(sourceName, speakerName),
      adaptedMap_(map),
      gaussIndex_(gaussIndex),
      masses_(masses) {
    // The masses follow the numbering of the map, not that of the background model, so a sparse
    // print has fewer masses than table entries.
    if (!map || masses.size() != map->getGaussN()) {
        throwException(IllegalArgumentException(nullptr));
    }
}

// Compares sizes and index ranges, not the model's values. The table must have an entry for each
// background Gaussian, since scoring looks up whichever ones a frame selects.
bool SpeechPrintUbm::isFor(const MixGaussMap& ubm) const {
    return gaussIndex_.size() == ubm.getGaussN() && adaptedMap_->getDimN() == ubm.getDimN() &&
           hasOnlyOwnGauss(gaussIndex_, *adaptedMap_);
}

String SpeechPrintUbm::toString() const {
    return String("<SpeechPrintUbm sourceName=\"") + sourceName_ + "\" speakerName=\"" +
           speakerName_ + "\" key=\"" + name_ + "\" />";
}

// A voice enrolled anew under the same names therefore equals its older print, even though the
// Gaussians differ.
bool SpeechPrintUbm::equal(const Property* other) const {
    const auto* print = dynamicCast<SpeechPrintUbm>(other);
    return print && sourceName_ == print->sourceName_ && speakerName_ == print->speakerName_;
}

Ref<Property> SpeechPrintUbm::copy() const {
    // Copies the map as well, so that the new print doesn't refer to this one's map.
    const Ref<ModelerFeature> map = adaptedMap_->copy();
    const Ref<SpeechPrintUbm> print(new SpeechPrintUbm(
        sourceName_, speakerName_, checkedCast<MixGaussMap>(map.get()), gaussIndex_, masses_));
    // The constructor doesn't take class values, so they have to be added afterwards.
    print->classValues_ = classValues_;
    return print;
}

// version, recognizer, speaker, class values, map, index, masses, sum, sum of squares, their count
void SpeechPrintUbm::write(ObjectOutputStream* out) const {
    out->write(kPrintVersion);
    out->write(sourceName_);
    out->write(speakerName_);
    out->write(static_cast<int>(classValues_.getSize()));
    // The reader expects the name before the value, as many times as the count written above.
    classValues_.forEach([&](unsigned short i) {
        out->write(classValues_.keyAt(i));
        out->write(classValues_.valueAt(i));
    });
    out->writeReference(adaptedMap_);
    QEL::write(out, gaussIndex_);
    QEL::write(out, masses_);
    out->write(normSum_);
    out->write(normSumSq_);
    out->write(normCount_);
}

Ref<Property> SpeechPrintUbm::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    const String sourceName = in->readString();
    const String speakerName = in->readString();
    Array<Pair<String, float>> classValues;
    if (version <= 3) {
        // Up to version 3 a single share was stored for two classes, so a value of 0.3 for the
        // first means 0.7 for the second.
        const float female = in->readFloat();
        classValues = {{"/female/", female}, {"/male/", 1.0f - female}};
    } else {
        for (int n = in->readCount(); n > 0; --n) {
            const String className = in->readString();
            classValues.pushBack({className, in->readFloat()});
        }
    }
    if (version < 1 || version > kPrintVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    Ref<MixGaussMap> map;
    readNonNull(in, map);
    Ref<SpeechPrintUbm> print;
    if (version == 1) {
        // Version 1 has neither table nor masses, so the print is full and its masses are zero. An
        // appended enrollment then carries nothing over from it, since carryOver() skips Gaussians
        // with so little mass.
        const Array<float> masses(static_cast<unsigned>(map->getGaussN()), 0.0f);
        print = new SpeechPrintUbm(sourceName, speakerName, map.get(), masses);
    } else {
        Array<unsigned short> gaussIndex;
        readElements(in, gaussIndex, in->readCount());
        Array<float> masses;
        readElements(in, masses, in->readCount());
        // Checked before the print exists, so that a damaged table ends as a read error rather
        // than as a wrong access during scoring.
        if (!hasOnlyOwnGauss(gaussIndex, *map)) {
            QEL_THROW(IOException, "SpeechPrintUbm: gaussian index out of range");
        }
        // A mass that isn't a number would slip through the comparison with kMinMass in
        // carryOver() and spoil the statistics of the whole enrollment.
        if (!std::all_of(masses.begin(), masses.end(), [](float m) { return std::isfinite(m); })) {
            QEL_THROW(IOException, "SpeechPrintUbm: a mass is not finite");
        }
        print = new SpeechPrintUbm(sourceName, speakerName, map.get(), gaussIndex, masses);
    }
    // Prints of versions 1 and 2 keep the default values of these fields.
    if (version >= 3) {
        print->normSum_ = in->readFloat();
        print->normSumSq_ = in->readFloat();
        print->normCount_ = in->readInt();
        // Written as a negation so that a sum that isn't a number is refused too.
        if (print->normCount_ <= 0 || !(print->normSumSq_ > 0.0f)) {
            QEL_THROW(IllegalArgumentException, "Invalid normalization parameters");
        }
    }
    for (const Pair<String, float>& value : classValues) {
        print->putClassValue(value.first, value.second);
    }
    return print;
}

}  // namespace QEL
