#include "base/IndexSet.h"

#include <algorithm>
#include <iterator>

namespace QEL {

const std::uint32_t Hash::primes_[32] = {
    1,        2,        3,        7,         13,        23,        59,         113,
    241,      503,      1019,     2039,      4091,      8179,      16369,      32749,
    65521,    131063,   262139,   524269,    1048571,   2097143,   4194287,    8388593,
    16777199, 33554393, 67108859, 134217689, 268435399, 536870879, 1073741789, 2147483629};

std::uint32_t Hash::getPrimeGreaterOrEqual(std::uint32_t n) {
    const std::uint32_t* prime = std::lower_bound(std::begin(primes_), std::end(primes_), n);
    return prime == std::end(primes_) ? primes_[31] : *prime;
}

}  // namespace QEL
