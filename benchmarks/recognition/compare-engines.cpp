// Compares the recognizer with PocketSphinx: words, processor time and memory.
//
//     compare-engines TENTHS DATA LISTS
//
// TENTHS holds ten recognizers in folders 0 to 9. Each was trained without another tenth of the
// recordings and hears just these. PocketSphinx gets the same recordings, grammars and words.

#include <pocketsphinx.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <fstream>
#include <functional>
#include <numeric>
#include <sstream>

#include "recognition/TessaronInit.h"
#include "training/Corpus.h"
#include "training/Listener.h"

namespace {

using Words = std::vector<std::string>;
/// Hears a recording.
using Engine = std::function<std::string(std::vector<short>)>;

struct Figures {
    int wordN = 0;
    int errorN = 0;
    int recordingN = 0;
    int acceptedN = 0;
    double speech = 0;  // Seconds.
    double processor = 0;
    // In MB, without what the process has before it opens the engine.
    double memory = 0;     // At most, with the pages of files, which others may share.
    double ownMemory = 0;  // At the end.

    void add(const Figures& other) {
        wordN += other.wordN;
        errorN += other.errorN;
        recordingN += other.recordingN;
        acceptedN += other.acceptedN;
        speech += other.speech;
        processor += other.processor;
        memory = std::max(memory, other.memory);
        ownMemory = std::max(ownMemory, other.ownMemory);
    }
};

Words wordsOf(const std::string& text) {
    std::istringstream in(text);
    return {std::istream_iterator<std::string>(in), {}};
}

/// How many words must be left out, put in or replaced.
int errorsIn(const Words& spoken, const Words& heard) {
    std::vector<int> row(heard.size() + 1);
    std::iota(row.begin(), row.end(), 0);
    for (const std::string& word : spoken) {
        int diagonal = row[0]++;
        for (std::size_t j = 0; j < heard.size(); ++j) {
            const int same = diagonal + (word != heard[j]);
            diagonal = row[j + 1];
            row[j + 1] = std::min({row[j] + 1, diagonal + 1, same});
        }
    }
    return row.back();
}

double processorTime() {
    timespec now;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
    return double(now.tv_sec) + double(now.tv_nsec) * 1e-9;
}

Engine openLibrary(const std::string& recognizers, const std::string& grammar) {
    const auto listener = std::make_shared<training::Listener>(recognizers, grammar);
    return [listener](std::vector<short> samples) { return listener->hear(std::move(samples)); };
}

Engine openSphinx(const std::string& lexicon, const std::string& grammar) {
    const std::string model = "/usr/share/pocketsphinx/model/en-us/en-us";
    // With this penalty it makes the fewest errors here.
    cmd_ln_t* config =
        cmd_ln_init(nullptr, ps_args(), TRUE, "-hmm", model.c_str(), "-dict", lexicon.c_str(),
                    "-jsgf", grammar.c_str(), "-pip", "0.03", "-logfn", "/dev/null", nullptr);
    ps_decoder_t* decoder = ps_init(config);
    if (!decoder) throw std::runtime_error("PocketSphinx doesn't start");
    return [decoder](const std::vector<short>& samples) {
        ps_start_utt(decoder);
        ps_process_raw(decoder, samples.data(), samples.size(), FALSE, TRUE);
        ps_end_utt(decoder);
        const char* text = ps_get_hyp(decoder, nullptr);
        return std::string(text ? text : "");
    };
}

/// A line of the process's state, in MB.
double memoryOf(const std::string& name) {
    std::ifstream status("/proc/self/status");
    std::string field;
    while (status >> field && field != name) {
    }
    double kilobytes = 0;
    status >> kilobytes;
    return kilobytes / 1024;
}

/// Lets an engine hear recordings in a process of its own, for its memory.
Figures measure(const std::function<Engine()>& open, const std::string& wavs,
                const std::vector<training::Utterance>& utterances) {
    int ends[2];
    if (pipe(ends) != 0) throw std::runtime_error("no pipe");
    const pid_t child = fork();
    if (child == 0) {
        Figures figures;
        const double peakBefore = memoryOf("VmHWM:");
        const double ownBefore = memoryOf("RssAnon:");
        try {
            const Engine hear = open();
            for (const training::Utterance& u : utterances) {
                std::vector<short> samples = training::readWav(wavs + "/" + u.id + ".wav");
                figures.speech += double(samples.size()) / 16000;
                const double start = processorTime();
                const Words heard = wordsOf(hear(std::move(samples)));
                figures.processor += processorTime() - start;
                figures.wordN += static_cast<int>(u.words.size());
                figures.errorN += errorsIn(u.words, heard);
                figures.recordingN++;
                figures.acceptedN += !heard.empty();
            }
            figures.ownMemory = memoryOf("RssAnon:") - ownBefore;
        } catch (const QEL::Exception& e) {
            std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
            _exit(1);
        } catch (const std::exception& e) {
            std::fprintf(stderr, "%s\n", e.what());
            _exit(1);
        }
        figures.memory = memoryOf("VmHWM:") - peakBefore;
        _exit(write(ends[1], &figures, sizeof figures) == sizeof figures ? 0 : 1);
    }
    close(ends[1]);
    Figures figures;
    const bool whole = read(ends[0], &figures, sizeof figures) == sizeof figures;
    close(ends[0]);
    waitpid(child, nullptr, 0);
    if (!whole) throw std::runtime_error("an engine failed");
    return figures;
}

void print(const char* engine, const Figures& f, bool isOutside) {
    std::printf("  %-13s", engine);
    if (isOutside) {
        std::printf("%3d of %d accepted  ", f.acceptedN, f.recordingN);
    } else {
        std::printf("%3d errors in %d words (%.1f %%)  ", f.errorN, f.wordN,
                    100.0 * f.errorN / f.wordN);
    }
    std::printf("%.4f s for a second, %.1f MB, %.1f of its own\n", f.processor / f.speech, f.memory,
                f.ownMemory);
    std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 4) {
        std::fprintf(stderr, "usage: %s TENTHS DATA LISTS\n", argv[0]);
        return 2;
    }
    const std::string tenths = argv[1];
    const std::string data = argv[2];
    const std::string lists = argv[3];
    QEL::TessaronInit();

    struct Task {
        const char* title;
        const char* list;
        const char* grammar;
        const char* version;
    };
    for (const Task& task : {Task{"numbers", "numbers", "numbers", ""},
                             Task{"numbers in noise", "numbers", "numbers", "noisy/"},
                             Task{"commands", "commands", "commands", ""},
                             Task{"commands in noise", "commands", "commands", "noisy/"},
                             Task{"other words, as commands", "words", "commands", ""}}) {
        const std::string list = lists + "/train/" + task.list + ".txt";
        const std::string grammar = lists + "/" + task.grammar + ".jsgf";
        const std::string wavs = data + "/wav/" + task.version;
        Figures library;
        Figures sphinx;
        for (int tenth = 0; tenth < 10; ++tenth) {
            std::vector<training::Utterance> utterances = training::listUtterances({list}, wavs);
            const std::set<std::string> ids = training::tenthOf({list}, tenth);
            std::erase_if(utterances, [&](const auto& u) { return !ids.contains(u.id); });
            library.add(
                measure([&] { return openLibrary(tenths + "/" + std::to_string(tenth), grammar); },
                        wavs, utterances));
            sphinx.add(
                measure([&] { return openSphinx(data + "/lexicon", grammar); }, wavs, utterances));
        }
        std::printf("%s\n", task.title);
        const bool isOutside = task.list != std::string(task.grammar);
        print("vevezuroz", library, isOutside);
        print("PocketSphinx", sphinx, isOutside);
    }
    return 0;
} catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
}
