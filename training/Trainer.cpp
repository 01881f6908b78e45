#include "training/Trainer.h"

#include <algorithm>

#include "training/Disguise.h"
#include "training/Surroundings.h"

namespace training {

namespace {

// What part of the drawn frames is in noise, and how loud that is.
constexpr float kNoisy = 0.3f;
constexpr float kNoisySilence = 0.7f;
constexpr float kNoiseAlone = 0.7f;
constexpr float kQuietestAlone = 60;
constexpr float kQuietest = 180;
constexpr float kLoudest = 345;
// What part of them is louder or quieter than the rest, and how much.
constexpr float kOtherLoudness = 0.4f;
constexpr float kLoudnessDeviation = 40;
// What part of the speech comes from other vocal tracts.
constexpr float kOtherTract = 0.5f;
// What part is the known speaker's, when there are many of her frames.
constexpr double kSpeakerShare = 0.1;
constexpr double kFewFrames = 300;
// How many frames of a person a model learns from, and how many would weigh as much as what the
// public model says of a Gaussian.
constexpr std::size_t kPersonFrameN = 20;
constexpr double kPriorFrameN = 60;
// The same in each noisy place and in each room, and for silence.
constexpr int kNoisyPlaceN = 4;
constexpr int kRoomN = 3;
constexpr std::size_t kNoisyFrameN = 10;
constexpr std::size_t kSilenceFrameN = 100;
constexpr double kSilencePriorFrameN = 1000;
// How many frames of silence are drawn for each of these. With fewer, quiet silence passes for
// "th".
constexpr std::size_t kDrawnSilenceN = 6;
// About how many words of a person models learn to tell from words that sound like them.
constexpr std::size_t kPersonWordN = 250;

constexpr float kStep = 0.6931472f;  // Staying and going on are as likely.
constexpr float kSilenceCost = 1.0f;
constexpr float kNever = 1e30f;

float drawLoudness(std::mt19937& random, float quietest) {
    return quietest + (kLoudest - quietest) * std::uniform_real_distribution<float>()(random);
}

/// Takes the speaker's own mean off the cepstra.
void takeOffMean(std::vector<Utterance>& utterances) {
    std::array<double, kCepstrumN> mean{};
    double n = 0;
    for (const Utterance& u : utterances) {
        for (int t = 0; t < u.frameN(); ++t, ++n) {
            for (std::size_t k = 0; k < kCepstrumN; ++k) mean[k] += u.frame(t)[k];
        }
    }
    for (Utterance& u : utterances) {
        for (std::size_t i = 0; i < u.features.size(); ++i) {
            const std::size_t d = i % std::size_t(u.dimN);
            if (d < kCepstrumN) u.features[i] -= static_cast<float>(mean[d] / n);
        }
    }
}

}  // namespace

Trainer::Trainer(const PublicModel& source, const ContextTrees& trees, const Lexicon& lexicon,
                 unsigned seed)
    : models(trees.models.size()),
      source_(source),
      trees_(trees),
      lexicon_(lexicon),
      seed_(seed),
      speakerFrames_(trees.models.size()) {}

bool Trainer::drawKnown(int model, std::mt19937& random, float* x) const {
    const std::vector<float>& known = speakerFrames_[std::size_t(model)];
    const auto n = static_cast<double>(known.size() / kDimN);
    if (n == 0) return false;
    const double share = kSpeakerShare * n / (n + kFewFrames);
    if (std::uniform_real_distribution<float>()(random) >= share) return false;
    std::uniform_int_distribution<std::size_t> frame(0, known.size() / kDimN - 1);
    std::copy_n(known.data() + frame(random) * kDimN, kDimN, x);
    return true;
}

void Trainer::drawFrame(int model, std::mt19937& random, float* x) const {
    if (drawKnown(model, random, x)) return;
    std::uniform_real_distribution<float> uniform;
    const auto isOneOf = [&](double share) { return uniform(random) < share; };

    const ContextTrees::Model& from = trees_.models[std::size_t(model)];
    const double at = uniform(random) * from.counts.back();
    const auto state = std::upper_bound(from.counts.begin(), from.counts.end() - 1, at);
    float whole[kWholeDimN];
    source_.draw(from.states[std::size_t(state - from.counts.begin())], random, whole);
    for (std::size_t k = 0; k < kCepstrumN; ++k) whole[k] += source_.mean[k];
    const bool isSilence = model + 1 == static_cast<int>(models.size());
    if (!isSilence && isOneOf(kOtherTract)) tract_.change(random, whole);
    if (isOneOf(kOtherLoudness)) {
        whole[0] += kLoudnessDeviation * std::normal_distribution<float>()(random);
    }
    if (isOneOf(isSilence ? kNoisySilence : kNoisy)) {
        if (isSilence && isOneOf(kNoiseAlone)) {
            noise_.draw(random, drawLoudness(random, kQuietestAlone), whole);
        } else {
            addNoise(random, whole);
        }
    }
    for (std::size_t k = 0; k < kCepstrumN; ++k) whole[k] -= source_.mean[k];
    pick(whole, x);
}

void Trainer::pick(const float* whole, float* x) const {
    for (std::size_t d = 0; d < kDimN; ++d) x[d] = whole[placeInWhole(d)] / trees_.deviation[d];
}

void Trainer::addNoise(std::mt19937& random, float* whole) const {
    float noise[kWholeDimN];
    noise_.draw(random, drawLoudness(random, kQuietest), noise);
    Noise::mix(whole, noise);
}

void Trainer::fit(int frameN, int gaussN) {
    parallel(static_cast<int>(models.size()), [&](int m) {
        // Random numbers of its own, so that the order doesn't matter.
        std::seed_seq seeds{seed_, static_cast<unsigned>(m)};
        std::mt19937 random(seeds);
        std::vector<float> values(std::size_t(frameN * kDimN));
        Mixture::Frames frames;
        for (int t = 0; t < frameN; ++t) {
            frames.push_back(&values[std::size_t(t * kDimN)]);
            drawFrame(m, random, &values[std::size_t(t * kDimN)]);
        }
        const bool isSilence = m + 1 == static_cast<int>(models.size());
        models[std::size_t(m)].fit(frames, isSilence ? 2 * gaussN : gaussN);
    });
}

void Trainer::normalise(std::vector<Utterance>& utterances) const {
    takeOffMean(utterances);
    for (Utterance& u : utterances) {
        for (std::size_t i = 0; i < u.features.size(); ++i) {
            u.features[i] /= trees_.deviation[i % kDimN];
        }
    }
}

void Trainer::learnSpeaker(std::vector<Utterance> clean, std::vector<Utterance> noisy) {
    normalise(clean);
    normalise(noisy);
    std::vector<std::vector<SpokenPhone>> alignments(clean.size());
    parallel(static_cast<int>(clean.size()),
             [&](int u) { alignments[std::size_t(u)] = align(clean[std::size_t(u)]); });
    for (std::vector<float>& frames : speakerFrames_) frames.clear();
    for (const std::vector<Utterance>& utterances : {std::cref(clean), std::cref(noisy)}) {
        for (std::size_t u = 0; u < utterances.size(); ++u) {
            const Utterance& utterance = utterances[u];
            forStates(alignments[u], utterance.frameN(), [&](int m, int from, int to) {
                std::vector<float>& frames = speakerFrames_[std::size_t(m)];
                frames.insert(frames.end(), utterance.frame(from), utterance.frame(to));
            });
        }
    }
}

void Trainer::learnPeople(const std::vector<Voice>& people) {
    Heard all{FramesByModel(models.size()), {}};
    for (std::size_t p = 0; p < people.size(); ++p) {
        const int number = static_cast<int>(p) + 1;
        addPerson(people[p], {}, all);
        addPerson(people[p], {.speaker = number}, all);
        addPerson(people[p], {.isOnTelephone = true}, all);
        // There the mean that is taken off is another one, too.
        for (int i = 0; i < kNoisyPlaceN; ++i) {
            const int speaker = i % 2 == 0 ? 0 : number + 1000 * i;
            addPerson(people[p], {.speaker = speaker, .noise = number + 100 * i}, all);
        }
        for (int i = 0; i < kRoomN; ++i) {
            const int speaker = i % 2 == 0 ? 0 : number + 10000 * i;
            const int noise = i == 0 ? 0 : number + 1000 * i;
            const int room = 10000 * (number + 100 * i);
            addPerson(people[p], {.speaker = speaker, .noise = noise, .room = room}, all);
        }
    }
    parallel(static_cast<int>(models.size()), [&](int m) {
        std::seed_seq seeds{seed_, static_cast<unsigned>(m)};
        std::mt19937 random(seeds);
        const bool isSilence = m + 1 == static_cast<int>(models.size());
        std::vector<float>& wholes = all.frames[std::size_t(m)];
        const std::size_t heardN = wholes.size() / kWholeDimN;
        std::vector<float> values(heardN * (isSilence ? 1 + kDrawnSilenceN : 1) * kDimN);
        Mixture::Frames frames;
        for (std::size_t t = 0; t < heardN; ++t) {
            float* const x = &values[t * kDimN];
            frames.push_back(x);
            // The known speaker isn't to be forgotten.
            if (drawKnown(m, random, x)) continue;
            float* const whole = &wholes[t * kWholeDimN];
            if (std::uniform_real_distribution<float>()(random) < kNoisy) {
                for (std::size_t k = 0; k < kCepstrumN; ++k) whole[k] += source_.mean[k];
                addNoise(random, whole);
                for (std::size_t k = 0; k < kCepstrumN; ++k) whole[k] -= source_.mean[k];
            }
            pick(whole, x);
        }
        while (frames.size() * kDimN < values.size()) {
            float* const x = &values[frames.size() * kDimN];
            drawFrame(m, random, x);
            frames.push_back(x);
        }
        models[std::size_t(m)].adapt(frames, isSilence ? kSilencePriorFrameN : kPriorFrameN);
    });
    phoneModels = models;
    recordings = std::move(all.recordings);
    Contrast(source_, trees_, lexicon_, recordings).improve(models);
}

void Trainer::addPerson(const Voice& person, const Scene& scene, Heard& heard) const {
    const bool isNoisy = scene.noise != 0 || scene.room != 0;
    std::vector<Utterance> quiet = person.utterances;
    std::vector<Utterance> noisy = isNoisy ? quiet : std::vector<Utterance>();
    const auto n = static_cast<int>(quiet.size());
    const auto hear = [](const std::vector<short>& samples, Utterance& u) {
        u.features = featuresOf(samples, kCepstrumN);
        u.dimN = kWholeDimN;
    };
    parallel(n, [&](int i) {
        Utterance& u = quiet[std::size_t(i)];
        std::vector<short> samples = readWav(person.wavs + "/" + u.id + ".wav");
        if (scene.speaker != 0) samples = disguise(samples, scene.speaker);
        if (scene.isOnTelephone) samples = overTelephone(samples);
        hear(samples, u);
        if (!isNoisy) return;
        if (scene.room != 0) samples = acrossRoom(samples, scene.room + i);
        if (scene.noise != 0) {
            noise_.addTo(samples, static_cast<unsigned>(scene.noise), std::size_t(i));
        }
        hear(samples, noisy[std::size_t(i)]);
    });
    takeOffMean(quiet);
    takeOffMean(noisy);
    const auto pickAll = [&](const Utterance& u) {
        Utterance picked{u.id, u.words, std::vector<float>(std::size_t(u.frameN() * kDimN))};
        for (int t = 0; t < u.frameN(); ++t) {
            pick(u.frame(t), &picked.features[std::size_t(t * kDimN)]);
        }
        return picked;
    };
    // Phones are found more easily without noise and echoes.
    std::vector<std::vector<SpokenPhone>> alignments(quiet.size());
    parallel(n, [&](int i) { alignments[std::size_t(i)] = align(pickAll(quiet[std::size_t(i)])); });
    std::size_t wordN = 0;
    for (const Utterance& u : quiet) wordN += u.words.size();
    for (std::size_t i = 0; i < quiet.size(); i += 1 + wordN / kPersonWordN) {
        heard.recordings.push_back({pickAll(isNoisy ? noisy[i] : quiet[i]), alignments[i]});
    }

    std::vector<Mixture::Frames> own(models.size());
    for (std::size_t i = 0; i < quiet.size(); ++i) {
        const Utterance& u = isNoisy ? noisy[i] : quiet[i];
        forStates(alignments[i], u.frameN(), [&](int m, int from, int to) {
            for (int t = from; t < to; ++t) own[std::size_t(m)].push_back(u.frame(t));
        });
    }
    for (std::size_t m = 0; m < models.size(); ++m) {
        const bool isSilence = m + 1 == models.size();
        const std::size_t most = isSilence ? kSilenceFrameN
                                 : isNoisy ? kNoisyFrameN
                                           : kPersonFrameN;
        const std::size_t some = std::min(own[m].size(), most);
        for (std::size_t i = 0; i < some; ++i) {
            const float* const frame = own[m][i * own[m].size() / some];
            heard.frames[m].insert(heard.frames[m].end(), frame, frame + kWholeDimN);
        }
    }
}

template <class F>
void Trainer::forStates(const std::vector<SpokenPhone>& phones, int frameN, F&& f) const {
    int from = 0;
    for (std::size_t i = 0; i < phones.size(); ++i) {
        const int left = i > 0 ? phones[i - 1].phone : lexicon_.silence();
        const int right = i + 1 < phones.size() ? phones[i + 1].phone : lexicon_.silence();
        for (int s = 0; s < ContextTrees::kStateN; ++s) {
            const int to = std::min(phones[i].ends[std::size_t(s)], frameN);
            f(trees_.modelOf({left, phones[i].phone, right, phones[i].place}, s), from, to);
            from = to;
        }
    }
}

std::vector<SpokenPhone> Trainer::align(const Utterance& utterance) const {
    // Phones with all phones that may stand before them; -1 is the beginning.
    struct Stop {
        Triphone triphone;
        std::vector<int> before;
        float entryCost;
    };
    constexpr int kStateN = ContextTrees::kStateN;
    const int silence = lexicon_.silence();
    std::vector<Stop> stops;
    std::vector<int> ends{-1};
    const auto addSilence = [&] {
        stops.push_back({{silence, silence, silence, kOnly}, ends, kSilenceCost});
        ends.push_back(static_cast<int>(stops.size()) - 1);
    };
    for (const std::string& word : utterance.words) {
        addSilence();
        std::vector<int> behind;
        for (const std::vector<int>& pron : lexicon_.pronunciationsOf(word)) {
            std::vector<int> before = ends;
            for (std::size_t i = 0; i < pron.size(); ++i) {
                const Triphone triphone{i > 0 ? pron[i - 1] : silence, pron[i],
                                        i + 1 < pron.size() ? pron[i + 1] : silence,
                                        placeOf(i, pron.size())};
                stops.push_back({triphone, before, 0});
                before = {static_cast<int>(stops.size()) - 1};
            }
            behind.push_back(before[0]);
        }
        ends = behind;
    }
    addSilence();

    const int stateN = static_cast<int>(stops.size()) * kStateN;
    const int frameN = utterance.frameN();
    std::vector<int> stateModels;
    for (const Stop& stop : stops) {
        for (int s = 0; s < kStateN; ++s) stateModels.push_back(trees_.modelOf(stop.triphone, s));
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
                const Stop& stop = stops[std::size_t(s / kStateN)];
                for (int b : stop.before) {
                    const float entered =
                        b < 0 ? (t == 0 ? 0.0f : kNever)
                              : score[std::size_t(b * kStateN + kStateN - 1)] + kStep;
                    if (entered + stop.entryCost < best) {
                        best = entered + stop.entryCost;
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

    std::vector<SpokenPhone> phones;
    if (state < 0) return phones;
    for (int t = frameN - 1, last = -1; t >= 0; --t) {
        if (state != last) {
            const Triphone& triphone = stops[std::size_t(state / kStateN)].triphone;
            if (state % kStateN == kStateN - 1) {
                phones.push_back({triphone.phone, triphone.place, {}});
            }
            phones.back().ends[std::size_t(state % kStateN)] = t + 1;
            last = state;
        }
        state = from[std::size_t(t) * score.size() + std::size_t(state)];
    }
    std::reverse(phones.begin(), phones.end());
    return phones;
}

}  // namespace training
