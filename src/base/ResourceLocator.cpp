#include "base/ResourceLocator.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <map>
#include <string>
#include <string_view>

#include "base/Exception.h"
#include "base/FileSystem.h"
#include "base/StringBuffer.h"
#include "base/SyntaxTable.h"
#include "base/Tokenizer.h"
#include "base/os/linux/Mutex.h"

namespace QEL {

namespace {

/// Never destroyed, since threads may look up paths while the process ends.
struct Variables {
    Mutex mutex;
    std::map<std::string, String, std::less<>> values;

    static Variables& get() {
        static auto& variables = *new Variables;
        return variables;
    }
};

String textOf(const std::string& text) { return String(text.data(), text.size()); }

String resolveOrThrow(const String& path) {
    const String resolved = ResourceLocator::resolvePath(path, true);
    if (resolved.isNull()) {
        QEL_THROW(IllegalArgumentException, String("resolvePath('") + path + "') failed.");
    }
    return resolved;
}

}  // namespace

String ResourceLocator::getEnv(const String& name) {
    Variables& variables = Variables::get();
    {
        const MutexLock lock(variables.mutex);
        const auto found = variables.values.find(name.utf8());
        if (found != variables.values.end()) return found->second;
    }
    return std::getenv(name.utf8());
}

void ResourceLocator::setEnv(const String& name, const String& value) {
    Variables& variables = Variables::get();
    const MutexLock lock(variables.mutex);
    variables.values.insert_or_assign(name.utf8(), value);
}

String ResourceLocator::resolvePath(const String& path, bool again) {
    std::string expanded;
    std::string reference;  // The "$(NAME)" being read; empty outside of one.
    for (const char c : std::string_view(path.utf8())) {
        if (c == '$' || (!reference.empty() && c == '(')) {
            reference += c;
        } else if (reference.empty()) {
            expanded += c;
        } else if (c == ')') {
            if (reference.size() < 2) return {};
            const String value = getEnv(reference.c_str() + 2);
            if (value.isNull()) return {};
            expanded += value.utf8();
            expanded += '/';
            reference.clear();
        } else if (reference.size() == 1) {
            expanded += '$';
            expanded += c;
            reference.clear();
        } else {
            reference += c;
        }
    }
    const String resolved = FileSystem::normalizePath(textOf(expanded + reference));
    return again && !(resolved == path) ? resolvePath(resolved, false) : resolved;
}

Array<String> ResourceLocator::glob(const String& pattern) {
    return FileSystem::glob(resolveOrThrow(pattern));
}

String ResourceLocator::getObjectPath(const String& basePath, const String& objectName) {
    std::string path = resolveOrThrow(basePath).utf8();
    if (!path.empty()) path += '/';
    const std::string_view name = objectName.utf8();
    std::replace_copy(name.begin(), name.end(), std::back_inserter(path), '.', '/');
    return textOf(path);
}

void ResourceLocator::makeObjectPath(const String& basePath, const String& objectName) {
    FileSystem::mkdir(getObjectPath(basePath, objectName), true);
}

String ResourceLocator::locateResource(const String& searchPath, const String& objectName,
                                       const String& suffix) {
    for (const String& directory :
         Tokenizer::constructStringArray(resolveOrThrow(searchPath), ':')) {
        const String candidate = getObjectPath(directory, objectName) + suffix;
        if (FileSystem::exist(candidate)) return candidate;
    }
    return {};
}

bool ResourceLocator::isLegalName(const String& name) {
    const std::string_view bytes = name.utf8();
    if (bytes.empty() || bytes.starts_with('.') || bytes.ends_with('.') ||
        bytes.find("..") != std::string_view::npos) {
        return false;
    }
    return name.isstr(isNamePart);
}

bool ResourceLocator::isNamePart(unsigned short c) {
    constexpr std::string_view kRefused = "!\"#%&()+,-/:;=@[\\]^|~";
    if (SyntaxTable::isUnicodeWhitespace(c)) return false;
    return c > '~' || kRefused.find(static_cast<char>(c)) == std::string_view::npos;
}

}  // namespace QEL
