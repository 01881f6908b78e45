// Hears recordings with a grammar.
//
//     recognize RECOGNIZERS GRAMMAR WAV         prints the words
//     recognize RECOGNIZERS GRAMMAR LIST WAVS [LEXICON]
//                                               prints a line of an id and the words for each of a
//                                               list's recordings; the lexicon has more words

#include <cstdlib>

#include "base/Log.h"
#include "recognition/TessaronInit.h"
#include "training/Corpus.h"
#include "training/Failure.h"
#include "training/Listener.h"

using namespace QEL;

int main(int argc, char** argv) try {
    if (argc < 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZERS GRAMMAR WAV | LIST WAVS [LEXICON]\n", argv[0]);
        return 2;
    }
    TessaronInit();
    if (std::getenv("QEL_LOG")) Log::redirectAccordingToEnvironmentSettings();
    training::Listener listener(argv[1], argv[2], argc > 5 ? argv[5] : "");
    if (argc == 4) {
        std::printf("%s\n", listener.hear(training::readWav(argv[3])).c_str());
        return 0;
    }
    for (const training::Utterance& u : training::listUtterances({argv[3]}, argv[4])) {
        const std::string path = std::string(argv[4]) + "/" + u.id + ".wav";
        std::printf("%s %s\n", u.id.c_str(), listener.hear(training::readWav(path)).c_str());
    }
    return 0;
} catch (...) {
    return training::reportFailure();
}
