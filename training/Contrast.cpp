#include "training/Contrast.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <tuple>

#include "training/Topology.h"

namespace training {

namespace {

constexpr int kStateN = ContextTrees::kStateN;
/// How many times all words are compared and the models moved.
constexpr int kRoundN = 3;
/// How many rivals a word has at most.
constexpr std::size_t kRivalN = 25;
/// How far apart a missing or an added phone sets two words. Another phone in its place counts 1 on
/// average.
constexpr float kGap = 0.8f;
/// Words that lie so far apart don't compete.
constexpr float kUnlike = 4;
/// Words may begin or end in a pause beside them, up to so many frames away.
constexpr int kPauseFrameN = 15;
/// Costs of words are multiplied by this before they become probabilities. With less, models also
/// learn from words that no rival comes near.
constexpr float kScale = 0.2f;
/// Frames that count less are left out.
constexpr float kLeastWeight = 0.01f;
/// Each Gaussian stays where it is as if so many frames had put it there. With fewer, people whom
/// the models learn from gain more, and strangers less.
constexpr double kPriorFrameN = 1500;
constexpr float kNever = 1e30f;

using Distances = std::vector<std::vector<float>>;

/// How far each phone lies from each other one: 1 on average.
Distances distancesOf(const PublicModel& source, const Lexicon& lexicon) {
    const int silence = lexicon.silence();
    const auto n = static_cast<std::size_t>(lexicon.phoneN());
    std::vector<std::array<Moments, kStateN>> phones(n);
    for (int p = 0; p < lexicon.phoneN(); ++p) {
        for (int s = 0; s < kStateN; ++s) {
            phones[std::size_t(p)][std::size_t(s)] =
                source.momentsOf(source.stateOf({silence, p, silence, kInside}, s));
        }
    }
    Distances distances(n, std::vector<float>(n));
    double sum = 0;
    for (std::size_t p = 0; p < n; ++p) {
        for (std::size_t q = 0; q < n; ++q) {
            double squares = 0;
            for (std::size_t s = 0; s < kStateN; ++s) {
                const Moments& a = phones[p][s];
                const Moments& b = phones[q][s];
                for (std::size_t d = 0; d < kWholeDimN; ++d) {
                    const double apart = a.mean(d) - b.mean(d);
                    squares += apart * apart / (a.variance(d) + b.variance(d));
                }
            }
            distances[p][q] = static_cast<float>(std::sqrt(squares));
            sum += std::sqrt(squares);
        }
    }
    const auto mean = static_cast<float>(sum / static_cast<double>(n * (n - 1)));
    for (std::vector<float>& row : distances) {
        for (float& distance : row) distance /= mean;
    }
    return distances;
}

/// How far apart two words lie: what it takes at least to turn the phones of one into those of the
/// other, step by step. Gives up at `most`, and returns that. `row` is room to work in.
float distance(const std::vector<int>& a, const std::vector<int>& b, const Distances& phones,
               float most, std::vector<float>& row) {
    const auto difference = static_cast<float>(std::max(a.size(), b.size())) -
                            static_cast<float>(std::min(a.size(), b.size()));
    if (difference * kGap >= most) return most;
    row.resize(b.size() + 1);
    for (std::size_t j = 0; j < row.size(); ++j) row[j] = kGap * static_cast<float>(j);
    for (std::size_t i = 1; i <= a.size(); ++i) {
        float before = row[0];
        row[0] = kGap * static_cast<float>(i);
        float least = row[0];
        for (std::size_t j = 1; j < row.size(); ++j) {
            const float other = before + phones[std::size_t(a[i - 1])][std::size_t(b[j - 1])];
            before = row[j];
            row[j] = std::min({row[j] + kGap, row[j - 1] + kGap, other});
            least = std::min(least, row[j]);
        }
        if (least >= most) return most;
    }
    return std::min(row.back(), most);
}

}  // namespace

/// Finds the best path through a row of phones in some frames of a recording. What models say of
/// the frames is kept for the next rows.
class Contrast::Search {
public:
    struct Path {
        float cost = kNever;
        std::vector<int> models;  // By frame.
    };

    Search(const ContextTrees& trees, const Lexicon& lexicon, const std::vector<Mixture>& models)
        : trees_(trees), lexicon_(lexicon), models_(models), places_(models.size(), kNowhere) {}

    /// Goes over to other frames.
    void begin(const Utterance& utterance, int from, int to) {
        for (int model : known_) places_[std::size_t(model)] = kNowhere;
        known_.clear();
        costs_.clear();
        utterance_ = &utterance;
        from_ = from;
        frameN_ = static_cast<std::size_t>(to - from);
    }

    /// The path without models and with the cost `kNever` when there are too few frames.
    Path find(const std::vector<Triphone>& phones) {
        states_.clear();
        for (const Triphone& phone : phones) {
            const bool isLong = training::isLong(lexicon_.phones[std::size_t(phone.phone)]);
            const Topology& topology = isLong ? kLongTopology : kShortTopology;
            for (int s = 0; s < kStateN; ++s) {
                const int model = trees_.modelOf(phone, s);
                states_.insert(states_.end(), std::size_t(topology.repeatN),
                               {model, placeOfCosts(model), topology.stay, topology.go, kNever});
            }
        }
        Path path;
        const std::size_t n = states_.size();
        if (n > frameN_) return path;
        isNew_.assign(n * frameN_, false);
        states_[0].score = costs_[states_[0].costs];
        for (std::size_t t = 1; t < frameN_; ++t) {
            for (std::size_t s = std::min(n - 1, t); s > 0; --s) {
                const State& before = states_[s - 1];
                State& state = states_[s];
                const float stayed = state.score + state.stay;
                const float entered = before.score + before.go;
                isNew_[t * n + s] = entered < stayed;
                state.score = std::min(stayed, entered) + costs_[state.costs + t];
            }
            states_[0].score += states_[0].stay + costs_[states_[0].costs + t];
        }
        path.cost = states_.back().score;
        path.models.resize(frameN_);
        for (std::size_t t = frameN_, s = n - 1; t-- > 0;) {
            path.models[t] = states_[s].model;
            if (isNew_[t * n + s]) --s;
        }
        return path;
    }

private:
    struct State {
        int model;
        std::size_t costs;  // The place of the model's costs.
        float stay;
        float go;
        float score;  // Of the best path that is in this state.
    };

    static constexpr std::size_t kNowhere = SIZE_MAX;

    /// Where the model's costs begin in `costs_`.
    std::size_t placeOfCosts(int model) {
        std::size_t& place = places_[std::size_t(model)];
        if (place != kNowhere) return place;
        place = costs_.size();
        known_.push_back(model);
        const bool isSilence = std::size_t(model) + 1 == models_.size();
        const float bonus = isSilence ? kSilenceBonus : 0;
        for (std::size_t t = 0; t < frameN_; ++t) {
            const float* const frame = utterance_->frame(from_ + static_cast<int>(t));
            costs_.push_back(models_[std::size_t(model)].nearest(frame).cost - bonus);
        }
        return place;
    }

    const ContextTrees& trees_;
    const Lexicon& lexicon_;
    const std::vector<Mixture>& models_;
    const Utterance* utterance_ = nullptr;
    int from_ = 0;
    std::size_t frameN_ = 0;
    std::vector<float> costs_;         // By model and frame.
    std::vector<std::size_t> places_;  // By model, where its costs begin.
    std::vector<int> known_;           // The models that have costs.
    std::vector<State> states_;
    std::vector<bool> isNew_;  // By frame and state, whether the path comes from the state before.
};

Contrast::Contrast(const PublicModel& source, const ContextTrees& trees, const Lexicon& lexicon,
                   const std::vector<Spoken>& recordings)
    : trees_(trees), lexicon_(lexicon) {
    for (const Spoken& recording : recordings) {
        const std::vector<SpokenPhone>& phones = recording.phones;
        std::size_t from = 0;
        for (std::size_t i = 0; i + 1 < phones.size(); ++i) {
            if (phones[i].phone == lexicon.silence()) continue;
            if (phones[i].place == kFirst || phones[i].place == kOnly) from = i;
            // Words at the beginning have no phone before them.
            if ((phones[i].place != kLast && phones[i].place != kOnly) || from == 0) continue;
            Pronunciation said;
            for (std::size_t k = from; k <= i; ++k) said.push_back(phones[k].phone);
            const auto entry = rivals_.try_emplace(std::move(said)).first;
            words_.push_back({&recording, from, i + 1, &entry->first});
        }
    }
    findRivals(source);
}

void Contrast::findRivals(const PublicModel& source) {
    const Distances phones = distancesOf(source, lexicon_);
    struct Known {
        std::size_t number;  // In the order of the lexicon.
        // Other pronunciations of the words that sound like this. They are no rivals.
        std::set<Pronunciation> same;
    };
    std::map<Pronunciation, Known> all;
    for (const auto& [word, pronunciations] : lexicon_.words) {
        for (const Pronunciation& p : pronunciations) {
            Known& known = all.try_emplace(p, Known{all.size(), {}}).first->second;
            known.same.insert(pronunciations.begin(), pronunciations.end());
        }
    }
    std::vector<std::pair<const Pronunciation, std::vector<Pronunciation>>*> entries;
    for (auto& entry : rivals_) entries.push_back(&entry);
    parallel(static_cast<int>(entries.size()), [&](int e) {
        auto& [said, rivals] = *entries[std::size_t(e)];
        const auto own = all.find(said);
        std::vector<float> row;
        // The least like the word comes first. Of words that are equally far from it, the numbers
        // decide, so that the choice is the same in each run.
        std::vector<std::tuple<float, std::size_t, const Pronunciation*>> nearest;
        float most = kUnlike;
        for (const auto& [other, known] : all) {
            if (own != all.end() && own->second.same.contains(other)) continue;
            const float d = distance(said, other, phones, most, row);
            if (d >= most) continue;
            nearest.emplace_back(d, known.number, &other);
            std::push_heap(nearest.begin(), nearest.end());
            if (nearest.size() <= kRivalN) continue;
            std::pop_heap(nearest.begin(), nearest.end());
            nearest.pop_back();
            most = std::get<0>(nearest.front());
        }
        for (const auto& [d, number, other] : nearest) rivals.push_back(*other);
    });
}

std::vector<Contrast::Wish> Contrast::compare(const Word& word, Search& search) const {
    const int silence = lexicon_.silence();
    const std::vector<SpokenPhone>& phones = word.recording->phones;
    // The neighbours are searched too, since another word may begin or end elsewhere.
    const SpokenPhone& left = phones[word.from - 1];
    const SpokenPhone& right = phones[word.to];
    int from = word.from > 1 ? phones[word.from - 2].ends.back() : 0;
    if (left.phone == silence) from = std::max(from, left.ends.back() - kPauseFrameN);
    int to = std::min(right.ends.back(), word.recording->frames.frameN());
    if (right.phone == silence) {
        to = std::min(to, phones[word.to - 1].ends.back() + kPauseFrameN);
    }
    std::vector<Wish> wishes;
    if (to <= from) return wishes;
    search.begin(word.recording->frames, from, to);

    const int beforeLeft = word.from > 1 ? phones[word.from - 2].phone : silence;
    const int behindRight = word.to + 1 < phones.size() ? phones[word.to + 1].phone : silence;
    const auto find = [&](const Pronunciation& p) {
        std::vector<Triphone> row{{beforeLeft, left.phone, p.front(), left.place}};
        for (std::size_t i = 0; i < p.size(); ++i) {
            row.push_back({i > 0 ? p[i - 1] : left.phone, p[i],
                           i + 1 < p.size() ? p[i + 1] : right.phone, placeOf(i, p.size())});
        }
        row.push_back({p.back(), right.phone, behindRight, right.place});
        return search.find(row);
    };
    // First the path of the word itself, then those of its rivals.
    std::vector<Search::Path> paths{find(*word.said)};
    if (paths[0].cost >= kNever) return wishes;
    for (const Pronunciation& rival : rivals_.at(*word.said)) paths.push_back(find(rival));

    const auto best =
        std::min_element(paths.begin(), paths.end(), [](const auto& a, const auto& b) {
            return a.cost < b.cost;
        })->cost;
    const auto likelihoodOf = [&](const Search::Path& path) {
        return std::exp(kScale * (best - path.cost));
    };
    float sum = 0;
    for (const Search::Path& path : paths) sum += likelihoodOf(path);
    // By frame and model. Where all paths agree, the sum is 0.
    std::map<std::pair<int, int>, float> weights;
    for (const Search::Path& path : paths) {
        const float change = (&path == paths.data() ? 1.0f : 0.0f) - likelihoodOf(path) / sum;
        if (std::abs(change) < kLeastWeight / 10) continue;
        for (std::size_t t = 0; t < path.models.size(); ++t) {
            weights[{from + static_cast<int>(t), path.models[t]}] += change;
        }
    }
    for (const auto& [key, weight] : weights) {
        if (std::abs(weight) <= kLeastWeight) continue;
        wishes.push_back({key.second, {word.recording->frames.frame(key.first), weight}});
    }
    return wishes;
}

void Contrast::improve(std::vector<Mixture>& models) const {
    constexpr std::size_t kPart = 64;  // Words that share a search.
    for (int round = 0; round < kRoundN; ++round) {
        std::vector<std::vector<Wish>> wishes(words_.size());
        parallel(static_cast<int>((words_.size() + kPart - 1) / kPart), [&](int part) {
            Search search(trees_, lexicon_, models);
            const std::size_t first = std::size_t(part) * kPart;
            for (std::size_t w = first; w < std::min(words_.size(), first + kPart); ++w) {
                wishes[w] = compare(words_[w], search);
            }
        });
        // In the order of the words, so that sums are the same on any number of processors.
        std::vector<std::vector<Mixture::Weighted>> frames(models.size());
        for (const std::vector<Wish>& ofWord : wishes) {
            for (const Wish& wish : ofWord) {
                frames[std::size_t(wish.model)].push_back(wish.frame);
            }
        }
        parallel(static_cast<int>(models.size()), [&](int m) {
            models[std::size_t(m)].contrast(frames[std::size_t(m)], kPriorFrameN);
        });
    }
}

}  // namespace training
