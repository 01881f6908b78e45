#pragma once

#include <cstring>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "client/OrvDsrsRecognizer.h"
#include "examples/feed.h"

/// A host that gets audio as from a microphone, but as fast as it can take it. Each utterance is
/// recognised as soon as its end is found.
class Microphone {
public:
    struct Result {
        std::string words;
        float confidence;
        std::string tags;
    };

    static constexpr int kRate = 16000;

    /// `segmenter` is the type of the segmenter and, behind a blank, its properties. Instead of
    /// properties, it may have "measured": then `updateSegmenterProperties` gets the noise first.
    /// With "room", `listenToRoom` of examples/feed.cpp gets it.
    Microphone(const std::string& recognizer, const std::string& grammar,
               const std::string& segmenter, float confidenceLevel, const std::vector<short>& noise,
               const char* messageLog = nullptr)
        : handle_(orvInitialize(0, nullptr, messageLog)),
          host_(static_cast<OrvDsrsRecognizer*>(handle_)) {
        orvSetResultEvent(handle_, hear, this, nullptr, nullptr);
        orvSetMode(handle_, ORV_MODE_RECOGNIZE | ORV_MODE_RESULTS | ORV_MODE_UTTERANCE);
        orvSetConfidenceLevel(handle_, confidenceLevel);
        host_->setCompleteTimeout(800);
        host_->setLearning(1);
        const std::string type = segmenter.substr(0, segmenter.find(' '));
        const std::string properties =
            segmenter.substr(std::min(type.size() + 1, segmenter.size()));
        host_->setSegmenterType(type.c_str());
        if (!orvLoadRecognizer(handle_, recognizer.c_str()) ||
            !orvSetGrammars(handle_, grammar.c_str())) {
            throw std::runtime_error("the recognizer or the grammar can't be loaded");
        }
        const int noiseBytes = static_cast<int>(2 * noise.size());
        if (properties == "measured") {
            host_->updateSegmenterProperties(noise.data(), noiseBytes);
        } else if (properties == "room") {
            listenToNoise(handle_, noise.data(), noiseBytes);
        } else if (!properties.empty()) {
            host_->setSegmenterProperties(properties.c_str());
        }
        host_->feedDataResume(true, ORV_DATA_PCM_LSB, 1);
    }
    ~Microphone() {
        host_->feedDataPause(false, true);
        orvTerminate(handle_);
    }
    Microphone(const Microphone&) = delete;
    Microphone& operator=(const Microphone&) = delete;

    /// The number of utterances, whether they had a result or not.
    int getUtteranceN() const { return utteranceN_; }

    /// Feeds samples. Returns the results that were accepted since the last call.
    std::vector<Result> feed(const std::vector<short>& samples) {
        host_->feedData(reinterpret_cast<const char*>(samples.data()),
                        static_cast<int>(2 * samples.size()));
        for (; decodedN_ < utteranceN_; ++decodedN_) orvDecode(handle_);
        return std::exchange(results_, {});
    }

private:
    static void hear(OrvResult* result, void* user) {
        auto* self = static_cast<Microphone*>(user);
        if (result->state == ORV_UTTERANCE_ENDED) ++self->utteranceN_;
        if (result->state != ORV_RESULT_ACCEPTED) return;
        for (const char* line = result->body; line;) {
            const char* const end = std::strchr(line, '\n');
            // The words, the confidence, the times and the tags.
            std::string fields[4];
            for (std::string& field : fields) {
                field.assign(line, std::strcspn(line, "\1\n"));
                line += field.size() + (line[field.size()] == '\1');
            }
            for (char& c : fields[0]) c = c == '|' ? ' ' : c;
            self->results_.push_back(
                {fields[0], std::strtof(fields[1].c_str(), nullptr), fields[3]});
            line = end ? end + 1 : nullptr;
        }
    }

    void* handle_;
    OrvDsrsRecognizer* host_;
    int utteranceN_ = 0;
    int decodedN_ = 0;
    std::vector<Result> results_;
};
