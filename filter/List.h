#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "filter/String.h"

namespace filter {

/// A list for walks that insert and remove elements on their way. The elements behind the last
/// change are in a second vector, in reverse order. So such a walk moves each element only once,
/// however long the list is.
template <class T>
class List {
public:
    int count() const { return static_cast<int>(front_.size() + back_.size()); }
    bool isEmpty() const { return count() == 0; }

    T& operator[](int i) {
        const auto index = static_cast<std::size_t>(i);
        return index < front_.size() ? front_[index]
                                     : back_[back_.size() - 1 - (index - front_.size())];
    }
    const T& operator[](int i) const { return const_cast<List&>(*this)[i]; }

    void ensureCapacity(int n) { front_.reserve(static_cast<std::size_t>(n)); }
    void add(T item) { add(count(), std::move(item)); }
    void add(int index, T item) {
        split(index);
        front_.push_back(std::move(item));
    }
    void remove(int index, int n = 1) {
        split(index + n);
        front_.resize(front_.size() - static_cast<std::size_t>(n));
    }
    void clear() {
        front_.clear();
        back_.clear();
    }

private:
    void split(int index) {
        const auto size = static_cast<std::size_t>(index);
        while (front_.size() > size) {
            back_.push_back(std::move(front_.back()));
            front_.pop_back();
        }
        while (front_.size() < size) {
            front_.push_back(std::move(back_.back()));
            back_.pop_back();
        }
    }

    std::vector<T> front_;
    std::vector<T> back_;
};

inline bool contains(const List<String>& list, std::wstring_view text) {
    for (int i = 0; i < list.count(); ++i)
        if (list[i] == text) return true;
    return false;
}

}  // namespace filter
