#pragma once

#include "base/IndexMap.h"
#include "base/IntegerMap.h"
#include "grammar/GrammarPlaces.h"

namespace QEL {

/// Finds the nodes that lie between two states of a path.
class GrammarPathSearch {
public:
    /// In place of a token where none lies between.
    static constexpr unsigned int kNoToken = 0xFFFFFFFF;

    GrammarPathSearch(GrammarPlaces& places, const CompiledRules& rules)
        : places_(places), rules_(rules) {}

    /// Appends the grammar states from one machine state to another, with one token in between.
    void append(unsigned long long from, unsigned long long to, unsigned int token,
                Array<unsigned int>& path);
    /// Appends the cheapest way through an entry rule without a word. Returns its cost.
    ModelScore appendEmpty(unsigned int entry, Array<unsigned int>& path);

private:
    struct Key {
        GrammarPlace place;
        unsigned int next;  ///< The waypoint that comes next.
        bool consumed;      ///< Whether the token lies behind.
        bool split;         ///< Whether the way past the present waypoint is taken care of.

        bool operator==(const Key&) const = default;
        std::uint32_t hashCode() const {
            const std::uint64_t h =
                (place.context * 0x9E3779B97F4A7C15 + place.state) * 0xC2B2AE3D27D4EB4F + next * 4 +
                consumed * 2 + split;
            return static_cast<std::uint32_t>(h ^ h >> 32);
        }
    };
    struct FsmGrammarSetBackPointer {
        Key key;
        int parent;
        ModelScore cost;
        bool isOpen = false;  ///< What follows from it is being looked at.
    };

    unsigned int ruleStart(unsigned int state) const {
        return rules_.ruleStarts[rules_.getRuleIndex(state)];
    }

    void layWaypoints(unsigned long long from, unsigned long long to);
    ModelScore find(unsigned int token, Array<unsigned int>& path);
    void expand(int parent, const Key& key, unsigned int token);
    void open(int record);
    bool liesBehind(const GrammarPlace& place, bool consumed) const;
    unsigned long long visitOf(const GrammarPlace& place, bool consumed) const {
        return 2 * places_.positionOf(place) + consumed;
    }
    void push(const Key& key, int parent, ModelScore cost);

    GrammarPlaces& places_;
    const CompiledRules& rules_;
    Array<GrammarPlace> waypoints_;
    Array<FsmGrammarSetBackPointer> records_;
    Array<int> stack_;  ///< Records to follow, and the complements of those that are open.
    IndexMap<int, Key, ModelScore> followed_;
    /// By place the first record that is open there, or the last one that was.
    IntegerMap<int, unsigned long long, int> opened_;
};

}  // namespace QEL
