#include "hmm/HmmSet.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/IndexSetSerializer.h"

namespace QEL {

HmmSet::HmmSet(TopoMap* topoMap, ModelerFeature* modeler) : modeler_(modeler), topoMap_(topoMap) {
    QEL_ASSERT_AS(topoMap && modeler, "topoMap!=0 && modeler!=0");
}

// version, topologies, models, HMMs
void HmmSet::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(topoMap_);
    out->writeReference(modeler_);
    detail::IndexSetSerializer<int, Ref<Hmm>>::write(out, set_);
}

HmmSet::HmmSet(ObjectInputStream* in) {
    const int version = in->readByte();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    readNonNull(in, topoMap_);
    readNonNull(in, modeler_);
    detail::IndexSetSerializer<int, Ref<Hmm>>::read(in, set_);
    // The number behind the last model is that of the wildcard.
    const int modelN = modeler_->getModelN();
    set_.forEach([&](int h) {
        const Ref<Hmm>& hmm = set_.keyAt(h);
        bool sound = static_cast<bool>(hmm);
        for (int i = 0; sound && i < hmm->getStateN(); ++i) {
            const int model = hmm->getModels()[i];
            sound = model == INDEXNULL || (model >= 0 && model <= modelN);
        }
        if (!sound) QEL_THROW(IOException, "HmmSet: damaged HMM");
    });
}

String HmmSet::toString(int hmm) const { return (*this)[hmm]->toString(const_cast<HmmSet*>(this)); }

int HmmSet::getIndex(const Topo* topo, const int* models) const {
    return set_.getIndex(Hmm::hashCodeOf(*topo, models),
                         [&](const Ref<Hmm>& hmm) { return hmm->equals(topo, models); });
}

int HmmSet::put(Topo* topo, const Array<int>& models) {
    // A wrong number of models is left to `construct`, which refuses it.
    const bool fits = models.size() == topo->getStateN();
    const int known = fits ? getIndex(topo, models.data()) : INDEXNULL;
    return known != INDEXNULL ? known : put(Hmm::construct(models, topo));
}

bool isCompatibleModeler(Modeler* current, Modeler* other) {
    const int n = current->getModelN();
    if (n != other->getModelN()) return false;
    if (!other->hasNames() || !current->hasNames()) return true;
    for (int i = 0; i < n; ++i) {
        if (current->nameOf(i) != other->nameOf(i)) return false;
    }
    return true;
}

void HmmSet::setModeler(ModelerFeature* modeler) {
    if (!isCompatibleModeler(this->modeler_.get(), modeler)) {
        QEL_THROW(Exception, "HmmSet::setModeler got incompatible modeler");
    }
    this->modeler_ = modeler;
}

void HmmSet::mapIndices(IndexMapper<int>& topos, IndexMapper<int>& models) const {
    set_.forEach([&](int h) {
        const Hmm& hmm = at(h);
        topos.put(topoIndexOf(hmm));
        models.put(hmm.getModels(), hmm.getModels() + hmm.getStateN());
    });
}

int HmmSet::mapHmmIndex(const HmmSet* from, int hmm, HmmSet* to) {
    const Hmm& old = *(*from)[hmm];
    const int newTopoX =
        Modeler::mapModelIndex(from->topoMap_.get(), from->topoIndexOf(old), to->topoMap_.get());
    QEL_ASSERT_AS(newTopoX != INDEXNULL, "newTopoX!=TopoIndexNULL");
    Array<int> models;
    for (int i = 0; i < old.getStateN(); ++i) {
        const int newModelX =
            Modeler::mapModelIndex(from->modeler_.get(), old.getModels()[i], to->modeler_.get());
        QEL_ASSERT_AS(newModelX != INDEXNULL, "newModelX!=ModelIndexNULL");
        models.pushBack(newModelX);
    }
    return to->put((*to->topoMap_)[newTopoX].get(), models);
}

Array<int> HmmSet::mapHmmIndexes(const HmmSet* from, HmmSet* to) {
    const bool compatible = isCompatibleModeler(from->topoMap_.get(), to->topoMap_.get()) &&
                            isCompatibleModeler(from->modeler_.get(), to->modeler_.get());
    Array<int> result;
    from->set_.forEach([&](int h) {
        if (!compatible) {
            result.pushBack(mapHmmIndex(from, h, to));
        } else if (to->set_.isLive(h) && to->at(h) == from->at(h)) {
            result.pushBack(h);
        } else {
            result.pushBack(to->put(from->set_.keyAt(h)));
        }
    });
    return result;
}

// topologies, whether models have names, models by name or number, HMMs with numbers into both
void HmmSet::saveSubset(ObjectOutputStream* out, const Array<int>& hmms) const {
    IndexMapper<int> topos;
    IndexMapper<int> models;
    for (int h : hmms) {
        const Hmm& hmm = *(*this)[h];
        const int topo = topoIndexOf(hmm);
        if (topo == INDEXNULL) {
            QEL_THROW(IllegalStateException, "HmmSet: a topology is not in the map");
        }
        topos.put(topo);
        models.put(hmm.getModels(), hmm.getModels() + hmm.getStateN());
    }
    topoMap_->saveSubset(out, topos.getInverse());
    const bool named = modeler_->hasNames();
    out->write(named);
    out->write(models.getInverse().size());
    for (int model : models.getInverse()) {
        if (named) {
            out->write(modeler_->nameOf(model));
        } else {
            out->write(model);
        }
    }
    out->write(hmms.size());
    for (int h : hmms) {
        const Hmm& hmm = at(h);
        out->write(0);
        topos.writeInt(out, topoIndexOf(hmm));
        out->write(hmm.getStateN());
        for (int i = 0; i < hmm.getStateN(); ++i) models.writeInt(out, hmm.getModels()[i]);
    }
}

void HmmSet::loadSubset(ObjectInputStream* in, Array<int>& hmms) {
    Array<int> topoList;
    topoMap_->loadSubset(in, topoList);
    IndexMapper<int> topos;
    topos.assign(topoList);
    IndexMapper<int> models;
    const bool named = in->readBoolean();
    if (named && !modeler_->hasNames()) {
        QEL_THROW(IllegalStateException, "HmmSet: Modeler has no names defined.");
    }
    const int modelN = modeler_->getModelN();
    for (int n = in->readCount(); n > 0; --n) {
        if (named) {
            const String name = in->readString();
            const int model = modeler_->indexOf(name);
            if (model == INDEXNULL) {
                QEL_THROW(NoSuchElementException, "HmmSet: Model '" + name + "' is not defined.");
            }
            models.append(model);
        } else {
            const int model = in->readInt();
            if (model == INDEXNULL) continue;  // It has no number.
            if (model < 0 || model > modelN) QEL_THROW(IOException, "HmmSet: no such model");
            models.append(model);
        }
    }
    Array<int> states;
    int n = in->readCount();
    hmms.ensureCapacity(static_cast<std::size_t>(hmms.size() + std::min(n, 1 << 16)));
    for (; n > 0; --n) {
        in->readInt();
        Topo* topo = (*topoMap_)[topos.readInt(in)].get();
        if (in->readInt() != topo->getStateN()) QEL_THROW(IOException, "HmmSet: damaged HMM");
        states.resize(topo->getStateN());
        for (int& state : states) state = models.readInt(in);
        hmms.pushBack(put(topo, states));
    }
    set_.minimizeCapacity();
}

}  // namespace QEL
