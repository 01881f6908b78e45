/*
 * Builds a decoding task from PocketSphinx's installed model and test recordings, and runs
 * PocketSphinx's own search over it. The task is made once: it parses the model definition, lets a
 * decoder log the senone scores of each recording, joins the dictionary with word costs, and
 * writes a matching dictionary and unigram model into a temporary folder. A search object loads
 * these files and replays a logged score file, so no audio is processed while searching. Both
 * classes meet in that folder, and SphinxTask::get() must return a task before a SphinxSearch is
 * constructed.
 */
#include "decoder/PocketSphinx.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

#include "lm/EnglishModel.h"

// Functions of PocketSphinx. They are declared here, since its headers need others that no package
// installs. Objects are only used through pointers.
extern "C" {
void const* ps_args();
// The variable arguments are strings in pairs of option and value, and a null pointer ends them.
void* cmd_ln_init(void* config, void const* definitions, int strict, ...);
void err_set_logfp(std::FILE* log);
void* ps_init(void* config);
int ps_free(void* decoder);
int ps_start_utt(void* decoder);
int ps_process_raw(void* decoder, std::int16_t const* samples, std::size_t n, int noSearch,
                   int isWhole);
int ps_end_utt(void* decoder);
int ps_decode_senscr(void* decoder, std::FILE* scores);
char const* ps_get_hyp(void* decoder, std::int32_t* score);
int ps_set_lm_file(void* decoder, char const* name, char const* path);
int ps_set_jsgf_string(void* decoder, char const* name, char const* grammar);
int ps_set_search(void* decoder, char const* name);
void* bin_mdef_read(void* config, char const* path);
int bin_mdef_phone_id_nearest(void* mdef, int centre, int left, int right, int position);
}

namespace {

// Both paths end with a slash, because file names are appended to them directly.
const std::string kModels = "/usr/share/pocketsphinx/model/en-us/";
const std::string kSpeech = "/usr/share/pocketsphinx/test/data/librivox/";
constexpr std::size_t kGrammarWordN = 2000;

// Reads the whole file as raw bytes. A file that can't be opened gives an empty vector.
std::vector<char> bytesOf(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Copies the value with memcpy, since p may not be aligned for T, and moves p behind it. The
// caller must make sure that enough bytes remain. The bytes are taken in the machine's own order.
template <class T>
T readAt(const char*& p) {
    T x;
    std::memcpy(&x, p, sizeof x);
    p += sizeof x;
    return x;
}

}  // namespace

const SphinxTask* SphinxTask::get() {
    // The check runs once, so the answer stays the same for the whole process.
    static const bool isThere =
        std::filesystem::exists(kModels) && std::filesystem::exists(kSpeech);
    if (!isThere) return nullptr;
    // Constructed by the first call that gets this far, and destroyed at exit, which also deletes
    // the folder.
    static const SphinxTask task;
    return &task;
}

SphinxTask::SphinxTask() {
    // mkdtemp replaces the six X in place and creates the folder, so it needs a writable string
    // that ends with them.
    folder = std::filesystem::temp_directory_path() / "decoderBenchmarkXXXXXX";
    folder = std::string(mkdtemp(folder.data())) + "/";
    // The order matters: scoreSpeech needs the phones from readModels to number the dictionary's
    // phones, and writeWords needs the words that scoreSpeech collects.
    readModels();
    scoreSpeech();
    writeWords();
}

SphinxTask::~SphinxTask() { std::filesystem::remove_all(folder); }

/// Has PocketSphinx write the scores of all senones, and reads the words of its language model.
void SphinxTask::scoreSpeech() {
    // The look-ahead is switched off, so that each frame is written only once.
    void* config = cmd_ln_init(nullptr, ps_args(), 1, "-hmm", (kModels + "en-us").c_str(), "-lm",
                               (kModels + "en-us.lm.bin").c_str(), "-dict",
                               (kModels + "cmudict-en-us.dict").c_str(), "-senlogdir",
                               folder.c_str(), "-compallsen", "yes", "-fwdflat", "no", "-bestpath",
                               "no", "-pl_window", "0", "-logfn", "/dev/null", nullptr);
    void* decoder = ps_init(config);
    std::ifstream transcription(kSpeech + "transcription");
    for (std::string line; std::getline(transcription, line);) {
        // A line has the form "<s> words </s> (name)".
        const std::size_t bracket = line.find('(');
        // In "<s> go on </s> (a1)" the brackets are at 15 and 18, so two characters from 16 on are
        // taken: "a1".
        const std::string name = line.substr(bracket + 1, line.find(')') - bracket - 1);
        utterances.emplace_back();
        std::istringstream fields(line.substr(0, bracket));
        for (std::string word; fields >> word;) {
            if (word[0] != '<') utterances.back().text.push_back(word);
        }
        const std::vector<char> wave = bytesOf(kSpeech + name + ".wav");
        // Skips the 44 bytes of the WAV header. The rest are samples of two bytes.
        std::vector<std::int16_t> samples((wave.size() - 44) / 2);
        std::memcpy(samples.data(), wave.data() + 44, samples.size() * 2);
        // The decoder chooses the name of its score file itself. The new file is therefore found
        // by comparing the folder before and after the utterance, and is renamed to the path that
        // belongs to the utterance's index.
        const std::set<std::filesystem::path> before = files();
        ps_start_utt(decoder);
        ps_process_raw(decoder, samples.data(), samples.size(), 0, 1);
        ps_end_utt(decoder);
        const std::string path = scoresPath(utterances.size() - 1);
        for (const std::filesystem::path& file : files()) {
            if (!before.count(file)) std::filesystem::rename(file, path);
        }
        utterances.back().scores = readScores(path);
    }
    ps_free(decoder);

    std::map<std::string, int> numbers;
    // Inverts the list of phones, so that the dictionary's names can be turned into indices.
    for (int p = 0; p < phoneN(); ++p) numbers[phones[static_cast<std::size_t>(p)]] = p;
    std::map<std::string, double> costs;
    const QEL::build::NgramTable& table = QEL::EnglishModel::get()->table;
    for (const QEL::build::Ngram& word : table.ngrams[0]) {
        // The table holds logarithms to base 10, while costs are negative natural logarithms: a
        // score of -2 becomes 4.605.
        costs[table.words[word.words[0]]] = -word.score * std::log(10.0);
    }
    std::ifstream file(kModels + "cmudict-en-us.dict");
    for (std::string line; std::getline(file, line);) {
        std::istringstream fields(line);
        Word word;
        fields >> word.text;
        // Further pronunciations are written like "read(2)" and get the cost of "read". Words that
        // the language model doesn't know are left out.
        const auto cost = costs.find(word.text.substr(0, word.text.find('(')));
        if (cost == costs.end()) continue;
        word.cost = cost->second;
        // A phone that the model lacks makes at() throw.
        for (std::string phone; fields >> phone;) word.phones.push_back(numbers.at(phone));
        words.push_back(word);
    }
}

std::set<std::filesystem::path> SphinxTask::files() const {
    std::set<std::filesystem::path> paths;
    for (const auto& file : std::filesystem::directory_iterator(folder)) paths.insert(file.path());
    return paths;
}

SphinxTask::Scores SphinxTask::readScores(const std::string& path) const {
    const std::vector<char> bytes = bytesOf(path);
    const std::string text(bytes.data(), std::min<std::size_t>(bytes.size(), 1000));
    // The scores begin 4 bytes after the 7 characters of "endhdr\n", which are looked for in the
    // first 1000 bytes only.
    const char* p = bytes.data() + text.find("endhdr\n") + 7 + 4;
    Scores scores;
    while (p < bytes.data() + bytes.size()) {
        // Each frame is a 16-bit count followed by that many 16-bit scores, so a frame with 3
        // scores takes 8 bytes.
        const auto n = readAt<std::int16_t>(p);
        scores.emplace_back(n);
        std::memcpy(scores.back().data(), p, static_cast<std::size_t>(n) * 2);
        p += 2 * n;
    }
    return scores;
}

/// The file contains names, a tree for finding phones, and the phones with their sequences of
/// senones.
void SphinxTask::readModels() {
    const std::string path = kModels + "en-us/mdef";
    // PocketSphinx's own copy answers the lookups in senonesOf. The file is parsed again below to
    // get the arrays to which those lookups lead.
    mdef = bin_mdef_read(nullptr, path.c_str());
    const std::vector<char> bytes = bytesOf(path);
    const char* p = bytes.data() + 8;
    const auto headerSize = readAt<std::int32_t>(p);
    p += headerSize;
    std::int32_t counts[10];
    for (std::int32_t& count : counts) count = readAt<std::int32_t>(p);
    const int phoneN = counts[0], allN = counts[1], treeN = counts[8];
    silence = counts[9];
    const char* names = p;
    for (int i = 0; i < phoneN; ++i) {
        // The names end with a zero byte, which the added 1 skips.
        phones.emplace_back(p);
        p += phones.back().size() + 1;
    }
    // The names are padded to a multiple of 4 bytes, counted from their start: 10 bytes take up
    // 12. The tree's nodes of 8 bytes each are skipped.
    p = names + (p - names + 3) / 4 * 4 + 8 * treeN;
    for (int i = 0; i < allN; ++i) {
        // An entry has 12 bytes, of which only the first 4, the number of the sequence, are kept.
        sequenceOfPhone.push_back(readAt<std::int32_t>(p));
        p += 8;
    }
    senones.resize(static_cast<std::size_t>(readAt<std::int32_t>(p)));
    std::memcpy(senones.data(), p, senones.size() * 2);
}

// A sequence has three senones, so number 5 starts at index 15. The pointer leads into the task's
// own vector and isn't to be freed.
const std::uint16_t* SphinxTask::senonesOf(int phone, int left, int right) const {
    const int id = bin_mdef_phone_id_nearest(mdef, phone, left, right, 0);
    return senones.data() + 3 * sequenceOfPhone[static_cast<std::size_t>(id)];
}

/// Writes the dictionary, and a language model that only has the words' own probabilities.
void SphinxTask::writeWords() {
    std::ofstream dict(folder + "words.dict");
    std::map<std::string, double> costs;
    for (const Word& word : words) {
        dict << word.text;
        for (int p : word.phones) dict << ' ' << phones[static_cast<std::size_t>(p)];
        dict << '\n';
        // Pronunciations of one word fall together here, so the model lists each word once and its
        // count is right.
        costs[word.text.substr(0, word.text.find('('))] = word.cost;
    }
    std::ofstream model(folder + "words.arpa");
    // The 2 stands for <s> and </s>, which aren't among the costs.
    model << "\\data\\\nngram 1=" << costs.size() + 2 << "\n\n\\1-grams:\n-99 <s>\n-2 </s>\n";
    for (const auto& [word, cost] : costs) model << -cost / std::log(10.0) << ' ' << word << '\n';
    model << "\n\\end\\\n";
    std::size_t i = 0;
    for (const auto& [word, cost] : costs) {
        const bool isPlain = word.find_first_not_of("abcdefghijklmnopqrstuvwxyz") == word.npos;
        // Only plain words advance i, because && stops early. Taking words at a fixed step from
        // the sorted map spreads them over the alphabet. kWordN must not be smaller than
        // kGrammarWordN, or the step would be 0.
        if (isPlain && i++ % (QEL::EnglishModel::kWordN / kGrammarWordN) == 0)
            grammarWords.push_back(word);
    }
}

SphinxSearch::SphinxSearch() {
    const std::string& folder = SphinxTask::get()->folder;
    decoder = ps_init(cmd_ln_init(nullptr, ps_args(), 1, "-hmm", (kModels + "en-us").c_str(), "-lm",
                                  (folder + "words.arpa").c_str(), "-dict",
                                  (folder + "words.dict").c_str(), "-fwdflat", "no", "-bestpath",
                                  "no", "-pl_window", "0", "-logfn", "/dev/null", nullptr));
}

SphinxSearch::~SphinxSearch() { ps_free(decoder); }

void SphinxSearch::useGrammar() {
    std::string text = "#JSGF V1.0;\ngrammar words;\npublic <words> = (";
    const char* separator = "";
    for (const std::string& word : SphinxTask::get()->grammarWords) {
        // The exchange yields "" for the first word and " | " afterwards, so "a" and "b" give "(a
        // | b)+".
        text += std::exchange(separator, " | ") + word;
    }
    ps_set_jsgf_string(decoder, "words", (text + ")+;\n").c_str());
    ps_set_search(decoder, "words");
}

void SphinxSearch::useTrigrams() {
    const std::string path = SphinxTask::get()->folder + "trigrams.arpa";
    // The file is written once and then shared by later searches.
    if (!std::filesystem::exists(path)) QEL::EnglishModel::get()->write(path);
    ps_set_lm_file(decoder, "trigrams", path.c_str());
    ps_set_search(decoder, "trigrams");
}

long SphinxSearch::search(std::size_t utterance) {
    char* text = nullptr;
    std::size_t size = 0;
    std::FILE* log = open_memstream(&text, &size);
    // The number of evaluated HMMs is only found in the log, so the log is directed into memory
    // during the search.
    err_set_logfp(log);
    std::FILE* scores = std::fopen(SphinxTask::get()->scoresPath(utterance).c_str(), "rb");
    ps_decode_senscr(decoder, scores);
    std::fclose(scores);
    // The library must let go of the stream before it is closed. Only closing it makes text
    // complete and valid for the search below.
    err_set_logfp(nullptr);
    std::fclose(log);
    // The line reads "123 channels searched (4/fr)", or "123 HMMs (4/fr)" for grammars.
    const char* line = std::strstr(text, " channels searched");
    if (!line) line = std::strstr(text, " HMMs (");
    long n = 0;
    // Walks back from the space over the digits, three steps for "123 channels searched". If
    // neither phrase occurs, the result is 0.
    if (line) {
        while (line > text && std::strchr("0123456789", line[-1])) --line;
        n = std::atol(line);
    }
    std::free(text);
    return n;
}

void SphinxSearch::makeTree() {
    ps_set_lm_file(decoder, "other", (SphinxTask::get()->folder + "words.arpa").c_str());
}

std::string SphinxSearch::result() {
    // There is no text when nothing was recognized, which becomes an empty string.
    const char* text = ps_get_hyp(decoder, nullptr);
    return text ? text : "";
}
