/*
 * Reads a pronunciation dictionary, one word and its phones per line, into memory. Phones are
 * stored as numbers that index a list of their names, and spellings and words run in parallel, so
 * one index serves both.
 */
#pragma once

#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

/// The dictionary of Debian's package `pocketsphinx-en-us`. Empty when the package is missing.
struct EnglishWords {
    static constexpr const char* kFolder = "/usr/share/pocketsphinx/model/en-us/";

    EnglishWords() {
        std::ifstream file(std::string(kFolder) + "cmudict-en-us.dict");
        std::map<std::string, int> numbers;
        for (std::string line; std::getline(file, line);) {
            std::istringstream fields(line);
            std::string word;
            fields >> word;
            spellings.push_back(word);
            words.emplace_back();
            for (std::string phone; fields >> phone;) {
                // The number offered is the place the phone would get in the list; a known phone
                // keeps its old one. Lines "x B C" and "y C D" give 0 1 and 1 2.
                const auto place = numbers.try_emplace(phone, static_cast<int>(phones.size()));
                if (place.second) phones.push_back(phone);
                words.back().push_back(place.first->second);
            }
        }
    }

    /// The phones of a word as a text.
    std::string pron(std::size_t word) const {
        std::string text;
        for (int p : words[word]) {
            text += (text.empty() ? "" : " ") + phones[static_cast<std::size_t>(p)];
        }
        return text;
    }

    std::vector<std::string> phones;
    std::vector<std::string> spellings;
    std::vector<std::vector<int>> words;
};
