#pragma once

#include <gmock/gmock.h>

#include <ostream>
#include <string>
#include <vector>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/String.h"

namespace QEL {

inline void PrintTo(const String& text, std::ostream* out) {
    *out << (text.isNull() ? "(null)" : text.utf8());
}

inline std::vector<std::string> texts(const Array<String>& array) {
    std::vector<std::string> result;
    for (const String& text : array) result.emplace_back(text.utf8());
    return result;
}

/// Calls f and returns what it throws, as "Kind: message", or "nothing".
template <class F>
std::string thrown(F f) {
    try {
        f();
    } catch (const Exception& e) {
        return std::string(e.getName()) + ": " + (e.message() ? e.message() : "");
    }
    return "nothing";
}

}  // namespace QEL
