#include "recognition/EngineAcoustic.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/Exception.h"
#include "base/Log.h"
#include "connect/FeatNet.h"
#include "hmm/LabelItemIterator.h"
#include "hmm/LabelMap.h"
#include "inducer/Inducer.h"
#include "inducer/InstMap.h"
#include "recognition/DbUserProfile.h"
#include "recognition/EngineResultContainer.h"

namespace QEL {

namespace {

constexpr int kLongAgo = 8;
constexpr int kTreeIterationN = 4;
/// Statistics of a Gaussian are only stored if it has seen at least half a frame.
constexpr ModelScore kStoredMass = ModelScore::fromRaw(128);
/// How strongly the adaptation is held back. With a lower value, teaching one word makes others
/// worse; with a higher value, new voices are learnt less well.
constexpr double kRestraint = 0.03;
/// How many frames of each sound count at most. What a speaker repeats again and again tells no
/// more about his voice, and with all of it, his other words would be taken for that.
constexpr float kMostOfEach = 20;
/// A frame counts as voice when it fits its sound better than silence by this much.
constexpr ModelScore kClearlyVoice{2};

const char* const kTreeDepth = "recomputeMllrTree";

float frameNOf(const MixGaussDiagAccu& accu) { return accu.getTotalMass().toFloat(); }

Ref<MixGaussMap> copyOf(const MixGaussMap& model) {
    const Ref<ModelerFeature> copy = model.copy();
    return checkedCast<MixGaussMap>(copy.get());
}

void recomputeGaussSelector(MixGaussMap* model, ProgressIndicator* progress) {
    const Ref<GaussSelector> old = model->getGaussSelector();
    if (old) model->attachGaussSelector(old->cloneForDifferentModeler(model, progress).get());
}

/// The models that the tree doesn't contain.
Array<int> modelsOutside(const GaussAdaptTree& tree, const MixGaussMap& map) {
    std::vector<bool> isInside(static_cast<std::size_t>(map.getGaussN()));
    for (const int g : tree.getGaussIndices()) {
        if (g < map.getGaussN()) isInside[static_cast<std::size_t>(g)] = true;
    }
    Array<int> outside;
    for (int m = 0; m < map.getModelN(); ++m) {
        const MixGauss& mixture = map.getMixture(m);
        if (mixture.gaussCount == 0) continue;
        if (!isInside[static_cast<std::size_t>(mixture.firstGauss)]) outside.pushBack(m);
    }
    return outside;
}

void logIncompatible(const Exception& e) { *Log::getErr() << "Incompatible acoustic: " << e; }

/// Reads a setting. Keeps the old value if what was read is no number.
void readSetting(ObjectInputStream* in, float& setting) {
    const float value = in->readFloat();
    if (!std::isnan(value)) setting = value;
}

/// A number that differs between models of different trainings.
int fingerprintOf(const MixGaussMap& model) {
    std::uint32_t hash = 2166136261;
    const auto add = [&](int x) { hash = (hash ^ static_cast<std::uint32_t>(x)) * 16777619; };
    add(model.getModelN());
    for (int i = 0; i < model.getModelN(); ++i) {
        const MixGauss& mixture = model.getMixture(i);
        add(mixture.gaussCount);
        if (mixture.gaussCount == 0) continue;
        for (int d = 0; d < model.getDimN(); ++d) {
            add(saturate<int>(model.getMeanScalar(mixture.firstGauss, d) * 256));
        }
    }
    return static_cast<int>(hash);
}

/// Whether the record's data are useless. Older versions also adapted weights and variances. Then
/// silence was recognised as words, from which the models learnt in turn.
bool isSpoilt(const DbUserProfile& record, MixGaussMap& plain) {
    // Older versions changed weights by up to 1/256 with each saving.
    constexpr float kMostLost = 0.1f;
    if (!record.hasOwnProperty(kMapData)) return false;
    const Ref<Property> found = record.getProperty(kMapData);
    const auto* data = dynamicCast<PropertyMapData>(found);
    MixGaussMap* const models = data ? data->getModeler().get() : nullptr;
    if (!models || models->getGaussN() != plain.getGaussN()) return false;
    models->toScoringForm();
    plain.toScoringForm();
    for (int g = 0; g < plain.getGaussN(); ++g) {
        if (std::abs(models->getWeight(g) - plain.getWeight(g)) > kMostLost) return true;
    }
    return false;
}

/// Gives a tree the speaker's models for as long as this object lives. If the tree kept them, they
/// would stay in memory when the speaker has gone.
class TreeAtWork {
public:
    TreeAtWork(const Ref<GaussAdaptTreeBase>& tree, MixGaussMap* model) : tree_(tree) {
        tree_->setAcousticModel(model);
    }
    ~TreeAtWork() { tree_->setAcousticModel(nullptr); }
    TreeAtWork(const TreeAtWork&) = delete;
    TreeAtWork& operator=(const TreeAtWork&) = delete;

private:
    Ref<GaussAdaptTreeBase> tree_;
};

/// Gives the HMMs other models for as long as this object lives.
class ModelerInForce {
public:
    ModelerInForce(HmmSet* hmmSet, ModelerFeature* modeler)
        : hmmSet_(hmmSet), former_(hmmSet->getModeler()) {
        hmmSet->setModeler(modeler);
    }
    ~ModelerInForce() { hmmSet_->setModeler(former_.get()); }
    ModelerInForce(const ModelerInForce&) = delete;
    ModelerInForce& operator=(const ModelerInForce&) = delete;

private:
    Ref<HmmSet> hmmSet_;
    Ref<ModelerFeature> former_;
};

}  // namespace

EngineAcoustic::EngineAcoustic(HmmSet* hmmSet)
    : EngineAcousticNoAdapt(hmmSet),
      speakerIndependentModel_(dynamicCast<MixGaussMap>(getModelerFeature())) {}

bool EngineAcoustic::enableAdaptation(bool on) {
    adaptationEnabled_ = on && speakerIndependentModel_;
    progress_->reset();
    return adaptationEnabled_;
}

void EngineAcoustic::setMaxAdaptationTime(long long ms) {
    constexpr long long kLongestMs = 72000000;
    const float frames = ms > kLongestMs ? framesPerSecond_ * 72000.0f
                                         : static_cast<float>(ms) * 0.001f * framesPerSecond_;
    maxAdaptationFrameN_ = std::max(saturate<long long>(frames), 0LL);
}

Ref<MixGaussMap> EngineAcoustic::getTarget() const {
    if (!adaptationFinalized_) return speakerIndependentModel_;
    return checkedCast<MixGaussMap>(getModelerFeature().get());
}

void EngineAcoustic::setModeler(MixGaussMap* model) {
    getHmmSet()->setModeler(model);
    updateParams();
}

// --- Profiles

void EngineAcoustic::setProfile(DbUserProfile* profile) {
    *Log::getInfo() << "EngineAcoustic::setProfile()\n";
    EngineAcousticNoAdapt::setProfile(profile);
    if (!speakerIndependentModel_) return;
    if (adaptationEnabled_) {
        *Log::getInfo() << "EngineAcoustic::setProfile speaker changed, reset currently running "
                           "adaptation.\n";
    }
    if (speakerIndependentModel_->hasAccus()) {
        *Log::getInfo() << "EngineAcoustic: Wiped SI accus.\n";
        speakerIndependentModel_->wasteAccus();
    }
    adaptationEnabled_ = false;
    adaptationFinalized_ = false;
    accuFrameN_ = 0.0f;
    mllrTreeDepth_ = -1;
    speakerTree_ = gaussAdaptTree_;
    bool isAdapted = false;
    if (profile) {
        if (profile->hasInt(kTreeDepth)) {
            mllrTreeDepth_ = profile->getInt(kTreeDepth);
            *Log::getInfo() << "Will recompute MLLR tree for this profile with depth="
                            << mllrTreeDepth_ << "\n";
        }
        // What was learnt from the speaker himself is better than what was learnt from his group.
        const bool hasOwnTransforms =
            hasVoice(*profile, kMllrData) && !hasVoice(*profile, kMapData);
        isAdapted = (hasOwnTransforms && useTransforms(profile)) || useMapModel(profile) ||
                    (!hasOwnTransforms && useTransforms(profile));
        if (findVoice(profile, kAdaptationFinalized)) {
            adaptationFinalized_ = true;
            *Log::getInfo() << "EngineAcoustic::setProfile Finalized profile\n";
        } else {
            loadStatistics(profile);
        }
    }
    if (!isAdapted && getModelerFeature().get() != speakerIndependentModel_.get()) {
        *Log::getInfo() << "EngineAcoustic: Reverting to SI acoustic.\n";
        setModeler(speakerIndependentModel_.get());
    }
}

int EngineAcoustic::getFingerprint() {
    if (!fingerprint_) fingerprint_ = fingerprintOf(*speakerIndependentModel_);
    return *fingerprint_;
}

bool EngineAcoustic::isForTheseModels(const DbUserProfile& record) {
    if (!speakerIndependentModel_ || isSpoilt(record, *speakerIndependentModel_)) return false;
    if (record.hasOwnProperty(kAdaptedModels)) {
        return record.hasInt(kAdaptedModels) && record.getInt(kAdaptedModels) == getFingerprint();
    }
    // Profiles without the number were made before there were networks, so they only fit a front
    // end without one.
    return !dynamicCast<FeatNet>(getFeature());
}

bool EngineAcoustic::hasVoice(const DbUserProfile& record, const char* key) {
    return record.hasOwnProperty(key) && isForTheseModels(record);
}

Ref<Property> EngineAcoustic::findVoice(const DbUserProfile* profile, const char* key) {
    for (; profile; profile = profile->getParent().get()) {
        if (hasVoice(*profile, key)) return profile->getProperty(key);
    }
    return nullptr;
}

bool EngineAcoustic::canUseVoice(const DbUserProfile* profile) {
    for (; profile; profile = profile->getParent().get()) {
        if (profile->hasOwnVoice()) return isForTheseModels(*profile);
    }
    return true;
}

void EngineAcoustic::claimVoice(DbUserProfile* profile) {
    if (!isForTheseModels(*profile)) profile->forgetVoice();
    profile->setProperty(kAdaptedModels, getFingerprint());
}

bool EngineAcoustic::useMapModel(DbUserProfile* profile) {
    const Ref<Property> found = findVoice(profile, kMapData);
    const auto* data = dynamicCast<PropertyMapData>(found);
    if (!data || !data->getModeler()) return false;
    try {
        if (data->getModeler()->getDimN() != speakerIndependentModel_->getDimN()) {
            QEL_THROW(Exception, "EngineAcoustic: models for other features");
        }
        setModeler(data->getModeler().get());
    } catch (const Exception& e) {
        logIncompatible(e);
        return false;
    }
    *Log::getInfo() << "EngineAcoustic: Use MAP SD models.\n";
    return true;
}

bool EngineAcoustic::useTransforms(DbUserProfile* profile) {
    const Ref<Property> found = findVoice(profile, kMllrData);
    const auto* data = dynamicCast<PropertyMllrData>(found);
    if (!data) return false;
    const int n = data->getNumMllrMatrices();
    const bool isGlobal = !speakerTree_ && mllrTreeDepth_ < 0 && n == 1;
    if (!speakerTree_ && mllrTreeDepth_ < 0 && !isGlobal) return false;
    *Log::getInfo() << "EngineAcoustic: Use MLLR-matrices of profile.\n";
    if (n == 0) return false;
    const Ref<GaussAdaptTreeBase> former = speakerTree_;
    try {
        // Make the same tree as when the transforms were learnt, since they only fit that one.
        MixGaussMap* plain = speakerIndependentModel_.get();
        if (mllrTreeDepth_ >= 0) {
            speakerTree_ = makeTree(plain, mllrTreeDepth_, kTreeIterationN);
        } else if (isGlobal) {
            speakerTree_ = makeGlobalTree(plain);
        }
        const Ref<MixGaussMap> model = copyOf(*plain);
        {
            const TreeAtWork work(speakerTree_, model.get());
            speakerTree_->setTransforms(data->getMllrMatrices());
            speakerTree_->apply();
        }
        if (data->getGaussSelector()) {
            model->attachGaussSelector(data->getGaussSelector().get());
        } else if (model->hasGaussSelector()) {
            *Log::getInfo() << "WARNING: adapted acoustic model but missing XTree, using SI-tree\n";
        }
        setModeler(model.get());
    } catch (const Exception& e) {
        speakerTree_ = former;
        logIncompatible(e);
        return false;
    }
    return true;
}

void EngineAcoustic::loadStatistics(DbUserProfile* profile) {
    const Ref<Property> found = findVoice(profile, kAdaptationStatistics);
    if (!found) return;
    const auto* data = dynamicCast<PropertyAdaptationData>(found);
    if (!data) {
        *Log::getInfo() << "PropertyAdaptationData is null\n";
        return;
    }
    if (!data->getAccu()) return;
    // Statistics of a parent belong to other speakers as well, so they are copied.
    const Ref<MixGaussDiagAccu> accu =
        hasVoice(*profile, kAdaptationStatistics) ? data->getAccu() : data->getAccu()->copy();
    try {
        if (adoptAccuSettings_) {
            accu->setShallAccuVars(speakerIndependentModel_->shallAccuVars);
            accu->setMeanQuantBitN(speakerIndependentModel_->meanQuantBitN);
        }
        speakerIndependentModel_->setAccus(accu.get());
    } catch (const Exception& e) {
        logIncompatible(e);
        return;
    }
    accuFrameN_ = speechFrameNOf(*accu);
    *Log::getInfo() << "EngineAcoustic::Loaded accumulators " << accuFrameN_ << " frames \n";
}

void EngineAcoustic::updateProfile(DbUserProfile* profile, ResultContainer* result) {
    EngineAcousticNoAdapt::updateProfile(profile, result);
    if (adaptationFinalized_ || !speakerIndependentModel_) return;
    const Ref<MixGaussDiagAccu> accu = speakerIndependentModel_->getAccus();
    if (!accu || accu->getTotalMass() <= ModelScore(0)) return;
    accu->scale(static_cast<float>(maxAdaptationFrameN_));
    accuFrameN_ = speechFrameNOf(*accu);
    const Ref<PropertyAdaptationData> data(new PropertyAdaptationData(kAdaptationStatistics));
    data->setAccu(accu.get());
    claimVoice(profile);
    profile->setProperty(data.get());
}

// --- Gathering

void EngineAcoustic::setGaussAdaptTree(GaussAdaptTreeBase* tree) {
    gaussAdaptTree_ = speakerTree_ = tree;
    const auto* gaussians = dynamicCast<GaussAdaptTree>(gaussAdaptTree_);
    voiceless_ = gaussians && speakerIndependentModel_
                     ? modelsOutside(*gaussians, *speakerIndependentModel_)
                     : Array<int>();
}

Ref<GaussAdaptTree> EngineAcoustic::makeTree(MixGaussMap* model, int depth, int iterationN) const {
    constexpr double kSeed = 12345.6;
    const Ref<GaussAdaptTree> tree(new GaussAdaptTree(model));
    for (int m = 0; m < model->getModelN(); ++m) {
        if (find(voiceless_, m) < 0) tree->add(model->nameOf(m));
    }
    tree->build(depth, iterationN, kSeed);
    return tree;
}

float EngineAcoustic::speechFrameNOf(const MixGaussDiagAccu& accu) const {
    double pauseN = 0;
    for (const int m : voiceless_) {
        const MixGauss& mixture = speakerIndependentModel_->getMixture(m);
        for (int k = 0; k < mixture.gaussCount; ++k) {
            pauseN += accu.getAccuMass(mixture.firstGauss + k);
        }
    }
    return frameNOf(accu) - static_cast<float>(pauseN);
}

/// Whether a frame clearly belongs to its sound. The edges of words contain silence and noise.
/// Sounds that learnt from them would fit pauses better and better, until right words are refused.
bool EngineAcoustic::isClear(FeatureFrame& frame, int f, int model, MixGaussMap& target) const {
    for (const int other : voiceless_) {
        if (model == other) return true;
        const int models[] = {model, other};
        ModelScore costs[2];
        target.modelScore(&frame, f, models, costs, 2);
        if (costs[0] + kClearlyVoice > costs[1]) return false;
    }
    return true;
}

float EngineAcoustic::accumulateAdaptationData(ResultContainer* result, int startFrame,
                                               int endFrame) {
    if (!result || !adaptationEnabled_) return accuFrameN_;
    const Ref<MixGaussMap> target = getTarget();
    if (!target->hasAccus()) {
        *Log::getInfo() << "EngineAcoustic: Creating accus\n";
        target->createAccus();
        target->getAccus()->massThreshold = kStoredMass;
        target->clearAccus();
        accuFrameN_ = 0.0f;
    }
    const Ref<LabelIterator> best = result->getLabel(ModelScore(1));
    if (!best || best->isNull()) return accuFrameN_;
    const Ref<Label> label = best->getLabel();
    label->mapHmms(InstIndexNULL);
    const Ref<LabelItemIterator> item = label->begin();
    if (startFrame >= label->getFrameN()) return accuFrameN_;
    const int end = std::min(endFrame, label->getFrameN());
    const float before = accuFrameN_;
    if (adaptConfidence_ <= 0.0f) {
        accumulate(*item, *result, *target, startFrame, end);
    } else {
        checkedCast<EngineResultContainer>(result)->getTokens(true);
        accumulateConfidentWords(*item, *result->getHypo(ModelScore(1)), *result, *target,
                                 startFrame, end);
    }
    accuFrameN_ = speechFrameNOf(*target->getAccus());
    *Log::getInfo() << "Accumulated adaptation statistics " << saturate<int>(accuFrameN_) << " ("
                    << saturate<int>(before) << ")\n";
    return accuFrameN_;
}

/// Adds the frames to the statistics of their models. Leaves out frames that the cache no longer
/// has, frames without a model, and those of the wildcard, where any sound may have been said.
void EngineAcoustic::accumulate(LabelItemIterator& label, const ResultContainer& result,
                                MixGaussMap& target, int from, int to) const {
    const ScoreCache& cache = *result.getScoreCache();
    const int wildcard = result.getDecoder()->getWildcardDictIndex();
    const Ref<Dict> words = result.getHypo(ModelScore(1))->getDict();
    for (int f = from; f < to; ++f) {
        label.setFrame(f);
        if (label.isNull() || !cache.hasFeatureFrame(f)) continue;
        if (wildcard != INDEXNULL && label.getWord() == words->getVocabIndex(wildcard)) continue;
        if (label.getState() < 0 || label.getHmm() == INDEXNULL) continue;
        const int model = label.getModel();
        // The wildcard has the number behind the last model.
        if (model < 0 || model >= target.getModelN()) continue;
        const Ref<FeatureFrame> frame = cache.getFeatureFrame(f);
        if (isClear(*frame, f, model, target)) {
            target.modelAccu(frame.get(), f, model, ModelScore(1));
        }
    }
}

/// Learns from words with high confidence only. Next to a doubtful word, the sound that touches it
/// is left out.
void EngineAcoustic::accumulateConfidentWords(LabelItemIterator& label, const Hypo& hypo,
                                              const ResultContainer& result, MixGaussMap& target,
                                              int startFrame, int endFrame) const {
    const ModelScore threshold(adaptConfidence_);
    const Array<HypoItem>& items = hypo.items;
    const auto isConfident = [&](int i) { return items[i].confidence > threshold; };
    for (int i = 0; i < items.size(); ++i) {
        if (!isConfident(i)) continue;
        int from = std::max(startFrame, items[i].from);
        if (i > 0 && !isConfident(i - 1)) {
            label.setFrame(items[i].from);
            if (!label.nextInst()) return;
            from = std::max(startFrame, label.getFrame());
        }
        if (from > endFrame) return;
        int to = std::min(items[i].to + 1, endFrame);
        if (i + 1 < items.size() && !isConfident(i + 1)) {
            const int limit = items[i + 1].from - 1;
            label.setFrame(items[i].from);
            int unitStart = label.getFrame();
            int lastStart = unitStart;
            while (limit > unitStart) {
                lastStart = unitStart;
                if (!label.nextInst()) break;
                unitStart = label.getFrame();
            }
            to = std::min(lastStart, endFrame);
        }
        accumulate(label, result, target, from, to);
    }
}

// --- Adapting

bool EngineAcoustic::performAdaptation(DbUserProfile* profile) {
    if (!adaptationEnabled_) return false;
    if (!profile) QEL_THROW(IllegalArgumentException, "Adaptation needs a profile.");
    progress_->reset();
    const Ref<MixGaussMap> target = getTarget();
    *Log::getInfo() << (adaptationFinalized_ ? "speaker dependent adaptation \n"
                                             : "speaker independent adaptation \n");
    const Ref<MixGaussDiagAccu> accu = target->getAccus();
    if (!accu) return false;
    // This is a copy, since a profile still uses the old models, and since nothing may change when
    // the adaptation fails.
    const Ref<MixGaussMap> model = copyOf(*target);
    model->setAccus(accu.get());
    const int mapThresh = saturate<int>(framesPerSecond_ * mapThreshold_);
    *Log::getInfo() << "adaptation parameters:  mapThreshold=" << saturate<int>(mapThreshold_)
                    << " mapThresh=" << mapThresh << " minCount=" << saturate<int>(minCount_)
                    << " accuFrameN=" << saturate<int>(accuFrameN_)
                    << " totalMass=" << frameNOf(*accu) << "\n";
    const bool isByTransforms = accuFrameN_ < static_cast<float>(mapThresh);
    if (isByTransforms) {
        if (!adaptByTransforms(model.get())) return false;
    } else {
        adaptByMap(model.get());
    }
    progress_->setPercentDone(100);
    claimVoice(profile);
    if (isByTransforms && !adaptationFinalized_) {
        const Ref<PropertyMllrData> data(new PropertyMllrData(kMllrData));
        data->updateMllrMatrices(speakerTree_->getTransforms());
        data->setGaussSelector(model->getGaussSelector().get());
        profile->setProperty(data.get());
        profile->remove(kMapData);
    } else {
        // Store the models themselves. Transforms wouldn't do when the models had been adapted
        // before, since the next start would apply them to the original models.
        const Ref<PropertyMapData> data(new PropertyMapData(kMapData));
        data->setModeler(model.get());
        profile->setProperty(data.get());
        profile->remove(kMllrData);
    }
    if (adaptationFinalized_) {
        model->wasteAccus();
        target->wasteAccus();
        accuFrameN_ = 0.0f;
    }
    setModeler(model.get());
    return true;
}

bool EngineAcoustic::adaptByTransforms(MixGaussMap* model) {
    if (mllrTreeDepth_ >= 0) {
        *Log::getInfo() << "EngineAcoustic: Recomputing MLLR tree of depth=" << mllrTreeDepth_
                        << " for current profile...\n";
        speakerTree_ = makeTree(model, mllrTreeDepth_, kTreeIterationN);
    }
    if (!speakerTree_) {
        *Log::getInfo() << "EngineAcoustic: Missing MLLR cluster tree, using global MLLR "
                           "transform...\n";
        speakerTree_ = makeGlobalTree(model);
    }
    *Log::getInfo() << "Performing MLLR adaptation minCount=" << saturate<int>(minCount_)
                    << " accuFrameN=" << saturate<int>(accuFrameN_)
                    << "( accumulator says: " << frameNOf(*model->getAccus()) << " frames )  ...\n";
    const TreeAtWork work(speakerTree_, model);
    speakerTree_->restraint = kRestraint;
    progress_->setPercentDone(10);
    progress_->setRange(10, 60);
    if (speakerTree_->estimate(static_cast<double>(minCount_), true, progress_.get()) == 0) {
        return false;
    }
    speakerTree_->apply();
    progress_->setRange(60, 100);
    recomputeGaussSelector(model, progress_.get());
    return true;
}

void EngineAcoustic::adaptByMap(MixGaussMap* model) {
    *Log::getInfo() << "Performing MAP adaptation.\n"
                    << saturate<int>(minCount_) << " accuFrameN=" << saturate<int>(accuFrameN_)
                    << "( accumulator says: " << frameNOf(*model->getAccus()) << " frames )  ...\n";
    progress_->setRange(0, 50);
    const Ref<MixGaussDiagAccu> heard = model->getAccus();
    const Ref<MixGaussDiagAccu> telling = heard->copy();
    telling->scaleEach(kMostOfEach);
    for (const int m : voiceless_) {
        const MixGauss& mixture = model->getMixture(m);
        for (int k = 0; k < mixture.gaussCount; ++k) telling->clearAccu(mixture.firstGauss + k);
    }
    const auto learnFrom = [&](const Ref<MixGaussDiagAccu>& sums) {
        model->wasteAccus();
        model->setAccus(sums.get());
    };
    learnFrom(telling);
    // Adapt only the means. If variances and weights were adapted too, the words that a speaker has
    // said would fit so much better that his other words are refused or taken for them, and more so
    // each week. Where likelihoods only count in part, as with a network, adapted variances would
    // undo this as well.
    constexpr double kKept = -1;
    model->mapEst(static_cast<double>(0.1f), static_cast<double>(0.00001f),
                  static_cast<double>(mapWeight_), kKept, kKept, progress_.get());
    learnFrom(heard);
    progress_->setPercentDone(50);
    progress_->setRange(50, 100);
    recomputeGaussSelector(model, progress_.get());
}

bool EngineAcoustic::finalizeAdaptation(DbUserProfile* profile) {
    if (!profile) QEL_THROW(IllegalArgumentException, "Adaptation needs a profile.");
    profile->remove(kAdaptationStatistics);
    const Ref<MixGaussMap> target = getTarget();
    if (target) target->wasteAccus();
    if (findVoice(profile, kMapData) || findVoice(profile, kMllrData)) {
        claimVoice(profile);
        profile->setProperty(kAdaptationFinalized, true);
        adaptationFinalized_ = true;
    }
    adaptationEnabled_ = false;
    accuFrameN_ = 0.0f;
    progress_->reset();
    return false;
}

// --- Stored form

// version, engine without adaptation, tree with its count, weight of the models, confidence, most
// frames, threshold, count, whether old statistics take the model's settings
void EngineAcoustic::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    if (speakerIndependentModel_) {
        // Store the original models, since the voice of the present speaker is private.
        const ModelerInForce plain(getHmmSet().get(), speakerIndependentModel_.get());
        EngineAcousticNoAdapt::write(out);
    } else {
        EngineAcousticNoAdapt::write(out);
    }
    out->write(gaussAdaptTree_ ? 1 : 0);
    if (gaussAdaptTree_) {
        out->write(minCount_);
        out->writeReference(gaussAdaptTree_);
    }
    out->write(mapWeight_);
    out->write(adaptConfidence_);
    out->write(maxAdaptationFrameN_);
    out->write(mapThreshold_);
    out->write(minCount_);
    out->write(adoptAccuSettings_);
}

EngineAcoustic::EngineAcoustic(ObjectInputStream* in)
    : EngineAcousticNoAdapt(in),
      speakerIndependentModel_(dynamicCast<MixGaussMap>(getModelerFeature())) {
    readTree(in);
    readSetting(in, mapWeight_);
}

void EngineAcoustic::readTree(ObjectInputStream* in) {
    if (in->readInt() <= 0) return;
    readSetting(in, minCount_);
    Ref<GaussAdaptTreeBase> tree;
    readNonNull(in, tree);
    tree->setAcousticModel(checkedCast<MixGaussMap>(getModelerFeature().get()));
    setGaussAdaptTree(tree.get());
}

Ref<RefObject> EngineAcoustic::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version == kLongAgo) return readVersion8(in);
    if (version < kOldestVersion || version > kVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    const Ref<EngineAcoustic> engine(new EngineAcoustic(in));
    if (version >= 11) readSetting(in, engine->adaptConfidence_);
    if (version >= 12) {
        engine->maxAdaptationFrameN_ = std::max(in->readLong(), 0LL);
        readSetting(in, engine->mapThreshold_);
    }
    if (version >= 13) readSetting(in, engine->minCount_);
    if (version >= 14) engine->adoptAccuSettings_ = in->readBoolean();
    return engine;
}

/// Reads version 8, in which this class itself stored the parts of its HMM set.
Ref<EngineAcoustic> EngineAcoustic::readVersion8(ObjectInputStream* in) {
    Ref<Feature> feature;
    readNonNull(in, feature);
    in->readInt();
    const Ref<AttribMap> attributes(new AttribMap);
    attributes->load(in);
    const Ref<InstMap> units(new InstMap(attributes.get()));
    units->loadShallow(in);
    const Ref<TopoMap> topos(new TopoMap(units.get(), nullptr));
    topos->loadShallow(in);
    Ref<Inducer> topoInducer;
    readNonNull<Inducer, AbstractInstMap*, Modeler*>(in, topoInducer, units.get(), topos.get());
    Ref<MixGaussMap> model;
    readNonNull(in, model);
    if (in->readBoolean()) {
        Ref<GaussSelector> selector;
        read(in, selector);
        model->attachGaussSelector(selector.get());
    }
    Ref<Inducer> modelInducer;
    readNonNull<Inducer, AbstractInstMap*, Modeler*>(in, modelInducer, units.get(), model.get());
    const Ref<HmmMap> hmms(new HmmMap(topoInducer.get(), modelInducer.get()));
    hmms->setModeler(model.get());
    const Ref<EngineAcoustic> engine(new EngineAcoustic(hmms.get()));
    engine->setFeature(feature.get());
    engine->readTree(in);
    if (in->readBoolean()) read(in, engine->xTreeBeamRange_);
    if (in->readBoolean()) read(in, engine->topAllRange_);
    engine->topAll_ = in->readBoolean();
    engine->updateParams();
    read(in, engine->fastMatch_);
    readSetting(in, engine->mapWeight_);
    return engine;
}

}  // namespace QEL
