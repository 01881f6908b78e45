#pragma once

#include <memory>
#include <string>

#include "base/StringBuffer.h"
#include "client/facade/FacadeState.h"
#include "client/facade/UtterancePreparation.h"
#include "parser/IParser.h"

namespace ORV {

/// Recognises an utterance with the loaded recognizer, and tells the host what was heard. Used by
/// one thread at a time.
class LocalRecognition {
public:
    LocalRecognition(FacadeState& state, UtterancePreparation& preparation);

    /// Handles the current utterance of the queue, also one that nobody wants recognised.
    void process();

private:
    /// How much sound one step of the search takes.
    static constexpr int kStepMs = 100;

    /// One utterance with what it needs until its end, whatever the host changes meanwhile.
    struct Job;
    class SpeedSteering;
    class TimeLimits;

    void recognize(const std::shared_ptr<Utterance>& utterance);
    void ignore(const std::shared_ptr<Utterance>& utterance);
    int decode(Job& job);
    /// Takes the first result that is sure enough.
    void resultFinal(Job& job, const QEL::Array<QEL::Ref<QEL::IRecognizerContext>>& contexts);
    bool resultAccepted(const Job& job, QEL::IRecognizerContext* context);
    void keepForSpeakers(const Job& job, QEL::IRecognizerContext* context);
    void resultRejected(const Job& job, const QEL::IRecognizerContext* context, char reason);
    /// Tells the host what was heard so far, as often as it wants to know.
    void resultUpdated(Job& job, const QEL::IRecognizerContext& context);
    void failed(const char* what);
    void finish(const std::shared_ptr<Utterance>& utterance, bool isAccepted);
    void addLogName();
    void writeResultLine(const Job& job, int startTime, int endTime);
    void startSegmentedLog(const Job& job);
    static std::string textOf(const QEL::StringBuffer& result);

    FacadeState& state_;
    UtterancePreparation& preparation_;
    const QEL::Ref<QEL::IParser> parser_;
    QEL::StringBuffer result_{256};
    QEL::StringBuffer updated_{256};  ///< What was heard so far.
    std::string acceptedResults_;     ///< All of the utterance, if the host takes several.
};

}  // namespace ORV
