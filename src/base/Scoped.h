#pragma once

#include <utility>

namespace QEL {

/// Gives a variable another value for the length of a scope.
///
///     const Scoped<bool> quiet(isVerbose_, false);
template <class T>
class Scoped {
public:
    Scoped(T& variable, T value)
        : variable_(variable), old_(std::exchange(variable, std::move(value))) {}
    ~Scoped() { variable_ = std::move(old_); }
    Scoped(const Scoped&) = delete;
    Scoped& operator=(const Scoped&) = delete;

private:
    T& variable_;
    T old_;
};

}  // namespace QEL
