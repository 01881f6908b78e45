// Makes a recognizer that takes free dictation from one that hears grammars:
//
//     make-dictation RECOGNIZERS ARPA LEXICON
//
// It reads "en" there and writes "en-dictation" beside it. The ARPA text says which words follow
// each other, the lexicon how they sound.

#include <cstdio>

#include "recognition/TessaronInit.h"
#include "training/Failure.h"
#include "training/MakeDictation.h"
#include "training/MakeRecognizer.h"

using namespace QEL;

int main(int argc, char** argv) try {
    if (argc != 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZERS ARPA LEXICON\n", argv[0]);
        return 2;
    }
    TessaronInit();
    const Ref<RecognizerSync> recognizer =
        RecognizerSync::construct("en", ResourceManager::construct(argv[1]).get());
    build::makeDictation(recognizer.get(), build::readArpa(std::string(argv[2])),
                         build::readSpelledWords(argv[3]));
    build::installSmall(recognizer.get(), argv[1], "en-dictation");
    return 0;
} catch (...) {
    return training::reportFailure();
}
