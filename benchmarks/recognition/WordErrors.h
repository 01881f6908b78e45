#pragma once

#include <algorithm>
#include <numeric>
#include <string>
#include <vector>

using Words = std::vector<std::string>;

/// Returns how many words must be removed, added or replaced to turn one text into the other.
inline int errorsIn(const Words& spoken, const Words& heard) {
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
