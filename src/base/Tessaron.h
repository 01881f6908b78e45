#pragma once

namespace QEL {

/// The version of a module. Making one writes it to the info log.
class Tessaron {
public:
    /// Makes a version and logs it. `flag` is its last part: 'd' means "_debug", a blank nothing,
    /// any other letter itself.
    Tessaron(const char* name, int major, int minor, int build, bool check, char flag);

    const char* name;
    int major;
    int minor;
    int build;
};

extern const Tessaron tessaronBase;
extern const Tessaron tessaronParser;
extern const Tessaron tessaronRecognition;
extern const Tessaron tessaronFsm;

}  // namespace QEL
