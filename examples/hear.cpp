// hear RECOGNIZER GRAMMAR RECORDING|-|CARD: prints the words in a recording, or with "-" what the
// microphone hears until Enter is pressed, and the tags that the grammar gives them. The number of
// a sound card chooses its microphone. The grammar "-" takes free dictation.

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "client/OrvDsrsRecognizer.h"
#include "feed.h"

namespace {

/// Removes the beginning of the text up to the mark, and returns it without the mark.
std::string_view cut(std::string_view& text, char mark) {
    const std::string_view piece = text.substr(0, text.find(mark));
    text.remove_prefix(piece.size() < text.size() ? piece.size() + 1 : piece.size());
    return piece;
}

/// Prints the first field of each result, which has the words, and the fourth one, which has the
/// tags: "lights on {all|on}".
void print(OrvResult* result, void* resultN) {
    if (result->state == ORV_RESULT_REJECTED) std::fprintf(stderr, "not understood\n");
    if (result->state != ORV_RESULT_ACCEPTED) return;
    for (std::string_view rest = result->body; !rest.empty();) {
        std::string_view fields = cut(rest, '\n');
        for (const char c : cut(fields, '\1')) std::putchar(c == '|' ? ' ' : c);
        cut(fields, '\1');  // Skips the spoken forms
        cut(fields, '\1');  // and the times.
        const std::string_view tags = cut(fields, '\1');
        if (!tags.empty()) std::printf(" {%.*s}", static_cast<int>(tags.size()), tags.data());
        std::putchar('\n');
    }
    std::fflush(stdout);
    ++*static_cast<int*>(resultN);
}

void hearMicrophone(void* handle, const char* card) {
    if (*card != '-') orvSetDeviceId(handle, std::atoi(card));
    std::fprintf(stderr, "Quiet please, for a moment: listening to the room.\n");
    if (!listenToRoom(handle) || !orvResume(handle)) return;
    std::fprintf(stderr, "Speak, then press Enter.\n");
    for (int c = 0; c != '\n' && c != EOF;) c = std::getchar();
    orvPause(handle, 0, 1);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZER GRAMMAR RECORDING|-|CARD\n", argv[0]);
        return 2;
    }
    void* handle = orvInitialize(1, nullptr, "--");
    int resultN = 0;
    orvSetResultEvent(handle, print, &resultN, nullptr, nullptr);
    orvSetMode(handle, ORV_MODE_RECOGNIZE | ORV_MODE_RESULTS);  // Only report results.
    // Noise and other speech have a lower confidence.
    orvSetConfidenceLevel(handle, 0.5f);
    // After so many milliseconds of silence a sentence ends, and the next one can begin.
    static_cast<OrvDsrsRecognizer*>(handle)->setCompleteTimeout(800);
    followSpeaker(handle);
    if (orvLoadRecognizer(handle, argv[1]) && orvSetGrammars(handle, argv[2])) {
        if (std::strcmp(argv[3], "-") == 0 || !argv[3][std::strspn(argv[3], "0123456789")]) {
            hearMicrophone(handle, argv[3]);
        } else {
            feedFile(handle, argv[3]);
        }
    }
    orvTerminate(handle);
    return resultN > 0 ? 0 : 1;
}
