#pragma once

#include <algorithm>
#include <memory>
#include <utility>

namespace ORV {

/// Bytes that grow at the end, with room to spare.
template <class T>
class DataBuffer {
public:
    DataBuffer() = default;
    DataBuffer(DataBuffer&& other) noexcept { *this = std::move(other); }
    DataBuffer& operator=(DataBuffer&& other) noexcept {
        capacity_ = std::exchange(other.capacity_, 0);
        size_ = std::exchange(other.size_, 0);
        data_ = std::move(other.data_);
        return *this;
    }

    T* data() { return data_.get(); }
    const T* data() const { return data_.get(); }
    int size() const { return size_; }
    int capacity() const { return capacity_; }
    /// Keeps the memory.
    void clear() { size_ = 0; }

    /// Allocates memory for exactly this many elements. The capacity mustn't be below the size.
    void alloc(int capacity) {
        std::unique_ptr<T[]> data(new T[static_cast<std::size_t>(capacity)]);
        std::copy_n(data_.get(), size_, data.get());
        data_ = std::move(data);
        capacity_ = capacity;
    }

    /// Appends elements. Without data, makes room for them, which the caller fills.
    void cat(const T* data, int length, int = 0) {
        if (length <= 0) return;
        if (!data_ || length > capacity_ - size_) {
            alloc(length <= 800 ? size_ + 800 : size_ + length + 256);
        }
        if (data) std::copy_n(data, length, data_.get() + size_);
        size_ += length;
    }

private:
    int capacity_ = 0;
    int size_ = 0;
    std::unique_ptr<T[]> data_;
};

}  // namespace ORV
