#include "recognition/AdaptationProperties.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

constexpr int kMapVersion = 2;
constexpr int kAdaptationVersion = 1;

bool isEmpty(const Matrix<double>& m) { return m.rows() == 0 || m.cols() == 0; }

[[noreturn]] void refuseTransforms() {
    QEL_THROW(IllegalArgumentException, "Mismatch in number of MLLR adaptation transforms\n");
}

/// A transform that applies `first`, then `then`.
Matrix<double> joined(const Matrix<double>& first, const Matrix<double>& then) {
    if (isEmpty(then)) return first;
    if (isEmpty(first)) return then;
    const int n = first.rows();
    if (then.cols() <= n) {
        QEL_THROW(IllegalArgumentException, "Mismatch in size of MLLR adaptation transforms\n");
    }
    Matrix<double> result(then.rows(), first.cols());
    for (int i = 0; i < result.rows(); ++i) {
        for (int j = 0; j < result.cols(); ++j) {
            double& sum = result.at(i, j);
            for (int k = 0; k < n; ++k) sum += then.at(i, k) * first.at(k, j);
        }
        result.at(i, result.cols() - 1) += then.at(i, n);
    }
    return result;
}

void writeSelector(ObjectOutputStream* out, const Ref<GaussSelector>& selector) {
    out->write(static_cast<bool>(selector));
    if (selector) out->writeReference(selector);
}

Ref<GaussSelector> readSelector(ObjectInputStream* in) {
    Ref<GaussSelector> selector;
    if (in->readBoolean()) read(in, selector);
    return selector;
}

void requireVersion(int version, int known, const char* kind) {
    if (version == known) return;
    QEL_THROW(Exception,
              String(kind) + "::loadObject cannot load version " + String::valueOf(version));
}

}  // namespace

String AcousticProperty::textOf(const char* kind) const {
    StringBuffer text("<");
    text->append(kind);
    text->append_(" name=\"%s\"", name.utf8());
    if (!acousticName.isNull()) text->append_(" acousticName=\"%s\"", acousticName.utf8());
    return text;
}

bool AcousticProperty::isOfSameModel(const AcousticProperty& other) const {
    return acousticName == other.acousticName;
}

// --- Transforms

bool PropertyMllrData::hasTransform() const {
    return !std::all_of(mllrMatrices.begin(), mllrMatrices.end(), isEmpty);
}

Matrix<double> PropertyMllrData::getMllrMatrix(unsigned int index) const {
    if (index >= static_cast<unsigned>(mllrMatrices.size())) {
        QEL_THROW(IllegalArgumentException, "Illegal MLLR index");
    }
    return mllrMatrices[index];
}

void PropertyMllrData::setMllrMatrix(unsigned int index, const Matrix<double>& m) {
    const Matrix<double> own = m;
    if (index >= static_cast<unsigned>(mllrMatrices.size())) {
        mllrMatrices.resize_(static_cast<int>(index) + 1, Matrix<double>());
    }
    mllrMatrices[index] = own;
}

void PropertyMllrData::updateMllrMatrix(unsigned int index, const Matrix<double>& m) {
    if (index >= static_cast<unsigned>(mllrMatrices.size())) refuseTransforms();
    mllrMatrices[index] = joined(mllrMatrices[index], m);
}

void PropertyMllrData::updateMllrMatrices(const Transforms& list) {
    if (mllrMatrices.empty()) {
        mllrMatrices = list;
        return;
    }
    if (list.size() != mllrMatrices.size()) refuseTransforms();
    Transforms updated;
    for (int i = 0; i < list.size(); ++i) updated.pushBack(joined(mllrMatrices[i], list[i]));
    mllrMatrices = updated;
}

void PropertyMllrData::reset() {
    mllrMatrices = {};
    gaussSelector = nullptr;
}

// name, model, transforms with a byte before each that tells empty ones, selector
void PropertyMllrData::write(ObjectOutputStream* out) const {
    out->write(name);
    out->write(acousticName);
    out->write(mllrMatrices.size());
    for (const Matrix<double>& m : mllrMatrices) {
        out->write(static_cast<signed char>(isEmpty(m) ? 0 : 1));
        if (!isEmpty(m)) QEL::write(out, m);
    }
    writeSelector(out, gaussSelector);
}

Ref<PropertyMllrData> PropertyMllrData::readAndConstruct(ObjectInputStream* in) {
    const Ref<PropertyMllrData> property(new PropertyMllrData(in->readString()));
    property->acousticName = in->readString();
    property->mllrMatrices = readTransforms(in);
    property->gaussSelector = readSelector(in);
    return property;
}

PropertyMllrData::Transforms PropertyMllrData::readTransforms(ObjectInputStream* in) {
    Transforms transforms;
    for (int n = in->readCount(); n > 0; --n) {
        Matrix<double> m;
        if (in->readByte() != 0) QEL::read(in, m);
        transforms.pushBack(isEmpty(m) ? Matrix<double>() : m);
    }
    return transforms;
}

String PropertyMllrData::toString() const {
    StringBuffer text(textOf("PropertyMllrData"));
    text->append_(" mllrMatrices=\"%d\" hasGaussSelector=\"%c\" />", mllrMatrices.size(),
                  gaussSelector ? 'T' : 'F');
    return text;
}

bool PropertyMllrData::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyMllrData>(other);
    return same && isOfSameModel(*same) && mllrMatrices.size() == same->mllrMatrices.size() &&
           std::equal(mllrMatrices.begin(), mllrMatrices.end(), same->mllrMatrices.begin()) &&
           static_cast<bool>(gaussSelector) == static_cast<bool>(same->gaussSelector);
}

Ref<Property> PropertyMllrData::copy() const {
    const Ref<PropertyMllrData> property(new PropertyMllrData(name));
    property->acousticName = acousticName;
    property->mllrMatrices = mllrMatrices;
    property->gaussSelector = gaussSelector;
    return property;
}

// --- Models

// version, name, model, models, their selector
void PropertyMapData::write(ObjectOutputStream* out) const {
    out->write(kMapVersion);
    out->write(name);
    out->write(acousticName);
    out->writeReference(modeler);
    writeSelector(out, modeler ? modeler->getGaussSelector() : nullptr);
}

Ref<PropertyMapData> PropertyMapData::readAndConstruct(ObjectInputStream* in) {
    requireVersion(in->readInt(), kMapVersion, "PropertyMapData");
    const Ref<PropertyMapData> property(new PropertyMapData(in->readString()));
    property->acousticName = in->readString();
    read(in, property->modeler);
    const Ref<GaussSelector> selector = readSelector(in);
    if (selector && property->modeler) property->modeler->attachGaussSelector(selector.get());
    return property;
}

String PropertyMapData::toString() const { return textOf("PropertyMapData") + " />"; }

bool PropertyMapData::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyMapData>(other);
    return same && isOfSameModel(*same) && modeler == same->modeler;
}

Ref<Property> PropertyMapData::copy() const {
    const Ref<PropertyMapData> property(new PropertyMapData(name));
    property->acousticName = acousticName;
    property->modeler = modeler;
    return property;
}

// --- Statistics

void PropertyAdaptationData::addAccu(MixGaussDiagAccu* other) {
    if (!other) return;
    if (accu) {
        accu->addAccu(other);
    } else {
        accu = other->copy();
    }
}

// version, name, statistics
void PropertyAdaptationData::write(ObjectOutputStream* out) const {
    out->write(kAdaptationVersion);
    out->write(name);
    out->writeReference(accu);
}

Ref<PropertyAdaptationData> PropertyAdaptationData::readAndConstruct(ObjectInputStream* in) {
    requireVersion(in->readInt(), kAdaptationVersion, "PropertyAdaptationData");
    const Ref<PropertyAdaptationData> property(new PropertyAdaptationData(in->readString()));
    read(in, property->accu);
    return property;
}

String PropertyAdaptationData::toString() const {
    StringBuffer text(textOf("PropertyAdaptationData"));
    text->append_(" accu=\"%d\" />", getMixtureN());
    return text;
}

bool PropertyAdaptationData::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyAdaptationData>(other);
    if (!same || !isOfSameModel(*same) || getMixtureN() != same->getMixtureN()) return false;
    for (int g = 0; g < getMixtureN(); ++g) {
        if (accu->getAccuMass(g) != same->accu->getAccuMass(g)) return false;
    }
    return true;
}

Ref<Property> PropertyAdaptationData::copy() const {
    const Ref<PropertyAdaptationData> property(new PropertyAdaptationData(name));
    property->acousticName = acousticName;
    if (accu) property->accu = accu->copy();
    return property;
}

}  // namespace QEL
