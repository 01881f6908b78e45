/*
 * Ties named mixtures to a Gaussian set and to an entry in a pool of weights, of counts or in
 * both, and scores frames with them. A model index leads through map_ to a setIndex and a
 * mixIndex, which serves either pool. For scoring, a frame is converted to floats and the cache
 * matched to it; then partsOf gathers weights and Gaussians, and scoreBest or scoreAll makes a
 * cost of them. Calls reuse the buffers frame_ and costs_, so one object can't score in two
 * threads at once.
 */
#include "modeler/MixtureMap.h"

#include <climits>
#include <cmath>

#include "modeler/GaussSelector.h"

namespace QEL {

MixtureMap::MixtureMap(MixturePool* pool, GaussSetMap* sets)
    : mixturePool(pool), gaussSetMap(sets) {}

MixtureMap::MixtureMap(MixtureAccuPool* accus, GaussSetMap* sets)
    : mixtureAccuPool(accus), gaussSetMap(sets) {}

// Only swaps one pool for another; a map that has none is refused. Mixtures keep their mixIndex,
// so the new pool must have matching entries at the same indices.
void MixtureMap::setMixturePool(MixturePool* pool) {
    if (!mixturePool) QEL_THROW(Exception, "Operation not permitted");
    mixturePool = pool;
}

void MixtureMap::setMixtureAccuPool(MixtureAccuPool* accus) {
    if (!mixtureAccuPool) QEL_THROW(Exception, "Operation not permitted");
    mixtureAccuPool = accus;
}

// scoreAll keeps a Gaussian when best - cost exceeds the threshold. For the best one this
// difference is 0, so a threshold of 0 would drop even that. The negated comparison also refuses
// NaN.
void MixtureMap::setExpThresh(double threshold) {
    if (!(threshold < 0.0)) QEL_THROW(IllegalArgumentException, "expThresh must be < 0.0");
    expThresh_ = threshold;
}

MixturePool& MixtureMap::requireWeights() const {
    if (!mixturePool) QEL_THROW(IllegalStateException, "No MixturePool object available");
    return *mixturePool;
}

MixtureAccuPool& MixtureMap::requireCounts() const {
    if (!mixtureAccuPool) QEL_THROW(IllegalStateException, "No MixtureAccuPool object available");
    return *mixtureAccuPool;
}

// Mixtures

int MixtureMap::put(const String& name, const String& setName, int mixIndex) {
    // A known name returns its index at once, and the set and mixIndex passed with it are ignored.
    const int known = map_.getIndex(name);
    if (known != map_.none) return known;
    if (getModelN() == INT_MAX) {
        QEL_THROW(IndexOutOfBoundsException, "GaussSetMap overflow. Too many elements");
    }
    const int set = gaussSetMap->getIndex(setName);
    if (set == INDEXNULL) QEL_THROW(NoSuchElementException, "GaussSet does not exist.");
    if (mixIndex == INDEXNULL) {
        // One mixIndex has to serve both pools, so they must be equally long before each gets a
        // new entry.
        if (mixturePool && mixtureAccuPool &&
            mixturePool->getSize() != mixtureAccuPool->getSize()) {
            QEL_THROW(IllegalStateException, "MixturePool/MixtureAccuPool size mismatch.");
        }
        const unsigned int n = gaussSetMap->map().getValue(set).gaussN;
        if (mixturePool) mixIndex = mixturePool->add(n);
        if (mixtureAccuPool) mixIndex = mixtureAccuPool->add(n);
    }
    // A mixIndex given by the caller is stored as it is, so it must already fit the pools, as
    // loadShallow makes sure.
    return map_.put(name, {mixIndex, set});
}

int MixtureMap::indexOf(const String& name) const { return map_.getIndex(name); }

Ref<MixtureIterator> MixtureMap::begin() const { return new MixtureIterator(this, 0); }

Ref<MixtureIterator> MixtureMap::find(int i) const { return new MixtureIterator(this, i); }

Ref<MixtureIterator> MixtureMap::find(const String& name) const {
    return new MixtureIterator(this, map_.getIndex(name));
}

const String& MixtureMap::setNameOf(int i) const {
    return gaussSetMap->map().getKey(map_.getValue(i).setIndex);
}

Ref<ModelerFeature> MixtureMap::copy() const {
    // Throws for a map without weights, and counts aren't carried over. Adding the mixtures in
    // index order below keeps the model indices.
    const Ref<MixtureMap> other(
        new MixtureMap(requireWeights().copy().get(), gaussSetMap->copy().get()));
    other->allGaussians_ = allGaussians_;
    other->setExpThresh(expThresh_);
    for (int i = 0; i < getModelN(); ++i) {
        other->put(nameOf(i), setNameOf(i), getMixture(i).mixIndex);
    }
    return other;
}

// Scoring

MixtureMap::Parts MixtureMap::partsOf(const Vector<float>& x, int model) const {
    const Mixture& mixture = getMixture(model);
    const Vector<float>& weights = requireWeights().getWeights(x, mixture.mixIndex);
    const GaussSet& set = gaussSetMap->getSet(mixture.setIndex);
    // One index is used for both Gaussians and weights, so equal lengths keep the lookup in
    // scoreBest within range.
    if (static_cast<unsigned>(weights.size()) != set.gaussN) {
        QEL_THROW(IllegalStateException, "A mixture has not as many weights as Gaussians");
    }
    if (!gaussSetMap->gaussPool) QEL_THROW(NullPointerException, "No GaussPool assigned");
    return {weights, set, *gaussSetMap->gaussPool};
}

const Vector<float>& MixtureMap::toFloats(const FeatureFrame& frame) {
    frame_.resize(static_cast<int>(frame.getValueN()));
    const int* values = frame.values();
    for (int d = 0; d < frame_.size(); ++d) {
        // The values are fixed-point with 16 bits after the point: 98304 becomes 1.5. The result
        // lives in frame_ and holds until the next call.
        frame_[d] = static_cast<float>(values[d]) * (1.0f / 65536);
    }
    return frame_;
}

/// Forgets cached costs when they belong to another frame, even one with the same index.
void MixtureMap::useFrame(const Vector<float>& x, int frameIndex) {
    const Ref<GaussPool>& pool = gaussSetMap->gaussPool;
    if (pool && frameIndex != INDEXNULL && !pool->isCached(x, frameIndex)) {
        pool->clearCache(x, frameIndex);
    }
}

void MixtureMap::modelScore(FeatureFrame* frame, int frameIndex, const int* models,
                            ModelScore* costs, unsigned int count) {
    requireWeights();
    const Vector<float>& x = toFloats(*frame);
    // Must come before any scoring, which passes the same frameIndex to the pool and could
    // otherwise meet costs of an earlier frame.
    useFrame(x, frameIndex);
    for (unsigned int i = 0; i < count; ++i) {
        const Parts parts = partsOf(x, models[i]);
        // A set without Gaussians gets the largest raw cost, since scoreBest would read weights[0]
        // from an empty vector.
        if (parts.set.gaussN == 0) {
            costs[i] = ModelScore::fromRaw(INT_MAX);
        } else {
            costs[i] =
                allGaussians_ ? scoreAll(x, frameIndex, parts) : scoreBest(x, frameIndex, parts);
        }
    }
}

ModelScore MixtureMap::scoreBest(const Vector<float>& x, int frameIndex, const Parts& parts) {
    const Vector<float>& transformed = gaussSetMap->transform(x, frameIndex, parts.set);
    unsigned short best = 0;
    // score1 isn't given the weights, so the weight's cost is added only after the choice. If it
    // picks cost 10 over 11 and their weights cost 5 and 1, the result is 15, not 12. The sum is
    // made in long long and clamped, so it can't overflow.
    const ModelScore cost =
        parts.pool.score1(transformed, frameIndex, parts.set.offset, parts.set.gaussN, best);
    return ModelScore::fromRawSaturated(static_cast<long long>(cost.raw()) +
                                        ModelScore(parts.weights[best]).raw());
}

void MixtureMap::scoreGaussians(const Vector<float>& x, int frameIndex, const Parts& parts,
                                bool noCache) {
    const GaussSet& set = parts.set;
    costs_.resize(parts.weights.size());
    parts.pool.scoreN(gaussSetMap->transform(x, frameIndex, set), frameIndex,
                      set.stcIndex == INDEXNULL ? 0 : set.stcIndex, set.offset, parts.weights,
                      costs_, noCache);
}

ModelScore MixtureMap::scoreAll(const Vector<float>& x, int frameIndex, const Parts& parts) {
    scoreGaussians(x, frameIndex, parts, false);
    double best = 1e20;
    for (const double cost : costs_) best = cost < best ? cost : best;
    // Computes -log of the summed exp(-cost) with the best cost factored out, because exp(-1000)
    // would be 0 in double. Costs 2 and 3 give the sum 1 + 0.368 and so 2 - log(1.368), about
    // 1.69, a little better than the best alone.
    double sum = 0.0;
    for (const double cost : costs_) {
        if (best - cost > expThresh_) sum += std::exp(best - cost);
    }
    return ModelScore(sum > 0.0 ? best - std::log(sum) : best);
}

Ref<ModelerFeature::PreparedFeature> MixtureMap::prepareFeature(FeatureFrame* frame,
                                                                int frameIndex) {
    const Ref<UnpreparedFeature> prepared(new UnpreparedFeature);
    prepared->frameIndex = frameIndex;
    prepared->frame = frame;
    return prepared;
}

void MixtureMap::modelScore(const Array<Ref<PreparedFeature>>& frames, const Array<int>& models,
                            Array<ModelScore*>& costs) {
    for (int f = 0; f < frames.size(); ++f) {
        // The cast is unchecked, so the frames must come from prepareFeature of this class, which
        // just keeps the frame and its index. Each costs[f] needs room for all models.
        const auto& frame = static_cast<const UnpreparedFeature&>(*frames[f]);
        modelScore(frame.frame.get(), frame.frameIndex, models.data(), costs[f],
                   static_cast<unsigned>(models.size()));
    }
}

void MixtureMap::setSpeedVsAccuracy(bool allGaussians, float beam) {
    allGaussians_ = allGaussians;
    // A beam of 0 means that only the choice between all Gaussians and the best one changes.
    if (beam == 0.0f) return;
    const Ref<GaussPool>& pool = gaussSetMap->gaussPool;
    if (!pool) QEL_THROW(NullPointerException, "No GaussPool assigned");
    if (pool->selector) pool->selector->setBeamWidth(beam);
}

// Storage and text

void MixtureMap::write(ObjectOutputStream*) const { QEL_THROW(Exception, "MixtureMap::write"); }

// header, all Gaussians, threshold, mixture count; for each its name, set and index of its weights
void MixtureMap::saveShallow(ObjectOutputStream* out) const {
    if (out->holds(this)) QEL_THROW(IllegalStateException, "MixtureMap: already in the stream");
    out->writeReferenceHeader(this);
    out->write(allGaussians_);
    out->write(expThresh_);
    out->write(getModelN());
    for (int i = 0; i < getModelN(); ++i) {
        const int mixIndex = getMixture(i).mixIndex;
        out->write(nameOf(i));
        out->write(setNameOf(i));
        // A mixture without an entry in a pool is stored with its own model index in place of
        // INDEXNULL.
        out->write(mixIndex == INDEXNULL ? i : mixIndex);
    }
}

void MixtureMap::loadShallow(ObjectInputStream* in) {
    struct Stored {
        String name;
        String setName;
        int mixIndex;
    };
    in->skipReferenceHeader(classInfo());
    const bool allGaussians = in->readBoolean();
    const double expThresh = in->readDouble();
    if (!(expThresh < 0.0)) QEL_THROW(IllegalArgumentException, "expThresh must be < 0.0");
    const auto fits = [&](const auto& pool, const Stored& stored) {
        const int set = gaussSetMap->getIndex(stored.setName);
        if (set == INDEXNULL) QEL_THROW(NoSuchElementException, "GaussSet does not exist.");
        if (!pool) return true;
        return stored.mixIndex >= 0 && stored.mixIndex < pool->getSize() &&
               static_cast<unsigned>(pool->getComponentN(stored.mixIndex)) ==
                   gaussSetMap->map().getValue(set).gaussN;
    };
    // Mixtures are gathered and checked first and put in only after the last one was read, so a
    // stream that fails leaves the map and its settings unchanged.
    Array<Stored> mixtures;
    for (int n = in->readCount(); n > 0; --n) {
        Stored stored;
        stored.name = in->readString();
        stored.setName = in->readString();
        stored.mixIndex = in->readInt();
        // A name that's already in the map keeps its set and weights, so the stored entry is
        // passed over unchecked.
        if (map_.contains(stored.name)) continue;
        if (!fits(mixturePool, stored) || !fits(mixtureAccuPool, stored)) {
            QEL_THROW(IOException, "MixtureMap: a mixture without its weights");
        }
        mixtures.pushBack(stored);
    }
    allGaussians_ = allGaussians;
    expThresh_ = expThresh;
    for (const Stored& stored : mixtures) put(stored.name, stored.setName, stored.mixIndex);
}

String MixtureMap::toString(int i) const {
    StringBuffer text("<Mixture name=\"");
    text->append(nameOf(i));
    text->append("\" gaussSet=\"");
    text->append(setNameOf(i));
    text->append("\"");
    const int mixIndex = getMixture(i).mixIndex;
    if (mixIndex != INDEXNULL) text->append_(" index=\"%d\"", mixIndex);
    text->append("/>");
    return text;
}

String MixtureMap::toString() const {
    StringBuffer text("<MixtureMap>\n");
    for (int i = 0; i < getModelN(); ++i) {
        text->append(toString(i));
        text->append("\n");
    }
    text->append("</MixtureMap>");
    return text;
}

String MixtureMap::stringOf(int i) const {
    if (i < 0 || i == INT_MAX) QEL_THROW(NoSuchElementException, nullptr);
    const int mixIndex = getMixture(i).mixIndex;
    String text = "Mixture Name: " + nameOf(i) + "\nUnderlying GaussSet: " + setNameOf(i) + "\n";
    // Either pool may be absent, so each adds its section only when it's there. Both are asked for
    // the same mixIndex.
    if (mixturePool) text = text + "MixturePool parameters:\n" + mixturePool->toString(mixIndex);
    if (mixtureAccuPool) {
        text = text + "MixtureAccuPool parameters:\n" + mixtureAccuPool->toString(mixIndex);
    }
    return text;
}

}  // namespace QEL
