// How a recognizer gets in.

#include <algorithm>

#include "audio/SampleStreamBuffer.h"
#include "client/OrvDsrsRecognizer.h"
#include "recognition/DbUserProfile.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "recognition/SpeakerManager.h"

using namespace QEL;

namespace {

struct ComponentPath {
    String directory{"."};
    String name;

    /// The component's name ends at the first dot.
    explicit ComponentPath(const String& path) : name(path) {
        const int slash = std::max(path.lastIndexOf('/'), path.lastIndexOf('\\'));
        if (slash >= 0) {
            directory = slash > 0 ? path.substring(0, slash) : String("/");
            name = path.substring(slash + 1);
        }
        const int dot = name.indexOf('.');
        if (dot >= 0) name = name.substring(0, dot);
    }
};

/// All profiles inherit from one record, which a new store lacks.
void createRootProfile(const String& path) {
    Db store(path);
    if (store.hasRecord("__root")) return;
    const Ref<DbUserProfile> root(new DbUserProfile("__root", true));
    store.put(root.get());
}

}  // namespace

bool OrvDsrsRecognizer::allocate(const char* fileName) {
    if (!fileName || !*fileName) return false;
    const std::lock_guard api(apiMutex_);
    if (refuseSecond()) return false;
    const ComponentPath component(toString(fileName));
    Loaded loaded;
    loaded.fileName = toString(fileName);
    try {
        loaded.resources = ResourceManagerFactory::construct(component.directory);
        loaded.recognizer = RecognizerFactory::construct(component.name, loaded.resources.get());
    } catch (...) {
        report("ERROR: can't create recognizer [", currentMessage(), "]");
        return false;
    }
    return take(loaded, component.directory);
}

bool OrvDsrsRecognizer::allocate(IRecognizer* recognizer, const char* directory) {
    const std::lock_guard api(apiMutex_);
    if (refuseSecond()) return false;
    Loaded loaded;
    loaded.recognizer = recognizer;
    return take(loaded, toString(directory));
}

bool OrvDsrsRecognizer::refuseSecond() const {
    if (!engine_.recognizer) return false;
    report("ERROR: can't allocate recognizer [already created recognizer]");
    return true;
}

bool OrvDsrsRecognizer::take(Loaded& loaded, const String& directory) {
    const char* failure = "create recognizer";
    try {
        const Ref<SampleStreamBuffer> probe(new SampleStreamBuffer(16000, 0));
        recognizerRate_ = loaded.recognizer->getSupportedFrameRate(probe.get());
        if (!(profilePath_.length() > 0)) profilePath_ = directory + "/profiles";
        failure = "create speaker manager";
        try {
            createRootProfile(profilePath_);
        } catch (const Exception&) {
            // Where the store can't be written to, opening it tells whether it can be used.
        }
        loaded.speakers = SpeakerManagerFactory::construct(profilePath_);
        failure = "allocate recognizer";
        loaded.findContexts();
        failure = "create recognizer";
        adopt(loaded);
    } catch (...) {
        report("ERROR: can't ", failure, " [", currentMessage(), "]");
        userClassMaps_ = {};
        return false;
    }
    engine_ = loaded;
    {
        const std::lock_guard lock(mutex_);
        loaded_ = true;
    }
    changed_.notify_all();  // Utterances may be waiting for it.
    try {
        allocateRecorder();
        allocateSegmenter();
    } catch (...) {
        reportFailure();  // Whoever records or feeds tries again.
    }
    return true;
}

void OrvDsrsRecognizer::adopt(Loaded& loaded) {
    const IRecognizer& recognizer = *loaded.recognizer;
    userClassMaps_ = {};
    const Ref<IObjectDescriptor> descriptor = recognizer.getObjectDescriptor();
    if (descriptor && descriptor->hasString("lm.userClassMaps")) {
        for (const String& item : split(descriptor->getString("lm.userClassMaps"), ' ')) {
            const Array<String> parts = split(item, ':');
            if (parts.size() < 3) continue;
            const Ref<UserClassMap> map(new UserClassMap);
            map->className = parts[0];
            map->userClassName = parts[1];
            double weight = 0;
            parts[2].getDouble(weight);
            map->weight = static_cast<float>(weight);
            userClassMaps_.pushBack(map);
        }
    }
    setSpeedVsAccuracy(recognizer.getSpeedVsAccuracy());
    try {
        setAdaptationConfidenceLevel(loaded.recognizer->getAdaptConfidence());
    } catch (const Exception& e) {
        report("WARNING: can't get adapt confidence [", e.message(), "]");
    }
    setWildcardModelPenalty(recognizer.getWildcardModelPenalty().toFloat());
    commands_.clear();
    pendingGrammars_ = "";
    grammarSources_.clear();
    grammarNames_.clear();
    if (!loaded.grammar) return;
    const Ref<IGrammarSet> set = loaded.grammar->getGrammarSet();
    for (const String& name : set->listGrammars()) {
        grammarSources_.push_back(name);
        grammarNames_.push_back(name);
        loaded.grammarActive |= set->getGrammar(name)->isEnabled();
    }
}

void OrvDsrsRecognizer::applySettings(const Loaded& loaded) {
    IRecognizer& recognizer = *loaded.recognizer;
    recognizer.setSpeedVsAccuracy(settings_.speedVsAccuracy);
    recognizer.setCompleteTimeout(settings_.completeTimeout);
    recognizer.setWildcardModelPenalty(
        ModelScore::fromRaw(saturate<int>(settings_.wildcardModelPenalty * 256.0f)));
    try {
        recognizer.setAdaptConfidence(settings_.adaptationConfidenceLevel);
    } catch (const Exception& e) {
        report("WARNING: can't set adapt confidence [", e.message(), "]");
    }
}

bool OrvDsrsRecognizer::deallocate() {
    if (!loaded_ || refuse("deallocate recognizer")) return false;
    halting_ = true;
    if (recording_ != Off) pause(true, true);
    if (feeding_) feedDataPause(true, true);
    const std::lock_guard api(apiMutex_);
    waitUntilIdle(true);
    halting_ = false;
    if (!engine_.recognizer) return false;
    {
        const std::lock_guard lock(mutex_);
        loaded_ = false;
    }
    engine_ = {};
    userClassMaps_ = {};
    return true;
}

bool OrvDsrsRecognizer::resetRecognizer() {
    // First, since recognition needs it to begin.
    const std::lock_guard api(apiMutex_);
    const auto refuseReset = [&](const char* reason) {
        report("ERROR: can't reset recognizer [", reason, "]");
        return false;
    };
    if (refusal() == Refusal::Recognition) {
        return refuseReset("can't call this method on recognition thread");
    }
    if (recording_ != Off) return refuseReset("already resumed recorder");
    if (feeding_) return refuseReset("already started feeding data");
    if (recognizing_ != 0) return refuseReset("now recognizing");
    if (!engine_.recognizer) return refuseReset("can't find recognizer");
    engine_.recognizer->resetState();
    return true;
}

const char* OrvDsrsRecognizer::getRecognizerProperty(const char* name, const char* fileName) {
    if (!name || !*name) return nullptr;
    const std::lock_guard api(apiMutex_);
    const String file = toString(fileName ? fileName : "");
    if (file.length() > 0) {
        if (!(file == descriptorFile_)) {
            try {
                const ComponentPath component(file);
                descriptor_ = ResourceManagerFactory::construct(component.directory)
                                  ->getObjectDescriptor(component.name);
                descriptorFile_ = file;
            } catch (...) {
                report("ERROR: can't get object descriptor [", currentMessage(), "]");
                return nullptr;
            }
        }
    } else if (engine_.recognizer) {
        descriptor_ = engine_.recognizer->getObjectDescriptor();
        descriptorFile_ = "";
    } else {
        return nullptr;
    }
    if (!descriptor_) return nullptr;
    const String key = toString(name);
    String value;
    if (descriptor_->hasString(key)) {
        value = descriptor_->getString(key);
    } else if (descriptor_->hasFloat(key)) {
        value = String::valueOf(descriptor_->getFloat(key));
    } else if (descriptor_->hasInt(key)) {
        value = String::valueOf(descriptor_->getInt(key));
    }
    if (!(value.length() > 0)) return nullptr;
    recognizerAnswer_ = toHost(value);
    return recognizerAnswer_.c_str();
}
