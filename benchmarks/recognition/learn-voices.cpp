// How much better a recognizer hears voices that have taught it:
//
//     learn-voices RECOGNIZERS DATA GRAMMAR...
//
// Each voice of get-voices says half of the phrases that the grammars know, and is judged by the
// other half, before and after. The recognizer learns from what it hears, right or wrong.

#include <cstdio>
#include <map>

#include "base/FileInputStream.h"
#include "benchmarks/recognition/WordErrors.h"
#include "recognition/DbUserProfile.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"
#include "training/Corpus.h"
#include "training/SampleVector.h"
#include "util/Db.h"

using namespace QEL;

namespace {

class Pupil {
public:
    Pupil(const std::string& directory, const std::string& wavs, char** grammars, int grammarN)
        : resources_(ResourceManager::construct(directory.c_str())),
          recognizer_(RecognizerSync::construct("en", resources_.get())),
          context_(checkedCast<RecognizerContextGrammar>(recognizer_->getContexts()[0].get())),
          root_(Db((directory + "/profiles").c_str()).get("__root")),
          wavs_(wavs) {
        for (int i = 0; i < grammarN; ++i) {
            training::addGrammar(*context_, Ref(new FileInputStream(grammars[i])).get());
        }
        context_->setActive(true);
    }

    bool knows(const Words& words) const {
        Array<String> texts;
        for (const std::string& word : words) texts.pushBack(word.c_str());
        return !context_->getFsmGrammarSet()->getRuleParses(texts).empty();
    }
    void meet(const std::string& voice) {
        const Ref<DbUserProfile> profile(new DbUserProfile(voice.c_str(), false));
        profile->setParentProfile(checkedCast<DbUserProfile>(root_.get()));
        recognizer_->setProfile(profile.get());
    }
    int judge(const training::Utterance& phrase) {
        const Ref<training::SampleVector> samples(
            new training::SampleVector(training::readWav(wavs_ + "/" + phrase.id + ".wav"), 16000));
        recognizer_->setAudioSource(samples.get());
        Words heard;
        while (!recognizer_->isFinished()) {
            for (const Ref<IRecognizerContext>& result : recognizer_->decode(-1, false)) {
                for (int i = 0; i < result->getTokenN(); ++i) {
                    heard.push_back(result->getWrittenForm(static_cast<unsigned>(i)).utf8());
                }
            }
        }
        return errorsIn(phrase.words, heard);
    }
    void listen(const training::Utterance& phrase) {
        recognizer_->enableAdaptation();
        judge(phrase);
        if (!context_->isResultAvailable() || context_->getTokenN() == 0) return;
        context_->tokenCorrection(true, 0, static_cast<unsigned>(context_->getTokenN()), String());
    }
    void learn() { recognizer_->performAdaptation(); }

private:
    Ref<ResourceManager> resources_;
    Ref<RecognizerSync> recognizer_;
    RecognizerContextGrammar* context_;
    Ref<DbRecord> root_;
    std::string wavs_;
};

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZERS DATA GRAMMAR...\n", argv[0]);
        return 2;
    }
    TessaronInit();
    const std::string data = argv[2];
    Pupil pupil(argv[1], data + "/wav", argv + 3, argc - 3);
    std::map<std::string, std::vector<training::Utterance>> phrasesOf;
    for (const training::Utterance& u :
         training::listUtterances({data + "/voices.txt"}, data + "/wav")) {
        const std::size_t start = u.id.find('/') + 1;
        if (!pupil.knows(u.words)) continue;
        phrasesOf[u.id.substr(start, u.id.find('/', start) - start)].push_back(u);
    }
    int wordN = 0;
    int allBefore = 0;
    int allAfter = 0;
    for (const auto& [voice, phrases] : phrasesOf) {
        const auto judgeAll = [&] {
            int errors = 0;
            for (std::size_t i = 1; i < phrases.size(); i += 2) errors += pupil.judge(phrases[i]);
            return errors;
        };
        pupil.meet(voice);
        const int before = judgeAll();
        for (std::size_t i = 0; i < phrases.size(); i += 2) pupil.listen(phrases[i]);
        pupil.learn();
        const int after = judgeAll();
        std::printf("%-14s %3d -> %3d\n", voice.c_str(), before, after);
        for (std::size_t i = 1; i < phrases.size(); i += 2) {
            wordN += static_cast<int>(phrases[i].words.size());
        }
        allBefore += before;
        allAfter += after;
    }
    std::printf("wrong of %d words: %d before, %d after\n", wordN, allBefore, allAfter);
    return 0;
} catch (const Exception& e) {
    std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    return 1;
}
