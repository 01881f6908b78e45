// Compares the recognizer with PocketSphinx: words, processor time and memory.
//
//     compare-engines RECOGNIZERS DATA LISTS [TENTHS]
//
// Strangers are heard by the recognizer that ships, and so are rows of number words that the known
// speaker said one by one, none of them for training. TENTHS holds ten more in folders 0 to 9, each
// trained without another tenth of the known speaker's recordings, of which it hears just these.
// PocketSphinx gets the same recordings, grammars and words. So does the recognizer with networks
// in place of Gaussians, where TENTHS has it in folders "networks" of its ten.

#include <pocketsphinx.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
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

Engine openLibrary(const std::string& recognizers, const std::string& grammar,
                   const std::string& lexicon) {
    const auto listener = std::make_shared<training::Listener>(recognizers, grammar, lexicon);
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

/// Recordings of one speaker, and who hears them.
struct Session {
    std::vector<std::string> recognizers;
    std::string grammar;
    std::string lexicon;  ///< Of words that the recognizer may lack.
    std::string wavs;
    std::vector<training::Utterance> utterances;
};

enum class Count { Errors, Accepted };

void compare(const char* title, const std::vector<Session>& sessions, const std::string& lexicon,
             Count count) {
    // Those of the library, then PocketSphinx.
    std::vector<Figures> engines(sessions[0].recognizers.size() + 1);
    for (const Session& s : sessions) {
        for (std::size_t r = 0; r < s.recognizers.size(); ++r) {
            engines[r].add(
                measure([&] { return openLibrary(s.recognizers[r], s.grammar, s.lexicon); }, s.wavs,
                        s.utterances));
        }
        engines.back().add(
            measure([&] { return openSphinx(s.lexicon.empty() ? lexicon : s.lexicon, s.grammar); },
                    s.wavs, s.utterances));
    }
    std::printf("%-32s", title);
    for (const Figures& f : engines) {
        if (count == Count::Errors) {
            std::printf("%5.1f %% of %3d  ", 100.0 * f.errorN / f.wordN, f.wordN);
        } else {
            std::printf("%5d of %3d    ", f.acceptedN, f.recordingN);
        }
        std::printf("%.4f s %5.1f MB   ", f.processor / f.speech, f.ownMemory);
    }
    std::printf("\n");
    std::fflush(stdout);
}

/// The recordings of a list by the folder of their speaker.
std::vector<std::vector<training::Utterance>> bySpeaker(const std::string& list,
                                                        const std::string& wavs) {
    std::map<std::string, std::vector<training::Utterance>> speakers;
    for (training::Utterance& u : training::listUtterances({list}, wavs)) {
        speakers[u.id.substr(0, u.id.find('/'))].push_back(std::move(u));
    }
    std::vector<std::vector<training::Utterance>> all;
    for (auto& [name, utterances] : speakers) all.push_back(std::move(utterances));
    return all;
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 4) {
        std::fprintf(stderr, "usage: %s RECOGNIZERS DATA LISTS [TENTHS]\n", argv[0]);
        return 2;
    }
    const std::string data = argv[2];
    const std::string lists = argv[3];
    const std::string tenths = argc > 4 ? argv[4] : "";
    const std::string strangers = data + "/strangers";
    QEL::TessaronInit();

    const auto withNetworks = [](const std::string& folder, const std::string& tenth) {
        std::vector<std::string> folders{folder};
        const std::string networks = tenth + "/networks";
        if (std::filesystem::exists(networks)) folders.push_back(networks);
        return folders;
    };
    const std::vector<std::string> recognizers = withNetworks(argv[1], tenths + "/0");
    std::printf("%-32s", "");
    for (const std::string& folder : recognizers) {
        const auto size = static_cast<double>(std::filesystem::file_size(folder + "/en.tn.gz"));
        const char* name = &folder == &recognizers[0] ? "vevezuroz" : "with networks";
        std::printf(
            "%-38s",
            (std::string(name) + ", " + std::to_string(size / 1e6).substr(0, 3) + " MB").c_str());
    }
    std::printf("PocketSphinx\n%-32s", "");
    for (std::size_t i = 0; i <= recognizers.size(); ++i) {
        std::printf("%-16s%-9s%-13s", "errors", "time", "memory");
    }
    std::printf("\n");
    for (const std::string version : {"clean", "noisy"}) {
        std::vector<Session> sessions;
        for (auto& utterances : bySpeaker(strangers + "/words.txt", strangers + "/" + version)) {
            sessions.push_back({recognizers, strangers + "/words.jsgf", strangers + "/lexicon",
                                strangers + "/" + version, std::move(utterances)});
        }
        compare(("strangers, " + version).c_str(), sessions, data + "/lexicon", Count::Errors);
    }
    for (const std::string version : {"clean", "noisy"}) {
        const std::string wavs = strangers + "/" + version;
        compare(("sounds taken for numbers, " + version).c_str(),
                {{recognizers, lists + "/numbers.jsgf", "", wavs,
                  training::listUtterances({strangers + "/sounds.txt"}, wavs)}},
                data + "/lexicon", Count::Accepted);
    }
    for (const std::string version : {"clean", "noisy"}) {
        const std::string wavs = data + "/wav" + (version == "noisy" ? "/noisy" : "");
        compare(("her rows of numbers, " + version).c_str(),
                {{recognizers, lists + "/numbers.jsgf", "", wavs,
                  training::listUtterances({lists + "/judge/numbers.txt"}, wavs)}},
                data + "/lexicon", Count::Errors);
    }
    if (tenths.empty()) return 0;

    struct Task {
        const char* title;
        const char* list;
        const char* grammar;
        Count count;
    };
    for (const Task& task :
         {Task{"her numbers", "numbers", "numbers", Count::Errors},
          Task{"her commands", "commands", "commands", Count::Errors},
          Task{"other words taken for them", "words", "commands", Count::Accepted}}) {
        for (const std::string version : {"clean", "noisy"}) {
            const std::string list = lists + "/train/" + task.list + ".txt";
            const std::string wavs = data + "/wav" + (version == "noisy" ? "/noisy" : "");
            std::vector<Session> sessions;
            for (int tenth = 0; tenth < 10; ++tenth) {
                Session& s = sessions.emplace_back();
                const std::string folder = tenths + "/" + std::to_string(tenth);
                s.recognizers = withNetworks(folder, folder);
                s.grammar = lists + "/" + task.grammar + ".jsgf";
                s.wavs = wavs;
                s.utterances = training::listUtterances({list}, wavs);
                const std::set<std::string> ids = training::tenthOf({list}, tenth);
                std::erase_if(s.utterances, [&](const auto& u) { return !ids.contains(u.id); });
            }
            compare((std::string(task.title) + ", " + version).c_str(), sessions, data + "/lexicon",
                    task.count);
        }
    }
    return 0;
} catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
}
