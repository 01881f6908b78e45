/*
 * Keeps the results of acoustic adaptation as properties that can be saved, copied and compared:
 * MLLR transforms, adapted models and gathered statistics. New transforms are composed with the
 * old ones, and new statistics are added to those present. Each write() has a readAndConstruct()
 * that takes the fields in the same order, so the two must be changed together. The helpers at the
 * top define what an empty transform means, how two are joined, and how an optional selector is
 * stored.
 */
#include "recognition/AdaptationProperties.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

constexpr int kMapVersion = 2;
constexpr int kAdaptationVersion = 1;

// An empty matrix stands for "no transform": it keeps its place in a list, and joined() treats it
// as one that changes nothing.
bool isEmpty(const Matrix<double>& m) { return m.rows() == 0 || m.cols() == 0; }

[[noreturn]] void refuseTransforms() {
    QEL_THROW(IllegalArgumentException, "Mismatch in number of MLLR adaptation transforms\n");
}

/// Joins two transforms into one that applies `first`, then `then`.
Matrix<double> joined(const Matrix<double>& first, const Matrix<double>& then) {
    if (isEmpty(then)) return first;
    if (isEmpty(first)) return then;
    const int n = first.rows();
    // `first` yields n values, so `then` needs n columns of factors and one more, column n, for
    // the offset.
    if (then.cols() <= n) {
        QEL_THROW(IllegalArgumentException, "Mismatch in size of MLLR adaptation transforms\n");
    }
    Matrix<double> result(then.rows(), first.cols());
    for (int i = 0; i < result.rows(); ++i) {
        for (int j = 0; j < result.cols(); ++j) {
            double& sum = result.at(i, j);
            // Adds onto the element itself, so this relies on a new matrix being filled with
            // zeros.
            for (int k = 0; k < n; ++k) sum += then.at(i, k) * first.at(k, j);
        }
        // The offset of `then` is added once, to the last column. With first = [2 3], meaning 2x +
        // 3, and then = [4 5], the loop gives [8 12] and this line makes it [8 17], since 4(2x +
        // 3) + 5 = 8x + 17.
        result.at(i, result.cols() - 1) += then.at(i, n);
    }
    return result;
}

void writeSelector(ObjectOutputStream* out, const Ref<GaussSelector>& selector) {
    // The flag lets readSelector() tell a missing selector from a stored one.
    out->write(static_cast<bool>(selector));
    if (selector) out->writeReference(selector);
}

Ref<GaussSelector> readSelector(ObjectInputStream* in) {
    Ref<GaussSelector> selector;
    if (in->readBoolean()) read(in, selector);
    return selector;
}

void requireVersion(int version, int known, const char* kind) {
    // Only the exact number is accepted; lower ones are refused as well.
    if (version == known) return;
    QEL_THROW(Exception,
              String(kind) + "::loadObject cannot load version " + String::valueOf(version));
}

}  // namespace

// Leaves the tag open: callers append their own attributes and the closing " />".
String AcousticProperty::textOf(const char* kind) const {
    StringBuffer text("<");
    text->append(kind);
    text->append_(" name=\"%s\"", name_.utf8());
    if (!acousticName.isNull()) text->append_(" acousticName=\"%s\"", acousticName.utf8());
    return text;
}

bool AcousticProperty::isOfSameModel(const AcousticProperty& other) const {
    return acousticName == other.acousticName;
}

// --- Transforms

bool PropertyMllrData::hasTransform() const {
    // Also false for an empty list, as all_of holds when there are no elements.
    return !std::all_of(mllrMatrices_.begin(), mllrMatrices_.end(), isEmpty);
}

Matrix<double> PropertyMllrData::getMllrMatrix(unsigned int index) const {
    if (index >= static_cast<unsigned>(mllrMatrices_.size())) {
        QEL_THROW(IllegalArgumentException, "Illegal MLLR index");
    }
    return mllrMatrices_[index];
}

void PropertyMllrData::setMllrMatrix(unsigned int index, const Matrix<double>& m) {
    // `m` may refer to an element of this very list, which growing the list could move, so it is
    // copied first.
    const Matrix<double> own = m;
    if (index >= static_cast<unsigned>(mllrMatrices_.size())) {
        // Fills any gap with empty transforms: setting index 3 in a list of one leaves 1 and 2
        // empty and the size at 4.
        mllrMatrices_.resize_(static_cast<int>(index) + 1, Matrix<double>());
    }
    mllrMatrices_[index] = own;
}

void PropertyMllrData::updateMllrMatrix(unsigned int index, const Matrix<double>& m) {
    // Unlike setMllrMatrix(), this never grows the list, because there must be an entry to build
    // on.
    if (index >= static_cast<unsigned>(mllrMatrices_.size())) refuseTransforms();
    mllrMatrices_[index] = joined(mllrMatrices_[index], m);
}

void PropertyMllrData::updateMllrMatrices(const Transforms& list) {
    if (mllrMatrices_.empty()) {
        mllrMatrices_ = list;
        return;
    }
    if (list.size() != mllrMatrices_.size()) refuseTransforms();
    // Built apart from the member, so that a size mismatch halfway through leaves the old
    // transforms whole.
    Transforms updated;
    for (int i = 0; i < list.size(); ++i) updated.pushBack(joined(mllrMatrices_[i], list[i]));
    mllrMatrices_ = updated;
}

void PropertyMllrData::reset() {
    // The name and the acoustic name stay.
    mllrMatrices_ = {};
    gaussSelector_ = nullptr;
}

// name, model, transforms with a byte before each that tells empty ones, selector
void PropertyMllrData::write(ObjectOutputStream* out) const {
    out->write(name_);
    out->write(acousticName);
    out->write(mllrMatrices_.size());
    for (const Matrix<double>& m : mllrMatrices_) {
        out->write(static_cast<signed char>(isEmpty(m) ? 0 : 1));
        if (!isEmpty(m)) QEL::write(out, m);
    }
    writeSelector(out, gaussSelector_);
}

Ref<PropertyMllrData> PropertyMllrData::readAndConstruct(ObjectInputStream* in) {
    // No version number comes first here, unlike with the other two properties.
    const Ref<PropertyMllrData> property(new PropertyMllrData(in->readString()));
    property->acousticName = in->readString();
    property->mllrMatrices_ = readTransforms(in);
    property->gaussSelector_ = readSelector(in);
    return property;
}

PropertyMllrData::Transforms PropertyMllrData::readTransforms(ObjectInputStream* in) {
    Transforms transforms;
    for (int n = in->readCount(); n > 0; --n) {
        Matrix<double> m;
        if (in->readByte() != 0) QEL::read(in, m);
        // Brings every matrix without rows or columns to the same empty form, and still appends it
        // so that later indexes don't shift.
        transforms.pushBack(isEmpty(m) ? Matrix<double>() : m);
    }
    return transforms;
}

String PropertyMllrData::toString() const {
    StringBuffer text(textOf("PropertyMllrData"));
    text->append_(" mllrMatrices=\"%d\" hasGaussSelector=\"%c\" />", mllrMatrices_.size(),
                  gaussSelector_ ? 'T' : 'F');
    return text;
}

bool PropertyMllrData::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyMllrData>(other);
    // Selectors count only as present or absent. The sizes are compared first because std::equal
    // reads as many elements from the second list as the first one has.
    return same && isOfSameModel(*same) && mllrMatrices_.size() == same->mllrMatrices_.size() &&
           std::equal(mllrMatrices_.begin(), mllrMatrices_.end(), same->mllrMatrices_.begin()) &&
           static_cast<bool>(gaussSelector_) == static_cast<bool>(same->gaussSelector_);
}

Ref<Property> PropertyMllrData::copy() const {
    const Ref<PropertyMllrData> property(new PropertyMllrData(name_));
    property->acousticName = acousticName;
    property->mllrMatrices_ = mllrMatrices_;
    property->gaussSelector_ = gaussSelector_;
    return property;
}

// --- Models

// version, name, model, models, their selector
void PropertyMapData::write(ObjectOutputStream* out) const {
    out->write(kMapVersion);
    out->write(name_);
    out->write(acousticName);
    out->writeReference(modeler_);
    writeSelector(out, modeler_ ? modeler_->getGaussSelector() : nullptr);
}

Ref<PropertyMapData> PropertyMapData::readAndConstruct(ObjectInputStream* in) {
    requireVersion(in->readInt(), kMapVersion, "PropertyMapData");
    const Ref<PropertyMapData> property(new PropertyMapData(in->readString()));
    property->acousticName = in->readString();
    read(in, property->modeler_);
    const Ref<GaussSelector> selector = readSelector(in);
    // A selector is stored beside the models and attached again here; without models it is
    // dropped.
    if (selector && property->modeler_) property->modeler_->attachGaussSelector(selector.get());
    return property;
}

String PropertyMapData::toString() const { return textOf("PropertyMapData") + " />"; }

bool PropertyMapData::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyMapData>(other);
    return same && isOfSameModel(*same) && modeler_ == same->modeler_;
}

Ref<Property> PropertyMapData::copy() const {
    const Ref<PropertyMapData> property(new PropertyMapData(name_));
    property->acousticName = acousticName;
    // Shares the models with the source, so the copy compares equal to it.
    property->modeler_ = modeler_;
    return property;
}

// --- Statistics

void PropertyAdaptationData::addAccu(MixGaussDiagAccu* other) {
    if (!other) return;
    if (accu_) {
        accu_->addAccu(other);
    } else {
        // Takes a copy, since later calls add to accu_ in place and would otherwise change the
        // caller's statistics.
        accu_ = other->copy();
    }
}

// version, name, statistics
void PropertyAdaptationData::write(ObjectOutputStream* out) const {
    out->write(kAdaptationVersion);
    out->write(name_);
    out->writeReference(accu_);
}

Ref<PropertyAdaptationData> PropertyAdaptationData::readAndConstruct(ObjectInputStream* in) {
    requireVersion(in->readInt(), kAdaptationVersion, "PropertyAdaptationData");
    const Ref<PropertyAdaptationData> property(new PropertyAdaptationData(in->readString()));
    read(in, property->accu_);
    return property;
}

String PropertyAdaptationData::toString() const {
    StringBuffer text(textOf("PropertyAdaptationData"));
    text->append_(" accu=\"%d\" />", getMixtureN());
    return text;
}

bool PropertyAdaptationData::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyAdaptationData>(other);
    // Equal counts are needed before the loop, which uses g for both sides.
    if (!same || !isOfSameModel(*same) || getMixtureN() != same->getMixtureN()) return false;
    for (int g = 0; g < getMixtureN(); ++g) {
        if (accu_->getAccuMass(g) != same->accu_->getAccuMass(g)) return false;
    }
    return true;
}

Ref<Property> PropertyAdaptationData::copy() const {
    const Ref<PropertyAdaptationData> property(new PropertyAdaptationData(name_));
    property->acousticName = acousticName;
    // Copied in depth, unlike the models above, so that adding to one property leaves the other
    // alone.
    if (accu_) property->accu_ = accu_->copy();
    return property;
}

}  // namespace QEL
