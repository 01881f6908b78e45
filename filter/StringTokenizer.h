#pragma once

#include <algorithm>
#include <string_view>

namespace filter {

/// Cuts a text at each separator. Between two separators in a row there is an empty piece, and an
/// empty text is one piece. The text must live as long as the tokenizer.
class StringTokenizer {
public:
    StringTokenizer(std::wstring_view text, wchar_t separator)
        : rest_(text), separator_(separator) {}

    int countTokens() const {
        return done_ ? 0 : 1 + static_cast<int>(std::ranges::count(rest_, separator_));
    }
    bool hasMoreTokens() const { return !done_; }
    std::wstring_view nextToken() {
        // Pieces are short, so a loop finds their ends faster than a call.
        std::size_t length = 0;
        while (length < rest_.size() && rest_[length] != separator_) ++length;
        const std::wstring_view token = rest_.substr(0, length);
        done_ = length == rest_.size();
        rest_.remove_prefix(done_ ? rest_.size() : length + 1);
        return token;
    }

private:
    std::wstring_view rest_;
    wchar_t separator_;
    bool done_ = false;
};

}  // namespace filter
