#include "client/facade/DatFiles.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "client/runtime/DecimalText.h"

namespace ORV {

namespace {

constexpr const char* kFirstLine = "# encoding=UTF-8\r\n";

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
    add("grammarFileNames", MessageLog::maskAddresses(grammarFileNames));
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

bool DatFiles::createDatFile(const std::string& name) {
    std::FILE* const file = std::fopen(name.c_str(), "wbe");
    const bool isWritten = file && std::fputs(kFirstLine, file) >= 0;
    {
        const std::lock_guard lock(mutex_);
        // The new file lacks the settings that were written last.
        if (lastName_ == name) lastName_.clear();
    }
    if (file && std::fclose(file) == 0 && isWritten) return true;
    log_.reportLostFile("ERROR: can't open file: ", name);
    return false;
}

/// The caller holds the mutex.
void DatFiles::append(const std::string& name, const std::string& text) {
    std::FILE* const file = std::fopen(name.c_str(), "abe");
    const bool isWritten = file && std::fwrite(text.data(), 1, text.size(), file) == text.size();
    if (file && std::fclose(file) == 0 && isWritten) return;
    log_.reportLostFile("ERROR: can't open file: ", name);
}

void DatFiles::writeToDatFile(const std::string& name, const DatSettings& settings) {
    if (name.empty()) return;
    std::string text = settings.toText();
    const std::lock_guard lock(mutex_);
    if (name == lastName_ && text == lastSettings_) return;
    append(name, text);
    lastName_ = name;
    lastSettings_ = std::move(text);
}

void DatFiles::writeToDatFile(const std::string& name, int startMs, int endMs,
                              const std::string& text) {
    if (name.empty()) return;
    const std::lock_guard lock(mutex_);
    append(name, seconds(startMs) + ' ' + seconds(endMs) + " \"" + text + "\"\r\n");
}

}  // namespace ORV
