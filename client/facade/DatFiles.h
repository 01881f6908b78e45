#pragma once

#include <mutex>
#include <string>

#include "client/facade/MessageLog.h"

namespace ORV {

/// The settings in force, as a ".dat" file tells them.
struct DatSettings {
    std::string recognizerFileName;
    std::string speakerRecognizerFileName;
    std::string grammarFileNames;
    float speedVsAccuracy = 0;
    float confidenceLevel = 0;
    int completeTimeout = 0;
    float wildcardModelPenalty = 0;
    int mode = 0;
    int learning = 0;
    std::string profileId;
    int maxDecodingTime = 0;
    int maxResponseTime = 0;
    float maxDecodingRate = 0;
    int targetResponseTime = 0;
    float targetDecodingRate = 0;
    std::string segmenterType;
    std::string segmenterProperties;

    std::string toText() const;
};

/// The text files beside recordings, which tell what was heard and with which settings. Any thread
/// may write to them. An empty name stands for none.
class DatFiles {
public:
    explicit DatFiles(const MessageLog& log) : log_(log) {}

    bool createDatFile(const std::string& name);
    /// Writes nothing when the file has these settings already.
    void writeToDatFile(const std::string& name, const DatSettings& settings);
    void writeToDatFile(const std::string& name, int startMs, int endMs, const std::string& text);

private:
    void append(const std::string& name, const std::string& text);

    const MessageLog& log_;
    std::mutex mutex_;  ///< Keeps lines whole, and guards what was written last:
    std::string lastName_;
    std::string lastSettings_;
};

}  // namespace ORV
