// Hears recordings with a grammar.
//
//     recognize RECOGNIZERS GRAMMAR WAV         prints the words
//     recognize RECOGNIZERS GRAMMAR LIST WAVS   prints a line of an id and the words for each of a
//                                               list's recordings

#include <cstdio>
#include <cstdlib>

#include "base/CharSetProvider.h"
#include "base/FileInputStream.h"
#include "base/InputStreamReader.h"
#include "base/Log.h"
#include "grammar/RuleGrammarJsgf.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"
#include "training/Corpus.h"
#include "training/SampleVector.h"

using namespace QEL;

namespace {

std::string hear(RecognizerSync& recognizer, const std::string& path) {
    const Ref<training::SampleVector> samples(
        new training::SampleVector(training::readWav(path), 16000));
    recognizer.setAudioSource(samples.get());
    std::string text;
    while (!recognizer.isFinished()) {
        for (const Ref<IRecognizerContext>& context : recognizer.decode(-1, false)) {
            for (int i = 0; i < context->getTokenN(); ++i) {
                if (!text.empty()) text += ' ';
                text += context->getWrittenForm(static_cast<unsigned>(i)).utf8();
            }
        }
    }
    return text;
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZERS GRAMMAR WAV | LIST WAVS\n", argv[0]);
        return 2;
    }
    TessaronInit();
    if (std::getenv("QEL_LOG")) Log::redirectAccordingToEnvironmentSettings();
    const Ref<ResourceManager> resources = ResourceManager::construct(argv[1]);
    const Ref<RecognizerSync> recognizer = RecognizerSync::construct("en", resources.get());
    const auto context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    const Ref<FileInputStream> file(new FileInputStream(argv[2]));
    const Ref<InputStreamReader> text =
        InputStreamReader::construct(file.get(), CharSetProvider::getUtf8CharSet().get());
    RuleGrammarJsgf::loadJsgf(text.get(), false, context->getGrammarSet().get())->setEnabled(true);
    context->setActive(true);
    for (const String& word : context->getProblemWords()) {
        std::fprintf(stderr, "no pronunciation: %s\n", word.utf8());
    }
    if (argc == 4) {
        std::printf("%s\n", hear(*recognizer, argv[3]).c_str());
        return 0;
    }
    for (const training::Utterance& u : training::listUtterances({argv[3]}, argv[4])) {
        const std::string text = hear(*recognizer, std::string(argv[4]) + "/" + u.id + ".wav");
        std::printf("%s %s\n", u.id.c_str(), text.c_str());
    }
    return 0;
} catch (const Exception& e) {
    std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    return 1;
} catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
}
