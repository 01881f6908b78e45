// Compares recognizers with PocketSphinx: words, processor time and memory.
//
//     compare-engines PEOPLE DATA LISTS RECOGNIZERS...
//
// PEOPLE are "development", those by whom recognizers may be chosen; "fresh", strangers who judge
// only what was chosen; or "known", whose sentences the training has, but not what she says here.
// PocketSphinx gets the same recordings, grammars and words.
//
//     compare-engines large DATA LISTS RECOGNIZERS...
//
// The phrases of "development" among 50,000, without PocketSphinx: for tuning the search.

#include <pocketsphinx.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>
#include <set>
#include <sstream>

#include "benchmarks/recognition/WordErrors.h"
#include "recognition/TessaronInit.h"
#include "training/Chance.h"
#include "training/Corpus.h"
#include "training/Failure.h"
#include "training/Listener.h"
#include "training/Surroundings.h"

namespace {

/// A function that recognises a recording and returns its words.
using Engine = std::function<std::string(std::vector<short>)>;

struct Figures {
    int wordN = 0;
    int errorN = 0;
    int recordingN = 0;
    int misheardN = 0;  // The number of recordings with errors.
    int acceptedN = 0;
    double speech = 0;  // In seconds.
    double processor = 0;
    // In MB, without what the process used before it opened the engine
    double memory = 0;
    double ownMemory = 0;  // At the end, without such pages.

    void add(const Figures& other) {
        wordN += other.wordN;
        errorN += other.errorN;
        recordingN += other.recordingN;
        misheardN += other.misheardN;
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

double processorTime() {
    timespec now;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
    return double(now.tv_sec) + double(now.tv_nsec) * 1e-9;
}

/// Stands for free text where a grammar is expected.
const char* const kFreeText = "-";

Engine openLibrary(const std::string& recognizers, const std::string& grammar,
                   const std::string& lexicon, float accepted) {
    const auto listener = grammar == kFreeText
                              ? std::make_shared<training::Listener>(recognizers)
                              : std::make_shared<training::Listener>(recognizers, grammar, lexicon);
    return [=](std::vector<short> samples) { return listener->hear(std::move(samples), accepted); };
}

Engine openSphinx(const std::string& lexicon, const std::string& grammar) {
    const std::string model = "/usr/share/pocketsphinx/model/en-us/en-us";
    const bool isFree = grammar == kFreeText;
    const std::string words =
        isFree ? "/usr/share/pocketsphinx/model/en-us/cmudict-en-us.dict" : lexicon;
    const std::string phrases = isFree ? model + ".lm.bin" : grammar;
    cmd_ln_t* config =
        cmd_ln_init(nullptr, ps_args(), TRUE, "-hmm", model.c_str(), "-dict", words.c_str(),
                    isFree ? "-lm" : "-jsgf", phrases.c_str(), "-logfn", "/dev/null", nullptr);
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

/// Reads a line of the process's state, in MB.
double memoryOf(const std::string& name) {
    std::ifstream status("/proc/self/status");
    std::string field;
    while (status >> field && field != name) {
    }
    double kilobytes = 0;
    status >> kilobytes;
    return kilobytes / 1024;
}

enum class Distance { Near, AcrossRoom };

/// Runs the engine in a process of its own, so that its memory can be measured.
Figures measure(const std::function<Engine()>& open, const std::string& wavs,
                const std::vector<training::Utterance>& utterances, Distance distance) {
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
                if (distance == Distance::AcrossRoom) {
                    samples = training::acrossRoom(samples, figures.recordingN);
                }
                figures.speech += double(samples.size()) / 16000;
                const double start = processorTime();
                const Words heard = wordsOf(hear(std::move(samples)));
                figures.processor += processorTime() - start;
                figures.wordN += static_cast<int>(u.words.size());
                figures.errorN += errorsIn(u.words, heard);
                figures.misheardN += heard != u.words;
                figures.recordingN++;
                figures.acceptedN += !heard.empty();
            }
            figures.ownMemory = memoryOf("RssAnon:") - ownBefore;
        } catch (...) {
            _exit(training::reportFailure());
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

/// Two folders with the same recordings: without and with noise.
struct Recordings {
    std::string clean;
    std::string noisy;
};

/// The recordings of a speaker, and the grammar for them.
struct Session {
    std::string grammar;
    std::string lexicon;  ///< A lexicon of words that the recognizer may lack.
    Recordings recordings;
    std::vector<training::Utterance> utterances;
    float accepted = training::Listener::kAccepted;  ///< The confidence that our results need.
};

enum class Count { Errors, Accepted };
enum class Partner { PocketSphinx, None };

/// Has a column for each recognizer, and one for PocketSphinx if it takes part.
class Table {
public:
    Table(const std::string& title, std::vector<std::string> recognizers, std::string lexicon,
          Partner partner = Partner::PocketSphinx)
        : recognizers_(std::move(recognizers)),
          lexicon_(std::move(lexicon)),
          all_(recognizers_.size() + (partner == Partner::PocketSphinx)) {
        std::printf("%-48s", title.c_str());
        for (const std::string& folder : recognizers_) {
            std::printf("%14s", std::filesystem::path(folder).filename().c_str());
        }
        if (partner == Partner::PocketSphinx) std::printf("%14s", "PocketSphinx");
        std::printf("\n");
    }

    /// Adds a row for the recordings without noise, and one for the same with noise.
    void compare(const std::string& title, const std::vector<Session>& sessions, Count count) {
        compare(title + ", clean", sessions, &Recordings::clean, count, Distance::Near);
        compare(title + ", noisy", sessions, &Recordings::noisy, count, Distance::Near);
    }
    /// Adds a row for the recordings without noise, but with the speaker some metres away. The
    /// rooms differ from those in the training, but are simulated in the same way.
    void compareAcrossRoom(const std::string& title, const std::vector<Session>& sessions) {
        compare(title + ", across a room", sessions, &Recordings::clean, Count::Errors,
                Distance::AcrossRoom);
    }

    void end() const {
        std::printf("%-48s", "errors in all");
        for (const Figures& f : all_) std::printf("%14d", f.errorN);
        std::printf("\n%-48s",
                    ("of " + std::to_string(all_[0].recordingN) + " recordings, misheard").c_str());
        for (const Figures& f : all_) std::printf("%14d", f.misheardN);
        std::printf("\n%-48s", "processor time for a second of sound");
        for (const Figures& f : all_) std::printf("%12.4f s", f.processor / f.speech);
        std::printf("\n%-48s", "memory of its own, at most");
        for (const Figures& f : all_) std::printf("%11.1f MB", f.ownMemory);
        std::printf("\n\n");
    }

private:
    void compare(const std::string& title, const std::vector<Session>& sessions,
                 std::string Recordings::*version, Count count, Distance distance) {
        std::vector<Figures> row(all_.size());
        for (const Session& s : sessions) {
            for (std::size_t r = 0; r < row.size(); ++r) {
                const auto open = [&] {
                    if (r == recognizers_.size()) {
                        return openSphinx(s.lexicon.empty() ? lexicon_ : s.lexicon, s.grammar);
                    }
                    return openLibrary(recognizers_[r], s.grammar, s.lexicon, s.accepted);
                };
                row[r].add(measure(open, s.recordings.*version, s.utterances, distance));
            }
        }
        const bool isAccepted = count == Count::Accepted;
        const int n = isAccepted ? row[0].recordingN : row[0].wordN;
        std::printf("%-48s", (std::to_string(n) + " " + title).c_str());
        for (std::size_t r = 0; r < row.size(); ++r) {
            Figures& f = row[r];
            if (isAccepted) {
                f.errorN = f.misheardN = f.acceptedN;
                std::printf("%14d", f.errorN);
            } else {
                std::printf("%12.1f %%", 100.0 * f.errorN / n);
            }
            all_[r].add(f);
        }
        std::printf("\n");
        std::fflush(stdout);
    }

    std::vector<std::string> recognizers_;
    std::string lexicon_;
    std::vector<Figures> all_;
};

/// Sorts the recordings of a list by the speakers' folders, and makes a session for each speaker.
std::vector<Session> bySpeaker(const std::string& list, const Session& about) {
    std::map<std::string, Session> speakers;
    for (training::Utterance& u : training::listUtterances({list}, about.recordings.clean)) {
        const std::string speaker = u.id.substr(0, u.id.find('/'));
        speakers.try_emplace(speaker, about).first->second.utterances.push_back(std::move(u));
    }
    std::vector<Session> all;
    for (auto& [name, session] : speakers) all.push_back(std::move(session));
    return all;
}

void judgeByStrangers(Table& table, const std::string& folder, const std::string& lists) {
    const Recordings recordings{folder + "/clean", folder + "/noisy"};
    // If whole phrases can be chosen, words that are recognised well hide others that aren't. So
    // the last test uses single words: it judges the network, and no result is refused.
    const struct {
        const char* title;
        std::string list;
        std::string grammar;
        float accepted = training::Listener::kAccepted;
    } kinds[] = {{"single words", "words", "words"},
                 {"words in phrases", "phrases", "phrases"},
                 {"words in phrases, word by word", "phrases", "word-by-word", 0}};
    for (const auto& [title, list, grammar, accepted] : kinds) {
        const Session about{
            folder + "/" + grammar + ".jsgf", folder + "/lexicon", recordings, {}, accepted};
        const std::vector<Session> sessions = bySpeaker(folder + "/" + list + ".txt", about);
        table.compare(title, sessions, Count::Errors);
        table.compareAcrossRoom(title, sessions);
    }
    const Session commands{lists + "/commands.jsgf", "", recordings, {}};
    table.compare("phrases taken for other commands", bySpeaker(folder + "/phrases.txt", commands),
                  Count::Accepted);
    const Session numbers{lists + "/numbers.jsgf", "", recordings, {}};
    table.compare("sounds taken for numbers", bySpeaker(folder + "/sounds.txt", numbers),
                  Count::Accepted);
}

/// A large grammar. It has the phrases that are said, and others of the same length with words from
/// a lexicon. Its files are deleted with the object.
class LargeGrammar {
public:
    LargeGrammar(const std::vector<training::Utterance>& said,
                 const std::vector<std::string>& lexicons)
        : LargeGrammar() {
        if (said.empty()) throw std::runtime_error("no recordings of phrases");
        // Each pronunciation is kept once, since lexicons have words in common.
        std::set<std::string> lines;
        for (const std::string& path : lexicons) {
            std::ifstream in(path);
            if (!in) throw std::runtime_error("can't read " + path);
            for (std::string line; std::getline(in, line);) lines.insert(line);
        }
        std::ofstream lexiconFile(lexicon());
        for (const std::string& line : lines) lexiconFile << line << '\n';
        lexiconFile.close();

        Words words;
        for (const auto& [word, pronunciations] : training::Lexicon(lexicon()).words) {
            words.push_back(word);
        }
        std::set<Words> phrases;
        for (const training::Utterance& u : said) phrases.insert(u.words);
        training::Chance chance(1);
        while (phrases.size() < kPhraseN) {
            Words phrase(said[chance.below(said.size())].words.size());
            for (std::string& word : phrase) word = words[chance.below(words.size())];
            phrases.insert(std::move(phrase));
        }
        std::ofstream file(grammar());
        file << "#JSGF V1.0;\ngrammar large;\npublic <large> =";
        const char* before = "\n   ";
        for (const Words& phrase : phrases) {
            file << std::exchange(before, "\n  |");
            for (const std::string& word : phrase) file << ' ' << word;
        }
        file << ";\n";
        file.close();
        if (!lexiconFile || !file) throw std::runtime_error("can't write to " + folder_.string());
    }
    ~LargeGrammar() {
        std::error_code ignored;
        std::filesystem::remove_all(folder_, ignored);
    }
    LargeGrammar(const LargeGrammar&) = delete;
    LargeGrammar& operator=(const LargeGrammar&) = delete;

    std::string grammar() const { return folder_ / "phrases.jsgf"; }
    std::string lexicon() const { return folder_ / "lexicon"; }

private:
    static constexpr std::size_t kPhraseN = 50000;

    LargeGrammar() {
        std::string folder = std::filesystem::temp_directory_path() / "large-grammar-XXXXXX";
        if (!mkdtemp(folder.data())) throw std::runtime_error("can't make " + folder);
        folder_ = folder;
    }

    std::filesystem::path folder_;
};

void judgeLargeGrammar(const std::string& data, const std::vector<std::string>& recognizers) {
    const std::string folder = data + "/strangers/development";
    const std::string list = folder + "/phrases.txt";
    const Recordings recordings{folder + "/clean", folder + "/noisy"};
    const LargeGrammar large(training::listUtterances({list}, recordings.clean),
                             {data + "/lexicon", folder + "/lexicon"});
    Table table("among 50,000 phrases", recognizers, "", Partner::None);
    table.compare("words in phrases",
                  bySpeaker(list, {large.grammar(), large.lexicon(), recordings, {}}),
                  Count::Errors);
    table.end();
}

/// Tests dictation with sentences that somebody reads aloud. Only if all recognizers have a
/// recognizer for free text in the same folder.
void judgeFreeText(const std::string& folder, const std::vector<std::string>& recognizers) {
    for (const std::string& r : recognizers) {
        if (!std::filesystem::exists(r + "/en-dictation.tn.gz")) return;
    }
    Session text{kFreeText, "", {folder + "/clean", folder + "/noisy"}, {}};
    text.utterances = training::listUtterances({folder + "/phrases.txt"}, text.recordings.clean);
    std::erase_if(text.utterances, [](const auto& u) { return !u.id.starts_with("librivox/"); });
    Table table("free text", recognizers, "");
    table.compare("words", {text}, Count::Errors);
    table.end();
}

/// Returns the session with all recordings of a list.
std::vector<Session> withList(const std::string& list, Session session) {
    session.utterances = training::listUtterances({list}, session.recordings.clean);
    return {session};
}

}  // namespace

int main(int argc, char** argv) try {
    const std::string people = argc > 1 ? argv[1] : "";
    const bool isKnown = people == "known";
    const bool isLarge = people == "large";
    if (argc < 5 || (!isKnown && !isLarge && people != "development" && people != "fresh")) {
        std::fprintf(stderr, "usage: %s development|fresh|known|large DATA LISTS RECOGNIZERS...\n",
                     argv[0]);
        return 2;
    }
    const std::string data = argv[2];
    const std::string lists = argv[3];
    const Recordings hers{data + "/wav", data + "/wav/noisy"};
    QEL::TessaronInit();
    if (isLarge) {
        judgeLargeGrammar(data, {argv + 4, argv + argc});
        return 0;
    }
    Table table(people, {argv + 4, argv + argc}, data + "/lexicon");
    const Session numbers{lists + "/numbers.jsgf", "", hers, {}};
    const Session commands{lists + "/commands.jsgf", "", hers, {}};
    if (!isKnown) judgeByStrangers(table, data + "/strangers/" + people, lists);
    const std::vector<Session> rows = withList(lists + "/judge/numbers.txt", numbers);
    if (people == "development") {
        table.compare("words in the known speaker's numbers", rows, Count::Errors);
    }
    if (isKnown) {
        table.compare("words in numbers", rows, Count::Errors);
        table.compare("number words alone", withList(lists + "/train/numbers.txt", numbers),
                      Count::Errors);
        table.compare("words in commands", withList(lists + "/train/commands.txt", commands),
                      Count::Errors);
        table.compare("other words taken for commands",
                      withList(lists + "/train/words.txt", commands), Count::Accepted);
    }
    table.end();
    if (people == "development") {
        judgeFreeText(data + "/strangers/development", {argv + 4, argv + argc});
    }
    return 0;
} catch (...) {
    return training::reportFailure();
}
