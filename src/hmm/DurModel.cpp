/*
 * Prices a stay in an HMM as the negative logarithm of a Laplace density: a fixed part from the
 * deviation, and a part that grows with the distance from the mean. The map's weight is already
 * multiplied into the penalties, so a new weight means rescaling the models. In the stored form
 * the weight comes first, since each model works out its penalties from it while being read and
 * enters itself in the map.
 */
#include "hmm/DurModel.h"

#include <algorithm>
#include <cmath>

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

ModelScore toScore(double raw) { return ModelScore::fromRaw(saturate<int>(raw)); }

void appendAttribute(StringBuffer& text, const char* name, const String& value) {
    text->append_(" %s=\"", name);
    text->append(value);
    text->append("\"");
}

}  // namespace

// --- DurModelExp

DurModelExp::DurModelExp(const String& name, double mean, double stddev, double weight)
    : DurModel(name), mean_(mean), stddev_(stddev), modeN_(saturate<int>(mean + 0.5)) {
    // Also refuses what is no number.
    if (!(stddev >= 1e-06)) {
        QEL_THROW(IllegalArgumentException, "Stddev of duration too small");
    }
    // With weight 1 and a deviation of 2, the base is 256 * ln 4, about 355 raw, and each frame
    // off the mean costs 128 raw.
    basePenalty_ = toScore(weight * 256.0 * std::log(2 * stddev));
    incrPenalty_ = toScore(weight / stddev * 256.0);
}

// A name that is already in the map wins: its model comes back as it is, and the mean, deviation
// and weight given here are ignored.
DurModelExp* DurModelExp::newInstance(const String& name, double mean, double stddev, double weight,
                                      DurModelMap* map) {
    int i = map->forName(name);
    if (i == map->map().none) i = map->put(name, new DurModelExp(name, mean, stddev, weight));
    return checkedCast<DurModelExp>(map->map().valueAt(i).get());
}

void DurModelExp::rescale(double factor) {
    const ModelScore f = toScore(factor * 256.0);
    basePenalty_ *= f;
    incrPenalty_ *= f;
}

// Charges the frames missing to the mean at once, while `incrPenalty` charges those beyond it one
// by one. With a mean of 5 and 128 raw for each frame, leaving at d = 2 costs 384 raw.
ModelScore DurModelExp::exitPenalty(unsigned char d) const {
    if (d > modeN_) return ModelScore(0);
    const long long penalty = static_cast<long long>(incrPenalty_.raw()) * (modeN_ - d);
    constexpr long long kLimit = 0x3FFFFFFF;
    return ModelScore::fromRaw(static_cast<int>(std::clamp(penalty, -kLimit, kLimit)));
}

void DurModelExp::write(ObjectOutputStream* out, DurModelMap*) const {
    out->write(name);
    out->write(mean_);
    out->write(stddev_);
}

Ref<RefObject> DurModelExp::readAndConstruct(ObjectInputStream* in, DurModelMap* map) {
    const String name = in->readString();
    const double mean = in->readDouble();
    const double stddev = in->readDouble();
    // Brings the weight to steps of 1/256, so 1.001 becomes 1. The map itself keeps the weight as
    // it was read.
    const double weight = saturate<int>(map->getDurWeight() * 256.0) * 0.00390625;
    return newInstance(name, mean, stddev, weight, map);
}

String DurModelExp::toString() const {
    StringBuffer text("  <DurModelExp");
    appendAttribute(text, "name", name);
    appendAttribute(text, "mean", String::valueOf(mean_));
    appendAttribute(text, "stddev", String::valueOf(stddev_));
    appendAttribute(text, "basePenalty", String::valueOf(basePenalty_.toFloat()));
    appendAttribute(text, "incrPenalty", String::valueOf(incrPenalty_.toFloat()));
    text->append("/>");
    return text;
}

// --- DurModelMap

// weight, models
void DurModelMap::write(ObjectOutputStream* out) const {
    out->write(durWeight_);
    out->write(getSize());
    for (const Ref<DurModelIterator> i = begin(); !i->isNull(); i->next()) i->write(out);
}

Ref<DurModelMap> DurModelMap::readAndConstruct(ObjectInputStream* in) {
    const Ref<DurModelMap> map(new DurModelMap(in->readDouble()));
    const Ref<DurModelIterator> i = map->begin();
    for (int n = in->readCount(); n > 0; --n) i->read(in);
    map->map_.minimizeCapacity();
    return map;
}

Ref<DurModelIterator> DurModelMap::find(const String& name) const {
    return new DurModelIterator(const_cast<DurModelMap*>(this), forName(name));
}

Ref<DurModelIterator> DurModelMap::begin() const {
    return new DurModelIterator(const_cast<DurModelMap*>(this));
}

void DurModelMap::setDurWeight(double weight) {
    if (durWeight_ == 0) {
        QEL_THROW(IllegalStateException, "DurModelMap: a weight of 0 can't be changed");
    }
    // Going from 2 to 3 multiplies the penalties by 1.5. The old weight is the divisor, so it may
    // be replaced only after the loop, and can't be 0.
    for (const Ref<DurModel>& model : map_.values()) model->rescale(weight / durWeight_);
    durWeight_ = weight;
}

String DurModelMap::toString() const {
    StringBuffer text("<DurModelMap");
    appendAttribute(text, "durWeight", String::valueOf(durWeight_));
    text->append(">\n");
    for (const Ref<DurModel>& model : map_.values()) {
        text->append(model->toString());
        text->append("\n");
    }
    text->append("</DurModelMap>");
    return text;
}

// --- DurModelIterator

void DurModelIterator::read(ObjectInputStream* in) {
    Ref<DurModel> model;
    // Reading the model also puts it into the map that is passed along, which is why its name can
    // be looked up next.
    readNonNull<DurModel, DurModelMap*>(in, model, getMap());
    setIndex(getMap()->forName(model->name));
}

void DurModelIterator::write(ObjectOutputStream* out) const {
    if (isNull()) QEL_THROW(NullPointerException, "DurModelIterator::save()");
    out->writeReference(getDurModel(), getMap());
}

}  // namespace QEL
