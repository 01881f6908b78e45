/*
 * Keeps the topologies in step with two companions, the unit inventory that numbers their states'
 * units and the duration models that supply penalties. Changing either companion updates the
 * topologies already held. Storage comes in three forms: the whole map, the topologies with just
 * the units they use, or just the names of some topologies. The last two renumber or look up on
 * loading, so they read into an existing map that has an inventory. Each reader must follow its
 * writer field by field.
 */
#include "hmm/TopoMap.h"

#include "base/Exception.h"
#include "base/IndexSetSerializer.h"
#include "base/Log.h"
#include "base/StringBuffer.h"
#include "hmm/TopoDur.h"

namespace QEL {

namespace {

/// Gives the topology the penalties of the duration model that has its name, if there is one.
void takePenalties(Topo* topo, const DurModelMap& durModels) {
    const int i = durModels.forName(topo->name);
    // Without a model of its name, a topology keeps the penalties it already has.
    if (i == INDEXNULL) return;
    if (auto* timed = dynamicCast<TopoDur>(topo)) {
        timed->setPenalties(*durModels.map().valueAt(i));
    } else {
        *Log::getInfo() << "WARNING: No duration model for TopoDur " << topo->name << "\n";
    }
}

}  // namespace

int TopoMap::put(Topo* topo) {
    if (durModelMap_) takePenalties(topo, *durModelMap_);
    return map_.put(topo->name, topo);
}

void TopoMap::setDurModelMap(DurModelMap* map) {
    if (!map && getSize() > 0) {
        QEL_THROW(IllegalArgumentException, "TopoMap: the topologies need duration models");
    }
    // A null map gets past the check above only when there are no topologies, so it is not
    // dereferenced here.
    for (const Ref<Topo>& topo : map_.values()) takePenalties(topo.get(), *map);
    durModelMap_ = map;
}

void TopoMap::requireInstMap() const {
    if (!instMap_) QEL_THROW(IllegalStateException, "TopoMap: no unit inventory");
}

Ref<TopoIterator> TopoMap::find(const String& name) const {
    return new TopoIterator(this, forName(name));
}

Ref<TopoIterator> TopoMap::begin() const { return new TopoIterator(this); }

// Topo::toString() takes a non-const map, hence the cast.
String TopoMap::toString(int t) const { return (*this)[t]->toString(const_cast<TopoMap*>(this)); }

String TopoMap::toString() const {
    StringBuffer text("<TopoMap>\n");
    for (int t = 0; t < getSize(); ++t) {
        text->append(toString(t));
        text->append("\n");
    }
    text->append("</TopoMap>");
    return text;
}

void TopoMap::setInstMap(AbstractInstMap* map) {
    if (map) {
        // All translations are made on copies first. If one throws, no topology has changed and
        // the old inventory stays in place.
        Array<Array<unsigned short>> translated;
        for (const Ref<Topo>& topo : map_.values()) {
            Array<unsigned short> insts(topo->insts);
            for (unsigned short& unit : insts) {
                if (unit == InstIndexNULL) continue;
                // The old inventory is needed only once a real unit turns up. Topologies whose
                // units are all InstIndexNULL can get their first inventory without one.
                requireInstMap();
                unit = AbstractInstMap::mapInstIndex(instMap_.get(), unit, map);
            }
            translated.pushBack(std::move(insts));
        }
        for (int t = 0; t < getSize(); ++t) map_.valueAt(t)->insts = std::move(translated[t]);
    }
    instMap_ = map;
}

// version, units, duration models, names, topologies
void TopoMap::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(instMap_);
    out->writeReference(durModelMap_);
    detail::IndexSetSerializer<int, String>::write(out, map_.keys());
    QEL::write(out, map_.values());
}

TopoMap::TopoMap(ObjectInputStream* in) {
    const int version = in->readByte();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    read(in, instMap_);
    read(in, durModelMap_);
    detail::IndexSetSerializer<int, String>::read(in, map_.keys());
    read(in, map_.values());
    const int n = map_.keys().getSize();
    // Names and topologies are stored as separate lists, so their counts must agree before an
    // index may be used for both.
    bool sound = map_.keys().getHighWater() == n && map_.values().size() == n;
    for (const Ref<Topo>& topo : map_.values()) {
        sound = sound && topo;
        // Once something is unsound, the rest is passed over, which also keeps a null topology
        // from being dereferenced below. Without an inventory there is no range to check units
        // against.
        if (!sound || !instMap_) continue;
        for (unsigned short unit : topo->insts) {
            sound = sound && (unit == InstIndexNULL || unit < instMap_->getSize());
        }
    }
    if (!sound) QEL_THROW(IOException, "TopoMap: damaged topologies");
}

void TopoMap::saveShallow(ObjectOutputStream* out) const {
    requireInstMap();
    // Both checks come before the first write, so a refusal leaves the stream untouched.
    if (out->holds(this)) QEL_THROW(IllegalStateException, "TopoMap: already in the stream");
    // Renumbers the units in use by their place in the stored subset. If the inverse is [7, 3],
    // unit 7 is stored as 0 and unit 3 as 1, and loadShallow() turns 0 into the reader's number
    // for the first stored unit.
    IndexMapper<unsigned short> mapper;
    for (const Ref<Topo>& topo : map_.values()) mapper.put(topo->insts);
    out->writeReferenceHeader(this);
    instMap_->saveSubset(out, mapper.getInverse());
    out->write(getSize());
    for (const Ref<Topo>& topo : map_.values()) {
        if (out->writeReferenceHeader(topo.get())) continue;
        // The new numbers go into a copy, because the topology itself must keep those of this
        // map's inventory.
        Array<unsigned short> insts(topo->insts);
        for (unsigned short& unit : insts) {
            if (unit != InstIndexNULL) unit = mapper[unit];
        }
        topo->write(out, insts);
    }
}

void TopoMap::loadShallow(ObjectInputStream* in) {
    requireInstMap();
    in->skipReferenceHeader(classInfo());
    Array<unsigned short> units;
    instMap_->loadSubset(in, units);
    for (int n = in->readCount(); n > 0; --n) {
        Ref<Topo> topo;
        readNonNull(in, topo);
        // Unlike put(), loading does not replace: a topology already here under this name wins.
        if (forName(topo->name) != INDEXNULL) continue;
        for (unsigned short& unit : topo->insts) {
            // A number beyond the subset becomes InstIndexNULL.
            unit = unit < units.size() ? units[unit] : InstIndexNULL;
        }
        // Through put(), the topology also takes penalties from this map's duration models.
        put(topo.get());
    }
    minimizeCapacity();
}

void TopoMap::saveSubset(ObjectOutputStream* out, const Array<int>& topos) const {
    requireInstMap();
    // The result is dropped. The call stands here for its check, ahead of any writing.
    for (int t : topos) map_.castIndex(t);
    // No units are needed for names alone, but loadSubset() reads a subset at this place.
    instMap_->saveSubset(out, Array<unsigned short>());
    out->write(topos.size());
    for (int t : topos) {
        const Topo* topo = map_.valueAt(t).get();
        // A topology listed twice is written by name once and then as a reference. The reader
        // still appends its number both times.
        if (out->writeReferenceHeader(topo)) continue;
        out->write(topo->name);
        out->write(true);
    }
}

void TopoMap::loadSubset(ObjectInputStream* in, Array<int>& topos) {
    requireInstMap();
    Array<unsigned short> units;
    instMap_->loadSubset(in, units);
    for (int n = in->readCount(); n > 0; --n) {
        String className;
        int id;
        Ref<RefObject> object;
        in->readReferenceHeader(className, id, object);
        int topoX;
        if (object) {
            // Looks up by name, since the number must be the one in this map.
            topoX = indexOf(checkedCast<Topo>(object.get())->name);
        } else if (className.isNull()) {
            QEL_THROW(IOException, "TopoMap: missing topology");
        } else {
            topoX = indexOf(in->readString());
            const bool partial = in->readByte() == 'T';
            QEL_ASSERT(partial);
            // Ties the stream's id to this map's own topology, so that later references to it
            // resolve to that object.
            if (topoX != INDEXNULL) in->mapIdToObject(id, (*this)[topoX].get());
        }
        QEL_ASSERT_AS(topoX != INDEXNULL, "topoX!=TopoIndexNULL");
        topos.pushBack(topoX);
    }
    minimizeCapacity();
}

}  // namespace QEL
