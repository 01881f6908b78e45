#pragma once

#include <bit>
#include <cstdint>

#include "base/Array.h"
#include "base/FixedPointNumber.h"
#include "base/ObjectInputStream.h"
#include "grammar/IRule.h"
#include "grammar/ParserVocab.h"

namespace QEL {

using RuleNodeIndex = std::uint32_t;

/// A rule as an array of node words. Each has its type in the top five bits and a payload below.
/// Nodes stand before their children, and END_OF_RULE last. `alternativeTable` holds the weights
/// and the start of each alternative. The comments on types say what the payload is.
class RuleData : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleData", RefObject)

public:
    enum NodeType : std::uint32_t {
        END_OF_RULE = 0x00000000,
        RULE_COUNT_TIMES = 0x08000000,  ///< The number of copies that follow.
        RULE_TOKEN = 0x10000000,
        RULE_COUNT_AT_LEAST = 0x18000000,  ///< The node after the RULE_COUNT_ENDS of the last copy.
        RULE_TAG = 0x20000000,
        RULE_COUNT_UP_TO = 0x28000000,  ///< The node after all copies.
        RULE_NAME = 0x30000000,
        RULE_SEQUENCE = 0x40000000,      ///< The number of items.
        RULE_ALTERNATIVES = 0x50000000,  ///< Where its entry in the table starts.
        RULE_ALTERNATIVES_WEIGHTED = 0x60000000,
        RULE_ALTERNATIVE_ENDS = 0x70000000,    ///< The node after all alternatives.
        RULE_COUNT_OPTIONAL = 0x80000000,      ///< The node after the body.
        RULE_COUNT_ONCE_OR_MORE = 0x90000000,  ///< The node after the RULE_COUNT_ENDS.
        RULE_COUNT_ZERO_OR_MORE = 0xA0000000,
        RULE_COUNT_ENDS = 0xB0000000,  ///< The first node of the body.
        RULE_NAME_VOID = 0xC0000000,
        RULE_NAME_NULL = 0xD0000000,
        RULE_NAME_GARBAGE = 0xE0000000,
        /// Stands for a text that a closed vocabulary didn't take.
        LOST = 0xF8000000,
    };
    static constexpr std::uint32_t kPayload = 0x07FFFFFF;
    /// The most nodes that a rule made from a tree may have: 64 MiB.
    static constexpr std::uint32_t kMaxNodes = 1 << 24;
    /// The token that stands for any word.
    static constexpr const char* kWildcard = "%wildcard";
    /// The cost of an alternative with weight 0.
    static constexpr float kForbidden = 4194304.0f;

    static constexpr std::uint32_t typeOf(std::uint32_t word) { return word & ~kPayload; }
    static constexpr std::uint32_t payloadOf(std::uint32_t word) { return word & kPayload; }

    RuleData(const IRule* rule, CFGTokenVocab* tokens, CFGTagVocab* strings);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, CFGTokenVocab* tokens,
                                           CFGTagVocab* strings);
    static void registerClassForDeserialization() { registerReader<RuleData>(); }

    /// Turns a node into a tree. `consumed` gets the number of node words that it took.
    Ref<IRule> convertToRule(unsigned int index, unsigned int& consumed,
                             const CFGTokenVocab* tokens, const CFGTagVocab* strings) const;

    Ref<RuleData> copy() const { return new RuleData(*this); }
    /// A copy for grammars that use another vocabulary of tokens.
    Ref<RuleData> copy(const CFGTokenVocab* from, CFGTokenVocab* to) const;

    /// Appends the positions of all nodes that refer to rules, and the numbers of these rules'
    /// names.
    void getReferences(Array<unsigned int>& positions, Array<unsigned int>& names) const;
    void markUsedTokens(Array<bool>& used) const;
    void setEnabled(bool value);

    void read(ObjectInputStream* in, CFGTokenVocab* tokens, CFGTagVocab* strings);
    virtual void write(ObjectOutputStream* out, CFGTokenVocab* tokens, CFGTagVocab* strings) const;

    /// The first node from i on that isn't just a way to another node.
    RuleNodeIndex skipTrivial(RuleNodeIndex i) const;
    bool isEnd(RuleNodeIndex i) const { return typeOf(nodes[i]) == END_OF_RULE; }
    /// How many alternatives the node `head` has.
    std::uint32_t countAlternatives(RuleNodeIndex head) const {
        return alternativeTable[payloadOf(nodes[head])];
    }
    /// Where the start nodes of a head's alternatives begin in the table.
    std::uint32_t startsOf(RuleNodeIndex head) const {
        const std::uint32_t entry = payloadOf(nodes[head]);
        const bool weighted = typeOf(nodes[head]) == RULE_ALTERNATIVES_WEIGHTED;
        return entry + (weighted ? 2 + alternativeTable[entry] : 1);
    }

    Array<std::uint32_t> nodes;
    /// Has an entry for each node with alternatives: their number n; with weights the sum of these
    /// and n costs, as the bits of floats; then n start nodes.
    Array<std::uint32_t> alternativeTable;
    bool enabled = false;  ///< Whether the rule can be said. Only a public rule can be enabled.
    bool isPublic = false;
    bool isRedefined = false;  ///< Whether the rule has taken the place of another one of its name.

private:
    RuleData() = default;
    void convertFromRule(const IRule* rule, CFGTokenVocab* tokens, CFGTagVocab* strings);
    void check() const;

    class Rebuilder;
};

/// Lists the arcs that leave a node of a rule. The caller keeps the rule alive. `restart` goes to
/// another node.
struct RuleArcs {
    enum ArcKind : std::uint16_t {
        Token = 0,      ///< Consumes the token of the node.
        Reference = 1,  ///< Goes through the rule that the node names.
        Empty = 2,
    };

    bool nextArc();
    void restart(RuleNodeIndex i) {
        node = i;
        arcNumber = 0;
        moreArcs = true;
    }
    std::uint32_t word() const { return ruleData->nodes[node]; }

    const RuleData* ruleData = nullptr;
    RuleNodeIndex node = 0;
    bool moreArcs = true;
    std::uint16_t arcKind = Token;
    std::uint32_t arcNumber = 0;
    RuleNodeIndex target = 0;
    float cost = 0;

private:
    bool setArc(ArcKind kind, RuleNodeIndex to) {
        arcKind = kind;
        target = to;
        cost = 0;
        return true;
    }
};

/// `RuleArcs` that keep the rule alive themselves.
class RuleDataIterator : public RefObject, public RuleArcs {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleDataIterator", RefObject)

public:
    RuleDataIterator(const RuleData* data, RuleNodeIndex start) : holder_(data) {
        ruleData = data;
        node = start;
    }

    /// How many arcs the node has.
    unsigned int getFanOut() const;
    unsigned int skipTrivial(unsigned int i) const { return ruleData->skipTrivial(i); }
    /// The index of the alternative that starts at this node.
    unsigned int getAlternativeIndex(unsigned int start) const;

private:
    Ref<const RuleData> holder_;
};

/// Turns an alternative's cost into one for machines, at most `WORSTSCORE`.
constexpr ModelScore scoreOfRuleCost(float cost) {
    if (!(cost < RuleData::kForbidden)) return WORSTSCORE;
    return cost > 0 ? ModelScore(cost) : ModelScore::fromRaw(0);
}

inline bool RuleArcs::nextArc() {
    if (!moreArcs) return false;
    const std::uint32_t w = word();
    const std::uint32_t payload = RuleData::payloadOf(w);
    switch (RuleData::typeOf(w)) {
        case RuleData::END_OF_RULE:
        case RuleData::RULE_NAME_VOID:
            return false;
        case RuleData::RULE_TOKEN:
        case RuleData::RULE_NAME_GARBAGE:
            moreArcs = false;
            return setArc(Token, node + 1);
        case RuleData::RULE_NAME:
            moreArcs = false;
            return setArc(Reference, node + 1);
        case RuleData::RULE_COUNT_OPTIONAL:
        case RuleData::RULE_COUNT_UP_TO:
        case RuleData::RULE_COUNT_ENDS:
            if (arcNumber++ == 0) return setArc(Empty, node + 1);
            moreArcs = false;
            return setArc(Empty, payload);
        case RuleData::RULE_ALTERNATIVES:
        case RuleData::RULE_ALTERNATIVES_WEIGHTED: {
            const std::uint32_t* entry = ruleData->alternativeTable.data() + payload;
            const std::uint32_t n = entry[0];
            if (arcNumber >= n) return false;
            if (RuleData::typeOf(w) == RuleData::RULE_ALTERNATIVES) {
                return setArc(Empty, entry[1 + arcNumber++]);
            }
            setArc(Empty, entry[2 + n + arcNumber]);
            cost = std::bit_cast<float>(entry[2 + arcNumber++]);
            return true;
        }
        case RuleData::RULE_COUNT_ZERO_OR_MORE:
            moreArcs = false;
            return setArc(Empty, payload - 1);
        case RuleData::RULE_ALTERNATIVE_ENDS:
            moreArcs = false;
            return setArc(Empty, payload);
        default:
            moreArcs = false;
            return setArc(Empty, node + 1);
    }
}

}  // namespace QEL
