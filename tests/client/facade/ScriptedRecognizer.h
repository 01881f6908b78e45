#pragma once

#include <vector>

#include "audio/IVoiceActivityDetector.h"
#include "base/Exception.h"
#include "client/facade/ResultContext.h"
#include "grammar/GrammarSet.h"
#include "recognition/IRecognizer.h"

/// A recognizer whose results come from the test. It doesn't listen to the audio.
class ScriptedRecognizer : public QEL::IRecognizer {
public:
    template <class T>
    using Ref = QEL::Ref<T>;
    template <class T>
    using Array = QEL::Array<T>;

    struct Step {
        std::vector<Ref<ResultContext>> results;
        const char* failure = nullptr;
    };

    explicit ScriptedRecognizer(ResultContext* context = new ResultContext) : context_(context) {
        context_->grammars = QEL::GrammarSetFactory::construct();
    }

    std::vector<Step> steps;
    int finishNowN = 0;
    std::vector<float> speeds;

    State getState() const override { return next_ > 0 && !isFinished() ? PROCESSING : IDLE; }
    Array<Ref<QEL::IRecognizerContext>> getContexts() const override {
        Array<Ref<QEL::IRecognizerContext>> contexts;
        contexts.pushBack(Ref<QEL::IRecognizerContext>(context_.get()));
        return contexts;
    }
    int getSupportedFrameRate(const QEL::IAudioStream*) override { return 16000; }
    void setAudioSource(QEL::IAudioStream*) override {
        if (getState() == PROCESSING) QEL_THROW(IllegalStateException, "PROCESSING");
        next_ = 0;
    }
    bool isFinished() const override { return next_ == steps.size(); }
    Array<Ref<QEL::IRecognizerContext>> decode(int, bool finishNow) override {
        finishNowN += finishNow;
        const Step& step = steps[next_++];
        if (step.failure) {
            next_ = 0;
            QEL_THROW(Exception, step.failure);
        }
        Array<Ref<QEL::IRecognizerContext>> results;
        for (const Ref<ResultContext>& result : step.results) {
            results.pushBack(Ref<QEL::IRecognizerContext>(result.get()));
        }
        return results;
    }

    // These functions aren't used.
    Ref<QEL::IObjectDescriptor> getObjectDescriptor() const override { return nullptr; }
    void saveObject(QEL::ObjectOutputStream*) const override {}
    void removeContext(const QEL::IRecognizerContext*) override {}
    int getAvailable() const override { return 0; }
    long long getProcessedAudioTime() const override { return 0; }
    void releaseResultInfo() override {}
    void resetState() override {}
    Ref<QEL::IVoiceActivityDetector> getVoiceActivityDetector() const override { return nullptr; }
    void setSpeedVsAccuracy(float speed) override { speeds.push_back(speed); }
    float getSpeedVsAccuracy() const override { return 0.5f; }
    void setCompleteTimeout(int) override {}
    int getCompleteTimeout() const override { return 0; }
    void enableAdaptation() override {}
    void disableAdaptation() override {}
    bool performAdaptation() override { return false; }
    void finalizeAdaptation() override {}
    long long getAccumulatedAdaptationT() override { return 0; }
    int getAdaptationProgress() override { return 0; }
    void setAdaptConfidence(float) override {}
    float getAdaptConfidence() override { return 0; }
    void revertUserProfile() override {}
    void setUserProfile(const QEL::IUserProfile*) override {}
    Ref<QEL::IUserProfile> getUserProfile() override { return nullptr; }
    void setWildcardModelPenalty(QEL::ModelScore) override {}
    QEL::ModelScore getWildcardModelPenalty() const override { return QEL::ModelScore(0); }
    void resetFeatureProperties() override {}
    unsigned long long getProcessingCyclesSpent() const override { return 0; }

private:
    Ref<ResultContext> context_;
    std::size_t next_ = 0;
};
