#pragma once

#include <utility>

#include "base/Array.h"
#include "base/Exception.h"

namespace QEL {

/// An array whose last element is the top.
template <class T>
class Stack : public Array<T> {
public:
    using Array<T>::Array;

    void push(T x) { this->pushBack(std::move(x)); }
    T pop() {
        if (this->empty()) throwException(NoSuchElementException(nullptr));
        T top = std::move(this->back());
        this->removeElement(this->end() - 1);
        return top;
    }
};

}  // namespace QEL
