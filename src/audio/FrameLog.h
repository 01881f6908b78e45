#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <vector>

namespace QEL {

/// Frames that are only ever added, in segments that stay where they are.
template <class T, unsigned int kFramesPerSegment>
class FrameLog {
public:
    explicit FrameLog(unsigned int valuesPerFrame = 1) : width_(valuesPerFrame) {}

    unsigned int size() const { return size_; }
    const T* operator[](unsigned int frame) const {
        return segments_[frame / kFramesPerSegment].get() + offsetOf(frame);
    }

    void append(const T* frames, unsigned int n) {
        while (n > 0) {
            if (size_ / kFramesPerSegment == segments_.size()) {
                segments_.push_back(
                    std::make_unique_for_overwrite<T[]>(kFramesPerSegment * width_));
            }
            const unsigned int piece = std::min(n, leftInSegment(size_));
            std::copy_n(frames, piece * width_, segments_.back().get() + offsetOf(size_));
            frames += piece * width_;
            size_ += piece;
            n -= piece;
        }
    }

    /// Copies n frames, or as many as there are. Returns how many.
    unsigned int copy(unsigned int from, T* to, unsigned int n) const {
        const unsigned int end = from + std::min(n, size_ - std::min(from, size_));
        for (unsigned int i = from; i < end;) {
            const unsigned int piece = std::min(end - i, leftInSegment(i));
            to = std::copy_n((*this)[i], piece * width_, to);
            i += piece;
        }
        return end - from;
    }

private:
    static unsigned int leftInSegment(unsigned int frame) {
        return kFramesPerSegment - frame % kFramesPerSegment;
    }
    std::size_t offsetOf(unsigned int frame) const { return frame % kFramesPerSegment * width_; }

    std::vector<std::unique_ptr<T[]>> segments_;
    std::size_t width_;
    unsigned int size_ = 0;
};

}  // namespace QEL
