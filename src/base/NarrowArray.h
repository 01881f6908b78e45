#pragma once

#include <cstdint>

#include "base/Array.h"

namespace QEL {

/// An array of numbers that all take as few bytes as the greatest one needs. For large tables of
/// which little is read at a time.
class NarrowArray {
public:
    NarrowArray() = default;
    /// Makes an array of n zeros, with room for numbers up to `greatest`.
    NarrowArray(int n, std::uint32_t greatest);

    int size() const { return size_; }
    std::uint32_t operator[](int i) const { return load(bytes_.data() + at(i)) & mask_; }
    void set(int i, std::uint32_t x) {
        if (x > mask_) widenFor(x);
        put(i, x);
    }
    void pushBack(std::uint32_t x) {
        if (x > mask_) widenFor(x);
        if (size_ == capacity_) growFor(size_ + 1);
        put(size_++, x);
    }
    /// New elements are 0.
    void resize(int n);
    /// Makes room for n elements.
    void ensureCapacity(int n) {
        if (n > capacity_) setCapacity(n);
    }
    void minimizeCapacity() {
        if (size_ < capacity_) setCapacity(size_);
    }
    void removeAllElements() { *this = NarrowArray(); }

private:
    // Reads four bytes, whatever the width of a number. Compilers make one instruction of it.
    static std::uint32_t load(const unsigned char* p) {
        return p[0] | std::uint32_t{p[1]} << 8 | std::uint32_t{p[2]} << 16 |
               std::uint32_t{p[3]} << 24;
    }
    static void store(unsigned char* p, std::uint32_t x) {
        p[0] = static_cast<unsigned char>(x);
        p[1] = static_cast<unsigned char>(x >> 8);
        p[2] = static_cast<unsigned char>(x >> 16);
        p[3] = static_cast<unsigned char>(x >> 24);
    }

    std::size_t at(int i) const { return static_cast<std::size_t>(i) * width_; }
    void put(int i, std::uint32_t x) {
        unsigned char* p = bytes_.data() + at(i);
        store(p, (load(p) & ~mask_) | x);
    }
    void widenFor(std::uint32_t x);
    void growFor(int n);
    void setCapacity(int n);

    // Has three bytes more than the elements take, since they are read by fours.
    Array<unsigned char> bytes_;
    std::uint32_t mask_ = 0xFF;  // The greatest number that fits into an element.
    unsigned int width_ = 1;
    int size_ = 0;
    int capacity_ = 0;
};

}  // namespace QEL
