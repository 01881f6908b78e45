#pragma once

#include <algorithm>
#include <chrono>

namespace QEL {

/// How long a server may take to send a document. Whoever reads a grammar keeps the host waiting,
/// but a slow line may still bring a large one: so each piece has its time, and so have all of them
/// together.
class DownloadTime {
public:
    using TimePoint = std::chrono::steady_clock::time_point;

    static constexpr std::chrono::minutes kPerPiece{1};
    static constexpr std::chrono::minutes kInAll{20};

    explicit DownloadTime(TimePoint start) : pieceEnd_(start + kPerPiece), end_(start + kInAll) {}

    /// Until when more has to come.
    TimePoint getEnd() const { return std::min(pieceEnd_, end_); }
    /// Counts bytes that have come.
    void add(int count, TimePoint now) {
        left_ -= count;
        if (left_ > 0) return;
        left_ = kPieceBytes;
        pieceEnd_ = now + kPerPiece;
    }

private:
    static constexpr int kPieceBytes = 16384;

    /// How many bytes the piece still lacks. The first piece is a single one, since the server may
    /// need time for its answer.
    int left_ = 1;
    TimePoint pieceEnd_;
    TimePoint end_;
};

}  // namespace QEL
