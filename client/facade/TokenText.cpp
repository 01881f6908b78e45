#include "client/facade/TokenText.h"

#include <utility>

namespace ORV {

using QEL::String;

namespace {

/// A spoken form must not end its field.
std::string spokenText(const String& form, bool blanksSeparate) {
    std::string text = form.utf8();
    replaceAll(text, '|', "\xEF\xBD\x9C");
    replaceAll(text, ':', "\xEF\xBC\x9A");
    if (blanksSeparate) replaceAll(text, ' ', "_");
    return text;
}

std::string stateAt(const OrvDsrsRecognizerTools::Path& path, unsigned int token, unsigned int i) {
    // A path that is too short tells no states.
    if (static_cast<unsigned int>(path.size()) < token + 2) return {};
    return std::to_string(path[static_cast<int>(token + i)]);
}

}  // namespace

std::string TokenText::suffix(long long start, long long end, const String& spoken,
                              const std::string& firstState, const std::string& lastState) const {
    std::string text;
    std::string pending;  // Missing fields at the end go with their delimiters.
    const auto add = [&](bool isShown, auto makeField) {
        if (isShown) text += std::exchange(pending, "") + makeField();
        pending += ':';
    };
    add(hasTimes, [&] { return std::to_string(shiftedTime(start, offset)); });
    add(hasTimes, [&] { return std::to_string(shiftedTime(end, offset)); });
    add(hasSpokenForm, [&] { return spokenText(spoken, blanksSeparate); });
    add(!firstState.empty(), [&] { return firstState; });
    add(!lastState.empty(), [&] { return lastState; });
    return text;
}

std::string TokenText::suffix(const OrvDsrsRecognizerTools::Context* context, unsigned int token,
                              const OrvDsrsRecognizerTools::Path& path) const {
    return suffix(context->getStartTime(token), context->getEndTime(token),
                  context->getSpokenForm(token), stateAt(path, token, 0), stateAt(path, token, 1));
}

std::string TokenText::join(const std::string& word, const std::string& confidence,
                            const std::string& suffix) {
    std::string text = word;
    if (!confidence.empty() || !suffix.empty()) text += ':' + confidence;
    if (!suffix.empty()) text += ':' + suffix;
    return text;
}

std::string numberText(float x) { return String::valueOf(x).utf8(); }

std::int32_t shiftedTime(long long ms, int offset) {
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(ms) +
                                     static_cast<std::uint32_t>(offset));
}

void put(QEL::StringBuffer& out, const std::string& text) {
    out->append(text.data(), static_cast<int>(text.size()));
}

void replaceAll(std::string& text, char c, const char* replacement) {
    std::string result;
    for (const char x : text) {
        if (x == c) {
            result += replacement;
        } else {
            result += x;
        }
    }
    text = std::move(result);
}

}  // namespace ORV
