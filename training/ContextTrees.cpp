/*
 * Builds a decision tree for each state of each phone but silence, and finds the model of a
 * triphone in them. The lexicon is first turned into weighted triphones, and each of these points
 * to a state of the public model. Trees then grow together: whichever leaf of any tree gains most
 * from a question is split next, until there are enough models or nothing gains. The final leaves
 * become the models, ordered by tree, with silence behind them. Looking up a model relies on that
 * order and on the numbers written into the leaves.
 */
#include "training/ContextTrees.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <queue>

namespace training {

namespace {

/// Classes of similar phones.
const std::vector<std::string> kClasses = {
    "AA AE AH AO AW AY EH ER EY IH IY OW OY UH UW",
    "B CH D DH F G HH JH K L M N NG P R S SH T TH V W Y Z ZH",
    "B D G K P T",
    "B D G",
    "K P T",
    "CH DH F HH JH S SH TH V Z ZH",
    "DH V Z ZH JH",
    "CH F HH S SH TH",
    "CH JH SH ZH",
    "S Z SH ZH CH JH",
    "S Z",
    "M N NG",
    "L R W Y",
    "L R",
    "W Y",
    "L R ER",
    "AE EH EY IH IY",
    "AA AO OW OY UH UW",
    "AH ER",
    "IH IY UH UW",
    "AH EH ER EY OW",
    "AA AE AO AW AY",
    "AW AY EY OW OY",
    "AO OW OY UH UW W",
    "B F M P V W",
    "D L N S T Z",
    "DH TH",
    "G K NG",
    "IY Y EY AY OY",
    "UW OW AW W",
    "D T N",
};

/// How often a word has silence before or behind it.
constexpr double kSilenceShare = 0.35;
/// How much of all speech is silence.
constexpr double kSilenceFrames = 0.2;
/// How long the states of silence last in the public model, in relation to each other.
constexpr std::array<double, PublicModel::kStateN> kSilenceStates{12, 8, 6};

/// How often a phone occurs between certain neighbours, if each word of the lexicon is said once.
/// The pronunciations of a word share its count.
struct Occurrence {
    Triphone triphone;
    double n;
};

// The result is indexed by phone. Words are taken to follow each other independently, so an open
// edge of a word meets each phone in proportion to how often words end or begin with it. Silence
// must have the highest phone number.
std::vector<std::vector<Occurrence>> countTriphones(const Lexicon& lexicon) {
    const auto phoneN = static_cast<std::size_t>(lexicon.phoneN());
    const int silence = lexicon.silence();
    std::vector<double> begins(phoneN), ends(phoneN);
    for (const auto& [word, prons] : lexicon.words) {
        for (const std::vector<int>& pron : prons) {
            // A pronunciation must not be empty. With two pronunciations, each adds 0.5, so that a
            // word counts 1 in total.
            begins[std::size_t(pron.front())] += 1.0 / double(prons.size());
            ends[std::size_t(pron.back())] += 1.0 / double(prons.size());
        }
    }
    for (auto* edge : {&begins, &ends}) {
        // Turns counts into shares that add up to 1 together with silence. If 2 of 10 words begin
        // with a phone, its share is 2 * 0.65 / 10 = 0.13.
        for (double& n : *edge) n *= (1 - kSilenceShare) / double(lexicon.words.size());
        edge->back() = kSilenceShare;
    }

    // The key consists of place, phone and both neighbours. At the edges of a word, the neighbour
    // is taken to be silence at first.
    std::map<std::array<int, 4>, double> inWords;
    for (const auto& [word, prons] : lexicon.words) {
        for (const std::vector<int>& pron : prons) {
            for (std::size_t i = 0; i < pron.size(); ++i) {
                const Place place = placeOf(i, pron.size());
                inWords[{pron[i], place, i > 0 ? pron[i - 1] : silence,
                         i + 1 < pron.size() ? pron[i + 1] : silence}] +=
                    1.0 / double(prons.size());
            }
        }
    }
    std::vector<std::vector<Occurrence>> all(phoneN);
    for (const auto& [key, n] : inWords) {
        const auto [phone, place, left, right] = key;
        const bool isFirst = place == kFirst || place == kOnly;
        const bool isLast = place == kLast || place == kOnly;
        // An open edge runs through all phones including silence, a neighbour inside the word
        // through just one round.
        for (int l = isFirst ? 0 : left; l <= (isFirst ? silence : left); ++l) {
            for (int r = isLast ? 0 : right; r <= (isLast ? silence : right); ++r) {
                // For a word of a single phone both edges are open. With shares of 0.13 on the
                // left and 0.35 on the right, a count of 1 becomes 0.0455.
                const double share =
                    (isFirst ? ends[std::size_t(l)] : 1) * (isLast ? begins[std::size_t(r)] : 1);
                if (share > 0) {
                    all[std::size_t(phone)].push_back({{l, phone, r, Place(place)}, n * share});
                }
            }
        }
    }
    return all;
}

// Bit v of `values` is set if the value v, a phone or a place, answers yes.
struct Question {
    TreeNode::Question about;
    std::uint64_t values;
};

// Phones are bits of a 64-bit number, so their numbers must stay below 64.
std::vector<Question> makeQuestions(const Lexicon& lexicon) {
    std::vector<Question> questions;
    const auto ask = [&](std::uint64_t phones) {
        questions.push_back({TreeNode::kLeft, phones});
        questions.push_back({TreeNode::kRight, phones});
    };
    for (const std::string& names : kClasses) {
        std::uint64_t phones = 0;
        for (int p = 0; p < lexicon.phoneN(); ++p) {
            // The spaces make whole names match: without them, S would also be found in SH.
            if ((" " + names + " ").find(" " + lexicon.phones[std::size_t(p)] + " ") !=
                std::string::npos) {
                phones |= std::uint64_t{1} << p;
            }
        }
        ask(phones);
    }
    for (int p = 0; p < lexicon.phoneN(); ++p) ask(std::uint64_t{1} << p);
    // The last two ask whether the phone begins or ends a word at all, which a phone that is the
    // whole word does as well.
    for (int places : {1 << kInside, 1 << kFirst, 1 << kLast, 1 << kOnly, 1 << kFirst | 1 << kOnly,
                       1 << kLast | 1 << kOnly}) {
        questions.push_back({TreeNode::kPlace, std::uint64_t(places)});
    }
    return questions;
}

int valueOf(const Triphone& t, TreeNode::Question about) {
    switch (about) {
        case TreeNode::kLeft:
            return t.left;
        case TreeNode::kRight:
            return t.right;
        default:
            return t.place;
    }
}

// The logarithm of how well one Gaussian with independent dimensions fits its own data. Terms that
// depend on `n` alone are left out: they cancel when a whole is compared with its two parts.
double likelihood(const Moments& moments) {
    double logs = 0;
    for (std::size_t d = 0; d < kWholeDimN; ++d) logs += std::log(moments.variance(d));
    return -0.5 * moments.n * logs;
}

/// A leaf of a tree, which may be replaced by a question.
struct Leaf {
    struct Member {
        Triphone triphone;
        double n;
        int state;
    };

    std::size_t tree;
    int node;
    std::vector<Member> members;
    double frameN() const {
        return std::accumulate(members.begin(), members.end(), 0.0,
                               [](double n, const Member& m) { return n + m.n; });
    }

    // Stays 0 if no question improves the fit, and the leaf is then never split.
    double gain = 0;
    Question best{};
};

// Expects a leaf whose gain is still 0, since only greater gains replace it. Of equal gains the
// first question wins.
void findQuestion(Leaf& leaf, const std::vector<Question>& questions,
                  const std::vector<Moments>& states) {
    // The sums for each value come first, since there are many questions but few values.
    std::array<std::map<int, Moments>, 3> byValue;
    Moments all;
    for (const Leaf::Member& m : leaf.members) {
        const Moments& moments = states[std::size_t(m.state)];
        all.add(moments, m.n);
        for (auto about : {TreeNode::kLeft, TreeNode::kPlace, TreeNode::kRight}) {
            // The kinds of question run from -1 to 1, hence the shift to 0 to 2.
            byValue[std::size_t(about + 1)][valueOf(m.triphone, about)].add(moments, m.n);
        }
    }
    const double before = likelihood(all);
    for (const Question& question : questions) {
        Moments yes;
        Moments no;
        for (const auto& [value, moments] : byValue[std::size_t(question.about + 1)]) {
            (question.values >> value & 1 ? yes : no).add(moments, 1);
        }
        // A question that all members answer alike splits nothing, and an empty side has no
        // variance.
        if (yes.n == 0 || no.n == 0) continue;
        const double gain = likelihood(yes) + likelihood(no) - before;
        if (gain <= leaf.gain) continue;
        leaf.gain = gain;
        leaf.best = question;
    }
}

}  // namespace

ContextTrees::ContextTrees(const PublicModel& source, const Lexicon& lexicon, int modelN)
    : silence_(lexicon.silence()) {
    std::vector<Moments> states;
    for (int s = 0; s < source.getStateN(); ++s) states.push_back(source.momentsOf(s));

    std::vector<Leaf> leaves;
    const std::vector<std::vector<Occurrence>> occurrences = countTriphones(lexicon);
    for (int p = 0; p < silence_; ++p) {
        for (int s = 0; s < kStateN; ++s) {
            Leaf& leaf = leaves.emplace_back();
            // Leaves start in the order of phone * kStateN + state, the same index that `treeOf`
            // computes.
            leaf.tree = leaves.size() - 1;
            for (const Occurrence& o : occurrences[std::size_t(p)]) {
                leaf.members.push_back({o.triphone, o.n, source.stateOf(o.triphone, s)});
            }
        }
    }
    trees_.assign(leaves.size(), std::vector<TreeNode>(1));
    const std::vector<Question> questions = makeQuestions(lexicon);
    // Each call writes to its own leaf only.
    parallel(static_cast<int>(leaves.size()),
             [&](int i) { findQuestion(leaves[std::size_t(i)], questions, states); });

    // The next question is always the one that gains most, in whatever tree.
    std::priority_queue<std::pair<double, std::size_t>> next;
    for (std::size_t i = 0; i < leaves.size(); ++i) next.push({leaves[i].gain, i});
    // The 1 is the model of silence: for 2000 models, splitting stops at 1999 leaves. Each leaf
    // has exactly one entry in the queue, so it can't run empty.
    while (static_cast<int>(leaves.size()) + 1 < modelN && next.top().first > 0) {
        const std::size_t i = next.top().second;
        next.pop();
        // Moved out first, because one child takes over this slot and adding the other may move
        // all leaves in memory.
        Leaf old = std::move(leaves[i]);
        std::vector<TreeNode>& tree = trees_[old.tree];
        const int yes = static_cast<int>(tree.size());
        TreeNode& node = tree[std::size_t(old.node)];
        // Must be written before the tree grows, which may leave the reference `node` dangling. In
        // a tree with only a root, the children get the numbers 1 and 2.
        node = {-1, old.best.about, old.best.values, yes, yes + 1};
        tree.resize(tree.size() + 2);
        leaves[i] = {old.tree, yes, {}};
        leaves.push_back({old.tree, yes + 1, {}});
        for (const Leaf::Member& m : old.members) {
            const bool isYes = old.best.values >> valueOf(m.triphone, old.best.about) & 1;
            (isYes ? leaves[i] : leaves.back()).members.push_back(m);
        }
        for (std::size_t child : {i, leaves.size() - 1}) {
            findQuestion(leaves[child], questions, states);
            next.push({leaves[child].gain, child});
        }
    }

    // For each state, the most frequent model gets the number 0.
    std::stable_sort(leaves.begin(), leaves.end(), [](const Leaf& a, const Leaf& b) {
        return a.tree != b.tree ? a.tree < b.tree : a.frameN() > b.frameN();
    });

    Moments speech;
    const auto addModel = [&](std::string name, const std::map<int, double>& counts, Moments& all) {
        Model& model = models.emplace_back();
        model.name = std::move(name);
        double sum = 0;
        for (const auto& [state, n] : counts) {
            all.add(states[std::size_t(state)], n);
            model.states.push_back(state);
            // Running sums: counts of 2 and 3 are stored as 2 and 5.
            model.counts.push_back(sum += n);
        }
    };
    std::vector<int> leafNs(trees_.size());
    for (const Leaf& leaf : leaves) {
        // The number the next added model will get, so this has to come before `addModel`.
        trees_[leaf.tree][std::size_t(leaf.node)].model = static_cast<int>(models.size());
        std::map<int, double> counts;
        for (const Leaf::Member& m : leaf.members) counts[m.state] += m.n;
        addModel(lexicon.phones[leaf.tree / kStateN] + ":s" + std::to_string(leaf.tree % kStateN) +
                     ":" + std::to_string(leafNs[leaf.tree]++),
                 counts, speech);
    }
    std::map<int, double> counts;
    for (int s = 0; s < kStateN; ++s) {
        // Added up, in case several states of silence share one in the public model.
        counts[source.stateOf({silence_, silence_, silence_, kOnly}, s)] +=
            kSilenceStates[std::size_t(s)];
    }
    Moments silence;
    // Has to be added last, since `modelOf` takes the last model for silence.
    addModel(lexicon.phones.back(), counts, silence);

    Moments all;
    // Dividing by `n` first brings each sum to a weight of 1, so the shares hold however much was
    // counted. A speech sum of 4000 gets the factor 0.8 / 4000 = 0.0002.
    all.add(speech, (1 - kSilenceFrames) / speech.n);
    all.add(silence, kSilenceFrames / silence.n);
    for (std::size_t d = 0; d < kDimN; ++d) {
        deviation.push_back(static_cast<float>(std::sqrt(all.variance(placeInWhole(d)))));
    }
}

// Walks from the root to a leaf. Triphones that the lexicon never produced also end at a model,
// because every question has an answer for them. Silence has no tree and must be caught first.
int ContextTrees::modelOf(const Triphone& t, int state) const {
    if (t.phone == silence_) return static_cast<int>(models.size()) - 1;
    const std::vector<TreeNode>& tree = treeOf(t.phone, state);
    std::size_t node = 0;
    while (tree[node].question != TreeNode::kNone) {
        // With bits 1 and 2 set, `values` is 6: a neighbour with the number 2 leads to `yes`, one
        // with the number 3 to `no`.
        const bool isYes = tree[node].values >> valueOf(t, tree[node].question) & 1;
        node = std::size_t(isYes ? tree[node].yes : tree[node].no);
    }
    return tree[node].model;
}

}  // namespace training
