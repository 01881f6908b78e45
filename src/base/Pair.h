#pragma once

#include <compare>
#include <cstdint>

#include "base/IndexSet.h"

namespace QEL {

template <class A, class B>
struct Pair {
    A first{};
    B second{};

    std::uint32_t hashCode() const { return Type<A>::hashCode(first) ^ Type<B>::hashCode(second); }
    bool operator==(const Pair&) const = default;
    auto operator<=>(const Pair&) const = default;
};

}  // namespace QEL
