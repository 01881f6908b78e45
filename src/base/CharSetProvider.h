#pragma once

#include "base/Array.h"
#include "base/CharSet.h"
#include "base/String.h"

namespace QEL {

/// Hands out character sets by name. All but UTF-8, UTF-16 and ISO-8859-1 are read from tables in
/// one directory for the whole process. Its file "convrtrs.txt" has a line for each: "ibm-943 ms932
/// shift_jis" gives "ibm-943.ucm" two names. Safe from any thread.
class CharSetProvider {
public:
    /// Sets the directory of the tables, a name in US-ASCII. Can be set once for the life of the
    /// process. Null changes nothing.
    static void setDirectory(const char* directory);
    /// Case, "-", "_" and blanks make no difference.
    static Ref<CharSet> charSetForName(const String& name);
    /// The character set that a text's byte order mark tells. Null when it has none.
    static Ref<CharSet> charSetOfMark(const ArrayRange<char>& text);

    static Ref<CharSet> getUtf8CharSet();
    static Ref<CharSet> getLatin1CharSet();
    static Ref<CharSet> getUtf16LeCharSet();
    static Ref<CharSet> getUtf16BeCharSet();
    static Ref<CharSet> getUtf16AsAsciiCharSet();
    static Ref<CharSet> getUtf16CharSet() { return getUtf16LeCharSet(); }
};

}  // namespace QEL
