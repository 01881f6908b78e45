#include "training/Hearing.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/FileInputStream.h"
#include "base/MemoryInputStream.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "tools/AcousticRejectionModel.h"
#include "training/Disguise.h"
#include "training/SampleVector.h"
#include "training/Surroundings.h"

namespace training {

namespace {

using namespace QEL;

/// Writes down what a rejection model judges.
class Notes : public AcousticRejectionModel {
public:
    Notes() : AcousticRejectionModel("Notes") {}

    void registerModels(ScoreCache*) override {}
    float acceptHypo(ResultContainer* result, ModelScore finalWeight) override {
        const Ref<LabelIterator> label = result->getLabel(finalWeight);
        if (!label || label->isNull()) return 0;
        const Ref<LabelItemIterator> alignment = label->getLabel()->begin();
        Hearing hearing;
        std::vector<int> phones;
        for (const HypoItem& item : result->getHypo(finalWeight)->items) {
            if (item.isFiller || item.from > item.to) continue;
            alignment->setFrame(item.from);
            for (int t = item.from; t <= item.to && !alignment->isNull(); ++t) {
                const int model = alignment->findModel();
                if (model == INDEXNULL) break;
                ScoreCache* const cache = result->getScoreCache().get();
                hearing.costs.push_back(frame2score(cache, model, t).toFloat());
                const Ref<FeatureFrame> frame = cache->getFeatureFrame(t);
                for (int d = 0; d < kDimN; ++d) {
                    hearing.features.push_back(static_cast<float>((*frame)[d]) / 65536.0f);
                }
                phones.push_back(alignment->getInst());
                alignment->nextFrame();
            }
            phones.push_back(-1);
        }
        weigh(phones, hearing.weights);
        if (hearing.frameN() > 0) last = std::move(hearing);
        return 1;
    }

    Hearing last;

private:
    /// Each word ends with -1.
    static void weigh(const std::vector<int>& phones, std::vector<float>& weights) {
        float sum = 0;
        for (auto from = phones.begin(); from != phones.end();) {
            if (*from < 0) {
                ++from;
                continue;
            }
            const auto to =
                std::find_if(from, phones.end(), [&](int phone) { return phone != *from; });
            const auto n = static_cast<int>(to - from);
            sum += static_cast<float>(std::max(n, kShortPhone));
            weights.insert(weights.end(), static_cast<std::size_t>(n),
                           std::max(1.0f, static_cast<float>(kShortPhone) / static_cast<float>(n)));
            from = to;
        }
        for (float& weight : weights) weight /= sum;
    }
};

std::string textOf(const Utterance& utterance) {
    std::string text;
    for (const std::string& word : utterance.words) text += (text.empty() ? "" : " ") + word;
    return text;
}

class Session {
public:
    Session(const std::string& recognizers, const Lexicon& lexicon)
        : recognizer_(RecognizerSync::construct(
              "en", ResourceManager::construct(recognizers.c_str()).get())) {
        recognizer_->setDefaultRejectionModel(notes_.get());
        context_ = RecognizerContextGrammar::construct(recognizer_.get());
        addWords(*context_->getDictionary(), lexicon);
    }

    void addGrammar(IInputStream* jsgf) { training::addGrammar(*context_, jsgf); }
    void start() { context_->setActive(true); }

    /// Adds what it takes for words. `learns`: it gets used to whom it understands.
    void hear(std::vector<short> samples, const std::vector<std::string>& said, bool learns,
              std::vector<Hearing>& hearings) {
        const Ref<SampleVector> source(new SampleVector(std::move(samples), 16000));
        recognizer_->setAudioSource(source.get());
        while (!recognizer_->isFinished()) {
            notes_->last = {};
            std::vector<std::string> heard;
            for (const auto& context : recognizer_->decode(-1, false)) {
                context->getConfidence();  // Asks the notes.
                for (int i = 0; i < context->getTokenN(); ++i) {
                    heard.emplace_back(context->getWrittenForm(static_cast<unsigned>(i)).utf8());
                }
            }
            const bool isRight = !heard.empty() && heard == said;
            // Speech that was misheard teaches nothing: strangers' right words are like it.
            if (notes_->last.frameN() > 0 && !heard.empty() && (isRight || said.empty())) {
                notes_->last.isRight = isRight;
                hearings.push_back(std::move(notes_->last));
            }
            if (recognizer_->getState() == IRecognizer::PROCESSING) continue;
            if (!learns || !isRight) recognizer_->forgetUtterance();
        }
    }

private:
    Ref<RecognizerSync> recognizer_;
    const Ref<Notes> notes_{new Notes};
    Ref<IRecognizerContextGrammar> context_;
};

}  // namespace

std::vector<Hearing> hear(const std::string& recognizers, const Lexicon& lexicon,
                          const std::string& numbers, const std::vector<Voice>& voices,
                          const std::vector<std::vector<short>>& sounds) {
    // Of each voice. The first two are the voice itself.
    constexpr int kSpeakerN = 12;
    const int sessionN = kSpeakerN * static_cast<int>(voices.size());
    std::vector<std::vector<Hearing>> hearings(static_cast<std::size_t>(sessionN));
    parallel(sessionN, [&](int s) {
        const Voice& voice = voices[std::size_t(s / kSpeakerN)];
        const bool learns = s % 2 != 0;
        const bool isDisguised = s % kSpeakerN >= 2;
        const bool isFar = s / 2 % 2 != 0;
        const std::size_t phraseN = voice.utterances.size();
        std::string jsgf = "#JSGF V1.0;\ngrammar phrases;\npublic <phrase> = hello";
        for (const Utterance& u : voice.utterances) jsgf += " | " + textOf(u);
        jsgf += ";\n";

        Session session(recognizers, lexicon);
        session.addGrammar(Ref(new FileInputStream(numbers.c_str())).get());
        session.addGrammar(
            MemoryInputStream::construct(jsgf.data(), jsgf.data() + jsgf.size()).get());
        session.start();
        // Each sound is heard in some of the sessions.
        constexpr std::size_t kShare = 48;
        std::size_t sound = static_cast<std::size_t>(s) % kShare;
        for (std::size_t i = 0; i < phraseN; ++i) {
            const Utterance& u = voice.utterances[i];
            std::vector<short> samples = readWav(voice.wavs + "/" + u.id + ".wav");
            if (isDisguised) samples = disguise(samples, s);
            if (isFar) samples = acrossRoom(samples, 1000 * s + static_cast<int>(i));
            session.hear(std::move(samples), u.words, learns, hearings[std::size_t(s)]);
            for (; sound * phraseN < (i + 1) * sounds.size(); sound += kShare) {
                session.hear(sounds[sound], {}, false, hearings[std::size_t(s)]);
            }
        }
    });
    std::vector<Hearing> all;
    for (std::vector<Hearing>& some : hearings) {
        std::move(some.begin(), some.end(), std::back_inserter(all));
    }
    return all;
}

}  // namespace training
