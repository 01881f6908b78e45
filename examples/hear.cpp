// hear RECOGNIZER GRAMMAR RECORDING: prints the words in a recording (WAV or raw, 16 kHz, mono,
// 16 bits).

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

}  // namespace

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZER GRAMMAR RECORDING\n", argv[0]);
        return 2;
    }
    std::FILE* file = std::fopen(argv[3], "rb");
    if (!file) {
        std::perror(argv[3]);
        return 1;
    }
    char data[4096];
    std::size_t size = std::fread(data, 1, 44, file);
    if (size < 4 || std::memcmp(data, "RIFF", 4) != 0) std::rewind(file);

    void* handle = orvInitialize(0, nullptr, nullptr);
    auto* recognizer = static_cast<OrvDsrsRecognizer*>(handle);
    int resultN = 0;
    orvSetResultEvent(handle, print, &resultN, nullptr, nullptr);
    orvSetMode(handle, 3);  // Recognise, and tell the words only.
    if (!orvLoadRecognizer(handle, argv[1]) || !orvSetGrammars(handle, argv[2])) {
        std::fprintf(stderr, "can't load %s and %s\n", argv[1], argv[2]);
    } else {
        recognizer->feedDataResume(false, 1, 1);
        while ((size = std::fread(data, 1, sizeof data, file)) > 0) {
            recognizer->feedData(data, static_cast<int>(size));
        }
        recognizer->feedDataPause(false, false);
        orvDecode(handle);
    }
    orvTerminate(handle);
    std::fclose(file);
    return resultN > 0 ? 0 : 1;
}
