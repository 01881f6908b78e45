// Makes a recognizer that takes free dictation from one that hears grammars:
//
//     make-dictation RECOGNIZERS ARPA LEXICON
//
// It reads "en" there and writes "en-dictation" beside it. The ARPA text says which words follow
// each other, the lexicon how they sound.

#include <cstdio>

#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"
#include "training/MakeDictation.h"

using namespace QEL;

int main(int argc, char** argv) try {
    if (argc != 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZERS ARPA LEXICON\n", argv[0]);
        return 2;
    }
    TessaronInit();
    const Ref<ResourceManager> resources = ResourceManager::construct(argv[1]);
    const Ref<RecognizerSync> recognizer = RecognizerSync::construct("en", resources.get());
    build::makeDictation(recognizer.get(), build::readArpa(std::string(argv[2])),
                         build::readSpelledWords(argv[3]));
    // A file that exists keeps its form, and this one is to be packed.
    std::fclose(std::fopen((std::string(argv[1]) + "/en-dictation.tn.gz").c_str(), "w"));
    resources->install("en-dictation", recognizer.get());
    return 0;
} catch (const Exception& e) {
    std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    return 1;
} catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
}
