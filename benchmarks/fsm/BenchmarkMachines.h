#pragma once

#include <random>
#include <vector>

/// The machines that both programs measure. This header is plain C++17, since OpenFst's headers
/// need that.
namespace BenchmarkMachines {

struct Arc {
    int from;
    int label;
    int cost;  ///< A raw cost: 256 stands for 1.
    int to;
};

struct Machine {
    int stateN = 0;
    std::vector<Arc> arcs;
    std::vector<int> finals;
};

/// Random words. Each has a path of its own from state 0 to state 1.
inline Machine wordList(int stateN) {
    std::mt19937 random(1);
    Machine machine;
    machine.finals = {1};
    int next = 2;
    while (next < stateN) {
        int from = 0;
        for (int length = 4 + static_cast<int>(random() % 8); length > 0; --length) {
            const int to = length == 1 ? 1 : next++;
            machine.arcs.push_back({from, 1 + static_cast<int>(random() % 26), 0, to});
            from = to;
        }
    }
    machine.stateN = next;
    return machine;
}

constexpr int kFanStateN = 100;

/// States with `arcN` arcs each. The arcs have every second label.
inline Machine fans(int arcN) {
    Machine machine;
    machine.stateN = kFanStateN;
    machine.finals = {0};
    for (int from = 0; from < kFanStateN; ++from) {
        for (int i = 0; i < arcN; ++i) {
            machine.arcs.push_back({from, 2 * i + 1, i % 50, (from + i) % kFanStateN});
        }
    }
    return machine;
}

/// A graph like that of recognised words, with a few ways from each place to the next ones.
inline Machine wordGraph(int length, int width, int labelN) {
    std::mt19937 random(2);
    Machine machine;
    machine.stateN = length + 1;
    machine.finals = {length};
    for (int from = 0; from < length; ++from) {
        for (int i = 0; i < width; ++i) {
            const int to = from + 1 + static_cast<int>(random() % 3);
            machine.arcs.push_back({from, 1 + static_cast<int>(random() % unsigned(labelN)),
                                    static_cast<int>(random() % 1000), to > length ? length : to});
        }
    }
    return machine;
}

/// A machine with cycles that accepts every label in each state, as a bigram model does.
inline Machine bigrams(int stateN, int labelN) {
    std::mt19937 random(3);
    Machine machine;
    machine.stateN = stateN;
    for (int from = 0; from < stateN; ++from) {
        machine.finals.push_back(from);
        for (int label = 1; label <= labelN; ++label) {
            machine.arcs.push_back({from, label, static_cast<int>(random() % 1000),
                                    static_cast<int>(random() % unsigned(stateN))});
        }
    }
    return machine;
}

/// States and labels to look up. Half of these labels exist in fans with so many arcs.
struct LookUp {
    int state;
    int label;
};
inline std::vector<LookUp> lookUps(int arcN) {
    std::mt19937 random(4);
    std::vector<LookUp> result(4096);
    for (LookUp& lookUp : result) {
        lookUp.state = static_cast<int>(random() % kFanStateN);
        lookUp.label = 1 + static_cast<int>(random() % unsigned(2 * arcN));
    }
    return result;
}

}  // namespace BenchmarkMachines
