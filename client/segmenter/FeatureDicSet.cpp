/*
 * Finds recorded sounds in a stream by time warping. Recordings become rows of scaled cepstral
 * points, and then each new frame extends the cheapest alignment paths of every sound, whose costs
 * are kept for the last three frames. A sound counts as heard when its path costs at most 2 per
 * stream frame. Paths run on from call to call, so a new stream needs `reset` first.
 */
#include "client/segmenter/FeatureDicSet.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>

namespace ORV {

namespace {

constexpr float kNoPath = 1e20f;
constexpr float kMatchThreshold = 2.0f;
constexpr float kSkipPenalty = 4.0f;

/// Adds up log(1 + d * d) for all dimensions. Multiplying first needs only one logarithm.
float distance(const FeatureDic::Point& a, const FeatureDic::Point& b) {
    // With a difference of 1 in all six dimensions the product is 64 and the distance log 64,
    // about 4.16.
    double product = 1;
    for (std::size_t i = 0; i < a.size(); ++i) {
        const double d = a[i] - b[i];
        product *= 1 + d * d;
    }
    return static_cast<float>(std::log(product));
}

}  // namespace

FeatureDic::Point FeatureDic::toPoint(const float* cepstrum) {
    constexpr Point kRanges = {62.820995f, 15.149905f, 9.2520866f,
                               7.2955937f, 7.197619f,  5.1735978f};
    Point point;
    for (std::size_t i = 0; i < point.size(); ++i) point[i] = cepstrum[i] / kRanges[i];
    return point;
}

FeatureDic::FeatureDic(std::string name, std::vector<Point> frames)
    : name_(std::move(name)), frames_(std::move(frames)) {
    reset();
}

void FeatureDic::reset() {
    for (Column& column : columns_) {
        // Entry t stands for the first t frames of the sound, entry 0 for a path that hasn't
        // begun. A start of -1 marks an entry that no path reaches.
        column.costs.assign(frames_.size() + 1, kNoPath);
        column.starts.assign(frames_.size() + 1, -1);
    }
    current_ = 0;
    frameCount_ = 0;
    columns_[0].costs[0] = 0;
    columns_[0].starts[0] = 0;
}

float FeatureDic::match(const Point& frame) {
    const std::size_t size = frames_.size();
    const Column& previous = columns_[current_];
    // The column before `previous`. `column` takes the place of the oldest one, whose entries are
    // read below just before they are overwritten.
    const Column& second = columns_[(current_ + 2) % 3];
    current_ = (current_ + 1) % 3;
    Column& column = columns_[current_];
    ++frameCount_;

    for (std::size_t t = 1; t <= size; ++t) {
        float best = kNoPath;
        int start = -1;
        const auto take = [&](const Column& from, std::size_t entry, float penalty) {
            const float cost = from.costs[entry] + penalty;
            // Adding 4 or 8 to 1e20 changes nothing in a float, so unreachable entries are refused
            // here and `start` stays -1.
            if (cost >= best) return;
            best = cost;
            start = from.starts[entry];
        };
        // In this order: leave out a frame of the sound, advance both, hold the sound's frame, and
        // leave out one or two frames of the stream.
        if (t >= 2) take(previous, t - 2, kSkipPenalty);
        take(previous, t - 1, 0);
        take(previous, t, 0);
        take(second, t, kSkipPenalty);
        take(column, t, 2 * kSkipPenalty);
        if (start >= 0) best += distance(frame, frames_[t - 1]);
        column.costs[t] = start >= 0 ? best : kNoPath;
        column.starts[t] = start;
    }
    // Let a path begin at the next frame.
    column.costs[0] = 0;
    column.starts[0] = frameCount_;
    if (column.starts[size] < 0) return kNoPath;
    // A path that began after 5 frames and costs 12 at frame 11 gives 12 / 6 = 2.
    return column.costs[size] / static_cast<float>(frameCount_ - column.starts[size]);
}

int FeatureDicSet::addFromFileList(const char* listPath) {
    // The producer may still have frames of other audio.
    producer_->resetFrames();
    std::ifstream list(listPath);
    std::string line;
    // A last line without a line end may not be written completely yet, so it is left out.
    while (std::getline(list, line) && !list.eof()) {
        const std::size_t start = line.find_first_not_of(" \t\r\v\f");
        if (start == line.npos) continue;
        const std::string path = line.substr(start, line.find_first_of(" \t\r\v\f", start) - start);
        std::ifstream recording(path, std::ios::binary);
        // A directory can be opened, but not read.
        if (recording.peek() == std::ifstream::traits_type::eof()) continue;
        const std::string bytes{std::istreambuf_iterator<char>(recording), {}};

        std::vector<FeatureDic::Point> points;
        FeatureFrame frame = producer_->makeFrame();
        std::vector<short> shift(static_cast<std::size_t>(producer_->getShift()));
        for (std::size_t i = 0; i + 1 < bytes.size(); i += 2 * shift.size()) {
            // With a shift of 160, 401 bytes give 160 and then 40 samples; the odd last byte is
            // dropped.
            const std::size_t n = std::min(shift.size(), (bytes.size() - i) / 2);
            for (std::size_t k = 0; k < n; ++k) {
                // The cast keeps the low byte from being sign-extended over the high one: 01 80 is
                // 384, not -128.
                shift[k] = static_cast<short>(bytes[i + 2 * k] << 8 |
                                              static_cast<unsigned char>(bytes[i + 2 * k + 1]));
            }
            if (producer_->nextFramesG3(shift.data(), static_cast<int>(n), &frame, 1, 0) > 0) {
                points.push_back(FeatureDic::toPoint(frame.cepstrum.data()));
            }
        }
        producer_->resetFrames();
        // A sound without frames would make `match` divide zero by zero.
        if (!points.empty()) dictionaries_.emplace_back(path, std::move(points));
    }
    return static_cast<int>(dictionaries_.size());
}

void FeatureDicSet::reset() {
    for (FeatureDic& dictionary : dictionaries_) dictionary.reset();
}

bool FeatureDicSet::match(const float* cepstrum) {
    const FeatureDic::Point point = FeatureDic::toPoint(cepstrum);
    float best = kNoPath;
    // Every sound must take the frame, even after a hit, or its paths would miss it.
    for (FeatureDic& dictionary : dictionaries_) best = std::min(best, dictionary.match(point));
    return best <= kMatchThreshold;
}

}  // namespace ORV
