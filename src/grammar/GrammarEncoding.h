#pragma once

#include "base/Array.h"
#include "base/CharSet.h"
#include "base/InputStreamReader.h"
#include "base/String.h"

namespace QEL {

/// Finds out how the text of a grammar is encoded, in any format. Looks at its byte order mark,
/// then at its zero bytes, then at the name in its header.
struct GrammarEncoding {
    /// `standard` is used when the text doesn't tell. A name that no character set has means UTF-8.
    /// So do most other names when all of the text is valid UTF-8, since many people copy a header.
    static GrammarEncoding of(const ArrayRange<char>& text, const Ref<CharSet>& standard);

    /// Reads the text behind its byte order mark. The caller keeps the bytes alive.
    Ref<InputStreamReader> open(const ArrayRange<char>& text) const;

    Ref<CharSet> charSet;
    int markSize = 0;
    String name;  ///< The encoding that the header names, or null when there is none of that name.
};

}  // namespace QEL
