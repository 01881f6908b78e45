#pragma once

#include <algorithm>
#include <vector>

namespace ORV {

/// Keeps the latest units of raw input. A unit is found by its position in the stream.
class UnitRing {
public:
    struct Piece {
        const unsigned char* data = nullptr;
        int unitCount = 0;
        int byteCount = 0;
    };

    /// Removes all units.
    void resize(int unitBytes, int length) {
        unitBytes_ = unitBytes;
        length_ = length;
        bytes_.assign(static_cast<std::size_t>(unitBytes) * static_cast<std::size_t>(length), 0);
        clear();
    }
    void clear() { first_ = end_ = 0; }
    int length() const { return length_; }

    /// Stores a unit and returns its place in memory. Each position must be one higher than the
    /// last one.
    unsigned char* store(int position, const unsigned char* unit) {
        if (position != end_) first_ = position;
        end_ = position + 1;
        first_ = std::max(first_, end_ - length_);
        return std::copy_n(unit, unitBytes_, at(position)) - unitBytes_;
    }

    /// Returns the oldest part of [from, to) that is still there and in one piece, and sets `from`
    /// to its end. The result is empty when nothing is left.
    Piece takePiece(int& from, int to) {
        from = std::max(from, first_);
        to = std::min(to, end_);
        if (from >= to) return {};
        const int unitCount = std::min(to - from, length_ - from % length_);
        const Piece piece{at(from), unitCount, unitCount * unitBytes_};
        from += unitCount;
        return piece;
    }

private:
    unsigned char* at(int position) {
        return bytes_.data() +
               static_cast<std::size_t>(position % length_) * static_cast<std::size_t>(unitBytes_);
    }

    std::vector<unsigned char> bytes_;
    int unitBytes_ = 0;
    int length_ = 1;
    int first_ = 0;
    int end_ = 0;
};

/// Cuts a stream of bytes into units of the same size. The pieces that come in may have any size.
class UnitCutter {
public:
    /// Sets the size of units. Removes an incomplete unit.
    void resize(int unitBytes) {
        partial_.assign(static_cast<std::size_t>(unitBytes), 0);
        used_ = 0;
    }
    void clear() { used_ = 0; }

    /// Calls `analyse` for each complete unit. If it returns false, the rest of the data is
    /// dropped.
    template <class Analyse>
    void add(const unsigned char* data, int byteCount, Analyse analyse) {
        const int unit = static_cast<int>(partial_.size());
        if (unit == 0 || byteCount <= 0) return;
        if (used_ > 0) {
            const int n = std::min(unit - used_, byteCount);
            std::copy_n(data, n, partial_.data() + used_);
            used_ += n;
            if (used_ < unit) return;
            used_ = 0;
            data += n;
            byteCount -= n;
            if (!analyse(partial_.data())) return;
        }
        for (; byteCount >= unit; data += unit, byteCount -= unit) {
            if (!analyse(data)) return;
        }
        std::copy_n(data, byteCount, partial_.data());
        used_ = byteCount;
    }

    /// If there is an incomplete unit, fills it up with this byte and analyses it.
    template <class Analyse>
    void finish(unsigned char padding, Analyse analyse) {
        if (used_ == 0) return;
        std::fill(partial_.begin() + used_, partial_.end(), padding);
        used_ = 0;
        analyse(partial_.data());
    }

private:
    std::vector<unsigned char> partial_;
    int used_ = 0;
};

}  // namespace ORV
