#pragma once

#include <array>
#include <string>
#include <vector>

#include "client/features/FeatureFrameProducerG3.h"

namespace ORV {

/// A recorded sound that is searched in a stream of frames. It may begin at any frame there, and be
/// faster or slower.
class FeatureDic {
public:
    /// The part of a frame that is compared: its first cepstral values, scaled to similar ranges.
    using Point = std::array<float, 6>;
    static Point toPoint(const float* cepstrum);

    FeatureDic(std::string name, std::vector<Point> frames);

    const std::string& getName() const { return name_; }
    void reset();
    /// Takes the next frame and compares the sound with the audio that ends there. Returns the
    /// difference per frame, or 1e20 when the sound can't have ended yet.
    float match(const Point& frame);

private:
    /// For each frame of the sound the best path that ends at the latest frame of the stream.
    struct Column {
        std::vector<float> costs;
        std::vector<int> starts;
    };

    std::string name_;
    std::vector<Point> frames_;
    std::array<Column, 3> columns_;
    std::size_t current_ = 0;
    int frameCount_ = 0;
};

/// Recorded sounds that must not start an utterance.
class FeatureDicSet {
public:
    /// `producer` makes the frames of recordings. It must live as long as recordings are loaded.
    explicit FeatureDicSet(FeatureFrameProducerG3* producer) : producer_(producer) {}

    /// Loads the recordings whose paths are in a text file, one in each line. They have 16-bit
    /// big-endian samples and no header. Returns how many sounds there are now. Resets the frames
    /// of the producer.
    int addFromFileList(const char* listPath);
    void reset();
    /// Takes the next frame. Returns whether one of the sounds has just ended.
    bool match(const float* cepstrum);

private:
    FeatureFrameProducerG3* producer_;
    std::vector<FeatureDic> dictionaries_;
};

}  // namespace ORV
