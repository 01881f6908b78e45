#include "client/facade/AudioLogs.h"

#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <set>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "base/FileSystem.h"
#include "client/facade/OrvFileTools.h"
#include "client/facade/Version.h"
#include "client/runtime/DecimalText.h"

namespace ORV {

namespace {

constexpr int kMaxCount = 99999;
constexpr int kSpareCharacters = 37;  ///< For underscores and the extension.
constexpr int kSpeexQuality = 8;
constexpr int kSpeexComplexity = 1;
constexpr const char* kFirstLine = "# encoding=UTF-8\r\n";

bool exists(const std::string& name) {
    struct stat status;
    return stat(name.c_str(), &status) == 0;
}

/// Where the extension begins, or the end of a name without one.
std::size_t extensionOf(const std::string& name) {
    const std::size_t separator = name.find_last_of("/\\");
    const std::size_t dot = name.rfind('.');
    const bool isDirectory = separator != name.npos && dot < separator;
    return dot == name.npos || isDirectory ? name.size() : dot;
}

std::string datNameOf(const std::string& name, const char* ending) {
    return name.substr(0, extensionOf(name)) + ending;
}

const char* extensionFor(int format, int samplesPerSec) {
    if (format == 1) return ".wav";
    if (format == 2) return ".spx";
    if (format != 0) return "";
    switch (samplesPerSec) {
        case 8000:
            return ".a08";
        case 11025:
            return ".a11";
        case 22050:
            return ".a22";
        case 32000:
            return ".a32";
        case 44100:
            return ".a44";
        case 48000:
            return ".a48";
        default:
            return ".adc";
    }
}

/// A pattern with its placeholders filled in.
struct FilledPattern {
    std::string text;
    bool hasPlaceholder = false;
    bool hasTime = false;

    FilledPattern(std::string_view pattern, std::time_t now, int recordingCount, int segmentCount) {
        std::tm t;
        localtime_r(&now, &t);
        const auto add = [this](const char* format, auto... values) {
            char buffer[64];
            std::snprintf(buffer, sizeof buffer, format, values...);
            text += buffer;
            hasPlaceholder = true;
        };
        while (!pattern.empty()) {
            const std::size_t begin = std::min(pattern.find('%'), pattern.size());
            text += pattern.substr(0, begin);
            const std::size_t end = pattern.find('%', begin + 1);
            if (end == pattern.npos) return;
            const std::string_view name = pattern.substr(begin + 1, end - begin - 1);
            if (name.empty()) {
                text += '%';
            } else if (name == "ymd") {
                add("%04d%02d%02d", t.tm_year + 1900, t.tm_mon + 1, t.tm_mday);
            } else if (name == "hms") {
                add("%02d%02d%02d", t.tm_hour, t.tm_min, t.tm_sec);
                hasTime = true;
            } else if (name == "rcnt") {
                add("%05d", recordingCount);
            } else if (name == "scnt") {
                add("%05d", segmentCount);
            }
            pattern.remove_prefix(end + 1);
        }
    }
};

struct NameRegistry {
    std::mutex mutex;
    std::multiset<std::string> names;
};

/// The names of the whole process that were given out and whose files may not exist yet.
NameRegistry& claimedNames() {
    static NameRegistry& registry = *new NameRegistry;  // Facades may outlive static objects.
    return registry;
}

void setText(std::string& target, const char* text) { target = text ? text : ""; }

void advance(int& count) { count = count < kMaxCount ? count + 1 : 0; }

std::string seconds(int ms) {
    const std::string text = decimalText(static_cast<float>(ms) / 1000.0f, 3);
    return std::string(9 - std::min<std::size_t>(text.size(), 9), ' ') + text;
}

}  // namespace

std::string DatSettings::toText() const {
    std::string text;
    const auto add = [&](const char* name, const std::string& value) {
        text.append("# ").append(name).append("=").append(value).append("\r\n");
    };
    add("recognizerFileName", recognizerFileName);
    add("speakerRecognizerFileName", speakerRecognizerFileName);
    add("grammarFileNames", grammarFileNames);
    add("speedVsAccuracy", decimalText(speedVsAccuracy));
    add("confidenceLevel", decimalText(confidenceLevel));
    add("completeTimeout", std::to_string(completeTimeout));
    add("wildcardModelPenalty", decimalText(wildcardModelPenalty));
    add("mode", std::to_string(mode));
    add("learning", std::to_string(learning));
    add("profileId", profileId);
    add("maxDecodingTime", std::to_string(maxDecodingTime));
    add("maxResponseTime", std::to_string(maxResponseTime));
    add("maxDecodingRate", decimalText(maxDecodingRate));
    add("targetResponseTime", std::to_string(targetResponseTime));
    add("targetDecodingRate", decimalText(targetDecodingRate));
    add("segmenterType", segmenterType);
    add("segmenterProperties", segmenterProperties);
    return text;
}

/// Keeps others from choosing the same names until their files exist.
class AudioLogs::NameClaim {
public:
    explicit NameClaim(std::vector<std::string> names) : names_(std::move(names)) {
        claimedNames().names.insert(names_.begin(), names_.end());  // The caller holds the mutex.
    }
    ~NameClaim() {
        NameRegistry& registry = claimedNames();
        const std::lock_guard lock(registry.mutex);
        for (const std::string& name : names_) registry.names.erase(registry.names.find(name));
    }
    NameClaim(const NameClaim&) = delete;
    NameClaim& operator=(const NameClaim&) = delete;

private:
    const std::vector<std::string> names_;
};

AudioLogs::AudioLogs(const MessageLog& log)
    : log_(log),
      producerName_(std::string("vevezuroz ") + kInternalVersion + " version " + kVersion) {}

// What the host sets

void AudioLogs::setPathName(Kind kind, const char* directory) {
    const std::lock_guard lock(mutex_);
    setText(settings_[kind].path, directory);
}

void AudioLogs::setFileName(Kind kind, const char* pattern) {
    const std::lock_guard lock(mutex_);
    setText(settings_[kind].fileName, pattern);
    if (kind == Recording) datNames_ = {};
}

void AudioLogs::setFormat(Kind kind, int format) {
    const std::lock_guard lock(mutex_);
    settings_[kind].format = format;
}

const char* AudioLogs::getPathName(Kind kind) {
    const std::lock_guard lock(mutex_);
    pathAnswer_[kind] = settings_[kind].path;
    return pathAnswer_[kind].empty() ? nullptr : pathAnswer_[kind].c_str();
}

const char* AudioLogs::getFileName(Kind kind) {
    const std::lock_guard lock(mutex_);
    fileAnswer_[kind] = settings_[kind].fileName;
    return fileAnswer_[kind].empty() ? nullptr : fileAnswer_[kind].c_str();
}

int AudioLogs::getFormat(Kind kind) const {
    const std::lock_guard lock(mutex_);
    return settings_[kind].format;
}

bool AudioLogs::hasFileName(Kind kind) const {
    const std::lock_guard lock(mutex_);
    return !settings_[kind].fileName.empty();
}

const char* AudioLogs::getLatestFileName(Kind kind) {
    const std::lock_guard lock(mutex_);
    nameAnswer_[kind] = names_[kind];
    return nameAnswer_[kind].c_str();
}

int AudioLogs::deleteFiles(Kind kind, int days, int sizeMB) const {
    OrvFileTools tools;
    {
        const std::lock_guard lock(mutex_);
        tools.setPathName(settings_[kind].path.c_str());
    }
    tools.setFileExtentions(".adc|.a11|.a08|.wav|.spx");
    return tools.deleteFiles(days, sizeMB);
}

// Names

/// Claims a name for the log. Returns whether a file that exists will be overwritten.
bool AudioLogs::generateAudioLogFileName(Kind kind, const Target& target, int samplesPerSec,
                                         std::string& name) {
    int counts[2];
    {
        const std::lock_guard lock(mutex_);
        std::copy_n(counts_, 2, counts);
    }
    const std::string& path = target.path;
    const std::string directory = path.ends_with('/') || path.ends_with('\\') ? path : path + '/';
    const bool hasDatEnding = target.fileName.size() > 4 && target.fileName.ends_with(".dat");
    const std::string extension = hasDatEnding ? "" : extensionFor(target.format, samplesPerSec);
    const int maxUnderscores = kSpareCharacters - static_cast<int>(extension.size());

    NameRegistry& registry = claimedNames();
    for (;;) {
        const std::time_t now = std::time(nullptr);
        const FilledPattern filled(target.fileName, now, counts[Recording], counts[Segmented]);
        name = directory + filled.text + extension;
        const auto namesOf = [kind](const std::string& audioName) {
            std::vector<std::string> names{audioName};
            // The results of an older recording may have outlived its sound.
            if (kind == Recording) names.push_back(datNameOf(audioName, ".dat"));
            return names;
        };
        std::unique_lock lock(registry.mutex);
        const auto isTaken = [&](const std::string& audioName) {
            const auto names = namesOf(audioName);
            return std::any_of(names.begin(), names.end(), [&](const std::string& n) {
                return registry.names.count(n) > 0 || exists(n);
            });
        };
        bool isOverwritten = isTaken(name);
        if (isOverwritten && filled.hasPlaceholder) {
            const std::size_t end = name.size() - (hasDatEnding ? 4 : extension.size());
            for (int i = 0; i < maxUnderscores && isOverwritten; ++i) {
                name.insert(end, 1, '_');
                isOverwritten = isTaken(name);
            }
            if (isOverwritten && filled.hasTime) {
                lock.unlock();
                while (std::time(nullptr) == now) {
                    std::this_thread::sleep_for(std::chrono::milliseconds(100));
                }
                continue;
            }
        }
        claim_[kind] = std::make_shared<NameClaim>(namesOf(name));
        return isOverwritten;
    }
}

bool AudioLogs::makeDirectories(const std::string& name) const {
    try {
        QEL::FileSystem::mkdir(MessageLog::fromHost(name.c_str()), true);
        return true;
    } catch (...) {
        log_.report("ERROR: can't make directory [", MessageLog::currentMessage(), "]");
        return false;
    }
}

// The log of an utterance

bool AudioLogs::prepareSegmentedAudioLogFile(int samplesPerSec) {
    dropSegmentedAudioLogFile();
    Target target;
    {
        const std::lock_guard lock(mutex_);
        names_[Segmented].clear();
        advance(counts_[Segmented]);
        target = settings_[Segmented];
    }
    if (target.path.empty() || target.fileName.empty() || samplesPerSec == 0) return false;
    std::string name;
    const bool isOverwritten = generateAudioLogFileName(Segmented, target, samplesPerSec, name);
    if (isOverwritten) {
        log_.report("WARNING: Segmented audio file is overwritten [", name, "]");
    }
    segmentedRate_ = samplesPerSec;
    segmentedCount_ = 0;
    // Only encoding takes long. An old file stays until the utterance has its result.
    isWrittenEarly_ = !isOverwritten && target.format == 2;
    const std::lock_guard lock(mutex_);
    names_[Segmented] = name;
    return true;
}

std::string AudioLogs::getSegmentedAudioLogFileName() const {
    const std::lock_guard lock(mutex_);
    return names_[Segmented];
}

bool AudioLogs::openSegmented() {
    const std::string name = getSegmentedAudioLogFileName();
    if (!makeDirectories(name)) return false;
    segmentedFile_.setProducerName(producerName_.c_str());
    if (segmentedFile_.open(name.c_str(), segmentedRate_, 16, 1, 'm', kSpeexQuality,
                            kSpeexComplexity)) {
        return true;
    }
    log_.report("ERROR: can't save segmented audio log file for speaker recognizer: ", name);
    return false;
}

/// What was read of the utterance and not written yet.
bool AudioLogs::writeSegmented(QEL::SampleStreamLogger& utterance) {
    const int end = static_cast<int>(utterance.getCurrentEndTimeInSamples());
    if (end <= segmentedCount_) return true;
    const auto reader = utterance.extractSamples(segmentedCount_, end);
    short samples[4096];
    char bytes[2 * std::size(samples)];
    while (const unsigned int n = reader->read(samples, std::size(samples))) {
        for (unsigned int i = 0; i < n; ++i) {
            bytes[2 * i] = static_cast<char>(samples[i] & 0xFF);
            bytes[2 * i + 1] = static_cast<char>(samples[i] >> 8 & 0xFF);
        }
        segmentedCount_ += static_cast<int>(n);
        if (segmentedFile_.write(bytes, static_cast<int>(2 * n)) == 0) return false;
    }
    return true;
}

void AudioLogs::followUtterance(QEL::SampleStreamLogger& utterance) {
    if (!isWrittenEarly_) return;
    if (!segmentedFile_.isOpened() && !openSegmented()) {
        isWrittenEarly_ = false;
        claim_[Segmented] = nullptr;  // Said once, and enough.
        return;
    }
    writeSegmented(utterance);
}

bool AudioLogs::saveSegmentedAudioLogFile(QEL::SampleStreamLogger& utterance) {
    const std::shared_ptr<NameClaim> claim = std::exchange(claim_[Segmented], nullptr);
    if (!claim) return getSegmentedAudioLogFileName().empty();
    if (!segmentedFile_.isOpened() && !openSegmented()) return false;
    const bool isWritten = writeSegmented(utterance);
    if (segmentedFile_.close() && isWritten) return true;
    log_.report("ERROR: can't save segmented audio log file for speaker recognizer: ",
                getSegmentedAudioLogFileName());
    return false;
}

void AudioLogs::dropSegmentedAudioLogFile() {
    if (segmentedFile_.isOpened()) {
        segmentedFile_.close();
        std::remove(getSegmentedAudioLogFileName().c_str());
    }
    isWrittenEarly_ = false;
    claim_[Segmented] = nullptr;
}

bool AudioLogs::saveSpeakerRecognizerAudioLogFile(const short* samples, int count,
                                                  int samplesPerSec) {
    std::string name = getSegmentedAudioLogFileName();
    if (name.empty() || count <= 0) return true;
    name.insert(extensionOf(name), 1, '@');
    std::string bytes;
    bytes.reserve(2 * static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i) {
        bytes += static_cast<char>(samples[i] & 0xFF);
        bytes += static_cast<char>(samples[i] >> 8 & 0xFF);
    }
    if (!makeDirectories(name)) return false;
    AudioFile file(producerName_.c_str());
    if (file.open(name.c_str(), samplesPerSec, 16, 1, 'm', kSpeexQuality, kSpeexComplexity)) {
        file.write(bytes.data(), static_cast<int>(bytes.size()));
        if (file.close()) return true;
    }
    log_.report("ERROR: can't save segmented audio log file for speaker recognizer: ", name);
    return false;
}

// The log of a recording

void AudioLogs::updateRecordingAudioLogInfo() {
    const std::lock_guard lock(mutex_);
    recordingTarget_ = settings_[Recording];
}

bool AudioLogs::openRecordedAudioLogFile(const Source& source, const DatSettings& settings) {
    Target target;
    {
        const std::lock_guard lock(mutex_);
        names_[Recording].clear();
        datNames_ = {};
        advance(counts_[Recording]);
        target = recordingTarget_;
    }
    if (target.path.empty() || target.fileName.empty()) return false;
    std::string name;
    if (generateAudioLogFileName(Recording, target, source.samplesPerSec, name)) {
        log_.report("WARNING: Recording audio file is overwritten [", name, "]");
    }
    const std::shared_ptr<NameClaim> claim = std::exchange(claim_[Recording], nullptr);
    {
        const std::lock_guard lock(mutex_);
        names_[Recording] = name;
    }
    if (!makeDirectories(name)) return false;

    const bool isDatOnly =
        name.size() >= 4 && strcasecmp(name.c_str() + name.size() - 4, ".dat") == 0;
    if (!isDatOnly && source.hasSamples) {
        recordingFile_.setProducerName(producerName_.c_str());
        if (!recordingFile_.open(name.c_str(), source.samplesPerSec, 16, source.channels, 'm',
                                 kSpeexQuality, kSpeexComplexity)) {
            log_.report("ERROR: can't open file: ", name);
            return false;
        }
    }
    DatNames names{datNameOf(name, ".dat"), ""};
    if (!createDatFile(names.dat)) return false;
    writeToDatFile(names.dat, settings);
    bool isComplete = true;
    if (source.hasSpeakerRecognizer) {
        names.atDat = datNameOf(name, "@.dat");
        isComplete = createDatFile(names.atDat);
        if (!isComplete) names.atDat.clear();
    }
    const std::lock_guard lock(mutex_);
    datNames_ = names;
    return isComplete;
}

void AudioLogs::restartSegmentCount() {
    const std::lock_guard lock(mutex_);
    counts_[Segmented] = 0;
}

int AudioLogs::writeToRecordedAudioLogFile(const char* data, int byteCount) {
    return recordingFile_.isOpened() ? recordingFile_.write(data, byteCount) : 0;
}

void AudioLogs::closeRecordedAudioLogFile() {
    std::string name;
    {
        const std::lock_guard lock(mutex_);
        datNames_ = {};
        name = names_[Recording];
    }
    if (recordingFile_.isOpened() && !recordingFile_.close()) {
        log_.report("ERROR: can't open file: ", name);
    }
}

// The text files beside a recording

AudioLogs::DatNames AudioLogs::getDatNames() const {
    const std::lock_guard lock(mutex_);
    return datNames_;
}

bool AudioLogs::createDatFile(const std::string& name) {
    std::FILE* const file = std::fopen(name.c_str(), "wbe");
    const bool isWritten = file && std::fputs(kFirstLine, file) >= 0;
    {
        const std::lock_guard lock(datMutex_);
        if (lastDatName_ == name) lastDatName_.clear();  // It is empty again.
    }
    if (file && std::fclose(file) == 0 && isWritten) return true;
    log_.report("ERROR: can't open file: ", name);
    return false;
}

/// With the mutex of these files.
void AudioLogs::append(const std::string& datName, const std::string& text) {
    std::FILE* const file = std::fopen(datName.c_str(), "abe");
    const bool isWritten = file && std::fwrite(text.data(), 1, text.size(), file) == text.size();
    if (file && std::fclose(file) == 0 && isWritten) return;
    log_.report("ERROR: can't open file: ", datName);
}

void AudioLogs::writeToDatFile(const std::string& datName, const DatSettings& settings) {
    if (datName.empty()) return;
    std::string text = settings.toText();
    const std::lock_guard lock(datMutex_);
    if (datName == lastDatName_ && text == lastSettings_) return;
    append(datName, text);
    lastDatName_ = datName;
    lastSettings_ = std::move(text);
}

void AudioLogs::writeToDatFile(const std::string& datName, int startMs, int endMs,
                               const std::string& text) {
    if (datName.empty()) return;
    const std::lock_guard lock(datMutex_);
    append(datName, seconds(startMs) + ' ' + seconds(endMs) + " \"" + text + "\"\r\n");
}

}  // namespace ORV
