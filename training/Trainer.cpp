#include "training/Trainer.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>
#include <map>
#include <numeric>

namespace training {

namespace {

constexpr float kStep = 0.6931472f;  // Staying and going on are as likely.
constexpr float kSilenceCost = 1.0f;
constexpr float kNever = 1e30f;

/// Phones that sound alike in some way.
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

struct Statistics {
    double n = 0;
    std::array<double, kDimN> sum{};
    std::array<double, kDimN> square{};

    void add(const float* x) {
        ++n;
        for (std::size_t d = 0; d < kDimN; ++d) {
            sum[d] += x[d];
            square[d] += double(x[d]) * x[d];
        }
    }
    void add(const Statistics& other) {
        n += other.n;
        for (std::size_t d = 0; d < kDimN; ++d) {
            sum[d] += other.sum[d];
            square[d] += other.square[d];
        }
    }
    double likelihood() const {
        if (n < 1) return 0;
        double logs = 0;
        for (std::size_t d = 0; d < kDimN; ++d) {
            const double mean = sum[d] / n;
            logs += std::log(std::max(square[d] / n - mean * mean, 0.05));
        }
        return -0.5 * n * logs;
    }
};

struct ContextStatistics {
    int left;
    int right;
    Statistics statistics;
};

std::vector<std::uint64_t> questionsOf(const Lexicon& lexicon) {
    std::vector<std::uint64_t> questions;
    for (const std::string& names : kClasses) {
        std::uint64_t phones = 0;
        for (int p = 0; p < lexicon.phoneN(); ++p) {
            if ((" " + names + " ").find(" " + lexicon.phones[std::size_t(p)] + " ") !=
                std::string::npos) {
                phones |= std::uint64_t{1} << p;
            }
        }
        questions.push_back(phones);
    }
    for (int p = 0; p < lexicon.phoneN(); ++p) questions.push_back(std::uint64_t{1} << p);
    return questions;
}

/// Grows a tree as long as its questions gain.
std::vector<TreeNode> growTree(const std::vector<ContextStatistics>& contexts,
                               const std::vector<std::uint64_t>& questions, double minGain,
                               int minFrameN) {
    std::vector<TreeNode> tree(1);
    std::vector<std::vector<int>> members(1);
    members[0].resize(contexts.size());
    std::iota(members[0].begin(), members[0].end(), 0);
    for (std::size_t node = 0; node < tree.size(); ++node) {
        const std::vector<int> own = members[node];
        Statistics all;
        for (int c : own) all.add(contexts[std::size_t(c)].statistics);
        double bestGain = minGain;
        TreeNode best;
        const auto answers = [&](int c, int side, std::uint64_t phones) {
            const ContextStatistics& context = contexts[std::size_t(c)];
            return phones >> (side < 0 ? context.left : context.right) & 1;
        };
        for (int side : {-1, 1}) {
            // By phone first: questions are many, phones few.
            std::map<int, Statistics> byPhone;
            for (int c : own) {
                const ContextStatistics& context = contexts[std::size_t(c)];
                byPhone[side < 0 ? context.left : context.right].add(context.statistics);
            }
            for (std::uint64_t phones : questions) {
                Statistics yes;
                Statistics no;
                for (const auto& [phone, statistics] : byPhone) {
                    (phones >> phone & 1 ? yes : no).add(statistics);
                }
                if (yes.n < minFrameN || no.n < minFrameN) continue;
                const double gain = yes.likelihood() + no.likelihood() - all.likelihood();
                if (gain <= bestGain) continue;
                bestGain = gain;
                best.side = side;
                best.phones = phones;
            }
        }
        if (best.side == 0) continue;
        best.yes = static_cast<int>(tree.size());
        best.no = best.yes + 1;
        tree[node] = best;
        tree.resize(tree.size() + 2);
        members.resize(tree.size());
        for (int c : own) {
            members[std::size_t(answers(c, best.side, best.phones) ? best.yes : best.no)].push_back(
                c);
        }
    }
    return tree;
}

}  // namespace

Trainer::Trainer(std::vector<Utterance>& utterances, const Lexicon& lexicon)
    : lexicon(lexicon), utterances_(utterances), alignments_(utterances.size()) {
    normalise();
}

void Trainer::normalise() {
    std::vector<double> sum(kDimN), square(kDimN);
    double n = 0;
    for (const Utterance& u : utterances_) {
        for (int t = 0; t < u.frameN(); ++t, ++n) {
            for (std::size_t d = 0; d < kDimN; ++d) {
                sum[d] += u.frame(t)[d];
                square[d] += double(u.frame(t)[d]) * u.frame(t)[d];
            }
        }
    }
    for (std::size_t d = 0; d < kDimN; ++d) {
        const double m = sum[d] / n;
        mean.push_back(static_cast<float>(m));
        deviation.push_back(static_cast<float>(std::sqrt(square[d] / n - m * m)));
    }
    for (Utterance& u : utterances_) {
        for (std::size_t i = 0; i < u.features.size(); ++i) {
            u.features[i] = (u.features[i] - mean[i % kDimN]) / deviation[i % kDimN];
        }
    }
}

int Trainer::modelOf(int left, int phone, int right, int state) const {
    if (phone == lexicon.silence()) return silenceModel();
    const std::vector<TreeNode>& tree = treeOf(phone, state);
    std::size_t node = 0;
    while (tree[node].side != 0) {
        const int neighbour = tree[node].side < 0 ? left : right;
        node = std::size_t(tree[node].phones >> neighbour & 1 ? tree[node].yes : tree[node].no);
    }
    return tree[node].model;
}

void Trainer::resetTrees() {
    trees_.assign(std::size_t(lexicon.phoneN() * kStateN), std::vector<TreeNode>(1));
    names_.clear();
    for (int p = 0; p < lexicon.silence(); ++p) {
        for (int s = 0; s < kStateN; ++s) {
            trees_[std::size_t(p * kStateN + s)][0].model = static_cast<int>(names_.size());
            names_.push_back(lexicon.phones[std::size_t(p)] + ":s" + std::to_string(s));
        }
    }
    names_.push_back("/sil/");
    models.assign(names_.size(), Mixture());
}

/// Calls f(the phone's position, its state, model, first frame, frame behind) for every state of an
/// alignment.
template <class F>
void Trainer::forEachState(int u, F f) const {
    const Alignment& a = alignments_[std::size_t(u)];
    const int n = static_cast<int>(a.phones.size());
    int from = 0;
    for (int i = 0; i < n; ++i) {
        const int left = i > 0 ? a.phones[std::size_t(i - 1)] : lexicon.silence();
        const int right = i < n - 1 ? a.phones[std::size_t(i + 1)] : lexicon.silence();
        for (int s = 0; s < kStateN; ++s) {
            const int to = a.ends[std::size_t(i * kStateN + s)];
            f(i, s, modelOf(left, a.phones[std::size_t(i)], right, s), from, to);
            from = to;
        }
    }
}

void Trainer::flatStart(const std::vector<int>& utterances) {
    for (int u : utterances) {
        const Utterance& utterance = utterances_[std::size_t(u)];
        float low = kNever;
        float high = -kNever;
        for (int t = 0; t < utterance.frameN(); ++t) {
            low = std::min(low, utterance.frame(t)[0]);
            high = std::max(high, utterance.frame(t)[0]);
        }
        const float limit = low + 0.35f * (high - low);
        int from = 0;
        int to = utterance.frameN();
        while (from < to && utterance.frame(from)[0] < limit) ++from;
        while (to > from && utterance.frame(to - 1)[0] < limit) --to;

        Alignment& a = alignments_[std::size_t(u)];
        a = Alignment();
        std::vector<int> phones;
        for (const std::string& word : utterance.words) {
            const std::vector<int>& pron = lexicon.pronunciationsOf(word)[0];
            phones.insert(phones.end(), pron.begin(), pron.end());
        }
        const auto add = [&](int phone, double begin, double end) {
            a.phones.push_back(phone);
            for (int s = 1; s <= kStateN; ++s) {
                a.ends.push_back(
                    static_cast<int>(std::lround(begin + (end - begin) * s / kStateN)));
            }
        };
        if (from > 0) add(lexicon.silence(), 0, from);
        const double length = double(to - from) / double(phones.size());
        for (std::size_t i = 0; i < phones.size(); ++i) {
            add(phones[i], from + length * double(i), from + length * double(i + 1));
        }
        if (to < utterance.frameN()) add(lexicon.silence(), to, utterance.frameN());
    }
}

void Trainer::alignWords(int u) {
    const Utterance& utterance = utterances_[std::size_t(u)];
    Alignment& a = alignments_[std::size_t(u)];
    // Phones with all phones that may stand before them; -1 is the beginning.
    struct Place {
        int phone;
        std::vector<int> before;
        float entryCost;
    };
    std::vector<Place> places;
    std::vector<int> ends{-1};
    const auto addSilence = [&] {
        places.push_back({lexicon.silence(), ends, kSilenceCost});
        ends.push_back(static_cast<int>(places.size()) - 1);
    };
    for (const std::string& word : utterance.words) {
        addSilence();
        std::vector<int> behind;
        for (const std::vector<int>& pron : lexicon.pronunciationsOf(word)) {
            std::vector<int> before = ends;
            for (int phone : pron) {
                places.push_back({phone, before, 0});
                before = {static_cast<int>(places.size()) - 1};
            }
            behind.push_back(before[0]);
        }
        ends = behind;
    }
    addSilence();

    const int stateN = static_cast<int>(places.size()) * kStateN;
    const int frameN = utterance.frameN();
    std::vector<int> stateModels;
    for (const Place& place : places) {
        for (int s = 0; s < kStateN; ++s) {
            stateModels.push_back(modelOf(lexicon.silence(), place.phone, lexicon.silence(), s));
        }
    }
    std::vector<int> used = stateModels;
    std::sort(used.begin(), used.end());
    used.erase(std::unique(used.begin(), used.end()), used.end());
    std::vector<float> costs(models.size());
    std::vector<float> score(std::size_t(stateN), kNever);
    std::vector<float> next(score.size());
    std::vector<std::int16_t> from(std::size_t(frameN) * score.size());
    for (int t = 0; t < frameN; ++t) {
        for (int m : used) costs[std::size_t(m)] = models[std::size_t(m)].cost(utterance.frame(t));
        for (int s = 0; s < stateN; ++s) {
            float best = t > 0 ? score[std::size_t(s)] + kStep : kNever;
            int origin = s;
            if (s % kStateN > 0) {
                if (score[std::size_t(s - 1)] + kStep < best) {
                    best = score[std::size_t(s - 1)] + kStep;
                    origin = s - 1;
                }
            } else {
                const Place& place = places[std::size_t(s / kStateN)];
                for (int b : place.before) {
                    const float entered =
                        b < 0 ? (t == 0 ? 0.0f : kNever)
                              : score[std::size_t(b * kStateN + kStateN - 1)] + kStep;
                    if (entered + place.entryCost < best) {
                        best = entered + place.entryCost;
                        origin = b < 0 ? -1 : b * kStateN + kStateN - 1;
                    }
                }
            }
            next[std::size_t(s)] =
                best >= kNever ? kNever : best + costs[std::size_t(stateModels[std::size_t(s)])];
            from[std::size_t(t) * score.size() + std::size_t(s)] =
                static_cast<std::int16_t>(origin);
        }
        std::swap(score, next);
    }
    int state = -1;
    float best = kNever;
    for (int end : ends) {
        const int s = end * kStateN + kStateN - 1;
        if (score[std::size_t(s)] < best) {
            best = score[std::size_t(s)];
            state = s;
        }
    }
    a = Alignment();
    a.cost = best;
    if (state < 0) return;  // Shorter than its words.
    for (int t = frameN - 1, last = -2; t >= 0; --t) {
        if (state != last) {
            if (state % kStateN == kStateN - 1)
                a.phones.push_back(places[std::size_t(state / kStateN)].phone);
            a.ends.push_back(t + 1);
            last = state;
        }
        state = from[std::size_t(t) * score.size() + std::size_t(state)];
    }
    std::reverse(a.phones.begin(), a.phones.end());
    std::reverse(a.ends.begin(), a.ends.end());
}

void Trainer::alignPhones(int u) {
    const Utterance& utterance = utterances_[std::size_t(u)];
    Alignment& a = alignments_[std::size_t(u)];
    const int stateN = static_cast<int>(a.ends.size());
    const int frameN = utterance.frameN();
    if (stateN == 0) return;
    std::vector<int> stateModels(std::size_t(stateN), 0);
    forEachState(u, [&](int i, int s, int model, int, int) {
        stateModels[std::size_t(i * kStateN + s)] = model;
    });
    // States stay near where they were.
    constexpr int kMargin = 30;
    std::vector<float> score(std::size_t(stateN), kNever);
    std::vector<bool> moved(std::size_t(frameN) * std::size_t(stateN));
    std::vector<float> costs(models.size());
    std::vector<int> scored(models.size(), -1);
    int first = 0;
    for (int t = 0; t < frameN; ++t) {
        while (first < stateN - 1 && a.ends[std::size_t(first)] + kMargin < t) {
            score[std::size_t(first++)] = kNever;
        }
        for (int s = std::min(t, stateN - 1); s >= first; --s) {
            if (s > 0 && a.ends[std::size_t(s - 1)] - kMargin > t) continue;
            const float stay = t > 0 ? score[std::size_t(s)] : kNever;
            const float go = t == 0  ? (s == 0 ? 0.0f : kNever)
                             : s > 0 ? score[std::size_t(s - 1)]
                                     : kNever;
            const bool isMove = go < stay;
            float& best = score[std::size_t(s)];
            best = std::min(stay, go);
            if (best >= kNever) continue;
            const std::size_t m = std::size_t(stateModels[std::size_t(s)]);
            if (scored[m] != t) {
                scored[m] = t;
                costs[m] = models[m].cost(utterance.frame(t));
            }
            best += costs[m] + kStep;
            moved[std::size_t(t) * std::size_t(stateN) + std::size_t(s)] = isMove;
        }
    }
    if (score.back() >= kNever) return;
    a.cost = score.back();
    int s = stateN - 1;
    a.ends[std::size_t(s)] = frameN;
    for (int t = frameN - 1; t > 0; --t) {
        if (moved[std::size_t(t) * std::size_t(stateN) + std::size_t(s)])
            a.ends[std::size_t(--s)] = t;
    }
}

void Trainer::estimate(const std::vector<int>& utterances, int gaussN) {
    std::vector<Mixture::Frames> frames(models.size());
    for (int u : utterances) {
        if (alignments_[std::size_t(u)].phones.empty()) continue;
        forEachState(u, [&](int, int, int model, int from, int to) {
            for (int t = from; t < to; ++t) {
                frames[std::size_t(model)].push_back(utterances_[std::size_t(u)].frame(t));
            }
        });
    }
    parallel(static_cast<int>(models.size()), [&](int m) {
        models[std::size_t(m)].refine(frames[std::size_t(m)], gaussN);
        if (models[std::size_t(m)].size() == 0) models[std::size_t(m)].estimate({});
    });
}

void Trainer::round(const std::vector<int>& utterances, int gaussN, bool wordsToo) {
    parallel(static_cast<int>(utterances.size()), [&](int i) {
        const int u = utterances[std::size_t(i)];
        wordsToo ? alignWords(u) : alignPhones(u);
    });
    double cost = 0;
    double frameN = 0;
    for (int u : utterances) {
        if (alignments_[std::size_t(u)].phones.empty()) continue;
        cost += alignments_[std::size_t(u)].cost;
        frameN += utterances_[std::size_t(u)].frameN();
    }
    std::printf("%7.3f a frame, %d Gaussians a state\n", cost / frameN, gaussN);
    std::fflush(stdout);
    estimate(utterances, gaussN);
}

void Trainer::trainPhones() {
    resetTrees();
    std::vector<int> shortOnes;
    std::vector<int> all;
    for (int u = 0; u < static_cast<int>(utterances_.size()); ++u) {
        all.push_back(u);
        if (utterances_[std::size_t(u)].words.size() <= 8) shortOnes.push_back(u);
    }
    flatStart(shortOnes);
    estimate(shortOnes, 1);
    for (int i = 0; i < 12; ++i) round(shortOnes, i < 6 ? 1 : 2, true);
    for (int gaussN : {2, 4, 8}) {
        for (int i = 0; i < 3; ++i) round(all, gaussN, true);
    }
}

void Trainer::trainContexts(double minGain, int minFrameN, int n) {
    std::vector<int> all(utterances_.size());
    std::iota(all.begin(), all.end(), 0);
    parallel(static_cast<int>(all.size()), [&](int u) { alignWords(u); });
    using Contexts = std::map<std::pair<int, int>, Statistics>;
    std::vector<Contexts> contexts(trees_.size());
    for (int u : all) {
        const Alignment& a = alignments_[std::size_t(u)];
        if (a.phones.empty()) continue;
        forEachState(u, [&](int i, int s, int, int from, int to) {
            const int left = i > 0 ? a.phones[std::size_t(i - 1)] : lexicon.silence();
            const int right = i + 1 < static_cast<int>(a.phones.size())
                                  ? a.phones[std::size_t(i + 1)]
                                  : lexicon.silence();
            Statistics& statistics =
                contexts[std::size_t(a.phones[std::size_t(i)] * kStateN + s)][{left, right}];
            for (int t = from; t < to; ++t) statistics.add(utterances_[std::size_t(u)].frame(t));
        });
    }
    const std::vector<std::uint64_t> questions = questionsOf(lexicon);
    parallel(lexicon.silence() * kStateN, [&](int i) {
        std::vector<ContextStatistics> list;
        for (const auto& [key, statistics] : contexts[std::size_t(i)]) {
            list.push_back({key.first, key.second, statistics});
        }
        trees_[std::size_t(i)] = growTree(list, questions, minGain, minFrameN);
    });
    names_.clear();
    for (int p = 0; p < lexicon.silence(); ++p) {
        for (int s = 0; s < kStateN; ++s) {
            int leafN = 0;
            for (TreeNode& node : trees_[std::size_t(p * kStateN + s)]) {
                if (node.side != 0) continue;
                node.model = static_cast<int>(names_.size());
                names_.push_back(lexicon.phones[std::size_t(p)] + ":s" + std::to_string(s) + ":" +
                                 std::to_string(leafN++));
            }
        }
    }
    names_.push_back("/sil/");
    models.assign(names_.size(), Mixture());
    std::printf("%zu states\n", models.size());
    estimate(all, 1);
    for (int gaussN = 1; gaussN <= n; gaussN *= 2) {
        for (int i = 0; i < 2; ++i) round(all, gaussN, false);
    }
}

}  // namespace training
