// Makes the recognizer of speakers from the voices that get-voices collects:
//
//     make-speakers DATA OUT          writes OUT/speakers.tn.gz
//     make-speakers DATA OUT judge    leaves eight voices out, enrolls each with five phrases, and
//                                     tells how often it then knows who speaks

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <set>

#include "biometrics/SpeakerRecognitionUbm.h"
#include "feature/FeatAdc.h"
#include "feature/FeatDelta.h"
#include "feature/FeatFixedCep.h"
#include "modeler/MixGaussDiagMap8Linear.h"
#include "recognition/TessaronInit.h"
#include "training/MakeRecognizer.h"
#include "training/Mixture.h"
#include "training/SampleVector.h"

using namespace QEL;

namespace {

constexpr int kSilenceGaussN = 8;
constexpr int kClassGaussN =
    28;  // With both classes and silence 64 in all: more know voices worse.
constexpr int kPhrasesPerVoice = 40;
constexpr int kEnrolledPhrases = 5;
constexpr int kTestedPhrases = 40;

const std::set<std::string> kJudged{"en-us+f3", "en-us+linda",  "en-gb+f4", "slt",
                                    "en-us+m7", "en-us+klatt4", "rms",      "0.84"};

/// The voice in an id like "voices/slt/commands/stop".
std::string voiceOf(const std::string& id) {
    const std::size_t start = id.find('/') + 1;
    return id.substr(start, id.find('/', start) - start);
}

bool isFemale(const std::string& voice) {
    static const std::set<std::string> others{"slt", "en-us+linda", "en-us+steph", "0.91", "1.08"};
    return voice.find("+f") != std::string::npos || others.contains(voice);
}

Ref<Feature> makeCepstra() {
    const Ref<FeatAdc> adc(new FeatAdc(16000, 160, 400));
    adc->setPreEmphasis(-0.97f);
    adc->setRemoveMean(true);
    adc->setNoiseLevel(2);
    const Ref<Feature> cepstra(new FeatFixedCep(adc.get(), 512, 26, 8000, 100, 7600, 13, false));
    return new FeatDelta(cepstra.get(), training::kWholeDimN, 2);
}

std::vector<float> featuresOf(const std::string& path) {
    const Ref<Feature> frontEnd = makeCepstra();
    frontEnd->resetRandomSeed(0.5);
    const Ref<training::SampleVector> samples(
        new training::SampleVector(training::readWav(path), 16000));
    frontEnd->reset(samples.get(), true);
    std::vector<float> values;
    while (frontEnd->nextFrame()) {
        const int* frame = frontEnd->getCurrentFrame()->values();
        for (int d = 0; d < training::kWholeDimN; ++d) {
            values.push_back(static_cast<float>(frame[d]) / 65536.0f);
        }
    }
    return values;
}

struct Voices {
    std::vector<std::vector<float>> phrases;
    std::vector<bool> isFemale;
};

Voices readVoices(const std::vector<training::Utterance>& all, const std::string& wavs,
                  const std::set<std::string>& without) {
    std::map<std::string, int> taken;
    std::vector<std::string> ids;
    Voices voices;
    for (const training::Utterance& u : all) {
        const std::string voice = voiceOf(u.id);
        if (without.contains(voice) || ++taken[voice] > kPhrasesPerVoice) continue;
        ids.push_back(u.id);
        voices.isFemale.push_back(isFemale(voice));
    }
    voices.phrases.resize(ids.size());
    training::parallel(static_cast<int>(ids.size()), [&](int i) {
        const auto k = static_cast<std::size_t>(i);
        voices.phrases[k] = featuresOf(wavs + "/" + ids[k] + ".wav");
    });
    return voices;
}

/// The frames of silence, then those of women and of men.
std::vector<training::Mixture::Frames> sortFrames(const Voices& voices) {
    std::vector<training::Mixture::Frames> kinds(3);
    for (std::size_t p = 0; p < voices.phrases.size(); ++p) {
        const std::vector<float>& values = voices.phrases[p];
        float low = values[0];
        float high = values[0];
        for (std::size_t i = 0; i < values.size(); i += training::kWholeDimN) {
            low = std::min(low, values[i]);
            high = std::max(high, values[i]);
        }
        // The first value is loudness.
        const float threshold = low + 0.4f * (high - low);
        for (std::size_t i = 0; i < values.size(); i += training::kWholeDimN) {
            const std::size_t kind = values[i] < threshold ? 0 : voices.isFemale[p] ? 1 : 2;
            kinds[kind].push_back(values.data() + i);
        }
    }
    return kinds;
}

Ref<SpeakerRecognitionUbm> makeRecognizer(Voices voices) {
    constexpr auto kDimN = static_cast<std::size_t>(training::kWholeDimN);
    std::vector<double> sum(kDimN);
    std::vector<double> square(kDimN);
    double n = 0;
    for (const std::vector<float>& phrase : voices.phrases) {
        for (std::size_t i = 0; i < phrase.size(); ++i) {
            sum[i % kDimN] += phrase[i];
            square[i % kDimN] += double(phrase[i]) * phrase[i];
        }
        n += double(phrase.size() / kDimN);
    }
    build::Acoustics scale;
    for (std::size_t d = 0; d < kDimN; ++d) {
        const double mean = sum[d] / n;
        scale.mean.push_back(static_cast<float>(mean));
        scale.inverseDeviation.push_back(
            static_cast<float>(1 / std::sqrt(square[d] / n - mean * mean)));
    }
    for (std::vector<float>& phrase : voices.phrases) {
        for (std::size_t i = 0; i < phrase.size(); ++i) {
            phrase[i] = (phrase[i] - scale.mean[i % kDimN]) * scale.inverseDeviation[i % kDimN];
        }
    }

    const std::vector<training::Mixture::Frames> kinds = sortFrames(voices);
    std::vector<training::Mixture> mixtures(kinds.size(), training::Mixture(training::kWholeDimN));
    training::parallel(static_cast<int>(kinds.size()), [&](int i) {
        const auto k = static_cast<std::size_t>(i);
        mixtures[k].fit(kinds[k], k == 0 ? kSilenceGaussN : kClassGaussN,
                        training::Mixture::Share::Parts);
    });
    int gaussN = 0;
    for (const training::Mixture& mixture : mixtures) gaussN += mixture.size();
    Matrix<float> means(gaussN, training::kWholeDimN);
    Matrix<float> precisions(gaussN, training::kWholeDimN);
    Vector<float> costs(static_cast<unsigned>(gaussN));
    Array<MixGauss> ranges{{"/ubm/", 0, gaussN, INDEXNULL}};
    int g = 0;
    for (std::size_t k = 0; k < mixtures.size(); ++k) {
        const training::Mixture& mixture = mixtures[k];
        const char* const names[] = {"/sil/", "/female/", "/male/"};
        ranges.pushBack({names[k], g, mixture.size(), INDEXNULL});
        const double share = double(kinds[k].size()) / n;
        for (int i = 0; i < mixture.size(); ++i, ++g) {
            for (int d = 0; d < training::kWholeDimN; ++d) {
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

void hear(SpeakerRecognitionUbm& recognizer, const std::string& path) {
    const Ref<training::SampleVector> samples(
        new training::SampleVector(training::readWav(path), 16000));
    recognizer.setAudioSource(samples.get());
    while (recognizer.accumulateAudio("", 50000) != 0) {
    }
    recognizer.setAudioSource(nullptr);
}

void judge(SpeakerRecognitionUbm& recognizer, const std::vector<training::Utterance>& all,
           const std::string& wavs) {
    std::map<std::string, std::vector<std::string>> phrases;
    for (const training::Utterance& u : all) {
        if (kJudged.contains(voiceOf(u.id))) phrases[voiceOf(u.id)].push_back(u.id);
    }
    Array<Ref<IUserProfile>> profiles;
    for (const auto& [voice, ids] : phrases) {
        recognizer.startEnrollment(voice.c_str());
        for (int i = 0; i < kEnrolledPhrases; ++i) {
            hear(recognizer, wavs + "/" + ids[std::size_t(i)] + ".wav");
        }
        profiles.pushBack(recognizer.stopEnrollment());
    }
    int right = 0;
    int tested = 0;
    int speaker = 0;
    const std::clock_t start = std::clock();
    for (const auto& [voice, ids] : phrases) {
        for (int i = 0; i < kTestedPhrases; ++i, ++tested) {
            recognizer.startTest(profiles);
            hear(recognizer, wavs + "/" + ids[std::size_t(i + kEnrolledPhrases)] + ".wav");
            const Array<float> distances = recognizer.getTestStatistics();
            recognizer.stopTest();
            right +=
                std::min_element(distances.begin(), distances.end()) - distances.begin() == speaker;
        }
        ++speaker;
    }
    std::printf("%d of %d phrases told apart, %.1f s\n", right, tested,
                double(std::clock() - start) / CLOCKS_PER_SEC);
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 3) {
        std::fprintf(stderr, "usage: %s DATA OUT [judge]\n", argv[0]);
        return 2;
    }
    TessaronInit();
    const std::string data = argv[1];
    const std::string wavs = data + "/wav";
    const bool isJudged = argc > 3;
    const std::vector<training::Utterance> all =
        training::listUtterances({data + "/voices.txt"}, wavs);
    const Ref<SpeakerRecognitionUbm> recognizer =
        makeRecognizer(readVoices(all, wavs, isJudged ? kJudged : std::set<std::string>()));
    if (isJudged) {
        judge(*recognizer, all, wavs);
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
