/*
 * Flattens a rule tree into an array of 32-bit words that can be walked as a graph, and turns such
 * an array back into a tree, moves it to another token vocabulary or streams it. The constructor
 * measures the tree with `sizeOf`, then `convertFromRule` appends words in pre-order, pushing 0
 * where a jump target isn't known yet and patching it later. `read` fills the same arrays from a
 * stream and ends with `check`, because `skipTrivial` and the arcs follow indices untested.
 * `convertToRule` leaves the way back to `Rebuilder`, which tests the layout as it goes. Words
 * hold vocabulary numbers instead of texts, so a rule needs the vocabularies it was made with.
 */
#include "grammar/CompactGrammar.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "base/ObjectOutputStream.h"
#include "grammar/Rule.h"

namespace QEL {

namespace {

constexpr double kLn10 = 2.302585092994046;

// Raised while a tree is rebuilt; `read` and `check` report the same text as an IOException
// instead. Being noreturn, it can end a switch branch that has no value to return.
[[noreturn]] void throwCorrupt() {
    QEL_THROW(IllegalArgumentException, "Corrupt RuleData structure");
}

[[noreturn]] void throwIllegalRule() {
    QEL_THROW(IllegalArgumentException, "Illegal rule object.");
}

/// How many node words and table entries a tree takes.
struct Size {
    std::uint64_t nodes = 0;
    std::uint64_t entries = 0;

    // `other` has passed its own check when it comes from `sizeOf`, so it is at most 2^24 and its
    // product with a repeat count stays far inside 64 bits. Checking after each step keeps nested
    // repeats from growing past that.
    void add(const Size& other, std::uint64_t copies = 1) {
        nodes += other.nodes * copies;
        entries += other.entries * copies;
        check();
    }
    /// Repeats multiply, so a short text can ask for more than any memory holds.
    void check() const {
        if (std::max(nodes, entries) > RuleData::kMaxNodes) {
            QEL_THROW(IllegalArgumentException,
                      "Index overflow in Rule data structures: split rule in smaller sub-rules or "
                      "re-compile with RuleNodeIndex set to UInt");
        }
    }
};

/// How a repeat is stored: kinds whose bounds make no sense become the plain kind that they mean.
int storedKind(const RuleCount& count) {
    if (count.count == IRuleCount::AtLeast && count.minimum == 0) return IRuleCount::ZeroOrMore;
    if (count.count == IRuleCount::Between && count.minimum > count.maximum) {
        return IRuleCount::Times;
    }
    return count.count;
}

// Has to match `convertFromRule` word for word: a node type that gains or loses a word there needs
// the same change here. A null rule counts as one node because it is stored as RULE_NAME_NULL.
Size sizeOf(const IRule* rule) {
    if (!rule) return {1, 0};
    return visitRule(*rule,
                     RuleVisitor{
                         [](const RuleToken&) {
                             return Size{1, 0};
                         },
                         [](const RuleName&) {
                             return Size{1, 0};
                         },
                         [](const RuleTag& tag) {
                             Size size{1, 0};
                             size.add(sizeOf(tag.rule.get()));
                             return size;
                         },
                         [](const RuleSequence& sequence) {
                             Size size{1, 0};
                             for (const Ref<IRule>& r : sequence.rules) size.add(sizeOf(r.get()));
                             return size;
                         },
                         [](const RuleAlternatives& a) {
                             const auto n = static_cast<std::uint64_t>(a.rules().size());
                             const auto weights = static_cast<std::uint64_t>(a.weights().size());
                             // One head and one RULE_ALTERNATIVE_ENDS for each alternative. The
                             // table takes the number and n starts, and with weights also the sum
                             // and n costs: two weighted alternatives need 3 nodes and 6 entries,
                             // plus what their bodies take.
                             Size size{1 + n, 1 + n + (weights ? weights + 1 : 0)};
                             for (const Ref<IRule>& r : a.rules()) size.add(sizeOf(r.get()));
                             return size;
                         },
                         [](const RuleCount& count) {
                             const Size body = sizeOf(count.rule.get());
                             Size size{1, 0};
                             switch (storedKind(count)) {
                                 case IRuleCount::Optional:
                                     size.add(body);
                                     break;
                                 case IRuleCount::OnceOrMore:
                                 case IRuleCount::ZeroOrMore:
                                     // The extra word is the RULE_COUNT_ENDS behind the body.
                                     size.add({1, 0});
                                     size.add(body);
                                     break;
                                 case IRuleCount::Times:
                                     // Each copy is converted anew, so the table entries of
                                     // alternatives inside the body are multiplied as well as its
                                     // nodes.
                                     size.add(body, count.minimum);
                                     break;
                                 case IRuleCount::AtLeast:
                                     // Two more words than for Times, as the last copy is wrapped
                                     // in a loop with a head and a RULE_COUNT_ENDS.
                                     size.add({2, 0});
                                     size.add(body, count.minimum);
                                     break;
                                 default:
                                     // Each copy beyond the minimum has a RULE_COUNT_UP_TO in
                                     // front. "1 to 3" of a single token takes 1 + 2 + 3 = 6
                                     // words.
                                     size.add({std::uint64_t(count.maximum) - count.minimum, 0});
                                     size.add(body, count.maximum);
                             }
                             return size;
                         },
                         [](const IRule&) -> Size { throwIllegalRule(); },
                     });
}

/// Computes the costs of weights. Returns the sum of the weights as it is stored.
float costsOf(const Array<float>& weights, Array<std::uint32_t>& costs) {
    float sum = 0;
    double exactSum = 0;
    for (float weight : weights) {
        sum += weight;
        exactSum += static_cast<double>(weight);
    }
    const float scale = 1 / sum;
    // The sum can overflow to infinity, or be so small that its inverse does. Two weights of 3e38
    // have no finite single-precision sum, but the exact one is 6e38, so each still costs about
    // 0.301.
    const bool usable = std::isfinite(sum) && std::isfinite(scale);
    for (float weight : weights) {
        float cost = RuleData::kForbidden;
        if (weight > 0) {
            // Stored costs come from single precision, so double precision is only used where
            // single has no room.
            const float share = weight * scale;
            const double ratio = usable && share > 0 ? static_cast<double>(share)
                                                     : static_cast<double>(weight) / exactSum;
            cost = -static_cast<float>(std::log10(ratio));
        }
        costs.pushBack(std::bit_cast<std::uint32_t>(cost));
    }
    // An infinite sum would turn a forbidden alternative into infinity times 0, which is NaN, when
    // `buildAlternatives` restores the weights. With FLT_MAX they come back smaller but in the
    // same proportions.
    return std::min(sum, FLT_MAX);
}

}  // namespace

RuleData::RuleData(const IRule* rule, CFGTokenVocab* tokens, CFGTagVocab* strings) {
    // Starts at one word for END_OF_RULE. Measuring first also refuses a rule that is too large
    // before any word is written, so that node indices fit the 27 bits of a payload.
    Size size{1, 0};
    size.add(sizeOf(rule));
    nodes.ensureCapacity(size.nodes);
    if (size.entries) alternativeTable.ensureCapacity(size.entries);
    convertFromRule(rule, tokens, strings);
    nodes.pushBack(END_OF_RULE);
}

// Appends the words of one subtree. Positions are kept as indices, not as pointers or references,
// because converting a child can grow both arrays.
void RuleData::convertFromRule(const IRule* rule, CFGTokenVocab* tokens, CFGTagVocab* strings) {
    const auto next = [this] { return static_cast<std::uint32_t>(nodes.size()); };
    const auto convert = [&](const Ref<IRule>& r) { convertFromRule(r.get(), tokens, strings); };
    if (!rule) {
        // The node above needs a node below it, even an empty one.
        nodes.pushBack(RULE_NAME_NULL);
        return;
    }
    visitRule(
        *rule,
        RuleVisitor{
            [&](const RuleToken& token) { nodes.pushBack(RULE_TOKEN | tokens->enter(token.text)); },
            [&](const RuleName& reference) {
                const String name = reference.getRuleName();
                // These three names are matched exactly and get node types of their own, so
                // `getReferences` doesn't report them. GARBAGE carries the wildcard's token
                // number, which lets the arcs treat it like a token.
                if (name == "NULL") {
                    nodes.pushBack(RULE_NAME_NULL);
                } else if (name == "VOID") {
                    nodes.pushBack(RULE_NAME_VOID);
                } else if (name == "GARBAGE") {
                    nodes.pushBack(RULE_NAME_GARBAGE | tokens->enter(kWildcard));
                } else {
                    nodes.pushBack(RULE_NAME | strings->enter(name));
                }
            },
            [&](const RuleTag& tag) {
                nodes.pushBack(RULE_TAG | strings->enter(tag.tag.isNull() ? String("") : tag.tag));
                convert(tag.rule);
            },
            [&](const RuleSequence& sequence) {
                nodes.pushBack(RULE_SEQUENCE | static_cast<std::uint32_t>(sequence.rules.size()));
                for (const Ref<IRule>& r : sequence.rules) convert(r);
            },
            [&](const RuleAlternatives& alternatives) {
                // Two tokens at the start of a rule become: 0 head, 1 token, 2 end, 3 token, 4
                // end, with both ends pointing to 5. The table holds 2, 1, 3: the number and the
                // two starts.
                const int n = alternatives.rules().size();
                const Array<float>& weights = alternatives.weights();
                nodes.pushBack((weights.empty() ? RULE_ALTERNATIVES : RULE_ALTERNATIVES_WEIGHTED) |
                               static_cast<std::uint32_t>(alternativeTable.size()));
                alternativeTable.pushBack(static_cast<std::uint32_t>(n));
                if (!weights.empty()) {
                    // The sum stands before the costs but is known only after them, so its slot is
                    // reserved first. The right side of the assignment runs before the left, so
                    // the slot is looked up after `costsOf` has grown the table.
                    const int sum = alternativeTable.pushBack(0);
                    alternativeTable[sum] =
                        std::bit_cast<std::uint32_t>(costsOf(weights, alternativeTable));
                }
                const int starts = alternativeTable.size();
                // Reserves the start slots before any child is converted, since nested
                // alternatives append their own entries and would otherwise end up between these
                // starts.
                alternativeTable.resize_(starts + n, 0);
                for (int i = 0; i < n; ++i) {
                    alternativeTable[starts + i] = next();
                    convert(alternatives.rules()[i]);
                    nodes.pushBack(0);
                }
                // The end of an alternative is the word just before the next one starts, or the
                // last word written for the last alternative. With starts 1 and 3 and the next
                // free node 5, this patches nodes 2 and 4.
                for (int i = 1; i <= n; ++i) {
                    const std::uint32_t end = i < n ? alternativeTable[starts + i] : next();
                    nodes[end - 1] = RULE_ALTERNATIVE_ENDS | next();
                }
            },
            [&](const RuleCount& count) {
                // A loop around one token at node 0 becomes: 0 head pointing to 3, 1 token, 2
                // RULE_COUNT_ENDS pointing back to 1. The head can be patched only once the end is
                // written, as its payload is the node behind it.
                const auto loop = [&](std::uint32_t type) {
                    const int head = nodes.pushBack(0);
                    convert(count.rule);
                    nodes.pushBack(RULE_COUNT_ENDS | static_cast<std::uint32_t>(head + 1));
                    nodes[head] = type | next();
                };
                switch (storedKind(count)) {
                    case IRuleCount::Optional: {
                        const int head = nodes.pushBack(0);
                        convert(count.rule);
                        nodes[head] = RULE_COUNT_OPTIONAL | next();
                        break;
                    }
                    case IRuleCount::OnceOrMore:
                        loop(RULE_COUNT_ONCE_OR_MORE);
                        break;
                    case IRuleCount::ZeroOrMore:
                        loop(RULE_COUNT_ZERO_OR_MORE);
                        break;
                    case IRuleCount::Times:
                        // With a minimum of 0 this word stands alone and the body is dropped, so
                        // such a rule is rebuilt without one.
                        nodes.pushBack(RULE_COUNT_TIMES | count.minimum);
                        for (int i = 0; i < count.minimum; ++i) convert(count.rule);
                        break;
                    case IRuleCount::AtLeast:
                        nodes.pushBack(RULE_COUNT_TIMES | count.minimum);
                        // One copy fewer than the minimum, because the body of the loop is the
                        // last required one. "At least 2" of a token becomes: 0 head with 2, 1
                        // token, 2 RULE_COUNT_AT_LEAST pointing to 5, 3 token, 4 RULE_COUNT_ENDS
                        // pointing to 3.
                        for (int i = 1; i < count.minimum; ++i) convert(count.rule);
                        loop(RULE_COUNT_AT_LEAST);
                        break;
                    default: {
                        nodes.pushBack(RULE_COUNT_TIMES | count.maximum);
                        for (int i = 0; i < count.minimum; ++i) convert(count.rule);
                        Array<int> heads;
                        for (int i = count.minimum; i < count.maximum; ++i) {
                            heads.pushBack(nodes.pushBack(0));
                            convert(count.rule);
                        }
                        // Leaving at one optional copy skips the later ones too, so these heads
                        // share one target. For "1 to 3" of a token at node 0, the heads at 2 and
                        // 4 both point to 6.
                        for (int head : heads) nodes[head] = RULE_COUNT_UP_TO | next();
                    }
                }
            },
            [](const IRule&) { throwIllegalRule(); },
        });
}

/// Builds trees from node words, which may come from a damaged file.
class RuleData::Rebuilder {
public:
    Rebuilder(const RuleData& data, const CFGTokenVocab* tokens, const CFGTagVocab* strings)
        : data_(data), tokens_(tokens), strings_(strings) {}

    /// The tree at `next`, which moves behind it.
    Ref<IRule> build() {
        // Limits recursion, so that deeply nested words end in an exception instead of a stack
        // overflow. A throw leaves `depth_` raised, which does no harm as `convertToRule` makes a
        // new Rebuilder for each call.
        if (depth_ == kMaxRuleDepth) throwCorrupt();
        ++depth_;
        const Ref<IRule> rule = build_();
        --depth_;
        return rule;
    }

    RuleNodeIndex next = 0;

private:
    std::uint32_t wordAt(RuleNodeIndex i) const {
        if (i >= static_cast<std::uint32_t>(data_.nodes.size())) throwCorrupt();
        return data_.nodes[i];
    }

    Ref<IRule> build_() {
        const RuleNodeIndex head = next;
        const std::uint32_t word = wordAt(next++);
        const std::uint32_t payload = payloadOf(word);
        switch (typeOf(word)) {
            case RULE_TOKEN:
                return new RuleToken(tokens_->getWord(payload));
            case RULE_NAME:
                return new RuleName(strings_->getWord(payload));
            case RULE_NAME_NULL:
                return new RuleName("NULL");
            case RULE_NAME_VOID:
                return new RuleName("VOID");
            case RULE_NAME_GARBAGE:
                return new RuleName("GARBAGE");
            case RULE_TAG: {
                const String tag = strings_->getWord(payload);
                // The temporary reference from `build` lives until the end of the full expression,
                // so the body stays alive while the new node takes it over.
                return new RuleTag(build().get(), tag);
            }
            case RULE_SEQUENCE: {
                Array<Ref<IRule>> rules;
                // A damaged count can't run on for long: each item takes at least one word, and
                // `wordAt` throws at the end of the array.
                for (std::uint32_t i = 0; i < payload; ++i) rules.pushBack(build());
                return new RuleSequence(std::move(rules));
            }
            case RULE_ALTERNATIVES:
            case RULE_ALTERNATIVES_WEIGHTED:
                return buildAlternatives(head);
            case RULE_COUNT_OPTIONAL:
                return new RuleCount(build().get(), IRuleCount::Optional);
            case RULE_COUNT_ONCE_OR_MORE:
                return buildLoop(IRuleCount::OnceOrMore);
            case RULE_COUNT_ZERO_OR_MORE:
                return buildLoop(IRuleCount::ZeroOrMore);
            case RULE_COUNT_TIMES:
                return buildCopies(payload & 0xFFFF);
            // Also catches RULE_COUNT_UP_TO, RULE_COUNT_AT_LEAST and the end markers, which have
            // no meaning as the first word of a tree. `buildCopies` and the other builders step
            // over them themselves.
            default:
                throwCorrupt();
        }
    }

    Ref<IRule> buildLoop(IRuleCount::Kind kind) {
        const Ref<IRule> body = build();
        ++next;  // RULE_COUNT_ENDS
        return new RuleCount(body.get(), kind);
    }

    Ref<IRule> buildAlternatives(RuleNodeIndex head) {
        const std::uint32_t* table = data_.alternativeTable.data();
        const std::uint32_t n = data_.countAlternatives(head);
        const std::uint32_t starts = data_.startsOf(head);
        Array<Ref<IRule>> rules;
        for (std::uint32_t i = 0; i < n; ++i) {
            // Alternatives that share nodes would multiply the tree without limit.
            if (table[starts + i] != next) throwCorrupt();
            rules.pushBack(build());
            ++next;  // RULE_ALTERNATIVE_ENDS
        }
        if (typeOf(data_.nodes[head]) == RULE_ALTERNATIVES) {
            return new RuleAlternatives(std::move(rules));
        }
        const std::uint32_t* entry = table + payloadOf(data_.nodes[head]);
        const float sum = std::bit_cast<float>(entry[1]);
        Array<float> weights;
        for (std::uint32_t i = 0; i < n; ++i) {
            const auto cost = static_cast<double>(std::bit_cast<float>(entry[2 + i]));
            // Undoes `costsOf`: with the sum 4, a cost of 0.602 gives 4 * 0.25, so about 1. For
            // `kForbidden` the exponential underflows to 0, which restores the weight 0.
            weights.pushBack(sum * static_cast<float>(std::exp(-cost * kLn10)));
        }
        return new RuleAlternatives(std::move(rules), weights);
    }

    // Builds the body from the first copy and skips the others by its length without comparing
    // them. Required copies come first, then optional ones; an open-ended copy must be the last. A
    // body can't be mistaken for one of these heads, since a nested repeat starts with its own
    // RULE_COUNT_TIMES.
    Ref<IRule> buildCopies(std::uint32_t n) {
        Ref<IRule> body;
        RuleNodeIndex length = 0;
        std::uint32_t optional = 0;
        bool openEnded = false;
        for (std::uint32_t i = 0; i < n; ++i) {
            const std::uint32_t type = typeOf(wordAt(next));
            if (openEnded) throwCorrupt();
            if (type == RULE_COUNT_UP_TO) {
                ++optional;
                ++next;
            } else if (optional) {
                throwCorrupt();
            } else if (type == RULE_COUNT_AT_LEAST) {
                openEnded = true;
                ++next;
            }
            if (body) {
                next += length;
            } else {
                const RuleNodeIndex start = next;
                body = build();
                length = next - start;
            }
            if (openEnded) ++next;  // RULE_COUNT_ENDS
            // Called only for its range check, because skipping by `length` looks at no word. It
            // stops a damaged number of copies from moving `next` past the array.
            wordAt(next);
        }
        const auto times = static_cast<unsigned short>(n);
        if (openEnded) return new RuleCount(body.get(), IRuleCount::AtLeast, times);
        if (!optional) return new RuleCount(body.get(), IRuleCount::Times, times);
        // "1 to 3" is read as three copies with two RULE_COUNT_UP_TO heads, which gives 3 - 2 = 1
        // as the minimum. Equal bounds leave no such heads and come back as Times.
        return new RuleCount(body.get(), IRuleCount::Between,
                             static_cast<unsigned short>(n - optional), times);
    }

    const RuleData& data_;
    const CFGTokenVocab* tokens_;
    const CFGTagVocab* strings_;
    int depth_ = 0;
};

Ref<IRule> RuleData::convertToRule(unsigned int index, unsigned int& consumed,
                                   const CFGTokenVocab* tokens, const CFGTagVocab* strings) const {
    Rebuilder rebuilder(*this, tokens, strings);
    rebuilder.next = index;
    const Ref<IRule> rule = rebuilder.build();
    // Counts the words of the subtree only. For index 0 that leaves out the closing END_OF_RULE.
    // If building throws, `consumed` stays as it was.
    consumed = rebuilder.next - index;
    return rule;
}

Ref<RuleData> RuleData::copy(const CFGTokenVocab* from, CFGTokenVocab* to) const {
    const Ref<RuleData> result = copy();
    // Only payloads change, so jump targets and the table stay valid. Tags and rule names keep
    // their numbers, which belong to the vocabulary of strings.
    for (std::uint32_t& word : result->nodes) {
        if (typeOf(word) == RULE_TOKEN) {
            word = RULE_TOKEN | to->texts.put(from->getWord(payloadOf(word)));
        } else if (typeOf(word) == RULE_NAME_GARBAGE) {
            word = RULE_NAME_GARBAGE | to->texts.put(kWildcard);
        }
    }
    return result;
}

void RuleData::getReferences(Array<unsigned int>& positions, Array<unsigned int>& names) const {
    // Reports each occurrence, so a name inside a body that is stored three times appears three
    // times.
    for (int i = 0; i < nodes.size(); ++i) {
        if (typeOf(nodes[i]) != RULE_NAME) continue;
        positions.pushBack(static_cast<unsigned int>(i));
        names.pushBack(payloadOf(nodes[i]));
    }
}

void RuleData::markUsedTokens(Array<bool>& used) const {
    for (std::uint32_t word : nodes) {
        const std::uint32_t type = typeOf(word);
        if (type != RULE_TOKEN && type != RULE_NAME_GARBAGE) continue;
        // Numbers beyond the end of `used` are skipped. Entries are only ever set here, so one
        // array can collect the tokens of several rules.
        if (payloadOf(word) < static_cast<std::uint32_t>(used.size())) used[payloadOf(word)] = true;
    }
}

void RuleData::setEnabled(bool value) {
    // Applies to disabling too: a rule that isn't public throws for either value.
    if (!isPublic) {
        QEL_THROW(IllegalArgumentException,
                  "Rule::setEnabled given rule is not public, i.e. cannot be enabled.");
    }
    enabled = value;
}

// Follows nodes that have a single empty arc, and stops at tokens, names, branches and the end.
// Each step moves forward, which `check` ensures for the jumps, so the loop ends at END_OF_RULE at
// the latest.
RuleNodeIndex RuleData::skipTrivial(RuleNodeIndex i) const {
    for (;;) {
        const std::uint32_t word = nodes[i];
        switch (typeOf(word)) {
            case RULE_SEQUENCE:
            case RULE_COUNT_TIMES:
            case RULE_COUNT_AT_LEAST:
            case RULE_TAG:
            case RULE_COUNT_ONCE_OR_MORE:
            case RULE_NAME_NULL:
                ++i;
                break;
            case RULE_ALTERNATIVE_ENDS:
                i = payloadOf(word);
                break;
            case RULE_COUNT_ZERO_OR_MORE:
                // The result is the RULE_COUNT_ENDS of the loop, where the walk branches: on past
                // the loop or back into the body. Going to `i + 1` instead would force one pass
                // through the body.
                return payloadOf(word) - 1;
            default:
                return i;
        }
    }
}

// version, flags, number of words and of table entries, words with what belongs to them
void RuleData::write(ObjectOutputStream* out, CFGTokenVocab* tokens, CFGTagVocab* strings) const {
    out->write(0);
    out->write(enabled);
    out->write(isPublic);
    out->write(nodes.size());
    out->write(alternativeTable.size());
    for (int i = 0; i < nodes.size(); ++i) {
        const std::uint32_t word = nodes[i];
        const std::uint32_t type = typeOf(word);
        // Tokens, tags and names are written as a type and a text, so that a reader can enter them
        // into vocabularies with other numbers.
        if (type == RULE_TOKEN) {
            out->write(type);
            out->write(tokens->getWord(payloadOf(word)));
        } else if (type == RULE_TAG || type == RULE_NAME) {
            out->write(type);
            out->write(strings->getWord(payloadOf(word)));
        } else {
            // The payload of a head with alternatives is written but replaced in `read`, which
            // appends the entry to its own table. The starts inside the entry stay right because
            // the number and order of words don't change.
            out->write(word);
            if (type != RULE_ALTERNATIVES && type != RULE_ALTERNATIVES_WEIGHTED) continue;
            const auto head = static_cast<RuleNodeIndex>(i);
            const std::uint32_t end = startsOf(head) + countAlternatives(head);
            for (std::uint32_t k = payloadOf(word); k < end; ++k) out->write(alternativeTable[k]);
        }
    }
}

void RuleData::read(ObjectInputStream* in, CFGTokenVocab* tokens, CFGTagVocab* strings) {
    in->readInt();
    enabled = in->readBoolean();
    isPublic = in->readBoolean();
    const int nodeCount = in->readCount();
    // The table size must be taken from the stream, but isn't needed: the table grows as heads are
    // met.
    in->readCount();
    nodes.removeAllElements();
    alternativeTable.removeAllElements();
    const auto convert = [&](int item) -> std::uint32_t {
        const auto word = static_cast<std::uint32_t>(item);
        switch (typeOf(word)) {
            case RULE_TOKEN:
                return RULE_TOKEN | tokens->texts.put(in->readString());
            case RULE_NAME_GARBAGE:
                // The number in the stream belongs to the writer's vocabulary, so the wildcard is
                // entered again; no text follows the word.
                return RULE_NAME_GARBAGE | tokens->texts.put(kWildcard);
            case RULE_TAG:
            case RULE_NAME:
                return typeOf(word) | strings->texts.put(in->readString());
            case RULE_ALTERNATIVES:
            case RULE_ALTERNATIVES_WEIGHTED: {
                const auto entry = static_cast<std::uint32_t>(alternativeTable.size());
                const int n = in->readInt();
                // Each alternative needs at least one node and the head is another, so n has to be
                // below the number of nodes. The entry's position must also fit a payload.
                if (n < 0 || n >= nodeCount || entry > kPayload) {
                    QEL_THROW(IOException, "Corrupt RuleData structure");
                }
                alternativeTable.pushBack(static_cast<std::uint32_t>(n));
                const bool weighted = typeOf(word) == RULE_ALTERNATIVES_WEIGHTED;
                // After the number come n starts, and with weights also the sum and n costs: 5
                // more entries for two weighted alternatives. The long long factor keeps doubling
                // a large n from overflowing.
                readElements(in, alternativeTable, weighted ? 2LL * n + 1 : n);
                return typeOf(word) | entry;
            }
            default:
                return word;
        }
    };
    readElements<int>(in, nodes, nodeCount, convert);
    nodes.minimizeCapacity();
    alternativeTable.minimizeCapacity();
    // Has to wait until both arrays are complete, since jumps point forward to nodes that weren't
    // read yet.
    check();
}

/// Refuses damaged rules: the walkers follow payloads and start nodes without a look.
void RuleData::check() const {
    const auto n = static_cast<std::uint32_t>(nodes.size());
    const auto require = [](bool condition) {
        if (!condition) QEL_THROW(IOException, "Corrupt RuleData structure");
    };
    // The END_OF_RULE at the back has no arcs, which lets walkers step to the next node from any
    // earlier one without leaving the array.
    require(n > 0 && n <= kPayload && nodes[n - 1] == END_OF_RULE);
    for (std::uint32_t i = 0; i < n; ++i) {
        const std::uint32_t payload = payloadOf(nodes[i]);
        switch (typeOf(nodes[i])) {
            case RULE_COUNT_ZERO_OR_MORE:
                // The arcs and `skipTrivial` go to the payload minus 1, so that node has to be the
                // end of a loop.
                require(payload > i && payload < n &&
                        typeOf(nodes[payload - 1]) == RULE_COUNT_ENDS);
                break;
            case RULE_COUNT_OPTIONAL:
            case RULE_COUNT_UP_TO:
            case RULE_COUNT_AT_LEAST:
            case RULE_COUNT_ONCE_OR_MORE:
            case RULE_ALTERNATIVE_ENDS:
                // These jumps must go forward. That leaves RULE_COUNT_ENDS as the only way back,
                // and `skipTrivial` stops there, so it can't circle.
                require(payload > i && payload < n);
                break;
            case RULE_COUNT_ENDS:
                require(payload >= 1 && payload <= i);
                break;
            case RULE_ALTERNATIVES:
            case RULE_ALTERNATIVES_WEIGHTED: {
                const std::uint32_t* starts = alternativeTable.data() + startsOf(i);
                for (std::uint32_t k = 0; k < countAlternatives(i); ++k) {
                    require(starts[k] < n);
                    // The first alternative follows its head, and each later one follows the end
                    // of another. Rising starts are also what the binary search in
                    // `getAlternativeIndex` relies on.
                    require(k == 0 ? starts[k] == i + 1
                                   : starts[k] > starts[k - 1] &&
                                         typeOf(nodes[starts[k] - 1]) == RULE_ALTERNATIVE_ENDS);
                }
                break;
            }
            default:
                break;
        }
    }
}

Ref<RefObject> RuleData::readAndConstruct(ObjectInputStream* in, CFGTokenVocab* tokens,
                                          CFGTagVocab* strings) {
    // Held by a reference from the start, so the object is released if `read` throws.
    const Ref<RuleData> rule(new RuleData);
    rule->read(in, tokens, strings);
    return rule;
}

// Has to agree with the number of arcs that `nextArc` delivers. RULE_COUNT_ZERO_OR_MORE counts as
// 1 because its only arc leads to the RULE_COUNT_ENDS, which has the two choices.
unsigned int RuleDataIterator::getFanOut() const {
    switch (RuleData::typeOf(word())) {
        case RuleData::END_OF_RULE:
        case RuleData::RULE_NAME_VOID:
            return 0;
        case RuleData::RULE_COUNT_OPTIONAL:
        case RuleData::RULE_COUNT_UP_TO:
        case RuleData::RULE_COUNT_ENDS:
            return 2;
        case RuleData::RULE_ALTERNATIVES:
        case RuleData::RULE_ALTERNATIVES_WEIGHTED:
            return ruleData->countAlternatives(node);
        default:
            return 1;
    }
}

unsigned int RuleDataIterator::getAlternativeIndex(unsigned int start) const {
    const std::uint32_t type = RuleData::typeOf(word());
    if (type != RuleData::RULE_ALTERNATIVES && type != RuleData::RULE_ALTERNATIVES_WEIGHTED) {
        QEL_THROW(IllegalStateException, "Expected RuleAlternatives");
    }
    const std::uint32_t* starts = ruleData->alternativeTable.data() + ruleData->startsOf(node);
    const std::uint32_t n = ruleData->countAlternatives(node);
    // With starts 1 and 3, a start of 3 gives index 1. A node that starts no alternative isn't
    // refused: 2 also gives 1, and 4 gives 2, the number of alternatives.
    return static_cast<unsigned int>(std::lower_bound(starts, starts + n, start) - starts);
}

}  // namespace QEL
