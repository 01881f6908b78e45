#pragma once

#include <functional>

#include "base/Array.h"
#include "base/Pair.h"
#include "base/String.h"

namespace QEL {

class IOutputStream;

/// File operations that the engine needs. Paths may have both kinds of slashes. Functions that ask
/// a question return false when the system fails.
class FileSystem {
public:
    /// Brings a path into a common form: single '/' as separators and none at the end. Two at the
    /// start stay.
    static String normalizePath(const String& path);

    /// Turns any text into a file name that all systems can have. With `dotsAsDirectories`, a.b.c
    /// becomes a/b/c.
    static String text2filename(const String& text, bool dotsAsDirectories);
    static String filename2text(const String& name);

    static bool exist(const String& path);
    static bool isDirectory(const String& path);
    /// Identifies a file or directory, whatever links lead to it. All missing ones have the same
    /// identity.
    static Pair<long long, long long> identityOf(const String& path);
    /// Creates directories that are missing. With `pathIsFile`, the last part of the path is a
    /// file's name.
    static void mkdir(const String& path, bool pathIsFile);
    static bool rmdir(const String& path);
    static bool remove(const String& path);
    static bool rename(const String& from, const String& to);
    /// Gives the file the bytes that `write` puts into the stream. The old file stays whole until
    /// all of them are on the disk, and for good when anything fails.
    static void replaceFile(const String& path, const std::function<void(IOutputStream*)>& write);
    /// The size of a regular file on disk; 0 for anything else.
    static long getFileLength(const String& path);
    /// False for a pipe, a device or a directory, and when there is nothing.
    static bool isRegularFile(const String& path);

    /// A name for a new file. Somebody else may take it before the caller does.
    static String createTempName(const String& prefix, const String& suffix,
                                 const String& directory);
    // These create the file or directory, and never use one that somebody else has made.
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

/// The path in the form that the system takes: normalized, in standard UTF-8, with a final zero
/// byte.
Array<char> fileName2osEncodedByteSeq(const String& name);
String osEncodedByteSeq2fileName(const char* bytes);
/// Turns a name from the system into a text. False when it is no valid text, or the text wouldn't
/// lead back to the same name.
bool osEncodedByteSeq2fileName(const char* bytes, String& name);

}  // namespace QEL
