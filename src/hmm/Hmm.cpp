/*
 * Makes, compares, stores and prints HMMs whose model numbers lie directly behind the object in
 * one block. The block doesn't record how many there are: the topology's state count says so, and
 * `construct` makes sure that both agree. Reading ends in `construct` too, so stored HMMs pass the
 * same check.
 */
#include "hmm/Hmm.h"

#include <algorithm>
#include <bit>

#include "base/StringBuffer.h"
#include "hmm/HmmSet.h"

namespace QEL {

Ref<Hmm> Hmm::construct(const Array<int>& models, Topo* topo) {
    if (models.size() != topo->getStateN()) {
        QEL_THROW(IllegalArgumentException, "Hmm: one model for each state is needed");
    }
    // Three states add room for three ints behind the object. The copy below must fill them, as
    // the constructor sets only the topology.
    const Ref<Hmm> hmm(new (models.size()) Hmm(topo));
    std::copy(models.begin(), models.end(), reinterpret_cast<int*>(hmm.get() + 1));
    return hmm;
}

std::uint32_t Hmm::hashCodeOf(const Topo& topo, const int* models) {
    // From the name, not the address: stored sets have the same bytes in every run.
    auto h = static_cast<std::uint32_t>(topo.name.hashCode());
    // Rotating makes the order count: starting from 0, the models 1, 2 give 34, but 2, 1 give 65.
    for (int i = 0; i < topo.getStateN(); ++i) {
        h = std::rotl(h, 5) ^ static_cast<std::uint32_t>(models[i]);
    }
    return h;
}

bool Hmm::equals(const Topo* topo, const int* models) const {
    // The topology is compared first. Only when it is the same is `models` known to have as many
    // entries as this HMM.
    return this->topo_ == topo && std::equal(models, models + getStateN(), getModels());
}

// version, topology, models
void Hmm::write(ObjectOutputStream* out) const {
    out->write(static_cast<signed char>(0));
    out->writeReference(topo_);
    out->write(getStateN());
    for (int i = 0; i < getStateN(); ++i) out->write(getModels()[i]);
}

Ref<Hmm> Hmm::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readByte();
    if (version != 0) throwUnexpectedSerializedVersion(classInfo()->name, version);
    Ref<Topo> topo;
    readNonNull(in, topo);
    Array<int> models;
    read(in, models, topo->getStateN());
    return construct(models, topo.get());
}

String Hmm::toString() const {
    StringBuffer text(classInfo()->name);
    text->append("([");
    for (int i = 0; i < getStateN(); ++i) text->append_(i ? ", %d" : "%d", getModels()[i]);
    text->append("], ");
    text->append(topo_->toString());
    text->append(")");
    return text;
}

String Hmm::toString(HmmSet* set) const {
    const Modeler& modeler = *set->getModeler();
    StringBuffer text("<Hmm topo=\"");
    text->append(topo_->name);
    text->append("\"> ");
    for (int i = 0; i < getStateN(); ++i) {
        const int model = getModels()[i];
        // Without names even a null model appears as its number. With names it must be caught
        // before `nameOf` is asked.
        if (!modeler.hasNames()) {
            text->append_("%d", model);
        } else if (Modeler::isNullModel(model)) {
            text->append("(null)");
        } else {
            text->append(modeler.nameOf(model));
        }
        text->append(" ");
    }
    text->append("</Hmm>");
    return text;
}

}  // namespace QEL
