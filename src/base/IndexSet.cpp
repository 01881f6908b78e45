/*
 * Picks bucket counts for hash tables from a fixed list of primes, and throws the errors of the
 * index set templates from ordinary functions, so that the templates need only their declarations.
 */
#include "base/IndexSet.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "base/Exception.h"

namespace QEL {

const std::uint32_t Hash::primes_[32] = {
    1,        2,        3,        7,         13,        23,        59,         113,
    241,      503,      1019,     2039,      4091,      8179,      16369,      32749,
    65521,    131063,   262139,   524269,    1048571,   2097143,   4194287,    8388593,
    16777199, 33554393, 67108859, 134217689, 268435399, 536870879, 1073741789, 2147483629};

std::uint32_t Hash::getPrimeGreaterOrEqual(std::uint32_t n) {
    // Needs `primes_` in rising order, since this is a binary search. A set of capacity 16 asks
    // for 4 and gets 7; a capacity below 4 asks for 0 and still gets 1 bucket.
    const std::uint32_t* prime = std::lower_bound(std::begin(primes_), std::end(primes_), n);
    return prime == std::end(primes_) ? primes_[31] : *prime;
}

void detail::throwNoSuchIndex() { QEL_THROW(IndexOutOfBoundsException, nullptr); }
void detail::throwNoSuchKey() { QEL_THROW(NoSuchElementException, nullptr); }
void detail::throwIndexSetOverflow() {
    QEL_THROW(IndexOutOfBoundsException, "Index set overflow.");
}
void detail::throwKeyIsUsed(long long index) {
    QEL_THROW(IllegalArgumentException,
              "Key is already used in map (index=" + std::to_string(index) + ")");
}
void detail::throwIndexIsFree() {
    QEL_THROW(IllegalArgumentException, "Given index is not currently defined in IndexSet");
}

}  // namespace QEL
