// Makes the recognizer of speakers from the people that get-people collects and the voices that
// get-voices makes:
//
//     make-speakers DATA OUT          writes OUT/speakers.tn.gz
//     make-speakers DATA OUT judge    leaves every second person out, enrolls each of them with
//                                     five phrases, and tells how often it accepts them, and
//                                     strangers in their place

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "biometrics/SpeakerRecognitionUbm.h"
#include "feature/FeatAdc.h"
#include "feature/FeatFixedCep.h"
#include "modeler/MixGaussDiagMap8Linear.h"
#include "recognition/TessaronInit.h"
#include "training/MakeRecognizer.h"
#include "training/Mixture.h"
#include "training/Noise.h"
#include "training/SampleVector.h"

using namespace QEL;

namespace {

constexpr int kCepstrumN = 20;
/// Many recordings have nothing above, so that noise there would tell more than the voice.
constexpr int kHighestBand = 5400;
constexpr int kSilenceGaussN = 24;
constexpr int kClassGaussN = 64;
constexpr int kPhrasesPerPerson = 25;
constexpr int kPhrasesPerVoice = 30;
/// Where few phrases have noise, strangers in the speaker's noise are taken for the speaker.
constexpr int kTimesHeard = 2;
constexpr std::size_t kQuietPhrase = 10;  // One of so many.

constexpr int kEnrolledPhrases = 5;
constexpr int kTestedPhrases = 15;
/// Seeds of noises that are 23, 17 and 14 dB below speech.
constexpr unsigned kNoisyPlaces[] = {5011, 5015, 5020};

/// The voice in an id like "voices/slt/commands/stop".
std::string voiceOf(const std::string& id) {
    const std::size_t start = id.find('/') + 1;
    return id.substr(start, id.find('/', start) - start);
}

bool isFemale(const std::string& voice) {
    static const std::set<std::string> others{"slt",   "en-us+linda", "en-us+steph",    "0.91",
                                              "1.08",  "anita",       "babs",           "danielle",
                                              "helga", "nurse",       "drascula-blonde"};
    return voice.find("+f") != std::string::npos || others.contains(voice);
}

struct Phrase {
    std::string path;
    bool isFemale;
};

struct Person {
    std::string name;
    std::vector<std::string> paths;
};

/// Phrases from all over a person's recordings.
std::vector<Person> listPeople(const std::string& directory) {
    std::vector<Person> people;
    for (const training::Voice& voice : training::listVoices(directory + "/list.txt", directory)) {
        const std::vector<training::Utterance>& all = voice.utterances;
        Person person{all[0].id.substr(0, all[0].id.find('/')), {}};
        const std::size_t n = std::min<std::size_t>(all.size(), kPhrasesPerPerson);
        for (std::size_t i = 0; i < n; ++i) {
            person.paths.push_back(directory + "/" + all[i * all.size() / n].id + ".wav");
        }
        people.push_back(std::move(person));
    }
    return people;
}

Ref<Feature> makeCepstra() {
    const Ref<FeatAdc> adc(new FeatAdc(16000, 160, 400));
    adc->setPreEmphasis(-0.97f);
    adc->setRemoveMean(true);
    adc->setNoiseLevel(2);
    return new FeatFixedCep(adc.get(), 512, 26, 8000, 100, kHighestBand, kCepstrumN, false);
}

std::vector<float> featuresOf(const std::vector<short>& recording) {
    const Ref<Feature> frontEnd = makeCepstra();
    frontEnd->resetRandomSeed(0.5);
    const Ref<training::SampleVector> samples(new training::SampleVector(recording, 16000));
    frontEnd->reset(samples.get(), true);
    std::vector<float> values;
    while (frontEnd->nextFrame()) {
        const int* frame = frontEnd->getCurrentFrame()->values();
        for (int d = 0; d < kCepstrumN; ++d) {
            values.push_back(static_cast<float>(frame[d]) / 65536.0f);
        }
    }
    return values;
}

struct Voices {
    std::vector<std::vector<float>> phrases;
    std::vector<bool> isFemale;
};

Voices readVoices(const std::vector<Phrase>& phrases, const training::Noise& noise) {
    Voices voices;
    voices.phrases.resize(kTimesHeard * phrases.size());
    for (std::size_t k = 0; k < voices.phrases.size(); ++k) {
        voices.isFemale.push_back(phrases[k % phrases.size()].isFemale);
    }
    training::parallel(static_cast<int>(voices.phrases.size()), [&](int i) {
        const auto k = static_cast<std::size_t>(i);
        std::vector<short> samples = training::readWav(phrases[k % phrases.size()].path);
        if (k % kQuietPhrase != 0) noise.addTo(samples, static_cast<unsigned>(k), k);
        voices.phrases[k] = featuresOf(samples);
    });
    return voices;
}

/// The frames of silence, then those of women and of men.
std::vector<training::Mixture::Frames> sortFrames(const Voices& voices) {
    std::vector<training::Mixture::Frames> kinds(3);
    for (std::size_t p = 0; p < voices.phrases.size(); ++p) {
        const std::vector<float>& values = voices.phrases[p];
        if (values.empty()) continue;
        float low = values[0];
        float high = values[0];
        for (std::size_t i = 0; i < values.size(); i += kCepstrumN) {
            low = std::min(low, values[i]);
            high = std::max(high, values[i]);
        }
        // The first value is loudness.
        const float threshold = low + 0.4f * (high - low);
        for (std::size_t i = 0; i < values.size(); i += kCepstrumN) {
            const std::size_t kind = values[i] < threshold ? 0 : voices.isFemale[p] ? 1 : 2;
            kinds[kind].push_back(values.data() + i);
        }
    }
    return kinds;
}

Ref<SpeakerRecognitionUbm> makeRecognizer(Voices voices) {
    std::vector<double> sum(kCepstrumN);
    std::vector<double> square(kCepstrumN);
    double n = 0;
    for (const std::vector<float>& phrase : voices.phrases) {
        for (std::size_t i = 0; i < phrase.size(); ++i) {
            sum[i % kCepstrumN] += phrase[i];
            square[i % kCepstrumN] += double(phrase[i]) * phrase[i];
        }
        n += double(phrase.size() / kCepstrumN);
    }
    build::Acoustics scale;
    for (std::size_t d = 0; d < kCepstrumN; ++d) {
        const double mean = sum[d] / n;
        scale.mean.push_back(static_cast<float>(mean));
        scale.inverseDeviation.push_back(
            static_cast<float>(1 / std::sqrt(square[d] / n - mean * mean)));
    }
    for (std::vector<float>& phrase : voices.phrases) {
        for (std::size_t i = 0; i < phrase.size(); ++i) {
            phrase[i] =
                (phrase[i] - scale.mean[i % kCepstrumN]) * scale.inverseDeviation[i % kCepstrumN];
        }
    }

    const std::vector<training::Mixture::Frames> kinds = sortFrames(voices);
    std::vector<training::Mixture> mixtures(kinds.size(), training::Mixture(kCepstrumN));
    training::parallel(static_cast<int>(kinds.size()), [&](int i) {
        const auto k = static_cast<std::size_t>(i);
        mixtures[k].fit(kinds[k], k == 0 ? kSilenceGaussN : kClassGaussN,
                        training::Mixture::Share::Parts);
    });
    int gaussN = 0;
    for (const training::Mixture& mixture : mixtures) gaussN += mixture.size();
    Matrix<float> means(gaussN, kCepstrumN);
    Matrix<float> precisions(gaussN, kCepstrumN);
    Vector<float> costs(static_cast<unsigned>(gaussN));
    Array<MixGauss> ranges{{"/ubm/", 0, gaussN, INDEXNULL}};
    int g = 0;
    for (std::size_t k = 0; k < mixtures.size(); ++k) {
        const training::Mixture& mixture = mixtures[k];
        const char* const names[] = {"/sil/", "/female/", "/male/"};
        ranges.pushBack({names[k], g, mixture.size(), INDEXNULL});
        const double share = double(kinds[k].size()) / n;
        for (int i = 0; i < mixture.size(); ++i, ++g) {
            for (int d = 0; d < kCepstrumN; ++d) {
                means[g][d] = mixture.mean(i, d);
                precisions[g][d] = 0.5f / std::max(mixture.variance(i, d), 0.02f);
            }
            costs[g] = static_cast<float>(-std::log(std::max(mixture.weight(i) * share, 1e-6)));
        }
    }
    const Ref<MixGaussDiagMap8Linear> everybody =
        MixGaussDiagMap8Linear::construct(means, precisions, costs, ranges, false, 0.0005f, 0.001f);
    const Ref<Feature> frontEnd =
        build::makeNormalised(makeCepstra(), scale.mean, scale.inverseDeviation);
    return new SpeakerRecognitionUbm("speakers", everybody.get(), "/ubm/", "/sil/", "/male/",
                                     "/female/", {"/female/", "/male/"}, frontEnd.get(),
                                     build::featureStatistics(scale).get(), nullptr, 0.0f);
}

void hear(SpeakerRecognitionUbm& recognizer, const std::vector<short>& recording) {
    const Ref<training::SampleVector> samples(new training::SampleVector(recording, 16000));
    recognizer.setAudioSource(samples.get());
    while (recognizer.accumulateAudio("", 50000) != 0) {
    }
    recognizer.setAudioSource(nullptr);
}

/// In a place with noise, or a quiet one.
void judge(SpeakerRecognitionUbm& recognizer, const std::vector<Person>& people,
           const training::Noise* noise, unsigned place) {
    const auto say = [&](const Person& person, std::size_t i) {
        std::vector<short> samples = training::readWav(person.paths[i]);
        if (noise) noise->addTo(samples, place, i);
        hear(recognizer, samples);
    };
    Array<Ref<IUserProfile>> profiles;
    for (const Person& person : people) {
        recognizer.startEnrollment(person.name.c_str());
        for (std::size_t i = 0; i < kEnrolledPhrases; ++i) say(person, i);
        profiles.pushBack(recognizer.stopEnrollment());
    }
    int tested = 0;
    int accepted = 0;
    int strangers = 0;
    for (std::size_t speaker = 0; speaker < people.size(); ++speaker) {
        const std::size_t end =
            std::min<std::size_t>(people[speaker].paths.size(), kEnrolledPhrases + kTestedPhrases);
        for (std::size_t i = kEnrolledPhrases; i < end; ++i, ++tested) {
            recognizer.startTest(profiles);
            say(people[speaker], i);
            const Array<float> results = recognizer.getTestResults();
            recognizer.stopTest();
            for (int k = 0; k < results.size(); ++k) {
                const bool isAccepted = results[k] > 0.5f;
                (k == static_cast<int>(speaker) ? accepted : strangers) += isAccepted;
            }
        }
    }
    std::printf("%s: accepted %d of %d phrases, and %d of %d for somebody else's\n",
                noise ? "in noise" : "in quiet", accepted, tested, strangers,
                tested * (static_cast<int>(people.size()) - 1));
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 3) {
        std::fprintf(stderr, "usage: %s DATA OUT [judge]\n", argv[0]);
        return 2;
    }
    TessaronInit();
    const std::string data = argv[1];
    const bool isJudged = argc > 3;
    std::vector<Phrase> phrases;
    std::vector<Person> judged;
    bool isLeftOut = false;
    for (Person& person : listPeople(data + "/people")) {
        if (isJudged && std::exchange(isLeftOut, !isLeftOut)) {
            if (person.paths.size() > kEnrolledPhrases) judged.push_back(std::move(person));
            continue;
        }
        for (const std::string& path : person.paths) {
            phrases.push_back({path, isFemale(person.name)});
        }
    }
    const std::string wavs = data + "/wav";
    std::map<std::string, int> taken;
    for (const training::Utterance& u : training::listUtterances({data + "/voices.txt"}, wavs)) {
        const std::string voice = voiceOf(u.id);
        if (++taken[voice] > kPhrasesPerVoice) continue;
        phrases.push_back({wavs + "/" + u.id + ".wav", isFemale(voice)});
    }

    const training::Noise noise;
    const Ref<SpeakerRecognitionUbm> recognizer = makeRecognizer(readVoices(phrases, noise));
    if (isJudged) {
        judge(*recognizer, judged, nullptr, 0);
        for (const unsigned place : kNoisyPlaces) judge(*recognizer, judged, &noise, place);
        return 0;
    }
    build::installPacked(recognizer.get(), argv[2], "speakers");
    return 0;
} catch (const Exception& e) {
    std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    return 1;
} catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
}
