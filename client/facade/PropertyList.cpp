#include "client/facade/PropertyList.h"

#include <algorithm>
#include <string_view>

namespace ORV {

void PropertyList::add(const std::string& text) {
    constexpr std::string_view kBlanks = " \t\r\n";
    ++textN_;
    std::size_t end = 0;
    for (std::size_t begin; (begin = text.find_first_not_of(kBlanks, end)) != text.npos;) {
        bool isQuoted = false;
        for (end = begin; end < text.size(); ++end) {
            if (!isQuoted && kBlanks.find(text[end]) != kBlanks.npos) break;
            // Only a quote behind '=' or behind another quote opens a quoted part.
            const char before = end > begin ? text[end - 1] : '\0';
            if (text[end] == '"' && (isQuoted || before == '=' || before == '"')) {
                isQuoted = !isQuoted;
            }
        }
        const std::string word = text.substr(begin, end - begin);
        const std::size_t equals = word.find('=');
        if (equals == word.npos) continue;
        const std::string name = word.substr(0, equals);
        remove(name);
        items_.push_back({name, word, textN_});
    }
}

void PropertyList::add(const PropertyList& other) {
    for (const std::string& text : other.getTexts()) add(text);
}

void PropertyList::remove(const std::string& name) {
    std::erase_if(items_, [&](const Item& item) { return item.name == name; });
}

std::string PropertyList::get(const std::string& name) const {
    const auto found = std::find_if(items_.begin(), items_.end(),
                                    [&](const Item& item) { return item.name == name; });
    return found == items_.end() ? "" : found->text;
}

std::vector<std::string> PropertyList::getTexts() const {
    std::vector<std::string> texts;
    int textN = 0;
    for (const Item& item : items_) {
        if (item.textN != textN) texts.emplace_back();
        textN = item.textN;
        texts.back().append(texts.back().empty() ? "" : " ").append(item.text);
    }
    return texts;
}

std::string PropertyList::toText() const {
    std::string all;
    for (const std::string& text : getTexts()) all.append(all.empty() ? "" : " ").append(text);
    return all;
}

}  // namespace ORV
