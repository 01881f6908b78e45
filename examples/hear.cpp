// hear RECOGNIZER GRAMMAR RECORDING: prints the words in a recording (WAV or raw, 16 kHz, mono,
// 16 bits), or with "-" what the microphone hears until Enter is pressed.

#include <cstdio>
#include <cstring>

#include "client/OrvDsrsRecognizer.h"

namespace {

void print(OrvResult* result, void* user) {
    if (result->state == ORV_RESULT_REJECTED) std::fprintf(stderr, "not understood\n");
    if (result->state != ORV_RESULT_ACCEPTED) return;
    // The words come first, separated by '|'.
    for (const char* c = result->body; *c && *c != 1; ++c) std::putchar(*c == '|' ? ' ' : *c);
    std::putchar('\n');
    ++*static_cast<int*>(user);
}

void hearFile(void* handle, const char* path) {
    std::FILE* file = std::fopen(path, "rb");
    if (!file) {
        std::perror(path);
        return;
    }
    char data[4096];
    std::size_t size = std::fread(data, 1, 44, file);
    if (size < 4 || std::memcmp(data, "RIFF", 4) != 0) std::rewind(file);
    auto* recognizer = static_cast<OrvDsrsRecognizer*>(handle);
    recognizer->feedDataResume(false, 1, 1);
    while ((size = std::fread(data, 1, sizeof data, file)) > 0) {
        recognizer->feedData(data, static_cast<int>(size));
    }
    recognizer->feedDataPause(false, true);  // Waits for the results.
    std::fclose(file);
}

void hearMicrophone(void* handle) {
    if (!orvResume(handle)) {
        std::fprintf(stderr, "can't record\n");
        return;
    }
    std::fprintf(stderr, "Speak, then press Enter.\n");
    for (int c = 0; c != '\n' && c != EOF;) c = std::getchar();
    orvPause(handle, 0, 1);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZER GRAMMAR RECORDING|-\n", argv[0]);
        return 2;
    }
    void* handle = orvInitialize(1, nullptr, nullptr);
    int resultN = 0;
    orvSetResultEvent(handle, print, &resultN, nullptr, nullptr);
    orvSetMode(handle, 3);  // Recognise, and tell the words only.
    if (!orvLoadRecognizer(handle, argv[1]) || !orvSetGrammars(handle, argv[2])) {
        std::fprintf(stderr, "can't load %s and %s\n", argv[1], argv[2]);
    } else if (std::strcmp(argv[3], "-") == 0) {
        hearMicrophone(handle);
    } else {
        hearFile(handle, argv[3]);
    }
    orvTerminate(handle);
    return resultN > 0 ? 0 : 1;
}
