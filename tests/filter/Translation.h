/*
 * Lets tests describe a filter and its translations as plain strings. A settings string becomes a
 * filter whose holder disposes of it, the filter translates a text in two calls, and the result is
 * compared as UTF-8 so that failures can be read. A table of cases goes through these steps one by
 * one.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <sstream>
#include <string>
#include <vector>

#include "filter/Filter.h"

/// Converts a text to UTF-8 for messages.
inline std::string utf8(std::wstring_view text) {
    std::string bytes;
    for (const wchar_t c : text) {
        const auto code = static_cast<char32_t>(c);
        if (code < 0x80) {
            bytes += static_cast<char>(code);
        } else if (code < 0x800) {
            bytes += static_cast<char>(0xC0 | code >> 6);
            bytes += static_cast<char>(0x80 | (code & 0x3F));
        } else {
            // The euro sign 0x20AC splits into 2, 2 and 0x2C and becomes E2 82 AC.
            bytes += static_cast<char>(0xE0 | code >> 12);
            bytes += static_cast<char>(0x80 | (code >> 6 & 0x3F));
            bytes += static_cast<char>(0x80 | (code & 0x3F));
        }
    }
    return bytes;
}

struct Disposer {
    void operator()(IResultFilter* filter) const { disposeFilter(filter); }
};
using FilterHolder = std::unique_ptr<IResultFilter, Disposer>;

/// Makes a filter. The text has the mode, then names and values:
/// "pre;Language=en;DefaultCommaType=1".
inline FilterHolder makeFilter(const std::wstring& settings) {
    std::vector<std::wstring> items;
    std::wistringstream stream(settings);
    for (std::wstring item; std::getline(stream, item, L';');) items.push_back(item);
    // Empty settings yield no items, so the mode is then null.
    FilterHolder filter(createFilter(items.empty() ? nullptr : items[0].c_str()));
    for (std::size_t i = 1; i < items.size(); ++i) {
        const std::size_t equals = items[i].find(L'=');
        EXPECT_EQ(setProperty(filter.get(), items[i].substr(0, equals).c_str(),
                              items[i].substr(equals + 1).c_str()),
                  1)
            << utf8(items[i]);
    }
    return filter;
}

inline std::wstring run(IResultFilter* filter, const std::wstring& text) {
    // The first call translates and returns the size with the closing zero, or 0 for a refusal.
    // The second passes no text and fetches the stored result, so nothing else may be translated
    // in between.
    const int size = translate(filter, text.c_str(), nullptr, 0);
    if (size == 0) return L"(refused)";
    std::wstring output(static_cast<std::size_t>(size), L'#');
    EXPECT_EQ(translate(filter, nullptr, output.data(), size), size);
    EXPECT_EQ(output.back(), 0);
    output.pop_back();
    return output;
}

struct Translation {
    const wchar_t* settings;
    const wchar_t* text;
    const wchar_t* expected;
};

template <std::size_t N>
void expectTranslations(const Translation (&cases)[N]) {
    // Each case gets its own filter, which lives until the end of the statement, so no state
    // passes from one case to the next.
    for (const Translation& c : cases)
        EXPECT_EQ(utf8(run(makeFilter(c.settings).get(), c.text)), utf8(c.expected))
            << utf8(c.settings) << "  " << utf8(c.text);
}
