/*
 * Tests how networks of word alternatives are made from lattices, step by step and as a whole. A
 * graph with posteriors is clustered into words by `intraWordClustering`, whose arcs and
 * precedence order then feed the merging of slots; `mergeSlots` repeats that merging the slow way
 * as a reference. Further tests cover filling up slots, comparing pronunciations, handing
 * confidences to a hypothesis and storing. Arcs, `units` and the order are looked up by the same
 * number, so they must stay aligned.
 */
#include <gmock/gmock.h>

#include <map>
#include <set>

#include "SampleLattice.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "lattice/CnfNet.h"
#include "lattice/SlotMerger.h"
#include "lattice/WordClusterSet.h"

namespace QEL {
namespace {

using namespace sample;
using testing::ElementsAre;

Ref<XLattice> graphOf(Lattice& lattice, float scale) {
    const Ref<XLattice> graph(new XLattice(&lattice, 1, 1, 0, 0, 0, true));
    graph->computePosteriors(scale);
    return graph;
}

/// Returns the words of each slot with their probabilities in percent.
std::vector<std::string> slotsOf(const CnfNet& net) {
    std::vector<std::string> texts;
    for (const Ref<CnfNetNodeIterator> slot = net.begin(); !slot->isNull(); slot->next()) {
        std::string text;
        for (int k = 0; k < slot->getArcN(); ++k) {
            if (k > 0) text += ' ';
            // An empty alternative reads "-", so "-67" below means 67 percent for no word, not a
            // negative number.
            text += slot->getWord(k).utf8();
            text += std::to_string(static_cast<int>(slot->getArc(k).post * 100 + 0.5f));
        }
        texts.push_back(text);
    }
    return texts;
}

Ref<CnfNet> netOf(XLattice& graph, const Array<String>& keepFillers, bool skip, bool byDictX) {
    return new CnfNet(&graph, keepFillers, skip, byDictX);
}

TEST(CnfNet, showsWhatElseMayHaveBeenSaid) {
    const Ref<DictBase> dict = dictionary();
    // Both sentences end with "two". One of them has a pause before it.
    const Ref<Lattice> words = lattice(dict.get(), {{0, kOne, 300, 10},
                                                    {0, kOneLong, 300, 10},
                                                    {300, kTwo, 900},
                                                    {0, kThree, 290, 10},
                                                    {290, kNoise, 310},
                                                    {310, kTwo, 900}});
    const Ref<XLattice> graph = graphOf(*words, 10);
    // The three paths weigh the same, a third each. Both pronunciations of "one" add up to 67, and
    // the pause is a filler that leaves no slot of its own.
    EXPECT_THAT(slotsOf(*netOf(*graph, {}, false, false)), ElementsAre("one67 three33", "two100"));
    EXPECT_THAT(slotsOf(*netOf(*graph, {}, false, true)),
                ElementsAre("three33 one33 one33", "two100"));
    EXPECT_THAT(slotsOf(*netOf(*graph, {"uh"}, false, false)),
                ElementsAre("one67 three33", "-67 uh33", "two100"));
    // With `skip` set, "three" and "one" end up in slots of their own, and neither gets an empty
    // alternative.
    EXPECT_THAT(slotsOf(*netOf(*graph, {}, true, false)),
                ElementsAre("three33", "one67", "two100"));
    EXPECT_EQ(messageOf([&] { CnfNet(graph.get(), {"huh"}, false, false); }),
              "unknown word huh used in keepFillers");
    EXPECT_EQ(
        CnfNet(Ref<XLattice>(new XLattice(graph.get(), false)).get(), {}, false, false).getNodeN(),
        0);
}

/// Finds the slots of a `CnfNet` slowly, by comparing all pairs before each merge.
std::vector<std::vector<int>> mergeSlots(const Array<CnfNetArc>& arcs, const Dict& dict,
                                         const PrecFunc& order) {
    const auto n = static_cast<std::size_t>(arcs.size());
    std::vector<std::vector<bool>> isBefore(n, std::vector<bool>(n));
    // A slot is emptied, not erased, when it is merged away, so indices keep matching the rows of
    // `isBefore`.
    std::vector<std::vector<int>> slots(n);
    for (std::size_t i = 0; i < n; ++i) {
        slots[i] = {static_cast<int>(i)};
        for (std::size_t j = 0; j < n; ++j) {
            isBefore[i][j] = order.isSet(static_cast<int>(i), static_cast<int>(j));
        }
    }
    const auto wordSimilarity = [&](int x, int y) {
        // A fixed order of the two arcs makes the value independent of which slot is asked first,
        // down to the last bit.
        if (x > y) std::swap(x, y);
        const CnfNetArc &a = arcs[x], &b = arcs[y];
        // Frames 0 to 9 and 5 to 14 overlap by 9 - 5 = 4, which gives 2 * 4 / (9 + 9) = 0.44. A
        // positive overlap implies a positive length of both arcs, so the divisor can't be 0.
        const int overlap = std::min(a.toX, b.toX) - std::max(a.fromX, b.fromX);
        const double time =
            overlap > 0 ? 2.0 * overlap / ((a.toX - a.fromX) + (b.toX - b.fromX)) : 1e-05;
        return static_cast<float>(
            time * static_cast<double>(a.post * b.post) *
            static_cast<double>(CnfNet::wordSimilarity(dict.getPron(a.dictX), dict.getPron(b.dictX),
                                                       dict.getInstMap().get())));
    };
    const auto slotSimilarity = [&](std::size_t i, std::size_t j) {
        double sum = 0;
        for (int x : slots[i]) {
            for (int y : slots[j]) {
                // Below the starting value of `best`, so automatic punctuation never shares a slot
                // with other arcs.
                if (arcs[x].isAutoPunct != arcs[y].isAutoPunct) return -1.0f;
                sum += static_cast<double>(wordSimilarity(x, y));
            }
        }
        const auto mean =
            static_cast<float>(sum / static_cast<double>(slots[i].size() * slots[j].size()));
        // The negated comparison also catches NaN, which `phoneSimilarity` can return. The floor
        // is above 0, so even quite unlike slots merge as long as no order separates them.
        return !(mean >= 1e-5f) ? 1e-5f : mean;
    };
    while (true) {
        double best = 0;
        std::size_t first = 0, second = 0;
        for (std::size_t i = 0; i < n; ++i) {
            for (std::size_t j = i + 1; j < n; ++j) {
                if (slots[i].empty() || slots[j].empty() || isBefore[i][j] || isBefore[j][i])
                    continue;
                const auto similarity = static_cast<double>(slotSimilarity(i, j));
                // Ties go to the pair found first, the one with the lowest `i` and then the lowest
                // `j`.
                if (similarity <= best) continue;
                best = similarity;
                first = i;
                second = j;
            }
        }
        if (best == 0) break;
        std::vector<std::size_t> before, after;
        for (std::size_t k = 0; k < n; ++k) {
            if (slots[k].empty()) continue;
            // The merged slot takes over the relations of both. What comes before it now also
            // comes before what follows it: if A is before `first` and `second` is before B, A
            // must be before B, or a later merge could put A and B into one slot.
            if (isBefore[second][k]) isBefore[first][k] = true;
            if (isBefore[k][second]) isBefore[k][first] = true;
            if (isBefore[first][k]) after.push_back(k);
            if (isBefore[k][first]) before.push_back(k);
        }
        for (std::size_t x : before) {
            for (std::size_t y : after) isBefore[x][y] = true;
        }
        // Since `first` < `second`, arc `first` stays at the front and is the lowest number in the
        // slot.
        slots[first].insert(slots[first].end(), slots[second].begin(), slots[second].end());
        slots[second].clear();
    }
    std::vector<std::pair<int, std::vector<int>>> byFollowers;
    for (std::size_t i = 0; i < n; ++i) {
        if (slots[i].empty()) continue;
        int followerN = 0;
        for (std::size_t k = 0; k < n; ++k) followerN += !slots[k].empty() && isBefore[i][k];
        byFollowers.emplace_back(-followerN, slots[i]);
    }
    std::vector<std::vector<int>> result;
    // Puts the slot with the most followers first. The swap can change the order of equal counts:
    // -1a, -1b, -2 becomes -2, -1b, -1a. The result is compared exactly with that of `SlotMerger`,
    // so a stable sort can't simply take its place.
    for (std::size_t p = 0; p < byFollowers.size(); ++p) {
        std::size_t lowest = p;
        for (std::size_t q = p + 1; q < byFollowers.size(); ++q) {
            if (byFollowers[q].first < byFollowers[lowest].first) lowest = q;
        }
        std::swap(byFollowers[p], byFollowers[lowest]);
        result.push_back(byFollowers[p].second);
    }
    return result;
}

TEST(CnfNet, mergesTheMostSimilarSlotsFirst) {
    const Ref<DictBase> dict = dictionary();
    std::mt19937 random(11);
    int mergedN = 0;
    for (int round = 0; round < 150; ++round) {
        const int frameN = 20 + round % 60;
        const Ref<Lattice> words = randomLattice(random, dict.get(), frameN, 5 + round % 35);
        const Ref<XLattice> graph = graphOf(*words, 40);
        // Starts from the dictionary alone, so that the word step runs without the slot step and
        // both ways of merging get the same arcs.
        const Ref<CnfNet> net(new CnfNet(dict.get()));
        WordClusterSet set(graph.get());
        net->intraWordClustering(graph.get(), set, {"uh"});
        // Flags about one arc in eight at random to reach the case that forbids a merge.
        for (CnfNetArc& arc : net->arcs) arc.isAutoPunct = random() % 8 == 0;
        PrecFunc order;
        set.computePrecFunc(order);
        Array<Array<unsigned short>> units;
        for (const CnfNetArc& arc : net->arcs) units.pushBack(dict->getPron(arc.dictX));
        const auto expected = mergeSlots(net->arcs, *dict, order);
        std::vector<std::vector<int>> slots;
        for (const CnfNetNode& node :
             detail::SlotMerger(net->arcs, units, *dict->getInstMap(), order).run()) {
            slots.emplace_back(node.arcXs.begin(), node.arcXs.end());
        }
        ASSERT_EQ(slots, expected) << "round " << round;
        // In stored networks, the numbers of empty alternatives follow from the first word of each
        // slot.
        WordClusterSet again(graph.get());
        const Ref<CnfNet> whole(new CnfNet(dict.get()));
        whole->intraWordClustering(graph.get(), again, {"uh"});
        const int wordN = whole->arcs.size();
        whole->interWordClustering(again, false);
        std::map<int, int> emptyOf;
        for (const CnfNetNode& node : whole->nodes) {
            const auto [first, last] = std::minmax_element(node.arcXs.begin(), node.arcXs.end());
            // Numbers from `wordN` on belong to empty alternatives added by the slot step. The map
            // sorts them by first word: with `wordN` = 7 and gaps in the slots that start with
            // words 2 and 4, these must have the numbers 7 and 8.
            if (*last >= wordN) emptyOf[*first] = *last;
        }
        int next = wordN;
        for (const auto& [first, empty] : emptyOf) ASSERT_EQ(empty, next++) << "round " << round;
        mergedN += net->arcs.size() - static_cast<int>(slots.size());

        for (const std::vector<int>& slot : slots) {
            for (int x : slot) {
                for (int y : slot) {
                    if (x == y) continue;
                    set.forEachArc(set.clusters[x], [&](int a) {
                        set.forEachArc(set.clusters[y], [&](int b) {
                            // Both (x, y) and (y, x) are visited, so asking in one direction is
                            // enough. A failed assertion leaves just the inner lambda.
                            ASSERT_FALSE(graph->isPrecedent(a, b)) << "round " << round;
                        });
                    });
                }
            }
        }
        // A later slot must not have to come before an earlier one, unless the earlier one has to
        // come before it, too.
        for (std::size_t p = 0; p < slots.size(); ++p) {
            for (std::size_t q = p + 1; q < slots.size(); ++q) {
                const int earlier = slots[p][0], later = slots[q][0];
                ASSERT_TRUE(!order.isSet(later, earlier) || order.isSet(earlier, later))
                    << "round " << round;
            }
        }
    }
    EXPECT_GT(mergedN, 300);
}

TEST(CnfNet, partsLongGraphsWithoutLoss) {
    const Ref<DictBase> dict = dictionary();
    std::mt19937 random(5);
    const auto below = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
    std::vector<Arc> arcs;
    constexpr int kWordN = 700;
    for (int k = 0; k < kWordN; ++k) {
        const int fromN = k == 0 ? 1 : 3;
        const int toN = k + 1 == kWordN ? 1 : 3;
        // Joins each start with each end twice. For k = 1 and i = 5, the start is 20 + 2 * 4 = 28
        // and the end 40 + 1 * 4 = 44, both times 10. The first word has a single start and the
        // last a single end.
        for (int i = 0; i < fromN * toN * 2; ++i) {
            arcs.push_back({(k * 20 + i % fromN * 4) * 10, below(6),
                            ((k + 1) * 20 + i / fromN % toN * 4) * 10, 20 + below(60), below(9)});
        }
    }
    const Ref<XLattice> graph = graphOf(*lattice(dict.get(), arcs), 40);
    const Ref<CnfNet> net(new CnfNet(dict.get()));
    WordClusterSet set(graph.get());
    net->intraWordClustering(graph.get(), set, {"uh"});
    const int wordN = net->arcs.size();
    ASSERT_GT(wordN, 2000);
    PrecFunc order;
    set.computePrecFunc(order);
    Array<Array<unsigned short>> units;
    for (const CnfNetArc& arc : net->arcs) units.pushBack(dict->getPron(arc.dictX));
    const auto wordsOf = [&](const Array<CnfNetNode>& nodes) {
        std::vector<std::set<int>> slots;
        for (const CnfNetNode& node : nodes) {
            slots.emplace_back(node.arcXs.begin(), node.arcXs.end());
            // Drops empty alternatives, which `run` doesn't add, and forgets the order within a
            // slot; the order of the slots still counts.
            slots.back().erase(slots.back().lower_bound(wordN), slots.back().end());
        }
        return slots;
    };
    // Must come before `interWordClustering`, which appends arcs, so that `net->arcs` and `units`
    // have the same length.
    const auto atOnce =
        wordsOf(detail::SlotMerger(net->arcs, units, *dict->getInstMap(), order).run());
    net->interWordClustering(set, false);
    EXPECT_EQ(wordsOf(net->nodes), atOnce);
}

TEST(CnfNet, completesSlots) {
    const Ref<DictBase> dict = dictionary();
    const auto arc = [](int word, float post) {
        CnfNetArc result;
        result.dictX = word;
        result.post = result.conf = post;
        result.toX = 9;
        return result;
    };
    // Too little probability is filled up with an empty alternative, too much is scaled down: 0.7
    // / 1.2 = 58 percent. Equal words become one, and a rest of 0.000005 is too small for an empty
    // alternative.
    const struct {
        std::vector<CnfNetArc> words;
        std::string slot;
    } cases[] = {
        {{arc(kOne, 0.6f)}, "one60 -40"},
        {{arc(kOne, 0.5f), arc(kTwo, 0.7f)}, "two58 one42"},
        {{arc(kOne, 0.3f), arc(kOne, 0.2f)}, "one50 -50"},
        {{arc(kOne, 0.999995f)}, "one100"},
    };
    for (const auto& c : cases) {
        const Ref<CnfNet> net(new CnfNet(dict.get()));
        CnfNetNode node;
        for (const CnfNetArc& word : c.words) node.arcXs.pushBack(net->arcs.pushBack(word));
        net->complete(node);
        net->nodes.pushBack(node);
        EXPECT_THAT(slotsOf(*net), ElementsAre(c.slot));
    }
}

TEST(CnfNet, comparesWords) {
    const Ref<AbstractInstMap> units = dictionary()->getInstMap();
    const auto phones = [&](const char* p, const char* q) {
        return CnfNet::phoneSimilarity(String(p), String(q), units.get());
    };
    EXPECT_EQ(phones("p", "b"), 0.5f);
    EXPECT_EQ(phones("b", "k"), 0);
    EXPECT_EQ(phones("p", "x"), 0);
    // NaN, not 1, even for equal names; `mergeSlots` has to expect it.
    EXPECT_TRUE(std::isnan(phones("x", "x")));
    EXPECT_EQ(CnfNet::phoneSimilarity(0xFFFF, 0, units.get()), 0);
    const auto words = [&](const char* a, const char* b) {
        return CnfNet::wordSimilarity(String(a), String(b), units.get());
    };
    EXPECT_EQ(words("p b k", "p b k"), 1);
    // These values fit 1 minus the unmatched units over the units of both words: two of four here,
    // and one of three for "p b" and "b".
    EXPECT_EQ(words("b k", "k b"), 0.5f);
    EXPECT_EQ(words("b", "k"), 0);
    EXPECT_NEAR(words("p b", "b"), 1 - 1.0 / 3, 1e-6);
}

TEST(CnfNet, givesWordsTheirConfidence) {
    const Ref<DictBase> dict = dictionary();
    const Ref<XLattice> graph = graphOf(
        *lattice(dict.get(), {{0, kOne, 300, 10}, {0, kThree, 300, 10}, {300, kTwo, 900}}), 10);
    const CnfNet* net = new CnfNet(graph.get(), {}, false, false);
    const Ref<const CnfNet> owner(net);
    const Ref<Hypo> hypo(new Hypo(dict.get()));
    const auto put = [&](int word, int from, int to, bool isPunctuation = false) {
        hypo->put(word, false, from, to, ModelScore(0), ModelScore(0), 0, ModelScore(1),
                  isPunctuation);
    };
    // The graph holds "one" under another entry. It is still found, with a half, as "three" has
    // the rest.
    put(kOneLong, 0, 28);
    put(kTwo, 30, 89);
    put(kTwo, 89, 95);  // Overlaps with it in one frame.
    put(kOne, 5, 28, true);
    EXPECT_EQ(net->setHypoConfidences(hypo.get()), 2);
    std::vector<int> confidences;
    for (const HypoItem& item : hypo->items) confidences.push_back(item.confidence.raw());
    // On a scale where 256 is 1, a half may come out as 127 or 128. The punctuation at the end
    // gets 256 although its word has just a half.
    EXPECT_THAT(confidences, ElementsAre(testing::AllOf(testing::Ge(127), testing::Le(128)), 256,
                                         testing::Ge(255), 256));
    // A second dictionary from the same function is refused as well, so the same object is needed,
    // not an equal one.
    EXPECT_EQ(
        messageOf([&] { net->setHypoConfidences(Ref<Hypo>(new Hypo(dictionary().get())).get()); }),
        "CnfNet::setHypoConfidences - hypo is based on different dict.");
}

TEST(CnfNet, isStored) {
    const Ref<DictBase> dict = dictionary();
    const Ref<XLattice> graph = graphOf(
        *lattice(dict.get(),
                 {{0, kOne, 300, 4}, {0, kThree, 290, 12}, {300, kTwo, 900}, {290, kNoise, 900}}),
        10);
    const Ref<CnfNet> net(new CnfNet(graph.get(), {}, false, false));
    const auto bytesOf = [](const CnfNet& x) {
        return written([&](ObjectOutputStream* out) { x.write(out); });
    };
    const std::string bytes = bytesOf(*net);
    const Ref<CnfNet> again = CnfNet::readAndConstruct(streamOver(bytes).get(), dict.get());
    EXPECT_EQ(again->toString(), net->toString());
    EXPECT_EQ(bytesOf(*again), bytes);
    // Time 300 ends in frame 29, as ten units make a frame and `toX` is inclusive. The costs 4 and
    // 12 differ by 8, and 1 / (1 + e^(-8 / 10)) = 0.690; the posterior shown is 176 / 256, just
    // below it.
    EXPECT_EQ(
        net->begin()->begin()->toString(),
        "<CnfNetArc rank=\"0\" word=\"one\" posterior=\"0.687500\" fromX=\"0\" toX=\"29\"/>\n");
    forEachDamage(bytes, [&](const std::string& damaged) {
        const Ref<CnfNet> read =
            CnfNet::readAndConstruct(streamOver(damaged).get(), dictionary().get());
        // What can be read from damaged bytes must still stand up to use. The hypothesis takes the
        // dictionary of the network, since another would be refused.
        read->toString();
        read->setHypoConfidences(Ref<Hypo>(new Hypo(read->dict.get())).get());
    });
}

}  // namespace
}  // namespace QEL
