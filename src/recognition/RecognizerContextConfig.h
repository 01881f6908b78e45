#pragma once

#include "util/InterpolatedArray.h"

namespace QEL {

/// The settings of a context. If a setting has a range, its value is chosen by the recognizer's
/// "speed versus accuracy".
class RecognizerContextConfig : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/RecognizerContextConfig", RefObject)

public:
    static Ref<RecognizerContextConfig> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RecognizerContextConfig>(); }
    void write(ObjectOutputStream* out) const;
    void read(ObjectInputStream* in);

    void setBeamWidthRange(const Array<float>& y) { setRange(beamWidthRange, y); }
    void setWordBeamWidthRange(const Array<float>& y) { setRange(wordBeamWidthRange, y); }
    void setHeapBeamWidthRange(const Array<float>& y) { setRange(heapBeamWidthRange, y); }
    void setHeapTopNRange(const Array<float>& y) { setRange(heapTopNRange, y); }
    void setGlobalTopNRange(const Array<float>& y) { setRange(globalTopNRange, y); }
    void setFastMatchWeightRange(const Array<float>& y) { setRange(fastMatchWeightRange, y); }
    void setTopNRange(const Array<float>& y) { setRange(topNRange, y); }
    void setAutoPunctBeamWidthRange(const Array<float>& y) { setRange(autoPunctBeamWidthRange, y); }
    void setSpeedVsAccuracy(float value);
    /// Sets the values of all settings that have a range.
    void updateParams();

    // For comparing the context with others
    float acousticScoreFactor = 1.0f;
    float acousticScorePenalty = 0.0f;
    float activeDecoderBeamWidth = 200.0f;
    float passiveDecoderBeamWidth = 200.0f;
    int revivalFrameN = -1;
    // How many milliseconds of silence end an utterance: after any complete sentence, and after one
    // that can't go on. Below 1, the first has the recognizer's value, and the second isn't used.
    int completeTimeoutMs = -1;
    int incompleteTimeoutMs = -1;

    float dictWeight = 1.0f;
    float lmWeight = 1.0f;
    float lmPenalty = 50.0f;
    float fillerCost = 0.5f;
    int costCacheSize = 300;
    int costCacheMaxTime = -1;
    int trellisTreeParameter = 5000;

    Ref<InterpolatedArray> beamWidthRange;
    Ref<InterpolatedArray> wordBeamWidthRange;
    Ref<InterpolatedArray> heapBeamWidthRange;
    Ref<InterpolatedArray> heapTopNRange;
    Ref<InterpolatedArray> globalTopNRange;
    Ref<InterpolatedArray> fastMatchWeightRange;
    Ref<InterpolatedArray> topNRange;
    float beamWidth = 120.0f;
    float wordBeamWidth = 80.0f;
    float heapBeamWidth = 30.0f;
    int heapTopN = 10;
    int globalTopN = 2147418112;
    float fastMatchWeight = 1.0f;
    int topN = 20;

    float latticeBeamWidth = 200.0f;
    bool rescoreLattice = false;
    float posteriorScale = 15.0f;
    int fsmCacheSize = 300;
    int cleanUpN = 200;
    float speedVsAccuracy = 0.5f;

    Array<String> autoPunctTokens;
    float autoPunctPenalty = 0.0f;
    Ref<InterpolatedArray> autoPunctBeamWidthRange;
    float autoPunctBeamWidth = 2.0f;
    bool insertAutoPunctTokens = true;

private:
    void setRange(Ref<InterpolatedArray>& range, const Array<float>& y) {
        range = new InterpolatedArray(y);
        updateParams();
    }
};

/// Rounds to the nearest whole number; a half is rounded up.
int nearestInt(float x);

}  // namespace QEL
