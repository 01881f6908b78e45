#pragma once

#include <functional>

#include "base/Array.h"
#include "base/Pair.h"
#include "base/String.h"

namespace QEL {

class IOutputStream;

/// What the engine asks of the file system. Paths may use both kinds of slashes. Questions answer
/// false when the system fails.
class FileSystem {
public:
    /// Only single '/' as separators, none at the end; two at the start stay.
    static String normalizePath(const String& path);

    /// Any text as a portable file name. With `dotsAsDirectories`, a.b.c lies under a/b/c.
    static String text2filename(const String& text, bool dotsAsDirectories);
    static String filename2text(const String& name);

    static bool exist(const String& path);
    static bool isDirectory(const String& path);
    /// What a file or directory is known by, whichever links lead there. Missing ones share one.
    static Pair<long long, long long> identityOf(const String& path);
    /// Creates the missing directories, without the last component when the path is that of a file.
    static void mkdir(const String& path, bool pathIsFile);
    static bool rmdir(const String& path);
    static bool remove(const String& path);
    static bool rename(const String& from, const String& to);
    /// Gives the file the bytes that `write` puts into the stream. The old file stays whole until
    /// all of them are on the disk, and for good when anything fails.
    static void replaceFile(const String& path, const std::function<void(IOutputStream*)>& write);
    /// The size on disk; 0 for anything but a regular file.
    static long getFileLength(const String& path);
    /// Else it is a pipe, a device or a folder, or missing.
    static bool isRegularFile(const String& path);

    /// A name that is free now and may be taken a moment later.
    static String createTempName(const String& prefix, const String& suffix,
                                 const String& directory);
    // These two create what they name, and never use what somebody else has made.
    static String createTempFile(const String& prefix, const String& suffix,
                                 const String& directory);
    static String createTempDir(const String& prefix, const String& suffix,
                                const String& directory);

    /// The names in a directory but those that begin with '.', in ascending order of their bytes.
    /// Names that are no text are left out.
    static Array<String> listNames(const String& directory);
    /// The paths that match, in ascending order. Names that are no text are left out.
    static Array<String> glob(const String& pattern);
};

/// The path as the system takes it: normalized real UTF-8 with its final zero byte.
Array<char> fileName2osEncodedByteSeq(const String& name);
String osEncodedByteSeq2fileName(const char* bytes);
/// The same for a name that somebody else gave. False when it is no text that leads back to it.
bool osEncodedByteSeq2fileName(const char* bytes, String& name);

}  // namespace QEL
