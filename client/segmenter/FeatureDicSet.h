#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "client/features/FeatureFrameProducerG3.h"

namespace ORV {

/// A recorded sound, which is looked for in a stream of frames. The sound may be faster or slower
/// there and may begin at any frame.
class FeatureDic {
public:
    /// What is compared of a frame: the first cepstral values, scaled to like ranges.
    using Point = std::array<float, 6>;
    static Point toPoint(const float* cepstrum);

    FeatureDic(std::string name, std::vector<Point> frames);

    const std::string& getName() const { return name_; }
    void reset();
    /// Takes the next frame. Returns how unlike the sound is what has just ended, for each of its
    /// frames; 1e20 when nothing can have ended yet.
    float match(const Point& frame);

private:
    /// Paths that end at the latest frames, by template frame.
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

/// Sounds that must not start an utterance.
class FeatureDicSet {
public:
    /// The producer makes the frames of recordings, so it must live while they are loaded.
    explicit FeatureDicSet(FeatureFrameProducerG3* producer) : producer_(producer) {}

    /// Loads the recordings that a text file lists, one a line: headerless samples of 16 bits,
    /// big-endian. Returns how many sounds there are now. Resets the frames of the producer.
    int addFromFileList(const char* listPath);
    void reset();
    /// Takes the next frame; true when one of the sounds has just ended.
    bool match(const float* cepstrum);

private:
    FeatureFrameProducerG3* producer_;
    std::vector<FeatureDic> dictionaries_;
};

}  // namespace ORV
