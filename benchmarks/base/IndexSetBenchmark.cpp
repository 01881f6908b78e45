/*
 * Compares IndexSet with a std::unordered_map that numbers its keys in the order of their arrival.
 * Both sets run through the same templates, once for filling and once for lookup, with 100 to
 * 1000000 keys from a fixed seed.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <unordered_map>
#include <vector>

#include "base/IndexSet.h"

namespace QEL {
namespace {

using Key = unsigned long long;

/// Numbers of states, each made of two halves, as machines do it.
std::vector<Key> keys(std::size_t n) {
    std::mt19937_64 random(1);
    std::vector<Key> keys(n);
    // The lower half stays below 5000000 and so never reaches into the upper one. Halves of 3 and
    // 7 give 3 * 4294967296 + 7 = 12884901895.
    for (Key& key : keys) key = (random() % 50000) << 32 | random() % 5000000;
    return keys;
}

/// The same functions on a standard map.
struct StandardSet {
    int put(Key key) {
        // The size before insertion becomes the number of a new key, so numbers run from 0 without
        // gaps. A key that is already there keeps its old number.
        return numbers.try_emplace(key, static_cast<int>(numbers.size())).first->second;
    }
    int getIndex(Key key) const {
        const auto found = numbers.find(key);
        return found == numbers.end() ? -1 : found->second;
    }

    std::unordered_map<Key, int> numbers;
};

using OurSet = IndexSet<int, Key>;

template <class Set>
void put(benchmark::State& state) {
    const std::vector<Key> all = keys(static_cast<std::size_t>(state.range(0)));
    for (auto _ : state) {
        // Growing and destroying the set belong to the measured time.
        Set set;
        for (Key key : all) benchmark::DoNotOptimize(set.put(key));
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(put<OurSet>)->Arg(100)->Arg(10000)->Arg(1000000);
BENCHMARK(put<StandardSet>)->Arg(100)->Arg(10000)->Arg(1000000);

/// Looks up keys of which every other one is missing.
template <class Set>
void getIndex(benchmark::State& state) {
    std::vector<Key> all = keys(static_cast<std::size_t>(state.range(0)));
    Set set;
    for (Key key : all) set.put(key);
    // Runs after the set is filled. The lower half moves to 5000000 or above, where keys() makes
    // none, so these keys are surely missing: 7 becomes 5000007.
    for (std::size_t i = 0; i < all.size(); i += 2) all[i] += 5000000;
    std::shuffle(all.begin(), all.end(), std::mt19937(2));
    for (auto _ : state) {
        for (Key key : all) benchmark::DoNotOptimize(set.getIndex(key));
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(getIndex<OurSet>)->Arg(100)->Arg(10000)->Arg(1000000);
BENCHMARK(getIndex<StandardSet>)->Arg(100)->Arg(10000)->Arg(1000000);

}  // namespace
}  // namespace QEL
