#include "base/Tessaron.h"

#include <algorithm>
#include <string>

#include "base/Exception.h"
#include "base/HeapManager.h"
#include "base/Log.h"

namespace QEL {

namespace {

constexpr int kMajor = 4;
constexpr int kMinor = 0;
constexpr int kBuild = 10004;
constexpr int kRevision = 0;
constexpr std::size_t kNameWidth = 11;

std::string suffixOf(char flag) {
    if (flag == 'd') return "_debug";
    return flag == ' ' ? std::string() : std::string(1, flag);
}

}  // namespace

Tessaron::Tessaron(const char* name, int, int, int build, bool check, char flag)
    : name(name), major(kMajor), minor(kMinor), build(build) {
    getUpoHeapManager();
    static bool first = true;
    std::string line = first ? "Speech recognition engine\n" : "";
    first = false;
    line += "Tessaron [" + std::string(name) + "]";
    line.append(kNameWidth - std::min(kNameWidth, std::string(name).size()), ' ');
    line += " Version " + std::to_string(major) + "." + std::to_string(minor) + "." +
            std::to_string(build) + ".r" + std::to_string(kRevision) + suffixOf(flag) + "\n";
    getUpoLog(LogCategory::Info)->write(line.c_str());
    QEL_ASSERT(check);
}

const Tessaron tessaronBase("base", kMajor, kMinor, kBuild, true, '?');
const Tessaron tessaronParser("parser", kMajor, kMinor, kBuild, true, ' ');
const Tessaron tessaronRecognition("recognition", kMajor, kMinor, kBuild, true, ' ');
const Tessaron tessaronFsm("fsm", kMajor, kMinor, kBuild, true, ' ');

}  // namespace QEL
